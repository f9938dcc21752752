// Declares a function that copies memory with non-temporal stores. It is compiled once for each instruction set.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// A result of this size doesn't fit into the caches of a core. It would evict all other data, and be evicted itself
// before it is read again.
inline constexpr size_t cached_bytes_per_core = size_t{8} << 20;

// Copies bytes with non-temporal stores. Incomplete cache lines at both ends are written with ordinary stores, because
// they may contain other data. Source and destination must not overlap. Other threads see the stores in order only
// after _mm_sfence().
using stream_kernel = void (*)(std::byte* to, const std::byte* from, size_t bytes);
VELT_BUILDS(stream_kernel, stream_bytes);

}  // namespace velt
