// Functions of one input.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct sqrt_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticSqrt;
  template <class V> static V each(V x) { return sqrt(x); }
};

// In runs -0 and +infinity give NaN. A single fp16 element rounds its root before the division.
template <class E> struct rsqrt_op {
  static constexpr uint32_t code = VELTArithmeticRsqrt;
  static float one(float x) {
    const float root = std::sqrt(x);
    if constexpr (std::is_same_v<E, f16>) return 1.0f / to_float(to_half(root));
    else return 1.0f / root;
  }
  static lanes each(lanes x) { return inverse_root(x); }
};

struct ceil_op {
  static constexpr uint32_t code = VELTArithmeticCeil;
  static lanes each(lanes x) { return ceil(x); }
};
struct floor_op {
  static constexpr uint32_t code = VELTArithmeticFloor;
  static lanes each(lanes x) { return floor(x); }
};
struct round_op {
  static constexpr uint32_t code = VELTArithmeticRound;
  static lanes each(lanes x) { return nearest(x); }
};

template <class E> struct abs_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticAbs;
  static float one(float x) { return std::fabs(x); }
  static auto each(typename E::raw x) { return and_not(E::pattern(-0.0f), x); }
};

template <class E> struct negate_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticNegate;
  // Single fp16 elements come back as quiet NaNs; so do short runs.
  static constexpr size_t shortest_run = std::is_same_v<E, f16> ? 4 : 2;
  static float one(float x) { return -x; }
  static auto each(typename E::raw x) { return x ^ E::pattern(-0.0f); }
};

// 1 with the sign of x, also for a NaN; a zero gives +0, or itself when it is a single element.
template <class E> struct sign_op : on_bits {
  static constexpr uint32_t code = VELTArithmeticSign;
  static float one(float x) { return x == 0 ? x : std::copysign(1.0f, x); }
  static auto each(typename E::raw x) {
    const auto one = (x & E::pattern(-0.0f)) | E::pattern(1.0f);
    return and_not(E::mask(E::widen(x) == lanes(0.0f)), one);
  }
};

// In runs both zeros give +infinity, and infinities NaN.
struct recip_op {
  static constexpr uint32_t code = VELTArithmeticRecip;
  static float one(float x) { return 1.0f / x; }
  static lanes each(lanes x) {
    const lanes r = lanes(1.0f) / (x + lanes(0.0f));
    return r | ((r == lanes(0.0f)) & lanes(quiet_nan));
  }
};
struct square_op {
  static constexpr uint32_t code = VELTArithmeticSquare;
  static lanes each(lanes x) { return x * x; }
};

// Single elements go to the mathematical library, runs to the vector functions.
template <uint32_t function, auto library, auto vector, size_t shortest = 2> struct math_op {
  static constexpr uint32_t code = function;
  static constexpr size_t shortest_run = shortest;
  static float one(float x) { return library(x); }
  template <class V> static V each(V x) requires std::is_invocable_v<decltype(vector), V> { return vector(x); }
};
using sin_op = math_op<VELTArithmeticSin, [](float x) { return std::sin(x); }, [](lanes x) { return sin(x); }>;
using cos_op = math_op<VELTArithmeticCos, [](float x) { return std::cos(x); }, [](lanes x) { return cos(x); }>;
using tan_op = math_op<VELTArithmeticTan, [](float x) { return std::tan(x); }, [](lanes x) { return tan(x); }>;
using asin_op = math_op<VELTArithmeticAsin, [](float x) { return std::asin(x); }, [](lanes x) { return asin(x); }>;
using acos_op = math_op<VELTArithmeticAcos, [](float x) { return std::acos(x); }, [](lanes x) { return acos(x); }>;
using atan_op = math_op<VELTArithmeticAtan, [](float x) { return std::atan(x); }, [](lanes x) { return atan(x); }>;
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
// The activation: runs of one element use it too, only a fill goes to the library.
struct tanh_op
    : few_registers, math_op<VELTArithmeticTanh, [](float x) { return std::tanh(x); }, [](auto x) { return tanh(x); },
        1> {};

template <class E>
using functions = unary_rows<E, sqrt_op, rsqrt_op<E>, ceil_op, floor_op, round_op, abs_op<E>, sign_op<E>, negate_op<E>,
                             recip_op, square_op, sin_op, cos_op, tan_op, asin_op, acos_op, atan_op, sinh_op, cosh_op,
                             tanh_op, asinh_op, acosh_op, atanh_op, exp_op, exp2_op, log_op, log2_op, erf_op>;

// Integers wrap around, only exp2 saturates.
struct exp2_int_op {
  static constexpr uint32_t code = VELTArithmeticExp2;
  static int_lanes each(int_lanes x) {
    const int_lanes power = truncate_to_int(power_of_two(to_lanes(min(max(x, int_lanes(-1)), int_lanes(31)))));
    return power ^ (x > int_lanes(30));             // 2^31 came out as -2^31
  }
};
struct abs_int_op {
  static constexpr uint32_t code = VELTArithmeticAbs;
  static int_lanes each(int_lanes x) {
    const int_lanes negative = shift_right(x, 31);
    return (x ^ negative) - negative;
  }
};
struct sign_int_op {
  static constexpr uint32_t code = VELTArithmeticSign;
  static int_lanes each(int_lanes x) { return shift_right(x, 31) | shift_right_logical(int_lanes(0) - x, 31); }
};
struct square_int_op {
  static constexpr uint32_t code = VELTArithmeticSquare;
  static int_lanes each(int_lanes x) { return x * x; }
};
using int_functions = unary_rows<i32, exp2_int_op, abs_int_op, sign_int_op, square_int_op>;

}  // namespace

constinit const arithmetic_kernels unary_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows,
                                                    int_functions::rows};

}  // namespace velt::VELT_ISA
