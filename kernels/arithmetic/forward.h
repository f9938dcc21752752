// Builds forward kernels from functors.
//
//   struct exp_op {
//     static float one(float x);       // optional: a single element, where it differs from longer runs
//     static lanes each(lanes x);      // eight at a time
//   };
//   forward<f16, exp_op, f16>::kernel  // from fp16 to fp16
//
// Functions of many steps are templates over the vector, and then run on several blocks side by side, those of one
// input that are derived from `few_registers` on twice as many. Templates derived from `few_steps` run on two, which
// short runs have. A functor derived from `on_bits` gets and gives the raw elements of its type.
#pragma once

#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/short_rows.h"

#include <type_traits>
#include <utility>

namespace velt::VELT_ISA {

struct on_bits {};

// Of functions with many steps, derived from `lengthy`, one loop serves whichever inputs stand still.
struct lengthy {};
template <class E> struct run_or_same {
  typename E::type copies[8];
  const typename E::type* data;
  size_t step;
  run_or_same(const void* from, bool still) : data(static_cast<const typename E::type*>(from)), step(!still) {
    if (!still) return;
    std::fill_n(copies, 8, *data);
    data = copies;
  }
  run_or_same(const run_or_same&) = delete;
  auto load(size_t i) const { return E::load(data + i * step); }
  auto load(size_t i, size_t n) const { return E::load(partial(data + i * step, n).raw); }
};

// Elements that lie apart, side by side. They are many, because a register that is loaded right after its elements were
// written one by one has to wait for them.
inline constexpr ptrdiff_t gathered_elements = 64;
template <class E> struct gathered {
  using type = typename E::type;
  type copies[gathered_elements];
  const type* data = copies;

  gathered(const type* x, ptrdiff_t stride, ptrdiff_t count) {
    if (stride == 1 && count == gathered_elements) {
      data = x;
      return;
    }
    ptrdiff_t i = 0;
    if constexpr (std::is_same_v<type, float>)
      if (stride > 1 && stride <= 4)                 // further apart, most of what is read would be in vain
        with_static_length(static_cast<size_t>(stride), [&](auto n) {
          for (; count - i > 16; i += 16) {          // the sixteenth row is whole, too, since another one follows
            sixteen_rows lines[n];
            transpose_rows(lines, x + i * stride);
            lines[0].store(copies + i);
          }
        });
    for (; i < count; ++i) copies[i] = x[i * stride];
    std::fill_n(copies + count, -count & 7, type{});
  }
  gathered(const gathered&) = delete;
};

template <class Out, class Op, class... In> class forward {
  static constexpr size_t inputs = sizeof...(In);
  static constexpr unsigned all = (1u << inputs) - 1;
  static constexpr bool tells_one = requires { &Op::one; };
  // Shorter runs are single elements.
  static constexpr size_t shortest_run = [] {
    if constexpr (requires { Op::shortest_run; }) return Op::shortest_run;
    else return size_t{tells_one ? 2 : 1};
  }();
  using type = typename Out::type;
  using indices = std::index_sequence_for<In...>;

  template <class E, bool still> static auto reader(const void* data) {
    const auto* elements = static_cast<const typename E::type*>(data);
    if constexpr (still) return broadcast<E>(elements);
    else return contiguous<E>{elements};
  }

  template <class E> static const typename E::type& element(const void* data, ptrdiff_t i) {
    return static_cast<const typename E::type*>(data)[i];
  }

  template <unsigned still>
  static constexpr ptrdiff_t unit_strides[4] = {1, !(still & 1), !(still >> 1 & 1), !(still >> 2 & 1)};

  // One element by the single form, or by the lanes when there is only one form.
  template <size_t... I> static type single(const void* const* in, std::index_sequence<I...>) {
    if constexpr (tells_one) {
      return from_float<type>(Op::one(to_float(element<In>(in[I], 0))...));
    } else {
      partial<type> result;
      Out::store(result.raw, Op::each(broadcast<In>(&element<In>(in[I], 0)).value...));
      return result.raw[0];
    }
  }

  static void combine(void* x, const ptrdiff_t* places, const void* in, ptrdiff_t step, size_t n) {
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      type& to = static_cast<type*>(x)[places[i]];
      const void* const both[] = {&to, static_cast<const type*>(in) + i * step};
      to = single(both, indices{});
    }
  }

  template <size_t... I>
  [[gnu::noinline]] static void run_any(type* out, const void* const* in, size_t n, unsigned still,
                                        std::index_sequence<I...>) {
    transform_blocks<Out>(out, n, [](auto... x) { return Op::each(x...); }, run_or_same<In>(in[I], still >> I & 1)...);
  }

