// Functions of two inputs. Everything is computed in fp32 on exactly widened elements and rounded once.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct add_op {
  static constexpr uint32_t code = VELTArithmeticAdd;
  static lanes each(lanes a, lanes b) { return a + b; }
};
struct sub_op {
  static constexpr uint32_t code = VELTArithmeticSub;
  static lanes each(lanes a, lanes b) { return a - b; }
};
struct mul_op {
  static constexpr uint32_t code = VELTArithmeticMul;
  static lanes each(lanes a, lanes b) { return a * b; }
};
struct div_op {
  static constexpr uint32_t code = VELTArithmeticDiv;
  static lanes each(lanes a, lanes b) { return a / b; }
};
struct mul_no_nan_op {
  static constexpr uint32_t code = VELTArithmeticMulNoNaN;
  static lanes each(lanes a, lanes b) { return and_not(b == lanes(0.0f), a * b); }
};
struct div_no_nan_op {
  static constexpr uint32_t code = VELTArithmeticDivNoNaN;
  static lanes each(lanes a, lanes b) { return and_not(b == lanes(0.0f), a / b); }
};

// In runs a NaN on either side, and a tie, give b; single elements prefer a number, and a in a tie.
template <class E> struct min_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticMin;
  static float one(float a, float b) { return a != a || b < a ? b : a; }
  static auto each(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return min(a, b);
    else return select(E::mask(E::widen(a) < E::widen(b)), a, b);
  }
};
template <class E> struct max_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticMax;
  static float one(float a, float b) { return a != a || b > a ? b : a; }
  static auto each(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return max(a, b);
    else return select(E::mask(E::widen(a) > E::widen(b)), a, b);
  }
};

// The quotient can round up onto an integer that it does not reach. The remainder then has the wrong sign, and
// the quotient goes one step back. A zero divisor makes the remainder a NaN, which changes nothing.
inline lanes is_below_zero(lanes remainder, lanes sign_of) {
  return (remainder ^ (sign_of & lanes(-0.0f))) < lanes(0.0f);
}
inline lanes truncated_quotient(lanes a, lanes b) {
  const lanes q = truncate(a / b);
  const lanes step = (q & lanes(-0.0f)) | lanes(1.0f);
  return q - (is_below_zero(a - b * q, a) & step);
}
struct floor_div_op {
  static constexpr uint32_t code = VELTArithmeticFloorDiv;
  static lanes each(lanes a, lanes b) {
    const lanes q = floor(a / b);
    return q - (is_below_zero(a - b * q, b) & lanes(1.0f));
  }
};
struct trunc_div_op {
  static constexpr uint32_t code = VELTArithmeticTruncDiv;
  static lanes each(lanes a, lanes b) { return truncated_quotient(a, b); }
};
struct trunc_remainder_op {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  static lanes each(lanes a, lanes b) { return a - b * truncated_quotient(a, b); }
};

template <class E> struct pow_op {
  static constexpr uint32_t code = VELTArithmeticPow;
  using polynomials = std::conditional_t<std::is_same_v<E, f32>, fp32_power, sixteen_bit_power>;
  static float one(float a, float b) { return std::pow(a, b); }
  static lanes each(lanes a, lanes b) { return pow<polynomials>(a, b); }
};

template <class E>
using functions = binary_rows<E, add_op, sub_op, mul_op, div_op, mul_no_nan_op, div_no_nan_op, min_op<E>, max_op<E>,
                              floor_div_op, trunc_div_op, trunc_remainder_op, pow_op<E>>;

}  // namespace

constinit const arithmetic_kernels binary_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows};

}  // namespace velt::VELT_ISA
