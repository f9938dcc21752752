// Executes the operation that computes the gradients of a convolution.
#include "foundation/config.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/engine.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/packed_floats.h"

#include <algorithm>

namespace velt {
namespace {

// Whether the windows fit on the padded axis. `padding_after` may be larger than in the model.
bool do_windows_fit_axis(const window_axis& axis, int64_t padding_after) {
  constexpr auto size_limit = static_cast<int64_t>(conv_size_limit);
  if (axis.out_size <= 0 || std::max({axis.in_size, axis.out_size, axis.window_size}) >= size_limit) return false;
  const int64_t last_window_end = (axis.out_size - 1) * axis.step + window_span(axis);
  return last_window_end <= axis.padding_before + axis.in_size + padding_after;
}

// Whether a window after the last one would end behind the input, so that the output has the expected number of
// windows.
bool has_all_windows(const window_axis& axis) {
  const int64_t next_window_end = axis.out_size * axis.step + window_span(axis);
  return next_window_end > axis.padding_before + axis.in_size;
}

// Calls `compute_contiguous` with contiguous memory for a gradient: the memory of `out`, or a buffer that is then
// copied to `out`. Returns 0 on success, and -1 on failure.
template <class F> int compute_and_store(const view& out, bool single_thread, F&& compute_contiguous) {
  const size_t value_count = element_count(out);
  if (value_count == 0) return 0;
  if (is_packed(out)) return compute_contiguous(static_cast<float*>(out.data));
  call_vector<float> buffer(value_count);
  if (compute_contiguous(buffer.data())) return -1;
  const view contiguous_row = matrix_view(buffer.data(), out.data_type, 1, value_count, 0, 1);
  const auto plan = plan_reshape(out, contiguous_row);
  if (!plan) return -1;
  return run_copy(*plan, thread_limit(single_thread), out.data, out.data_type, buffer.data(), out.data_type);
}

// Returns the sizes of the convolution whose gradients are computed. Returns nullopt if dy, the gradient of its output,
// doesn't have one element for each window on its input x.
std::optional<convolution_shape> find_gradient_shape(const conv_gradient_params& params, const view& dy, const view& x,
                                                     const view& w) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  layer.i_desc = make_image_descriptor(x);
  layer.o_desc = make_image_descriptor(dy);
  layer.w_desc = make_image_descriptor(w);
  window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  const auto pads = pads_of(layer);      // left, right, top, bottom
  int64_t right_padding = int64_t(pads[1]), bottom_padding = int64_t(pads[3]);
  if (params.pad_type != explicit_padding) {
    const window_pads column_padding = compute_same_padding(x_axis, params.pad_type),
                      row_padding = compute_same_padding(y_axis, params.pad_type);
    x_axis.padding_before = column_padding.before;
    y_axis.padding_before = row_padding.before;
    right_padding = column_padding.after;
    bottom_padding = row_padding.after;
  }
  if (!do_windows_fit_axis(x_axis, right_padding) || !do_windows_fit_axis(y_axis, bottom_padding)) return std::nullopt;
  // For a single window, the serialized parameters have a stride of 1 instead of the model's stride, so it is unknown
  // where the next window would be.
  const uint64_t* const serialized_output_size = params.layer.o_desc.size;
  const bool is_stride_known = serialized_output_size[0] != 1 || serialized_output_size[1] != 1;
  if (is_stride_known && (!has_all_windows(x_axis) || !has_all_windows(y_axis))) return std::nullopt;
  return convolution_shape{.images = x.size[0],
                           .groups = 1,                    // `is_valid_operation` rejects other numbers
                           .input_channels = x.size[1],
                           .output_channels = dy.size[1],
                           .y_axis = y_axis,
                           .x_axis = x_axis,
                           .threads = thread_limit(params.single_thread),
                           .are_weights_packed = is_packed(w)};
}

// The following functions compute gradients. They return 0 on success, and -1 on failure.
int write_input_gradient(const convolution_shape& shape, const view& deltas, const view& w, const view& dx) {
  const packed_floats weights(w, shape.threads == 1);
  convolution conv = plan_transposed_convolution(shape);
  conv.input = make_image_planes(deltas);
  conv.output = make_image_planes(dx);
  conv.weights = weights.data();
  return convolve(conv);
}

// Logs the operation in the format of a backward call of a layer in the C interface.
void dump_gradients(const conv_gradient_params& params, const view& dy, const view& x, const view& db) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  layer.i_desc = make_image_descriptor(x);
  layer.o_desc = make_image_descriptor(dy);
  layer.bias.data = db.data;
  layer.bias.data_type = db.data_type;
  const filter_call call{.batch_size = x.size[0],
                         .in = x.data,
                         .in_stride = size_t(x.stride[0]),
                         .out = dy.data,
                         .out_stride = size_t(dy.stride[0])};
  const VELTNDArrayDescriptor any_descriptor{};          // only tells that a gradient was requested
  const filter_gradients gradients{.in_delta = params.has_input_grad ? &any_descriptor : nullptr,
                                   .weights_delta = params.has_weight_grad ? &any_descriptor : nullptr,
                                   .bias_delta = params.has_bias_grad ? &any_descriptor : nullptr};
  const conv_settings settings{.single_thread = params.single_thread != 0, .compute_type = params.compute_type};
  filter_parameters parameters = settings.to_filter_parameters();
  parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(filter_type::convolution, layer, describe_call(call, gradients).c_str(), parameters);
}

