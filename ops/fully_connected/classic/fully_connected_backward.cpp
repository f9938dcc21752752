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

// The result if the computation of a gradient fails (see `fully_connected_gradients`). Other errors return -1, the
// default of `report_failure`.
constexpr int computation_failed = 1;

bool is_supported_gradient_type(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16;
}

// Whether the buffer of a gradient can hold a row of `row_length` elements. Returns true for a descriptor without
// sizes, because the layer then determines them.
bool can_hold_row(const descriptor& gradient, size_t row_length) {
  if (gradient.size[0] == 0 || row_length == 0) return true;
  if (gradient.layout == VELTDataLayoutVector) return gradient.size[0] >= row_length;
  const auto last_offset = checked_mul(row_length - 1, std::max<size_t>(gradient.stride[0], 1));
  const uint64_t size = ndarray_data_size(gradient);
  return last_offset && is_addressable_size(size) && *last_offset < size / element_bytes(gradient.data_type);
}

// Returns `stride`, the distance between rows in elements. If it is 0, returns the distance between contiguous rows.
size_t row_stride_or_default(size_t stride, const descriptor& rows) {
  return stride != 0 ? stride : rows.size[0] * std::max<size_t>(rows.stride[0], 1);
}

// Returns a view of the gradient of an input or output, with rows of `row_length` elements. If this is impossible, logs
// `image_error` or `length_error`, and returns nullopt.
std::optional<view> make_gradient_view(const batched_descriptor& gradient, size_t row_length, size_t row_count,
                                       const char* image_error, const char* length_error) {
  descriptor rows = *gradient.item_descriptor;
  flatten_chw_descriptor(rows);
  if (rows.layout == VELTDataLayoutImageCHW) return report_failure<std::nullopt>(image_error);
  if (!can_hold_row(rows, row_length)) return report_failure<std::nullopt>(length_error);
  ndarray_fill_default_strides(rows);
  rows.size[0] = row_length;
  return make_batch_view(rows, rows.data, row_count, row_stride_or_default(gradient.batch_stride, rows));
}

// Returns a view of `data` with the size and type of `rows`, but with contiguous rows.
view make_packed_view(const view& rows, void* data) {
  view packed = rows;
  packed.stride[0] = 1;
  packed.stride[1] = static_cast<ptrdiff_t>(rows.size[0]);
  packed.data = data;
  return packed;
}

// Whether two elements of a matrix have the same offset. The closest such elements are stride1 / gcd apart in dimension
// 0, and stride0 / gcd in dimension 1, where gcd is the greatest common divisor of the strides.
bool do_elements_overlap(size_t size0, size_t stride0, size_t size1, size_t stride1) {
  const size_t common_divisor = std::gcd(stride0, stride1);
  return stride1 / common_divisor < size0 && stride0 / common_divisor < size1;
}

// Whether the strides of a weight gradient are valid if its layout lists inputs and neurons in the opposite order.
// Elements must not overlap or exceed the buffer, whose size follows from the order that the layout states.
bool are_transposed_strides_valid(const view& dw) {
  const size_t inputs = dw.size[0], neurons = dw.size[1];
  const auto input_stride = static_cast<size_t>(dw.stride[0]), neuron_stride = static_cast<size_t>(dw.stride[1]);
  if (do_elements_overlap(inputs, input_stride, neurons, neuron_stride)) return false;
  // If elements would overlap in the stated order, the caller can't mean this order, and it doesn't limit the buffer.
  const bool is_stated_order_possible = !do_elements_overlap(inputs, neuron_stride, neurons, input_stride);
  if (!is_stated_order_possible) return true;
  // The matrix spans more memory than in the stated order if the longer dimension has the larger stride.
  const bool exceeds_buffer =
      (inputs > neurons && input_stride > neuron_stride) || (inputs < neurons && input_stride < neuron_stride);
  return !exceeds_buffer;
}

