// Kernels of functions with two inputs. Functions of floating-point elements are computed in fp32, and rounded once.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

constexpr int all_lanes_mask = 0xff;             // `mask_bits` of a mask in which all eight lanes are set

struct add_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTArithmeticAdd;
  template <class V> static V apply(V a, V b) { return a + b; }
};
struct sub_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTArithmeticSub;
  template <class V> static V apply(V a, V b) { return a - b; }
};
struct mul_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTArithmeticMul;
  template <class V> static V apply(V a, V b) { return a * b; }
};
struct div_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTArithmeticDiv;
  template <class V> static V apply(V a, V b) { return a / b; }
};
struct mul_no_nan_op {
  static constexpr uint32_t code = VELTArithmeticMulNoNaN;
  static lanes apply(lanes a, lanes b) { return and_not(b == lanes(0.0f), a * b); }
};
struct div_no_nan_op {
  static constexpr uint32_t code = VELTArithmeticDivNoNaN;
  static lanes apply(lanes a, lanes b) { return and_not(b == lanes(0.0f), a / b); }
};

// Returns the smaller one of two inputs a and b. If an input is NaN or both are equal, the result differs between
// single elements and runs (several adjacent elements that are computed at once):
// - In a run, the result is b if one input is NaN or both are equal.
// - For a single element, the result is the other input if one is NaN, and a if both are equal.
//
// `apply_single` has two separate conditions, which compilers implement without branches and can vectorize. Branches
// would often be mispredicted.
template <class E> struct min_op : raw_bits, run_loop {
  static constexpr uint32_t code = VELTArithmeticMin;
  static float apply_single(float a, float b) {
    const float minimum = b < a ? b : a;
    return a != a ? b : minimum;
  }
  static auto apply(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return min(a, b);
    else return select(E::to_raw_mask(E::to_fp32(a) < E::to_fp32(b)), a, b);
  }
};
template <class E> struct max_op : raw_bits, run_loop {
  static constexpr uint32_t code = VELTArithmeticMax;
  static float apply_single(float a, float b) {
    const float maximum = b > a ? b : a;
    return a != a ? b : maximum;
  }
  static auto apply(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return max(a, b);
    else return select(E::to_raw_mask(E::to_fp32(a) > E::to_fp32(b)), a, b);
  }
};

// Whether the remainder of a division has a sign other than `operand`. This happens if a quotient slightly below an
// integer was rounded up to this integer; callers then correct the quotient by one. If the divisor is 0, the remainder
// is NaN, and the result is false.
template <class V> V differs_in_sign(V remainder, V operand) { return (remainder ^ (operand & V(-0.0f))) < V(0.0f); }
template <class V> V truncated_quotient(V a, V b) {
  const V quotient = truncate(a / b);
  const V signed_one = (quotient & V(-0.0f)) | V(1.0f);
  return quotient - (differs_in_sign(a - b * quotient, a) & signed_one);
}
struct floor_div_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticFloorDiv;
  template <class V> static V apply(V a, V b) {
    const V quotient = floor(a / b);
    return quotient - (differs_in_sign(a - b * quotient, b) & V(1.0f));
  }
};
struct trunc_div_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticTruncDiv;
  template <class V> static V apply(V a, V b) { return truncated_quotient(a, b); }
};
template <class E> struct trunc_remainder_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  template <class V> static V apply(V a, V b) { return a - b * truncated_quotient(a, b); }
};
template <> struct trunc_remainder_op<f32> {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  static lanes apply(lanes a, lanes b) {
    // The last vector of a run is padded with zeros, which don't have a large quotient.
    constexpr float max_fp32_quotient = 0x1p14f;
    const lanes is_large_quotient = abs(a) > abs(b) * lanes(max_fp32_quotient);
    const lanes fp32_remainder = trunc_remainder_op<f16>::apply(a, b);
    if (mask_bits(is_large_quotient) == 0) return fp32_remainder;
    return select(is_large_quotient, remainder_of_large_quotient(a, b), fp32_remainder);
  }

 private:
  // Returns the remainder of a / b for quotients of up to 277 bits. In fp32, the product of quotient and divisor would
  // have a rounding error larger than the divisor. Instead, 28 bits of the quotient at a time are multiplied by the
  // divisor, which is exact in double precision, and the product is subtracted. The highest bits come first.
  static lanes remainder_of_large_quotient(lanes a, lanes b) {
    constexpr double one_step_scale = 1, ten_steps_scale = 0x1p252, next_scale_factor = 0x1p-28;
    const bool needs_one_step = mask_bits(abs(a) > abs(b) * lanes(0x1p28f)) == 0;
    const double_lanes sign_mask(-0.0);
    const double_lanes divisor = and_not(sign_mask, to_double(b));
    double_lanes remainder = to_double(a);
    double quotient_scale = needs_one_step ? one_step_scale : ten_steps_scale;
    for (; quotient_scale >= 1; quotient_scale *= next_scale_factor) {
      const double_lanes magnitude = and_not(sign_mask, remainder);
      const double_lanes scaled_divisor = divisor * double_lanes(quotient_scale);
      const double_lanes multiple = floor(magnitude / scaled_divisor) * scaled_divisor;
      // If the quotient was rounded up, the multiple is one divisor too large.
      const double_lanes subtrahend = multiple - and_not(magnitude >= multiple, scaled_divisor);
      const double_lanes sign = sign_mask & remainder;
      remainder = remainder - (subtrahend | sign);
    }
    return to_lanes(remainder);
  }
};

