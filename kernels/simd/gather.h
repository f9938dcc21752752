// Loads eight elements from any addresses.
#pragma once

#include "kernels/simd/element_lanes.h"

#include <type_traits>

namespace velt::VELT_ISA {

inline lanes from_halves(__m128 low, __m128 high) {
#ifdef __AVX__
  return _mm256_insertf128_ps(_mm256_castps128_ps256(low), high, 1);
#else
  return {low, high};
#endif
}

// Returns the elements at(0) to at(7).
template <class E, class At> lanes gather_eight(At&& at) {
  if constexpr (std::is_same_v<E, f32>) {
    const __m128 low = _mm_setr_ps(at(0), at(1), at(2), at(3)), high = _mm_setr_ps(at(4), at(5), at(6), at(7));
    return from_halves(low, high);
  } else {
    const auto bits = [&](int i) { return static_cast<short>(at(i).bits); };
    return E::widen({_mm_setr_epi16(bits(0), bits(1), bits(2), bits(3), bits(4), bits(5), bits(6), bits(7))});
  }
}

}  // namespace velt::VELT_ISA
