// Loads eight elements from arbitrary addresses.
#pragma once

#include "kernels/simd/element_lanes.h"

#include <type_traits>

namespace velt::VELT_ISA {

// Returns `lower`, followed by `upper`.
inline lanes concatenate_halves(__m128 lower, __m128 upper) {
#ifdef __AVX__
  return _mm256_insertf128_ps(_mm256_castps128_ps256(lower), upper, 1);
#else
  return {lower, upper};
#endif
}

// Returns a vector of the values get_element(0) to get_element(7), converted to fp32.
template <class E, class Element> lanes gather_eight(Element&& get_element) {
  if constexpr (std::is_same_v<E, f32>) {
    const __m128 lower = _mm_setr_ps(get_element(0), get_element(1), get_element(2), get_element(3));
    const __m128 upper = _mm_setr_ps(get_element(4), get_element(5), get_element(6), get_element(7));
    return concatenate_halves(lower, upper);
  } else {
    const auto bits = [&](int i) { return static_cast<short>(get_element(i).bits); };
    return E::to_fp32({_mm_setr_epi16(bits(0), bits(1), bits(2), bits(3), bits(4), bits(5), bits(6), bits(7))});
  }
}

}  // namespace velt::VELT_ISA
