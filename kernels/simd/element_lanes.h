// Element policies, which tell kernels how to load eight elements of a type and how to store them. A kernel gets its
// policies as template arguments. It converts elements to fp32 when it loads them (`to_fp32`), computes in fp32, and
// rounds each result once when it stores it (`from_fp32`).
//
// Functions that only move or mask bits use the policy `raw<E>` instead: it loads the elements without conversion, so
// every bit pattern is kept.
#pragma once

#include "foundation/element.h"
#include "kernels/simd/twice.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {

// Convert a single element like to_float() and from_float(). With F16C, fp16 is converted without branches: zeros among
// other numbers would make these unpredictable.
template <class T> float element_to_fp32(T element) {
#ifdef __F16C__
  if constexpr (std::is_same_v<T, half>) return _cvtsh_ss(element.bits);
#endif
  return to_float(element);
}
template <class T> T element_from_fp32(float x) {
#ifdef __F16C__
  if constexpr (std::is_same_v<T, half>) return {_cvtss_sh(x, _MM_FROUND_TO_NEAREST_INT)};
#endif
  return from_float<T>(x);
}

#ifndef __AVX512VL__
// Loads `size` bytes into a register, and sets its other bytes to 0. `size` is less than 16. Memory after these bytes
// isn't accessed.
inline __m128i load_first_bytes(const std::byte* p, size_t size) {
  // Begins with the last byte, and prepends 2, 4 and 8 bytes.
  __m128i bytes = _mm_setzero_si128();
  if (size & 1) bytes = _mm_cvtsi32_si128(std::to_integer<int>(p[size - 1]));
  if (size & 2) bytes = _mm_unpacklo_epi16(_mm_loadu_si16(p + (size & 12)), bytes);
  if (size & 4) bytes = _mm_unpacklo_epi32(_mm_loadu_si32(p + (size & 8)), bytes);
  if (size & 8) bytes = _mm_unpacklo_epi64(_mm_loadu_si64(p), bytes);
  return bytes;
}
#endif

