// Gradients of functions with one input. x is the forward input, y the forward output, and d the gradient of the
// output.
#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

enum class forward_operand { input, output, none };

// Which element types round late when a gradient is added to the old one. Usually, both the gradient and the sum are
// rounded. With late rounding, some elements round only the sum: all elements of runs shorter than 16, and the last 16
// elements of runs whose length isn't a multiple of 16.
enum class late_rounding { never, bf16, always };

template <uint32_t function, late_rounding rounding = late_rounding::never,
          forward_operand reads_operand = forward_operand::input>
struct gradient_rule {
  static constexpr uint32_t code = function;
  static constexpr forward_operand reads = reads_operand;
  template <class E>
  static constexpr bool rounds_late =
      rounding == late_rounding::always || (rounding == late_rounding::bf16 && std::is_same_v<E, b16>);
};

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

lanes one() { return lanes(1.0f); }
constexpr float ln2 = 0.6931472f;

struct sqrt_from_input : gradient_rule<VELTArithmeticSqrt, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) {
    return round_unless_overflow<E>(inverse_sqrt(x)) * (d * lanes(0.5f));
  }
};
struct sqrt_from_output : gradient_rule<VELTArithmeticSqrt, late_rounding::bf16, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * lanes(0.5f) / y; }
};
struct rsqrt_from_input : gradient_rule<VELTArithmeticRsqrt, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_unless_overflow<E>(inverse_sqrt(x)) * (d * lanes(-0.5f)) / x;
  }
};
struct rsqrt_from_output : gradient_rule<VELTArithmeticRsqrt, late_rounding::bf16, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * y * y * y * lanes(-0.5f); }
};
struct sin_from_input : gradient_rule<VELTArithmeticSin, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return cos(x) * d; }
};
struct cos_from_input : gradient_rule<VELTArithmeticCos, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return sin(x) * -d; }
};
struct tan_from_input : gradient_rule<VELTArithmeticTan, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) {
    const lanes r = one() / cos(x);
    return d * r * r;
  }
};
struct asin_from_input : gradient_rule<VELTArithmeticAsin, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(one() - x * x))) * d;
  }
};
struct acos_from_input : gradient_rule<VELTArithmeticAcos, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return asin_from_input::compute<E>(x, -d); }
};
struct atan_from_input : gradient_rule<VELTArithmeticAtan, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (x * x + one()); }
};
struct sinh_from_input : gradient_rule<VELTArithmeticSinh, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return cosh(x) * d; }
};
struct cosh_from_input : gradient_rule<VELTArithmeticCosh, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return sinh(x) * d; }
};
struct tanh_from_output : gradient_rule<VELTArithmeticTanh, late_rounding::bf16, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return (one() - y * y) * d; }
};
struct tanh_from_input : gradient_rule<VELTArithmeticTanh, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return tanh_from_output::compute<E>(tanh_nearest(x), d); }
};
struct asinh_from_input : gradient_rule<VELTArithmeticAsinh, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(x * x + one()))) * d;
  }
};
struct acosh_from_input : gradient_rule<VELTArithmeticAcosh, late_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes d) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(x * x - one()))) * d;
  }
};
struct atanh_from_input : gradient_rule<VELTArithmeticAtanh, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (one() - x * x); }
};
struct exp_from_input : gradient_rule<VELTArithmeticExp, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return exp_floor(x) * d; }
};
struct exp_from_output : gradient_rule<VELTArithmeticExp, late_rounding::never, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * y; }
};
// Returns ln 2, rounded to fp16 for gradients of fp16 elements.
template <class E> lanes rounded_ln2() { return lanes(std::is_same_v<E, f16> ? to_float(to_half(ln2)) : ln2); }
struct exp2_from_input : gradient_rule<VELTArithmeticExp2, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return exp2(x) * (d * rounded_ln2<E>()); }
};
struct exp2_from_output : gradient_rule<VELTArithmeticExp2, late_rounding::always, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return d * lanes(ln2) * y; }
};
struct log_from_input : gradient_rule<VELTArithmeticLog> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / x; }
};
struct log2_from_input : gradient_rule<VELTArithmeticLog2, late_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes d) { return d / (x * rounded_ln2<E>()); }
};
struct abs_from_input : gradient_rule<VELTArithmeticAbs> {
  template <class E> static lanes compute(lanes x, lanes d) {
    return and_not(x == lanes(0.0f), sign_bit(x) | one()) * d;
  }
};
struct negate_gradient : gradient_rule<VELTArithmeticNegate, late_rounding::never, forward_operand::none> {
  template <class E> static lanes compute(lanes, lanes d) { return -d; }
};
struct recip_from_input : gradient_rule<VELTArithmeticRecip> {
  template <class E> static lanes compute(lanes x, lanes d) { return -d / round_bf16<E>(x * x); }
};
struct recip_from_output : gradient_rule<VELTArithmeticRecip, late_rounding::never, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes d) { return round_bf16<E>(-d * y) * y; }
};
struct square_from_input : gradient_rule<VELTArithmeticSquare, late_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes d) { return (x + x) * d; }
};
struct erf_from_input : gradient_rule<VELTArithmeticErf, late_rounding::always> {
  template <class E, class V> static V compute(V x, V d) { return exp_floor(-x * x) * V(1.1283792f) * d; }
};

// Gradients are computed in fp32, in chunks of 256 elements, which functions shared by all rules then write.
constexpr size_t chunk_size = 256;                // must be a multiple of 16
template <class E>
using gradient_function = void (*)(float* out, const typename E::type* x, const typename E::type* d, size_t n);

