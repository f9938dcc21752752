// Bytes read as numbers by the kernels of quantized data.
#pragma once

#include "kernels/simd/each_block.h"

namespace velt::VELT_ISA {

template <class T> struct byte_numbers {
  using type = T;
  static lanes load(const T* p) { return integers_as_lanes<T>::load(p); }
#ifdef __AVX512F__
  static lane_pair load_pair(const T* p) {
    const __m128i raw = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return _mm512_cvtepi32_ps(std::is_signed_v<T> ? _mm512_cvtepi8_epi32(raw) : _mm512_cvtepu8_epi32(raw));
  }
#endif
};

}  // namespace velt::VELT_ISA