// Buffer for a block of which only the first n elements exist, such as the last block of an array. Loading sets the
// missing elements to 0, and copy_to doesn't write them. Memory after the array isn't accessed, since the next page may
// not be mapped. A block has eight elements, or with AVX-512 also sixteen of up to 4 bytes.
//
// The constructor only writes whole registers to the buffer. If it copied the elements in parts of several sizes,
// loading the whole block would stall, because store forwarding only works from a single store. Masked loads are as
// fast as others, unless missing elements are on an unmapped page: then they take about 0.15 us.
template <class T, size_t capacity = 8> struct partial_block {
  T raw[capacity];
  partial_block() = default;

#ifdef __AVX512VL__
  partial_block(const T* p, size_t n) {
    const auto mask = static_cast<__mmask16>((1u << n) - 1);
    if constexpr (capacity == 16 && sizeof(T) == 1) _mm_storeu_epi8(raw, _mm_maskz_loadu_epi8(mask, p));
    else if constexpr (capacity == 16 && sizeof(T) == 2) _mm256_storeu_epi16(raw, _mm256_maskz_loadu_epi16(mask, p));
    else if constexpr (capacity == 16) _mm512_storeu_epi32(raw, _mm512_maskz_loadu_epi32(mask, p));
    else if constexpr (sizeof(T) == 1) _mm_storel_epi64(reinterpret_cast<__m128i*>(raw), _mm_maskz_loadu_epi8(mask, p));
    else if constexpr (sizeof(T) == 2) _mm_storeu_epi16(raw, _mm_maskz_loadu_epi16(mask, p));
    else if constexpr (sizeof(T) == 4) _mm256_storeu_epi32(raw, _mm256_maskz_loadu_epi32(mask, p));
    else _mm512_storeu_epi64(raw, _mm512_maskz_loadu_epi64(mask, p));
  }
  void copy_to(T* p, size_t n) const {
    const auto mask = static_cast<__mmask16>((1u << n) - 1);
    if constexpr (capacity == 16 && sizeof(T) == 1) _mm_mask_storeu_epi8(p, mask, _mm_loadu_epi8(raw));
    else if constexpr (capacity == 16 && sizeof(T) == 2) _mm256_mask_storeu_epi16(p, mask, _mm256_loadu_epi16(raw));
    else if constexpr (capacity == 16) _mm512_mask_storeu_epi32(p, mask, _mm512_loadu_epi32(raw));
    else if constexpr (sizeof(T) == 1)
      _mm_mask_storeu_epi8(p, mask, _mm_loadl_epi64(reinterpret_cast<const __m128i*>(raw)));
    else if constexpr (sizeof(T) == 2) _mm_mask_storeu_epi16(p, mask, _mm_loadu_epi16(raw));
    else if constexpr (sizeof(T) == 4) _mm256_mask_storeu_epi32(p, mask, _mm256_loadu_epi32(raw));
    else _mm512_mask_storeu_epi64(p, mask, _mm512_loadu_epi64(raw));
  }
#else
  // Loads the first n of eight elements at p, and sets the others to 0. With AVX, elements of 4 bytes are loaded with a
  // mask: the 8 mask values from mask_table[8 - n] on are -1 for the first n elements, and 0 for the others. Always
  // inlined, because callers would have to spill all vectors around a call.
  [[gnu::always_inline]] partial_block(const T* p, size_t n) {
    const std::byte* const bytes = reinterpret_cast<const std::byte*>(p);
    const size_t size = n * sizeof(T);
    if constexpr (sizeof(T) == 1) {
      _mm_storel_epi64(reinterpret_cast<__m128i*>(raw), load_first_bytes(bytes, size));
#ifdef __AVX__
    } else if constexpr (sizeof(T) == 4) {
      static constexpr int32_t mask_table[] = {-1, -1, -1, -1, -1, -1, -1, -1, 0, 0, 0, 0, 0, 0, 0, 0};
      const __m256i mask = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(mask_table + 8 - n));
      _mm256_storeu_ps(reinterpret_cast<float*>(raw), _mm256_maskload_ps(reinterpret_cast<const float*>(p), mask));
#endif
    } else {
      std::memset(raw, 0, sizeof(raw));
      const size_t rest = size % 16, full_size = size - rest;
      for (size_t i = 0; i < full_size; i += 16) std::memcpy(reinterpret_cast<std::byte*>(raw) + i, bytes + i, 16);
      if (rest != 0) {
        const __m128i last_part = load_first_bytes(bytes + full_size, rest);
        std::memcpy(reinterpret_cast<std::byte*>(raw) + full_size, &last_part, 16);
      }
    }
  }
  // Copies the first n elements to p.
  //
  // Copies with constant sizes, which the compiler inlines. For a few bytes, a call of memcpy would take longer than
  // the rest of the kernel.
  void copy_to(T* p, size_t n) const {
    if (n == 8) {
      std::memcpy(p, raw, 8 * sizeof(T));
      return;
    }
    size_t i = 0;
    if (n & 4) {
      std::memcpy(p, raw, 4 * sizeof(T));
      i = 4;
    }
    if (n & 2) {
      std::memcpy(p + i, raw + i, 2 * sizeof(T));
      i += 2;
    }
    if (n & 1) p[i] = raw[i];
  }
#endif
};

// Eight 16-bit lanes: fp16 or bf16 elements, integers, or masks.
struct word_lanes { __m128i v; };

inline word_lanes operator&(word_lanes a, word_lanes b) { return {_mm_and_si128(a.v, b.v)}; }
inline word_lanes operator|(word_lanes a, word_lanes b) { return {_mm_or_si128(a.v, b.v)}; }
inline word_lanes operator^(word_lanes a, word_lanes b) { return {_mm_xor_si128(a.v, b.v)}; }
inline word_lanes and_not(word_lanes mask, word_lanes a) { return {_mm_andnot_si128(mask.v, a.v)}; }
// Compares signed integers.
inline word_lanes operator>(word_lanes a, word_lanes b) { return {_mm_cmpgt_epi16(a.v, b.v)}; }
inline word_lanes select(word_lanes mask, word_lanes a, word_lanes b) { return (mask & a) | and_not(mask, b); }

// `to_words` converts integers from 0 to 0xffff to 16-bit lanes. `to_upper_halves` moves each 16-bit lane to the upper
// half of a 32-bit lane. `to_word_mask` converts a mask with 32-bit lanes to 16-bit lanes.
#ifdef __AVX512VL__
inline word_lanes to_words(int_lanes a) { return {_mm256_cvtepi32_epi16(a.v)}; }
inline int_lanes to_upper_halves(word_lanes a) { return int_lanes(_mm256_cvtepu16_epi32(a.v)) << 16; }
#else
inline word_lanes to_words(int_lanes a) { return {_mm_packus_epi32(a.lower(), a.upper())}; }
inline int_lanes to_upper_halves(word_lanes a) {
  const __m128i zero = _mm_setzero_si128();
  return {_mm_unpacklo_epi16(zero, a.v), _mm_unpackhi_epi16(zero, a.v)};
}
#endif
inline word_lanes to_word_mask(int_lanes a) { return {_mm_packs_epi32(a.lower(), a.upper())}; }

