// Bytes that go to memory past the caches.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Results of this size would drive everything else from a core's caches and not stay there themselves.
inline constexpr size_t beyond_caches = size_t{8} << 20;

// Copies bytes past the caches, but for the lines at both ends, which others may share. Both sides lie apart. What is
// written is in order for other threads only after _mm_sfence().
using stream_kernel = void (*)(std::byte* to, const std::byte* from, size_t bytes);
VELT_BUILDS(stream_kernel, stream_bytes);

}  // namespace velt
