// 2D and 3D convolutions. The results have the same bits for any number of threads.
#pragma once

#include "foundation/window.h"
#include "kernels/normalization/normalization.h"

#include <velt/functions.h>
#include <velt/types.h>

#include <cstddef>

namespace velt {

class element_conversion;

// A view of images [image][channel][row][column] or volumes [image][channel][slice][row][column]. Strides are in
// elements. The elements are fp32, fp16 or bf16. Those of an input may also be integers, which are converted without a
// scale.
struct image_planes {
  void* data = nullptr;
  VELTDataType type = VELTDataTypeFloat32;
  ptrdiff_t image_stride = 0, channel_stride = 0, row_stride = 0, column_stride = 1, slice_stride = 0;

  void* element_ptr(size_t image, size_t channel, size_t row = 0, size_t column = 0, size_t slice = 0) const;
  // Converts n fp32 values to `type` with `from_fp32`, and stores them along a row, from address `out` on.
  void write_row(const element_conversion& from_fp32, const float* values, size_t n, void* out) const;
};

// The order in which the products of a result are added, as the nesting of the loops over input channels, kernel rows
// and kernel columns, outermost loop first. by_position: the position in the output determines whether a result has the
// order channel_row_column or row_channel_column; see by_position.cpp.
enum class accumulation_order : uint8_t { row_column_channel, channel_row_column, row_channel_column, by_position };

// The value that the sum of a result starts with.
enum class sum_start : uint8_t {
  zero,               // 0; the bias is added to the finished sum
  bias,
  // Each input channel has a partial sum. The partial sum of the first channel starts with the bias, and the others
  // with 0.
  bias_by_channel
};

// A nonzero weight of an output channel, and its position in the kernel.
struct sparse_weight {
  uint32_t input_channel, row, column;
  float value;
};
// The nonzero weights of all output channels. The weights of a channel are contiguous, in the order in which their
// products are added.
struct sparse_weight_list {
  const sparse_weight* weights = nullptr;
  const size_t* channel_ends = nullptr;  // for each output channel, the index after its last weight
  bool has_fp16_sums = false;            // whether sums are rounded to fp16 after each addition
};

// Returns a view of contiguous fp32 images.
image_planes make_contiguous_planes(const float* data, size_t channels, int64_t height, int64_t width);

// Layers are simplified, or split into smaller convolutions. Both start with a copy of this struct. If a new member
// depends on the position or the channel of a result, it has to be adapted in these copies: see convolution.cpp,
// by_position.cpp, input_dilation.cpp, point_convolution.cpp, and integer_convolution.cpp in ops/convolution/classic/.
struct convolution {
  size_t images = 1, groups = 1;
  size_t input_channels = 1, output_channels = 1;  // channels per group
  window_axis y_axis{}, x_axis{};        // axes of the image rows and columns, padded with zeros
  // The depth axis of volumes, whose weights are [output channel][input channel][slice][row][column]. Volumes must not
  // have dilated input or transposed weights.
  window_axis z_axis{};
  image_planes input{}, output{};        // must not overlap
  // Dilation of the input: n means that n - 1 zeros lie between two elements. `y_axis.in_size` and `x_axis.in_size`
  // include these zeros, but the zeros are neither stored nor multiplied. If a dilation isn't 1, steps have to be 1,
  // and `initial_sum` has to be `zero` or `bias`.
  int64_t input_row_dilation = 1, input_column_dilation = 1;
  const float* weights = nullptr;        // [group][output channel][input channel][row][column] by default
  bool has_weight_panels = false;        // `weights` has panels of 32 output channels: see weights.h
  // `weights` has the layout [group][input channel][output channel][row][column], with rows and columns reversed.
  bool has_transposed_weights = false;
  // Nonzero weights, which replace `weights`. Only for a single group and steps of 1.
  const sparse_weight_list* sparse = nullptr;
  const float* bias = nullptr;           // one value for each output channel, or null
  VELTActivation activation{};           // elementwise function of sum + bias
  // Normalization of the results, or null; needs contiguous planes.
  const channel_normalization* normalization = nullptr;
  accumulation_order accumulation = accumulation_order::row_column_channel;
  // What the sums start with. accumulation_order::by_position requires `zero`, and `bias_by_channel` requires
  // accumulation_order::channel_row_column.
  sum_start initial_sum = sum_start::zero;
  // Adds the products in another order, which `convolve_small` in depthwise_kernels.cpp defines for each kernel. Only
  // for a single input and output channel, 3 x 3 or 5 x 5 kernels, and steps of 1 or 2.
  bool has_small_kernel_order = false;
  // Uses Winograd's algorithm, which has fewer multiplications but rounds differently. Only for 3 x 3 kernels with
  // steps and dilations of 1.
  bool uses_winograd = false;
  // Omits products of weights and padding. They are 0, or NaN if the weight is infinite or NaN.
  bool skips_padding = false;
  size_t threads = 0;                    // maximum number of threads; 0 for one per core

  constexpr size_t output_height() const { return static_cast<size_t>(y_axis.out_size); }
  constexpr size_t output_width() const { return static_cast<size_t>(x_axis.out_size); }
  constexpr size_t output_plane_size() const { return static_cast<size_t>(y_axis.out_size * x_axis.out_size); }
  constexpr size_t all_output_channels() const { return groups * output_channels; }
  constexpr size_t kernel_height() const { return static_cast<size_t>(y_axis.window_size); }
  constexpr size_t kernel_width() const { return static_cast<size_t>(x_axis.window_size); }
  constexpr size_t tap_count() const { return static_cast<size_t>(y_axis.window_size * x_axis.window_size); }
  // also the number of products that are added for a result
  constexpr size_t weights_per_output() const { return input_channels * tap_count(); }
};

// Computes output = activation(sum + bias), and normalizes the results. Each sum starts with `initial_sum` and adds its
// products in the order `accumulation`. Sums are fp32, and products are rounded before they are added (no FMA). Each
// result is rounded once to the type of the output. Returns 0 on success, and -1 if the kernel is too large for 32-bit
// offsets.
int convolve(const convolution& conv);

// Whether `convolve` is faster with unpacked weights than with weight panels, even if packing takes no time. This is so
// for some layers whose windows are mostly padding.
bool prefers_unpacked_weights(const convolution& conv);

}  // namespace velt