struct f32 {
  using type = float;
  using raw = lanes;
  static raw load_raw(const float* p) { return lanes::load(p); }
  static lanes load(const float* p) { return lanes::load(p); }
  static void store(float* p, lanes x) { x.store(p); }
  static lanes to_fp32(lanes x) { return x; }
  static lanes from_fp32(lanes x) { return x; }
  static lanes round(lanes x) { return x; }                   // rounds fp32 values to the element type and back
  static lanes to_raw_mask(lanes m) { return m; }             // converts a mask with 32-bit lanes to lanes of `raw`
  static lanes broadcast_raw(float x) { return lanes(x); }    // returns eight copies of x, converted to the element
                                                              // type
};

// Base of the element policies for fp16 and bf16. The derived class E provides `to_fp32` and `from_fp32`.
template <class E, class T> struct sixteen_bits {
  using type = T;
  using raw = word_lanes;
  static word_lanes load_raw(const T* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  static lanes load(const T* p) { return E::to_fp32(load_raw(p)); }
  static void store(T* p, word_lanes x) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), x.v); }
  static void store(T* p, lanes x) { store(p, E::from_fp32(x)); }
  static lanes round(lanes x) { return E::to_fp32(E::from_fp32(x)); }
  static word_lanes to_raw_mask(lanes m) { return to_word_mask(bits_of(m)); }
  static word_lanes broadcast_raw(float x) { return {_mm_set1_epi16(static_cast<short>(from_float<T>(x).bits))}; }
#ifdef __AVX512F__
  static lane_pair load_pair(const T* p) {
    return E::pair_to_fp32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)));
  }
#endif
};

struct f16 : sixteen_bits<f16, half> {
#ifdef __AVX512F__
  static lane_pair pair_to_fp32(__m256i x) { return _mm512_cvtph_ps(x); }
  static lane_pair round_pair(lane_pair x) {
    return _mm512_cvtph_ps(_mm512_cvtps_ph(x.v, _MM_FROUND_TO_NEAREST_INT));
  }
  static void store_pair(half* p, lane_pair x) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), _mm512_cvtps_ph(x.v, _MM_FROUND_TO_NEAREST_INT));
  }
#endif
#ifdef __F16C__
  static lanes to_fp32(word_lanes x) { return _mm256_cvtph_ps(x.v); }
  static word_lanes from_fp32(lanes x) { return {_mm256_cvtps_ph(x.v, _MM_FROUND_TO_NEAREST_INT)}; }
#else
  // Conversions without F16C instructions. They return the same results as to_float(half) and to_half(float). NaNs are
  // rare, and take a separate path.
  static lanes to_fp32(word_lanes x) {
    const int_lanes half_bits{_mm_cvtepu16_epi32(x.v), _mm_cvtepu16_epi32(_mm_srli_si128(x.v, 8))};
    const int_lanes magnitude_bits = half_bits & int_lanes(0x7fff);
    const int_lanes sign = (half_bits ^ magnitude_bits) << 16;
    // The bits of a half, shifted into the fields of a float, represent the value of the half times 2^-112. This also
    // holds for subnormals.
    const int_lanes finite_bits = bits_of(from_bits(magnitude_bits << 13) * lanes(0x1p112f));
    constexpr int32_t largest_finite_half = 0x7bff, infinite_half = 0x7c00;
    const int_lanes infinity_bits = (magnitude_bits > int_lanes(largest_finite_half)) & int_lanes(0x7f800000);
    const int_lanes quiet_bit = (magnitude_bits > int_lanes(infinite_half)) & int_lanes(0x400000);
    return from_bits(finite_bits | infinity_bits | quiet_bit | sign);
  }
  static word_lanes from_fp32(lanes x) {
    if (mask_bits(is_nan(x))) [[unlikely]] return from_fp32_with_nan(x);
    return to_words(round_to_fp16_bits(x));
  }

 private:
  // Rounds floats to fp16, and returns the 16 bits of each result in a 32-bit lane. NaN isn't supported. Computes the
  // bits both for normal and for subnormal results, and selects the right ones at the end.
  static int_lanes round_to_fp16_bits(lanes x) {
    // Values from 65520 on round to infinity. Larger values are clamped to 65536, which rounds to infinity, too.
    const lanes magnitude = min(and_not(lanes(-0.0f), x), lanes(65536.0f));
    const int_lanes magnitude_bits = bits_of(magnitude);
    const int_lanes sign = shift_right_logical(bits_of(x), 16) & int_lanes(0x8000);
    // The spacing of floats from 0.5 to 1 is that of subnormal halves, so adding 0.5 rounds to a subnormal half.
    const int_lanes subnormal_bits = bits_of(magnitude + lanes(0.5f)) - int_lanes(std::bit_cast<int32_t>(0.5f));
    // Rounds to nearest even: adds 0xfff, plus 1 if the lowest bit that remains is set. The exponent bias of fp16 is
    // 112 less than that of fp32.
    const int_lanes lowest_kept_bit = shift_right_logical(magnitude_bits, 13) & int_lanes(1);
    const int_lanes normal_bits =
        shift_right_logical(magnitude_bits + int_lanes(0xfff - (112 << 23)) + lowest_kept_bit, 13);
    const int_lanes smallest_normal_bits(std::bit_cast<int32_t>(0x1p-14f));
    return select(smallest_normal_bits > magnitude_bits, subnormal_bits, normal_bits) | sign;
  }
  [[gnu::noinline, gnu::cold]] static word_lanes from_fp32_with_nan(lanes x) {
    const int_lanes bits = bits_of(x);
    const int_lanes sign = shift_right_logical(bits, 16) & int_lanes(0x8000);
    const int_lanes payload = shift_right_logical(bits, 13) & int_lanes(0x3ff);
    const int_lanes nan_bits = payload | int_lanes(0x7e00) | sign;
    return to_words(select(bits_of(is_nan(x)), nan_bits, round_to_fp16_bits(x)));
  }
