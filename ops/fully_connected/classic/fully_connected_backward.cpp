#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/contraction/contraction.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/matrix.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

namespace velt {
namespace {

using descriptor = VELTNDArrayDescriptor;

bool is_supported_gradient_type(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16;
}

// Whether the buffer of a gradient can hold a row of `row_length` elements. Returns true for a descriptor without
// sizes, because the layer then determines them.
bool can_hold_row(const descriptor& gradient, size_t row_length) {
  if (gradient.size[0] == 0 || row_length == 0) return true;
  if (gradient.layout == VELTDataLayoutVector) return gradient.size[0] >= row_length;
  const auto last_offset = checked_mul(row_length - 1, std::max<size_t>(gradient.stride[0], 1));
  return last_offset && *last_offset < ndarray_data_size(gradient) / element_bytes(gradient.data_type);
}

// Returns a view of `data` with the size and type of `rows`, but with contiguous rows.
view make_packed_view(const view& rows, void* data) {
  view packed = rows;
  packed.stride[0] = 1;
  packed.stride[1] = static_cast<ptrdiff_t>(rows.size[0]);
  packed.data = data;
  return packed;
}

// Whether the strides of a weight gradient are valid if its layout lists inputs and neurons in the opposite order.
// Elements must not overlap or exceed the buffer. The buffer isn't checked if elements would overlap in the order that
// the layout states, because the caller can't mean this order then.
bool are_transposed_strides_valid(const view& dw) {
  const size_t inputs = dw.size[0], neurons = dw.size[1];
  const auto input_stride = static_cast<size_t>(dw.stride[0]), neuron_stride = static_cast<size_t>(dw.stride[1]);
  const auto do_elements_overlap = [&](size_t inner_stride, size_t outer_stride) {
    const size_t common_divisor = std::gcd(inner_stride, outer_stride);
    return outer_stride / common_divisor < inputs && inner_stride / common_divisor < neurons;
  };
  const bool exceeds_buffer =
      (inputs > neurons && input_stride > neuron_stride) || (inputs < neurons && input_stride < neuron_stride);
  return !do_elements_overlap(input_stride, neuron_stride) &&
         (!exceeds_buffer || do_elements_overlap(neuron_stride, input_stride));
}

matrix make_matrix(const view& rows) { return matrix(rows, rows.stride[0], rows.stride[1]); }

// Computes activation_input_delta = dy * f'(x) for an activation y = f(x). f'(x) is computed from y. Returns false if
// this is impossible for f, because its derivative also depends on x.
bool multiply_by_activation_derivative(const VELTActivation& activation, const view& y, const view& dy,
                                       const view& activation_input_delta) {
  if (activation_backward_needs_input(activation, false)) return false;
  const size_t n = dy.size[0];
  std::vector<float> outputs(round_up(n, 8)), output_deltas(outputs.size());
  for (size_t row = 0; row < dy.size[1]; ++row) {
    read_column(make_matrix(y), 0, row, n, outputs.data());
    read_column(make_matrix(dy), 0, row, n, output_deltas.data());
    activation_backward_operands operands;
    operands.out = outputs.data();
    operands.out_delta = output_deltas.data();
    operands.in_delta_type = activation_input_delta.data_type;
    operands.in_delta = element_ptr(activation_input_delta, row * n);
    apply_activation_backward(activation, operands, n);
  }
  return true;
}

// Copies `rows` to `target`, or adds them to `target` if `accumulate` is set. If `target` has a single row, it receives
// the sum of all rows.
int copy_or_sum_rows(const view& rows, const view& target, bool accumulate, size_t threads) {
  static constexpr float one = 1;
  contraction_params params;
  params.out_type = target.data_type, params.a_type = rows.data_type, params.b_type = VELTDataTypeFloat32;
  params.accumulate = accumulate;
  params.output_nest.add_dimension(target.size[0], {target.stride[0], rows.stride[0], 0});
  if (target.size[1] == rows.size[1])
    params.output_nest.add_dimension(target.size[1], {target.stride[1], rows.stride[1], 0});
  else params.sum_nest.add_dimension(rows.size[1], {rows.stride[1], 0});
  return contract(std::move(params), target.data, rows.data, &one, threads);
}

// Computes the gradients of the input, weights and bias from dy, the gradient of the output.
class gradient_computation {
 public:
  gradient_computation(const fully_connected_filter& filter, size_t rows, const view& dy)
      : filter_(filter), row_count_(rows), dy_(dy) {}