// Writes a chunk of gradients. `Out` is the element type, or f32 for sums over several runs, which aren't rounded.
template <class Out>
void store_gradient_chunk(typename Out::type* out, const float* values, size_t n, gradient_mode mode,
                          bool rounds_twice) {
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
void write_unary_gradients(gradient_function<E> compute_chunk, bool rounds_late, const gradient& g, const void* forward,
                           const void* delta, size_t n) {
  const auto *x = static_cast<const typename E::type*>(forward), *d = static_cast<const typename E::type*>(delta);
  const size_t late_begin = !rounds_late || n % 16 == 0 ? n : n < 16 ? 0 : n - 16;
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(chunk_size, (i < late_begin ? late_begin : n) - i);
    float values[chunk_size];
    compute_chunk(values, x + i, d + i, count);
    if (g.is_fp32) store_gradient_chunk<f32>(static_cast<float*>(g.data) + i, values, count, g.mode, false);
    else store_gradient_chunk<E>(static_cast<typename E::type*>(g.data) + i, values, count, g.mode, i < late_begin);
  }
}

template <class E>
void write_strided_unary_gradients(gradient_function<E> compute_chunk, bool rounds_late, const gradient& g,
                                   const void* forward, const void* delta, size_t n, const ptrdiff_t* stride) {
  using type = typename E::type;
  const auto *x = static_cast<const type*>(forward), *d = static_cast<const type*>(delta);
  const auto write_element = [&](auto* element, float value) {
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
    compute_chunk(values, packed_x, packed_d, count);
    for (size_t k = 0; k < count; ++k) {
      const ptrdiff_t offset = static_cast<ptrdiff_t>(i + k) * stride[0];
      if (g.is_fp32) write_element(static_cast<float*>(g.data) + offset, values[k]);
      else
        write_element(static_cast<type*>(g.data) + offset,
                      rounds_late ? values[k] : to_float(from_float<type>(values[k])));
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
  // A rule that reads no forward operand gets the gradient of the output instead, so that the pointer is valid.
  static void run_kernel(const gradient* g, const void* const* in, const void* delta, size_t n) {
    write_unary_gradients<E>(compute, Rule::template rounds_late<E>, *g,
                             Rule::reads == forward_operand::none ? delta : in[0], delta, n);
  }
  static void run_strided(const gradient* g, const void* const* in, const void* delta, size_t n,
                          const ptrdiff_t* stride) {
    const bool has_no_operand = Rule::reads == forward_operand::none;
    const ptrdiff_t strides[] = {stride[0], stride[has_no_operand ? 2 : 1], stride[2]};
    write_strided_unary_gradients<E>(compute, Rule::template rounds_late<E>, *g, has_no_operand ? delta : in[0], delta,
                                     n, strides);
  }
};

// The gradient of step functions, such as `floor`, is 0. In mode `add`, nothing is written.
template <class E, uint32_t function> struct zero_gradient_kernel {
  static constexpr uint32_t code = function;
  static void run_kernel(const gradient* g, const void* const*, const void*, size_t n) {
    if (g->mode != gradient_mode::add)
      std::memset(g->data, 0, n * (g->is_fp32 ? sizeof(float) : sizeof(typename E::type)));
  }
  static void run_strided(const gradient* g, const void* const*, const void*, size_t n, const ptrdiff_t* stride) {
    if (g->mode == gradient_mode::add) return;
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      if (g->is_fp32) static_cast<float*>(g->data)[i * stride[0]] = 0;
      else static_cast<typename E::type*>(g->data)[i * stride[0]] = {};
    }
  }
};

template <class E, forward_operand source> struct functions {
  using entry_type = function_entry<arithmetic_backward_kernel>;
  template <class Rule>
  static constexpr entry_type entry = {
      Rule::code, {backward_kernel<E, Rule>::run_kernel, backward_kernel<E, Rule>::run_strided}};
  template <uint32_t code>
  static constexpr entry_type zero_entry = {
      code, {zero_gradient_kernel<E, code>::run_kernel, zero_gradient_kernel<E, code>::run_strided}};
  static constexpr entry_type entries[] = {
      entry<sqrt_from_input>,          entry<rsqrt_from_input>,         zero_entry<VELTArithmeticCeil>,
      zero_entry<VELTArithmeticFloor>, zero_entry<VELTArithmeticRound>, entry<sin_from_input>,
      entry<cos_from_input>,           entry<tan_from_input>,           entry<asin_from_input>,
      entry<acos_from_input>,          entry<atan_from_input>,          entry<sinh_from_input>,
      entry<cosh_from_input>,          entry<tanh_from_input>,          entry<asinh_from_input>,
      entry<acosh_from_input>,         entry<atanh_from_input>,         entry<exp_from_input>,
      entry<exp2_from_input>,          entry<log_from_input>,           entry<log2_from_input>,
      entry<abs_from_input>,           zero_entry<VELTArithmeticSign>,  entry<negate_gradient>,
      entry<recip_from_input>,         entry<square_from_input>,        entry<erf_from_input>};
};
template <class E> struct functions<E, forward_operand::output> {
  template <class Rule> static constexpr auto entry = functions<E, forward_operand::input>::template entry<Rule>;
  static constexpr function_entry<arithmetic_backward_kernel> entries[] = {
      entry<sqrt_from_output>, entry<rsqrt_from_output>, entry<tanh_from_output>,
      entry<exp_from_output>,  entry<exp2_from_output>,  entry<recip_from_output>};
};

}  // namespace

constinit const arithmetic_backward_kernels unary_backward_kernels[2] = {
    {functions<f32, forward_operand::input>::entries, functions<f16, forward_operand::input>::entries,
     functions<b16, forward_operand::input>::entries},
    {functions<f32, forward_operand::output>::entries, functions<f16, forward_operand::output>::entries,
     functions<b16, forward_operand::output>::entries}};

}  // namespace velt::VELT_ISA
