// Gradients of functions with one input. x is the forward input, y the forward output, and dy the gradient of the
// output.
#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

enum class forward_operand { input, output, none };

// Element types for which gradients are rounded only once in mode `add`: after they were added to the old gradients.
// For other types, they are also rounded before the addition. Single rounding applies to all elements of runs shorter
// than 16, and to the last 16 elements of runs whose length isn't a multiple of 16.
enum class single_rounding { never, bf16, always };

template <uint32_t function, single_rounding rounding = single_rounding::never,
          forward_operand operand = forward_operand::input>
struct gradient_rule {
  static constexpr uint32_t code = function;
  static constexpr forward_operand needed_operand = operand;
  template <class E>
  static constexpr bool rounds_once =
      rounding == single_rounding::always || (rounding == single_rounding::bf16 && std::is_same_v<E, b16>);
};

template <class E> lanes round_bf16(lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; }

lanes one() { return lanes(1.0f); }
constexpr float ln2 = 0.6931472f;

struct sqrt_from_input : gradient_rule<VELTArithmeticSqrt, single_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes dy) {
    return round_unless_overflow<E>(inverse_sqrt(x)) * (dy * lanes(0.5f));
  }
};
struct sqrt_from_output : gradient_rule<VELTArithmeticSqrt, single_rounding::bf16, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes dy) { return dy * lanes(0.5f) / y; }
};
struct rsqrt_from_input : gradient_rule<VELTArithmeticRsqrt, single_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes dy) {
    return round_unless_overflow<E>(inverse_sqrt(x)) * (dy * lanes(-0.5f)) / x;
  }
};
struct rsqrt_from_output : gradient_rule<VELTArithmeticRsqrt, single_rounding::bf16, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes dy) { return dy * y * y * y * lanes(-0.5f); }
};
struct sin_from_input : gradient_rule<VELTArithmeticSin, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return cos(x) * dy; }
};
struct cos_from_input : gradient_rule<VELTArithmeticCos, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return sin(x) * -dy; }
};
struct tan_from_input : gradient_rule<VELTArithmeticTan, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) {
    const V inverse_cos = V(1.0f) / cos(x);
    return dy * inverse_cos * inverse_cos;
  }
};
struct asin_from_input : gradient_rule<VELTArithmeticAsin, single_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes dy) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(one() - x * x))) * dy;
  }
};
struct acos_from_input : gradient_rule<VELTArithmeticAcos, single_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes dy) { return asin_from_input::compute<E>(x, -dy); }
};
struct atan_from_input : gradient_rule<VELTArithmeticAtan, single_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes dy) { return dy / (x * x + one()); }
};
struct sinh_from_input : gradient_rule<VELTArithmeticSinh, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return cosh(x) * dy; }
};
struct cosh_from_input : gradient_rule<VELTArithmeticCosh, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return sinh(x) * dy; }
};
struct tanh_from_output : gradient_rule<VELTArithmeticTanh, single_rounding::bf16, forward_operand::output> {
  template <class E, class V> static V compute(V y, V dy) { return (V(1.0f) - y * y) * dy; }
};
struct tanh_from_input : gradient_rule<VELTArithmeticTanh, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) {
    return tanh_from_output::compute<E>(tanh_nearest(x), dy);
  }
};
struct asinh_from_input : gradient_rule<VELTArithmeticAsinh, single_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes dy) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(x * x + one()))) * dy;
  }
};
struct acosh_from_input : gradient_rule<VELTArithmeticAcosh, single_rounding::bf16> {
  template <class E>
  static lanes compute(lanes x, lanes dy) {
    return round_unless_overflow<E>(inverse_sqrt(round_unless_overflow<E>(x * x - one()))) * dy;
  }
};
struct atanh_from_input : gradient_rule<VELTArithmeticAtanh, single_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes dy) { return dy / (one() - x * x); }
};
struct exp_from_input : gradient_rule<VELTArithmeticExp, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return exp_floor(x) * dy; }
};
struct exp_from_output : gradient_rule<VELTArithmeticExp, single_rounding::never, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes dy) { return dy * y; }
};
// Returns ln 2, rounded to fp16 for gradients of fp16 elements.
template <class E> float rounded_ln2() { return std::is_same_v<E, f16> ? to_float(to_half(ln2)) : ln2; }
struct exp2_from_input : gradient_rule<VELTArithmeticExp2, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) { return exp2(x) * (dy * V(rounded_ln2<E>())); }
};
struct exp2_from_output : gradient_rule<VELTArithmeticExp2, single_rounding::always, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes dy) { return dy * lanes(ln2) * y; }
};
struct log_from_input : gradient_rule<VELTArithmeticLog> {
  template <class E> static lanes compute(lanes x, lanes dy) { return dy / x; }
};
struct log2_from_input : gradient_rule<VELTArithmeticLog2, single_rounding::always> {
  template <class E> static lanes compute(lanes x, lanes dy) { return dy / (x * lanes(rounded_ln2<E>())); }
};
struct abs_from_input : gradient_rule<VELTArithmeticAbs> {
  template <class E> static lanes compute(lanes x, lanes dy) {
    return and_not(x == lanes(0.0f), sign_bit(x) | one()) * dy;
  }
};
struct negate_gradient : gradient_rule<VELTArithmeticNegate, single_rounding::never, forward_operand::none> {
  template <class E> static lanes compute(lanes, lanes dy) { return -dy; }
};
struct recip_from_input : gradient_rule<VELTArithmeticRecip> {
  template <class E> static lanes compute(lanes x, lanes dy) { return -dy / round_bf16<E>(x * x); }
};
struct recip_from_output : gradient_rule<VELTArithmeticRecip, single_rounding::never, forward_operand::output> {
  template <class E> static lanes compute(lanes y, lanes dy) { return round_bf16<E>(-dy * y) * y; }
};
struct square_from_input : gradient_rule<VELTArithmeticSquare, single_rounding::bf16> {
  template <class E> static lanes compute(lanes x, lanes dy) { return (x + x) * dy; }
};
struct erf_from_input : gradient_rule<VELTArithmeticErf, single_rounding::always> {
  template <class E, class V> static V compute(V x, V dy) {
    constexpr float two_by_sqrt_pi = 1.1283792f;
    return exp_floor(-x * x) * V(two_by_sqrt_pi) * dy;
  }
};