  int compute_input_delta(const batched_descriptor& requested_delta) const {
    descriptor dx_descriptor = *requested_delta.item_descriptor;
    flatten_chw_descriptor(dx_descriptor);
    if (dx_descriptor.layout == VELTDataLayoutImageCHW)
      return report_failure<1>("VELT Fully Connected Backward: input delta VELTDataLayoutImageCHW isn't supported");
    if (!can_hold_row(dx_descriptor, filter_.layer.i_desc.size[0]))
      return report_failure<1>("VELT Fully Connected Backward: failed to compute input delta");
    ndarray_fill_default_strides(dx_descriptor);
    dx_descriptor.size[0] = filter_.layer.i_desc.size[0];
    const view dx = make_batch_view(dx_descriptor, dx_descriptor.data, row_count_,
                                    requested_delta.batch_stride == 0 ? dx_descriptor.size[0] * dx_descriptor.stride[0]
                                                                      : requested_delta.batch_stride);
    const view w = transposed(make_weights_view(filter_.layer.w_desc));
    const auto multiply_by_weights = [&](const view& target) {
      return fully_connected(dy_, w, {}, target, {}, filter_.parameters.thread_count) == 0
                 ? 0
                 : report_failure<1>("VELT Fully Connected Backward: failed to compute input delta");
    };
    if (!is_accumulated_gradient(&dx_descriptor)) return multiply_by_weights(dx);
    const call_scratch scratch(filter_.parameters, checked_mul(row_count_, dx_descriptor.size[0]),
                               element_bytes(dx_descriptor.data_type));
    if (!scratch.data)
      return report_failure("VELT Fully Connected Backward: failed to allocate input delta scratch buffer");
    const view product = make_packed_view(dx, scratch.data);
    const int status = multiply_by_weights(product);
    return status ? status : copy_or_sum_rows(product, dx, true, filter_.parameters.thread_count);
  }

  int compute_weights_delta(const descriptor& requested_delta, const void* x, size_t x_stride) const {
    if (!x)
      return report_failure<1>(
          "VELT Fully Connected Backward: user requested weights delta but didn't supply original inputs");
    const size_t inputs = filter_.layer.i_desc.size[0], outputs = filter_.layer.o_desc.size[0];
    const bool is_column_major = requested_delta.layout == VELTDataLayoutColumnMajorMatrix,
               is_last_major = requested_delta.layout == VELTDataLayout2DLastMajor,
               has_array_layout = is_last_major || requested_delta.layout == VELTDataLayout2DFirstMajor;
    if (!is_column_major && !has_array_layout && requested_delta.layout != VELTDataLayoutRowMajorMatrix)
      return report_failure<1>("VELT Fully Connected Backward: unsupported weights delta layout");
    if (requested_delta.size[0] != (is_column_major ? outputs : inputs) ||
        requested_delta.size[1] != (is_column_major ? inputs : outputs))
      return report_failure<1>("VELT Fully Connected Backward: weights sizes doesn't match weights delta sizes");
    const bool has_contiguous_neurons = is_column_major || is_last_major;
    const size_t default_stride =
        (has_contiguous_neurons ? outputs : inputs) * std::max<size_t>(requested_delta.stride[0], 1);
    view dw = make_batch_view(requested_delta, requested_delta.data, outputs,
                              requested_delta.stride[1] != 0 ? requested_delta.stride[1] : default_stride);
    dw.size[0] = inputs;
    if (has_contiguous_neurons) std::swap(dw.stride[0], dw.stride[1]);
    if (has_array_layout && !are_transposed_strides_valid(dw))
      return report_failure<1>("VELT Fully Connected Backward: unsupported weights delta layout");
    const view in = make_batch_view(filter_.layer.i_desc, x, row_count_, x_stride);
    return fully_connected_weight_gradient(in, dy_, dw, is_accumulated_gradient(&requested_delta),
                                           filter_.parameters.thread_count) == 0
               ? 0
               : report_failure<1>("VELT Fully Connected Backward: failed to compute weights delta");
  }

  // Computes the gradient of the bias, with as many elements as the bias. The descriptors of the bias and of its
  // gradient may both leave out their size.
  int compute_bias_delta(descriptor bias_delta) const {
    const descriptor& bias = filter_.layer.bias;
    flatten_bias(bias_delta);
    // A matrix that can't be flattened, because its elements have no common stride, keeps the size of its first
    // dimension.
    if (bias.data && bias_delta.size[0] != 0 && bias_delta.size[0] < dy_.size[0])
      return report_failure<1>(
          "VELT Fully Connected Backward: bias delta has fewer elements than the layer has outputs");
    size_t gradient_length = bias.size[0] != 0 ? bias.size[0] : bias.data ? dy_.size[0] : bias_delta.size[0];
    if (bias_delta.size[0] != 0) gradient_length = std::min(gradient_length, bias_delta.size[0]);
    if (!bias.data && is_accumulated_gradient(&bias_delta)) {
      if (get_global_config().verbose)
        report_failure("VELT Fully Connected Backward: no bias, bias delta ignored");
      return 0;
    }
    view bias_delta_view = make_batch_view(bias_delta, bias_delta.data, 1, 0), summed_rows = dy_;
    bias_delta_view.size[0] = bias.data ? std::min(gradient_length, summed_rows.size[0]) : gradient_length;
    if (!bias.data) summed_rows.size[1] = 0;      // without a bias, its gradient is 0: a sum of no rows
    return copy_or_sum_rows(summed_rows, bias_delta_view, is_accumulated_gradient(&bias_delta),
                            filter_.parameters.thread_count);
  }

