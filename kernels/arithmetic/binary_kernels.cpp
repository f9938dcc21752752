// Functions of two inputs. Everything is computed in fp32 on exactly widened elements and rounded once.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct add_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticAdd;
  template <class V> static V each(V a, V b) { return a + b; }
};
struct sub_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticSub;
  template <class V> static V each(V a, V b) { return a - b; }
};
struct mul_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticMul;
  template <class V> static V each(V a, V b) { return a * b; }
};
struct div_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticDiv;
  template <class V> static V each(V a, V b) { return a / b; }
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
// Which one that is can't be foretold. Asked in two steps, compilers choose it without a branch, and many at once.
template <class E> struct min_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticMin;
  static float one(float a, float b) {
    const float least = b < a ? b : a;
    return a != a ? b : least;
  }
  static auto each(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return min(a, b);
    else return select(E::mask(E::widen(a) < E::widen(b)), a, b);
  }
};
template <class E> struct max_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticMax;
  static float one(float a, float b) {
    const float most = b > a ? b : a;
    return a != a ? b : most;
  }
  static auto each(typename E::raw a, typename E::raw b) {
    if constexpr (std::is_same_v<E, f32>) return max(a, b);
    else return select(E::mask(E::widen(a) > E::widen(b)), a, b);
  }
};

// The quotient can round up onto an integer that it does not reach. The remainder then has the wrong sign, and
// the quotient goes one step back. A zero divisor makes the remainder a NaN, which changes nothing.
template <class V> V is_below_zero(V remainder, V sign_of) {
  return (remainder ^ (sign_of & V(-0.0f))) < V(0.0f);
}
template <class V> V truncated_quotient(V a, V b) {
  const V q = truncate(a / b);
  const V step = (q & V(-0.0f)) | V(1.0f);
  return q - (is_below_zero(a - b * q, a) & step);
}
struct floor_div_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticFloorDiv;
  template <class V> static V each(V a, V b) {
    const V q = floor(a / b);
    return q - (is_below_zero(a - b * q, b) & V(1.0f));
  }
};
struct trunc_div_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticTruncDiv;
  template <class V> static V each(V a, V b) { return truncated_quotient(a, b); }
};
template <class E> struct trunc_remainder_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  template <class V> static V each(V a, V b) { return a - b * truncated_quotient(a, b); }
};
template <> struct trunc_remainder_op<f32> {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  // The zeros that fill up a short run are not far from each other.
  static lanes each(lanes a, lanes b) {
    const lanes far = abs(a) > abs(b) * lanes(0x1p14f), near = trunc_remainder_op<f16>::each(a, b);
    return mask_bits(far) == 0 ? near : select(far, far_remainder(a, b), near);
  }

 private:
  // Beside a large quotient, rounding its product may leave anything up to the divisor. In double precision, products
  // of 28 bits of it are exact: more of them come in turn, the highest first. Quotients have up to 277 bits.
  static lanes far_remainder(lanes a, lanes b) {
    const double_lanes sign(-0.0), divisor = and_not(sign, to_double(b));
    double_lanes x = to_double(a);
    for (double scale = mask_bits(abs(a) > abs(b) * lanes(0x1p28f)) == 0 ? 1 : 0x1p252; scale >= 1; scale *= 0x1p-28) {
      const double_lanes size = and_not(sign, x), step = divisor * double_lanes(scale);
      const double_lanes whole = floor(size / step) * step, reached = whole - and_not(size >= whole, step);
      x = x - (reached | (sign & x));
    }
    return to_lanes(x);
  }
};

template <class E> struct pow_op {
  static constexpr uint32_t code = VELTArithmeticPow;
  using polynomials = std::conditional_t<std::is_same_v<E, f32>, fp32_power, sixteen_bit_power>;
  static float one(float a, float b) { return std::pow(a, b); }
  static lanes each(lanes a, lanes b) {
    if (mask_bits(b == lanes(3.0f)) == 0xff) {
      // Cubes, which many models need, are formed directly, unless `pow` might round to another neighbour.
      constexpr double doubt = std::is_same_v<E, f32> ? 1.5e-10 : 4e-7;
      const double_lanes x = to_double(a), cube = x * x * x;
      const lanes least = to_lanes(cube * double_lanes(1 - doubt)), most = to_lanes(cube * double_lanes(1 + doubt));
      if (mask_bits(E::round(least) != E::round(most)) == 0) return least;
    }
    return pow<polynomials>(a, b);
  }
};