#endif
};

struct b16 : sixteen_bits<b16, bf16> {
#ifdef __AVX512F__
  static lane_pair pair_to_fp32(__m256i x) {
    return _mm512_castsi512_ps(_mm512_slli_epi32(_mm512_cvtepu16_epi32(x), 16));
  }
  static lane_pair round_pair(lane_pair x) {
    __m512i rounded = round_pair_to_bf16(x);
    if (_mm512_cmp_ps_mask(x.v, x.v, _CMP_UNORD_Q)) [[unlikely]]
      rounded = restore_nan(x, rounded);
    return _mm512_castsi512_ps(_mm512_and_si512(rounded, _mm512_set1_epi32(-0x10000)));
  }
  static void store_pair(bf16* p, lane_pair x) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), _mm512_castsi512_si256(convert_to_bf16(x, x)));
  }
  static void store_pair(bf16* p, twice<lane_pair> x) { _mm512_storeu_si512(p, convert_to_bf16(x.a, x.b)); }
#endif
  static lanes to_fp32(word_lanes x) { return from_bits(to_upper_halves(x)); }
  // Uses the same steps as to_bf16(float). NaNs are rare, and take a separate path.
  static word_lanes from_fp32(lanes x) {
    if (mask_bits(is_nan(x))) [[unlikely]] return from_fp32_with_nan(x);
    return to_words(round_to_bf16_bits(x));
  }

 private:
  static int_lanes round_to_bf16_bits(lanes x) {
    const int_lanes bits = bits_of(x);
    const int_lanes lowest_kept_bit = shift_right_logical(bits, 16) & int_lanes(1);
    return shift_right_logical(bits + int_lanes(0x7fff) + lowest_kept_bit, 16);
  }
  [[gnu::noinline, gnu::cold]] static word_lanes from_fp32_with_nan(lanes x) {
    const int_lanes upper_half = shift_right_logical(bits_of(x), 16);
    const int_lanes nan_bit = ((upper_half & int_lanes(0x7f)) == int_lanes(0)) & int_lanes(1);
    return to_words(select(bits_of(is_nan(x)), upper_half | nan_bit, round_to_bf16_bits(x)));
  }
