// Loops that compute the gradients of functions with two and three inputs. A run is a range of contiguous elements. One
// pass over a run computes the gradients of all inputs. Each gradient is stored, added to the old one, or summed over
// the run. The order of a sum depends only on the length of the run.
//
//   struct mul_gradient : gradient_formula<2> {
//     // Returns the gradient of input j.
//     template <size_t j, class E> static lanes compute_input_gradient(const operand_block<E>& v);
//   };
#pragma once

#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/bounded.h"

#include <array>
#include <utility>

namespace velt::VELT_ISA {

// Eight elements of each operand of a gradient: up to two forward inputs a and b, and the gradient dy of the output.
// The elements are not converted to fp32, because many gradients are just copies. If input a is a condition, it is a
// bit mask.
template <class E> struct operand_block {
  typename E::raw a, b, dy;
  bool is_single_element = false;                       // whether each element is computed like a run of one element
};

// Base of gradient formulas. The forward function has `input_count` inputs. Inputs from `first_input` to `inputs_end` -
// 1 have gradients.
template <size_t input_count, size_t first_input = 0, size_t inputs_end = input_count> struct gradient_formula {
  static constexpr size_t count = input_count, first_gradient = first_input, gradients_end = inputs_end;
  static constexpr bool has_condition = false;          // whether input 0 is the condition of a `select`
};
constexpr size_t max_gradients = 3;

// Eight gradients in two forms: `elements` has the element type, and `fp32_values` are added to sums. For fp16,
// `fp32_values` aren't rounded to fp16, because a gradient too large for fp16 would make the sum infinite, even if the
// sum isn't too large.
template <class E> struct gradient_block {
  typename E::raw elements;
  lanes fp32_values;

  gradient_block() = default;
  gradient_block(lanes x) : elements(E::from_fp32(x)), fp32_values(std::is_same_v<E, f16> ? x : rounded_values()) {}
  gradient_block(word_lanes x) : elements(x), fp32_values(rounded_values()) {}
  lanes rounded_values() const { return E::to_fp32(elements); }
};

// An operand of a run: contiguous elements (stride 1), or eight copies of a broadcast element (stride 0).
struct run_operand {
  const void* data;
  size_t stride = 1;
  template <class P> auto load(size_t i, size_t n) const {
    const auto* elements = static_cast<const typename P::type*>(data) + i * stride;
    return n == 8 ? P::load(elements) : P::load(partial_block(elements, n).raw);
  }
};
struct run_operands {
  run_operand a, b, dy;
};

// Functions that are compiled for each gradient formula. All other code is compiled once per element type.
template <class E> struct gradient_loops {
  size_t input_count, first_gradient, gradients_end;    // see `gradient_formula`
  bool has_condition;
  // Computes the gradients of n elements, from element i on, where n is at most 8. Inputs whose `gradient::data` is
  // null are skipped.
  void (*compute_block)(const gradient* gradients, const run_operands& in, size_t i, size_t n, bool is_single_element,
                        gradient_block<E>* gradient_blocks);
  // Stores the gradients of a whole run. Only used if all gradients have mode `store` and none is a sum, which is the
  // most frequent case.
  void (*store_gradients)(const gradient* gradients, const run_operands& in, size_t n);
  // Writes the gradients of the first `element_count` elements, or adds them to `sums`. `element_count` is a multiple
  // of 16.
  void (*write_blocks)(const gradient* gradients, const run_operands& in, size_t element_count, lanes (*sums)[2]);
};

template <class Out, class V> void store_block(typename Out::type* out, V x, size_t n) {
  if (n == 8) return Out::store(out, x);
  partial_block<typename Out::type> block;
  Out::store(block.raw, x);
  block.copy_to(out, n);
}

template <class E, class Formula> class formula_loops {
  using type = typename E::type;
  using first_input = std::conditional_t<Formula::has_condition, mask_of<E>, raw<E>>;
  static constexpr size_t gradients_end = Formula::gradients_end;

  static operand_block<E> load_block(const run_operands& in, size_t i, size_t n = 8) {
    return {in.a.load<first_input>(i, n), in.b.load<raw<E>>(i, n), in.dy.load<raw<E>>(i, n)};
  }
  template <class F> static void for_each_gradient(F process_gradient) {
    [&]<size_t... j>(std::index_sequence<j...>) {
      ([&] {
        if constexpr (j >= Formula::first_gradient) process_gradient(std::integral_constant<size_t, j>{});
      }(), ...);
    }(std::make_index_sequence<gradients_end>{});
  }
  template <size_t j> static auto compute_gradient(const operand_block<E>& block) {
    return Formula::template compute_input_gradient<j, E>(block);
  }

  static void compute_block(const gradient* gradients, const run_operands& in, size_t i, size_t n,
                            bool is_single_element, gradient_block<E>* results) {
    operand_block<E> block = load_block(in, i, n);
    block.is_single_element = is_single_element;
    for_each_gradient([&](auto j) {
      if (gradients[j].data) results[j] = compute_gradient<j>(block);
    });
  }

  static void store_gradients(const gradient* gradients, const run_operands& operands, size_t n) {
    const run_operands in = operands;                   // a local copy stays in registers, because its address isn't
                                                        // passed on
    type* out[gradients_end] = {};
    typename E::raw last_gradients[gradients_end] = {};   // computed before anything is written, since outputs may
                                                          // alias operands
    const size_t last_block_size = std::min<size_t>(8, n), last_block_start = n - last_block_size;
    const operand_block<E> last_operands = load_block(in, last_block_start, last_block_size);
    for_each_gradient([&](auto j) {
      out[j] = static_cast<type*>(gradients[j].data);
      if (out[j]) last_gradients[j] = gradient_block<E>(compute_gradient<j>(last_operands)).elements;
    });
#pragma GCC unroll 2
    for (size_t i = 0; i < last_block_start; i += 8) {
      const operand_block<E> block = load_block(in, i);
      for_each_gradient([&](auto j) {
        if (out[j]) E::store(out[j] + i, compute_gradient<j>(block));
      });
    }
    for_each_gradient([&](auto j) {
      if (out[j]) store_block<E>(out[j] + last_block_start, last_gradients[j], last_block_size);
    });
  }

  // What to do with the gradients of an input. Derived from `gradient` before the loop, so that the loop has few
  // comparisons.
  enum class output_kind : uint8_t { none, store, add, sum, fp32 };
  static output_kind output_kind_of(const gradient& dst) {
    if (!dst.data) return output_kind::none;
    if (dst.is_single_element) return output_kind::sum;
    if (dst.is_fp32 && !std::is_same_v<E, f32>) return output_kind::fp32;
    return dst.mode == gradient_mode::store ? output_kind::store : output_kind::add;
  }

  static void write_blocks(const gradient* gradients, const run_operands& operands, size_t element_count,
                           lanes (*sums)[2]) {
    const run_operands in = operands;
    output_kind output_kinds[gradients_end] = {};
    void* data[gradients_end] = {};
    bool accumulates[gradients_end] = {}, overwrites[gradients_end] = {};
    // Two partial sums for each gradient are updated alternately, which hides the latency of additions. `next_sum` gets
    // the next eight gradients.
    lanes next_sum[gradients_end] = {}, latest_sum[gradients_end] = {};
    for_each_gradient([&](auto j) {
      output_kinds[j] = output_kind_of(gradients[j]), data[j] = gradients[j].data;
      accumulates[j] = gradients[j].mode == gradient_mode::add,
      overwrites[j] = gradients[j].mode == gradient_mode::store;
      next_sum[j] = sums[j][0], latest_sum[j] = sums[j][1];
    });
#pragma GCC unroll 2
    for (size_t i = 0; i < element_count; i += 8) {
      const operand_block<E> block = load_block(in, i);
      for_each_gradient([&](auto j) {
        if (output_kinds[j] == output_kind::none) return;
        const gradient_block<E> new_gradients = compute_gradient<j>(block);
        type* const out = static_cast<type*>(data[j]) + i;
        if (output_kinds[j] == output_kind::store) {
          E::store(out, new_gradients.elements);
        } else if (output_kinds[j] == output_kind::sum) {
          const lanes sum = next_sum[j] + new_gradients.fp32_values;
          next_sum[j] = latest_sum[j], latest_sum[j] = sum;
        } else if (output_kinds[j] == output_kind::add) {
          E::store(out, new_gradients.rounded_values() + (accumulates[j] ? E::load(out) : lanes(0.0f)));
        } else {
          float* const fp32_out = static_cast<float*>(data[j]) + i;
          if (overwrites[j]) new_gradients.fp32_values.store(fp32_out);
          else (new_gradients.fp32_values + (accumulates[j] ? lanes::load(fp32_out) : lanes(0.0f))).store(fp32_out);
        }
      });
    }
    for_each_gradient([&](auto j) { sums[j][0] = next_sum[j], sums[j][1] = latest_sum[j]; });
  }

 public:
  static constexpr gradient_loops<E> loops = {
      Formula::count, Formula::first_gradient, gradients_end, Formula::has_condition, compute_block, store_gradients,
      write_blocks};
};

// Writes the first n of eight gradients. Lanes that aren't set in `unwritten_lanes` were written before, and keep their
// values, except that -0 can become +0. In mode `add_to_zero`, the old values of the lanes in `unwritten_lanes` are
// ignored.
template <class E>
void write_masked_gradient_block(const gradient& dst, size_t i, size_t n, const gradient_block<E>& block,
                                 lanes unwritten_lanes) {
  const auto write_block = [&]<class Out>(std::type_identity<Out>, auto elements, lanes values) {
    auto* const out = static_cast<typename Out::type*>(dst.data) + i;
    if (dst.mode != gradient_mode::store) {
      const lanes old = n == 8 ? Out::load(out) : Out::load(partial_block(out, n).raw);
      elements = Out::from_fp32((values & unwritten_lanes) +
                                (dst.mode == gradient_mode::add ? old : and_not(unwritten_lanes, old)));
    }
    store_block<Out>(out, elements, n);
  };
  if (dst.is_fp32) write_block(std::type_identity<f32>{}, block.fp32_values, block.fp32_values);
  else write_block(std::type_identity<E>{}, block.elements, block.rounded_values());
}

// Writes the gradient of a single element: `rounded_gradient` if the gradients have the element type, and
// `fp32_gradient` if they are fp32.
template <class E>
void write_single_gradient(const gradient& dst, ptrdiff_t i, typename E::type rounded_gradient, float fp32_gradient) {
  const auto old_value = [&](auto old) { return dst.mode == gradient_mode::add ? to_float(old) : 0.0f; };
  if (dst.is_fp32) {
    float& element = static_cast<float*>(dst.data)[i];
    element = dst.mode == gradient_mode::store ? fp32_gradient : fp32_gradient + old_value(element);
  } else {
    typename E::type& element = static_cast<typename E::type*>(dst.data)[i];
    element = dst.mode == gradient_mode::store
                  ? rounded_gradient
                  : from_float<typename E::type>(to_float(rounded_gradient) + old_value(element));
  }
}

// Adds up the first `partial_sum_count` partial sums in pairs, and writes the total.
template <class E> void write_summed_gradient(const gradient& dst, const lanes (&sums)[2], size_t partial_sum_count) {
  float partial_sums[16];
  sums[0].store(partial_sums), sums[1].store(partial_sums + 8);
  for (size_t half_count = partial_sum_count / 2; half_count; half_count /= 2)
    for (size_t k = 0; k < half_count; ++k) partial_sums[k] += partial_sums[k + half_count];
  write_single_gradient<E>(dst, 0, from_float<typename E::type>(partial_sums[0]), partial_sums[0]);
}

// Writes the gradients of n strided elements, each computed like a run of one element.
template <class E>
[[gnu::noinline]] void write_strided_gradients(const gradient_loops<E>& loops, const gradient* gradients,
                                               const void* const* in, const void* dy, size_t n,
                                               const ptrdiff_t* stride) {
  using type = typename E::type;
  for (ptrdiff_t i = 0, count; i < static_cast<ptrdiff_t>(n); i += count) {
    count = std::min<ptrdiff_t>(8, static_cast<ptrdiff_t>(n) - i);
    boolean condition[8] = {};
    type a[8] = {}, b[8] = {}, packed_dy[8] = {};
    const auto copy_strided = [&]<class T>(T(&out)[8], const void* data, ptrdiff_t operand_stride) {
      for (ptrdiff_t k = 0; data && k < count; ++k) out[k] = static_cast<const T*>(data)[(i + k) * operand_stride];
    };
    if (loops.has_condition) copy_strided(condition, in[0], stride[loops.input_count]);
    else copy_strided(a, in[0], stride[loops.input_count]);
    copy_strided(b, in[1], stride[loops.input_count + 1]), copy_strided(packed_dy, dy, stride[2 * loops.input_count]);
    gradient_block<E> gradient_blocks[max_gradients];
    loops.compute_block(gradients, {{loops.has_condition ? static_cast<const void*>(condition) : a}, {b}, {packed_dy}},
                        0, 8, true, gradient_blocks);
    type rounded_gradients[max_gradients][8];
    float fp32_gradients[max_gradients][8];
    for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j)
      if (gradients[j].data)
        E::store(rounded_gradients[j], gradient_blocks[j].elements),
            gradient_blocks[j].fp32_values.store(fp32_gradients[j]);
    for (ptrdiff_t k = 0; k < count; ++k)
      for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j)
        if (gradients[j].data)
          write_single_gradient<E>(gradients[j], (i + k) * stride[j], rounded_gradients[j][k], fp32_gradients[j][k]);
  }
}

