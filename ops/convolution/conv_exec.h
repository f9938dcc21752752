// Executors of 1D and 2D convolutions, and shape inference for dynamic sizes.
#pragma once

#include "graph/runtime/op_call.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/convolution/convolution.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/records.h"
#include "platform/large_pages.h"

namespace velt {

// Returns the axis for columns (k = 0) or rows (k = 1) of a layer with dynamic sizes.
template <class Record> window_axis window_axis_of(const Record& record, size_t k, int64_t in, int64_t out) {
  window_axis axis{in, out, int64_t(record.window[k]), int64_t(record.stride[k]), int64_t(record.dilation[k]),
                   int64_t(record.pad[2 * k])};
  if (record.pad_type != pads_given) axis.before = same_pads(axis, record.pad_type).before;
  return axis;
}

inline constexpr char channels_differ[] = "VELT convolution: the input has other channels than the weights";
inline constexpr char kernel_too_large[] =
    "VELT convolution: Error in shape deduction: dilated kernel size should not be "
    "smaller than padded input.";

// Returns the number of windows on an axis with `in` elements and the given total padding; nullopt if no window fits.
constexpr std::optional<int64_t> count_windows(int64_t in, int64_t padding, int64_t window, int64_t step,
                                               int64_t dilation, window_padding padding_mode) {
  if (in >= int64_t{1} << 62) return std::nullopt;        // more than memory can have; sums with smaller sizes don't
                                                          // overflow
  if (padding_mode != pads_given) return same_outputs(in, step);
  const int64_t last_start = in + padding - ((window - 1) * dilation + 1);
  return last_start < 0 ? std::nullopt : std::optional(last_start / step + 1);
}

inline int reject_window(const ShapeCall& call) { return call.fail(unsupported, kernel_too_large); }

// Writes the sizes of the result.
// - excess_padding: how much larger the padding in the record is than that of the model, for x and y
// - missing_windows: how many of the windows that fit are not in the model, for x and y
// - reject: called if no window fits
template <class Record>
int deduce_forward_sizes(const ShapeCall& call, const Record& record, int64_t outputs,
                         std::array<uint64_t, 2> excess_padding = {}, int (*reject)(const ShapeCall&) = reject_window,
                         std::array<int64_t, 2> missing_windows = {}) {
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape result = input_shape;
  result[1] = outputs;
  for (size_t k = 2; k < input_shape.rank; ++k) {
    const size_t axis = input_shape.rank - 1 - k;         // x, y
    if (input_shape[k] < 0) continue;
    const int64_t padding = record.pad[2 * axis] + record.pad[2 * axis + 1] - excess_padding[axis],
                  window = record.window[axis], step = record.stride[axis], dilation = record.dilation[axis];
    const auto windows = count_windows(input_shape[k], padding, window, step, dilation, record.pad_type);
    if (!windows || *windows < missing_windows[axis]) return reject(call);
    result[k] = *windows - missing_windows[axis];
  }
  return write_output_shape(call, {}, result);
}
int deduce_conv_dynamic_shape(const ShapeCall& call);

// Returns the parameters of a layer whose dynamic sizes are known now.
conv_layer_parameters describe_current_layer(const view& in, const view& out, const convolution& conv,
                                             VELTDataType weights_type,
                                             VELTDataLayout weights_layout = VELTDataLayoutConvolutionWeightsOIHW);

// Logs the parameters of a layer, if such dumps are enabled.
void dump_layer(const OpCall& call, const conv_layer_parameters& layer, const conv_settings& settings);
template <class Record> conv_settings settings_of(const Record& record) {
  return {.has_bias = record.has_bias != 0,
          .single_thread = record.single_thread != 0,
          .compute_type = record.compute_type};
}

// Operations that a convolution computes as well, without intermediate results: a normalization or activation after it,
// and the dilation of its input.
struct fused_conv_operations {
  const channel_normalization* normalization = nullptr;  // only if the planes of the output are contiguous
  VELTActivation activation{};                         // for layers with dynamic sizes, instead of a normalization
  const image_planes* undilated_input = nullptr;       // before dilation, or null
  int64_t input_row_dilation = 1, input_column_dilation = 1;

  bool has_any() const { return normalization || undilated_input || activation.function != 0; }
};

// Executes any forward kernel for this processor. Returns -1 without logging an error if it can't be fused with these
// operations.
int run_convolution(const OpCall& call, const fused_conv_operations& fused);
inline int execute_convolution_op(const OpCall& call) { return run_convolution(call, {}); }

// Returns n elements of an input as fp32: in place, or converted to `copy`. Returns null if the input has another size,
// which may be dynamic. Throws std::bad_alloc.
const float* read_as_fp32(const OpCall& call, size_t input, size_t n, platform::float_buffer& copy);

// Converts a view [N, C, ((D,) H,) W]. Images of 1D layers have height 1.
image_planes planes_of(const view& tensor);
// Returns the convolution between two tensors. The caller has to set weights, bias and activation.
convolution make_convolution(const view& in, const view& out, size_t groups, const window_axis& rows,
                             const window_axis& columns, bool single_thread);
inline int64_t width_of(const view& image) { return static_cast<int64_t>(image.size[image.rank - 1]); }
inline int64_t height_of(const view& image) { return image.rank == 4 ? static_cast<int64_t>(image.size[2]) : 1; }

// Whether `out` has the sizes of `in` after dilation by these factors.
bool has_dilated_sizes(std::span<const uint64_t> factors, const view& out, const view& in);

int execute_conv_create_apply_backward_op(const OpCall& call);
int execute_conv_trans_vector_op(const OpCall& call);

}  // namespace velt
