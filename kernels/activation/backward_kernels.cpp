// Gradients of the activation functions. The derivative at the forward input x or the forward output y is multiplied by
// d, the gradient of the output. a and b are the parameters alpha and beta. Where the derivative is 0, the result is
// `zero_slope`.
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

template <class V> V is_between(V low, V x, V high) { return (low < x) & (x < high); }

// Returns the derivative of z * sigmoid(z), where s is sigmoid(z).
template <class V> V silu_derivative(V z, V s) { return s * ((V(1.0f) - s) * z + V(1.0f)); }

// Returns the gradient for functions whose derivative can be computed from the forward output. The formulas from `ReLU`
// to `Clamp` are also correct if y is the forward input.
template <int code, class V> V gradient_from_output(V y, V d, V a, V b, V zero_slope) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return select(y > zero, d, zero_slope);
    case VELTActivationFunctionReLU6: return select(is_between(zero, y, V(6.0f)), d, zero_slope);
    case VELTActivationFunctionLeakyReLU: return select(y > zero, d, a * d);
    case VELTActivationFunctionLinear:
    case VELTActivationFunctionLinearWithBias: return a * d;
    case VELTActivationFunctionClamp:
      return select((y <= a) | (y >= b) | is_nan(y), zero_slope, d);  // ignores NaN bounds

    case VELTActivationFunctionSigmoid: return y * (one - y) * d;
    case VELTActivationFunctionTanh: return (one - y * y) * d;
    case VELTActivationFunctionScaledTanh: return a * b * (one - y * y / (a * a)) * d;
    case VELTActivationFunctionSigmoidHard: return select(is_between(zero, y, one), a * d, zero_slope);
    case VELTActivationFunctionSoftplus: return a * b * (one - exp(-y / a)) * d;
    case VELTActivationFunctionSoftsign: return (one - abs(y)) * (one - abs(y)) * d;
    case VELTActivationFunctionELU: return select(y > zero, d, (y + a) * d);
    case VELTActivationFunctionSELU: return select(y > zero, V(1.050701f) * d, (y + V(1.7580993f)) * d);
    case VELTActivationFunctionCELU: return select(has_sign_bit(y), (y / a + one) * d, d);
    case VELTActivationFunctionClampedReLU: return select(y >= b, zero_slope, select(y > zero, d, a * d));
    case VELTActivationFunctionLogSigmoid: return (one - exp(y)) * d;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(y != zero, d, zero_slope);
    case VELTActivationFunctionThresholdedReLU: return select(y != b, d, zero_slope);
    case VELTActivationFunctionIdentity: return d;
  }
  unhandled_activation_function();
  return d;
}

template <int code, class V> V gradient_from_input(V x, V d, V a, V b, V zero_slope) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionAbs: return select(x == zero, zero_slope, select(x > zero, d, -d));
    case VELTActivationFunctionSigmoid:
      return gradient_from_output<VELTActivationFunctionSigmoid>(sigmoid(x), d, a, b, zero_slope);
    case VELTActivationFunctionTanh:
      return gradient_from_output<VELTActivationFunctionTanh>(tanh(x), d, a, b, zero_slope);
    case VELTActivationFunctionScaledTanh: {
      const V t = tanh(b * x);
      return a * b * (one - t * t) * d;
    }
    case VELTActivationFunctionTanhShrink: {
      const V t = tanh(x);
      return t * t * d;
    }
    case VELTActivationFunctionSigmoidHard: {
      // These are the inputs for which the hard sigmoid reaches 0 and 1. If alpha is negative, `left` is greater than
      // `right`.
      const V left = -b / a, right = (one - b) / a;
      return select(is_between(min(left, right), x, max(left, right)), a * d, zero_slope);
    }
    case VELTActivationFunctionSoftplus: return a * b * d / (exp(-b * x) + one);
    case VELTActivationFunctionSoftsign: return d / ((one + abs(x)) * (one + abs(x)));
    case VELTActivationFunctionELU: return select(x > zero, d, a * exp(x) * d);
    case VELTActivationFunctionSELU: return V(1.050701f) * select(x > zero, d, V(1.6732632f) * exp(x) * d);
    case VELTActivationFunctionCELU: return select(has_sign_bit(x), exp(x / a) * d, d);
    case VELTActivationFunctionClampedReLU:
      return select(select(x > zero, x, a * x) >= b, zero_slope, select(x > zero, d, a * d));
    case VELTActivationFunctionLogSigmoid: return (one - sigmoid(x)) * d;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(abs(x) > abs(a), d, zero_slope);
    case VELTActivationFunctionThresholdedReLU: return select(x > a, d, zero_slope);
    case VELTActivationFunctionHardSwish:
      return select(x <= V(-3.0f), zero_slope, select(x >= V(3.0f), d, (V(0.33333334f) * x + V(0.5f)) * d));
    case VELTActivationFunctionSiLU: return silu_derivative(x, sigmoid(x)) * d;
    case VELTActivationFunctionGELUApproxSigmoid: return silu_derivative(V(1.702f) * x, sigmoid(V(1.702f) * x)) * d;
    case VELTActivationFunctionGELUApproxTanh: {
      const V x2 = x * x, m = tanh(a * x * (one + b * x2));
      const V inner = (V(1.5f) * b * x2 + V(0.5f)) * (a * x * (one - m * m));
      return (inner + V(0.5f) * m + V(0.5f)) * d;
    }
    case VELTActivationFunctionErf: return exp_nonpositive(-(x * x)) * V(1.1283792f) * d;
    case VELTActivationFunctionGELU: {
      const V pdf = exp_nonpositive(x * x * V(-0.5f)) * V(0.3989423f);
      return (pdf * x + V(0.5f) * erfc(V(-0.70710677f) * x)) * d;
    }
  }
  if constexpr (!activation_functions[code].gradient_needs_input)
    return gradient_from_output<code>(x, d, a, b, zero_slope);
  unhandled_activation_function();
  return d;
}

