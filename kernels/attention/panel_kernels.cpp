#include "kernels/attention/panel_kernels.h"

#include "kernels/activation/softmax_steps.h"

#include <cmath>

namespace velt::VELT_ISA {
namespace {

using row_lanes = twice<lanes>;                          // elements of adjacent rows in one column of a panel
constexpr size_t rows_at_once = lane_count<row_lanes>;
static_assert(panel_rows % rows_at_once == 0);

template <class V> V round_to_fp16(V x) { return rounded<f16>(x); }

// Returns an approximation of e^x for x <= 0. If x is NaN, the result is 0.
template <class V> V approximate_exp(V x) {
  constexpr float ln_of_smallest_float = std::bit_cast<float>(0xc2ce8ed0);       // ln(2^-149)
  x = max(x, V(ln_of_smallest_float));
  const V n = truncate(x * V(log2_e)), r = subtract_ln2(x, n);
  const V exp_of_remainder = (r * r * horner(r, 0.041665796f, 0.16666666f, 0.5f) + r) + V(1.0f);
  // 2^n can be too small for a normal number, so it is computed as 2^(n + 33) * 2^-33.
  return exp_of_remainder * power_of_two(n, 33) * V(0x1p-33f);
}

void round_values(float* x, size_t n) {
  transform_blocks<f32>(x, n, [](lanes v) { return f16::round(v); }, contiguous_reader<f32>{x});
}

void add_values(float* x, const float* y, size_t n) {
  transform_blocks<f32>(
      x, n, [](lanes a, lanes b) { return a + b; }, contiguous_reader<f32>{x}, contiguous_reader<f32>{y});
}

// Replaces each element x of all columns by transform(x, column), for `rows_at_once` rows, beginning with `first_row`.
template <class F> void transform_columns(float* panel, size_t columns, size_t first_row, F transform) {
  for (size_t c = 0; c < columns; ++c) {
    float* const x = panel + c * panel_rows + first_row;
    transform(row_lanes::load(x), c).store(x);
  }
}

// Replaces the scores in each row by their softmax. A panel has 64 rows (`panel_rows`) in column-major order, with a
// column for each key. So a vector has the scores of 16 rows for one key, and each lane computes the softmax of its own
// row. Rounds the elements to fp16 after every step, as separate fp16 operations would, but sums the exponentials in
// fp32. `scale` is null if the scores are already scaled.
void softmax_rows(float* panel, size_t key_count, const float* scale) {
  for (size_t first_row = 0; first_row < panel_rows; first_row += rows_at_once) {
    constexpr float lowest_fp16_value = -65504;
    row_lanes max_score(lowest_fp16_value), sum(0.0f);
    transform_columns(panel, key_count, first_row, [&](row_lanes x, size_t) {
      if (scale) x = round_to_fp16(x * row_lanes(*scale));
      max_score = max(x, max_score);
      return x;
    });
    transform_columns(panel, key_count, first_row, [&](row_lanes x, size_t) {
      const row_lanes exponentials = round_to_fp16(approximate_exp(round_to_fp16(x - max_score)));
      sum = sum + exponentials;
      return exponentials;
    });
    const row_lanes reciprocal_sum = round_to_fp16(row_lanes(1.0f) / sum);
    transform_columns(panel, key_count, first_row,
                      [&](row_lanes x, size_t) { return round_to_fp16(x * reciprocal_sum); });
  }
}

// Divides each row by its root mean square, and multiplies column c by scale[c]. A panel has 64 rows (`panel_rows`) in
// column-major order, so a vector has elements of 16 rows, and each lane sums up the squares of its own row.
// `transform_columns` visits all columns of these rows.
void rms_normalize_rows(float* panel, size_t columns, const half* scale, float epsilon) {
  const row_lanes sqrt_columns(std::sqrt(static_cast<float>(columns)));
  for (size_t first_row = 0; first_row < panel_rows; first_row += rows_at_once) {
    row_lanes sum_of_squares(0.0f);
    transform_columns(panel, columns, first_row, [&](row_lanes x, size_t) {
      sum_of_squares = sum_of_squares + x * x;
      return x;
    });
    const row_lanes factor = round_to_fp16(row_lanes(1.0f) / sqrt(sum_of_squares + row_lanes(epsilon)) * sqrt_columns);
    transform_columns(panel, columns, first_row, [&](row_lanes x, size_t c) {
      return round_to_fp16(x * factor * row_lanes(to_float(scale[c])));
    });
  }
}

// Rotates pairs of adjacent columns, 16 rows at a time:
//   first column  = first_cos * first column - second_sin * second column
//   second column = first_sin * first column + second_cos * second column
// A panel has 64 rows (`panel_rows`) in column-major order. The compiler has swapped the sines of each pair, so that
// each sine is stored in the column that it is multiplied by. The tables consist of blocks of 32 rows, in which the
// values of a column are contiguous.
void rotate_rows(float* panel, size_t columns, const half* cos, const half* sin, size_t row_count, float scale) {
  constexpr size_t rows_per_table_block = 32;
  const auto multiply = [](row_lanes x, row_lanes y) { return round_to_fp16(x * y); };
  const auto load_table_rows = [](const half* table) {
    return load_blocks<row_lanes>(contiguous_reader<f16>{table}, 0);
  };
  for (size_t first_row = 0; first_row < row_count; first_row += rows_at_once) {
    const size_t table_block = first_row / rows_per_table_block, row_in_block = first_row % rows_per_table_block;
    for (size_t column = 0; column + 1 < columns; column += 2) {
      const size_t table_offset = (table_block * columns + column) * rows_per_table_block + row_in_block;
      const half *const first_cos = cos + table_offset, *const second_cos = first_cos + rows_per_table_block;
      const half *const first_sin = sin + table_offset, *const second_sin = first_sin + rows_per_table_block;
      float* const first_out = panel + column * panel_rows + first_row;
      float* const second_out = first_out + panel_rows;
      const row_lanes x = row_lanes::load(first_out), y = row_lanes::load(second_out);
      const row_lanes rotated_x =
          round_to_fp16(multiply(load_table_rows(first_cos), x) - multiply(load_table_rows(second_sin), y));
      const row_lanes rotated_y =
          round_to_fp16(multiply(load_table_rows(first_sin), x) + multiply(load_table_rows(second_cos), y));
      multiply(rotated_x, row_lanes(scale)).store(first_out);
      multiply(rotated_y, row_lanes(scale)).store(second_out);
    }
  }
}

void scale_rows_by_gates(float* panel, size_t columns, const float* gates) {
  for (size_t first_row = 0; first_row < panel_rows; first_row += rows_at_once) {
    const row_lanes factor = round_to_fp16(sigmoid(row_lanes::load(gates + first_row)));
    transform_columns(panel, columns, first_row, [&](row_lanes x, size_t) { return round_to_fp16(x * factor); });
  }
}

// Replaces n scores by e^(score - max_score), and returns the sum of these exponentials.
float compute_row_exponentials(float* scores, size_t n, float max_score) {
  row_lanes sums(0.0f);
  size_t i = 0;
  for (; n - i >= rows_at_once; i += rows_at_once) {
    const row_lanes exponentials = approximate_exp(row_lanes::load(scores + i) - row_lanes(max_score));
    exponentials.store(scores + i);
    sums = sums + exponentials;
  }
  float partial_sums[rows_at_once], sum = 0;
  sums.store(partial_sums);
  for (const float x : partial_sums) sum += x;
  for (; i < n; ++i) {
    scores[i] = std::exp(scores[i] - max_score);
    sum += scores[i];
  }
  return sum;
}

// Stores softmax(scores * scale) of a single row in `weights`, and overwrites the scores. Returns false if all
// exponentials are 0.
bool softmax_row(half* weights, float* scores, size_t n, float scale) {
  if (n == 0) return true;
  if (n == 1) {
    weights[0] = to_half(1.0f);
    return true;
  }
  const contiguous_reader<f32> score_reader{scores};
  transform_blocks<f32>(scores, n, [=](lanes x) { return x * lanes(scale); }, score_reader);
  running_maximum maximum;
  maximum.include_row(score_reader, n);
  const float sum = compute_row_exponentials(scores, n, maximum.value());
  if (sum == 0) return false;
  const float reciprocal_sum = 1 / sum;
  transform_blocks<f16>(weights, n, [=](lanes x) { return x * lanes(reciprocal_sum); }, score_reader);
  return true;
}

}  // namespace

constinit const panel_kernels panel_table = {.round_values = round_values,
                                             .add_values = add_values,
                                             .softmax_rows = softmax_rows,
                                             .rms_normalize_rows = rms_normalize_rows,
                                             .rotate_rows = rotate_rows,
                                             .scale_rows_by_gates = scale_rows_by_gates,
                                             .softmax_row = softmax_row};

}  // namespace velt::VELT_ISA
