#include "kernels/activation/activation.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/activation/channelwise.h"
#include "kernels/activation/kernel_tables.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace velt {
namespace {

// Returns the index of a type in kernel tables, or `activation_type_count` if there are no kernels for it.
activation_type activation_type_of(VELTDataType type) {
  return activation_type(type_list<float, half, bf16>::index_of(type));
}

softmax_kind softmax_kind_of(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax ? softmax_kind::softmax : softmax_kind::log_softmax;
}

// Returns the name of an activation function of integers, which has no kernels. Returns null for other functions.
const char* integer_function_name(VELTActivationFunction code) {
  switch (code) {
    case VELTActivationFunctionIntegerLinearSaturate: return "VELTActivationFunctionIntegerLinearSaturate";
    case VELTActivationFunctionIntegerLinearSaturatePerChannel:
      return "VELTActivationFunctionIntegerLinearSaturatePerChannel";
    default: return nullptr;
  }
}

}  // namespace

// Computes out[i] = f(in[i] + bias), where f is the activation function. The identity without a bias writes nothing:
// callers have to copy the elements if `out` isn't `in`. Functions without a kernel write nothing, either. Softmax has
// no bias.
void apply_bias_and_activation(VELTDataType type, void* out, const void* in, const VELTActivation& activation,
                               size_t count, float bias) {
  const activation_type type_index = activation_type_of(type);
  const VELTActivationFunction code = activation.function;
  if (type_index == activation_type_count || !find_activation_function(code)) return;
  if (code == VELTActivationFunctionIdentity && bias == 0) return;
  if (is_softmax(code)) {
    constexpr size_t row_count = 1;
    softmax_across_rows(type, softmax_kind_of(code), out, in, row_count, count, count);
    return;
  }
  if (const char* name = integer_function_name(code)) {  // functions of integers have no kernels
    constexpr const char* suffixes[] = {"", "_fp16", "_bf16"};
    report_failure("%s isn't supported in apply_bias_and_activation%s", name, suffixes[type_index]);
    return;
  }
  const activation_kernels& kernels = select_kernels_for_cpu(activation_tables)[type_index];
  const activation_kernel kernel = kernels[static_cast<size_t>(code)];
  if (kernel && out && in) kernel(out, in, count, bias, activation.alpha, activation.beta);
}

// Applies the bias and the function in place to rows of a strided array. Works element by element, except for softmax,
// which is computed over the elements of all rows together and ignores the bias.
void apply_activation_to_rows(VELTDataType type, void* data, const VELTActivation& activation, size_t row_length,
                              size_t row_count, size_t row_stride, float bias) {
  const bool is_contiguous = row_stride == row_length || row_count == 1;
  if (is_contiguous) {
    apply_bias_and_activation(type, data, activation, row_length * row_count, bias);
    return;
  }
  if (is_softmax(activation.function)) {
    softmax_across_rows(type, softmax_kind_of(activation.function), data, data, row_count, row_length, row_stride);
    return;
  }
  for (size_t row = 0; row < row_count; ++row) {
    void* row_start = element_ptr(data, type, row * row_stride);
    apply_bias_and_activation(type, row_start, activation, row_length, bias);
  }
}

const arithmetic_kernel& get_channelwise_kernel(VELTActivationFunction function, VELTDataType type,
                                                VELTDataType parameter_type) {
  const channelwise_kernels& kernels = select_kernels_for_cpu(channelwise_table);
  const auto& kernels_by_type = function == VELTActivationFunctionSoftplus ? kernels.softplus : kernels.prelu;
  return kernels_by_type[activation_type_of(type)][activation_type_of(parameter_type)];
}

static void log_zero_softmax_sum(activation_type type_index) {
  constexpr const char* type_labels[] = {"", " FP16", " BF16"};
  report_failure("VELT SoftMax%s: sum result shouldn't be 0, something is wrong\n", type_labels[type_index]);
}

