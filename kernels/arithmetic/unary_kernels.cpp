// Kernels of functions with one input.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct sqrt_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticSqrt;
  template <class V> static V apply(V x) { return sqrt(x); }
};

// Computes 1 / sqrt(x). If several adjacent elements (a run) are computed at once, the result for -0 and +infinity is
// NaN. For a single fp16 element, the square root is rounded before the division.
template <class E> struct rsqrt_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticRsqrt;
  static float apply_single(float x) {
    const float root = std::sqrt(x);
    if constexpr (std::is_same_v<E, f16>) return 1.0f / to_float(to_half(root));
    else return 1.0f / root;
  }
  template <class V> static V apply(V x) { return inverse_sqrt(x); }
};

struct ceil_op {
  static constexpr uint32_t code = VELTArithmeticCeil;
  static lanes apply(lanes x) { return ceil(x); }
};
struct floor_op {
  static constexpr uint32_t code = VELTArithmeticFloor;
  static lanes apply(lanes x) { return floor(x); }
};
struct round_op {
  static constexpr uint32_t code = VELTArithmeticRound;
  static lanes apply(lanes x) { return round_to_nearest(x); }
};

template <class E> struct abs_op : raw_bits {
  static constexpr uint32_t code = VELTArithmeticAbs;
  static float apply_single(float x) { return std::fabs(x); }
  static auto apply(typename E::raw x) { return and_not(E::broadcast_raw(-0.0f), x); }
};

template <class E> struct negate_op : raw_bits {
  static constexpr uint32_t code = VELTArithmeticNegate;
  // Negating a single fp16 element makes a signalling NaN quiet. Runs of up to three elements must do the same, so they
  // are computed element by element.
  static constexpr size_t min_run_length = std::is_same_v<E, f16> ? 4 : 2;
  static float apply_single(float x) { return -x; }
  static auto apply(typename E::raw x) { return x ^ E::broadcast_raw(-0.0f); }
};

// Returns 1 with the sign of x, also if x is NaN. If x is 0, the result is x for a single element, and +0 if several
// adjacent elements (a run) are computed at once.
template <class E> struct sign_op : raw_bits {
  static constexpr uint32_t code = VELTArithmeticSign;
  static float apply_single(float x) { return x == 0 ? x : std::copysign(1.0f, x); }
  static auto apply(typename E::raw x) {
    const auto sign = (x & E::broadcast_raw(-0.0f)) | E::broadcast_raw(1.0f);
    return and_not(E::to_raw_mask(E::to_fp32(x) == lanes(0.0f)), sign);
  }
};

// Computes 1 / x. If several adjacent elements (a run) are computed at once, the result for +0 and -0 is +infinity, and
// the result for infinities is NaN.
struct recip_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticRecip;
  static float apply_single(float x) { return 1.0f / x; }
  template <class V> static V apply(V x) {
    const V inverse = V(1.0f) / (x + V(0.0f));
    return inverse | ((inverse == V(0.0f)) & V(quiet_nan));
  }
};
struct square_op {
  static constexpr uint32_t code = VELTArithmeticSquare;
  static lanes apply(lanes x) { return x * x; }
};

