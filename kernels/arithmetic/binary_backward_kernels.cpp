// Gradients of functions with the inputs a and b, and in some cases a third one. dy is the gradient of the output.
#include "kernels/arithmetic/gradient_rows.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

template <class E> lanes get_a(const operand_block<E>& block) { return E::to_fp32(block.a); }
template <class E> lanes get_b(const operand_block<E>& block) { return E::to_fp32(block.b); }
template <class E> lanes get_dy(const operand_block<E>& block) { return E::to_fp32(block.dy); }

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

// `compute_input_gradient<j>` returns the gradients of input j. `same_input` has the gradient of f(x, x), for calls in
// which both inputs are the same array and both gradients share a buffer.
struct add_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticAdd;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) { return block.dy; }
  struct same_input : gradient_formula<2, 0, 1> {
    template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
      return get_dy(block) + get_dy(block);
    }
  };
};
struct sub_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticSub;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    if constexpr (j == 0) return block.dy;
    else return block.dy ^ E::broadcast_raw(-0.0f);
  }
  struct same_input : gradient_formula<2, 0, 1> {
    static constexpr bool always_zero = true;
    template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>&) { return lanes(0.0f); }
  };
};
struct mul_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticMul;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    return (j == 0 ? get_b(block) : get_a(block)) * get_dy(block);
  }
  struct same_input : gradient_formula<2, 0, 1> {
    template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
      return (get_a(block) + get_a(block)) * get_dy(block);
    }
  };
};

struct div_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticDiv;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    const lanes b = get_b(block), dy = get_dy(block);
    if constexpr (j == 0) return dy / b;
    else return round_bf16<E>(-dy * get_a(block)) / round_bf16<E>(b * b);
  }
};
struct mul_no_nan_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticMulNoNaN;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    if constexpr (j == 0) return and_not(get_b(block) == lanes(0.0f), mul_gradient::compute_input_gradient<j>(block));
    else return mul_gradient::compute_input_gradient<j>(block);
  }
};
struct div_no_nan_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticDivNoNaN;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    return and_not(get_b(block) == lanes(0.0f), div_gradient::compute_input_gradient<j>(block));
  }
};

struct pow_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticPow;
  // Returns the gradient of a^b for input j. The gradient of a is b * a^(b - 1) * dy, or 0 if b is 0. The gradient of b
  // is ln(a) * a^b * dy, or 0 if a is 0. The results depend on which intermediate values are rounded to 16 bits. This
  // differs between the inputs, and between runs and single elements.
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    const lanes a = get_a(block), b = get_b(block), dy = get_dy(block);
    // In fp16 runs of several elements, each intermediate result is rounded, but never to infinity.
    const auto round_in_fp16_runs = [&](lanes x) {
      return std::is_same_v<E, f16> && !block.is_single_element ? E::round(x) : x;
    };
    if constexpr (j == 0) {
      const lanes exponent = round_in_fp16_runs(b - lanes(1.0f));
      const lanes power = round_unless_overflow<E>(round_bf16<E>(pow<fp32_pow_polynomials>(a, exponent)));
      return and_not(b == lanes(0.0f), power * round_bf16<E>(b * dy));
    } else {
      lanes power = pow<fp32_pow_polynomials>(a, b);
      if (!block.is_single_element) power = round_unless_overflow<E>(power);
      const lanes logarithm = round_in_fp16_runs(log_ieee(a));
      return and_not(a == lanes(0.0f), power * (dy * logarithm));
    }
  }
};

// The smaller input gets the gradient dy. If both inputs are equal, b gets it. If one of them is NaN, both gradients
// are 0.
struct min_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticMin;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    return block.dy & E::to_raw_mask(j == 0 ? get_a(block) < get_b(block) : get_b(block) <= get_a(block));
  }
};
struct max_gradient : gradient_formula<2> {
  static constexpr uint32_t code = VELTArithmeticMax;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    return block.dy & E::to_raw_mask(j == 0 ? get_a(block) > get_b(block) : get_b(block) >= get_a(block));
  }
};

struct multiply_add_gradient : gradient_formula<3> {
  static constexpr uint32_t code = VELTArithmeticMultiplyAdd;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    if constexpr (j == 2) return block.dy;
    else return mul_gradient::compute_input_gradient<j>(block);
  }
};
struct select_gradient : gradient_formula<3, 1> {
  static constexpr uint32_t code = VELTArithmeticSelect;
  static constexpr bool has_condition = true;
  template <size_t j, class E> static auto compute_input_gradient(const operand_block<E>& block) {
    if constexpr (j == 1) return block.dy & block.a;
    else return and_not(block.a, block.dy);
  }
};

template <class E, class Formula> struct backward_kernel {
  // Calls write_gradients(loops) with the loops to use. There are separate ones for calls in which both inputs are the
  // same array. Two null inputs count as the same array.
  template <class F>
  static void with_gradient_loops(const gradient* gradients, const void* const* in, F write_gradients) {
    if constexpr (requires { typename Formula::same_input; }) {
      const bool has_same_input = in[0] == in[1] && gradients[0].data == gradients[1].data;
      if (has_same_input) {
        constexpr bool is_zero = requires { Formula::same_input::always_zero; };
        const bool changes_nothing = is_zero && gradients[0].mode == gradient_mode::add;
        if (!changes_nothing) write_gradients(formula_loops<E, typename Formula::same_input>::loops);
        return;
      }
    }
    write_gradients(formula_loops<E, Formula>::loops);
  }
  static void write_gradients_of_elements(const gradient* gradients, const void* const* in, const void* dy, size_t n) {
    with_gradient_loops(gradients, in,
                        [&](const gradient_loops<E>& loops) { write_gradients_of_run(loops, gradients, in, dy, n); });
  }
  static void write_strided(const gradient* gradients, const void* const* in, const void* dy, size_t n,
                            const ptrdiff_t* stride) {
    with_gradient_loops(gradients, in, [&](const gradient_loops<E>& loops) {
      write_strided_gradients(loops, gradients, in, dy, n, stride);
    });
  }
};

template <class E, class... Formula> struct function_table {
  static constexpr function_entry<arithmetic_backward_kernel> entries[] = {
      {Formula::code,
       {backward_kernel<E, Formula>::write_gradients_of_elements, backward_kernel<E, Formula>::write_strided}}...};
};
template <class E>
using functions =
    function_table<E, add_gradient, sub_gradient, mul_gradient, div_gradient, mul_no_nan_gradient, div_no_nan_gradient,
                   pow_gradient, min_gradient, max_gradient, multiply_add_gradient, select_gradient>;

}  // namespace

constinit const arithmetic_backward_kernels binary_backward_kernels = {functions<f32>::entries, functions<f16>::entries,
                                                                       functions<b16>::entries};

}  // namespace velt::VELT_ISA
