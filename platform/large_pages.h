// Memory straight from the system, for what a compilation fills and gives up by the megabyte. It goes back at once:
// inside the heap it would stay behind whatever was allocated after it.
#pragma once

#include <cstddef>
#include <memory>

namespace velt::platform {

inline constexpr size_t large_page = size_t{2} << 20;

// Zeroed memory, or null. As much as a large page or more begins at a multiple of its size. `all_of_it` promises that
// nearly all of it will be used: then it comes in large pages, if the system has any, which is far less work for it.
void* map_memory(size_t size, bool all_of_it);
void unmap_memory(void* memory, size_t size);

// Floats for one call, not zeroed, at a multiple of 64 bytes: no register is read from two lines of the cache. A few
// blocks of up to some megabytes are kept for the next calls; larger ones come in large pages. Throws std::bad_alloc.
struct floats_release {
  size_t size = 0;                             // in bytes
  void operator()(float* memory) const;
};
using float_buffer = std::unique_ptr<float[], floats_release>;
float_buffer allocate_floats(size_t count);

}  // namespace velt::platform
