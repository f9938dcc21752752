// Functions of one run and constants.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"
#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// Three functions of x + epsilon. For fp16 that sum is a half, for bf16 it stays in fp32. In runs a sum of either
// zero has the inverse +infinity, and an infinite one 0.
template <class E> float sum_of(float x, float epsilon) {
  const float sum = x + epsilon;
  return std::is_same_v<E, f16> ? to_float(to_half(sum)) : sum;
}
template <class E, class V> V sum_of(V x, V epsilon) {
  const V sum = x + epsilon;
  if constexpr (std::is_same_v<E, f16>) return rounded<E>(sum);
  else return sum;
}

template <class E> struct inverse_with_eps_op {
  static constexpr uint32_t code = VELTArithmeticInverseWithEps;
  static float one(float x, float epsilon) { return 1.0f / sum_of<E>(x, epsilon); }
  static lanes each(lanes x, lanes epsilon) { return lanes(1.0f) / (sum_of<E>(x, epsilon) + lanes(0.0f)); }
};
template <class E> struct rsqrt_with_eps_op {
  static constexpr uint32_t code = VELTArithmeticRsqrtWithEps;
  static float one(float x, float epsilon) {
    const float root = std::sqrt(sum_of<E>(x, epsilon));
    return 1.0f / (std::is_same_v<E, f16> ? to_float(to_half(root)) : root);
  }
  static lanes each(lanes x, lanes epsilon) { return lanes(1.0f) / sqrt(sum_of<E>(x, epsilon) + lanes(0.0f)); }
};
template <class E> struct log_with_eps_op {
  static constexpr uint32_t code = VELTArithmeticLogWithEps;
  static float one(float x, float epsilon) { return std::log(sum_of<E>(x, epsilon)); }
  template <class V> static V each(V x, V epsilon) { return log(sum_of<E>(x, epsilon)); }
};

// A NaN becomes the bound, a bound that is a NaN does not apply. At equality clip gives the bound and threshold
// the element, which tells zeros apart.
struct clip_op {
  static constexpr uint32_t code = VELTArithmeticClip;
  static lanes each(lanes x, lanes lower, lanes upper) {
    const lanes raised = select(is_nan(lower), x, max(x, lower));
    return select(is_nan(upper), raised, min(raised, upper));
  }
  static int_lanes each(int_lanes x, int_lanes lower, int_lanes upper) { return min(max(x, lower), upper); }
};
struct threshold_op {
  static constexpr uint32_t code = VELTArithmeticThreshold;
  static lanes each(lanes x, lanes threshold) {
    return select((x >= threshold) | is_nan(threshold), x, threshold);
  }
  static int_lanes each(int_lanes x, int_lanes threshold) { return max(x, threshold); }
};

template <class E> struct bounds {
  static constexpr function_row<arithmetic_kernel> rows[] = {
      {clip_op::code, forward_with_constants<E, clip_op, E, E>::kernel},
      {threshold_op::code, forward_with_constants<E, threshold_op, E>::kernel}};
};
template <class E> struct functions {
  template <class Op>
  static constexpr function_row<arithmetic_kernel> row = {Op::code, forward_with_constants<E, Op, E>::kernel};
  static constexpr function_row<arithmetic_kernel> rows[] = {row<inverse_with_eps_op<E>>, row<rsqrt_with_eps_op<E>>,
                                                           row<log_with_eps_op<E>>, bounds<E>::rows[0],
                                                           bounds<E>::rows[1]};
};

}  // namespace

constinit const arithmetic_kernels constant_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows,
                                                       bounds<i32>::rows};

}  // namespace velt::VELT_ISA
