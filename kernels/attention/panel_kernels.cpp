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
  x = max(x, V(std::bit_cast<float>(0xc2ce8ed0)));
  const V n = truncate(x * V(log2_e)), r = subtract_ln2(x, n);
  const V y = (r * r * horner(r, 0.041665796f, 0.16666666f, 0.5f) + r) + V(1.0f);
  return y * power_of_two(n, 33) * V(0x1p-33f);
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

void softmax_rows(float* panel, size_t key_count, const float* scale) {
  for (size_t first_row = 0; first_row < panel_rows; first_row += rows_at_once) {
    row_lanes max_score(-65504.0f), sum(0.0f);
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

void rotate_rows(float* panel, size_t columns, const half* cos, const half* sin, size_t row_count,
                 float scale) {
  constexpr size_t rows_per_table_block = 32;
  const auto multiply = [](row_lanes x, row_lanes y) { return round_to_fp16(x * y); };
  for (size_t first_row = 0; first_row < row_count; first_row += rows_at_once)
    for (size_t c = 0; c + 1 < columns; c += 2) {
      const size_t table_offset = first_row / rows_per_table_block * rows_per_table_block * columns +
                                  c * rows_per_table_block + first_row % rows_per_table_block;
      const auto load_table_rows = [&](const half* table, size_t column) {
        return load_blocks<row_lanes>(contiguous_reader<f16>{table + table_offset + column * rows_per_table_block}, 0);
      };
      float *const x_out = panel + c * panel_rows + first_row, *const y_out = x_out + panel_rows;
      const row_lanes x = row_lanes::load(x_out), y = row_lanes::load(y_out);
      const row_lanes rotated_x =
          round_to_fp16(multiply(load_table_rows(cos, 0), x) - multiply(load_table_rows(sin, 1), y));
      const row_lanes rotated_y =
          round_to_fp16(multiply(load_table_rows(sin, 0), x) + multiply(load_table_rows(cos, 1), y));
      multiply(rotated_x, row_lanes(scale)).store(x_out);
      multiply(rotated_y, row_lanes(scale)).store(y_out);
    }
}

void scale_rows_by_gates(float* panel, size_t columns, const float* gates) {
  for (size_t first_row = 0; first_row < panel_rows; first_row += rows_at_once) {
    const row_lanes factor = round_to_fp16(sigmoid(row_lanes::load(gates + first_row)));
    transform_columns(panel, columns, first_row, [&](row_lanes x, size_t) { return round_to_fp16(x * factor); });
  }
}

bool softmax_row(half* weights, float* scores, size_t n, float scale) {
  if (n < 2) {
    if (n == 1) weights[0] = to_half(1.0f);
    return true;
  }
  transform_blocks<f32>(scores, n, [=](lanes x) { return x * lanes(scale); }, contiguous_reader<f32>{scores});
  running_maximum maximum;
  maximum.include_row(contiguous_reader<f32>{scores}, n);
  const float max_score = maximum.value();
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
  for (; i < n; ++i) sum += scores[i] = std::exp(scores[i] - max_score);
  if (sum == 0) return false;
  const float reciprocal_sum = 1 / sum;
  transform_blocks<f16>(weights, n, [=](lanes x) { return x * lanes(reciprocal_sum); }, contiguous_reader<f32>{scores});
  return true;
}

}  // namespace

constinit const panel_kernels panel_table = {
    round_values, add_values, softmax_rows, rms_normalize_rows, rotate_rows, scale_rows_by_gates, softmax_row};

}  // namespace velt::VELT_ISA
