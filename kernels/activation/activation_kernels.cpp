// Kernels of the activation functions. v is the sum of an element and the bias. If v is NaN, the result is NaN, unless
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
  const V e = exp(t);
  return select(e == V(infinity), t, log_core(V(1.0f) + e));
}

// Returns the activation of v. Supports all functions for which `is_elementwise` is true.
template <int code, class V> V apply_function(V v, V alpha, V beta) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return max(v, zero);                                  // 0 for NaN
    case VELTActivationFunctionReLU6: return min(max(v, zero), V(6.0f));                   // 0 for NaN
    case VELTActivationFunctionLeakyReLU: return select(has_sign_bit(v), alpha * v, v);
    case VELTActivationFunctionAbs: return abs(v);
    case VELTActivationFunctionLinear: return alpha * v;
    case VELTActivationFunctionLinearWithBias: return alpha * v + beta;
    case VELTActivationFunctionClamp: {  // the bound for NaN; ignores NaN bounds
      const V at_least_alpha = select(is_nan(alpha), v, max(v, alpha));
      return select(is_nan(beta), at_least_alpha, min(at_least_alpha, beta));
    }
    case VELTActivationFunctionClampedReLU: {  // beta for NaN
      const V t = select(v >= zero, v, alpha * v);
      return select(is_nan(t), beta, min(beta, t));   // `min` returns its second argument if both are equal, which
                                                      // matters for -0 and +0.
    }
    case VELTActivationFunctionThresholdedReLU: return select(v > alpha, v, beta);         // beta for NaN
    case VELTActivationFunctionHardShrink: return (abs(v) > abs(alpha)) & v;               // 0 for NaN
    case VELTActivationFunctionSoftShrink:                                                 // 0 for NaN
      return (abs(v) > abs(alpha)) & (v - (abs(alpha) | sign_bit(v)));
    case VELTActivationFunctionSigmoidHard: return min(max(alpha * v + beta, zero), one);  // 0 for NaN
    case VELTActivationFunctionHardSwish: return max(min(v + V(3.0f), V(6.0f)), zero) * V(0.16666667f) * v;
    case VELTActivationFunctionSoftsign: return v / (one + abs(v));

    case VELTActivationFunctionSigmoid: return sigmoid(v);                                 // 0 for NaN
    case VELTActivationFunctionSiLU: return v * sigmoid(v);
    case VELTActivationFunctionTanh: return tanh(v);                                       // 1 with the sign of the NaN
    case VELTActivationFunctionScaledTanh: return alpha * tanh(beta * v);
    case VELTActivationFunctionTanhShrink: return v - tanh(v);
    case VELTActivationFunctionSoftplus: return alpha * log_one_plus_exp(beta * v);        // 0 for NaN
    case VELTActivationFunctionLogSigmoid: return -log_one_plus_exp(-v);                   // -0 for NaN

    // For a NaN with its sign set, ELU, CELU and SELU return their limit for -infinity.
    case VELTActivationFunctionELU: return select(has_sign_bit(v), alpha * expm1(v), v);
    case VELTActivationFunctionCELU:
      // `expm1` supports arguments up to 65. Larger arguments only occur if alpha is negative.
      return select(has_sign_bit(v), alpha * expm1(min(V(65.0f), v / alpha)), v);
    case VELTActivationFunctionSELU: return V(1.05070102f) * select(has_sign_bit(v), V(1.67326319f) * expm1(v), v);

    case VELTActivationFunctionErf: return erf(v);
    // Computes 1 + erf(v / sqrt 2) as erfc(-v / sqrt 2), which avoids cancellation for negative v.
    case VELTActivationFunctionGELU: return erfc(v * V(-0.70710677f)) * (v * V(0.5f));
    case VELTActivationFunctionGELUApproxTanh: return (tanh((v * v * beta + one) * v * alpha) + one) * v * V(0.5f);
    case VELTActivationFunctionGELUApproxSigmoid: return sigmoid(V(1.702f) * v) * v;

    case VELTActivationFunctionIdentity: return v;
  }
  unhandled_activation_function();
  return v;
}

// Whether the loop can be unrolled twice as much as other loops: the function needs few registers, since it consists of
// little more than a sigmoid or a tanh.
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
  constexpr bool is_cheap = activation_functions[code].is_cheap;
  const auto apply = [&](auto f) {
    if constexpr (is_cheap) transform_blocks<E>(result, n, f, contiguous<E>{elements});
    else if constexpr (can_unroll_twice(code))
      transform_twice_unrolled_blocks<E>(result, n, f, contiguous<E>{elements});
    else transform_unrolled_blocks<E>(result, n, f, contiguous<E>{elements});
  };
  // With a bias of 0, x + 0 would turn -0 into +0. There are two ways to avoid this:
  // - Cheap functions, ELU and CELU are compiled a second time, without the addition. Some of them return their
  //   argument, and an addition would change a signalling NaN.
  // - Other functions add -0 instead, which changes no number, so they are compiled only once.
  if (bias == 0 && !always_adds_bias) {
    if constexpr (code == VELTActivationFunctionReLU && !std::is_same_v<E, f32>)
      // For 16-bit types, ReLU compares the bits as integers: it keeps positive values up to infinity, and returns 0
      // for all others.
      return transform_blocks<E>(result, n, [zeros = word_lanes{_mm_setzero_si128()}](word_lanes x) {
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
template <class E, class P> constexpr arithmetic_kernel prelu_kernel = forward_kernel<E, prelu, E, P>::kernel;
template <class E, class P>
constexpr arithmetic_kernel softplus_kernel = forward_kernel<E, softplus_parametric, E, P, P>::kernel;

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
