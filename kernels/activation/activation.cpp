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

activation_type type_of(VELTDataType type) { return activation_type(type_list<float, half, bf16>::index(type)); }

softmax_kind kind_of(VELTActivationFunction code) {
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
  const activation_type t = type_of(type);
  const VELTActivationFunction code = activation.function;
  if (t == activation_types || !find_activation_function(code)) return;
  if (code == VELTActivationFunctionIdentity && bias == 0) return;
  if (is_softmax(code)) return softmax_rows(type, kind_of(code), out, in, 1, count, count);
  if (const char* name = integer_function_name(code)) {
    constexpr const char* suffix[] = {"", "_fp16", "_bf16"};
    return platform::log(text<256>("%s isn't supported in apply_bias_and_activation%s", name, suffix[t]).c_str());
  }
  const activation_kernel kernel = for_this_processor(activations)[t][static_cast<size_t>(code)];
  if (kernel && out && in) kernel(out, in, count, bias, activation.alpha, activation.beta);
}

void apply_activation_to_rows(VELTDataType type, void* data, const VELTActivation& activation, size_t row_length,
                              size_t row_count, size_t row_stride, float bias) {
  if (row_stride == row_length || row_count == 1)
    return apply_bias_and_activation(type, data, data, activation, row_length * row_count, bias);
  if (is_softmax(activation.function))
    return softmax_rows(type, kind_of(activation.function), data, data, row_count, row_length, row_stride);
  for (size_t row = 0; row < row_count; ++row) {
    void* start = element_ptr(data, type, row * row_stride);
    apply_bias_and_activation(type, start, start, activation, row_length, bias);
  }
}

const arithmetic_kernel& channelwise_kernel(VELTActivationFunction function, VELTDataType type,
                                            VELTDataType parameter_type) {
  const channelwise_kernels& kernels = for_this_processor(channelwise);
  const auto& by_type = function == VELTActivationFunctionSoftplus ? kernels.softplus : kernels.prelu;
  return by_type[type_of(type)][type_of(parameter_type)];
}

static void complain_about_sum(activation_type t) {
  constexpr const char* name[] = {"", " FP16", " BF16"};
  platform::log(text<128>("VELT SoftMax%s: sum result shouldn't be 0, something is wrong\n", name[t]).c_str());
}

void softmax_rows(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t rows, size_t row_length,
                  size_t row_stride) {
  const activation_type t = type_of(type);
  if (t == activation_types) return;
  const softmax_kernels& kernels = for_this_processor(softmaxes);
  if (!kernels.rows[t](kind, out, in, rows, row_length, row_stride)) complain_about_sum(t);
}

void softmax_each_row(VELTDataType type, softmax_kind kind, softmax_rows_at<void> out, softmax_rows_at<const void> in,
                      size_t rows, size_t row_length) {
  const activation_type t = type_of(type);
  if (t == activation_types) return;
  const softmax_kernels& kernels = for_this_processor(softmaxes);
  if (!kernels.each_row[t](kind, out, in, rows, row_length)) complain_about_sum(t);
}

void softmax_columns(VELTDataType type, softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_lines& lines) {
  const activation_type t = type_of(type);
  if (t == activation_types || axis_size == 0 || columns == 0) return;
  const softmax_kernels& kernels = for_this_processor(softmaxes);
  kernels.columns[t](kind, out, in, axis_size, columns, out_axis_stride, in_axis_stride, lines);
}

// --- Gradients -------------------------------------------------------------------------------------

namespace {

constexpr size_t piece = gradient_piece;

// The gradients of one vector, computed in fp32 piece by piece.
class backward_pass {
 public:
  backward_pass(const VELTActivation& activation, const activation_backward_operands& operands, size_t count)
      : kernels_(for_this_processor(activation_gradients_of)),
        activation_(activation), o_(operands), count_(count),
        type_(type_of(operands.data_type)), result_type_(type_of(operands.in_delta_type)) {}

  bool types_fit() const { return type_ != activation_types && result_type_ != activation_types; }

  void run() {
    const auto code = static_cast<size_t>(activation_.function);
    const bool reads_output = o_.out && (!o_.in || prefers_output());
    const bool silu = activation_.function == VELTActivationFunctionSiLU && o_.in && o_.out;
    const auto gradient =
        silu ? kernels_.silu_from_both : (reads_output ? kernels_.from_output : kernels_.from_input)[code];
    // Some functions read neither tensor; their kernel gets one all the same.
    const void* x = o_.in ? o_.in : o_.out_delta;
    const void* y = o_.out ? o_.out : o_.out_delta;
    if (o_.alpha_delta && activation_.function == VELTActivationFunctionLeakyReLU) add_slope_gradient();
    if (!o_.in_delta) return;
    if (!gradient) return refuse_function();
    const bool directly = writes_directly();
    for (size_t i = 0, n; i < count_; i += n) {
      n = directly ? count_ : std::min(piece, count_ - i);
      float values[3][piece], g[piece];
      float* to = directly ? static_cast<float*>(o_.in_delta) : g;
      gradient(to, widened(x, i, n, values[0]), widened(y, i, n, values[1]), widened(o_.out_delta, i, n, values[2]), n,
               activation_.alpha, activation_.beta, o_.accumulate ? -0.0f : 0.0f);
      if (!directly) write(i, g, n);
    }
  }

