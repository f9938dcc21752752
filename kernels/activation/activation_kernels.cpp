// Activation functions of v, the element plus the bias. The comments name what NaN becomes where it is no NaN.
#include "kernels/activation/channelwise.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct identity {
  static constexpr int code = VELTActivationFunctionIdentity;
  template <class V> static V each(V v, V, V) { return v; }
};
struct relu {  // NaN: 0
  static constexpr int code = VELTActivationFunctionReLU;
  template <class V> static V each(V v, V, V) { return max(v, V(0.0f)); }
  // The same on the bits of 16-bit types: positive numbers up to infinity stay.
  template <class E> static words each_raw(words v) {
    return and_not(v > E::pattern(infinity), v & (v > words{_mm_setzero_si128()}));
  }
};
struct relu6 {  // NaN: 0
  static constexpr int code = VELTActivationFunctionReLU6;
  template <class V> static V each(V v, V, V) { return min(max(v, V(0.0f)), V(6.0f)); }
};
struct leaky_relu {
  static constexpr int code = VELTActivationFunctionLeakyReLU;
  template <class V> static V each(V v, V alpha, V) { return select(has_sign(v), alpha * v, v); }
};
struct absolute {
  static constexpr int code = VELTActivationFunctionAbs;
  template <class V> static V each(V v, V, V) { return abs(v); }
};
struct linear {
  static constexpr int code = VELTActivationFunctionLinear;
  template <class V> static V each(V v, V alpha, V) { return alpha * v; }
};
struct linear_with_bias {
  static constexpr int code = VELTActivationFunctionLinearWithBias;
  template <class V> static V each(V v, V alpha, V beta) { return alpha * v + beta; }
};
struct clamp {  // NaN: the bound; a bound that is a NaN does not apply
  static constexpr int code = VELTActivationFunctionClamp;
  template <class V> static V each(V v, V alpha, V beta) {
    const V raised = select(is_nan(alpha), v, max(v, alpha));
    return select(is_nan(beta), raised, min(raised, beta));
  }
};
struct clamped_relu {  // NaN: beta
  static constexpr int code = VELTActivationFunctionClampedReLU;
  template <class V> static V each(V v, V alpha, V beta) {
    const V t = select(v >= V(0.0f), v, alpha * v);
    return select(is_nan(t), beta, min(beta, t));   // t where they are equal, which tells a -0 from +0
  }
};
struct thresholded_relu {  // NaN: beta
  static constexpr int code = VELTActivationFunctionThresholdedReLU;
  template <class V> static V each(V v, V alpha, V beta) { return select(v > alpha, v, beta); }
};
struct hard_shrink {  // NaN: 0
  static constexpr int code = VELTActivationFunctionHardShrink;
  template <class V> static V each(V v, V alpha, V) { return (abs(v) > abs(alpha)) & v; }
};
struct soft_shrink {  // NaN: 0
  static constexpr int code = VELTActivationFunctionSoftShrink;
  template <class V> static V each(V v, V alpha, V) {
    return (abs(v) > abs(alpha)) & (v - (abs(alpha) | sign_of(v)));
  }
};
struct sigmoid_hard {  // NaN: 0
  static constexpr int code = VELTActivationFunctionSigmoidHard;
  template <class V> static V each(V v, V alpha, V beta) { return min(max(alpha * v + beta, V(0.0f)), V(1.0f)); }
};
struct hard_swish {
  static constexpr int code = VELTActivationFunctionHardSwish;
  template <class V> static V each(V v, V, V) {
    return max(min(v + V(3.0f), V(6.0f)), V(0.0f)) * V(0.16666667f) * v;
  }
};
struct softsign {
  static constexpr int code = VELTActivationFunctionSoftsign;
  template <class V> static V each(V v, V, V) { return v / (V(1.0f) + abs(v)); }
};

struct logistic : light {  // NaN: 0
  static constexpr int code = VELTActivationFunctionSigmoid;
  template <class V> static V each(V v, V, V) { return sigmoid(v); }
};
struct silu : light {
  static constexpr int code = VELTActivationFunctionSiLU;
  template <class V> static V each(V v, V, V) { return v * sigmoid(v); }
};
struct hyperbolic_tangent : light {  // NaN: 1 with its sign
  static constexpr int code = VELTActivationFunctionTanh;
  template <class V> static V each(V v, V, V) { return tanh(v); }
};
struct scaled_tanh : light {
  static constexpr int code = VELTActivationFunctionScaledTanh;
  template <class V> static V each(V v, V alpha, V beta) { return alpha * tanh(beta * v); }
};
struct tanh_shrink : light {
  static constexpr int code = VELTActivationFunctionTanhShrink;
  template <class V> static V each(V v, V, V) { return v - tanh(v); }
};

// log(1 + e^t), or t where the exponential overflows.
template <class V> V log_one_plus_exp(V t) {
  const V e = exp(t);
  return select(e == V(infinity), t, log_core(V(1.0f) + e));
}
struct softplus {  // NaN: 0
  static constexpr int code = VELTActivationFunctionSoftplus;
  template <class V> static V each(V v, V alpha, V beta) { return alpha * log_one_plus_exp(beta * v); }
};
struct log_sigmoid {  // NaN: -0
  static constexpr int code = VELTActivationFunctionLogSigmoid;
  template <class V> static V each(V v, V, V) { return -log_one_plus_exp(-v); }
};

