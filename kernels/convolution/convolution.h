// 2D and 3D convolutions. Results are the same bits for any number of threads.
#pragma once

#include "foundation/window.h"
#include "kernels/normalization/normalization.h"

#include <velt/functions.h>
#include <velt/types.h>

#include <cstddef>

namespace velt {

class element_conversion;

// Images [image][channel][row][column] or volumes [image][channel][slice][row][column] of fp32, fp16 or bf16. Strides
// are in elements. The input may also have integers, which are converted without a scale.
struct image_planes {
  void* data = nullptr;
  VELTDataType type = VELTDataTypeFloat32;
  ptrdiff_t image_stride = 0, channel_stride = 0, row_stride = 0, column_stride = 1, slice_stride = 0;

  void* element_ptr(size_t image, size_t channel, size_t row, size_t column, size_t slice = 0) const;
  // Stores n values in adjacent elements of a row, from `out` on. `from_fp32` converts to `type`.
  void write_row(const element_conversion& from_fp32, const float* values, size_t n, void* out) const;
};

// The order of the loops over input channels, kernel rows and kernel columns of a sum, outermost first. by_position:
// channel_row_column or row_channel_column, depending on the position in the output; see by_position.cpp.
enum class term_order : uint8_t { row_column_channel, channel_row_column, row_channel_column, by_position };

// What a sum starts with.
enum class sum_start : uint8_t {
  zero,               // the bias is added at the end
  bias,
  bias_by_channel     // each input channel has a partial sum, and the first one starts with the bias; then these are
                      // added
};

// A nonzero weight of an output channel, and its position in the kernel.
struct sparse_weight {
  uint32_t input_channel, row, column;
  float value;
};
// The weights of sparse kernels: those of each output channel in the order of its sum, one channel after the other.
struct sparse_weight_list {
  const sparse_weight* weights = nullptr;
  const size_t* channel_ends = nullptr;  // index after the last weight of each output channel
  bool has_fp16_sums = false;            // sums are rounded to fp16 after each term
};

// Returns a view of contiguous fp32 images.
image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width);

struct convolution {
  size_t images = 1, groups = 1;
  size_t inputs = 1, outputs = 1;        // channels of a group
  window_axis rows{}, columns{};         // `out` is the size to compute; windows may extend into padding, which is 0
  window_axis slices{};                  // of volumes; weights are [output channel][input channel][slice][row][column]
  image_planes input{}, output{};        // must not overlap
  // The distance between input elements. If it isn't 1, there are zeros between them, which are neither stored nor
  // multiplied, but included in `rows.in` and `columns.in`. Then steps have to be 1, and sums have to start with 0 or
  // the bias.
  int64_t input_row_dilation = 1, input_column_dilation = 1;
  const float* weights = nullptr;        // [group][output channel][input channel][row][column],
  bool has_weight_panels = false;        // or in panels of 32 output channels: see weights.h,
  bool has_transposed_weights = false;   // or [group][input channel][output channel][row][column], with rows and
                                         // columns reversed
  const sparse_weight_list* sparse = nullptr;            // instead of `weights`; for a single group and steps of 1
  const float* bias = nullptr;           // one value for each output channel, or null
  VELTActivation activation{};           // an elementwise function
  const channel_normalization* normalization = nullptr;  // of the results, or null; needs contiguous planes
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;     // `zero` for by_position; bias_by_channel needs channel_row_column
  bool has_small_kernel_order = false;   // for a single channel, 3 x 3 or 5 x 5, steps of 1 or 2: see small_kernel.h
  bool uses_winograd = false;            // for 3 x 3, steps and dilations of 1: fewer products, but other rounding
  bool skips_padding = false;  // omits products of padding and weights: these may be infinite or NaN
  size_t threads = 0;                    // maximum; 0: one per core

  constexpr size_t taps() const { return static_cast<size_t>(rows.window * columns.window); }
  constexpr size_t weights_per_output() const { return inputs * taps(); }  // and terms of a sum
};

// Computes output = activation(sum + bias). Each sum starts as `start` specifies, and adds its terms in order. Sums are
// fp32, and products are rounded before they are added (no FMA). Each result is rounded once to the type of the output,
// and then normalized. Returns 0, or -1 if memory is exhausted or the kernel is too large for 32-bit offsets.
int convolve(const convolution& conv);

// Whether the layer is faster with unpacked weights than with panels that have been packed before, because its windows
// are mostly padding.
bool prefers_unpacked_weights(const convolution& conv);

}  // namespace velt