  void run_with_slopes() {
    const size_t run = o_.slope_run;
    const bool directly = writes_directly();
    for (size_t i = 0, n; i < count_; i += n) {
      n = std::min(piece / run * run, count_ - i);
      float x[piece], d[piece], g[piece];
      float* to = o_.in_delta ? g : nullptr;
      if (to && directly) to = static_cast<float*>(o_.in_delta) + i;
      kernels_.with_slopes(to, widened(o_.in ? o_.in : o_.out, i, n, x), widened(o_.out_delta, i, n, d), n, run,
                           o_.slopes + i / run, o_.alpha_delta ? o_.alpha_delta + i / run : nullptr);
      if (to == g) write(i, g, n);
    }
  }

  // Over the whole vector, in floats.
  void run_softmax() {
    const softmax_kind kind = kind_of(activation_.function);
    if (type_ == activation_fp32 && result_type_ == activation_fp32) return softmax_rows_backward(kind, o_, {}, count_);
    std::vector<float> values(3 * count_);
    float *const forward = values.data(), *const delta = forward + count_, *const result = delta + count_;
    activation_backward_operands floats;
    (o_.out ? floats.out : floats.in) = widened(o_.out ? o_.out : o_.in, 0, count_, forward);
    floats.out_delta = widened(o_.out_delta, 0, count_, delta);
    floats.in_delta = result;
    softmax_rows_backward(kind, floats, {}, count_);
    write(0, result, count_);
  }

  static void refuse_function() { platform::log("VELT Apply Activation Backward: unsupported activation backward"); }

 private:
  // With both tensors at hand; the output saves work where its slope is simple.
  bool prefers_output() const {
    switch (activation_.function) {
      case VELTActivationFunctionReLU:
      case VELTActivationFunctionSigmoid:
      case VELTActivationFunctionTanh:
      case VELTActivationFunctionScaledTanh:
      case VELTActivationFunctionClamp:
      case VELTActivationFunctionSigmoidHard:
      case VELTActivationFunctionLogSigmoid:
      case VELTActivationFunctionReLU6: return true;
      case VELTActivationFunctionLeakyReLU: return activation_.alpha >= 0 && !o_.alpha_delta;
      default: return false;
    }
  }

  bool writes_directly() const {
    return type_ == activation_fp32 && result_type_ == activation_fp32 && !o_.accumulate;
  }
  const float* widened(const void* data, size_t i, size_t n, float* buffer) const {
    const void* from = element_ptr(data, o_.data_type, i);
    if (type_ == activation_fp32) return static_cast<const float*>(from);
    kernels_.widen[type_](buffer, from, n);
    return buffer;
  }
  void write(size_t i, const float* g, size_t n) const {
    kernels_.write[result_type_](element_ptr(o_.in_delta, o_.in_delta_type, i), g, n, o_.accumulate);
  }

  void add_slope_gradient() const {
    float total = 0;
    for (size_t i = 0, n; i < count_; i += n) {
      n = std::min(piece, count_ - i);
      float x[piece], d[piece];
      total += kernels_.slope_sum(widened(o_.in, i, n, x), widened(o_.out_delta, i, n, d), n);
    }
    *o_.alpha_delta += static_cast<double>(total);
  }

  const activation_gradients& kernels_;
  const VELTActivation& activation_;
  const activation_backward_operands& o_;
  const size_t count_;
  const activation_type type_, result_type_;
};

}  // namespace

void apply_activation_backward(const VELTActivation& activation, const activation_backward_operands& operands,
                               size_t count) {
  if (const char* name = integer_function_name(activation.function))
    return platform::log(text<256>("VELT Apply Activation Backward: %s isn't supported", name).c_str());
  switch (activation.function) {
    case VELTActivationFunctionGumbel:
    case VELTActivationFunctionGumbelMax:
    case VELTActivationFunctionPReLUPerChannel: return backward_pass::refuse_function();
    default:
      if (!find_activation_function(activation.function)) return backward_pass::refuse_function();
  }
  backward_pass pass(activation, operands, count);
  if (!pass.types_fit() || count == 0) return;
  if (is_softmax(activation.function)) pass.run_softmax();
  else if (operands.slopes) pass.run_with_slopes();
  else pass.run();
}

void softmax_rows_backward(softmax_kind kind, const activation_backward_operands& first,
                           const softmax_backward_rows& rows, size_t row_length) {
  if (row_length == 0) return;
  const auto gradient = for_this_processor(activation_gradients_of).softmax[static_cast<size_t>(kind)];
  float few[piece];
  std::vector<float> many(row_length > piece ? row_length : 0);
  if (!gradient(first, rows, row_length, many.empty() ? few : many.data()))
    platform::log("VELT SoftMax: sum result shouldn't be 0\n");
}

}  // namespace velt