// Gradients are computed in fp32, in chunks of 256 elements. Functions that all gradient rules share then write the
// chunks.
constexpr size_t chunk_size = 256;                // must be a multiple of 16
template <class E>
using gradient_function = void (*)(float* out, const typename E::type* x, const typename E::type* dy, size_t n);

// How a gradient is rounded that is added to the old one: only the sum is rounded, or the gradient is rounded before.
enum class sum_rounding { once, twice };

// Writes the sums of a chunk of gradients and the old ones.
template <class Out, class OldGradients>
void store_gradient_sums(typename Out::type* out, const contiguous_reader<f32>& new_gradients,
                         const OldGradients& old_gradients, size_t n, sum_rounding rounding) {
  const auto add = [](lanes old_gradient, lanes gradient) { return old_gradient + gradient; };
  const auto round_and_add = [](lanes old_gradient, lanes gradient) { return old_gradient + Out::round(gradient); };
  if (rounding == sum_rounding::once) transform_blocks<Out>(out, n, add, old_gradients, new_gradients);
  else transform_blocks<Out>(out, n, round_and_add, old_gradients, new_gradients);
}

// Writes a chunk of gradients. `Out` is the element type, or f32 for sums over several runs, which aren't rounded.
template <class Out>
void store_gradient_chunk(typename Out::type* out, const float* gradients, size_t n, gradient_mode mode,
                          sum_rounding rounding) {
  const contiguous_reader<f32> new_gradients{gradients};
  switch (mode) {
    case gradient_mode::store:
      return transform_blocks<Out>(out, n, [](lanes gradient) { return gradient; }, new_gradients);
    case gradient_mode::add:
      return store_gradient_sums<Out>(out, new_gradients, contiguous_reader<Out>{out}, n, rounding);
    case gradient_mode::add_to_zero:
      return store_gradient_sums<Out>(out, new_gradients, zero_reader{}, n, rounding);
  }
}

// Returns the first element of a run whose gradient is rounded once by rules that `rounds_once` (see
// `single_rounding`).
size_t find_single_rounding_begin(size_t n) {
  if (n % 16 == 0) return n;
  return n < 16 ? 0 : n - 16;
}

