// Non-temporal stores, which write whole cache lines to memory without keeping them in the caches.
#pragma once

#include "kernels/simd/intrinsics.h"

#include <cstddef>

namespace velt::VELT_ISA {

inline constexpr size_t cache_line_size = 64;          // in bytes

// Copies a cache line by non-temporal stores. `to` is aligned to a cache line. Other threads see these stores in order
// only after _mm_sfence().
inline void stream_cache_line(std::byte* to, const std::byte* from) {
#ifdef __AVX512F__
  _mm512_stream_si512(reinterpret_cast<__m512i*>(to), _mm512_loadu_si512(from));
#elif defined(__AVX__)
  for (size_t i = 0; i < cache_line_size; i += 32)
    _mm256_stream_si256(reinterpret_cast<__m256i*>(to + i),
                        _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from + i)));
#else
  for (size_t i = 0; i < cache_line_size; i += 16)
    _mm_stream_si128(reinterpret_cast<__m128i*>(to + i), _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i)));
#endif
}

}  // namespace velt::VELT_ISA
