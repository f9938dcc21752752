// Gradients of the activation functions: the derivative at the forward input x or the forward output y, times dy, the
// gradient of the output. Where the derivative is 0, the result is `signed_zero`.
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// Returns a mask of the lanes where low < x < high.
template <class V> V is_between(V low, V x, V high) { return (low < x) & (x < high); }

// Returns the derivative of x * sigmoid(x).
template <class V> V silu_derivative(V x, V sigmoid_x) { return sigmoid_x * ((V(1.0f) - sigmoid_x) * x + V(1.0f)); }

// Returns the gradient for functions whose derivative can be computed from the forward output. The formulas from `ReLU`
// to `Clamp` are also correct if y is the forward input. `signed_zero` is the result where the derivative is 0:
// +0, or -0 if the caller adds the result to an older gradient, which +0 could change.
template <int code, class V> V gradient_from_output(V y, V dy, V alpha, V beta, V signed_zero) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return select(y > zero, dy, signed_zero);
    case VELTActivationFunctionReLU6: return select(is_between(zero, y, V(6.0f)), dy, signed_zero);
    case VELTActivationFunctionLeakyReLU: return select(y > zero, dy, alpha * dy);
    case VELTActivationFunctionLinear:
    case VELTActivationFunctionLinearWithBias: return alpha * dy;
    case VELTActivationFunctionClamp:
      return select((y <= alpha) | (y >= beta) | is_nan(y), signed_zero, dy);  // ignores NaN bounds

    case VELTActivationFunctionSigmoid: return y * (one - y) * dy;
    case VELTActivationFunctionTanh: return (one - y * y) * dy;
    case VELTActivationFunctionScaledTanh: return alpha * beta * (one - y * y / (alpha * alpha)) * dy;
    case VELTActivationFunctionSigmoidHard: return select(is_between(zero, y, one), alpha * dy, signed_zero);
    case VELTActivationFunctionSoftplus: return alpha * beta * (one - exp(-y / alpha)) * dy;
    case VELTActivationFunctionSoftsign: return (one - abs(y)) * (one - abs(y)) * dy;
    case VELTActivationFunctionELU: return select(y > zero, dy, (y + alpha) * dy);
    case VELTActivationFunctionSELU: return select(y > zero, V(selu_scale) * dy, (y + V(selu_scale * selu_alpha)) * dy);
    case VELTActivationFunctionCELU: return select(has_sign_bit(y), (y / alpha + one) * dy, dy);
    case VELTActivationFunctionClampedReLU: return select(y >= beta, signed_zero, select(y > zero, dy, alpha * dy));
    case VELTActivationFunctionLogSigmoid: return (one - exp(y)) * dy;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(y != zero, dy, signed_zero);
    case VELTActivationFunctionThresholdedReLU: return select(y != beta, dy, signed_zero);
    case VELTActivationFunctionIdentity: return dy;
  }
  unhandled_activation_function();
  return dy;
}