 private:
  const fully_connected_filter& filter_;
  const size_t row_count_;
  const view& dy_;
};

}  // namespace

int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, batched_descriptor out_delta,
                                   const fully_connected_gradients& gradients) {
  if (!filter) return 0;
  if (!out_delta.item_descriptor) return report_failure("VELT Fully Connected Backward: output delta is NULL");
  if (!is_supported_gradient_type(out_delta.item_descriptor->data_type))
    return report_failure("VELT Fully Connected Backward: only float32 or bfloat16 output delta are supported");
  const struct { const descriptor* delta; const char* type_error; } requests[] = {
      {gradients.in_delta.item_descriptor,
       "VELT Fully Connected Backward: input delta only support float32 or bfloat16"},
      {gradients.weights_delta, "VELT Fully Connected Backward: weights delta only support float32 or bfloat16"},
      {gradients.bias_delta, "VELT Fully Connected Backward: bias delta only support float32 or bfloat16"}};
  for (const auto& [delta, message] : requests) {
    if (delta && !is_supported_gradient_type(delta->data_type)) return report_failure(message);
    if (delta && !delta->data) return report_failure("VELT Fully Connected Backward: data of a gradient is NULL");
  }
  if (std::ranges::none_of(requests, [](const auto& request) { return request.delta != nullptr; })) return 0;
  const auto is_sparse = [](const descriptor& w) { return w.layout == VELTDataLayoutFullyConnectedSparse; };
  if (is_sparse(filter->layer.w_desc) || (gradients.weights_delta && is_sparse(*gradients.weights_delta)))
    return report_failure(
        "VELT Fully Connected Backward: operation is currently unsupported.  We only support sparse weights for "
        "inference.");

  const fully_connected_layer_parameters& layer = filter->layer;
  descriptor dy_descriptor = *out_delta.item_descriptor;
  flatten_chw_descriptor(dy_descriptor);
  if (dy_descriptor.layout == VELTDataLayoutImageCHW)
    return report_failure("VELT Fully Connected Backward: output delta VELTDataLayoutImageCHW isn't supported");
  if (!can_hold_row(dy_descriptor, layer.o_desc.size[0]))
    return report_failure("VELT Fully Connected Backward: output delta has fewer elements than the layer has outputs");
  ndarray_fill_default_strides(dy_descriptor);
  dy_descriptor.size[0] = layer.o_desc.size[0];
  const auto given_or_packed_stride = [](size_t stride, const descriptor& rows) {
    return stride == 0 ? rows.size[0] * std::max<size_t>(rows.stride[0], 1) : stride;
  };
  view dy = make_batch_view(dy_descriptor, dy_descriptor.data, batch_count,
                            given_or_packed_stride(out_delta.batch_stride, dy_descriptor));

  std::optional<call_scratch> activation_delta_buffer;
  if (layer.activation.function != VELTActivationFunctionIdentity) {
    activation_delta_buffer.emplace(filter->parameters, checked_mul(batch_count, dy_descriptor.size[0]),
                                    element_bytes(dy_descriptor.data_type));
    if (!activation_delta_buffer->data && batch_count > 0)
      return report_failure("VELT Fully Connected Backward: failed to allocate output delta scratch buffer");
    const view activation_input_delta = make_packed_view(dy, activation_delta_buffer->data);
    if (!y || !multiply_by_activation_derivative(
                  with_rounded_bounds(layer.activation, layer.o_desc),
                  make_batch_view(layer.o_desc, y, batch_count, given_or_packed_stride(y_stride, layer.o_desc)), dy,
                  activation_input_delta))
      return report_failure<1>("VELT Fully Connected Backward: apply activation backward failed");
    dy = activation_input_delta;
  }
  const gradient_computation computation(*filter, batch_count, dy);
  int status = 0;
  if (gradients.in_delta.item_descriptor) status = computation.compute_input_delta(gradients.in_delta);
  if (status == 0 && gradients.weights_delta)
    status =
        computation.compute_weights_delta(*gradients.weights_delta, x, given_or_packed_stride(x_stride, layer.i_desc));
  if (status == 0 && gradients.bias_delta) status = computation.compute_bias_delta(*gradients.bias_delta);
  return status;
}

}  // namespace velt
