// Gradients of functions with one input: x is the forward input or output, and d the gradient of the output.
#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

enum class operand { input, output, none };

// If a gradient is added to the old one, rounding usually happens twice: first the gradient is rounded, and then the
// sum. With late rounding, only the sum is rounded in some elements: in all of them if the run has less than 16, and in
// the last 16 if the length of the run isn't a multiple of 16.
enum class late_rounding { never, bf16, always };

template <uint32_t function, late_rounding rounding = late_rounding::never, operand reads_operand = operand::input>
struct gradient_rule {
  static constexpr uint32_t code = function;
  static constexpr operand reads = reads_operand;
  template <class E>
  static constexpr bool rounds_late =
      rounding == late_rounding::always || (rounding == late_rounding::bf16 && std::is_same_v<E, b16>);
};

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

lanes one() { return lanes(1.0f); }
constexpr float ln2 = 0.6931472f;

struct sqrt_input : gradient_rule<VELTArithmeticSqrt, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) {
    return round_finite<E>(inverse_sqrt(x)) * (d * lanes(0.5f));
  }
};
struct sqrt_output : gradient_rule<VELTArithmeticSqrt, late_rounding::bf16, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * lanes(0.5f) / y; }
};
struct rsqrt_input : gradient_rule<VELTArithmeticRsqrt, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_finite<E>(inverse_sqrt(x)) * (d * lanes(-0.5f)) / x;
  }
};
struct rsqrt_output : gradient_rule<VELTArithmeticRsqrt, late_rounding::bf16, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * y * y * y * lanes(-0.5f); }
};
struct sin_input : gradient_rule<VELTArithmeticSin, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return cos(x) * d; }
};
struct cos_input : gradient_rule<VELTArithmeticCos, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return sin(x) * -d; }
};
struct tan_input : gradient_rule<VELTArithmeticTan, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) {
    const lanes r = one() / cos(x);
    return d * r * r;
  }
};
struct asin_input : gradient_rule<VELTArithmeticAsin, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_finite<E>(inverse_sqrt(round_finite<E>(one() - x * x))) * d;
  }
};
struct acos_input : gradient_rule<VELTArithmeticAcos, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return asin_input::compute<E>(x, -d); }
};
struct atan_input : gradient_rule<VELTArithmeticAtan, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (x * x + one()); }
};
struct sinh_input : gradient_rule<VELTArithmeticSinh, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return cosh(x) * d; }
};
struct cosh_input : gradient_rule<VELTArithmeticCosh, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return sinh(x) * d; }
};
struct tanh_output : gradient_rule<VELTArithmeticTanh, late_rounding::bf16, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return (one() - y * y) * d; }
};
struct tanh_input : gradient_rule<VELTArithmeticTanh, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return tanh_output::compute<E>(tanh_nearest(x), d); }
};
struct asinh_input : gradient_rule<VELTArithmeticAsinh, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_finite<E>(inverse_sqrt(round_finite<E>(x * x + one()))) * d;
  }
};
struct acosh_input : gradient_rule<VELTArithmeticAcosh, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_finite<E>(inverse_sqrt(round_finite<E>(x * x - one()))) * d;
  }
};
struct atanh_input : gradient_rule<VELTArithmeticAtanh, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (one() - x * x); }
};
struct exp_input : gradient_rule<VELTArithmeticExp, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return exp_floor(x) * d; }
};
struct exp_output : gradient_rule<VELTArithmeticExp, late_rounding::never, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * y; }
};
// For gradients that are computed from an fp16 input, ln 2 is rounded to fp16.
template <class E> lanes ln2_for() { return lanes(std::is_same_v<E, f16> ? to_float(to_half(ln2)) : ln2); }
struct exp2_input : gradient_rule<VELTArithmeticExp2, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return exp2(x) * (d * ln2_for<E>()); }
};
struct exp2_output : gradient_rule<VELTArithmeticExp2, late_rounding::always, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * lanes(ln2) * y; }
};
struct log_input : gradient_rule<VELTArithmeticLog> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / x; }
};
struct log2_input : gradient_rule<VELTArithmeticLog2, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (x * ln2_for<E>()); }
};
struct abs_input : gradient_rule<VELTArithmeticAbs> {
  template <class E> static lanes compute(lanes x, lanes d) {
    return and_not(x == lanes(0.0f), sign_of(x) | one()) * d;
  }
};
struct negate_none : gradient_rule<VELTArithmeticNegate, late_rounding::never, operand::none> {
  template <class E> static lanes compute(lanes, lanes d) { return -d; }
};
struct recip_input : gradient_rule<VELTArithmeticRecip> {
  template <class E> static lanes compute(lanes x, lanes d) { return -d / round_bf16<E>(x * x); }
};
struct recip_output : gradient_rule<VELTArithmeticRecip, late_rounding::never, operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return round_bf16<E>(-d * y) * y; }
};
struct square_input : gradient_rule<VELTArithmeticSquare, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return (x + x) * d; }
};
struct erf_input : gradient_rule<VELTArithmeticErf, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return exp_floor(-x * x) * V(1.1283792f) * d; }
};