// Returns the gradient, computed from the forward input. `signed_zero` is the result where the derivative is 0:
// +0, or -0 if the caller adds the result to an older gradient, which +0 could change.
template <int code, class V> V gradient_from_input(V x, V dy, V alpha, V beta, V signed_zero) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionAbs: return select(x == zero, signed_zero, select(x > zero, dy, -dy));
    case VELTActivationFunctionSigmoid:
      return gradient_from_output<VELTActivationFunctionSigmoid>(sigmoid(x), dy, alpha, beta, signed_zero);
    case VELTActivationFunctionTanh:
      return gradient_from_output<VELTActivationFunctionTanh>(tanh(x), dy, alpha, beta, signed_zero);
    case VELTActivationFunctionScaledTanh: {
      const V tanh_x = tanh(beta * x);
      return alpha * beta * (one - tanh_x * tanh_x) * dy;
    }
    case VELTActivationFunctionTanhShrink: {
      const V tanh_x = tanh(x);
      return tanh_x * tanh_x * dy;
    }
    case VELTActivationFunctionSigmoidHard: {
      // The inputs at which the hard sigmoid reaches 0 and 1. If alpha is negative, `zero_bound` is greater than
      // `one_bound`.
      const V zero_bound = -beta / alpha, one_bound = (one - beta) / alpha;
      return select(is_between(min(zero_bound, one_bound), x, max(zero_bound, one_bound)), alpha * dy, signed_zero);
    }
    case VELTActivationFunctionSoftplus: return alpha * beta * dy / (exp(-beta * x) + one);
    case VELTActivationFunctionSoftsign: return dy / ((one + abs(x)) * (one + abs(x)));
    case VELTActivationFunctionELU: return select(x > zero, dy, alpha * exp(x) * dy);
    case VELTActivationFunctionSELU: return V(selu_scale) * select(x > zero, dy, V(selu_alpha) * exp(x) * dy);
    case VELTActivationFunctionCELU: return select(has_sign_bit(x), exp(x / alpha) * dy, dy);
    case VELTActivationFunctionClampedReLU:
      return select(select(x > zero, x, alpha * x) >= beta, signed_zero, select(x > zero, dy, alpha * dy));
    case VELTActivationFunctionLogSigmoid: return (one - sigmoid(x)) * dy;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(abs(x) > abs(alpha), dy, signed_zero);
    case VELTActivationFunctionThresholdedReLU: return select(x > alpha, dy, signed_zero);
    case VELTActivationFunctionHardSwish:
      return select(x <= V(-3.0f), signed_zero, select(x >= V(3.0f), dy, (V(1.0f / 3) * x + V(0.5f)) * dy));
    case VELTActivationFunctionSiLU: return silu_derivative(x, sigmoid(x)) * dy;
    case VELTActivationFunctionGELUApproxSigmoid: {
      const V scaled_x = V(gelu_sigmoid_scale) * x;
      return silu_derivative(scaled_x, sigmoid(scaled_x)) * dy;
    }
    case VELTActivationFunctionGELUApproxTanh: {
      // The function is x / 2 * (1 + tanh_term), and `slope_term` is x / 2 times the derivative of `tanh_term`.
      const V x2 = x * x, tanh_term = tanh(alpha * x * (one + beta * x2));
      const V slope_term = (V(1.5f) * beta * x2 + V(0.5f)) * (alpha * x * (one - tanh_term * tanh_term));
      return (slope_term + V(0.5f) * tanh_term + V(0.5f)) * dy;
    }
    case VELTActivationFunctionErf: {
      constexpr float two_over_sqrt_pi = 1.1283792f;
      return exp_nonpositive(-(x * x)) * V(two_over_sqrt_pi) * dy;
    }
    case VELTActivationFunctionGELU: {
      // GELU is x * cdf(x), with the cumulative distribution function of the normal distribution. The density `pdf` is
      // the derivative of `cdf`.
      constexpr float one_over_sqrt_two_pi = 0.3989423f;
      const V pdf = exp_nonpositive(x * x * V(-0.5f)) * V(one_over_sqrt_two_pi);
      const V cdf = V(0.5f) * erfc(V(-sqrt_half) * x);
      return (pdf * x + cdf) * dy;
    }
    default: break;
  }
  // The formulas of the remaining functions, such as ReLU, return the same for the forward input as for the output.
  if constexpr (!activation_functions[code].gradient_needs_input)
    return gradient_from_output<code>(x, dy, alpha, beta, signed_zero);
  unhandled_activation_function();
  return dy;
}

