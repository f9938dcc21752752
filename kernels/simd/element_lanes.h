// Element policies: how eight elements of a type come into `lanes` and go back. Kernels take a policy as a
// template argument, widen on load, compute in fp32 and narrow once on store.
#pragma once

#include "foundation/element.h"
#include "kernels/simd/lanes.h"

#include <algorithm>
#include <cstring>

namespace velt::VELT_ISA {

// Loads the first n (below 8) elements of a block through a copy; the other lanes are zero.
template <class T> struct partial {
  T raw[8];
  partial(const T* p, size_t n) : raw{} { std::memcpy(raw, p, n * sizeof(T)); }
  partial() = default;
};

struct f32 {
  using type = float;
  static lanes load(const float* p) { return lanes::load(p); }
  static void store(float* p, lanes x) { x.store(p); }
  static lanes round(lanes x) { return x; }                   // widen(narrow(x))
};

struct f16 {
  using type = half;

#ifdef __F16C__
  static lanes load(const half* p) { return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))); }
  static void store(half* p, lanes x) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm256_cvtps_ph(x.v, _MM_FROUND_TO_NEAREST_INT));
  }
#else
  static lanes load(const half* p) {
    const __m128i raw = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return widen({_mm_cvtepu16_epi32(raw), _mm_cvtepu16_epi32(_mm_srli_si128(raw, 8))});
  }
  static void store(half* p, lanes x) {
    const int_lanes r = narrow(x);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm_packus_epi32(r.lo, r.hi));
  }

  // The steps of to_float(half) and to_half(float), eight at a time.
  static lanes widen(int_lanes h) {
    const int_lanes m = h & int_lanes(0x7fff), sign = (h & int_lanes(0x8000)) << 16;
    const int_lanes small = bits_of(to_lanes(m) * lanes(0x1p-24f));
    const int_lanes quiet = (m > int_lanes(0x7c00)) & int_lanes(0x400000);
    const int_lanes special = (m << 13) | int_lanes(0x7f800000) | quiet;
    const int_lanes normal = (m << 13) + int_lanes(112 << 23);
    const int_lanes bits = select(int_lanes(0x400) > m, small, select(m > int_lanes(0x7bff), special, normal));
    return from_bits(bits | sign);
  }
  static int_lanes narrow(lanes x) {
    const int_lanes bits = bits_of(x), m = bits & int_lanes(0x7fffffff);
    const int_lanes sign = shift_right_logical(bits, 16) & int_lanes(0x8000);
    const int_lanes nan = int_lanes(0x7e00) | (shift_right_logical(m, 13) & int_lanes(0x3ff));
    const int_lanes small = bits_of(from_bits(m) + lanes(0.5f)) - int_lanes(0x3f000000);
    const int_lanes odd = shift_right_logical(m, 13) & int_lanes(1);
    const int_lanes normal = shift_right_logical(m + int_lanes(0xfff) + odd - int_lanes(112 << 23), 13);
    const int_lanes finite = select(int_lanes(0x38800000) > m, small, normal);
    const int_lanes large = select(m > int_lanes(0x7f800000), nan, int_lanes(0x7c00));
    return select(m > int_lanes(0x477fefff), large, finite) | sign;
  }
#endif

  static lanes round(lanes x) {
    half raw[8];
    store(raw, x);
    return load(raw);
  }
};

struct b16 {
  using type = bf16;
  static lanes load(const bf16* p) {
    const __m128i raw = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)), zero = _mm_setzero_si128();
    return from_bits({_mm_unpacklo_epi16(zero, raw), _mm_unpackhi_epi16(zero, raw)});
  }
  static void store(bf16* p, lanes x) {
    const int_lanes r = narrow(x);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm_packus_epi32(r.lo, r.hi));
  }
  static lanes round(lanes x) { return from_bits(narrow(x) << 16); }

  // The steps of to_bf16(float), eight at a time; the result stands in the lower half of each lane.
  static int_lanes narrow(lanes x) {
    const int_lanes bits = bits_of(x), upper = shift_right_logical(bits, 16);
    const int_lanes rounded = shift_right_logical(bits + int_lanes(0x7fff) + (upper & int_lanes(1)), 16);
    const int_lanes lost = ((upper & int_lanes(0x7f)) == int_lanes(0)) & int_lanes(1);
    return select((bits & int_lanes(0x7fffffff)) > int_lanes(0x7f800000), upper | lost, rounded);
  }
};

}  // namespace velt::VELT_ISA
