// Dequantizes weights of 8 and 4 bits in registers, for matrix products.
#pragma once

#include "kernels/quantization/code_scales.h"
#include "kernels/simd/twice.h"

#include <cstring>
#include <type_traits>

namespace velt::VELT_ISA {

// Returns x - a * b. The product must be exact in fp32, so that a fused multiply-add returns the same bits.
template <class V> V subtract_exact_product(V x, V a, V b) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair>) return _mm512_fnmadd_ps(a.v, b.v, x.v);
#endif
  return x - a * b;
}

// Returns (code - zero_point) * scale, rounded to fp16 or bf16 if `rounds_to_16_bits` is true. Converting to fp16 and
// back would take as long as the rest of a matrix product. Instead, the weight is rounded by a variant of Veltkamp's
// splitting: if a product p has few bits, fp32(8193 * p) - 8192 * p is p rounded to the 11 bits of fp16, with ties to
// even. The factors 8193 and 8192 are multiplied into the scales. For the 8 bits of bf16, the factors are 65537 and
// 65536.
template <class V, bool has_zero, bool rounds_to_16_bits> class weight_dequantizer {
 public:
  weight_dequantizer(V scale, V zero_point, float rounding_factor)
      : code_scale_(rounds_to_16_bits ? scale * V(rounding_factor + 1) : scale),
        subtracted_scale_(scale * V(rounding_factor)), zero_point_(zero_point) {}
  V operator()(V code) const {
    if (has_zero) code = code - zero_point_;
    return rounds_to_16_bits ? subtract_exact_product(code * code_scale_, code, subtracted_scale_) : code * code_scale_;
  }

 private:
  V code_scale_, subtracted_scale_, zero_point_;
};

#ifdef __AVX512F__
// Loads eight codes from each of two rows.
template <class T> __m128i load_codes_of_two_rows(const T* a, const T* b) {
  const auto load_eight = [](const T* p) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)); };
  return _mm_unpacklo_epi64(load_eight(a), load_eight(b));
}
template <class T> lane_pair codes_to_floats(__m128i codes) {
  return _mm512_cvtepi32_ps(std::is_signed_v<T> ? _mm512_cvtepi8_epi32(codes) : _mm512_cvtepu8_epi32(codes));
}
#endif

// Two packed 4-bit codes. The first one has the lower bits.
enum class code_pair : uint8_t {};

// The values of the 16 possible 4-bit codes. `look_up_eight` and `look_up_sixteen` return those of contiguous codes.
#ifdef __AVX512F__
inline int32_t load_eight_codes(const code_pair* codes) {
  int32_t packed_codes;
  std::memcpy(&packed_codes, codes, sizeof packed_codes);
  return packed_codes;
}
class code_value_table {
 public:
  explicit code_value_table(const float* values) : values_(_mm512_loadu_ps(values)) {}
  explicit code_value_table(const lane_pair& values) : values_(values.v) {}
  // Returns the value of one code for each lane. The code begins at bit `first_bits` of the lane. The permutation
  // ignores the higher bits.
  lane_pair look_up(__m512i packed_codes, __m512i first_bits) const {
    return _mm512_permutexvar_ps(_mm512_srlv_epi32(packed_codes, first_bits), values_);
  }
  lanes look_up_eight(const code_pair* codes) const {
    return look_up_halves(_mm512_set1_epi32(load_eight_codes(codes))).lower();
  }
  lane_pair look_up_sixteen(const code_pair* codes) const {
    const __m512i word_indices = _mm512_set_epi32(1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0);
    const __m128i packed = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes));
    return look_up_halves(_mm512_permutexvar_epi32(word_indices, _mm512_castsi128_si512(packed)));
  }

 private:
  // Returns the values of eight codes for each half of the lanes. All lanes of a half have the same eight codes.
  lane_pair look_up_halves(__m512i packed_codes) const {
    return look_up(packed_codes, _mm512_set_epi32(28, 24, 20, 16, 12, 8, 4, 0, 28, 24, 20, 16, 12, 8, 4, 0));
  }
  __m512 values_;
};
#else
class code_value_table {
 public:
  explicit code_value_table(const float* values) {
    for (size_t pair = 0; pair < 256; ++pair) {
      pairs_[pair][0] = values[pair % 16];
      pairs_[pair][1] = values[pair / 16];
    }
  }
  // Looks up two codes at a time, which takes fewer instructions than unpacking them.
  lanes look_up_eight(const code_pair* codes) const {
    const auto look_up_four = [&](const code_pair* two_pairs) {
      const auto* const first = reinterpret_cast<const __m64*>(pairs_[static_cast<size_t>(two_pairs[0])]);
      const auto* const second = reinterpret_cast<const __m64*>(pairs_[static_cast<size_t>(two_pairs[1])]);
      return _mm_castps_si128(_mm_loadh_pi(_mm_loadl_pi(_mm_setzero_ps(), first), second));
    };
    return from_bits({look_up_four(codes), look_up_four(codes + 2)});
  }

 private:
  alignas(64) float pairs_[256][2];                  // for each possible pair of codes
};
#endif

constexpr float rounding_factor(VELTDataType type) { return type == VELTDataTypeFloat16 ? 0x1p13f : 0x1p16f; }

// Calls call_with_kind<has_zero, rounds_to_16_bits>() with the template arguments that the weights need.
template <class F> void dispatch_weight_kind(const weight_scales& weights, F&& call_with_kind) {
  const bool is_16_bit_type = weights.type != VELTDataTypeFloat32;
  if (weights.zero_points)
    is_16_bit_type ? call_with_kind.template operator()<true, true>()
                   : call_with_kind.template operator()<true, false>();
  else
    is_16_bit_type ? call_with_kind.template operator()<false, true>()
                   : call_with_kind.template operator()<false, false>();
}

}  // namespace velt::VELT_ISA