template <int code, bool reads_output>
void compute_gradient(float* dx, const float* x, const float* y, const float* dy, size_t n, float alpha, float beta,
                      float signed_zero) {
  const auto gradient = [=]<class V>(V x_or_y, V dy) {
    if constexpr (reads_output) return gradient_from_output<code>(x_or_y, dy, V(alpha), V(beta), V(signed_zero));
    else return gradient_from_input<code>(x_or_y, dy, V(alpha), V(beta), V(signed_zero));
  };
  const contiguous_reader<f32> x_or_y_reader{reads_output ? y : x}, dy_reader{dy};
  if constexpr (activation_functions[code].is_cheap)
    transform_two_blocks<f32>(dx, n, gradient, x_or_y_reader, dy_reader);
  else transform_unrolled_blocks<f32>(dx, n, gradient, x_or_y_reader, dy_reader);
}
// Returns the kernels that compute the gradient from the forward output, or those that compute it from the input. A
// kernel is null if the function isn't elementwise, or its gradient needs the input.
template <bool reads_output>
constexpr auto gradient_table = make_function_table<activation_gradient_kernels::elementwise_gradient>(
    [](auto code) -> activation_gradient_kernels::elementwise_gradient {
      constexpr bool has_gradient = !reads_output || !activation_functions[code].gradient_needs_input;
      if constexpr (is_elementwise(code) && has_gradient) return compute_gradient<code, reads_output>;
      return nullptr;
    });

// Computes the gradient of SiLU from both x and y, without an exponential: sigmoid(x) is y / x, except for x = 0.
void silu_gradient_with_output(float* dx, const float* x, const float* y, const float* dy, size_t n, float, float,
                               float) {
  const auto gradient = []<class V>(V x, V y, V dy) {
    const V sigmoid_x = select(x == V(0.0f), V(0.5f), y / x);
    return sigmoid_x * (x - y + V(1.0f)) * dy;
  };
  transform_unrolled_blocks<f32>(dx, n, gradient, contiguous_reader<f32>{x}, contiguous_reader<f32>{y},
                                 contiguous_reader<f32>{dy});
}

template <class E> void convert_to_fp32(float* out, const void* in, size_t n) {
  transform_blocks<f32>(
      out, n, [](lanes x) { return x; }, contiguous_reader<E>{static_cast<const typename E::type*>(in)});
}
// Converts gradients, and stores them in `out` or adds them to it.
template <class E> void store_gradients(void* out, const float* dx, size_t n, bool accumulate) {
  auto* const result = static_cast<typename E::type*>(out);
  const contiguous_reader<f32> new_gradients{dx};
  if (!accumulate) {
    transform_blocks<E>(result, n, [](lanes new_dx) { return new_dx; }, new_gradients);
    return;
  }
  const contiguous_reader<E> old_gradients{result};
  transform_blocks<E>(
      result, n, [](lanes old_dx, lanes new_dx) { return old_dx + new_dx; }, old_gradients, new_gradients);
}

// Returns the sum of get_term(inputs[i]...) for i < n. fp32 partial sums are added to the result every 512 elements.
// The order of the additions depends only on n.
template <class F, class... In> float sum_elements(size_t n, F get_term, const In&... inputs) {
  constexpr size_t terms_per_partial_sum = 512;
  float sum = 0;
  for (size_t first = 0; first < n; first += terms_per_partial_sum) {
    const size_t end = std::min(n, first + terms_per_partial_sum);
    lanes lane_sums(0.0f);
    size_t i = first;
    for (; end - i >= 8; i += 8) lane_sums = lane_sums + get_term(inputs.load(i)...);
    // Missing elements of the last vector are loaded as 0.
    if (i < end) lane_sums = lane_sums + get_term(inputs.load(i, end - i)...);
    float partial_sums[8];
    (lower_halves(lane_sums, lane_sums) + upper_halves(lane_sums, lane_sums)).store(partial_sums);
    sum += (partial_sums[0] + partial_sums[2]) + (partial_sums[1] + partial_sums[3]);
  }
  return sum;
}

