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

activation_type activation_type_of(VELTDataType type) {
  return activation_type(type_list<float, half, bf16>::index_of(type));
}

softmax_kind softmax_kind_of(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax ? softmax_kind::softmax : softmax_kind::log_softmax;
}
const char* integer_function_name(VELTActivationFunction code) {
  switch (code) {
    case VELTActivationFunctionIntegerLinearSaturate: return "VELTActivationFunctionIntegerLinearSaturate";
    case VELTActivationFunctionIntegerLinearSaturatePerChannel:
      return "VELTActivationFunctionIntegerLinearSaturatePerChannel";
    default: return nullptr;
  }
}

}  // namespace

void apply_bias_and_activation(VELTDataType type, void* out, const void* in, const VELTActivation& activation,
                               size_t count, float bias) {
  const activation_type type_index = activation_type_of(type);
  const VELTActivationFunction code = activation.function;
  if (type_index == activation_type_count || !find_activation_function(code)) return;
  if (code == VELTActivationFunctionIdentity && bias == 0) return;
  if (is_softmax(code)) return softmax_across_rows(type, softmax_kind_of(code), out, in, 1, count, count);
  if (const char* name = integer_function_name(code)) {
    constexpr const char* suffix[] = {"", "_fp16", "_bf16"};
    return platform::log(
        text<256>("%s isn't supported in apply_bias_and_activation%s", name, suffix[type_index]).c_str());
  }
  const activation_kernel kernel = select_kernels_for_cpu(activation_tables)[type_index][static_cast<size_t>(code)];
  if (kernel && out && in) kernel(out, in, count, bias, activation.alpha, activation.beta);
}

void apply_activation_to_rows(VELTDataType type, void* data, const VELTActivation& activation, size_t row_length,
                              size_t row_count, size_t row_stride, float bias) {
  if (row_stride == row_length || row_count == 1)
    return apply_bias_and_activation(type, data, data, activation, row_length * row_count, bias);
  if (is_softmax(activation.function))
    return softmax_across_rows(type, softmax_kind_of(activation.function), data, data, row_count, row_length,
                               row_stride);
  for (size_t row = 0; row < row_count; ++row) {
    void* row_start = element_ptr(data, type, row * row_stride);
    apply_bias_and_activation(type, row_start, row_start, activation, row_length, bias);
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
  platform::log(
      text<128>("VELT SoftMax%s: sum result shouldn't be 0, something is wrong\n", type_labels[type_index]).c_str());
}

void softmax_across_rows(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t rows,
                         size_t row_length, size_t row_stride) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count) return;
  const softmax_kernels& kernels = select_kernels_for_cpu(softmax_table);
  if (!kernels.across_rows[type_index](kind, out, in, rows, row_length, row_stride)) log_zero_softmax_sum(type_index);
}

void softmax_each_row(VELTDataType type, softmax_kind kind, strided_rows<void> out, strided_rows<const void> in,
                      size_t rows, size_t row_length) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count) return;
  const softmax_kernels& kernels = select_kernels_for_cpu(softmax_table);
  if (!kernels.each_row[type_index](kind, out, in, rows, row_length)) log_zero_softmax_sum(type_index);
}

void softmax_columns(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_batch& batch) {
  const activation_type type_index = activation_type_of(type);
  if (type_index == activation_type_count || axis_size == 0 || columns == 0) return;
  const softmax_kernels& kernels = select_kernels_for_cpu(softmax_table);
  kernels.columns[type_index](kind, out, in, axis_size, columns, out_axis_stride, in_axis_stride, batch);
}

// --- Gradients -------------------------------------------------------------------------------------

namespace {

constexpr size_t chunk_size = gradient_chunk_size;

// Computes the gradient of an activation function for one vector. 16-bit operands are converted to fp32 in chunks.
class activation_backward {
 public:
  activation_backward(const VELTActivation& activation, const activation_backward_operands& operands, size_t count)
      : kernels_(select_kernels_for_cpu(activation_gradient_table)),
        activation_(activation), operands_(operands), count_(count),
        type_(activation_type_of(operands.data_type)), in_delta_type_(activation_type_of(operands.in_delta_type)) {}

  bool has_supported_types() const { return type_ != activation_type_count && in_delta_type_ != activation_type_count; }

  void compute_elementwise() {
    const auto code = static_cast<size_t>(activation_.function);
    const bool reads_output = operands_.out && (!operands_.in || is_output_formula_cheaper());
    const bool uses_silu_kernel = activation_.function == VELTActivationFunctionSiLU && operands_.in && operands_.out;
    const auto gradient_kernel = uses_silu_kernel ? kernels_.silu_gradient_with_output
                                                  : (reads_output ? kernels_.from_output : kernels_.from_input)[code];
    // Kernels may read the forward input x and the forward output y even if they don't use them. If one of them is
    // missing, the gradient of the output takes its place.
    const void* x = operands_.in ? operands_.in : operands_.out_delta;
    const void* y = operands_.out ? operands_.out : operands_.out_delta;
    if (operands_.alpha_delta && activation_.function == VELTActivationFunctionLeakyReLU) accumulate_alpha_gradient();
    if (!operands_.in_delta) return;
    if (!gradient_kernel) return log_unsupported_function();
    const bool writes_in_delta = can_kernels_write_in_delta();
    for (size_t first_element = 0, element_count; first_element < count_; first_element += element_count) {
      element_count = writes_in_delta ? count_ : std::min(chunk_size, count_ - first_element);
      float converted[3][chunk_size], gradients[chunk_size];
      float* dx = writes_in_delta ? static_cast<float*>(operands_.in_delta) : gradients;
      gradient_kernel(dx, load_as_fp32(x, first_element, element_count, converted[0]),
                      load_as_fp32(y, first_element, element_count, converted[1]),
                      load_as_fp32(operands_.out_delta, first_element, element_count, converted[2]), element_count,
                      activation_.alpha, activation_.beta, operands_.accumulates_in_delta ? -0.0f : 0.0f);
      if (!writes_in_delta) store_gradients(first_element, gradients, element_count);
    }
  }

