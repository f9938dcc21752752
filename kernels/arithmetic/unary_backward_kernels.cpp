// Gradients of functions of one input: g(x, d), with x the forward input or output and d the output's gradient.
#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

enum class operand { input, output, none };

// Adding a gradient to what is there rounds twice: the gradient, then the sum. Of functions that round late this
// holds only for the whole blocks of 16 of a run; the last 16 elements of a longer run that ends otherwise, and
// all elements of a run below 16, round the sum alone.
enum class late { never, bf16, always };

template <uint32_t function, late when = late::never, operand reads_operand = operand::input> struct rule {
  static constexpr uint32_t code = function;
  static constexpr operand reads = reads_operand;
  template <class E>
  static constexpr bool rounds_late = when == late::always || (when == late::bf16 && std::is_same_v<E, b16>);
};

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

lanes one() { return lanes(1.0f); }
constexpr float ln2 = 0.6931472f;

struct sqrt_input : rule<VELTArithmeticSqrt, late::bf16> {
  template <class E> static lanes of(lanes x, lanes d) { return round_finite<E>(inverse_root(x)) * (d * lanes(0.5f)); }
};
struct sqrt_output : rule<VELTArithmeticSqrt, late::bf16, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return d * lanes(0.5f) / y; }
};
struct rsqrt_input : rule<VELTArithmeticRsqrt, late::bf16> {
  template <class E>
  static lanes of(lanes x, lanes d) {
    return round_finite<E>(inverse_root(x)) * (d * lanes(-0.5f)) / x;
  }
};
struct rsqrt_output : rule<VELTArithmeticRsqrt, late::bf16, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return d * y * y * y * lanes(-0.5f); }
};
struct sin_input : rule<VELTArithmeticSin, late::always> {
  template <class E> static lanes of(lanes x, lanes d) { return cos(x) * d; }
};
struct cos_input : rule<VELTArithmeticCos, late::always> {
  template <class E> static lanes of(lanes x, lanes d) { return sin(x) * -d; }
};
struct tan_input : rule<VELTArithmeticTan, late::always> {
  template <class E> static lanes of(lanes x, lanes d) {
    const lanes r = one() / cos(x);
    return d * r * r;
  }
};
struct asin_input : rule<VELTArithmeticAsin, late::bf16> {
  template <class E>
  static lanes of(lanes x, lanes d) {
    return round_finite<E>(inverse_root(round_finite<E>(one() - x * x))) * d;
  }
};
struct acos_input : rule<VELTArithmeticAcos, late::bf16> {
  template <class E> static lanes of(lanes x, lanes d) { return asin_input::of<E>(x, -d); }
};
struct atan_input : rule<VELTArithmeticAtan, late::bf16> {
  template <class E> static lanes of(lanes x, lanes d) { return d / (x * x + one()); }
};
struct sinh_input : rule<VELTArithmeticSinh, late::always> {
  template <class E, class V> static V of(V x, V d) { return cosh(x) * d; }
};
struct cosh_input : rule<VELTArithmeticCosh, late::always> {
  template <class E, class V> static V of(V x, V d) { return sinh(x) * d; }
};
struct tanh_output : rule<VELTArithmeticTanh, late::bf16, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return (one() - y * y) * d; }
};
struct tanh_input : rule<VELTArithmeticTanh, late::always> {
  template <class E> static lanes of(lanes x, lanes d) { return tanh_output::of<E>(tanh_nearest(x), d); }
};
struct asinh_input : rule<VELTArithmeticAsinh, late::bf16> {
  template <class E>
  static lanes of(lanes x, lanes d) {
    return round_finite<E>(inverse_root(round_finite<E>(x * x + one()))) * d;
  }
};
struct acosh_input : rule<VELTArithmeticAcosh, late::bf16> {
  template <class E>
  static lanes of(lanes x, lanes d) {
    return round_finite<E>(inverse_root(round_finite<E>(x * x - one()))) * d;
  }
};
struct atanh_input : rule<VELTArithmeticAtanh, late::bf16> {
  template <class E> static lanes of(lanes x, lanes d) { return d / (one() - x * x); }
};
struct exp_input : rule<VELTArithmeticExp, late::always> {
  template <class E, class V> static V of(V x, V d) { return exp_floor(x) * d; }
};
struct exp_output : rule<VELTArithmeticExp, late::never, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return d * y; }
};
// fp16 takes ln 2 as a half where it works from the input.
template <class E> lanes ln2_of() { return lanes(std::is_same_v<E, f16> ? to_float(to_half(ln2)) : ln2); }
struct exp2_input : rule<VELTArithmeticExp2, late::always> {
  template <class E> static lanes of(lanes x, lanes d) { return exp2(x) * (d * ln2_of<E>()); }
};
struct exp2_output : rule<VELTArithmeticExp2, late::always, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return d * lanes(ln2) * y; }
};
struct log_input : rule<VELTArithmeticLog> {
  template <class E> static lanes of(lanes x, lanes d) { return d / x; }
};
struct log2_input : rule<VELTArithmeticLog2, late::always> {
  template <class E> static lanes of(lanes x, lanes d) { return d / (x * ln2_of<E>()); }
};
struct abs_input : rule<VELTArithmeticAbs> {
  template <class E> static lanes of(lanes x, lanes d) { return and_not(x == lanes(0.0f), sign_of(x) | one()) * d; }
};
struct negate_none : rule<VELTArithmeticNegate, late::never, operand::none> {
  template <class E> static lanes of(lanes, lanes d) { return -d; }
};
struct recip_input : rule<VELTArithmeticRecip> {
  template <class E> static lanes of(lanes x, lanes d) { return -d / round_bf16<E>(x * x); }
};
struct recip_output : rule<VELTArithmeticRecip, late::never, operand::output> {
  template <class E> static lanes of(lanes y, lanes d) { return round_bf16<E>(-d * y) * y; }
};
struct square_input : rule<VELTArithmeticSquare, late::bf16> {
  template <class E> static lanes of(lanes x, lanes d) { return (x + x) * d; }
};
struct erf_input : rule<VELTArithmeticErf, late::always> {
  template <class E, class V> static V of(V x, V d) { return exp_floor(-x * x) * V(1.1283792f) * d; }
};

