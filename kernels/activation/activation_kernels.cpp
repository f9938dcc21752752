// Activation functions of v, the element plus the bias. The comments name what NaN becomes where it is no NaN.
#include "kernels/activation/channelwise.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// log(1 + e^t), or t where the exponential overflows.
template <class V> V log_one_plus_exp(V t) {
  const V e = exp(t);
  return select(e == V(infinity), t, log_core(V(1.0f) + e));
}

// For every code that `is_elementwise`.
template <int code, class V> V function_of(V v, V alpha, V beta) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return max(v, zero);                                              // NaN: 0
    case VELTActivationFunctionReLU6: return min(max(v, zero), V(6.0f));                               // NaN: 0
    case VELTActivationFunctionLeakyReLU: return select(has_sign(v), alpha * v, v);
    case VELTActivationFunctionAbs: return abs(v);
    case VELTActivationFunctionLinear: return alpha * v;
    case VELTActivationFunctionLinearWithBias: return alpha * v + beta;
    case VELTActivationFunctionClamp: {  // NaN: the bound; a bound that is a NaN does not apply
      const V raised = select(is_nan(alpha), v, max(v, alpha));
      return select(is_nan(beta), raised, min(raised, beta));
    }
    case VELTActivationFunctionClampedReLU: {  // NaN: beta
      const V t = select(v >= zero, v, alpha * v);
      return select(is_nan(t), beta, min(beta, t));   // t where they are equal, which tells a -0 from +0
    }
    case VELTActivationFunctionThresholdedReLU: return select(v > alpha, v, beta);                     // NaN: beta
    case VELTActivationFunctionHardShrink: return (abs(v) > abs(alpha)) & v;                           // NaN: 0
    case VELTActivationFunctionSoftShrink:                                                             // NaN: 0
      return (abs(v) > abs(alpha)) & (v - (abs(alpha) | sign_of(v)));
    case VELTActivationFunctionSigmoidHard: return min(max(alpha * v + beta, zero), one);              // NaN: 0
    case VELTActivationFunctionHardSwish: return max(min(v + V(3.0f), V(6.0f)), zero) * V(0.16666667f) * v;
    case VELTActivationFunctionSoftsign: return v / (one + abs(v));

    case VELTActivationFunctionSigmoid: return sigmoid(v);                                             // NaN: 0
    case VELTActivationFunctionSiLU: return v * sigmoid(v);
    case VELTActivationFunctionTanh: return tanh(v);                                     // NaN: 1 with its sign
    case VELTActivationFunctionScaledTanh: return alpha * tanh(beta * v);
    case VELTActivationFunctionTanhShrink: return v - tanh(v);
    case VELTActivationFunctionSoftplus: return alpha * log_one_plus_exp(beta * v);                    // NaN: 0
    case VELTActivationFunctionLogSigmoid: return -log_one_plus_exp(-v);                               // NaN: -0

    // These three turn a negative NaN into the limit for -infinity.
    case VELTActivationFunctionELU: return select(has_sign(v), alpha * expm1(v), v);
    case VELTActivationFunctionCELU:
      // v / alpha is positive only where alpha is negative; expm1 is good for arguments up to 65.
      return select(has_sign(v), alpha * expm1(min(V(65.0f), v / alpha)), v);
    case VELTActivationFunctionSELU: return V(1.05070102f) * select(has_sign(v), V(1.67326319f) * expm1(v), v);

    case VELTActivationFunctionErf: return erf(v);
    // Through 1 - erf of -v / sqrt 2: for negative v, 1 + erf(v / sqrt 2) would lose what is left.
    case VELTActivationFunctionGELU: return erfc(v * V(-0.70710677f)) * (v * V(0.5f));
    case VELTActivationFunctionGELUApproxTanh: return (tanh((v * v * beta + one) * v * alpha) + one) * v * V(0.5f);
    case VELTActivationFunctionGELUApproxSigmoid: return sigmoid(V(1.702f) * v) * v;

    case VELTActivationFunctionIdentity: return v;
  }
  miss_activation_function();
  return v;
}

// Made of a sigmoid or a tanh: short enough for many lanes side by side.
constexpr bool is_light(int code) {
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

template <class E, int code>
void run_kernel(void* out, const void* in, size_t n, float bias, float alpha, float beta) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  constexpr bool always_adds = std::is_same_v<E, f32> && (code == VELTActivationFunctionHardSwish ||
                                                          code == VELTActivationFunctionGELUApproxTanh);
  constexpr bool is_cheap = activation_functions[code].cheap;
  const auto apply = [&](auto f) {
    if constexpr (is_cheap) transform_blocks<E>(to, n, f, contiguous<E>{from});
    else if constexpr (is_light(code)) transform_twice_unrolled_blocks<E>(to, n, f, contiguous<E>{from});
    else transform_unrolled_blocks<E>(to, n, f, contiguous<E>{from});
  };
  // A bias of 0 would turn -0 into +0, and is left out. One of -0 leaves each bit of a number alone: functions of many
  // steps take that, and are compiled once, unless they pass on what they get, which may be a signalling NaN.
  if (bias == 0 && !always_adds) {
    if constexpr (code == VELTActivationFunctionReLU && !std::is_same_v<E, f32>)
      // On the bits of 16-bit types: positive numbers up to infinity stay.
      return transform_blocks<E>(to, n, [none = words{_mm_setzero_si128()}](words x) {
        return and_not(x > E::pattern(infinity), x & (x > none));
      }, contiguous<raw<E>>{from});
    else if constexpr (is_cheap || code == VELTActivationFunctionELU || code == VELTActivationFunctionCELU)
      return apply([=]<class V>(V x) { return function_of<code>(x, V(alpha), V(beta)); });
    bias = -0.0f;
  }
  apply([=]<class V>(V x) { return function_of<code>(x + V(bias), V(alpha), V(beta)); });
}

template <class E> constexpr activation_kernels all = by_code<activation_kernel>([](auto code) -> activation_kernel {
  if constexpr (is_elementwise(code)) return run_kernel<E, code>;
  return nullptr;
});

// --- Parameters that are operands ---

struct prelu {
  static lanes each(lanes v, lanes alpha) { return function_of<VELTActivationFunctionLeakyReLU>(v, alpha, alpha); }
};
struct softplus_parametric : lengthy {
  [[gnu::noinline]] static lanes each(lanes v, lanes alpha, lanes beta) {
    return function_of<VELTActivationFunctionSoftplus>(v, alpha, beta);
  }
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
