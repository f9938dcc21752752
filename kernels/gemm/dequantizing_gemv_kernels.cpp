#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/weight_dequantizer.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

using four_row_vector = twice<lanes>;                // a vector with four elements of each of four rows

struct column_halves {
  four_row_vector first_halves, last_halves;
};

#ifndef __AVX512F__
// Returns the first four weights of each row, and the last four.
column_halves split_rows(lanes row_0, lanes row_1, lanes row_2, lanes row_3) {
  const four_row_vector rows_0_1(row_0, row_1), rows_2_3(row_2, row_3);
  return {even_quarters(rows_0_1, rows_2_3), odd_quarters(rows_0_1, rows_2_3)};
}
#endif

// Loads the unscaled values of eight quantized weights of each of four rows. Returns the first four values of each row,
// and the last four.
template <class T> struct quantized_weight_reader {
  explicit quantized_weight_reader(const weight_scales&) {}
  column_halves load(const T* row_0, const T* row_1, const T* row_2, const T* row_3) const {
#ifdef __AVX512F__
    const __m128 rows_0_1 = _mm_castsi128_ps(load_codes_of_two_rows(row_0, row_1)),
                 rows_2_3 = _mm_castsi128_ps(load_codes_of_two_rows(row_2, row_3));
    // Four 8-bit weights have the size of a float, so they are shuffled as one. 0x88 selects floats 0 and 2 of both
    // registers: the first four weights of each row. 0xdd selects floats 1 and 3: the last four.
    return {codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(rows_0_1, rows_2_3, 0x88))),
            codes_to_floats<T>(_mm_castps_si128(_mm_shuffle_ps(rows_0_1, rows_2_3, 0xdd)))};
#else
    const auto load_eight_weights = [](const T* weights) { return integers_as_floats<T>::load(weights); };
    return split_rows(load_eight_weights(row_0), load_eight_weights(row_1), load_eight_weights(row_2),
                      load_eight_weights(row_3));
#endif
  }
};
template <> struct quantized_weight_reader<code_pair> {
  code_value_table values;
  explicit quantized_weight_reader(const weight_scales& scales) : values(scales.code_values) {}
  column_halves load(const code_pair* row_0, const code_pair* row_1, const code_pair* row_2,
                     const code_pair* row_3) const {
#ifdef __AVX512F__
    // Each lane of a quarter gets all eight codes of a row.
    __m512i rows = _mm512_set1_epi32(load_eight_codes(row_0));
    rows = _mm512_mask_set1_epi32(rows, 0x00f0, load_eight_codes(row_1));
    rows = _mm512_mask_set1_epi32(rows, 0x0f00, load_eight_codes(row_2));
    rows = _mm512_mask_set1_epi32(rows, 0xf000, load_eight_codes(row_3));
    return {values.look_up(rows, _mm512_set4_epi32(12, 8, 4, 0)),
            values.look_up(rows, _mm512_set4_epi32(28, 24, 20, 16))};
#else
    return split_rows(values.look_up_eight(row_0), values.look_up_eight(row_1), values.look_up_eight(row_2),
                      values.look_up_eight(row_3));
#endif
  }
};

// Loads the scales or zero points of four rows in a scale block, and repeats each of them four times. The rows are
// first_stream, first_stream + 4, first_stream + 2 and first_stream + 6 of the eight rows that are read at a time.
four_row_vector load_quantization_params(const float* const (&stream_params)[8], size_t first_stream,
                                         size_t scale_block) {
  const auto load_two_streams = [&](size_t lower_stream, size_t upper_stream) {
    return lower_halves(lanes(stream_params[lower_stream][scale_block]),
                        lanes(stream_params[upper_stream][scale_block]));
  };
  return {load_two_streams(first_stream, first_stream + 4), load_two_streams(first_stream + 2, first_stream + 6)};
}

// The rows of the matrix are read as eight streams: eight rows at a time, one from each eighth of the matrix. Memory is
// then read in long contiguous runs.
template <class T> struct row_streams {
  static constexpr size_t weights_per_element = std::is_same_v<T, code_pair> ? 2 : 1;
  const T* weights[8];                               // the current row of each stream
  const float *scales[8], *zero_points[8];           // of the first row

  row_streams(const dequantizing_gemv_args& args, const weight_scales& all_scales) {
    const size_t rows_per_stream = args.rows / 8;
    for (size_t stream = 0; stream < 8; ++stream) {
      const size_t first_row = stream * rows_per_stream;
      const weight_scales stream_scales = all_scales.starting_at_row(first_row, args.columns);
      weights[stream] = static_cast<const T*>(args.weights) + static_cast<ptrdiff_t>(first_row) * args.row_stride;
      scales[stream] = stream_scales.scales;
      zero_points[stream] = stream_scales.zero_points;
    }
  }

  // Loads eight weights of the streams whose sums are in `eight_row_sums::partial_sums[i]`.
  column_halves load_eight_columns(const quantized_weight_reader<T>& reader, size_t i, size_t column) const {
    const size_t offset = column / weights_per_element;
    return reader.load(weights[i] + offset, weights[i + 4] + offset, weights[i + 2] + offset, weights[i + 6] + offset);
  }
};