void softmax_across_rows(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t rows,
                         size_t row_length, size_t row_stride) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count) return;
  const auto compute_softmax = select_kernels_for_cpu(softmax_table).across_rows[type_index];
  const bool is_sum_nonzero = compute_softmax(kind, out, in, rows, row_length, row_stride);
  if (!is_sum_nonzero) log_zero_softmax_sum(type_index);
}

void softmax_each_row(VELTDataType type, softmax_kind kind, strided_rows<void> out, strided_rows<const void> in,
                      size_t rows, size_t row_length) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count) return;
  const auto compute_softmax = select_kernels_for_cpu(softmax_table).each_row[type_index];
  const bool are_sums_nonzero = compute_softmax(kind, out, in, rows, row_length);
  if (!are_sums_nonzero) log_zero_softmax_sum(type_index);
}

void softmax_columns(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_batch& batch) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count || axis_size == 0 || columns == 0) return;
  const auto compute_softmax = select_kernels_for_cpu(softmax_table).columns[type_index];
  compute_softmax(kind, out, in, axis_size, columns, out_axis_stride, in_axis_stride, batch);
}

// --- Gradients -------------------------------------------------------------------------------------

namespace {

constexpr size_t chunk_size = gradient_chunk_size;

void log_unsupported_function() {
  platform::log("VELT Apply Activation Backward: unsupported activation backward");
}

// Computes the gradient of an activation function for one vector. 16-bit operands are converted to fp32 in chunks.
class activation_backward {
 public:
  activation_backward(const VELTActivation& activation, const activation_backward_operands& operands, size_t count)
      : kernels_(select_kernels_for_cpu(activation_gradient_table)),
        activation_(activation), operands_(operands), count_(count),
        type_(activation_type_of(operands.data_type)), in_delta_type_(activation_type_of(operands.in_delta_type)) {}

  bool has_supported_types() const { return type_ != activation_type_count && in_delta_type_ != activation_type_count; }

  // Computes the gradient of an elementwise function, and stores it or adds it to the older gradient in `in_delta`.
  // Kernels return `signed_zero` where the derivative is 0. This must be -0 if `store_gradients` adds it to an older
  // gradient, because adding +0 would turn an older -0 into +0.
  void compute_elementwise() const {
    // The gradient of alpha must be computed first, because `in_delta` may alias the operands.
    if (operands_.alpha_delta && activation_.function == VELTActivationFunctionLeakyReLU) accumulate_alpha_gradient();
    if (!operands_.in_delta) return;
    const gradient_kernel compute_gradient = choose_gradient_kernel();
    if (!compute_gradient) {
      log_unsupported_function();
      return;
    }
    // Kernels may read the forward input x and the forward output y even if they don't use them. If one of them is
    // missing, the gradient of the output takes its place.
    const void* const x = operands_.in ? operands_.in : operands_.out_delta;
    const void* const y = operands_.out ? operands_.out : operands_.out_delta;
    if (can_kernels_write_in_delta()) {
      constexpr float signed_zero = 0;
      compute_gradient(static_cast<float*>(operands_.in_delta), static_cast<const float*>(x),
                       static_cast<const float*>(y), static_cast<const float*>(operands_.out_delta), count_,
                       activation_.alpha, activation_.beta, signed_zero);
      return;
    }
    const float signed_zero = operands_.accumulates_in_delta ? -0.0f : 0.0f;
    for (size_t first = 0; first < count_; first += chunk_size) {
      const size_t n = std::min(chunk_size, count_ - first);
      float x_buffer[chunk_size], y_buffer[chunk_size], dy_buffer[chunk_size], dx[chunk_size];
      const float* const x_chunk = load_as_fp32(x, first, n, x_buffer);
      const float* const y_chunk = load_as_fp32(y, first, n, y_buffer);
      const float* const dy_chunk = load_as_fp32(operands_.out_delta, first, n, dy_buffer);
      compute_gradient(dx, x_chunk, y_chunk, dy_chunk, n, activation_.alpha, activation_.beta, signed_zero);
      store_gradients(first, dx, n);
    }
  }

