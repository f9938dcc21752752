// Executes the operation that computes the gradients of a convolution.
#include "foundation/config.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/engine.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/packed_floats.h"

#include <algorithm>
#include <memory>

namespace velt {
namespace {

// Whether the windows fit on the padded axis, and one more window wouldn't fit. The second condition is only checked
// with `is_stride_known`: for a single window, the serialized parameters have a stride of 1 instead of the model's
// stride. `padding_after` may be larger than in the model.
bool do_windows_fit_axis(const window_axis& axis, int64_t padding_after, bool is_stride_known) {
  if (axis.out_size <= 0 || std::max({axis.in_size, axis.out_size, axis.window_size}) >= int64_t{1} << 31) return false;
  const int64_t windows_end = (axis.out_size - 1) * axis.step + window_span(axis),
                input_end = axis.in_size + axis.padding_before;
  return windows_end <= input_end + padding_after && (!is_stride_known || windows_end + axis.step > input_end);
}

// Calls `compute_contiguous` with contiguous memory for a gradient: the memory of `out`, or a buffer that is then
// copied to `out`.
template <class F> int compute_and_store(const view& out, bool single_thread, F&& compute_contiguous) {
  const size_t value_count = element_count(out);
  if (value_count == 0) return 0;
  if (is_packed(out)) return compute_contiguous(static_cast<float*>(out.data));
  const auto buffer = std::make_unique<float[]>(value_count);
  if (compute_contiguous(buffer.get())) return -1;
  const auto plan = plan_reshape(out, matrix_view(buffer.get(), out.data_type, 1, value_count, 0, 1));
  return plan ? run_copy(*plan, single_thread, out.data, out.data_type, buffer.get(), out.data_type) : -1;
}

// Returns the sizes of the convolution whose gradients are computed. Returns nullopt if dy, the gradient of its output,
// doesn't have one element for each window on its input x.
std::optional<convolution_shape> find_gradient_shape(const conv_gradient_params& params, const view& dy, const view& x,
                                                     const view& w) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  layer.i_desc = make_image_descriptor(x), layer.o_desc = make_image_descriptor(dy),
  layer.w_desc = make_image_descriptor(w);
  window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  const auto pads = pads_of(layer);
  int64_t right_pad = int64_t(pads[1]), bottom_pad = int64_t(pads[3]);
  if (params.pad_type != explicit_padding) {
    const window_pads column_pads = compute_same_padding(x_axis, params.pad_type),
                      row_pads = compute_same_padding(y_axis, params.pad_type);
    x_axis.padding_before = column_pads.before, right_pad = column_pads.after;
    y_axis.padding_before = row_pads.before, bottom_pad = row_pads.after;
  }
  const bool is_stride_known = params.layer.o_desc.size[0] != 1 || params.layer.o_desc.size[1] != 1;
  if (!do_windows_fit_axis(x_axis, right_pad, is_stride_known) ||
      !do_windows_fit_axis(y_axis, bottom_pad, is_stride_known))
    return std::nullopt;
  return convolution_shape{.images = x.size[0],
                           .groups = 1,
                           .input_channels = x.size[1],
                           .output_channels = dy.size[1],
                           .y_axis = y_axis,
                           .x_axis = x_axis,
                           .threads = params.single_thread,
                           .are_weights_packed = is_packed(w)};
}

int write_input_gradient(const convolution_shape& shape, const view& deltas, const view& w, const view& dx) {
  const packed_floats weights(w, 0, shape.threads == 1);
  convolution conv = plan_transposed_convolution(shape);
  conv.input = make_image_planes(deltas);
  conv.output = make_image_planes(dx);
  conv.weights = weights.data();
  return convolve(conv);
}

void dump_gradients(const conv_gradient_params& params, const view& dy, const view& x, const view& db) {
  conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  layer.i_desc = make_image_descriptor(x), layer.o_desc = make_image_descriptor(dy);
  layer.bias.data = db.data, layer.bias.data_type = db.data_type;
  const VELTNDArrayDescriptor any_descriptor{};
  const text<100> call_text = describe_call({x.size[0], x.data, size_t(x.stride[0]), dy.data, size_t(dy.stride[0])},
                                            {.in_delta = params.has_input_grad ? &any_descriptor : nullptr,
                                             .weights_delta = params.has_weight_grad ? &any_descriptor : nullptr,
                                             .bias_delta = params.has_bias_grad ? &any_descriptor : nullptr});
  filter_parameters parameters =
      conv_settings{.single_thread = params.single_thread != 0, .compute_type = params.compute_type}
          .to_filter_parameters();
  parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(filter_type::convolution, layer, call_text.c_str(), parameters);
}

}  // namespace

int execute_conv_create_apply_backward_op(const OpCall& call) {
  const auto& params = op_params<conv_gradient_params>(call);
  const auto tensor_view = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view dy = tensor_view(call.input(0)), x = tensor_view(call.input(1)), w = tensor_view(call.input(2));
  const view not_requested{.rank = 1};     // stands for a gradient that isn't computed, and has no elements
  size_t output_index = 0;
  const view dx = params.has_input_grad ? tensor_view(call.output(output_index++)) : not_requested,
             dw = params.has_weight_grad ? tensor_view(call.output(output_index++)) : not_requested,
             db = params.has_bias_grad ? tensor_view(call.output(output_index)) : not_requested;
  for (const view* tensor : {&dy, &x, &w, &dx, &dw, &db})
    if (!tensor->data && element_count(*tensor)) return -1;

  const auto shape = find_gradient_shape(params, dy, x, w);
  const bool has_elements = element_count(x) != 0 || element_count(dy) != 0;
  if (dy.size[0] != x.size[0] || dy.size[1] != w.size[0] || x.size[1] != w.size[1] || (has_elements && !shape) ||
      (params.has_input_grad && !have_same_sizes(dx, x)) || (params.has_weight_grad && !have_same_sizes(dw, w)) ||
      (params.has_bias_grad && db.size[0] != w.size[0]))
    return call.fail(unsupported, "the gradient does not fit the convolution");
  if (get_global_config().verbose) dump_gradients(params, dy, x, db);
  if (element_count(dy) == 0) {            // gradients are sums over dy, so they are 0 if dy has no elements
    for (const view* result : {&dx, &dw, &db})
      if (element_count(*result)) canonical_zero_fill(*result, result->data);
    return 0;
  }
  const bool single_thread = params.single_thread;
  const packed_floats deltas(dy, 0, single_thread);
  const auto compute_dw = [&](float* out) {
    return compute_weight_gradient(*shape, packed_floats(x, 0, single_thread).data(), deltas.data(), out);
  };
  const auto compute_db = [&](float* out) {
    compute_bias_gradient(shape->images, shape->output_channels, shape->output_plane_size(), deltas.data(), out,
                          shape->threads);
    return 0;
  };
  const bool has_failed = (element_count(dx) && write_input_gradient(*shape, deltas.packed_view(), w, dx)) ||
                          compute_and_store(dw, single_thread, compute_dw) ||
                          compute_and_store(db, single_thread, compute_db);
  return has_failed ? -1 : 0;
}

}  // namespace velt
