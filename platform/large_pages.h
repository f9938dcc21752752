// Memory straight from the system, for what a compilation fills and gives up by the megabyte. It goes back at once:
// inside the heap it would stay behind whatever was allocated after it.
#pragma once

#include <cstddef>
#include <memory>

namespace velt::platform {

inline constexpr size_t large_page = size_t{2} << 20;

// Zeroed memory, from the size of a large page on at a multiple of it; null when there is none. `all_of_it` promises
// that nearly all will be used: then it comes in large pages, where the system has them, and takes it far less work.
void* map_memory(size_t size, bool all_of_it);
void unmap_memory(void* memory, size_t size);

// What a call fills with floats and gives up when it ends. Up to some megabytes a few of them wait for the next calls;
// what is larger comes in large pages. At a multiple of 64 bytes, so that no register is read from two lines
// of the cache; not zeroed. Throws std::bad_alloc.
struct floats_release {
  size_t size = 0;                             // in bytes
  void operator()(float* memory) const;
};
using call_floats = std::unique_ptr<float[], floats_release>;
call_floats allocate_floats(size_t count);

}  // namespace velt::platform
