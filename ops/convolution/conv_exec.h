// Executes 1D and 2D convolutions of graphs, and infers the shapes of their outputs.
#pragma once

#include "foundation/call_memory.h"
#include "graph/runtime/op_call.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/convolution/convolution.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/records.h"

namespace velt {

// Returns the window parameters for an axis of an image, with the sizes of this execution.
template <class Record>
window_axis read_window_axis(const Record& params, record_axis axis_index, int64_t input_size, int64_t output_size) {
  window_axis axis{.in_size = input_size,
                   .out_size = output_size,
                   .window_size = int64_t(params.window[axis_index]),
                   .step = int64_t(params.stride[axis_index]),
                   .dilation = int64_t(params.dilation[axis_index]),
                   .padding_before = int64_t(params.pad[2 * axis_index])};
  if (params.pad_type != explicit_padding)
    axis.padding_before = compute_same_padding(axis, params.pad_type).before;
  return axis;
}

inline constexpr char channels_differ_error[] = "VELT convolution: the input has other channels than the weights";
inline constexpr char kernel_too_large_error[] =
    "VELT convolution: Error in shape deduction: dilated kernel size should not be "
    "smaller than padded input.";

// Returns how many windows fit on an axis with `input_size` elements and a total of `total_padding` elements before and
// after them. Returns nullopt if no window fits.
constexpr std::optional<int64_t> count_windows(int64_t input_size, int64_t total_padding, int64_t window, int64_t step,
                                               int64_t dilation, window_padding padding_mode) {
  constexpr int64_t max_input_size = int64_t{1} << 62;      // larger than any memory; prevents overflow below
  if (input_size >= max_input_size) return std::nullopt;
  if (padding_mode != explicit_padding) return same_padding_output_size(input_size, step);
  const int64_t last_window_start = input_size + total_padding - ((window - 1) * dilation + 1);
  if (last_window_start < 0) return std::nullopt;
  return last_window_start / step + 1;
}

inline int report_kernel_too_large(const ShapeCall& call) { return call.fail(unsupported, kernel_too_large_error); }

// What the output size of a convolution depends on, besides the layer's parameters. The arrays have a value for columns
// and one for rows.
struct output_size_options {
  // padding that the compiler added for the kernel, and that the output doesn't cover
  std::array<uint64_t, 2> excess_padding{};
  std::array<int64_t, 2> excluded_windows{};       // windows that fit on the input, but have no element in the output
  int (*report_error)(const ShapeCall&) = report_kernel_too_large;       // called if no window fits on the input
};

// Infers the shape of a convolution's output, and stores it. Returns 0 on success. The default `options` are right,
// unless the compiler has added padding or a dilation of the input.
template <class Record>
int deduce_forward_sizes(const ShapeCall& call, const Record& params, int64_t output_channels,
                         const output_size_options& options = {}) {
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape output_shape = input_shape;
  output_shape[1] = output_channels;
  for (size_t k = 2; k < input_shape.rank; ++k) {
    const bool is_known = input_shape[k] >= 0;
    if (!is_known) continue;
    const size_t axis = input_shape.rank - 1 - k;         // serialized parameters list columns first, then rows
    const int64_t total_padding = params.pad[2 * axis] + params.pad[2 * axis + 1] - options.excess_padding[axis],
                  window = params.window[axis], step = params.stride[axis], dilation = params.dilation[axis];
    const auto window_count = count_windows(input_shape[k], total_padding, window, step, dilation, params.pad_type);
    if (!window_count || *window_count < options.excluded_windows[axis]) return options.report_error(call);
    output_shape[k] = *window_count - options.excluded_windows[axis];
  }
  return write_output_shape(call, no_error, output_shape);
}
int deduce_conv_dynamic_shape(const ShapeCall& call);

// Returns the layer's parameters with the sizes of these tensors.
conv_layer_parameters make_current_layer(const view& in, const view& out, const convolution& conv,
                                         VELTDataType weights_type,
                                         VELTDataLayout weights_layout = VELTDataLayoutConvolutionWeightsOIHW);

// Logs the layer's parameters if such logging is enabled.
void dump_layer_if_enabled(const OpCall& call, const conv_layer_parameters& layer, const conv_settings& settings);
template <class Record> conv_settings read_settings(const Record& params) {
  return {.has_bias = params.has_bias != 0,
          .single_thread = params.single_thread != 0,
          .compute_type = params.compute_type};
}

// Operations that are fused with a convolution: a normalization or an activation of the output, and a dilation of the
// input.
struct fused_conv_operations {
  const channel_normalization* normalization = nullptr;  // needs contiguous output planes; null: none
  VELTActivation activation{};                         // needs a kernel for dynamic sizes, and no `normalization`
  const image_planes* undilated_input = nullptr;       // the input before its dilation; null: no dilation
  int64_t input_row_dilation = 1, input_column_dilation = 1;

  bool has_any() const { return normalization || undilated_input || activation.function != 0; }
};

// Executes an ordinary convolution together with the operations in `fused`. Returns 0, or -1 without an error message
// if the kernel doesn't support these operations.
int run_convolution(const OpCall& call, const fused_conv_operations& fused);
inline int execute_convolution_op(const OpCall& call) {
  constexpr fused_conv_operations no_fused_operations{};
  return run_convolution(call, no_fused_operations);
}

// Returns the operation's input number `input_index`, which must have `value_count` elements, as fp32. The result is
// the input's own data, or a copy that `converted_copy` owns. Returns null if the input has another size. Throws
// std::bad_alloc.
const float* read_as_fp32(const OpCall& call, size_t input_index, size_t value_count, float_buffer& converted_copy);

// Converts a tensor [N, C, W], [N, C, H, W] or [N, C, D, H, W] to the description of images that kernels use. Images
// without H have a single row.
image_planes make_image_planes(const view& tensor);
// Returns a convolution from `in` to `out`. The caller has to set the weights, bias and activation.
convolution make_convolution(const view& in, const view& out, size_t groups, const window_axis& y_axis,
                             const window_axis& x_axis, bool single_thread);
inline int64_t width_of(const view& image) { return static_cast<int64_t>(image.size[image.rank - 1]); }
inline int64_t height_of(const view& image) { return image.rank == 4 ? static_cast<int64_t>(image.size[2]) : 1; }

// Whether `out` has the shape of `in` after a dilation of its spatial dimensions by these factors.
bool has_dilated_sizes(std::span<const uint64_t> dilations, const view& out, const view& in);

int execute_conv_create_apply_backward_op(const OpCall& call);
int execute_conv_trans_vector_op(const OpCall& call);

}  // namespace velt
