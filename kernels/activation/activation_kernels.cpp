// Kernels of the activation functions. x is the sum of an element and the bias. If x is NaN, the result is NaN, unless
// a comment states another result.
#include "kernels/activation/channelwise.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// Returns log(1 + e^t), or t if the exponential overflows.
template <class V> V log_one_plus_exp(V t) {
  const V exp_t = exp(t);
  return select(exp_t == V(infinity), t, log_of_normal(V(1.0f) + exp_t));
}

// Returns the activation of x. Supports all functions for which `is_elementwise` is true.
template <int code, class V> V apply_function(V x, V alpha, V beta) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return max(x, zero);                                  // 0 if x is NaN
    case VELTActivationFunctionReLU6: return min(max(x, zero), V(6.0f));                   // 0 if x is NaN
    case VELTActivationFunctionLeakyReLU: return select(has_sign_bit(x), alpha * x, x);
    case VELTActivationFunctionAbs: return abs(x);
    case VELTActivationFunctionLinear: return alpha * x;
    case VELTActivationFunctionLinearWithBias: return alpha * x + beta;
    case VELTActivationFunctionClamp: {  // if x is NaN, returns one of the bounds; a bound that is NaN is ignored
      const V at_least_alpha = select(is_nan(alpha), x, max(x, alpha));
      return select(is_nan(beta), at_least_alpha, min(at_least_alpha, beta));
    }
    case VELTActivationFunctionClampedReLU: {  // beta if x is NaN
      const V leaky_x = select(x >= zero, x, alpha * x);
      // If both arguments are equal, `min` returns the second one, which matters for -0 and +0.
      return select(is_nan(leaky_x), beta, min(beta, leaky_x));
    }
    case VELTActivationFunctionThresholdedReLU: return select(x > alpha, x, beta);         // beta if x is NaN
    case VELTActivationFunctionHardShrink: return (abs(x) > abs(alpha)) & x;               // 0 if x is NaN
    case VELTActivationFunctionSoftShrink:                                                 // 0 if x is NaN
      return (abs(x) > abs(alpha)) & (x - (abs(alpha) | sign_bit(x)));
    case VELTActivationFunctionSigmoidHard: return min(max(alpha * x + beta, zero), one);  // 0 if x is NaN
    case VELTActivationFunctionHardSwish: return max(min(x + V(3.0f), V(6.0f)), zero) * V(1.0f / 6) * x;
    case VELTActivationFunctionSoftsign: return x / (one + abs(x));

    case VELTActivationFunctionSigmoid: return sigmoid(x);                                 // 0 if x is NaN
    case VELTActivationFunctionSiLU: return x * sigmoid(x);
    // If x is NaN, `tanh` returns 1 with the sign of x, so the scaled tanh returns alpha or -alpha.
    case VELTActivationFunctionTanh: return tanh(x);
    case VELTActivationFunctionScaledTanh: return alpha * tanh(beta * x);
    case VELTActivationFunctionTanhShrink: return x - tanh(x);
    case VELTActivationFunctionSoftplus: return alpha * log_one_plus_exp(beta * x);        // 0 if x is NaN
    case VELTActivationFunctionLogSigmoid: return -log_one_plus_exp(-x);                   // -0 if x is NaN

    // For a NaN with its sign set, ELU, CELU and SELU return their limit for -infinity.
    case VELTActivationFunctionELU: return select(has_sign_bit(x), alpha * expm1(x), x);
    case VELTActivationFunctionCELU:
      // `expm1` supports arguments up to 65. Larger arguments only occur if alpha is negative.
      return select(has_sign_bit(x), alpha * expm1(min(V(65.0f), x / alpha)), x);
    case VELTActivationFunctionSELU: return V(selu_scale) * select(has_sign_bit(x), V(selu_alpha) * expm1(x), x);

    case VELTActivationFunctionErf: return erf(x);
    // Computes 1 + erf(x / sqrt 2) as erfc(-x / sqrt 2), which avoids cancellation for negative x.
    case VELTActivationFunctionGELU: return erfc(x * V(-sqrt_half)) * (x * V(0.5f));
    case VELTActivationFunctionGELUApproxTanh: return (tanh((x * x * beta + one) * x * alpha) + one) * x * V(0.5f);
    case VELTActivationFunctionGELUApproxSigmoid: return sigmoid(V(gelu_sigmoid_scale) * x) * x;

    case VELTActivationFunctionIdentity: return x;
  }
  unhandled_activation_function();
  return x;
}

// Whether the loop over elements can process twice as many vectors at a time as other loops: the function needs few
// registers, since it consists of little more than a sigmoid or a tanh.
constexpr bool can_unroll_twice(int code) {
  switch (code) {
    case VELTActivationFunctionSigmoid:
    case VELTActivationFunctionSiLU:
    case VELTActivationFunctionTanh:
    case VELTActivationFunctionScaledTanh:
    case VELTActivationFunctionTanhShrink:
    case VELTActivationFunctionGELUApproxTanh:
    case VELTActivationFunctionGELUApproxSigmoid: return true;
    default: return false;
  }
}