// Whether a layer can compute a weight gradient with this layout and these sizes. Logs an error if it can't.
bool check_weights_delta(const descriptor& weights_delta, size_t inputs, size_t outputs) {
  const VELTDataLayout layout = weights_delta.layout;
  const bool is_column_major = layout == VELTDataLayoutColumnMajorMatrix;
  const bool has_array_layout = layout == VELTDataLayout2DFirstMajor || layout == VELTDataLayout2DLastMajor;
  if (!is_column_major && !has_array_layout && layout != VELTDataLayoutRowMajorMatrix)
    return report_failure<false>("VELT Fully Connected Backward: unsupported weights delta layout");
  const size_t expected_size0 = is_column_major ? outputs : inputs;
  const size_t expected_size1 = is_column_major ? inputs : outputs;
  if (weights_delta.size[0] != expected_size0 || weights_delta.size[1] != expected_size1)
    return report_failure<false>("VELT Fully Connected Backward: weights sizes doesn't match weights delta sizes");
  return true;
}

// Returns a view of a weight gradient, with the dimensions (inputs, outputs).
view make_weights_delta_view(const descriptor& weights_delta, size_t inputs, size_t outputs) {
  const bool has_contiguous_neurons = weights_delta.layout == VELTDataLayoutColumnMajorMatrix ||
                                      weights_delta.layout == VELTDataLayout2DLastMajor;
  descriptor rows = weights_delta;               // dimension 0 is the contiguous one
  rows.size[0] = has_contiguous_neurons ? outputs : inputs;
  view dw = make_batch_view(rows, rows.data, outputs, row_stride_or_default(rows.stride[1], rows));
  dw.size[0] = inputs;
  if (has_contiguous_neurons) std::swap(dw.stride[0], dw.stride[1]);
  return dw;
}

// Returns the number of elements of a bias gradient. The descriptors of the bias and of its gradient may both leave out
// their size.
size_t bias_delta_length(const descriptor& bias, const descriptor& bias_delta, size_t outputs) {
  size_t length = bias.size[0];
  if (length == 0) length = bias.data ? outputs : bias_delta.size[0];
  if (bias_delta.size[0] != 0) length = std::min(length, bias_delta.size[0]);
  if (bias.data) length = std::min(length, outputs);
  return length;
}

matrix make_matrix(const view& rows) { return matrix(rows, rows.stride[0], rows.stride[1]); }

// Computes activation_input_delta = dy * f'(x) for an activation y = f(x). f'(x) is computed from y. Returns false if
// this is impossible for f, because its derivative also depends on x. `activation_input_delta` must be contiguous; y
// and dy may have any strides.
bool multiply_by_activation_derivative(const VELTActivation& activation, const view& y, const view& dy,
                                       const view& activation_input_delta) {
  constexpr bool needs_alpha_delta = false;
  if (activation_backward_needs_input(activation, needs_alpha_delta)) return false;
  size_t n = dy.size[0], row_count = dy.size[1];
  // Adjacent rows are processed like a single long one, because a call for each short row would take longer than the
  // computation. A softmax needs separate rows.
  const auto are_rows_adjacent = [n](const view& rows) {
    return rows.data_type == VELTDataTypeFloat32 && rows.stride[0] == 1 && rows.stride[1] == static_cast<ptrdiff_t>(n);
  };
  if (!is_softmax(activation.function) && are_rows_adjacent(y) && are_rows_adjacent(dy)) {
    n *= row_count;
    row_count = 1;
  }
  // Returns a row as contiguous fp32 values: in place if possible, otherwise copied to `buffer`.
  const auto read_row = [n](const view& rows, size_t row, std::vector<float>& buffer) -> const void* {
    if (rows.data_type == VELTDataTypeFloat32 && rows.stride[0] == 1)
      return element_ptr(rows, static_cast<ptrdiff_t>(row) * rows.stride[1]);
    constexpr size_t vector_length = 8;          // `read_column` writes full vectors
    buffer.resize(round_up(n, vector_length));
    read_column(make_matrix(rows), {.column = row, .length = n}, buffer.data());
    return buffer.data();
  };
  std::vector<float> outputs, output_deltas;
  for (size_t row = 0; row < row_count; ++row) {
    activation_backward_operands operands;
    operands.out = read_row(y, row, outputs);
    operands.out_delta = read_row(dy, row, output_deltas);
    operands.in_delta_type = activation_input_delta.data_type;
    operands.in_delta = element_ptr(activation_input_delta, row * n);
    apply_activation_backward(activation, operands, n);
  }
  return true;
}