// These three turn a negative NaN into the limit for -infinity.
struct elu {
  static constexpr int code = VELTActivationFunctionELU;
  template <class V> static V each(V v, V alpha, V) { return select(has_sign(v), alpha * expm1(v), v); }
};
struct celu {
  static constexpr int code = VELTActivationFunctionCELU;
  template <class V> static V each(V v, V alpha, V) {
    // Positive only where alpha is negative; expm1 is good for arguments up to 65.
    const V t = min(V(65.0f), v / alpha);
    return select(has_sign(v), alpha * expm1(t), v);
  }
};
struct selu {
  static constexpr int code = VELTActivationFunctionSELU;
  template <class V> static V each(V v, V, V) {
    return V(1.05070102f) * select(has_sign(v), V(1.67326319f) * expm1(v), v);
  }
};

struct error_function {
  static constexpr int code = VELTActivationFunctionErf;
  template <class V> static V each(V v, V, V) { return erf(v); }
};
// Through 1 - erf of -v / sqrt 2: for negative v, 1 + erf(v / sqrt 2) would lose what is left.
struct gelu {
  static constexpr int code = VELTActivationFunctionGELU;
  template <class V> static V each(V v, V, V) { return erfc(v * V(-0.70710677f)) * (v * V(0.5f)); }
};
struct gelu_approx_tanh : light {
  static constexpr int code = VELTActivationFunctionGELUApproxTanh;
  template <class V> static V each(V v, V alpha, V beta) {
    const V u = (v * v * beta + V(1.0f)) * v * alpha;
    return (tanh(u) + V(1.0f)) * v * V(0.5f);
  }
};
struct gelu_approx_sigmoid : light {
  static constexpr int code = VELTActivationFunctionGELUApproxSigmoid;
  template <class V> static V each(V v, V, V) { return sigmoid(V(1.702f) * v) * v; }
};

template <class E, class Function>
void run_kernel(void* out, const void* in, size_t n, float bias, float alpha, float beta) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  constexpr bool always_adds = std::is_same_v<E, f32> && (Function::code == VELTActivationFunctionHardSwish ||
                                                          Function::code == VELTActivationFunctionGELUApproxTanh);
  const auto apply = [&](auto f) {
    if constexpr (activation_functions[Function::code].cheap) each_block<E>(to, n, f, run<E>{from});
    else if constexpr (std::is_base_of_v<light, Function>) each_many_blocks<E>(to, n, f, run<E>{from});
    else each_several_blocks<E>(to, n, f, run<E>{from});
  };
  // A bias of 0 is left out: it would turn -0 into +0.
  if (bias != 0 || always_adds)
    return apply([=]<class V>(V x) { return Function::each(x + V(bias), V(alpha), V(beta)); });
  if constexpr (!std::is_same_v<E, f32> && requires { Function::template each_raw<E>(words{}); })
    each_block<E>(to, n, [](words x) { return Function::template each_raw<E>(x); }, run<raw<E>>{from});
  else
    apply([=]<class V>(V x) { return Function::each(x, V(alpha), V(beta)); });
}

template <class E, class... Functions> constexpr activation_kernels table() {
  activation_kernels kernels{};
  ((kernels[Functions::code] = run_kernel<E, Functions>), ...);
  return kernels;
}
template <class E>
constexpr activation_kernels all =
    table<E, identity, relu, relu6, leaky_relu, absolute, linear, linear_with_bias, clamp, clamped_relu,
          thresholded_relu, hard_shrink, soft_shrink, sigmoid_hard, hard_swish, softsign, logistic, silu,
          hyperbolic_tangent, scaled_tanh, tanh_shrink, softplus, log_sigmoid, elu, celu, selu, error_function, gelu,
          gelu_approx_tanh, gelu_approx_sigmoid>();

// --- Parameters that are operands ---

struct prelu {
  static lanes each(lanes v, lanes alpha) { return leaky_relu::each(v, alpha, lanes(0.0f)); }
};
struct softplus_parametric {                     // one function for all forms, as it has many steps
  [[gnu::noinline]] static lanes each(lanes v, lanes alpha, lanes beta) { return softplus::each(v, alpha, beta); }
};
template <class E, class P> constexpr arithmetic_kernel prelu_kernel = forward<E, prelu, E, P>::kernel;
template <class E, class P>
constexpr arithmetic_kernel softplus_kernel = forward<E, softplus_parametric, E, P, P>::kernel;

}  // namespace

constinit const channelwise_kernels channelwise = {
    {{prelu_kernel<f32, f32>, prelu_kernel<f32, f16>, prelu_kernel<f32, b16>},
     {prelu_kernel<f16, f32>, prelu_kernel<f16, f16>, prelu_kernel<f16, b16>},
     {prelu_kernel<b16, f32>, prelu_kernel<b16, f16>, prelu_kernel<b16, b16>}},
    {{softplus_kernel<f32, f32>, softplus_kernel<f32, f16>, softplus_kernel<f32, b16>},
     {softplus_kernel<f16, f32>, softplus_kernel<f16, f16>, softplus_kernel<f16, b16>},
     {softplus_kernel<b16, f32>, softplus_kernel<b16, f16>, softplus_kernel<b16, b16>}}};

constinit const activation_kernels activations[activation_types] = {all<f32>, all<f16>, all<b16>};

}  // namespace velt::VELT_ISA
