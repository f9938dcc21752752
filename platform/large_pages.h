// Allocates large blocks of memory directly from the system. When they are released, the system gets the memory back at
// once. The heap could only return it after everything that was allocated later has been released.
#pragma once

#include <cstddef>
#include <memory>

namespace velt::platform {

inline constexpr size_t large_page_size = size_t{2} << 20;

// Returns memory that is filled with zeros, or null. If the size is at least that of a large page, the memory is
// aligned to large pages. Set `is_fully_used` if nearly all of the memory will be written: large pages are then
// requested, which causes far fewer page faults.
void* map_memory(size_t size, bool is_fully_used);
void unmap_memory(void* memory, size_t size);

// An uninitialized buffer of floats for one call, aligned to 64 bytes, so that no vector load crosses a cache line. Up
// to 8 released buffers of 64 KiB to 16 MiB are kept for later calls, and larger ones are mapped in large pages. Throws
// std::bad_alloc.
struct float_buffer_deleter {
  size_t size = 0;                             // size of the buffer in bytes
  void operator()(float* memory) const;
};
using float_buffer = std::unique_ptr<float[], float_buffer_deleter>;
float_buffer allocate_floats(size_t count);

}  // namespace velt::platform