template <int code, bool from_output>
void compute_gradient(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta,
                      float zero_slope) {
  const auto gradient = [=]<class V>(V s, V delta) {
    if constexpr (from_output) return gradient_from_output<code>(s, delta, V(alpha), V(beta), V(zero_slope));
    else return gradient_from_input<code>(s, delta, V(alpha), V(beta), V(zero_slope));
  };
  transform_unrolled_blocks<f32>(g, n, gradient, contiguous<f32>{from_output ? y : x}, contiguous<f32>{d});
}
template <bool from_output>
constexpr auto gradient_table = make_function_table<activation_gradient_kernels::elementwise_gradient>(
    [](auto code) -> activation_gradient_kernels::elementwise_gradient {
      if constexpr (is_elementwise(code) && !(from_output && activation_functions[code].gradient_needs_input))
        return compute_gradient<code, from_output>;
      return nullptr;
    });

// Computes the gradient of SiLU from the input and the output: sigmoid(x) is y / x, except for x = 0.
void silu_gradient_from_both(float* g, const float* x, const float* y, const float* d, size_t n, float, float, float) {
  const auto gradient = []<class V>(V in, V out, V delta) {
    const V s = select(in == V(0.0f), V(0.5f), out / in);
    return s * (in - out + V(1.0f)) * delta;
  };
  transform_unrolled_blocks<f32>(g, n, gradient, contiguous<f32>{x}, contiguous<f32>{y}, contiguous<f32>{d});
}

template <class E> void convert_to_fp32(float* out, const void* in, size_t n) {
  transform_blocks<f32>(out, n, [](lanes x) { return x; }, contiguous<E>{static_cast<const typename E::type*>(in)});
}
template <class E> void store_gradients(void* out, const float* g, size_t n, bool accumulate) {
  auto* result = static_cast<typename E::type*>(out);
  if (accumulate)
    transform_blocks<E>(
        result, n, [](lanes old, lanes x) { return old + x; }, contiguous<E>{result}, contiguous<f32>{g});
  else transform_blocks<E>(result, n, [](lanes x) { return x; }, contiguous<f32>{g});
}

// Returns the sum of f over n elements. fp32 partial sums are flushed every 512 elements. The order of the additions
// depends only on n.
template <class F, class... In> float sum_elements(size_t n, F f, const In&... in) {
  float total = 0;
  for (size_t i = 0, end; i < n; i = end) {
    end = std::min<size_t>(n, i + 512);
    lanes sums(0.0f);
    for (; end - i >= 8; i += 8) sums = sums + f(in.load(i)...);
    if (i < end) sums = sums + f(in.load(i, end - i)...);     // loads 0 for missing elements
    float partial_sums[8];
    (lower_halves(sums, sums) + upper_halves(sums, sums)).store(partial_sums);
    total += (partial_sums[0] + partial_sums[2]) + (partial_sums[1] + partial_sums[3]);
  }
  return total;
}

// Computes the gradient of the slope alpha of a leaky ReLU: the sum of d * min(x, 0). Not inlined, because the inlined
// code is slower.
[[gnu::noinline]] float sum_alpha_gradient(const float* x, const float* d, size_t n) {
  return sum_elements(
      n, [](lanes a, lanes b) { return b * min(a, lanes(0.0f)); }, contiguous<f32>{x}, contiguous<f32>{d});
}