  void compute_leaky_relu_with_slopes() {
    const size_t elements_per_slope = operands_.elements_per_slope;
    const bool writes_in_delta = can_kernels_write_in_delta();
    for (size_t first_element = 0, element_count; first_element < count_; first_element += element_count) {
      element_count = std::min(chunk_size / elements_per_slope * elements_per_slope, count_ - first_element);
      float x[chunk_size], dy[chunk_size], gradients[chunk_size];
      float* dx = operands_.in_delta ? gradients : nullptr;
      if (dx && writes_in_delta) dx = static_cast<float*>(operands_.in_delta) + first_element;
      kernels_.leaky_relu_gradient_with_slopes(
          dx, load_as_fp32(operands_.in ? operands_.in : operands_.out, first_element, element_count, x),
          load_as_fp32(operands_.out_delta, first_element, element_count, dy), element_count, elements_per_slope,
          operands_.slopes + first_element / elements_per_slope,
          operands_.alpha_delta ? operands_.alpha_delta + first_element / elements_per_slope : nullptr);
      if (dx == gradients) store_gradients(first_element, gradients, element_count);
    }
  }

  // Softmax needs all elements of the vector at once, so the whole vector is converted to fp32.
  void compute_softmax() {
    const softmax_kind kind = softmax_kind_of(activation_.function);
    if (type_ == activation_fp32 && in_delta_type_ == activation_fp32)
      return softmax_rows_backward(kind, operands_, {}, count_);
    std::vector<float> values(3 * count_);
    float *const forward_values = values.data(), *const out_delta = forward_values + count_,
                 *const in_delta = out_delta + count_;
    activation_backward_operands fp32_operands;
    (operands_.out ? fp32_operands.out : fp32_operands.in) =
        load_as_fp32(operands_.out ? operands_.out : operands_.in, 0, count_, forward_values);
    fp32_operands.out_delta = load_as_fp32(operands_.out_delta, 0, count_, out_delta);
    fp32_operands.in_delta = in_delta;
    softmax_rows_backward(kind, fp32_operands, {}, count_);
    store_gradients(0, in_delta, count_);
  }

  static void log_unsupported_function() {
    platform::log("VELT Apply Activation Backward: unsupported activation backward");
  }

 private:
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
      case VELTActivationFunctionLeakyReLU: return activation_.alpha >= 0 && !operands_.alpha_delta;
      default: return false;
    }
  }

  bool can_kernels_write_in_delta() const {
    return type_ == activation_fp32 && in_delta_type_ == activation_fp32 && !operands_.accumulates_in_delta;
  }
  const float* load_as_fp32(const void* data, size_t first_element, size_t element_count, float* buffer) const {
    const void* in = element_ptr(data, operands_.data_type, first_element);
    if (type_ == activation_fp32) return static_cast<const float*>(in);
    kernels_.convert_to_fp32[type_](buffer, in, element_count);
    return buffer;
  }
  void store_gradients(size_t first_element, const float* gradients, size_t element_count) const {
    kernels_.store_gradients[in_delta_type_](element_ptr(operands_.in_delta, operands_.in_delta_type, first_element),
                                             gradients, element_count, operands_.accumulates_in_delta);
  }

  void accumulate_alpha_gradient() const {
    float alpha_gradient = 0;
    for (size_t first_element = 0, element_count; first_element < count_; first_element += element_count) {
      element_count = std::min(chunk_size, count_ - first_element);
      float x[chunk_size], dy[chunk_size];
      alpha_gradient += kernels_.sum_alpha_gradient(load_as_fp32(operands_.in, first_element, element_count, x),
                                                    load_as_fp32(operands_.out_delta, first_element, element_count, dy),
                                                    element_count);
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

void apply_activation_backward(const VELTActivation& activation, const activation_backward_operands& operands,
                               size_t count) {
  if (const char* name = integer_function_name(activation.function))
    return platform::log(text<256>("VELT Apply Activation Backward: %s isn't supported", name).c_str());
  switch (activation.function) {
    case VELTActivationFunctionGumbel:
    case VELTActivationFunctionGumbelMax:
    case VELTActivationFunctionPReLUPerChannel: return activation_backward::log_unsupported_function();
    default:
      if (!find_activation_function(activation.function)) return activation_backward::log_unsupported_function();
  }
  activation_backward pass(activation, operands, count);
  if (!pass.has_supported_types() || count == 0) return;
  if (is_softmax(activation.function)) pass.compute_softmax();
  else if (operands.slopes) pass.compute_leaky_relu_with_slopes();
  else pass.compute_elementwise();
}

void softmax_rows_backward(softmax_kind kind, const activation_backward_operands& first_row_operands,
                           const softmax_backward_rows& rows, size_t row_length) {
  if (row_length == 0) return;
  const auto compute_gradients =
      select_kernels_for_cpu(activation_gradient_table).softmax_gradients[static_cast<size_t>(kind)];
  float stack_buffer[chunk_size];
  std::vector<float> heap_buffer(row_length > chunk_size ? row_length : 0);
  if (!compute_gradients(first_row_operands, rows, row_length, heap_buffer.empty() ? stack_buffer : heap_buffer.data()))
    platform::log("VELT SoftMax: sum result shouldn't be 0\n");
}

}  // namespace velt