// The operands of a convolution, and their gradients. Gradients that weren't requested have no elements.
struct gradient_operands {
  view x, w;
  view dy;                               // gradient of the output
  view dx{.rank = 1}, dw{.rank = 1}, db{.rank = 1};        // gradients of the input, the weights and the bias

  // Reads the operands of an operation that computes gradients. Its inputs are dy, x and w. It only has outputs for the
  // requested gradients, in the order dx, dw, db.
  explicit gradient_operands(const OpCall& call) {
    const auto& params = op_params<conv_gradient_params>(call);
    dy = make_tensor_view(call.context, call.input(0));
    x = make_tensor_view(call.context, call.input(1));
    w = make_tensor_view(call.context, call.input(2));
    size_t output_count = 0;
    for (const auto& [is_requested, gradient] :
         {std::pair(params.has_input_grad, &dx), {params.has_weight_grad, &dw}, {params.has_bias_grad, &db}}) {
      if (!is_requested) continue;
      *gradient = make_tensor_view(call.context, call.output(output_count));
      ++output_count;
    }
  }

  bool has_data() const {
    return std::ranges::all_of(std::initializer_list<const view*>{&dy, &x, &w, &dx, &dw, &db},
                               [](const view* tensor) { return tensor->data || element_count(*tensor) == 0; });
  }

  bool has_matching_sizes(const conv_gradient_params& params) const {
    if (dy.size[0] != x.size[0] || dy.size[1] != w.size[0] || x.size[1] != w.size[1]) return false;
    if (params.has_input_grad && !have_same_sizes(dx, x)) return false;
    if (params.has_weight_grad && !have_same_sizes(dw, w)) return false;
    return !params.has_bias_grad || db.size[0] == w.size[0];
  }
};

// Computes the requested gradients: dx of the input, dw of the weights, and db of the bias. The others have no
// elements, and are skipped. `packed_floats` provides a tensor as contiguous fp32 values. `compute_and_store` does the
// reverse: it calls the function with contiguous memory, and copies the result to the tensor if necessary. Returns 0 on
// success, and -1 on failure.
int write_gradients(const convolution_shape& shape, const gradient_operands& operands, bool single_thread) {
  const packed_floats deltas(operands.dy, single_thread);
  const bool needs_dx = element_count(operands.dx) != 0;
  if (needs_dx && write_input_gradient(shape, deltas.packed_view(), operands.w, operands.dx)) return -1;
  const auto compute_dw = [&](float* dw) {
    const packed_floats input(operands.x, single_thread);
    return compute_weight_gradient(shape, input.data(), deltas.data(), dw);
  };
  if (compute_and_store(operands.dw, single_thread, compute_dw)) return -1;
  const auto compute_db = [&](float* db) {
    compute_bias_gradient(shape.images, shape.output_channels, shape.output_plane_size(), deltas.data(), db,
                          shape.threads);
    return 0;
  };
  return compute_and_store(operands.db, single_thread, compute_db);
}

}  // namespace

// Computes up to three gradients of a convolution: those of its input, its weights and its bias.
int execute_conv_create_apply_backward_op(const OpCall& call) {
  const auto& params = op_params<conv_gradient_params>(call);
  const gradient_operands operands(call);
  if (!operands.has_data()) return -1;
  const auto shape = find_gradient_shape(params, operands.dy, operands.x, operands.w);
  const bool has_elements = element_count(operands.x) != 0 || element_count(operands.dy) != 0;
  if (!operands.has_matching_sizes(params) || (has_elements && !shape))
    return call.fail(unsupported, "the gradient does not fit the convolution");
  if (get_global_config().verbose) dump_gradients(params, operands.dy, operands.x, operands.db);
  if (element_count(operands.dy) != 0) return write_gradients(*shape, operands, params.single_thread);
  // Gradients are sums over dy, so they are 0 if dy has no elements.
  for (const view* gradient : {&operands.dx, &operands.dw, &operands.db})
    if (element_count(*gradient) != 0) canonical_zero_fill(*gradient, gradient->data);
  return 0;
}

}  // namespace velt
