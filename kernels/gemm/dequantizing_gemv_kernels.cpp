#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/weight_dequantizer.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

using four_rows = twice<lanes>;                      // four elements of each of four rows

struct weight_halves {
  four_rows first, last;
};
// Loads eight weights of each of four rows. Returns the first four weights of each row, and the last four.
template <class T> weight_halves load_weight_halves(const T* a, const T* b, const T* c, const T* d) {
#ifdef __AVX512F__
  const __m128 x = _mm_castsi128_ps(load_codes_of_two_rows(a, b)), y = _mm_castsi128_ps(load_codes_of_two_rows(c, d));
  return {codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(x, y, 0x88))),
          codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(x, y, 0xdd)))};
#else
  const auto load_eight_weights = [](const T* p) { return integers_as_floats<T>::load(p); };
  const four_rows x(load_eight_weights(a), load_eight_weights(b)), y(load_eight_weights(c), load_eight_weights(d));
  return {even_quarters(x, y), odd_quarters(x, y)};
#endif
}

// Loads the scales or zero points of four rows, and repeats each of them four times.
four_rows load_scale_block_values(const float* const (&row_values)[8], size_t r, size_t scale_block) {
  const auto load_two_rows = [&](size_t a, size_t b) {
    return lower_halves(lanes(row_values[a][scale_block]), lanes(row_values[b][scale_block]));
  };
  return {load_two_rows(r, r + 4), load_two_rows(r + 2, r + 6)};
}

// Multiplies the matrix by x. Reads eight rows at a time, one from each eighth of the matrix, so that memory is read as
// eight long streams. Within a block of columns, each row has four partial sums: one for each remainder of the column
// index modulo 4. sums[r] has the partial sums of rows r, r + 4, r + 2 and r + 6.
template <class T, bool has_zero, bool is_fp16>
void multiply_quantized(const dequantizing_gemv_args& args, const weight_scales& weight_params) {
  const size_t rows_per_stream = args.rows / 8;
  const T* row_weights[8];
  const float *scales[8], *zeros[8];
  for (size_t r = 0; r < 8; ++r) {
    const weight_scales stream_scales = weight_params.starting_at_row(r * rows_per_stream, args.depth);
    row_weights[r] =
        static_cast<const T*>(args.weights) + static_cast<ptrdiff_t>(r * rows_per_stream) * args.row_stride;
    scales[r] = stream_scales.scale, zeros[r] = stream_scales.zero;
  }
  for (size_t i = 0, scale_block = 0; i < rows_per_stream; ++i) {
    lanes total(0.0f);
    four_rows sums[] = {four_rows(0.0f), four_rows(0.0f)};
    for (size_t p = 0; p < args.depth; ++scale_block) {
      const auto make_dequantizer = [&](size_t r) -> weight_dequantizer<four_rows, has_zero, is_fp16> {
        return {load_scale_block_values(scales, r, scale_block),
                has_zero ? load_scale_block_values(zeros, r, scale_block) : four_rows(0.0f),
                rounding_factor(weight_params.type)};
      };
      const weight_dequantizer<four_rows, has_zero, is_fp16> weights[] = {make_dequantizer(0), make_dequantizer(1)};
      for (const size_t block_end = p + weight_params.block_length; p < block_end;) {
        const size_t end = std::min(block_end, p / block_depth * block_depth + block_depth);
        for (; p < end; p += 8)
          for (size_t r = 0; r < 2; ++r) {
            const auto halves = load_weight_halves(row_weights[r] + p, row_weights[r + 4] + p, row_weights[r + 2] + p,
                                                   row_weights[r + 6] + p);
            sums[r] = sums[r] + weights[r](halves.first) * broadcast_to_quarters(args.x + p);
            sums[r] = sums[r] + weights[r](halves.last) * broadcast_to_quarters(args.x + p + 4);
          }
        if (p % block_depth != 0 && p != args.depth) continue;
        total = total + add_adjacent(add_adjacent(sums[0].lower(), sums[1].lower()),
                                       add_adjacent(sums[0].upper(), sums[1].upper()));
        sums[0] = sums[1] = four_rows(0.0f);
      }
    }
    float results[8];
    total.store(results);
    for (size_t r = 0; r < 8; ++r) args.sums[r * rows_per_stream + i] = results[r], row_weights[r] += args.row_stride;
  }
}
template <class T> void multiply_quantized_type(const dequantizing_gemv_args& args, const weight_scales& scales) {
  dispatch_weight_kind(scales,
                       [&]<bool has_zero, bool is_fp16>() { multiply_quantized<T, has_zero, is_fp16>(args, scales); });
}

}  // namespace

extern constexpr dequantizing_gemv_kernels dequantizing_gemv_table{
    {multiply_quantized_type<int8_t>, multiply_quantized_type<uint8_t>}};

}  // namespace velt::VELT_ISA