template <class E>
using functions = binary_rows<E, add_op, sub_op, mul_op, div_op, mul_no_nan_op, div_no_nan_op, min_op<E>, max_op<E>,
                              floor_div_op, trunc_div_op, trunc_remainder_op<E>, pow_op<E>>;

// Integers wrap around. Quotients are formed in double precision, which is exact for every pair and cannot trap:
// x / 0 gives the largest integer of x's sign (0 counts as negative), and -2^31 / -1 is -2^31 again.
struct add_int_op {
  static constexpr uint32_t code = VELTArithmeticAdd;
  static int_lanes each(int_lanes x, int_lanes y) { return x + y; }
};
struct sub_int_op {
  static constexpr uint32_t code = VELTArithmeticSub;
  static int_lanes each(int_lanes x, int_lanes y) { return x - y; }
};
template <uint32_t function> struct mul_int_op {
  static constexpr uint32_t code = function;
  static int_lanes each(int_lanes x, int_lanes y) { return x * y; }
};
template <uint32_t function> struct div_int_op {
  static constexpr uint32_t code = function;
  static int_lanes each(int_lanes x, int_lanes y) {
    double_lanes q = to_double(x) / to_double(y);
    if constexpr (code == VELTArithmeticFloorDiv) q = floor(q);
    return truncate_to_int(q) ^ ((y == int_lanes(0)) & (x > int_lanes(0)));
  }
};
struct remainder_int_op {
  static constexpr uint32_t code = VELTArithmeticTruncRemainder;
  static int_lanes each(int_lanes x, int_lanes y) {
    const int_lanes r = x - truncate_to_int(to_double(x) / to_double(y)) * y;
    return select(y == int_lanes(0), int_lanes(std::numeric_limits<int32_t>::min()), r);
  }
};
struct min_int_op {
  static constexpr uint32_t code = VELTArithmeticMin;
  static int_lanes each(int_lanes x, int_lanes y) { return min(x, y); }
};
struct max_int_op {
  static constexpr uint32_t code = VELTArithmeticMax;
  static int_lanes each(int_lanes x, int_lanes y) { return max(x, y); }
};
struct pow_int_op {
  static constexpr uint32_t code = VELTArithmeticPow;
  static int_lanes each(int_lanes x, int_lanes y) {
    const int_lanes zero(0), one(1), negative = shift_right(y, 31);
    int_lanes r = one;
    for (int_lanes rest = (y ^ negative) - negative; mask_bits(from_bits(rest == zero)) != 0xff;
         rest = shift_right_logical(rest, 1), x = x * x)
      r = select((rest & one) == one, r * x, r);
    // Only 1, 0 and -1 have integer inverses.
    return and_not(negative & ((r > one) | (r < int_lanes(-1))), r);
  }
};
using int_functions =
    binary_rows<i32, add_int_op, sub_int_op, mul_int_op<VELTArithmeticMul>, mul_int_op<VELTArithmeticMulNoNaN>,
                div_int_op<VELTArithmeticDiv>, div_int_op<VELTArithmeticDivNoNaN>, div_int_op<VELTArithmeticFloorDiv>,
                remainder_int_op, min_int_op, max_int_op, pow_int_op>;

}  // namespace

constinit const arithmetic_kernels binary_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows,
                                                     int_functions::rows};

constinit const arithmetic_kernel mixed_add_kernels[8] = {
    forward<f32, add_op, f32, f32>::kernel, forward<f16, add_op, f32, f32>::kernel,
    forward<f32, add_op, f16, f32>::kernel, forward<f16, add_op, f16, f32>::kernel,
    forward<f32, add_op, f32, f16>::kernel, forward<f16, add_op, f32, f16>::kernel,
    forward<f32, add_op, f16, f16>::kernel, forward<f16, add_op, f16, f16>::kernel};

}  // namespace velt::VELT_ISA