// Writes the gradients of n contiguous elements. `dst` tells where and how to write them. A gradient that is added to
// an old one is usually rounded twice, before and after the addition. With `rounds_once`, the last elements of a run,
// or all elements of a short run, are only rounded after it (see `single_rounding`).
template <class E>
void write_unary_gradients(gradient_function<E> compute_chunk, bool rounds_once, const gradient& dst,
                           const void* x_or_y, const void* delta, size_t n) {
  const auto* const x = static_cast<const typename E::type*>(x_or_y);
  const auto* const dy = static_cast<const typename E::type*>(delta);
  const size_t single_rounding_begin = rounds_once ? find_single_rounding_begin(n) : n;
  // All elements of a chunk are rounded alike, so a chunk ends where the rounding changes.
  size_t i = 0;
  while (i < n) {
    const sum_rounding rounding = i < single_rounding_begin ? sum_rounding::twice : sum_rounding::once;
    const size_t end = rounding == sum_rounding::twice ? single_rounding_begin : n;
    const size_t count = std::min(chunk_size, end - i);
    float gradients[chunk_size];
    compute_chunk(gradients, x + i, dy + i, count);
    if (dst.is_fp32)
      store_gradient_chunk<f32>(static_cast<float*>(dst.data) + i, gradients, count, dst.mode, sum_rounding::once);
    else
      store_gradient_chunk<E>(static_cast<typename E::type*>(dst.data) + i, gradients, count, dst.mode, rounding);
    i += count;
  }
}

// Writes a chunk of gradients to strided elements of type T. The modes have separate loops, which are faster.
template <class T>
void store_strided_gradient_chunk(T* out, ptrdiff_t stride, const float* gradients, size_t n, gradient_mode mode) {
  const auto count = static_cast<ptrdiff_t>(n);
  switch (mode) {
    case gradient_mode::store:
      for (ptrdiff_t k = 0; k < count; ++k) out[k * stride] = from_float<T>(gradients[k]);
      return;
    case gradient_mode::add:
      for (ptrdiff_t k = 0; k < count; ++k) out[k * stride] = from_float<T>(to_float(out[k * stride]) + gradients[k]);
      return;
    case gradient_mode::add_to_zero:
      for (ptrdiff_t k = 0; k < count; ++k) out[k * stride] = from_float<T>(0.0f + gradients[k]);
      return;
  }
}

// Writes the gradients of n strided elements: copies x or y and dy to contiguous buffers, in chunks, and calls
// `compute_chunk`. `dst` tells where and how to write the gradients. `stride` has the strides of the gradients, of the
// forward operand (the input x or the output y), and of dy, the gradient of the output.
//
// With `rounds_once`, a gradient that is added to an old one isn't rounded before: only the sum is. fp32 destinations
// are for sums over several runs, which aren't rounded.
template <class E>
void write_strided_unary_gradients(gradient_function<E> compute_chunk, bool rounds_once, const gradient& dst,
                                   const void* x_or_y, const void* delta, size_t n, const ptrdiff_t* stride) {
  using type = typename E::type;
  const auto* const x = static_cast<const type*>(x_or_y);
  const auto* const dy = static_cast<const type*>(delta);
  for (size_t i = 0; i < n; i += chunk_size) {
    const size_t count = std::min(chunk_size, n - i);
    type packed_x[chunk_size], packed_dy[chunk_size];
    for (size_t k = 0; k < count; ++k) {
      packed_x[k] = x[static_cast<ptrdiff_t>(i + k) * stride[1]];
      packed_dy[k] = dy[static_cast<ptrdiff_t>(i + k) * stride[2]];
    }
    float gradients[chunk_size];
    compute_chunk(gradients, packed_x, packed_dy, count);
    const ptrdiff_t offset = static_cast<ptrdiff_t>(i) * stride[0];
    if (dst.is_fp32) {
      store_strided_gradient_chunk(static_cast<float*>(dst.data) + offset, stride[0], gradients, count, dst.mode);
      continue;
    }
    if (!rounds_once)
      for (size_t k = 0; k < count; ++k) gradients[k] = to_float(from_float<type>(gradients[k]));
    store_strided_gradient_chunk(static_cast<type*>(dst.data) + offset, stride[0], gradients, count, dst.mode);
  }
}

