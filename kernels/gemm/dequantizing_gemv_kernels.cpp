#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/code_lanes.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

using four_rows = twice<lanes>;                      // four values of p of each

struct code_quarters {
  four_rows first, last;
};
// Eight codes of four rows.
template <class T> code_quarters load_code_quarters(const T* a, const T* b, const T* c, const T* d) {
#ifdef __AVX512F__
  const __m128 x = _mm_castsi128_ps(load_codes_of_two_rows(a, b)), y = _mm_castsi128_ps(load_codes_of_two_rows(c, d));
  return {codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(x, y, 0x88))),
          codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(x, y, 0xdd)))};
#else
  const auto eight = [](const T* p) { return integers_as_lanes<T>::load(p); };
  const four_rows x(eight(a), eight(b)), y(eight(c), eight(d));
  return {even_quarters(x, y), odd_quarters(x, y)};
#endif
}

// A factor of each row, four times.
four_rows load_row_factors(const float* const (&of)[8], size_t r, size_t block) {
  const auto two = [&](size_t a, size_t b) { return lower_halves(lanes(of[a][block]), lanes(of[b][block])); };
  return {two(r, r + 4), two(r + 2, r + 6)};
}

// Eight rows are read side by side, one of each eighth, so that memory sees long streams. Within a block of p each has
// four sums by p % 4: a pair of registers holds those of rows r, r + 4, r + 2 and r + 6.
template <class T, bool has_zero, bool is_half> void multiply(const code_rows& g, const weight_scales& by) {
  const size_t share = g.rows / 8;
  const T* codes[8];
  const float *scales[8], *zeros[8];
  for (size_t r = 0; r < 8; ++r) {
    const weight_scales factors = by.from_row(r * share, g.depth);
    codes[r] = static_cast<const T*>(g.codes) + static_cast<ptrdiff_t>(r * share) * g.step;
    scales[r] = factors.scale, zeros[r] = factors.zero;
  }
  for (size_t i = 0, block = 0; i < share; ++i) {
    lanes total(0.0f);
    four_rows sums[] = {four_rows(0.0f), four_rows(0.0f)};
    for (size_t p = 0; p < g.depth; ++block) {
      const auto factors = [&](size_t r) -> weight_dequantizer<four_rows, has_zero, is_half> {
        return {load_row_factors(scales, r, block), has_zero ? load_row_factors(zeros, r, block) : four_rows(0.0f),
                rounding_factor(by.type)};
      };
      const weight_dequantizer<four_rows, has_zero, is_half> weights[] = {factors(0), factors(1)};
      for (const size_t last = p + by.length; p < last;) {
        const size_t end = std::min(last, p / gemm_depth * gemm_depth + gemm_depth);
        for (; p < end; p += 8)
          for (size_t r = 0; r < 2; ++r) {
            const auto four = load_code_quarters(codes[r] + p, codes[r + 4] + p, codes[r + 2] + p, codes[r + 6] + p);
            sums[r] = sums[r] + weights[r](four.first) * load_four_times(g.x + p);
            sums[r] = sums[r] + weights[r](four.last) * load_four_times(g.x + p + 4);
          }
        if (p % gemm_depth != 0 && p != g.depth) continue;
        total = total + add_neighbours(add_neighbours(sums[0].lower(), sums[1].lower()),
                                       add_neighbours(sums[0].upper(), sums[1].upper()));
        sums[0] = sums[1] = four_rows(0.0f);
      }
    }
    float results[8];
    total.store(results);
    for (size_t r = 0; r < 8; ++r) g.sums[r * share + i] = results[r], codes[r] += g.step;
  }
}
template <class T> void multiply_any(const code_rows& g, const weight_scales& by) {
  dispatch_weight_kind(by, [&]<bool has_zero, bool is_half>() { multiply<T, has_zero, is_half>(g, by); });
}

}  // namespace

extern constexpr code_rows_kernels code_rows_table{{multiply_any<int8_t>, multiply_any<uint8_t>}};

}  // namespace velt::VELT_ISA