// Gradients are computed in fp32, in chunks, and then written by functions that all rules share.
constexpr size_t chunk_size = 256;                // a multiple of 16
template <class E>
using gradient_function = void (*)(float* out, const typename E::type* x, const typename E::type* d, size_t n);

// Out is E, or f32 for sums over several runs, which aren't rounded.
template <class Out>
void write_gradients(typename Out::type* out, const float* values, size_t n, gradient_mode mode, bool rounds_twice) {
  const contiguous<f32> g{values};
  const auto add = [&](const auto& old) {
    if (rounds_twice) transform_blocks<Out>(out, n, [](lanes o, lanes x) { return o + Out::round(x); }, old, g);
    else transform_blocks<Out>(out, n, [](lanes o, lanes x) { return o + x; }, old, g);
  };
  if (mode == gradient_mode::store) transform_blocks<Out>(out, n, [](lanes x) { return x; }, g);
  else if (mode == gradient_mode::add) add(contiguous<Out>{out});
  else add(zeros{});
}

template <class E>
void write_run(gradient_function<E> compute, bool rounds_late, const gradient& g, const void* forward,
               const void* delta, size_t n) {
  const auto *x = static_cast<const typename E::type*>(forward), *d = static_cast<const typename E::type*>(delta);
  const size_t late_begin = !rounds_late || n % 16 == 0 ? n : n < 16 ? 0 : n - 16;
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(chunk_size, (i < late_begin ? late_begin : n) - i);
    float values[chunk_size];
    compute(values, x + i, d + i, count);
    if (g.is_fp32) write_gradients<f32>(static_cast<float*>(g.data) + i, values, count, g.mode, false);
    else write_gradients<E>(static_cast<typename E::type*>(g.data) + i, values, count, g.mode, i < late_begin);
  }
}

template <class E>
void write_strided_elements(gradient_function<E> compute, bool rounds_late, const gradient& g, const void* forward,
                            const void* delta, size_t n, const ptrdiff_t* stride) {
  using type = typename E::type;
  const auto *x = static_cast<const type*>(forward), *d = static_cast<const type*>(delta);
  const auto store = [&](auto* element, float value) {
    const float old = g.mode == gradient_mode::add ? to_float(*element) : 0.0f;
    *element =
        from_float<std::remove_pointer_t<decltype(element)>>(g.mode == gradient_mode::store ? value : old + value);
  };
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(chunk_size, n - i);
    type packed_x[chunk_size], packed_d[chunk_size];
    float values[chunk_size];
    for (size_t k = 0; k < count; ++k) {
      packed_x[k] = x[static_cast<ptrdiff_t>(i + k) * stride[1]];
      packed_d[k] = d[static_cast<ptrdiff_t>(i + k) * stride[2]];
    }
    compute(values, packed_x, packed_d, count);
    for (size_t k = 0; k < count; ++k) {
      const ptrdiff_t offset = static_cast<ptrdiff_t>(i + k) * stride[0];
      if (g.is_fp32) store(static_cast<float*>(g.data) + offset, values[k]);
      else store(static_cast<type*>(g.data) + offset, rounds_late ? values[k] : to_float(from_float<type>(values[k])));
    }
  }
}

