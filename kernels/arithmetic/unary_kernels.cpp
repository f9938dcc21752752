// Functions of one input.
#include "kernels/arithmetic/forward.h"

namespace velt::VELT_ISA {
namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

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
  static lanes each(lanes x) {
    const lanes r = lanes(1.0f) / sqrt(x);
    return r | ((r <= lanes(0.0f)) & lanes(nan));
  }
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
    return r | ((r == lanes(0.0f)) & lanes(nan));
  }
};
struct square_op {
  static constexpr uint32_t code = VELTArithmeticSquare;
  static lanes each(lanes x) { return x * x; }
};

template <class E>
using functions = unary_rows<E, sqrt_op, rsqrt_op<E>, ceil_op, floor_op, round_op, abs_op<E>, sign_op<E>, negate_op<E>,
                             recip_op, square_op>;

}  // namespace

constinit const arithmetic_kernels unary_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows};

}  // namespace velt::VELT_ISA