#ifdef __AVX512F__
  // Converts the sixteen lanes of a, and then those of b, to bf16.
  static __m512i convert_to_bf16(lane_pair a, lane_pair b) {
    // Indices of the upper 16 bits of each lane, which are the bf16 values.
    constexpr auto upper_indices = [] {
      std::array<uint16_t, 32> upper{};
      for (size_t i = 0; i < upper.size(); ++i) upper[i] = static_cast<uint16_t>(2 * i + 1);
      return upper;
    }();
    __m512i rounded_a = round_pair_to_bf16(a), rounded_b = round_pair_to_bf16(b);
    const bool has_nan = _mm512_cmp_ps_mask(a.v, b.v, _CMP_UNORD_Q) != 0;
    if (has_nan) [[unlikely]] {
      rounded_a = restore_nan(a, rounded_a);
      rounded_b = restore_nan(b, rounded_b);
    }
    return _mm512_permutex2var_epi16(rounded_a, _mm512_loadu_si512(upper_indices.data()), rounded_b);
  }
  // Rounds to nearest even: adds 0x7fff, plus 1 if the upper half is odd. The code subtracts the negative of this
  // addend instead, because a single ternary operation computes it: -0x8000 if the upper half is odd, and -0x7fff if it
  // is even.
  static __m512i round_pair_to_bf16(lane_pair x) {
    constexpr int not_a_where_c_else_b = 0x4e;
    const __m512i bits = _mm512_castps_si512(x.v);
    const __m512i upper_half = _mm512_srli_epi32(bits, 16);
    const __m512i minus_addend = _mm512_ternarylogic_epi32(upper_half, _mm512_set1_epi32(-0x8000),
                                                           _mm512_set1_epi32(1), not_a_where_c_else_b);
    return _mm512_sub_epi32(bits, minus_addend);
  }
  // Replaces lanes of `rounded` by those of x where x is NaN, since rounding could turn a NaN into infinity or 0. Sets
  // a bit of the payload if all of its upper bits are 0, or the result would be infinity.
  static __m512i restore_nan(lane_pair x, __m512i rounded) {
    const __m512i bits = _mm512_castps_si512(x.v);
    const __mmask16 is_nan = _mm512_cmp_ps_mask(x.v, x.v, _CMP_UNORD_Q);
    const __mmask16 is_payload_lost = _mm512_mask_testn_epi32_mask(is_nan, bits, _mm512_set1_epi32(0x7f0000));
    const __m512i with_nan = _mm512_mask_mov_epi32(rounded, is_nan, bits);
    return _mm512_mask_or_epi32(with_nan, is_payload_lost, bits, _mm512_set1_epi32(0x10000));
  }
#endif
};

// Rounds an intermediate result to fp16, but keeps finite values that would round to infinity. Returns x unchanged for
// other element types.
template <class E> inline lanes round_unless_overflow(lanes x) {
  if constexpr (!std::is_same_v<E, f16>) return x;
  const lanes limit(65520.0f), magnitude = and_not(lanes(-0.0f), x);
  const lanes overflows = (magnitude >= limit) & (magnitude < lanes(std::numeric_limits<float>::infinity()));
  return select(overflows, x, E::round(x));
}

// Extends the first eight integers of a register to 32 bits each.
template <class T> int_lanes extend_to_32_bits(__m128i raw) {
#ifdef __AVX2__
  if constexpr (std::is_same_v<T, int8_t>) return _mm256_cvtepi8_epi32(raw);
  else if constexpr (std::is_same_v<T, uint8_t>) return _mm256_cvtepu8_epi32(raw);
  else if constexpr (std::is_same_v<T, int16_t>) return _mm256_cvtepi16_epi32(raw);
  else return _mm256_cvtepu16_epi32(raw);
#else
  const __m128i upper = _mm_srli_si128(raw, sizeof(T) == 1 ? 4 : 8);
  if constexpr (std::is_same_v<T, int8_t>) return {_mm_cvtepi8_epi32(raw), _mm_cvtepi8_epi32(upper)};
  else if constexpr (std::is_same_v<T, uint8_t>) return {_mm_cvtepu8_epi32(raw), _mm_cvtepu8_epi32(upper)};
  else if constexpr (std::is_same_v<T, int16_t>) return {_mm_cvtepi16_epi32(raw), _mm_cvtepi16_epi32(upper)};
  else return {_mm_cvtepu16_epi32(raw), _mm_cvtepu16_epi32(upper)};
#endif
}