  // Computes the gradient of a leaky ReLU that has a slope for each group of elements, in chunks of whole groups. A
  // group has at most `chunk_size` elements. The forward output can replace a missing input: callers only omit the
  // input if both have the same sign, and don't need the gradients of the slopes.
  void compute_leaky_relu_with_slopes() const {
    const size_t elements_per_slope = operands_.elements_per_slope;
    const size_t max_elements = chunk_size / elements_per_slope * elements_per_slope;
    const bool writes_in_delta = operands_.in_delta && can_kernels_write_in_delta();
    const void* const x_or_y = operands_.in ? operands_.in : operands_.out;
    for (size_t first = 0; first < count_; first += max_elements) {
      const size_t n = std::min(max_elements, count_ - first);
      const size_t first_slope = first / elements_per_slope;
      float x_buffer[chunk_size], dy_buffer[chunk_size], gradients[chunk_size];
      const float* const x = load_as_fp32(x_or_y, first, n, x_buffer);
      const float* const dy = load_as_fp32(operands_.out_delta, first, n, dy_buffer);
      float* dx = nullptr;                       // the gradient of the input isn't needed
      if (writes_in_delta) dx = static_cast<float*>(operands_.in_delta) + first;
      else if (operands_.in_delta) dx = gradients;
      double* const slope_deltas = operands_.alpha_delta ? operands_.alpha_delta + first_slope : nullptr;
      kernels_.leaky_relu_gradient_with_slopes(dx, x, dy, n, elements_per_slope, operands_.slopes + first_slope,
                                               slope_deltas);
      if (dx == gradients) store_gradients(first, gradients, n);
    }
  }

  // Computes the gradient of softmax or log-softmax. This needs all elements of the vector at once, so 16-bit vectors
  // are converted to fp32 as a whole.
  void compute_softmax() const {
    const softmax_kind kind = softmax_kind_of(activation_.function);
    constexpr softmax_backward_rows single_row{};
    if (type_ == activation_fp32 && in_delta_type_ == activation_fp32) {
      softmax_rows_backward(kind, operands_, single_row, count_);
      return;
    }
    constexpr size_t first_element = 0;
    std::vector<float> buffers(3 * count_);
    float* const x_or_y = buffers.data();
    float* const out_delta = x_or_y + count_;
    float* const in_delta = out_delta + count_;
    activation_backward_operands fp32_operands;
    if (operands_.out) fp32_operands.out = load_as_fp32(operands_.out, first_element, count_, x_or_y);
    else fp32_operands.in = load_as_fp32(operands_.in, first_element, count_, x_or_y);
    fp32_operands.out_delta = load_as_fp32(operands_.out_delta, first_element, count_, out_delta);
    fp32_operands.in_delta = in_delta;
    softmax_rows_backward(kind, fp32_operands, single_row, count_);
    store_gradients(first_element, in_delta, count_);
  }

 private:
  using gradient_kernel = activation_gradient_kernels::elementwise_gradient;

  // Returns null if the gradient can't be computed from the available operands.
  gradient_kernel choose_gradient_kernel() const {
    const bool has_input = operands_.in, has_output = operands_.out;
    if (activation_.function == VELTActivationFunctionSiLU && has_input && has_output)
      return kernels_.silu_gradient_with_output;
    const auto code = static_cast<size_t>(activation_.function);
    const bool reads_output = has_output && (!has_input || is_output_formula_cheaper());
    return reads_output ? kernels_.from_output[code] : kernels_.from_input[code];
  }

