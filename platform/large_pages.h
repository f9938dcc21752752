// Allocates large blocks of memory directly from the system. When they are released, the system gets the memory back at
// once. The heap could only return it after everything that was allocated later has been released.
#pragma once

#include <cstddef>

namespace velt::platform {

inline constexpr size_t large_page_size = size_t{2} << 20;

// Returns memory that is filled with zeros, or null. If the size is at least that of a large page, the memory is
// aligned to large pages. Set `is_fully_used` if nearly all of the memory will be written: large pages are then
// requested, which causes far fewer page faults.
void* map_memory(size_t size, bool is_fully_used);
void unmap_memory(void* memory, size_t size);

// Requests large pages for a new block of the heap that will be written.
void request_large_pages(void* memory, size_t size);

}  // namespace velt::platform