template <class E, class Rule> struct backward_kernel {
  static void compute(float* out, const typename E::type* x, const typename E::type* d, size_t n) {
    const auto apply = [](auto a, auto b) { return Rule::template compute<E>(a, b); };
    if constexpr (requires(unrolled_lanes v) { Rule::template compute<E>(v, v); })
      transform_unrolled_blocks<f32>(out, n, apply, contiguous<E>{x}, contiguous<E>{d});
    else
      transform_blocks<f32>(out, n, apply, contiguous<E>{x}, contiguous<E>{d});
  }
  // If the rule doesn't need a forward operand, the gradient of the output takes its place.
  static void run_kernel(const gradient* g, const void* const* in, const void* delta, size_t n) {
    write_run<E>(compute, Rule::template rounds_late<E>, *g, Rule::reads == operand::none ? delta : in[0], delta, n);
  }
  static void strided_elements(const gradient* g, const void* const* in, const void* delta, size_t n,
                               const ptrdiff_t* stride) {
    const bool has_no_operand = Rule::reads == operand::none;
    const ptrdiff_t strides[] = {stride[0], stride[has_no_operand ? 2 : 1], stride[2]};
    write_strided_elements<E>(compute, Rule::template rounds_late<E>, *g, has_no_operand ? delta : in[0], delta, n,
                              strides);
  }
};

// The gradient of step functions is 0. In mode `add`, nothing changes.
template <class E, uint32_t function> struct zero_kernel {
  static constexpr uint32_t code = function;
  static void run_kernel(const gradient* g, const void* const*, const void*, size_t n) {
    if (g->mode != gradient_mode::add)
      std::memset(g->data, 0, n * (g->is_fp32 ? sizeof(float) : sizeof(typename E::type)));
  }
  static void strided_elements(const gradient* g, const void* const*, const void*, size_t n, const ptrdiff_t* stride) {
    if (g->mode == gradient_mode::add) return;
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      if (g->is_fp32) static_cast<float*>(g->data)[i * stride[0]] = 0;
      else static_cast<typename E::type*>(g->data)[i * stride[0]] = {};
    }
  }
};

template <class E, operand source> struct functions {
  using entry_type = function_entry<arithmetic_backward_kernel>;
  template <class Rule>
  static constexpr entry_type entry = {
      Rule::code, {backward_kernel<E, Rule>::run_kernel, backward_kernel<E, Rule>::strided_elements}};
  template <uint32_t code>
  static constexpr entry_type zero_entry = {
      code, {zero_kernel<E, code>::run_kernel, zero_kernel<E, code>::strided_elements}};
  static constexpr entry_type entries[] = {
      entry<sqrt_input>, entry<rsqrt_input>, zero_entry<VELTArithmeticCeil>, zero_entry<VELTArithmeticFloor>,
      zero_entry<VELTArithmeticRound>, entry<sin_input>, entry<cos_input>, entry<tan_input>, entry<asin_input>,
      entry<acos_input>, entry<atan_input>, entry<sinh_input>, entry<cosh_input>, entry<tanh_input>,
      entry<asinh_input>, entry<acosh_input>, entry<atanh_input>, entry<exp_input>, entry<exp2_input>,
      entry<log_input>, entry<log2_input>, entry<abs_input>, zero_entry<VELTArithmeticSign>, entry<negate_none>,
      entry<recip_input>, entry<square_input>, entry<erf_input>};
};
template <class E> struct functions<E, operand::output> {
  template <class Rule> static constexpr auto entry = functions<E, operand::input>::template entry<Rule>;
  static constexpr function_entry<arithmetic_backward_kernel> entries[] = {entry<sqrt_output>, entry<rsqrt_output>,
                                                                           entry<tanh_output>, entry<exp_output>,
                                                                           entry<exp2_output>, entry<recip_output>};
};

}  // namespace

constinit const arithmetic_backward_kernels unary_backward_kernels[2] = {
    {functions<f32, operand::input>::entries, functions<f16, operand::input>::entries,
     functions<b16, operand::input>::entries},
    {functions<f32, operand::output>::entries, functions<f16, operand::output>::entries,
     functions<b16, operand::output>::entries}};

}  // namespace velt::VELT_ISA
