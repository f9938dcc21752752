// Kernels of functions that have constants besides the input, such as epsilon or bounds.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"
#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// Returns x + epsilon, rounded to fp16 for fp16 elements. For bf16 elements, the sum isn't rounded. The functions below
// divide by the sum or take its logarithm. In runs, the inverse of a zero sum is +infinity, whatever its sign is, and
// the inverse of an infinite sum is 0.
template <class E> float add_epsilon(float x, float epsilon) {
  const float sum = x + epsilon;
  return std::is_same_v<E, f16> ? to_float(to_half(sum)) : sum;
}
template <class E, class V> V add_epsilon(V x, V epsilon) {
  const V sum = x + epsilon;
  if constexpr (std::is_same_v<E, f16>) return rounded<E>(sum);
  else return sum;
}

template <class E> struct inverse_with_eps_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticInverseWithEps;
  static float apply_single(float x, float epsilon) { return 1.0f / add_epsilon<E>(x, epsilon); }
  template <class V> static V apply(V x, V epsilon) { return V(1.0f) / (add_epsilon<E>(x, epsilon) + V(0.0f)); }
};
template <class E> struct rsqrt_with_eps_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticRsqrtWithEps;
  static float apply_single(float x, float epsilon) {
    const float root = std::sqrt(add_epsilon<E>(x, epsilon));
    return 1.0f / (std::is_same_v<E, f16> ? to_float(to_half(root)) : root);
  }
  template <class V> static V apply(V x, V epsilon) {
    return V(1.0f) / sqrt(add_epsilon<E>(x, epsilon) + V(0.0f));
  }
};
template <class E> struct log_with_eps_op {
  static constexpr uint32_t code = VELTArithmeticLogWithEps;
  static float apply_single(float x, float epsilon) { return std::log(add_epsilon<E>(x, epsilon)); }
  template <class V> static V apply(V x, V epsilon) { return log(add_epsilon<E>(x, epsilon)); }
};

// For a NaN element, clip and threshold return the bound. Bounds that are NaN are ignored. If an element equals the
// bound, clip returns the bound and threshold the element: they can differ as -0 and +0.
struct clip_op {
  static constexpr uint32_t code = VELTArithmeticClip;
  static lanes apply(lanes x, lanes lower, lanes upper) {
    const lanes at_least_lower = select(is_nan(lower), x, max(x, lower));
    return select(is_nan(upper), at_least_lower, min(at_least_lower, upper));
  }
  static int_lanes apply(int_lanes x, int_lanes lower, int_lanes upper) { return min(max(x, lower), upper); }
};
struct threshold_op {
  static constexpr uint32_t code = VELTArithmeticThreshold;
  static lanes apply(lanes x, lanes threshold) {
    return select((x >= threshold) | is_nan(threshold), x, threshold);
  }
  static int_lanes apply(int_lanes x, int_lanes threshold) { return max(x, threshold); }
};

template <class E> struct clamping_functions {
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      {clip_op::code, forward_kernel_with_constants<E, clip_op, E, E>::kernel},
      {threshold_op::code, forward_kernel_with_constants<E, threshold_op, E>::kernel}};
};
template <class E> struct functions {
  template <class Op>
  static constexpr function_entry<arithmetic_kernel> entry = {Op::code,
                                                              forward_kernel_with_constants<E, Op, E>::kernel};
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      entry<inverse_with_eps_op<E>>, entry<rsqrt_with_eps_op<E>>, entry<log_with_eps_op<E>>,
      clamping_functions<E>::entries[0], clamping_functions<E>::entries[1]};
};

}  // namespace

constinit const arithmetic_kernels constant_kernels = {functions<f32>::entries, functions<f16>::entries,
                                                       functions<b16>::entries, clamping_functions<i32>::entries};

}  // namespace velt::VELT_ISA