// Computes single elements with the standard library, and several adjacent elements (a run) with a vector function.
template <uint32_t function, auto scalar_function, auto vector_function, size_t min_length = 2> struct math_op {
  static constexpr uint32_t code = function;
  static constexpr size_t min_run_length = min_length;
  static float apply_single(float x) { return scalar_function(x); }
  template <class V> static V apply(V x) requires std::is_invocable_v<decltype(vector_function), V> {
    return vector_function(x);
  }
};
template <auto... arguments> struct trig_op : narrow_tail, math_op<arguments...> {};
using sin_op = trig_op<VELTArithmeticSin, [](float x) { return std::sin(x); }, [](auto x) { return sin(x); }>;
using cos_op = trig_op<VELTArithmeticCos, [](float x) { return std::cos(x); }, [](auto x) { return cos(x); }>;
using tan_op = trig_op<VELTArithmeticTan, [](float x) { return std::tan(x); }, [](auto x) { return tan(x); }>;
using asin_op = trig_op<VELTArithmeticAsin, [](float x) { return std::asin(x); }, [](auto x) { return asin(x); }>;
using acos_op = trig_op<VELTArithmeticAcos, [](float x) { return std::acos(x); }, [](auto x) { return acos(x); }>;
using atan_op = trig_op<VELTArithmeticAtan, [](float x) { return std::atan(x); }, [](auto x) { return atan(x); }>;
using sinh_op = math_op<VELTArithmeticSinh, [](float x) { return std::sinh(x); }, [](auto x) { return sinh(x); }>;
using cosh_op = math_op<VELTArithmeticCosh, [](float x) { return std::cosh(x); }, [](auto x) { return cosh(x); }>;
using asinh_op = math_op<VELTArithmeticAsinh, [](float x) { return std::asinh(x); }, [](auto x) { return asinh(x); }>;
using acosh_op = math_op<VELTArithmeticAcosh, [](float x) { return std::acosh(x); }, [](auto x) { return acosh(x); }>;
using atanh_op = math_op<VELTArithmeticAtanh, [](float x) { return std::atanh(x); }, [](auto x) { return atanh(x); }>;
using exp_op = math_op<VELTArithmeticExp, [](float x) { return std::exp(x); }, [](auto x) { return exp_floor(x); }>;
using exp2_op = math_op<VELTArithmeticExp2, [](float x) { return std::exp2(x); }, [](auto x) { return exp2(x); }>;
using log_op = math_op<VELTArithmeticLog, [](float x) { return std::log(x); }, [](auto x) { return log(x); }>;
using log2_op = math_op<VELTArithmeticLog2, [](float x) { return std::log2(x); }, [](auto x) { return log2(x); }>;
using erf_op = math_op<VELTArithmeticErf, [](float x) { return std::erf(x); }, [](auto x) { return erf_odd(x); }>;
// Computes runs of one element with the vector function, too. The standard library is only used if the input is
// broadcast.
struct tanh_op
    : few_registers, math_op<VELTArithmeticTanh, [](float x) { return std::tanh(x); }, [](auto x) { return tanh(x); },
        1> {};

template <class E>
using functions = unary_table<E, sqrt_op, rsqrt_op<E>, ceil_op, floor_op, round_op, abs_op<E>, sign_op<E>, negate_op<E>,
                              recip_op, square_op, sin_op, cos_op, tan_op, asin_op, acos_op, atan_op, sinh_op, cosh_op,
                              tanh_op, asinh_op, acosh_op, atanh_op, exp_op, exp2_op, log_op, log2_op, erf_op>;

// Functions of int32 elements. Results wrap, except that exp2 saturates.
struct exp2_int_op {
  static constexpr uint32_t code = VELTArithmeticExp2;
  static int_lanes apply(int_lanes x) {
    const int_lanes exponent = min(max(x, int_lanes(-1)), int_lanes(31));
    const int_lanes power = truncate_to_int(power_of_two(to_lanes(exponent)));
    // 2^31 was converted to -2^31. Flipping all bits makes it 2^31 - 1.
    const int_lanes is_too_large = x > int_lanes(30);
    return power ^ is_too_large;
  }
};
struct abs_int_op {
  static constexpr uint32_t code = VELTArithmeticAbs;
  static int_lanes apply(int_lanes x) {
    const int_lanes sign_mask = shift_right(x, 31);
    return (x ^ sign_mask) - sign_mask;
  }
};
struct sign_int_op {
  static constexpr uint32_t code = VELTArithmeticSign;
  static int_lanes apply(int_lanes x) { return shift_right(x, 31) | shift_right_logical(int_lanes(0) - x, 31); }
};
struct square_int_op {
  static constexpr uint32_t code = VELTArithmeticSquare;
  static int_lanes apply(int_lanes x) { return x * x; }
};
using int_functions = unary_table<i32, exp2_int_op, abs_int_op, sign_int_op, square_int_op>;

}  // namespace

constinit const arithmetic_kernels unary_kernels = {functions<f32>::entries, functions<f16>::entries,
                                                    functions<b16>::entries, int_functions::entries};

}  // namespace velt::VELT_ISA