template <class E> struct pow_op : narrow_tail {
  static constexpr uint32_t code = VELTArithmeticPow;
  using polynomials = std::conditional_t<std::is_same_v<E, f32>, fp32_pow_polynomials, sixteen_bit_pow_polynomials>;
  static float apply_single(float a, float b) { return std::pow(a, b); }
  template <class V> static V apply(V a, V b) {
    if (is_set_in_all_lanes(b == V(3.0f))) return cube(a);
    return pow<polynomials>(a, b);
  }

 private:
  // Returns a^3, which models often compute. It is faster to multiply, but the result must be the one of `pow`.
  // `max_error` is an upper bound for the relative difference of the two: the product is only used if all values within
  // this bound round to the same result.
  static lanes cube(lanes a) {
    constexpr double max_error = std::is_same_v<E, f32> ? 1.5e-10 : 4e-7;
    const double_lanes x = to_double(a);
    const double_lanes product = x * x * x;
    const lanes lower = to_lanes(product * double_lanes(1 - max_error));
    const lanes upper = to_lanes(product * double_lanes(1 + max_error));
    const bool have_same_result = mask_bits(E::round(lower) != E::round(upper)) == 0;
    if (!have_same_result) [[unlikely]] return cube_with_pow(a);
    return lower;
  }
  template <class V> static twice<V> cube(twice<V> a) { return {cube(a.lower()), cube(a.upper())}; }
  [[gnu::noinline]] static lanes cube_with_pow(lanes a) { return pow<polynomials>(a, lanes(3.0f)); }
};

template <class E>
using functions = binary_table<E, add_op, sub_op, mul_op, div_op, mul_no_nan_op, div_no_nan_op, min_op<E>, max_op<E>,
                               floor_div_op, trunc_div_op, trunc_remainder_op<E>, pow_op<E>>;

// Functions of int32 elements. Sums and products wrap. Quotients are computed in double precision, which is exact for
// all operands and never traps. x / 0 is the maximum if x is positive, and otherwise the minimum. -2^31 / -1 is -2^31.
struct add_int_op : run_loop {
  static constexpr uint32_t code = VELTArithmeticAdd;
  static int_lanes apply(int_lanes x, int_lanes y) { return x + y; }
};
struct sub_int_op : run_loop {
  static constexpr uint32_t code = VELTArithmeticSub;
  static int_lanes apply(int_lanes x, int_lanes y) { return x - y; }
};
template <uint32_t function> struct mul_int_op : run_loop {
  static constexpr uint32_t code = function;
  static int_lanes apply(int_lanes x, int_lanes y) { return x * y; }
};
template <uint32_t function> struct div_int_op {
  static constexpr uint32_t code = function;
  static int_lanes apply(int_lanes x, int_lanes y) {
    double_lanes quotient = to_double(x) / to_double(y);
    if constexpr (code == VELTArithmeticFloorDiv) quotient = floor(quotient);
    return truncate_to_int(quotient) ^ ((y == int_lanes(0)) & (x > int_lanes(0)));
  }
};
struct remainder_int_op {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  static int_lanes apply(int_lanes x, int_lanes y) {
    const int_lanes result = x - truncate_to_int(to_double(x) / to_double(y)) * y;
    return select(y == int_lanes(0), int_lanes(std::numeric_limits<int32_t>::min()), result);
  }
};
struct min_int_op : run_loop {
  static constexpr uint32_t code = VELTArithmeticMin;
  static int_lanes apply(int_lanes x, int_lanes y) { return min(x, y); }
};
struct max_int_op : run_loop {
  static constexpr uint32_t code = VELTArithmeticMax;
  static int_lanes apply(int_lanes x, int_lanes y) { return max(x, y); }
};
struct pow_int_op {
  static constexpr uint32_t code = VELTArithmeticPow;
  // Returns x^y for eight integers. Uses the binary digits of the exponent: each iteration multiplies the result by x
  // if the lowest digit is 1, squares x, and goes on to the next digit. Products wrap.
  static int_lanes apply(int_lanes x, int_lanes y) {
    const int_lanes zero(0), one(1);
    const int_lanes is_negative = shift_right(y, 31);
    int_lanes exponent = (y ^ is_negative) - is_negative;        // |y|
    int_lanes power = one;
    while (mask_bits(from_bits(exponent == zero)) != all_lanes_mask) {
      power = select((exponent & one) == one, power * x, power);
      exponent = shift_right_logical(exponent, 1);
      x = x * x;
    }
    // `power` is x^|y|. If y is negative, the function returns 0, unless `power` is 1 or -1.
    const int_lanes has_large_magnitude = (power > one) | (power < int_lanes(-1));
    return and_not(is_negative & has_large_magnitude, power);
  }
};
using int_functions =
    binary_table<i32, add_int_op, sub_int_op, mul_int_op<VELTArithmeticMul>, mul_int_op<VELTArithmeticMulNoNaN>,
                 div_int_op<VELTArithmeticDiv>, div_int_op<VELTArithmeticDivNoNaN>, div_int_op<VELTArithmeticFloorDiv>,
                 remainder_int_op, min_int_op, max_int_op, pow_int_op>;

}  // namespace

constinit const arithmetic_kernels binary_kernels = {functions<f32>::entries, functions<f16>::entries,
                                                     functions<b16>::entries, int_functions::entries};

constinit const arithmetic_kernel mixed_add_kernels[8] = {
    forward_kernel<f32, add_op, f32, f32>::kernel, forward_kernel<f16, add_op, f32, f32>::kernel,
    forward_kernel<f32, add_op, f16, f32>::kernel, forward_kernel<f16, add_op, f16, f32>::kernel,
    forward_kernel<f32, add_op, f32, f16>::kernel, forward_kernel<f16, add_op, f32, f16>::kernel,
    forward_kernel<f32, add_op, f16, f16>::kernel, forward_kernel<f16, add_op, f16, f16>::kernel};

}  // namespace velt::VELT_ISA
