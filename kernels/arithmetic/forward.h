// Creates kernels for elementwise functions from functors.
//
//   struct exp_op {
//     static float apply_single(float x);   // optional: for one element, if its result differs from that in a run
//     static lanes apply(lanes x);          // for eight elements
//   };
//   forward_kernel<f16, exp_op, f16>::kernel  // from fp16 to fp16
//
// If `apply` is a template, it also gets wider vectors, so that the loop is unrolled:
// - by default, as many registers as the processor has room for
// - twice as many, for functors with one input that are derived from `few_registers`
// - two, for functors that are derived from `few_steps`, so that short runs can use this loop, too
// - for functors that are derived from `narrow_tail`, the last elements of a run are always processed eight at a time
//
// Functors that are derived from `raw_bits` process elements without conversion to fp32.
#pragma once

#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/short_rows.h"

#include <type_traits>
#include <utility>

namespace velt::VELT_ISA {

struct raw_bits {};

// Base of functors whose compiled code is long. They have a single loop, which checks at run time which inputs are
// broadcast. Other functors have a separate loop for each combination of broadcast inputs.
struct many_steps {};

// Base of functors with two inputs that are so cheap that a kernel call takes longer than a short run. Their kernels
// also have a loop over several runs, `compute_runs`.
struct run_loop {};

// Reader for an input that is either contiguous or broadcast.
template <class E> struct contiguous_or_broadcast {
  typename E::type copies[8];                    // of a broadcast element
  const typename E::type* data;
  size_t stride;
  contiguous_or_broadcast(const void* elements, bool is_broadcast)
      : data(static_cast<const typename E::type*>(elements)), stride(is_broadcast ? 0 : 1) {
    if (!is_broadcast) return;
    std::fill_n(copies, 8, *data);
    data = copies;
  }
  contiguous_or_broadcast(const contiguous_or_broadcast&) = delete;
  auto load(size_t i) const { return E::load(data + i * stride); }
  auto load(size_t i, size_t n) const { return E::load(partial_block(data + i * stride, n).raw); }
};

// Copies strided elements to a contiguous buffer, up to 64 at a time. With fewer elements, vector loads from the buffer
// would have to wait for the stores of single elements just before.
inline constexpr ptrdiff_t max_packed_elements = 64;
template <class E> struct packed_elements {
  using type = typename E::type;
  type buffer[max_packed_elements];
  const type* data = buffer;

  packed_elements(const type* x, ptrdiff_t stride, ptrdiff_t count) {
    const bool is_packed = stride == 1 && count == max_packed_elements;
    if (is_packed) {
      data = x;
      return;
    }
    ptrdiff_t copied_count = 0;
    if constexpr (std::is_same_v<type, float>) copied_count = copy_groups_of_sixteen(x, stride, count);
    for (ptrdiff_t i = copied_count; i < count; ++i) buffer[i] = x[i * stride];
    const ptrdiff_t padding = -count & 7;            // completes the last vector of eight elements
    std::fill_n(buffer + count, padding, type{});
  }
  packed_elements(const packed_elements&) = delete;

 private:
  // Copies elements with a small stride, 16 at a time: loads all elements between them, too, and transposes them. With
  // a stride of 3, it loads 48 elements, and transposed[0] gets the elements 0, 3, 6 ... Returns the number of copied
  // elements. The last group is left out, because the elements after it might not exist.
  ptrdiff_t copy_groups_of_sixteen(const float* x, ptrdiff_t stride, ptrdiff_t count) {
    constexpr ptrdiff_t max_stride = 4;              // with a larger one, most of the loaded elements would be skipped
    if (stride <= 1 || stride > max_stride) return 0;
    ptrdiff_t i = 0;
    with_static_length(static_cast<size_t>(stride), [&](auto static_stride) {
      for (; count - i > 16; i += 16) {
        sixteen_lanes transposed[static_stride];
        transpose_rows(transposed, x + i * stride);
        transposed[0].store(buffer + i);
      }
    });
    return i;
  }
};

template <class Out, class Op, class... In> class forward_kernel {
  static constexpr size_t input_count = sizeof...(In);
  static constexpr unsigned all_inputs_mask = (1u << input_count) - 1;
  static constexpr bool has_apply_single = requires { &Op::apply_single; };
  // Runs shorter than this are computed element by element.
  static constexpr size_t min_run_length = [] {
    if constexpr (requires { Op::min_run_length; }) return Op::min_run_length;
    else return size_t{has_apply_single ? 2 : 1};
  }();
  using out_type = typename Out::type;
  using input_indices = std::index_sequence_for<In...>;
  // Whether the functor gets all inputs as fp32 vectors, instead of raw bits or integers.
  static constexpr bool loads_fp32_lanes = (std::is_same_v<decltype(contiguous_reader<In>{}.load(0)), lanes> && ...);
  template <class> using unrolled_input = unrolled_lanes;
  // Whether the functor gets two blocks of eight elements at a time.
  static constexpr bool computes_pairs = std::is_base_of_v<few_steps, Op> && loads_fp32_lanes;

  template <class E, bool is_broadcast> static auto make_reader(const void* data) {
    const auto* elements = static_cast<const typename E::type*>(data);
    if constexpr (is_broadcast) return broadcast_reader<E>(elements);
    else return contiguous_reader<E>{elements};
  }

  template <class E> static const typename E::type& element_at(const void* data, ptrdiff_t i) {
    return static_cast<const typename E::type*>(data)[i];
  }

  static constexpr bool is_broadcast(unsigned broadcast_mask, size_t input) {
    return (broadcast_mask >> input & 1) != 0;
  }
  // The strides of the output and the inputs of a run.
  template <unsigned broadcast_mask>
  static constexpr ptrdiff_t run_strides[4] = {1, is_broadcast(broadcast_mask, 0) ? 0 : 1,
                                               is_broadcast(broadcast_mask, 1) ? 0 : 1,
                                               is_broadcast(broadcast_mask, 2) ? 0 : 1};

  // Computes one element from the first element of each input, with `apply_single` if the functor has it, and otherwise
  // with `apply`.
  template <size_t... I> static out_type compute_element(const void* const* in, std::index_sequence<I...>) {
    if constexpr (has_apply_single) {
      return element_from_fp32<out_type>(Op::apply_single(element_to_fp32(element_at<In>(in[I], 0))...));
    } else {
      partial_block<out_type> result;
      Out::store(result.raw, Op::apply(broadcast_reader<In>(&element_at<In>(in[I], 0)).value...));
      return result.raw[0];
    }
  }

  static void scatter_update(void* out, const ptrdiff_t* indices, const void* in, ptrdiff_t in_stride, size_t n) {
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) {
      out_type& element = static_cast<out_type*>(out)[indices[i]];
      const void* const operands[] = {&element, static_cast<const out_type*>(in) + i * in_stride};
      element = compute_element(operands, input_indices{});
    }
  }