template <class E>
[[gnu::noinline]] void write_gradients_of_run(const gradient_loops<E>& loops, const gradient* gradients,
                                              const void* const* in, const void* dy, size_t n) {
  if (n <= 1) {
    static constexpr ptrdiff_t zero_strides[7] = {};
    return write_strided_gradients(loops, gradients, in, dy, n, zero_strides);
  }
  gradient local_gradients[max_gradients];              // stores can't alias this local copy
  std::copy_n(gradients, loops.input_count, local_gradients);
  boolean condition[8];
  typename E::type copies[3][8];
  const auto make_operand = []<class T>(const void* data, bool is_single_element, T(&repeated)[8]) -> run_operand {
    if (data && !is_single_element) return {data};
    std::fill_n(repeated, 8, data ? *static_cast<const T*>(data) : T{});
    return {repeated, 0};
  };
  const run_operands operands{
      loops.has_condition ? make_operand(in[0], local_gradients[0].is_single_element, condition)
                          : make_operand(in[0], local_gradients[0].is_single_element, copies[0]),
      make_operand(in[1], local_gradients[1].is_single_element, copies[1]), make_operand(dy, false, copies[2])};

  bool only_stores = true, has_sums = false;
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!local_gradients[j].data) continue;
    has_sums = has_sums || local_gradients[j].is_single_element;
    only_stores = only_stores && !local_gradients[j].is_single_element &&
                  local_gradients[j].mode == gradient_mode::store &&
                  (!local_gradients[j].is_fp32 || std::is_same_v<E, f32>);
  }
  if (only_stores) return loops.store_gradients(local_gradients, operands, n);
  lanes sums[max_gradients][2] = {};
  if (!has_sums && n % 16 == 0) return loops.write_blocks(local_gradients, operands, n, sums);

  // The loop processes `elements_per_step` elements at a time, up to `loop_end`. One more step processes the last
  // elements of the run, and overlaps the loop by `overlap` elements. Its gradients are computed first, before anything
  // is written, because outputs may alias operands. `unwritten_lanes` selects the gradients that the loop doesn't
  // write.
  const size_t elements_per_step = n <= 4    ? 2
                                   : n <= 8  ? 4
                                   : n <= 16 ? 8
                                             : 16,
               elements_per_block = std::min<size_t>(elements_per_step, 8),
               blocks_per_step = elements_per_step / elements_per_block, last_step_begin = n - elements_per_step,
               loop_end = elements_per_step * std::max<size_t>(1, (n - 1) / elements_per_step);
  const ptrdiff_t overlap = static_cast<ptrdiff_t>(loop_end - last_step_begin);
  const lanes unwritten_lanes[2] = {mask_from_lane(overlap), mask_from_lane(overlap - 8)};
  gradient_block<E> last_blocks[2][max_gradients], first_block[max_gradients];
  for (size_t k = 0; k < blocks_per_step; ++k)
    loops.compute_block(local_gradients, operands, last_step_begin + 8 * k, elements_per_block, false, last_blocks[k]);

  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j)
    for (size_t k = 0; k < blocks_per_step && local_gradients[j].data && local_gradients[j].is_single_element; ++k)
      sums[j][k] = last_blocks[k][j].fp32_values & unwritten_lanes[k];
  if (elements_per_step == 16) {
    loops.write_blocks(local_gradients, operands, loop_end, sums);
  } else {
    loops.compute_block(local_gradients, operands, 0, elements_per_block, false, first_block);
    for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
      if (!local_gradients[j].data) continue;
      if (local_gradients[j].is_single_element) sums[j][0] = sums[j][0] + first_block[j].fp32_values;
      else write_masked_gradient_block(local_gradients[j], 0, elements_per_block, first_block[j], mask_from_lane(0));
    }
  }
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!local_gradients[j].data) continue;
    if (local_gradients[j].is_single_element) write_summed_gradient<E>(local_gradients[j], sums[j], elements_per_step);
    else
      for (size_t k = 0; k < blocks_per_step; ++k)
        write_masked_gradient_block(local_gradients[j], last_step_begin + 8 * k, elements_per_block, last_blocks[k][j],
                                    unwritten_lanes[k]);
  }
}

}  // namespace velt::VELT_ISA
