// Non-temporal stores, which write whole cache lines to memory without keeping them in the caches.
#pragma once

#include "kernels/simd/intrinsics.h"

#include <cstddef>

namespace velt::VELT_ISA {

inline constexpr size_t cache_line_size = 64;          // in bytes

// Copies a cache line with non-temporal stores. `destination` must be aligned to a cache line. Call _mm_sfence() before
// other threads read the copy.
inline void stream_cache_line(std::byte* destination, const std::byte* source) {
#ifdef __AVX512F__
  _mm512_stream_si512(reinterpret_cast<__m512i*>(destination), _mm512_loadu_si512(source));
#elif defined(__AVX__)
  for (size_t i = 0; i < cache_line_size; i += 32)
    _mm256_stream_si256(reinterpret_cast<__m256i*>(destination + i),
                        _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source + i)));
#else
  for (size_t i = 0; i < cache_line_size; i += 16)
    _mm_stream_si128(reinterpret_cast<__m128i*>(destination + i),
                     _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i)));
#endif
}

}  // namespace velt::VELT_ISA