  // Whether the gradient is cheaper to compute from the forward output than from the forward input.
  bool is_output_formula_cheaper() const {
    switch (activation_.function) {
      case VELTActivationFunctionReLU:
      case VELTActivationFunctionSigmoid:
      case VELTActivationFunctionTanh:
      case VELTActivationFunctionScaledTanh:
      case VELTActivationFunctionClamp:
      case VELTActivationFunctionSigmoidHard:
      case VELTActivationFunctionLogSigmoid:
      case VELTActivationFunctionReLU6: return true;
      // With a negative alpha, no output is negative, so the outputs don't tell the signs of the inputs.
      case VELTActivationFunctionLeakyReLU: return activation_.alpha >= 0 && !operands_.alpha_delta;
      default: return false;
    }
  }

  bool can_kernels_write_in_delta() const {
    return type_ == activation_fp32 && in_delta_type_ == activation_fp32 && !operands_.accumulates_in_delta;
  }

  // Returns n elements as fp32 values. `buffer` receives the values if the elements must be converted.
  const float* load_as_fp32(const void* data, size_t first_element, size_t n, float* buffer) const {
    const void* const elements = element_ptr(data, operands_.data_type, first_element);
    if (type_ == activation_fp32) return static_cast<const float*>(elements);
    kernels_.convert_to_fp32[type_](buffer, elements, n);
    return buffer;
  }

  // Converts n gradients, and stores them in `in_delta` or adds them to it.
  void store_gradients(size_t first_element, const float* gradients, size_t n) const {
    std::byte* const in_delta = element_ptr(operands_.in_delta, operands_.in_delta_type, first_element);
    kernels_.store_gradients[in_delta_type_](in_delta, gradients, n, operands_.accumulates_in_delta);
  }

  void accumulate_alpha_gradient() const {
    float alpha_gradient = 0;
    for (size_t first = 0; first < count_; first += chunk_size) {
      const size_t n = std::min(chunk_size, count_ - first);
      float x_buffer[chunk_size], dy_buffer[chunk_size];
      const float* const x = load_as_fp32(operands_.in, first, n, x_buffer);
      const float* const dy = load_as_fp32(operands_.out_delta, first, n, dy_buffer);
      alpha_gradient += kernels_.sum_alpha_gradient(x, dy, n);
    }
    *operands_.alpha_delta += static_cast<double>(alpha_gradient);
  }

  const activation_gradient_kernels& kernels_;
  const VELTActivation& activation_;
  const activation_backward_operands& operands_;
  const size_t count_;
  const activation_type type_, in_delta_type_;
};

}  // namespace

// Computes the gradient of the input of an activation function. Logs an error and writes nothing if the function has no
// gradient, or if it works on integers.
void apply_activation_backward(const VELTActivation& activation, const activation_backward_operands& operands,
                               size_t count) {
  if (const char* name = integer_function_name(activation.function)) {
    report_failure("VELT Apply Activation Backward: %s isn't supported", name);
    return;
  }
  // The other functions that layers can't apply to their results have no gradient, either.
  if (!is_layer_activation(activation.function)) {
    log_unsupported_function();
    return;
  }
  const activation_backward backward(activation, operands, count);
  if (!backward.has_supported_types() || count == 0) return;
  if (is_softmax(activation.function)) backward.compute_softmax();
  else if (operands.slopes) backward.compute_leaky_relu_with_slopes();
  else backward.compute_elementwise();
}

void softmax_rows_backward(softmax_kind kind, const activation_backward_operands& first_row_operands,
                           const softmax_backward_rows& rows, size_t row_length) {
  if (row_length == 0) return;
  const activation_gradient_kernels& kernels = select_kernels_for_cpu(activation_gradient_table);
  const auto compute_gradients = kernels.softmax_gradients[static_cast<size_t>(kind)];
  float stack_buffer[chunk_size];
  std::vector<float> heap_buffer;
  if (row_length > chunk_size) heap_buffer.resize(row_length);
  float* const scratch = heap_buffer.empty() ? stack_buffer : heap_buffer.data();
  const bool are_sums_nonzero = compute_gradients(first_row_operands, rows, row_length, scratch);
  if (!are_sums_nonzero) platform::log("VELT SoftMax: sum result shouldn't be 0\n");
}

}  // namespace velt