// Gradients are formed in fp32, a piece at a time, and then written: so a rule's code exists once per type.
constexpr size_t piece = 256;                     // a multiple of 16
template <class E>
using gradient_function = void (*)(float* out, const typename E::type* x, const typename E::type* d, size_t n);

// Out is E, or f32 for sums over many runs, where nothing is rounded.
template <class Out> void write(typename Out::type* to, const float* from, size_t n, gradient_mode mode, bool twice) {
  const contiguous<f32> g{from};
  const auto add = [&](const auto& old) {
    if (twice) transform_blocks<Out>(to, n, [](lanes o, lanes x) { return o + Out::round(x); }, old, g);
    else transform_blocks<Out>(to, n, [](lanes o, lanes x) { return o + x; }, old, g);
  };
  if (mode == gradient_mode::store) transform_blocks<Out>(to, n, [](lanes x) { return x; }, g);
  else if (mode == gradient_mode::add) add(contiguous<Out>{to});
  else add(zeros{});
}

template <class E>
void write_run(gradient_function<E> of, bool rounds_late, const gradient& g, const void* forward, const void* delta,
               size_t n) {
  const auto *x = static_cast<const typename E::type*>(forward), *d = static_cast<const typename E::type*>(delta);
  const size_t late_from = !rounds_late || n % 16 == 0 ? n : n < 16 ? 0 : n - 16;
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(piece, (i < late_from ? late_from : n) - i);
    float values[piece];
    of(values, x + i, d + i, count);
    if (g.wide) write<f32>(static_cast<float*>(g.data) + i, values, count, g.mode, false);
    else write<E>(static_cast<typename E::type*>(g.data) + i, values, count, g.mode, i < late_from);
  }
}

template <class E>
void write_singles(gradient_function<E> of, bool rounds_late, const gradient& g, const void* forward, const void* delta,
                   size_t n, const ptrdiff_t* stride) {
  using type = typename E::type;
  const auto *x = static_cast<const type*>(forward), *d = static_cast<const type*>(delta);
  const auto put = [&](auto* at, float value) {
    const float old = g.mode == gradient_mode::add ? to_float(*at) : 0.0f;
    *at = from_float<std::remove_pointer_t<decltype(at)>>(g.mode == gradient_mode::store ? value : old + value);
  };
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(piece, n - i);
    type xs[piece], ds[piece];
    float values[piece];
    for (size_t k = 0; k < count; ++k) {
      xs[k] = x[static_cast<ptrdiff_t>(i + k) * stride[1]];
      ds[k] = d[static_cast<ptrdiff_t>(i + k) * stride[2]];
    }
    of(values, xs, ds, count);
    for (size_t k = 0; k < count; ++k) {
      const ptrdiff_t at = static_cast<ptrdiff_t>(i + k) * stride[0];
      if (g.wide) put(static_cast<float*>(g.data) + at, values[k]);
      else put(static_cast<type*>(g.data) + at, rounds_late ? values[k] : to_float(from_float<type>(values[k])));
    }
  }
}