// The sums of the eight current rows. Within a block of k_block_size columns, each row has four partial sums: one for
// each remainder of the column index modulo 4.
struct eight_row_sums {
  lanes totals{0.0f};
  // partial_sums[i] has the partial sums of streams i, i + 4, i + 2 and i + 6.
  four_row_vector partial_sums[2] = {four_row_vector(0.0f), four_row_vector(0.0f)};

  void add_partial_sums_to_totals() {
    totals = totals + add_adjacent(add_adjacent(partial_sums[0].lower(), partial_sums[1].lower()),
                                   add_adjacent(partial_sums[0].upper(), partial_sums[1].upper()));
    partial_sums[0] = four_row_vector(0.0f);
    partial_sums[1] = four_row_vector(0.0f);
  }
};

// Multiplies all rows by x, eight rows at a time: one from each eighth of the matrix (see `row_streams`). The numbers
// of rows and columns are multiples of 8. Each row consists of scale blocks, whose weights share a scale and a zero
// point. The scales of successive rows are contiguous, so `scale_block` is counted on from row to row.
//
// Each vector has four elements of each of four rows. Vector 0 is for the rows of streams 0, 4, 2 and 6, and vector 1
// for those of streams 1, 5, 3 and 7. In this order, adding adjacent lanes results in the sums of streams 0 to 7.
template <class T, bool has_zero, bool is_fp16>
void multiply_quantized(const dequantizing_gemv_args& args, const weight_scales& all_scales) {
  using dequantizer = weight_dequantizer<four_row_vector, has_zero, is_fp16>;
  row_streams<T> streams(args, all_scales);
  const quantized_weight_reader<T> reader(all_scales);
  const auto make_dequantizer = [&](size_t first_stream, size_t scale_block) -> dequantizer {
    const four_row_vector scales = load_quantization_params(streams.scales, first_stream, scale_block);
    const four_row_vector zero_points =
        has_zero ? load_quantization_params(streams.zero_points, first_stream, scale_block) : four_row_vector(0.0f);
    return {scales, zero_points, rounding_factor(all_scales.type)};          // rounds weights to the type of the scales
  };
  const size_t rows_per_stream = args.rows / 8;
  size_t scale_block = 0;
  for (size_t row_in_stream = 0; row_in_stream < rows_per_stream; ++row_in_stream) {
    eight_row_sums sums;
    size_t column = 0;
    while (column < args.columns) {
      const dequantizer dequantizers[] = {make_dequantizer(0, scale_block), make_dequantizer(1, scale_block)};
      const size_t scale_block_end = column + all_scales.block_length;
      while (column < scale_block_end) {
        // Partial sums are added to the totals at the end of each block of k_block_size columns.
        const size_t k_block_end = column / k_block_size * k_block_size + k_block_size;
        const size_t end = std::min(scale_block_end, k_block_end);
        for (; column < end; column += 8) {
          for (size_t i = 0; i < 2; ++i) {
            const column_halves weights = streams.load_eight_columns(reader, i, column);
            four_row_vector& partial_sums = sums.partial_sums[i];
            partial_sums =
                partial_sums + dequantizers[i](weights.first_halves) * broadcast_to_quarters(args.x + column);
            partial_sums =
                partial_sums + dequantizers[i](weights.last_halves) * broadcast_to_quarters(args.x + column + 4);
          }
        }
        if (column == k_block_end || column == args.columns) sums.add_partial_sums_to_totals();
      }
      ++scale_block;
    }
    float stream_results[8];
    sums.totals.store(stream_results);
    for (size_t stream = 0; stream < 8; ++stream) {
      args.sums[stream * rows_per_stream + row_in_stream] = stream_results[stream];
      streams.weights[stream] += args.row_stride;
    }
  }
}
template <class T> void multiply_quantized_type(const dequantizing_gemv_args& args, const weight_scales& scales) {
  dispatch_weight_kind(scales,
                       [&]<bool has_zero, bool is_fp16>() { multiply_quantized<T, has_zero, is_fp16>(args, scales); });
}

}  // namespace

extern constexpr dequantizing_gemv_kernels dequantizing_gemv_table{
    .multiply_int8 = multiply_quantized_type<int8_t>,
    .multiply_uint8 = multiply_quantized_type<uint8_t>,
    .multiply_nibbles = multiply_quantized_type<code_pair>};

}  // namespace velt::VELT_ISA
