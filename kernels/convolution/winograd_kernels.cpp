#include "kernels/convolution/winograd_kernels.h"

#include "kernels/simd/elementwise.h"

#include <algorithm>
#include <utility>

namespace velt::VELT_ISA {
namespace {

using channel_vector = twice<lanes>;
constexpr size_t lanes_per_vector = lane_count<channel_vector>;

// Output channels are in panels of 32, as in the other kernels.
constexpr size_t panel_channels = 32, taps_per_kernel = 9;

[[gnu::always_inline]] inline channel_vector operator*(float factor, channel_vector x) {
  return channel_vector(factor) * x;
}

// Stores even + odd and even - odd. Most rows of the transformation matrices are in pairs, which only differ in the
// sign of the odd elements.
[[gnu::always_inline]] inline void store_sum_and_difference(channel_vector even, channel_vector odd,
                                                            channel_vector* out) {
  out[0] = even + odd;
  out[1] = even - odd;
}

// Multiplies 8 elements by the transformation matrix of the input.
[[gnu::always_inline]] inline void transform_input_vector(const channel_vector (&in)[8], channel_vector (&out)[8]) {
  out[0] = 180.0f * (in[0] - in[6]) + 945.0f * (in[4] - in[2]);
  out[1] = 180.0f * (in[7] - in[1]) + 945.0f * (in[3] - in[5]);
  store_sum_and_difference(4.25f * in[4] - (in[2] + in[6]), 4.25f * in[3] - (in[1] + in[5]), out + 2);
  store_sum_and_difference(0.25f * in[2] - 1.25f * in[4] + in[6], 0.5f * in[1] - 2.5f * in[3] + 2.0f * in[5], out + 4);
  store_sum_and_difference(4.0f * in[2] - 5.0f * in[4] + in[6], 2.0f * in[1] - 2.5f * in[3] + 0.5f * in[5], out + 6);
}

// Transforms a window of 8 x 8 input positions to 8 x 8 elements by Winograd's algorithm, for each channel: first the
// rows of the window, and then the columns of the result, for 16 channels at a time. The channels of a position are
// contiguous in `window`. Transformed elements are numbered column by column, so the one in row y and column x is
// stored at transformed + (8 * x + y) * element_stride.
void transform_input(const float* window, size_t row_stride, size_t pixel_stride, size_t channels, float* transformed,
                     size_t element_stride) {
  for (size_t channel = 0; channel < channels; channel += lanes_per_vector) {
    channel_vector rows[8][8], vector[8], out[8];
#pragma GCC unroll 8
    for (size_t y = 0; y < 8; ++y) {
      for (size_t x = 0; x < 8; ++x)
        vector[x] = channel_vector::load(window + y * row_stride + x * pixel_stride + channel);
      transform_input_vector(vector, rows[y]);
    }
#pragma GCC unroll 8
    for (size_t x = 0; x < 8; ++x) {
      for (size_t y = 0; y < 8; ++y) vector[y] = rows[y][x];
      transform_input_vector(vector, out);
      for (size_t y = 0; y < 8; ++y) out[y].store(transformed + (8 * x + y) * element_stride + channel);
    }
  }
}

// Multiplies 3 taps by two rows of the transformation matrix of the weights. The pairs of rows are:
//   0: (1 0 0) / 180 and (0 0 1) / 180     2: (2 4 8) / 180 and (2 -4 8) / 180
//   1: (1 1 1) * 2/9 and (1 -1 1) * 2/9    3: (4 2 1) / 180 and (4 -2 1) / 180
// The factors belong to those in the matrices of the input and the output.
template <size_t RowPair>
[[gnu::always_inline]] inline void transform_weight_vector(const channel_vector (&taps)[3], channel_vector* out) {
  const channel_vector outer_scale(1 / 180.0f), inner_scale(2 / 9.0f);
  if constexpr (RowPair == 0) {
    out[0] = taps[0] * outer_scale;
    out[1] = taps[2] * outer_scale;
    return;
  }
  if constexpr (RowPair == 1) store_sum_and_difference(taps[0] + taps[2], taps[1], out);
  if constexpr (RowPair == 2) store_sum_and_difference(2.0f * taps[0] + 8.0f * taps[2], 4.0f * taps[1], out);
  if constexpr (RowPair == 3) store_sum_and_difference(4.0f * taps[0] + taps[2], 2.0f * taps[1], out);
  const channel_vector scale = RowPair == 1 ? inner_scale : outer_scale;
  out[0] = out[0] * scale;
  out[1] = out[1] * scale;
}

// Transforms 3 x 3 kernels by Winograd's algorithm, which makes 8 x 8 elements of each. Only computes two columns of
// these elements, 2 * ColumnPair and the next one: transforms the rows of a kernel to the elements in these columns,
// and then the columns. `taps` has the weights of 32 output channels, as [input channel][row][column][output channel].
// Each element has an array [input channel][output channel] in `transformed`. The array for row y of column x (0 or 1)
// starts at (8 * x + y) * element_stride.
template <size_t ColumnPair>
void transform_weights(const float* taps, size_t channels, float* transformed, size_t element_stride) {
  for (size_t input_channel = 0; input_channel < channels; ++input_channel)
    for (size_t lane = 0; lane < panel_channels; lane += lanes_per_vector) {
      const float* const kernel = taps + input_channel * taps_per_kernel * panel_channels + lane;
      float* const element = transformed + input_channel * panel_channels + lane;
      channel_vector rows[3][2], vector[3], out[8];
      for (size_t y = 0; y < 3; ++y) {
        for (size_t x = 0; x < 3; ++x) vector[x] = channel_vector::load(kernel + (3 * y + x) * panel_channels);
        transform_weight_vector<ColumnPair>(vector, rows[y]);
      }
      for (size_t x = 0; x < 2; ++x) {
        for (size_t y = 0; y < 3; ++y) vector[y] = rows[y][x];
        transform_weight_vector<0>(vector, out);
        transform_weight_vector<1>(vector, out + 2);
        transform_weight_vector<2>(vector, out + 4);
        transform_weight_vector<3>(vector, out + 6);
        for (size_t y = 0; y < 8; ++y) out[y].store(element + (8 * x + y) * element_stride);
      }
    }
}

void transform_weights(const float* taps, size_t channels, size_t column_pair, float* transformed,
                       size_t element_stride) {
  constexpr decltype(&transform_weights<0>) transform_column_pair[] = {transform_weights<0>, transform_weights<1>,
                                                                       transform_weights<2>, transform_weights<3>};
  transform_column_pair[column_pair](taps, channels, transformed, element_stride);
}

// Multiplies 8 elements by the transformation matrix of the output.
[[gnu::always_inline]] inline void transform_output_vector(const channel_vector (&in)[8],
                                                           channel_vector (&out)[winograd_output_tile]) {
  const channel_vector sum_23 = in[2] + in[3], difference_23 = in[2] - in[3];
  const channel_vector sum_45 = in[4] + in[5], difference_45 = in[4] - in[5];
  const channel_vector sum_67 = in[6] + in[7], difference_67 = in[6] - in[7];
  out[0] = in[0] + sum_23 + sum_45 + 32.0f * sum_67;
  out[1] = difference_23 + 2.0f * difference_45 + 16.0f * difference_67;
  out[2] = sum_23 + 4.0f * sum_45 + 8.0f * sum_67;
  out[3] = difference_23 + 8.0f * difference_45 + 4.0f * difference_67;
  out[4] = sum_23 + 16.0f * sum_45 + 2.0f * sum_67;
  out[5] = difference_23 + 32.0f * difference_45 + difference_67 + in[1];
}

// Computes a tile of up to 6 x 6 results from 8 x 8 sums of transformed products, the last step of Winograd's
// algorithm. Transforms the rows of the sums, and then the columns of the result, for 16 of the 32 output channels at a
// time. The sum in row y and column x starts at transformed + (8 * x + y) * element_stride, and the result there at
// results + (y * row_stride + x) * 32. At the edges of the output, only the first `height` rows and `width` columns of
// the tile are results.
void transform_output(const float* transformed, size_t element_stride, float* results, size_t row_stride, size_t height,
                      size_t width) {
  for (size_t lane = 0; lane < panel_channels; lane += lanes_per_vector) {
    channel_vector rows[8][winograd_output_tile], vector[8], out[winograd_output_tile];
#pragma GCC unroll 8
    for (size_t y = 0; y < 8; ++y) {
      for (size_t x = 0; x < 8; ++x)
        vector[x] = channel_vector::load(transformed + (8 * x + y) * element_stride + lane);
      transform_output_vector(vector, rows[y]);
    }
    for (size_t x = 0; x < width; ++x) {
      for (size_t y = 0; y < 8; ++y) vector[y] = rows[y][x];
      transform_output_vector(vector, out);
      for (size_t y = 0; y < height; ++y) out[y].store(results + (y * row_stride + x) * panel_channels + lane);
    }
  }
}

}  // namespace

constinit const winograd_kernels winograd_table = {.transform_input = transform_input,
                                                   .transform_weights = transform_weights,
                                                   .transform_output = transform_output};

}  // namespace velt::VELT_ISA