template <class E, class Rule> struct kernel_of {
  static void of(float* out, const typename E::type* x, const typename E::type* d, size_t n) {
    const auto each = [](auto a, auto b) { return Rule::template of<E>(a, b); };
    if constexpr (requires(unrolled_lanes v) { Rule::template of<E>(v, v); })
      transform_unrolled_blocks<f32>(out, n, each, contiguous<E>{x}, contiguous<E>{d});
    else
      transform_blocks<f32>(out, n, each, contiguous<E>{x}, contiguous<E>{d});
  }
  // Without a forward operand the rule gets the output's gradient twice, and ignores one.
  static void run_kernel(const gradient* g, const void* const* in, const void* delta, size_t n) {
    write_run<E>(of, Rule::template rounds_late<E>, *g, Rule::reads == operand::none ? delta : in[0], delta, n);
  }
  static void singles(const gradient* g, const void* const* in, const void* delta, size_t n, const ptrdiff_t* stride) {
    const bool none = Rule::reads == operand::none;
    const ptrdiff_t strides[] = {stride[0], stride[none ? 2 : 1], stride[2]};
    write_singles<E>(of, Rule::template rounds_late<E>, *g, none ? delta : in[0], delta, n, strides);
  }
};

// Functions of steps: their gradient is 0, and adding it leaves every bit alone.
template <class E, uint32_t function> struct zero_kernel {
  static constexpr uint32_t code = function;
  static void run_kernel(const gradient* g, const void* const*, const void*, size_t n) {
    if (g->mode != gradient_mode::add)
      std::memset(g->data, 0, n * (g->wide ? sizeof(float) : sizeof(typename E::type)));
  }
  static void singles(const gradient* g, const void* const*, const void*, size_t n, const ptrdiff_t* stride) {
    if (g->mode == gradient_mode::add) return;
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      if (g->wide) static_cast<float*>(g->data)[i * stride[0]] = 0;
      else static_cast<typename E::type*>(g->data)[i * stride[0]] = {};
    }
  }
};

template <class E, operand from> struct functions {
  using row = function_row<arithmetic_backward_kernel>;
  template <class Rule>
  static constexpr row of = {Rule::code, {kernel_of<E, Rule>::run_kernel, kernel_of<E, Rule>::singles}};
  template <uint32_t code>
  static constexpr row zero = {code, {zero_kernel<E, code>::run_kernel, zero_kernel<E, code>::singles}};
  static constexpr row rows[] = {of<sqrt_input>,
                                 of<rsqrt_input>,
                                 zero<VELTArithmeticCeil>,
                                 zero<VELTArithmeticFloor>,
                                 zero<VELTArithmeticRound>,
                                 of<sin_input>,
                                 of<cos_input>,
                                 of<tan_input>,
                                 of<asin_input>,
                                 of<acos_input>,
                                 of<atan_input>,
                                 of<sinh_input>,
                                 of<cosh_input>,
                                 of<tanh_input>,
                                 of<asinh_input>,
                                 of<acosh_input>,
                                 of<atanh_input>,
                                 of<exp_input>,
                                 of<exp2_input>,
                                 of<log_input>,
                                 of<log2_input>,
                                 of<abs_input>,
                                 zero<VELTArithmeticSign>,
                                 of<negate_none>,
                                 of<recip_input>,
                                 of<square_input>,
                                 of<erf_input>};
};
template <class E> struct functions<E, operand::output> {
  template <class Rule> static constexpr auto of = functions<E, operand::input>::template of<Rule>;
  static constexpr function_row<arithmetic_backward_kernel> rows[] = {
      of<sqrt_output>, of<rsqrt_output>, of<tanh_output>, of<exp_output>, of<exp2_output>, of<recip_output>};
};

}  // namespace

constinit const arithmetic_backward_kernels unary_backward_kernels[2] = {
    {functions<f32, operand::input>::rows, functions<f16, operand::input>::rows, functions<b16, operand::input>::rows},
    {functions<f32, operand::output>::rows, functions<f16, operand::output>::rows,
     functions<b16, operand::output>::rows}};

}  // namespace velt::VELT_ISA