// Computes the gradient of the slope alpha of a leaky ReLU: the sum of dy * min(x, 0). Not inlined, because the inlined
// code is slower.
[[gnu::noinline]] float sum_alpha_gradient(const float* x, const float* dy, size_t n) {
  return sum_elements(
      n, [](lanes x, lanes dy) { return dy * min(x, lanes(0.0f)); }, contiguous_reader<f32>{x},
      contiguous_reader<f32>{dy});
}

// Adds the gradients of the slopes to `slope_deltas`. Each slope belongs to `elements_per_slope` elements.
void add_slope_gradients(double* slope_deltas, const float* x, const float* dy, size_t n, size_t elements_per_slope) {
  if (elements_per_slope == 1) {
    for (size_t i = 0; i < n; ++i) slope_deltas[i] += static_cast<double>(dy[i] * (x[i] < 0 ? x[i] : 0));
    return;
  }
  for (size_t i = 0; i < n; i += elements_per_slope) {
    *slope_deltas += static_cast<double>(sum_alpha_gradient(x + i, dy + i, elements_per_slope));
    ++slope_deltas;
  }
}

// Stores the slope of each element. Writes whole vectors, so up to seven elements after the last one are overwritten.
void repeat_slopes(float* slope_per_element, const float* slopes, size_t n, size_t elements_per_slope) {
  for (size_t i = 0; i < n; i += elements_per_slope) {
    const lanes slope(*slopes);
    for (size_t k = 0; k < elements_per_slope; k += 8) slope.store(slope_per_element + i + k);
    ++slopes;
  }
}

// Computes the gradient of a leaky ReLU in which `elements_per_slope` adjacent elements share a slope for negative
// inputs. Also adds the gradients of the slopes to `slope_deltas`, unless this is null. dx is null if only these are
// needed. n is at most `gradient_chunk_size`.
void leaky_relu_gradient_with_slopes(float* dx, const float* x, const float* dy, size_t n, size_t elements_per_slope,
                                     const float* slopes, double* slope_deltas) {
  // The slopes are stored first, because the last loop would wait for them if it loaded them right after the stores.
  float slope_per_element[gradient_chunk_size + 8];        // `repeat_slopes` writes whole vectors
  if (elements_per_slope != 1) {
    repeat_slopes(slope_per_element, slopes, n, elements_per_slope);
    slopes = slope_per_element;
  }
  // The gradients of the slopes must be computed before dx is written, because dx may alias x or dy.
  if (slope_deltas) add_slope_gradients(slope_deltas, x, dy, n, elements_per_slope);
  if (!dx) return;
  const auto gradient = [](lanes x, lanes dy, lanes slope) {
    const lanes unused(0.0f);
    // For a leaky ReLU, the formula also holds for the forward input.
    return gradient_from_output<VELTActivationFunctionLeakyReLU>(x, dy, slope, unused, unused);
  };
  transform_blocks<f32>(dx, n, gradient, contiguous_reader<f32>{x}, contiguous_reader<f32>{dy},
                        contiguous_reader<f32>{slopes});
}

// --- Softmax ---------------------------------------------------------------------------------------------------------

// Stores e^(x - maximum) for n elements.
void compute_exponentials(float* exponentials, const float* x, float maximum, size_t n) {
  const auto exponential = [=]<class V>(V v) { return exp_nonpositive(v - V(maximum)); };
  if (n < lane_count<unrolled_lanes>) transform_blocks<f32>(exponentials, n, exponential, contiguous_reader<f32>{x});
  else transform_unrolled_blocks<f32>(exponentials, n, exponential, contiguous_reader<f32>{x});
}

// Computes the softmax of x. If the sum of the exponentials is 0, returns false and leaves the exponentials in y.
bool compute_softmax(float* y, const float* x, size_t n) {
  running_maximum running_max;
  running_max.include_row(contiguous_reader<f32>{x}, n);
  compute_exponentials(y, x, running_max.value(), n);
  const float sum = sum_elements(n, [](lanes e) { return e; }, contiguous_reader<f32>{y});
  if (sum == 0) return false;
  transform_blocks<f32>(y, n, [=](lanes e) { return e * lanes(1 / sum); }, contiguous_reader<f32>{y});
  return true;
}