  template <size_t... I>
  [[gnu::noinline]] static void transform_with_runtime_broadcast(out_type* out, const void* const* in, size_t n,
                                                                 unsigned broadcast_mask, std::index_sequence<I...>) {
    transform_blocks<Out>(out, n, [](auto... x) { return Op::apply(x...); },
                          contiguous_or_broadcast<In>(in[I], is_broadcast(broadcast_mask, I))...);
  }

  // Applies the functor to a run, with the loop that suits the functor.
  template <class... Reader>
  [[gnu::always_inline]] static void transform_run(out_type* out, size_t n, const Reader&... readers) {
    const auto apply = [](auto... x) { return Op::apply(x...); };
    if constexpr (computes_pairs)
      transform_two_blocks<Out>(out, n, apply, readers...);
    else if constexpr (std::is_base_of_v<few_registers, Op>)
      transform_twice_unrolled_blocks<Out>(out, n, apply, readers...);
    else if constexpr (std::is_base_of_v<narrow_tail, Op>)
      transform_with_narrow_tail<Out>(out, n, apply, readers...);
    else if constexpr (loads_fp32_lanes && requires { Op::apply(std::declval<unrolled_input<In>>()...); })
      transform_unrolled_blocks<Out>(out, n, apply, readers...);
    else
      transform_blocks<Out>(out, n, apply, readers...);
  }