// Copies `rows` to `target`, or adds them to `target` if `accumulate` is set. If `target` has a single row, it receives
// the sum of all rows.
int copy_or_sum_rows(const view& rows, const view& target, bool accumulate, size_t threads) {
  // Each element is the product of an element of `rows` and a constant 1, whose strides are 0.
  static constexpr float one = 1;
  contraction_params params;
  params.out_type = target.data_type;
  params.a_type = rows.data_type;
  params.b_type = VELTDataTypeFloat32;
  params.accumulate = accumulate;
  params.output_nest.add_dimension(target.size[0], {target.stride[0], rows.stride[0], 0});
  const bool copies_each_row = target.size[1] == rows.size[1];
  if (copies_each_row) params.output_nest.add_dimension(target.size[1], {target.stride[1], rows.stride[1], 0});
  else params.sum_nest.add_dimension(rows.size[1], {rows.stride[1], 0});
  return contract(params, target.data, rows.data, &one, threads);
}

// Computes the gradients of the input, weights and bias from dy, the gradient of the output before the activation. All
// functions return 0 on success, or -1 or 1 after logging an error.
class gradient_computation {
 public:
  gradient_computation(const fully_connected_filter& filter, const view& dy)
      : layer_(filter.layer), parameters_(filter.parameters), dy_(dy) {}

  // Computes the requested gradients. `x` is the input of the forward pass. An `x_stride` of 0 stands for contiguous
  // rows.
  int compute(const fully_connected_gradients& gradients, const void* x, size_t x_stride) const {
    int status = 0;
    if (gradients.in_delta.item_descriptor) status = compute_input_delta(gradients.in_delta);
    if (status == 0 && gradients.weights_delta)
      status = compute_weights_delta(*gradients.weights_delta, x, row_stride_or_default(x_stride, layer_.i_desc));
    if (status == 0 && gradients.bias_delta) status = compute_bias_delta(*gradients.bias_delta);
    return status;
  }

 private:
  size_t row_count() const { return dy_.size[1]; }

  // Computes the gradient of the input, which is the product of dy and the weights. If it is added to the old content
  // of the caller's buffer, the product is first stored in scratch memory.
  int compute_input_delta(const batched_descriptor& requested_delta) const {
    const size_t inputs = layer_.i_desc.size[0];
    const std::optional<view> dx =
        make_gradient_view(requested_delta, inputs, row_count(),
                           "VELT Fully Connected Backward: input delta VELTDataLayoutImageCHW isn't supported",
                           "VELT Fully Connected Backward: failed to compute input delta");
    if (!dx) return computation_failed;
    const bool accumulates = is_accumulated_gradient(requested_delta.item_descriptor);
    if (!accumulates) return multiply_by_weights(*dx);
    const call_scratch scratch(parameters_, checked_mul(row_count(), inputs), element_bytes(dx->data_type));
    if (!scratch.data)
      return report_failure("VELT Fully Connected Backward: failed to allocate input delta scratch buffer");
    const view product = make_packed_view(*dx, scratch.data);
    const int status = multiply_by_weights(product);
    if (status != 0) return status;
    return copy_or_sum_rows(product, *dx, accumulates, parameters_.thread_count);
  }

