// Activation functions of v, the sum of an element and the bias. The result for NaN is NaN, unless a comment states it.
#include "kernels/activation/channelwise.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// Returns log(1 + e^t), or t if the exponential overflows.
template <class V> V log_one_plus_exp(V t) {
  const V e = exp(t);
  return select(e == V(infinity), t, log_core(V(1.0f) + e));
}

// For all functions that are `is_elementwise`.
template <int code, class V> V apply_function(V v, V alpha, V beta) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return max(v, zero);                                              // NaN: 0
    case VELTActivationFunctionReLU6: return min(max(v, zero), V(6.0f));                               // NaN: 0
    case VELTActivationFunctionLeakyReLU: return select(has_sign(v), alpha * v, v);
    case VELTActivationFunctionAbs: return abs(v);
    case VELTActivationFunctionLinear: return alpha * v;
    case VELTActivationFunctionLinearWithBias: return alpha * v + beta;
    case VELTActivationFunctionClamp: {  // NaN: the bound; NaN bounds are ignored
      const V at_least_alpha = select(is_nan(alpha), v, max(v, alpha));
      return select(is_nan(beta), at_least_alpha, min(at_least_alpha, beta));
    }
    case VELTActivationFunctionClampedReLU: {  // NaN: beta
      const V t = select(v >= zero, v, alpha * v);
      return select(is_nan(t), beta, min(beta, t));   // min returns t if both are equal, which matters for -0 and +0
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

    // For a negative NaN, these three return their limit for -infinity.
    case VELTActivationFunctionELU: return select(has_sign(v), alpha * expm1(v), v);
    case VELTActivationFunctionCELU:
      // v / alpha is positive only if alpha is negative. expm1 supports arguments up to 65.
      return select(has_sign(v), alpha * expm1(min(V(65.0f), v / alpha)), v);
    case VELTActivationFunctionSELU: return V(1.05070102f) * select(has_sign(v), V(1.67326319f) * expm1(v), v);

    case VELTActivationFunctionErf: return erf(v);
    // Uses erfc(-v / sqrt 2) instead of 1 + erf(v / sqrt 2), which would cancel for negative v.
    case VELTActivationFunctionGELU: return erfc(v * V(-0.70710677f)) * (v * V(0.5f));
    case VELTActivationFunctionGELUApproxTanh: return (tanh((v * v * beta + one) * v * alpha) + one) * v * V(0.5f);
    case VELTActivationFunctionGELUApproxSigmoid: return sigmoid(V(1.702f) * v) * v;

    case VELTActivationFunctionIdentity: return v;
  }
  unhandled_activation_function();
  return v;
}

// Whether the function consists of a sigmoid or a tanh, and is so short that its loop can be unrolled twice as much.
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

template <class E, int code>
void apply_to_elements(void* out, const void* in, size_t n, float bias, float alpha, float beta) {
  auto* result = static_cast<typename E::type*>(out);
  const auto* elements = static_cast<const typename E::type*>(in);
  constexpr bool always_adds_bias = std::is_same_v<E, f32> && (code == VELTActivationFunctionHardSwish ||
                                                               code == VELTActivationFunctionGELUApproxTanh);
  constexpr bool is_cheap = activation_functions[code].cheap;
  const auto apply = [&](auto f) {
    if constexpr (is_cheap) transform_blocks<E>(result, n, f, contiguous<E>{elements});
    else if constexpr (can_unroll_twice(code))
      transform_twice_unrolled_blocks<E>(result, n, f, contiguous<E>{elements});
    else transform_unrolled_blocks<E>(result, n, f, contiguous<E>{elements});
  };
  // Adding a bias of 0 would turn -0 into +0, so the bias is left out. Adding -0 changes no number. Functions with many
  // steps do that, so that they are compiled only once, except those that return their argument: it may be a signalling
  // NaN, which an addition would change.
  if (bias == 0 && !always_adds_bias) {
    if constexpr (code == VELTActivationFunctionReLU && !std::is_same_v<E, f32>)
      // Compares the bits of 16-bit types: keeps positive numbers up to infinity, and sets all others to 0.
      return transform_blocks<E>(result, n, [zeros = words{_mm_setzero_si128()}](words x) {
        return and_not(x > E::broadcast_raw(infinity), x & (x > zeros));
      }, contiguous<raw<E>>{elements});
    else if constexpr (is_cheap || code == VELTActivationFunctionELU || code == VELTActivationFunctionCELU)
      return apply([=]<class V>(V x) { return apply_function<code>(x, V(alpha), V(beta)); });
    bias = -0.0f;
  }
  apply([=]<class V>(V x) { return apply_function<code>(x + V(bias), V(alpha), V(beta)); });
}

template <class E>
constexpr activation_kernels kernels_by_function =
    make_function_table<activation_kernel>([](auto code) -> activation_kernel {
      if constexpr (is_elementwise(code)) return apply_to_elements<E, code>;
      return nullptr;
    });

// --- Functions whose parameters are tensors ---

struct prelu {
  static lanes apply(lanes v, lanes alpha) { return apply_function<VELTActivationFunctionLeakyReLU>(v, alpha, alpha); }
};
struct softplus_parametric : many_steps {
  [[gnu::noinline]] static lanes apply(lanes v, lanes alpha, lanes beta) {
    return apply_function<VELTActivationFunctionSoftplus>(v, alpha, beta);
  }
};
template <class E, class P> constexpr arithmetic_kernel prelu_kernel = forward<E, prelu, E, P>::kernel;
template <class E, class P>
constexpr arithmetic_kernel softplus_kernel = forward<E, softplus_parametric, E, P, P>::kernel;

}  // namespace

constinit const channelwise_kernels channelwise_table = {
    {{prelu_kernel<f32, f32>, prelu_kernel<f32, f16>, prelu_kernel<f32, b16>},
     {prelu_kernel<f16, f32>, prelu_kernel<f16, f16>, prelu_kernel<f16, b16>},
     {prelu_kernel<b16, f32>, prelu_kernel<b16, f16>, prelu_kernel<b16, b16>}},
    {{softplus_kernel<f32, f32>, softplus_kernel<f32, f16>, softplus_kernel<f32, b16>},
     {softplus_kernel<f16, f32>, softplus_kernel<f16, f16>, softplus_kernel<f16, b16>},
     {softplus_kernel<b16, f32>, softplus_kernel<b16, f16>, softplus_kernel<b16, b16>}}};

constinit const activation_kernels activation_tables[activation_type_count] = {
    kernels_by_function<f32>, kernels_by_function<f16>, kernels_by_function<b16>};

}  // namespace velt::VELT_ISA