  template <unsigned still, size_t... I>
  static void run_of(type* out, const void* const* in, size_t n, std::index_sequence<I...> all_inputs) {
    if (n == 0) return;
    if constexpr (still == all) {
      std::fill_n(out, n, single(in, all_inputs));
    } else {
      if (n < shortest_run) return singles_of(out, in, n, unit_strides<still>, all_inputs);
      const auto each = [](auto... x) { return Op::each(x...); };
      constexpr bool reads_lanes = (std::is_same_v<decltype(contiguous<In>{}.load(0)), lanes> && ...);
      if constexpr (std::is_base_of_v<lengthy, Op>)
        run_any(out, in, n, still, all_inputs);
      else if constexpr (std::is_base_of_v<few_steps, Op> && reads_lanes)
        transform_two_blocks<Out>(out, n, each, reader<In, (still >> I & 1) != 0>(in[I])...);
      else if constexpr (std::is_base_of_v<few_registers, Op>)
        transform_twice_unrolled_blocks<Out>(out, n, each, reader<In, false>(in[I])...);
      else if constexpr (reads_lanes && requires(unrolled_lanes x) { Op::each((static_cast<void>(I), x)...); })
        transform_unrolled_blocks<Out>(out, n, each, reader<In, (still >> I & 1) != 0>(in[I])...);
      else
        transform_blocks<Out>(out, n, each, reader<In, (still >> I & 1) != 0>(in[I])...);
    }
  }

  template <unsigned still> static void run_kernel(void* out, const void* const* in, size_t n) {
    run_of<still>(static_cast<type*>(out), in, n, indices{});
  }

  static void store_gathered(type* out, ptrdiff_t stride, ptrdiff_t count, const gathered<In>&... in) {
    type results[gathered_elements];
    type* const to = stride == 1 && count == gathered_elements ? out : results;
    for (ptrdiff_t i = 0; i < count; i += 8) Out::store(to + i, Op::each(In::load(in.data + i)...));
    for (ptrdiff_t i = 0; to != out && i < count; ++i) out[i * stride] = results[i];
  }

  template <size_t... I>
  static void singles_of(type* out, const void* const* in, size_t n, const ptrdiff_t* stride,
                         std::index_sequence<I...>) {
    if constexpr (shortest_run > 1) {
      for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i)
        out[i * stride[0]] = from_float<type>(Op::one(to_float(element<In>(in[I], i * stride[I + 1]))...));
    } else {
      for (ptrdiff_t i = 0, count; i < static_cast<ptrdiff_t>(n); i += count) {
        count = std::min<ptrdiff_t>(gathered_elements, static_cast<ptrdiff_t>(n) - i);
        store_gathered(out + i * stride[0], stride[0], count,
                       gathered<In>(&element<In>(in[I], i * stride[I + 1]), stride[I + 1], count)...);
      }
    }
  }

  template <unsigned constants>
  static void singles_kernel(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    if constexpr (shortest_run == 1) {                 // neighbours are a run, beside inputs that stand still
      unsigned still = constants;
      for (size_t i = 1; i <= inputs; ++i) still |= unsigned{stride[i] == 0} << (i - 1);
      const auto is_neighbour = [](ptrdiff_t step) { return step == 0 || step == 1; };
      if (stride[0] == 1 && still != all && std::all_of(stride + 1, stride + 1 + inputs, is_neighbour))
        return kernel_beside<constants>.run[still](out, in, n);
    }
    singles_of(static_cast<type*>(out), in, n, stride, indices{});
  }

  template <unsigned constants, unsigned... still>
  static constexpr arithmetic_kernel make(std::integer_sequence<unsigned, still...>) {
    arithmetic_kernel kernel{{run_kernel<still | constants>...}, singles_kernel<constants>};
    if constexpr (inputs == 2 && (std::is_same_v<type, typename In::type> && ...)) kernel.combine = combine;
    return kernel;
  }

 public:
  // The inputs that `constants` has bits for always stand still, whatever the caller says.
  template <unsigned constants>
  static constexpr arithmetic_kernel kernel_beside = make<constants>(std::make_integer_sequence<unsigned, all + 1>{});
  static constexpr arithmetic_kernel kernel = kernel_beside<0>;
};

// The same with only input 0 as a run: the others are constants.
template <class E, class Op, class... Constants> class forward_with_constants {
  static constexpr unsigned constants = ((1u << sizeof...(Constants)) - 1) << 1;
  static constexpr arithmetic_kernel whole = forward<E, Op, E, Constants...>::template kernel_beside<constants>;
  static void singles(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    const ptrdiff_t strides[4] = {stride[0], stride[1], 0, 0};
    whole.singles(out, in, n, strides);
  }

 public:
  static constexpr arithmetic_kernel kernel = {{whole.run[0], whole.run[1]}, singles};
};

// Tables of functors, each with its `code`, that read and write one type.
template <class E, class... Ops> struct unary_rows {
  template <class Op> using in = std::conditional_t<std::is_base_of_v<on_bits, Op>, raw<E>, E>;
  static constexpr function_row<arithmetic_kernel> rows[] = {{Ops::code, forward<E, Ops, in<Ops>>::kernel}...};
};
template <class E, class... Ops> struct binary_rows {
  template <class Op> using in = std::conditional_t<std::is_base_of_v<on_bits, Op>, raw<E>, E>;
  static constexpr function_row<arithmetic_kernel> rows[] = {{Ops::code, forward<E, Ops, in<Ops>, in<Ops>>::kernel}...};
};

}  // namespace velt::VELT_ISA