  int multiply_by_weights(const view& target) const {
    const view w = transposed(make_weights_view(layer_.w_desc));
    const view no_bias = {};
    const VELTActivation no_activation = {};
    if (fully_connected(dy_, w, no_bias, target, no_activation, parameters_.thread_count) != 0)
      return report_failure<computation_failed>("VELT Fully Connected Backward: failed to compute input delta");
    return 0;
  }

  // Computes the gradient of the weights: the products of all inputs and all elements of dy, summed over the rows.
  int compute_weights_delta(const descriptor& requested_delta, const void* x, size_t x_stride) const {
    if (!x)
      return report_failure<computation_failed>(
          "VELT Fully Connected Backward: user requested weights delta but didn't supply original inputs");
    const size_t inputs = layer_.i_desc.size[0], outputs = layer_.o_desc.size[0];
    if (!check_weights_delta(requested_delta, inputs, outputs)) return computation_failed;
    const view dw = make_weights_delta_view(requested_delta, inputs, outputs);
    // For layouts of arrays, `dw` has the strides of inputs and neurons exchanged. For example, a 2DLastMajor layout
    // states that inputs are contiguous, but the gradient is stored with contiguous neurons. The size of the caller's
    // buffer follows from the stated strides. So this checks that `dw` fits into it.
    const bool has_array_layout = requested_delta.layout == VELTDataLayout2DFirstMajor ||
                                  requested_delta.layout == VELTDataLayout2DLastMajor;
    if (has_array_layout && !are_transposed_strides_valid(dw))
      return report_failure<computation_failed>("VELT Fully Connected Backward: unsupported weights delta layout");
    const view in = make_batch_view(layer_.i_desc, x, row_count(), x_stride);
    const bool accumulates = is_accumulated_gradient(&requested_delta);
    if (fully_connected_weight_gradient(in, dy_, dw, accumulates, parameters_.thread_count) != 0)
      return report_failure<computation_failed>("VELT Fully Connected Backward: failed to compute weights delta");
    return 0;
  }

  // Computes the gradient of the bias, which is the sum of all rows of dy. Without a bias, the gradient is set to 0, or
  // left unchanged if it is accumulated.
  int compute_bias_delta(descriptor requested_delta) const {
    const bool has_bias = layer_.bias.data != nullptr;
    const bool accumulates = is_accumulated_gradient(&requested_delta);
    if (!has_bias && accumulates) {
      if (get_global_config().verbose)
        report_failure("VELT Fully Connected Backward: no bias, bias delta ignored");
      return 0;
    }
    flatten_bias(requested_delta);
    // A matrix that can't be flattened, because its elements have no common stride, keeps the size of its first
    // dimension, and is rejected here if this is too short.
    const bool states_size = requested_delta.size[0] != 0;     // otherwise, the layer determines the size
    const bool is_incomplete = states_size && requested_delta.size[0] < dy_.size[0];
    if (has_bias && is_incomplete)
      return report_failure<computation_failed>(
          "VELT Fully Connected Backward: bias delta has fewer elements than the layer has outputs");
    view bias_delta = make_row_view(requested_delta);
    // The smallest of the sizes that the descriptors state. A size of 0 was left out, and doesn't count.
    bias_delta.size[0] = bias_delta_length(layer_.bias, requested_delta, dy_.size[0]);
    view summed_rows = dy_;
    if (!has_bias) summed_rows.size[1] = 0;      // without a bias, its gradient is 0: a sum of no rows
    return copy_or_sum_rows(summed_rows, bias_delta, accumulates, parameters_.thread_count);
  }

  const fully_connected_layer_parameters& layer_;
  const stored_filter_parameters& parameters_;
  const view& dy_;
};