template <class E, class Rule> struct backward_kernel {
  static constexpr bool reads_operand = Rule::needed_operand != forward_operand::none;

  static void compute(float* out, const typename E::type* x, const typename E::type* dy, size_t n) {
    const auto apply = [](auto x, auto dy) { return Rule::template compute<E>(x, dy); };
    if constexpr (requires(unrolled_lanes v) { Rule::template compute<E>(v, v); })
      transform_with_narrow_tail<f32>(out, n, apply, contiguous_reader<E>{x}, contiguous_reader<E>{dy});
    else transform_blocks<f32>(out, n, apply, contiguous_reader<E>{x}, contiguous_reader<E>{dy});
  }
  // `write_unary_gradients` needs a valid pointer to a forward operand, even if the rule reads none. In this case, it
  // gets the pointer to the output's gradient.
  static void write_gradients(const gradient* dst, const void* const* in, const void* dy, size_t n) {
    const void* const operand = reads_operand ? in[0] : dy;
    write_unary_gradients<E>(compute, Rule::template rounds_once<E>, *dst, operand, dy, n);
  }
  static void write_strided_gradients(const gradient* dst, const void* const* in, const void* dy, size_t n,
                                      const ptrdiff_t* stride) {
    const void* const operand = reads_operand ? in[0] : dy;
    const ptrdiff_t dy_stride = stride[2];
    const ptrdiff_t strides[] = {stride[0], reads_operand ? stride[1] : dy_stride, dy_stride};
    write_strided_unary_gradients<E>(compute, Rule::template rounds_once<E>, *dst, operand, dy, n, strides);
  }
};

// The gradient of step functions, such as `floor`, is 0. In mode `add`, nothing is written.
template <class E, uint32_t function> struct zero_gradient_kernel {
  static constexpr uint32_t code = function;
  static void write_zeros(const gradient* dst, const void* const*, const void*, size_t n) {
    if (dst->mode != gradient_mode::add)
      std::memset(dst->data, 0, n * (dst->is_fp32 ? sizeof(float) : sizeof(typename E::type)));
  }
  static void write_strided_zeros(const gradient* dst, const void* const*, const void*, size_t n,
                                  const ptrdiff_t* stride) {
    if (dst->mode == gradient_mode::add) return;
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      if (dst->is_fp32) static_cast<float*>(dst->data)[i * stride[0]] = 0;
      else static_cast<typename E::type*>(dst->data)[i * stride[0]] = {};
    }
  }
};

template <class E, forward_operand source> struct functions {
  using entry_type = function_entry<arithmetic_backward_kernel>;
  template <class Rule>
  static constexpr entry_type entry = {
      Rule::code, {backward_kernel<E, Rule>::write_gradients, backward_kernel<E, Rule>::write_strided_gradients}};
  template <uint32_t code>
  static constexpr entry_type zero_entry = {
      code, {zero_gradient_kernel<E, code>::write_zeros, zero_gradient_kernel<E, code>::write_strided_zeros}};
  static constexpr entry_type entries[] = {
      entry<sqrt_from_input>, entry<rsqrt_from_input>, zero_entry<VELTArithmeticCeil>,
      zero_entry<VELTArithmeticFloor>, zero_entry<VELTArithmeticRound>, entry<sin_from_input>,
      entry<cos_from_input>, entry<tan_from_input>, entry<asin_from_input>,
      entry<acos_from_input>, entry<atan_from_input>, entry<sinh_from_input>,
      entry<cosh_from_input>, entry<tanh_from_input>, entry<asinh_from_input>,
      entry<acosh_from_input>, entry<atanh_from_input>, entry<exp_from_input>,
      entry<exp2_from_input>, entry<log_from_input>, entry<log2_from_input>,
      entry<abs_from_input>, zero_entry<VELTArithmeticSign>, entry<negate_gradient>,
      entry<recip_from_input>, entry<square_from_input>, entry<erf_from_input>};
};
template <class E> struct functions<E, forward_operand::output> {
  template <class Rule> static constexpr auto entry = functions<E, forward_operand::input>::template entry<Rule>;
  static constexpr function_entry<arithmetic_backward_kernel> entries[] = {
      entry<sqrt_from_output>, entry<rsqrt_from_output>, entry<tanh_from_output>,
      entry<exp_from_output>, entry<exp2_from_output>, entry<recip_from_output>};
};

}  // namespace

constinit const arithmetic_backward_kernels unary_backward_kernels[2] = {
    {functions<f32, forward_operand::input>::entries, functions<f16, forward_operand::input>::entries,
     functions<b16, forward_operand::input>::entries},
    {functions<f32, forward_operand::output>::entries, functions<f16, forward_operand::output>::entries,
     functions<b16, forward_operand::output>::entries}};

}  // namespace velt::VELT_ISA