  template <unsigned broadcast_mask, size_t... I>
  static void compute_contiguous(out_type* out, const void* const* in, size_t n, std::index_sequence<I...> all_inputs) {
    if (n == 0) return;
    if constexpr (broadcast_mask == all_inputs_mask) {
      std::fill_n(out, n, compute_element(in, all_inputs));
    } else {
      if (n < min_run_length) return compute_strided_elements(out, in, n, run_strides<broadcast_mask>, all_inputs);
      if constexpr (std::is_base_of_v<many_steps, Op>)
        transform_with_runtime_broadcast(out, in, n, broadcast_mask, all_inputs);
      else
        transform_run(out, n, make_reader<In, is_broadcast(broadcast_mask, I)>(in[I])...);
    }
  }

  template <unsigned broadcast_mask> static void compute_elements(void* out, const void* const* in, size_t n) {
    compute_contiguous<broadcast_mask>(static_cast<out_type*>(out), in, n, input_indices{});
  }

  // Computes a run of at least eight elements. The last eight are a block of their own, which may overlap the elements
  // before, so that no vector is partial. The output may overwrite an input, so this block is computed before the last
  // whole vector is stored. It isn't computed earlier, because large inputs are prefetched best if they are read in
  // order.
  template <class... Reader>
  [[gnu::always_inline]] static void compute_overlapping_blocks(out_type* out, size_t n, const Reader&... in) {
    constexpr size_t vector_length = computes_pairs ? 16 : 8;
    const auto compute_vector = [&](size_t i) {
      if constexpr (computes_pairs) store_blocks<Out>(out + i, Op::apply(load_blocks<twice<lanes>>(in, i)...));
      else Out::store(out + i, Op::apply(in.load(i)...));
    };
    const size_t tail_begin = (n - 1) / vector_length * vector_length;
    for (size_t i = 0; i + vector_length < tail_begin; i += vector_length) compute_vector(i);
    const auto last_block = Op::apply(in.load(n - 8)...);
    if (tail_begin != 0) compute_vector(tail_begin - vector_length);
    if (n - tail_begin > 8) Out::store(out + tail_begin, Op::apply(in.load(tail_begin)...));
    Out::store(out + n - 8, last_block);
  }

  template <unsigned broadcast_mask, size_t... I>
  static void compute_each_run(out_type* out, const void* const* in, size_t n, size_t run_count,
                               const ptrdiff_t* run_stride, std::index_sequence<I...>) {
    // Copies, because the loop would load the originals again after each store.
    const void* const inputs[] = {in[I]...};
    const ptrdiff_t strides[] = {run_stride[0], run_stride[I + 1]...};
    for (ptrdiff_t run = 0; run < static_cast<ptrdiff_t>(run_count); ++run)
      compute_overlapping_blocks(
          out + run * strides[0], n,
          make_reader<In, is_broadcast(broadcast_mask, I)>(&element_at<In>(inputs[I], run * strides[I + 1]))...);
  }
  template <unsigned broadcast_mask>
  static void compute_runs(void* out, const void* const* in, size_t n, size_t run_count, const ptrdiff_t* run_stride) {
    compute_each_run<broadcast_mask>(static_cast<out_type*>(out), in, n, run_count, run_stride, input_indices{});
  }

  // Computes up to 64 elements from packed inputs. The output may be strided.
  static void compute_packed(out_type* out, ptrdiff_t stride, ptrdiff_t count, const packed_elements<In>&... in) {
    const bool can_store_directly = stride == 1 && count == max_packed_elements;
    out_type results[max_packed_elements];
    out_type* const packed_out = can_store_directly ? out : results;
    for (ptrdiff_t i = 0; i < count; i += 8) Out::store(packed_out + i, Op::apply(In::load(in.data + i)...));
    // Runs of 10 to 50 16-bit elements can take twice as long if this tests `can_store_directly` instead.
    if (packed_out == out) return;
    for (ptrdiff_t i = 0; i < count; ++i) out[i * stride] = results[i];
  }

  // Computes f(in[0][i], in[1][i], ...) for n elements with any stride. `stride` has the stride of the output and then
  // those of the inputs.
  //
  // Some functions have other results for single elements (`apply_single`) than for runs of contiguous elements, and
  // strided elements count as single ones. For all other functions, the elements are copied to contiguous buffers, up
  // to 64 at a time, and computed as vectors.
  template <size_t... I>
  static void compute_strided_elements(out_type* out, const void* const* in, size_t n, const ptrdiff_t* stride,
                                       std::index_sequence<I...>) {
    const auto element_count = static_cast<ptrdiff_t>(n);
    constexpr bool are_single_elements_different = min_run_length > 1;
    if constexpr (are_single_elements_different) {
      for (ptrdiff_t i = 0; i < element_count; ++i) {
        const float result = Op::apply_single(element_to_fp32(element_at<In>(in[I], i * stride[I + 1]))...);
        out[i * stride[0]] = element_from_fp32<out_type>(result);
      }
    } else {
      for (ptrdiff_t i = 0; i < element_count; i += max_packed_elements) {
        const ptrdiff_t count = std::min(max_packed_elements, element_count - i);
        compute_packed(out + i * stride[0], stride[0], count,
                       packed_elements<In>(&element_at<In>(in[I], i * stride[I + 1]), stride[I + 1], count)...);
      }
    }
  }