// Whether the caller's gradient can be computed: it must have data of a supported type. Null stands for a gradient that
// isn't requested. Logs an error if the gradient has no data, or `type_error` if it has another type.
bool check_requested_gradient(const descriptor* delta, const char* type_error) {
  if (!delta) return true;
  if (!is_supported_gradient_type(delta->data_type)) return report_failure<false>(type_error);
  if (!delta->data) return report_failure<false>("VELT Fully Connected Backward: data of a gradient is NULL");
  return true;
}

bool check_gradient_arguments(const descriptor* out_delta, const fully_connected_gradients& gradients) {
  if (!out_delta) return report_failure<false>("VELT Fully Connected Backward: output delta is NULL");
  if (!is_supported_gradient_type(out_delta->data_type))
    return report_failure<false>("VELT Fully Connected Backward: only float32 or bfloat16 output delta are supported");
  return check_requested_gradient(gradients.in_delta.item_descriptor,
                                  "VELT Fully Connected Backward: input delta only support float32 or bfloat16") &&
         check_requested_gradient(gradients.weights_delta,
                                  "VELT Fully Connected Backward: weights delta only support float32 or bfloat16") &&
         check_requested_gradient(gradients.bias_delta,
                                  "VELT Fully Connected Backward: bias delta only support float32 or bfloat16");
}

bool is_sparse(const descriptor& weights) { return weights.layout == VELTDataLayoutFullyConnectedSparse; }

}  // namespace

// Computes the requested gradients from `out_delta`, the gradient of the output. x and y are the input and output of
// the forward pass. First multiplies `out_delta` by the derivative of the activation, if there is one.
// `fully_connected_gradients` describes the arguments and the returned values. Does nothing if `filter` is null.
int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, batched_descriptor out_delta,
                                   const fully_connected_gradients& gradients) {
  if (!filter) return 0;
  if (!check_gradient_arguments(out_delta.item_descriptor, gradients)) return -1;
  const bool is_any_requested = gradients.in_delta.item_descriptor || gradients.weights_delta || gradients.bias_delta;
  if (!is_any_requested) return 0;
  const fully_connected_layer_parameters& layer = filter->layer;
  if (is_sparse(layer.w_desc) || (gradients.weights_delta && is_sparse(*gradients.weights_delta)))
    return report_failure(
        "VELT Fully Connected Backward: operation is currently unsupported.  We only support sparse weights for "
        "inference.");
  const size_t outputs = layer.o_desc.size[0];
  const std::optional<view> dy = make_gradient_view(
      out_delta, outputs, batch_count,
      "VELT Fully Connected Backward: output delta VELTDataLayoutImageCHW isn't supported",
      "VELT Fully Connected Backward: output delta has fewer elements than the layer has outputs");
  if (!dy) return -1;
  if (layer.activation.function == VELTActivationFunctionIdentity)
    return gradient_computation(*filter, *dy).compute(gradients, x, x_stride);

  const call_scratch activation_delta_buffer(filter->parameters, checked_mul(batch_count, outputs),
                                             element_bytes(dy->data_type));
  if (!activation_delta_buffer.data && batch_count > 0)
    return report_failure("VELT Fully Connected Backward: failed to allocate output delta scratch buffer");
  constexpr const char* activation_error = "VELT Fully Connected Backward: apply activation backward failed";
  if (!y) return report_failure<computation_failed>(activation_error);
  const view activation_input_delta = make_packed_view(*dy, activation_delta_buffer.data);
  const view forward_output =
      make_batch_view(layer.o_desc, y, batch_count, row_stride_or_default(y_stride, layer.o_desc));
  // Bounds of the activation, such as those of a clamp, are rounded to the output type, as the stored outputs are.
  const VELTActivation activation = with_rounded_bounds(layer.activation, layer.o_desc);
  if (!multiply_by_activation_derivative(activation, forward_output, *dy, activation_input_delta))
    return report_failure<computation_failed>(activation_error);
  return gradient_computation(*filter, activation_input_delta).compute(gradients, x, x_stride);
}

}  // namespace velt
