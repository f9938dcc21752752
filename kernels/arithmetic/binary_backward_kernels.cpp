// Gradients of functions of two and three inputs. Each term is a product of the output's gradient; d below.
#include "kernels/arithmetic/gradient_rows.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

template <class E> lanes a_of(const places<E>& v) { return E::widen(v.a); }
template <class E> lanes b_of(const places<E>& v) { return E::widen(v.b); }
template <class E> lanes d_of(const places<E>& v) { return E::widen(v.delta); }

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

// When both inputs are one array and both gradients one buffer, f(x, x) has a single gradient.
struct add_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticAdd;
  template <size_t j, class E> static auto of(const places<E>& v) { return v.delta; }
  struct shared : terms<2, 0, 1> {
    template <size_t j, class E> static auto of(const places<E>& v) { return d_of(v) + d_of(v); }
  };
};
struct sub_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticSub;
  template <size_t j, class E> static auto of(const places<E>& v) {
    if constexpr (j == 0) return v.delta;
    else return v.delta ^ E::pattern(-0.0f);
  }
  struct shared : terms<2, 0, 1> {
    static constexpr bool always_zero = true;
    template <size_t j, class E> static auto of(const places<E>&) { return lanes(0.0f); }
  };
};
struct mul_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticMul;
  template <size_t j, class E> static auto of(const places<E>& v) { return (j == 0 ? b_of(v) : a_of(v)) * d_of(v); }
  struct shared : terms<2, 0, 1> {
    template <size_t j, class E> static auto of(const places<E>& v) { return (a_of(v) + a_of(v)) * d_of(v); }
  };
};

struct div_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticDiv;
  template <size_t j, class E> static auto of(const places<E>& v) {
    const lanes b = b_of(v), d = d_of(v);
    if constexpr (j == 0) return d / b;
    else return round_bf16<E>(-d * a_of(v)) / round_bf16<E>(b * b);
  }
};
struct mul_no_nan_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticMulNoNaN;
  template <size_t j, class E> static auto of(const places<E>& v) {
    if constexpr (j == 0) return and_not(b_of(v) == lanes(0.0f), mul_terms::of<j>(v));
    else return mul_terms::of<j>(v);
  }
};
struct div_no_nan_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticDivNoNaN;
  template <size_t j, class E> static auto of(const places<E>& v) {
    return and_not(b_of(v) == lanes(0.0f), div_terms::of<j>(v));
  }
};

// b * a^(b - 1) * d and ln(a) * a^b * d; the gradient of x^0 is 0, and so is that of 0^x.
struct pow_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticPow;
  template <size_t j, class E> static auto of(const places<E>& v) {
    const lanes a = a_of(v), b = b_of(v), d = d_of(v);
    // In longer runs fp16 rounds every step, but none to infinity.
    const auto step = [&](lanes x) { return std::is_same_v<E, f16> && !v.alone ? E::round(x) : x; };
    if constexpr (j == 0) {
      const lanes power = round_finite<E>(round_bf16<E>(pow<fp32_power>(a, step(b - lanes(1.0f)))));
      return and_not(b == lanes(0.0f), power * round_bf16<E>(b * d));
    } else {
      const lanes power = pow<fp32_power>(a, b);
      return and_not(a == lanes(0.0f), (v.alone ? power : round_finite<E>(power)) * (d * step(log_ieee(a))));
    }
  }
};

// The whole gradient goes to the chosen input: to b in a tie, to none where one is a NaN.
struct min_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticMin;
  template <size_t j, class E> static auto of(const places<E>& v) {
    return v.delta & E::mask(j == 0 ? a_of(v) < b_of(v) : b_of(v) <= a_of(v));
  }
};
struct max_terms : terms<2> {
  static constexpr uint32_t code = VELTArithmeticMax;
  template <size_t j, class E> static auto of(const places<E>& v) {
    return v.delta & E::mask(j == 0 ? a_of(v) > b_of(v) : b_of(v) >= a_of(v));
  }
};

struct multiply_add_terms : terms<3> {
  static constexpr uint32_t code = VELTArithmeticMultiplyAdd;
  template <size_t j, class E> static auto of(const places<E>& v) {
    if constexpr (j == 2) return v.delta;
    else return mul_terms::of<j>(v);
  }
};
struct select_terms : terms<3, 1> {
  static constexpr uint32_t code = VELTArithmeticSelect;
  static constexpr bool condition = true;
  template <size_t j, class E> static auto of(const places<E>& v) {
    if constexpr (j == 1) return v.delta & v.a;
    else return and_not(v.a, v.delta);
  }
};

template <class E, class Terms> struct kernel_of {
  // Calls write(loops). Two missing inputs count as one array.
  template <class F> static void with_loops(const gradient* g, const void* const* in, F write) {
    if constexpr (requires { typename Terms::shared; })
      if (in[0] == in[1] && g[0].data == g[1].data) {
        constexpr bool is_zero = requires { Terms::shared::always_zero; };
        if (!is_zero || g[0].mode != gradient_mode::add) write(loops_of<E, typename Terms::shared>::loops);
        return;
      }
    write(loops_of<E, Terms>::loops);
  }
  static void run(const gradient* g, const void* const* in, const void* delta, size_t n) {
    with_loops(g, in, [&](const gradient_loops<E>& loops) { write_run(loops, g, in, delta, n); });
  }
  static void singles(const gradient* g, const void* const* in, const void* delta, size_t n, const ptrdiff_t* stride) {
    with_loops(g, in, [&](const gradient_loops<E>& loops) { write_singles(loops, g, in, delta, n, stride); });
  }
};

template <class E, class... Terms> struct rows_of {
  static constexpr function_row<arithmetic_backward_kernel> rows[] = {
      {Terms::code, {kernel_of<E, Terms>::run, kernel_of<E, Terms>::singles}}...};
};
template <class E>
using functions = rows_of<E, add_terms, sub_terms, mul_terms, div_terms, mul_no_nan_terms, div_no_nan_terms, pow_terms,
                          min_terms, max_terms, multiply_add_terms, select_terms>;

}  // namespace

constinit const arithmetic_backward_kernels binary_backward_kernels = {functions<f32>::rows, functions<f16>::rows,
                                                                       functions<b16>::rows};

}  // namespace velt::VELT_ISA
