// Functions of one input.
#include "kernels/arithmetic/forward.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

struct sqrt_op {
  static constexpr uint32_t code = VELTArithmeticSqrt;
  static lanes each(lanes x) { return sqrt(x); }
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
struct sin_op {
  static constexpr uint32_t code = VELTArithmeticSin;
  static float one(float x) { return std::sin(x); }
  static lanes each(lanes x) { return sin(x); }
};
struct cos_op {
  static constexpr uint32_t code = VELTArithmeticCos;
  static float one(float x) { return std::cos(x); }
  static lanes each(lanes x) { return cos(x); }
};
struct tan_op {
  static constexpr uint32_t code = VELTArithmeticTan;
  static float one(float x) { return std::tan(x); }
  static lanes each(lanes x) { return tan(x); }
};
struct asin_op {
  static constexpr uint32_t code = VELTArithmeticAsin;
  static float one(float x) { return std::asin(x); }
  static lanes each(lanes x) { return asin(x); }
};
struct acos_op {
  static constexpr uint32_t code = VELTArithmeticAcos;
  static float one(float x) { return std::acos(x); }
  static lanes each(lanes x) { return acos(x); }
};
struct atan_op {
  static constexpr uint32_t code = VELTArithmeticAtan;
  static float one(float x) { return std::atan(x); }
  static lanes each(lanes x) { return atan(x); }
};
struct sinh_op {
  static constexpr uint32_t code = VELTArithmeticSinh;
  static float one(float x) { return std::sinh(x); }
  template <class V> static V each(V x) { return sinh(x); }
};
struct cosh_op {
  static constexpr uint32_t code = VELTArithmeticCosh;
  static float one(float x) { return std::cosh(x); }
  template <class V> static V each(V x) { return cosh(x); }
};
// The activation: runs of one element use it too, only a fill goes to the library.
struct tanh_op {
  static constexpr uint32_t code = VELTArithmeticTanh;
  static constexpr size_t shortest_run = 1;
  static float one(float x) { return std::tanh(x); }
  template <class V> static V each(V x) { return tanh(x); }
};
struct asinh_op {
  static constexpr uint32_t code = VELTArithmeticAsinh;
  static float one(float x) { return std::asinh(x); }
  template <class V> static V each(V x) { return asinh(x); }
};
struct acosh_op {
  static constexpr uint32_t code = VELTArithmeticAcosh;
  static float one(float x) { return std::acosh(x); }
  template <class V> static V each(V x) { return acosh(x); }
};
struct atanh_op {
  static constexpr uint32_t code = VELTArithmeticAtanh;
  static float one(float x) { return std::atanh(x); }
  template <class V> static V each(V x) { return atanh(x); }
};
struct exp_op {
  static constexpr uint32_t code = VELTArithmeticExp;
  static float one(float x) { return std::exp(x); }
  template <class V> static V each(V x) { return exp_floor(x); }
};
struct exp2_op {
  static constexpr uint32_t code = VELTArithmeticExp2;
  static float one(float x) { return std::exp2(x); }
  template <class V> static V each(V x) { return exp2(x); }
};
struct log_op {
  static constexpr uint32_t code = VELTArithmeticLog;
  static float one(float x) { return std::log(x); }
  template <class V> static V each(V x) { return log(x); }
};
struct log2_op {
  static constexpr uint32_t code = VELTArithmeticLog2;
  static float one(float x) { return std::log2(x); }
  static lanes each(lanes x) { return log2(x); }
};
struct erf_op {
  static constexpr uint32_t code = VELTArithmeticErf;
  static float one(float x) { return std::erf(x); }
  template <class V> static V each(V x) { return erf_odd(x); }
};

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