void leaky_relu_gradient_with_slopes(float* g, const float* x, const float* d, size_t n, size_t elements_per_slope,
                                     const float* slopes, double* slope_deltas) {
  float slope_per_element[gradient_chunk_size + 8];
  if (elements_per_slope == 1) {
    for (size_t i = 0; slope_deltas && i < n; ++i) slope_deltas[i] += static_cast<double>(d[i] * (x[i] < 0 ? x[i] : 0));
  } else {
    for (size_t i = 0; i < n; i += elements_per_slope, ++slopes) {
      for (size_t k = 0; k < elements_per_slope; k += 8) lanes(*slopes).store(slope_per_element + i + k);
      if (slope_deltas) *slope_deltas++ += static_cast<double>(sum_alpha_gradient(x + i, d + i, elements_per_slope));
    }
    slopes = slope_per_element;
  }
  if (!g) return;
  transform_blocks<f32>(g, n, [](lanes x, lanes d, lanes a) {
    return gradient_from_output<VELTActivationFunctionLeakyReLU>(x, d, a, a, a);
  }, contiguous<f32>{x}, contiguous<f32>{d}, contiguous<f32>{slopes});
}

// --- Softmax ---------------------------------------------------------------------------------------------------------

void compute_exponentials(float* exponentials, const float* x, float maximum, size_t n) {
  const auto exponential = [=]<class V>(V v) { return exp_nonpositive(v - V(maximum)); };
  if (n < lane_count<unrolled_lanes>) transform_blocks<f32>(exponentials, n, exponential, contiguous<f32>{x});
  else transform_unrolled_blocks<f32>(exponentials, n, exponential, contiguous<f32>{x});
}

// Computes the softmax of x. If the sum of the exponentials is 0, returns false and leaves the exponentials in y.
bool compute_softmax(float* y, const float* x, size_t n) {
  running_maximum running_max;
  running_max.update_from_row(contiguous<f32>{x}, n);
  compute_exponentials(y, x, running_max.value(), n);
  const float sum = sum_elements(n, [](lanes e) { return e; }, contiguous<f32>{y});
  if (sum != 0) transform_blocks<f32>(y, n, [=](lanes e) { return e * lanes(1 / sum); }, contiguous<f32>{y});
  return sum != 0;
}

// Computes the softmax gradients of several vectors. in_delta may alias all operands, because the sums over a vector
// are complete before its first result is written.
template <bool is_log_softmax>
bool compute_softmax_gradients(const activation_backward_operands& first_vector, const softmax_backward_rows& rows,
                               size_t n, float* scratch) {
  const auto *forward = static_cast<const float*>(first_vector.out ? first_vector.out : first_vector.in),
             *out_delta = static_cast<const float*>(first_vector.out_delta);
  auto* in_delta = static_cast<float*>(first_vector.in_delta);
  bool has_valid_sums = true;
  for (size_t row = 0; row < rows.count; ++row) {
    if (!first_vector.out) has_valid_sums &= compute_softmax(scratch, forward, n);
    else if (is_log_softmax) compute_exponentials(scratch, forward, 0, n);
    const contiguous<f32> y{first_vector.out && !is_log_softmax ? forward : scratch}, d{out_delta}, old{in_delta};
    const lanes sum = is_log_softmax ? sum_elements(n, [](lanes d) { return d; }, d)
                                : sum_elements(n, [](lanes y, lanes d) { return y * d; }, y, d);
    const auto gradient = [=](lanes y, lanes d) { return is_log_softmax ? d - y * sum : y * (d - sum); };
    if (!first_vector.accumulate) transform_blocks<f32>(in_delta, n, gradient, y, d);
    else transform_blocks<f32>(in_delta, n, [=](lanes y, lanes d, lanes old) { return old + gradient(y, d); }, y, d,
                               old);
    forward += rows.forward, out_delta += rows.out_delta, in_delta += rows.in_delta;
  }
  return has_valid_sums;
}

}  // namespace

constinit const activation_gradient_kernels activation_gradient_table = {
    gradient_table<false>,
    gradient_table<true>,
    silu_gradient_from_both,
    {convert_to_fp32<f32>, convert_to_fp32<f16>, convert_to_fp32<b16>},
    {store_gradients<f32>, store_gradients<f16>, store_gradients<b16>},
    sum_alpha_gradient,
    leaky_relu_gradient_with_slopes,
    {compute_softmax_gradients<false>, compute_softmax_gradients<true>}};

}  // namespace velt::VELT_ISA
