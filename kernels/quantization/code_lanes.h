// Codes of 8 bits that become weights in registers.
#pragma once

#include "kernels/quantization/code_factors.h"
#include "kernels/simd/twice.h"

#include <type_traits>

namespace velt::VELT_ISA {

// x - a * b for an exact product, which leaves nothing to round apart.
template <class V> V less_product(V x, V a, V b) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair>) return _mm512_fnmadd_ps(a.v, b.v, x.v);
#endif
  return x - a * b;
}

// Rounding a weight to fp16 and back would take as long as all the rest of a product. But for a number p of few bits,
// 8193 * p as fp32, less 8192 * p, is p rounded to the 11 bits of fp16, halves to even. Both factors belong to the
// scale; 65537 and 65536 leave the 8 bits of bf16.
template <class V, bool has_zero, bool is_half> class weights_of_codes {
 public:
  weights_of_codes(V scale, V zero, float cut)
      : scale_(is_half ? scale * V(cut + 1) : scale), cut_(scale * V(cut)), zero_(zero) {}
  V operator()(V code) const {
    if (has_zero) code = code - zero_;
    return is_half ? less_product(code * scale_, code, cut_) : code * scale_;
  }

 private:
  V scale_, cut_, zero_;
};

#ifdef __AVX512F__
// Eight codes of each row, and sixteen as numbers.
template <class T> __m128i load_codes_of_two(const T* a, const T* b) {
  const auto eight = [](const T* p) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)); };
  return _mm_unpacklo_epi64(eight(a), eight(b));
}
template <class T> lane_pair widen_codes(__m128i codes) {
  return _mm512_cvtepi32_ps(std::is_signed_v<T> ? _mm512_cvtepi8_epi32(codes) : _mm512_cvtepu8_epi32(codes));
}
#endif

constexpr float cut_to(VELTDataType type) { return type == VELTDataTypeFloat16 ? 0x1p13f : 0x1p16f; }

// Calls f<has_zero, is_half>() for these factors.
template <class F> void with_kind_of(const code_factors& of, F&& f) {
  const bool is_half = of.type != VELTDataTypeFloat32;
  if (of.zero) is_half ? f.template operator()<true, true>() : f.template operator()<true, false>();
  else is_half ? f.template operator()<false, true>() : f.template operator()<false, false>();
}

}  // namespace velt::VELT_ISA