// Computes out[i] = function(in[i]) for i < n, in a loop that suits the number of steps of the function.
template <class E, int code, class F>
void transform_elements(typename E::type* out, const typename E::type* in, size_t n, const F& function) {
  const contiguous_reader<E> elements{in};
  if constexpr (activation_functions[code].is_cheap) transform_blocks<E>(out, n, function, elements);
  else if constexpr (can_unroll_twice(code)) transform_twice_unrolled_blocks<E>(out, n, function, elements);
  else transform_unrolled_blocks<E>(out, n, function, elements);
}

// Computes a ReLU of 16-bit floats by comparing their bits as integers. Returns positive values up to infinity, and 0
// for all others.
template <class E> void apply_16_bit_relu(typename E::type* out, const typename E::type* in, size_t n) {
  const word_lanes zeros{_mm_setzero_si128()};
  const auto relu = [=](word_lanes x) {
    const word_lanes is_positive_nan = x > E::broadcast_raw(infinity);
    return and_not(is_positive_nan, x & (x > zeros));
  };
  transform_blocks<E>(out, n, relu, contiguous_reader<raw<E>>{in});
}

// With a bias of 0, x + 0 would turn -0 into +0. To avoid this:
// - Cheap functions, ELU and CELU are compiled a second time, without the addition. Some of them return their argument,
//   and an addition would change a signalling NaN.
// - Other functions add -0 instead, which changes no number, so they are compiled only once.
// The fp32 versions of hard swish and the tanh approximation of GELU are exceptions: they add it, and return +0 for -0.
constexpr bool has_version_without_bias(int code) {
  return activation_functions[code].is_cheap || code == VELTActivationFunctionELU || code == VELTActivationFunctionCELU;
}
template <class E> constexpr bool always_adds_bias(int code) {
  return std::is_same_v<E, f32> &&
         (code == VELTActivationFunctionHardSwish || code == VELTActivationFunctionGELUApproxTanh);
}

// Computes out[i] = f(in[i] + bias). 16-bit ReLU without a bias needs no conversion to fp32. `always_adds_bias` returns
// true for the functions that add even a bias of +0.
template <class E, int code>
void apply_to_elements(void* out, const void* in, size_t n, float bias, float alpha, float beta) {
  constexpr bool is_16_bit_relu = code == VELTActivationFunctionReLU && !std::is_same_v<E, f32>;
  auto* const results = static_cast<typename E::type*>(out);
  const auto* const elements = static_cast<const typename E::type*>(in);
  if (bias == 0 && !always_adds_bias<E>(code)) {
    if constexpr (is_16_bit_relu) {
      apply_16_bit_relu<E>(results, elements, n);
      return;
    } else if constexpr (has_version_without_bias(code)) {
      const auto function = [=]<class V>(V x) { return apply_function<code>(x, V(alpha), V(beta)); };
      transform_elements<E, code>(results, elements, n, function);
      return;
    }
    bias = -0.0f;                                // changes no number, but adding +0 would turn -0 into +0
  }
  const auto function = [=]<class V>(V x) { return apply_function<code>(x + V(bias), V(alpha), V(beta)); };
  transform_elements<E, code>(results, elements, n, function);
}

template <class E>
constexpr activation_kernels kernels_by_function =
    make_function_table<activation_kernel>([](auto code) -> activation_kernel {
      if constexpr (is_elementwise(code)) return apply_to_elements<E, code>;
      return nullptr;
    });

// --- Functions whose parameters are tensors ---

struct prelu : few_steps {
  template <class V> static V apply(V x, V alpha) {
    // With the barrier, the compiler loads x only once. Loads that cross a cache line are slow.
    return apply_function<VELTActivationFunctionLeakyReLU>(value_barrier(x), alpha, alpha);
  }
};
struct softplus_parametric : many_steps {
  [[gnu::noinline]] static lanes apply(lanes x, lanes alpha, lanes beta) {
    return apply_function<VELTActivationFunctionSoftplus>(x, alpha, beta);
  }
};
template <class E, class P> constexpr arithmetic_kernel prelu_kernel = forward_kernel<E, prelu, E, P>::kernel;
template <class E, class P>
constexpr arithmetic_kernel softplus_kernel = forward_kernel<E, softplus_parametric, E, P, P>::kernel;

}  // namespace

constinit const channelwise_kernels channelwise_table = {
    .prelu = {{prelu_kernel<f32, f32>, prelu_kernel<f32, f16>, prelu_kernel<f32, b16>},
              {prelu_kernel<f16, f32>, prelu_kernel<f16, f16>, prelu_kernel<f16, b16>},
              {prelu_kernel<b16, f32>, prelu_kernel<b16, f16>, prelu_kernel<b16, b16>}},
    .softplus = {{softplus_kernel<f32, f32>, softplus_kernel<f32, f16>, softplus_kernel<f32, b16>},
                 {softplus_kernel<f16, f32>, softplus_kernel<f16, f16>, softplus_kernel<f16, b16>},
                 {softplus_kernel<b16, f32>, softplus_kernel<b16, f16>, softplus_kernel<b16, b16>}}};

constinit const activation_kernels activation_tables[activation_type_count] = {
    kernels_by_function<f32>, kernels_by_function<f16>, kernels_by_function<b16>};

}  // namespace velt::VELT_ISA