// Computes the gradient dx of a vector's softmax or log-softmax from its softmax y. Stores the gradient in dx, or adds
// it to dx.
template <bool is_log_softmax>
void store_softmax_gradient(float* dx, const float* softmax, const float* out_delta, size_t n, bool accumulate) {
  const contiguous_reader<f32> y{softmax}, dy{out_delta}, old_dx{dx};
  const lanes gradient_sum = is_log_softmax ? sum_elements(n, [](lanes dy) { return dy; }, dy)
                                            : sum_elements(n, [](lanes y, lanes dy) { return y * dy; }, y, dy);
  const auto gradient = [=](lanes y, lanes dy) {
    return is_log_softmax ? dy - y * gradient_sum : y * (dy - gradient_sum);
  };
  const auto accumulated_gradient = [=](lanes y, lanes dy, lanes old_dx) { return old_dx + gradient(y, dy); };
  if (accumulate) transform_blocks<f32>(dx, n, accumulated_gradient, y, dy, old_dx);
  else transform_blocks<f32>(dx, n, gradient, y, dy);
}

// Computes the softmax gradients of several vectors of n elements, which are `rows.count` rows. `first_row_operands`
// has the operands of the first row, and `rows` the strides from row to row. The gradients are computed from the
// softmax. This is the forward output or, for log-softmax or without an output, is computed here. in_delta may alias
// all operands, because no result of a vector is written before the sum over this vector is complete.
template <bool is_log_softmax>
bool compute_softmax_gradients(const activation_backward_operands& first_row_operands,
                               const softmax_backward_rows& rows, size_t n, float* scratch) {
  const bool has_output = first_row_operands.out, accumulate = first_row_operands.accumulates_in_delta;
  const auto* x_or_y = static_cast<const float*>(has_output ? first_row_operands.out : first_row_operands.in);
  const auto* out_delta = static_cast<const float*>(first_row_operands.out_delta);
  auto* in_delta = static_cast<float*>(first_row_operands.in_delta);
  bool are_sums_nonzero = true;
  // Copies, because stores could alias `rows`.
  const auto [row_count, x_or_y_stride, out_delta_stride, in_delta_stride] = rows;
  for (size_t row = 0; row < row_count; ++row) {
    const float* softmax = scratch;
    if (!has_output) {
      if (!compute_softmax(scratch, x_or_y, n)) are_sums_nonzero = false;
    } else if (is_log_softmax) {
      constexpr float maximum = 0;               // the softmax is the exponential of the log-softmax
      compute_exponentials(scratch, x_or_y, maximum, n);
    } else {
      softmax = x_or_y;
    }
    store_softmax_gradient<is_log_softmax>(in_delta, softmax, out_delta, n, accumulate);
    x_or_y += x_or_y_stride;
    out_delta += out_delta_stride;
    in_delta += in_delta_stride;
  }
  return are_sums_nonzero;
}

}  // namespace

constinit const activation_gradient_kernels activation_gradient_table = {
    .from_input = gradient_table<false>,
    .from_output = gradient_table<true>,
    .silu_gradient_with_output = silu_gradient_with_output,
    .convert_to_fp32 = {convert_to_fp32<f32>, convert_to_fp32<f16>, convert_to_fp32<b16>},
    .store_gradients = {store_gradients<f32>, store_gradients<f16>, store_gradients<b16>},
    .sum_alpha_gradient = sum_alpha_gradient,
    .leaky_relu_gradient_with_slopes = leaky_relu_gradient_with_slopes,
    .softmax_gradients = {compute_softmax_gradients<false>, compute_softmax_gradients<true>}};

}  // namespace velt::VELT_ISA
