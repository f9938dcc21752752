// Memory that is mapped directly from the system, for the megabytes that a compilation fills and releases. It is
// returned to the system at once; in the heap it would be kept until all that was allocated after it is released.
#pragma once

#include <cstddef>
#include <memory>

namespace velt::platform {

inline constexpr size_t large_page = size_t{2} << 20;

// Returns zeroed memory, or null. Memory of the size of a large page or more is aligned to large pages. `is_fully_used`
// promises that nearly all of it will be used: then it is mapped in large pages, if the system has any, which is far
// less work for the system.
void* map_memory(size_t size, bool is_fully_used);
void unmap_memory(void* memory, size_t size);

// A buffer of floats for one call. It is uninitialized, and aligned to 64 bytes, so that no register is loaded from two
// cache lines. A few buffers of up to some megabytes are kept for the next calls; larger ones are mapped in large
// pages. Throws std::bad_alloc.
struct floats_release {
  size_t size = 0;                             // in bytes
  void operator()(float* memory) const;
};
using float_buffer = std::unique_ptr<float[], floats_release>;
float_buffer allocate_floats(size_t count);

}  // namespace velt::platform