  // Whether strided elements are a run, because the output is contiguous, and each input is contiguous or broadcast.
  static bool is_run(const ptrdiff_t* stride) {
    if (stride[0] != 1) return false;
    const auto is_contiguous_or_broadcast = [](ptrdiff_t s) { return s == 0 || s == 1; };
    return std::all_of(stride + 1, stride + 1 + input_count, is_contiguous_or_broadcast);
  }

  template <unsigned constant_mask>
  static void compute_strided_or_contiguous(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    if constexpr (min_run_length == 1) {
      unsigned broadcast_mask = constant_mask;
      for (size_t i = 0; i < input_count; ++i)
        if (stride[i + 1] == 0) broadcast_mask |= 1u << i;
      if (broadcast_mask != all_inputs_mask && is_run(stride))
        return kernel_with_constants<constant_mask>.compute_elements[broadcast_mask](out, in, n);
    }
    compute_strided_elements(static_cast<out_type*>(out), in, n, stride, input_indices{});
  }

  template <unsigned constant_mask, unsigned... broadcast_mask>
  static constexpr arithmetic_kernel make_kernel(std::integer_sequence<unsigned, broadcast_mask...>) {
    arithmetic_kernel kernel{{compute_elements<broadcast_mask | constant_mask>...},
                             compute_strided_or_contiguous<constant_mask>};
    if constexpr (input_count == 2 && (std::is_same_v<out_type, typename In::type> && ...))
      kernel.scatter_update = scatter_update;
    if constexpr (std::is_base_of_v<run_loop, Op>) {
      kernel.compute_runs[0] = compute_runs<0>;
      kernel.compute_runs[1] = compute_runs<1>;
      kernel.compute_runs[2] = compute_runs<2>;
    }
    return kernel;
  }

 public:
  // Kernel for functions with constants: input j is always broadcast if bit j of `constant_mask` is set, whichever
  // entry of `compute_elements` is called.
  template <unsigned constant_mask>
  static constexpr arithmetic_kernel kernel_with_constants =
      make_kernel<constant_mask>(std::make_integer_sequence<unsigned, all_inputs_mask + 1>{});
  static constexpr arithmetic_kernel kernel = kernel_with_constants<0>;
};

// Kernel for functions whose input 0 is a run, and whose other inputs are constants.
template <class E, class Op, class... Constants> class forward_kernel_with_constants {
  static constexpr unsigned constant_mask = ((1u << sizeof...(Constants)) - 1) << 1;
  static constexpr arithmetic_kernel general_kernel =
      forward_kernel<E, Op, E, Constants...>::template kernel_with_constants<constant_mask>;
  static void compute_strided(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    const ptrdiff_t strides[4] = {stride[0], stride[1], 0, 0};
    general_kernel.compute_strided(out, in, n, strides);
  }

 public:
  static constexpr arithmetic_kernel kernel = {{general_kernel.compute_elements[0], general_kernel.compute_elements[1]},
                                               compute_strided};
};

// Tables of kernels for functors that have a `code`. The element type E is that of inputs and output.
template <class E, class... Ops> struct unary_table {
  template <class Op> using input_reader = std::conditional_t<std::is_base_of_v<raw_bits, Op>, raw<E>, E>;
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      {Ops::code, forward_kernel<E, Ops, input_reader<Ops>>::kernel}...};
};
template <class E, class... Ops> struct binary_table {
  template <class Op> using input_reader = std::conditional_t<std::is_base_of_v<raw_bits, Op>, raw<E>, E>;
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      {Ops::code, forward_kernel<E, Ops, input_reader<Ops>, input_reader<Ops>>::kernel}...};
};

}  // namespace velt::VELT_ISA