// Element policy for integers. Integers below 64 bits are extended to 32 bits when they are loaded, and truncated when
// they are stored. 64-bit integers are loaded without conversion.
template <class T> struct integers {
  using type = T;
  static int_lanes load(const T* p) {
    const __m128i* const block = reinterpret_cast<const __m128i*>(p);
    if constexpr (sizeof(T) == 4) return int_lanes::load(reinterpret_cast<const int32_t*>(p));
    else if constexpr (sizeof(T) == 1) return extend_to_32_bits<T>(_mm_loadl_epi64(block));
    else return extend_to_32_bits<T>(_mm_loadu_si128(block));
  }
  // Stores the lowest bits of eight 32-bit integers: 8, 16 or all 32 bits, depending on T.
  static void store(T* p, int_lanes x) {
    __m128i* const block = reinterpret_cast<__m128i*>(p);
    if constexpr (sizeof(T) == 4) {
      x.store(reinterpret_cast<int32_t*>(p));
    } else {
#ifdef __AVX512VL__
      if constexpr (sizeof(T) == 1) _mm_storel_epi64(block, _mm256_cvtepi32_epi8(x.v));
      else _mm_storeu_si128(block, _mm256_cvtepi32_epi16(x.v));
#else
      const word_lanes pairs = to_words(x & int_lanes(sizeof(T) == 1 ? 0xff : 0xffff));
      if constexpr (sizeof(T) == 1) _mm_storel_epi64(block, _mm_packus_epi16(pairs.v, pairs.v));
      else _mm_storeu_si128(block, pairs.v);
#endif
    }
  }
};
template <class T> requires(sizeof(T) == 8) struct integers<T> {
  using type = T;
  static long_lanes load(const T* p) { return long_lanes::load(p); }
  static void store(T* p, const long_lanes& x) { x.store(p); }
};

using i32 = integers<int32_t>;

// Element policy that loads integers of up to 32 bits as floats.
template <class T> struct integers_as_floats {
  using type = T;
  static lanes load(const T* p) { return to_lanes(integers<T>::load(p)); }
#ifdef __AVX512F__
  static lane_pair load_pair(const T* p) requires(sizeof(T) <= 2) {
    constexpr bool is_signed = std::is_signed_v<T>;
    if constexpr (sizeof(T) == 1) {
      const __m128i raw = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
      return _mm512_cvtepi32_ps(is_signed ? _mm512_cvtepi8_epi32(raw) : _mm512_cvtepu8_epi32(raw));
    } else {
      const __m256i raw = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
      return _mm512_cvtepi32_ps(is_signed ? _mm512_cvtepi16_epi32(raw) : _mm512_cvtepu16_epi32(raw));
    }
  }
#endif
};

// Element policy for bytes that are only copied or masked. Each byte is in a 16-bit lane.
struct b8 {
  using type = uint8_t;
  using raw = word_lanes;
  static word_lanes load_raw(const uint8_t* p) {
    return {_mm_cvtepu8_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)))};
  }
  static void store(uint8_t* p, word_lanes x) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(p), _mm_packus_epi16(x.v, x.v));
  }
};

// Element policy that loads and stores the same elements as policy E, but without conversion.
template <class E> struct raw {
  using type = typename E::type;
  static auto load(const type* p) { return E::load_raw(p); }
  static void store(type* p, typename E::raw x) { E::store(p, x); }
};

// Element policies for booleans. Any byte except 0 is true. `mask_of<E>` loads booleans as masks with the lanes of
// E::raw. `bool_mask` loads booleans as masks with 32-bit lanes, and stores masks as 0 and 1.
template <class E> struct mask_of {
  using type = boolean;
  static auto load(const boolean* p) {
    const __m128i mask = _mm_cmpgt_epi16(b8::load_raw(&p->value).v, _mm_setzero_si128());
    if constexpr (std::is_same_v<typename E::raw, word_lanes>) return word_lanes{mask};
    else return from_bits({_mm_cvtepi16_epi32(mask), _mm_cvtepi16_epi32(_mm_srli_si128(mask, 8))});
  }
};
struct bool_mask {
  using type = boolean;
  static int_lanes load(const boolean* p) {
    return integers<uint8_t>::load(&p->value) > int_lanes(0);
  }
  static void store(boolean* p, int_lanes mask) {
    const __m128i word_mask = to_word_mask(mask).v;
    _mm_storel_epi64(reinterpret_cast<__m128i*>(p),
                     _mm_and_si128(_mm_packs_epi16(word_mask, word_mask), _mm_set1_epi8(1)));
  }
  static void store(boolean* p, lanes mask) { store(p, bits_of(mask)); }
};

// element_policy<T> is the policy for elements of type T.
template <class T> struct policy_of { using type = integers<T>; };
template <> struct policy_of<float> { using type = f32; };
template <> struct policy_of<half> { using type = f16; };
template <> struct policy_of<bf16> { using type = b16; };
template <> struct policy_of<boolean> { using type = bool_mask; };
template <class T> using element_policy = typename policy_of<T>::type;

}  // namespace velt::VELT_ISA
