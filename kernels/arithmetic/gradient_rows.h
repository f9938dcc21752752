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
  // Calls process_gradient(j) for each input j that has a gradient, where j is a std::integral_constant.
  template <class F> static void for_each_gradient(F process_gradient) {
    constexpr size_t first = Formula::first_gradient;
    [&]<size_t... k>(std::index_sequence<k...>) {
      (process_gradient(std::integral_constant<size_t, first + k>{}), ...);
    }(std::make_index_sequence<gradients_end - first>{});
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

  // Computes the gradients of a run of n contiguous elements, eight at a time, and stores them: gradients[j] gets those
  // of input j, unless its `data` is null. `operands` are the inputs and the gradient of the output.
  static void store_gradients(const gradient* gradients, const run_operands& operands, size_t n) {
    const run_operands in = operands;      // a local copy stays in registers, because its address isn't passed on
    // The last block can overlap the one before. Its gradients are computed first, before anything is written, because
    // outputs may alias operands.
    type* out[gradients_end] = {};
    typename E::raw last_gradients[gradients_end] = {};
    const size_t last_block_size = std::min<size_t>(8, n);
    const size_t last_block_start = n - last_block_size;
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
  enum class output_kind : uint8_t {
    none,                                  // they aren't needed
    store,                                 // they replace the old ones
    add,                                   // they are added to the old ones or to 0
    sum,                                   // the input is a single element, which gets the sum over the run
    fp32                                   // like `store` or `add`, but for fp32 gradients of 16-bit elements
  };
  static output_kind output_kind_of(const gradient& dst) {
    if (!dst.data) return output_kind::none;
    if (dst.is_single_element) return output_kind::sum;
    if (dst.is_fp32 && !std::is_same_v<E, f32>) return output_kind::fp32;
    return dst.mode == gradient_mode::store ? output_kind::store : output_kind::add;
  }

  // Adds eight gradients to the old ones, or to 0 if `accumulates` is false, which turns -0 into +0.
  template <class Out> static void add_block(typename Out::type* out, lanes gradients, bool accumulates) {
    const lanes old_gradients = accumulates ? Out::load(out) : lanes(0.0f);
    Out::store(out, gradients + old_gradients);
  }

  // Computes the gradients of `element_count` elements, a multiple of 16. Those of input j are written as gradients[j]
  // specifies:
  // - They are stored, added to the old ones (mode `add`) or added to 0 (mode `add_to_zero`).
  // - If the input is a single element that is broadcast, its gradient is the sum over all elements. The partial sums
  //   are added to sums[j], and the caller adds these up.
  static void write_blocks(const gradient* gradients, const run_operands& operands, size_t element_count,
                           lanes (*sums)[2]) {
    // Copies everything that the loop reads, because stores could alias the arguments.
    const run_operands in = operands;
    output_kind output_kinds[gradients_end] = {};
    void* data[gradients_end] = {};
    bool accumulates[gradients_end] = {}, overwrites[gradients_end] = {};
    // Two partial sums for each gradient are updated alternately, which hides the latency of additions. `next_sum` gets
    // the next eight gradients.
    lanes next_sum[gradients_end] = {}, latest_sum[gradients_end] = {};
    for_each_gradient([&](auto j) {
      output_kinds[j] = output_kind_of(gradients[j]);
      data[j] = gradients[j].data;
      accumulates[j] = gradients[j].mode == gradient_mode::add;
      overwrites[j] = gradients[j].mode == gradient_mode::store;
      next_sum[j] = sums[j][0];
      latest_sum[j] = sums[j][1];
    });
#pragma GCC unroll 2
    for (size_t i = 0; i < element_count; i += 8) {
      const operand_block<E> block = load_block(in, i);
      for_each_gradient([&](auto j) {
        if (output_kinds[j] == output_kind::none) return;
        const gradient_block<E> new_gradients = compute_gradient<j>(block);
        type* const out = static_cast<type*>(data[j]) + i;
        float* const fp32_out = static_cast<float*>(data[j]) + i;
        if (output_kinds[j] == output_kind::store) {
          E::store(out, new_gradients.elements);
        } else if (output_kinds[j] == output_kind::sum) {
          const lanes sum = next_sum[j] + new_gradients.fp32_values;
          next_sum[j] = latest_sum[j];
          latest_sum[j] = sum;
        } else if (output_kinds[j] == output_kind::add) {
          add_block<E>(out, new_gradients.rounded_values(), accumulates[j]);
        } else if (overwrites[j]) {                      // the kind is `fp32` from here on
          new_gradients.fp32_values.store(fp32_out);
        } else {
          add_block<f32>(fp32_out, new_gradients.fp32_values, accumulates[j]);
        }
      });
    }
    for_each_gradient([&](auto j) {
      sums[j][0] = next_sum[j];
      sums[j][1] = latest_sum[j];
    });
  }

 public:
  static constexpr gradient_loops<E> loops = {.input_count = Formula::count,
                                              .first_gradient = Formula::first_gradient,
                                              .gradients_end = gradients_end,
                                              .has_condition = Formula::has_condition,
                                              .compute_block = compute_block,
                                              .store_gradients = store_gradients,
                                              .write_blocks = write_blocks};
};

// Adds the first n of eight gradients to elements of type Out. Lanes that aren't set in `unwritten_lanes` were written
// before, and keep their values, except that -0 can become +0. In mode `add_to_zero`, the old values of the lanes in
// `unwritten_lanes` are ignored.
template <class Out>
void add_masked_block(typename Out::type* out, size_t n, lanes gradients, gradient_mode mode, lanes unwritten_lanes) {
  const lanes old = n == 8 ? Out::load(out) : Out::load(partial_block(out, n).raw);
  const lanes kept = mode == gradient_mode::add ? old : and_not(unwritten_lanes, old);
  store_block<Out>(out, Out::from_fp32((gradients & unwritten_lanes) + kept), n);
}

// Writes the first n of eight gradients. In mode `store`, this includes lanes that were written before: they get the
// same values again.
template <class E>
void write_masked_gradient_block(const gradient& dst, size_t i, size_t n, const gradient_block<E>& block,
                                 lanes unwritten_lanes) {
  if (dst.is_fp32) {
    float* const out = static_cast<float*>(dst.data) + i;
    if (dst.mode == gradient_mode::store) store_block<f32>(out, block.fp32_values, n);
    else add_masked_block<f32>(out, n, block.fp32_values, dst.mode, unwritten_lanes);
  } else {
    auto* const out = static_cast<typename E::type*>(dst.data) + i;
    if (dst.mode == gradient_mode::store) store_block<E>(out, block.elements, n);
    else add_masked_block<E>(out, n, block.rounded_values(), dst.mode, unwritten_lanes);
  }
}

// Writes the gradient of a single element: `rounded_gradient` if the gradients have the element type, and
// `fp32_gradient` if they are fp32.
template <class E>
void write_single_gradient(const gradient& dst, ptrdiff_t i, typename E::type rounded_gradient, float fp32_gradient) {
  using type = typename E::type;
  if (dst.is_fp32) {
    float& element = static_cast<float*>(dst.data)[i];
    const float old = dst.mode == gradient_mode::add ? element : 0.0f;
    element = dst.mode == gradient_mode::store ? fp32_gradient : fp32_gradient + old;
  } else {
    type& element = static_cast<type*>(dst.data)[i];
    const float old = dst.mode == gradient_mode::add ? to_float(element) : 0.0f;
    element = dst.mode == gradient_mode::store ? rounded_gradient : from_float<type>(to_float(rounded_gradient) + old);
  }
}

// Adds up the first `partial_sum_count` partial sums in pairs, and writes the total.
template <class E> void write_summed_gradient(const gradient& dst, const lanes (&sums)[2], size_t partial_sum_count) {
  float partial_sums[16];
  sums[0].store(partial_sums);
  sums[1].store(partial_sums + 8);
  for (size_t half_count = partial_sum_count / 2; half_count > 0; half_count /= 2)
    for (size_t k = 0; k < half_count; ++k) partial_sums[k] += partial_sums[k + half_count];
  const float total = partial_sums[0];
  write_single_gradient<E>(dst, 0, from_float<typename E::type>(total), total);
}

// Writes the gradients of up to eight strided elements, from element `first` on. Copies the operands to contiguous
// buffers, computes all gradients there, and writes them one by one. gradients[j] tells where and how to write the
// gradient of input j. `in` has the inputs, and dy is the gradient of the output. `stride` has the strides of the
// gradients, then those of the inputs, and then that of dy.
//
// Input 0 of a `select` is a condition, whose elements are booleans. The other inputs have the element type.
template <class E>
void write_strided_block(const gradient_loops<E>& loops, const gradient* gradients, const void* const* in,
                         const void* dy, ptrdiff_t first, ptrdiff_t count, const ptrdiff_t* stride) {
  using type = typename E::type;
  // Missing operands count as 0.
  const auto copy_strided = [&]<class T>(T(&packed)[8], const void* data, ptrdiff_t operand_stride) {
    if (!data) return;
    const auto* const elements = static_cast<const T*>(data);
    for (ptrdiff_t k = 0; k < count; ++k) packed[k] = elements[(first + k) * operand_stride];
  };
  const ptrdiff_t* const input_stride = stride + loops.input_count;
  boolean condition[8] = {};
  type a[8] = {}, b[8] = {}, packed_dy[8] = {};
  if (loops.has_condition) copy_strided(condition, in[0], input_stride[0]);
  else copy_strided(a, in[0], input_stride[0]);
  copy_strided(b, in[1], input_stride[1]);
  copy_strided(packed_dy, dy, input_stride[loops.input_count]);
  const void* const first_input = loops.has_condition ? static_cast<const void*>(condition) : a;

  gradient_block<E> gradient_blocks[max_gradients];
  constexpr bool is_single_element = true;               // each element is rounded like a run of one element
  // Computes the gradients of all eight packed elements, from element 0 on, even if `count` is less.
  loops.compute_block(gradients, {.a = {first_input}, .b = {b}, .dy = {packed_dy}}, 0, 8, is_single_element,
                      gradient_blocks);
  type rounded_gradients[max_gradients][8];
  float fp32_gradients[max_gradients][8];
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!gradients[j].data) continue;
    E::store(rounded_gradients[j], gradient_blocks[j].elements);
    gradient_blocks[j].fp32_values.store(fp32_gradients[j]);
  }
  // The gradients of an element are written one after the other, since they may share a buffer. Each buffer has either
  // the element type or fp32.
  for (ptrdiff_t k = 0; k < count; ++k)
    for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j)
      if (gradients[j].data)
        write_single_gradient<E>(gradients[j], (first + k) * stride[j], rounded_gradients[j][k], fp32_gradients[j][k]);
}

// Writes the gradients of n strided elements, each computed like a run of one element. `stride` has the strides of the
// gradients, the inputs and dy.
template <class E>
[[gnu::noinline]] void write_strided_gradients(const gradient_loops<E>& loops, const gradient* gradients,
                                               const void* const* in, const void* dy, size_t n,
                                               const ptrdiff_t* stride) {
  const auto element_count = static_cast<ptrdiff_t>(n);
  for (ptrdiff_t i = 0; i < element_count; i += 8)
    write_strided_block(loops, gradients, in, dy, i, std::min<ptrdiff_t>(8, element_count - i), stride);
}

// The operands of a run. Contains eight copies of each broadcast element, and zeros for missing operands.
template <class E> class repeated_operands {
 public:
  repeated_operands(const gradient_loops<E>& loops, const gradient* gradients, const void* const* in, const void* dy) {
    const bool is_a_broadcast = gradients[0].is_single_element, is_b_broadcast = gradients[1].is_single_element;
    operands.a = loops.has_condition ? make_operand(in[0], is_a_broadcast, condition_)
                                     : make_operand(in[0], is_a_broadcast, a_);
    operands.b = make_operand(in[1], is_b_broadcast, b_);
    operands.dy = make_operand(dy, false, dy_);
  }
  repeated_operands(const repeated_operands&) = delete;

  run_operands operands;

 private:
  template <class T> static run_operand make_operand(const void* data, bool is_broadcast, T (&copies)[8]) {
    if (data && !is_broadcast) return {.data = data, .stride = 1};
    std::fill_n(copies, 8, data ? *static_cast<const T*>(data) : T{});
    return {.data = copies, .stride = 0};
  }
  boolean condition_[8];
  typename E::type a_[8], b_[8], dy_[8];
};

// Divides a run into steps of 2, 4, 8 or 16 elements. The last step ends with the last element of the run, so it can
// overlap the steps before. A step of 16 elements consists of two blocks of 8, which are two vectors.
//
// For example, a run of 20 elements has the steps 0 to 15 and 4 to 19. Only the last step writes the elements 16 to 19.
struct run_steps {
  size_t step_length, block_length, block_count;
  size_t last_step_begin;
  size_t other_steps_end;              // the steps before the last one process the elements from 0 up to here
  lanes unwritten_lanes[2];            // for each block of the last step: the elements that no other step processes

  // Requires at least two elements. The comments show the values for 20 elements: the steps 0 to 15 and 4 to 19, each
  // of which consists of two blocks.
  explicit run_steps(size_t n) {
    step_length = 16;
    if (n <= 16) step_length = 8;
    if (n <= 8) step_length = 4;
    if (n <= 4) step_length = 2;
    block_length = std::min<size_t>(step_length, 8);
    block_count = step_length / block_length;                                              // 2 blocks of 8 elements
    last_step_begin = n - step_length;                                                     // 4
    other_steps_end = step_length * std::max<size_t>(1, (n - 1) / step_length);            // 16
    const ptrdiff_t overlap = static_cast<ptrdiff_t>(other_steps_end - last_step_begin);   // 12: elements 4 to 15
    unwritten_lanes[0] = mask_from_lane(overlap);                                          // none of elements 4 to 11
    unwritten_lanes[1] = mask_from_lane(overlap - 8);                                      // elements 16 to 19
  }
};

// Writes the first 2, 4 or 8 gradients of a run, or adds them to `sums`.
template <class E>
void write_first_block(const gradient_loops<E>& loops, const gradient* gradients, const run_operands& operands,
                       size_t n, lanes (&sums)[max_gradients][2]) {
  gradient_block<E> blocks[max_gradients];
  constexpr bool is_single_element = false;
  loops.compute_block(gradients, operands, 0, n, is_single_element, blocks);
  const lanes all_lanes = mask_from_lane(0);
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!gradients[j].data) continue;
    if (gradients[j].is_single_element) sums[j][0] = sums[j][0] + blocks[j].fp32_values;
    else write_masked_gradient_block(gradients[j], 0, n, blocks[j], all_lanes);
  }
}

// Writes the gradients of a run with at least two elements, in the steps that `run_steps` describes. Gradients of
// inputs that are a single element are sums over the run.
template <class E>
void write_gradients_in_steps(const gradient_loops<E>& loops, const gradient* gradients, const run_operands& operands,
                              size_t n) {
  const run_steps steps(n);
  // The gradients of the last step are computed first, before anything is written, because outputs may alias operands.
  gradient_block<E> last_blocks[2][max_gradients];
  constexpr bool is_single_element = false;
  for (size_t k = 0; k < steps.block_count; ++k)
    loops.compute_block(gradients, operands, steps.last_step_begin + 8 * k, steps.block_length, is_single_element,
                        last_blocks[k]);

  // Sums begin with the terms that no other step adds.
  lanes sums[max_gradients][2] = {};
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!gradients[j].data || !gradients[j].is_single_element) continue;
    for (size_t k = 0; k < steps.block_count; ++k)
      sums[j][k] = last_blocks[k][j].fp32_values & steps.unwritten_lanes[k];
  }
  // A step of less than 16 elements covers at least half of the run, so there is only one before the last.
  if (steps.step_length == 16) loops.write_blocks(gradients, operands, steps.other_steps_end, sums);
  else write_first_block(loops, gradients, operands, steps.block_length, sums);

  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    if (!gradients[j].data) continue;
    if (gradients[j].is_single_element) {
      write_summed_gradient<E>(gradients[j], sums[j], steps.step_length);
      continue;
    }
    for (size_t k = 0; k < steps.block_count; ++k)
      write_masked_gradient_block(gradients[j], steps.last_step_begin + 8 * k, steps.block_length, last_blocks[k][j],
                                  steps.unwritten_lanes[k]);
  }
}

// Writes the gradients of a run of n contiguous elements. gradients[j] tells where and how to write the gradient of
// input j. `in` has the inputs, and dy is the gradient of the output. Calls the simplest function that is possible:
// - `write_strided_gradients` for a single element, which some functions round differently
// - `store_gradients` if all gradients are only stored, in the type of the elements
// - `write_blocks` for a multiple of 16 elements, if no gradient is a sum over the run
// - `write_gradients_in_steps` otherwise
template <class E>
[[gnu::noinline]] void write_gradients_of_run(const gradient_loops<E>& loops, const gradient* gradients,
                                              const void* const* in, const void* dy, size_t n) {
  if (n <= 1) {
    static constexpr ptrdiff_t zero_strides[2 * max_gradients + 1] = {};     // of the gradients, the inputs and dy
    return write_strided_gradients(loops, gradients, in, dy, n, zero_strides);
  }
  const repeated_operands<E> run(loops, gradients, in, dy);    // repeats inputs that are a single element
  bool only_stores = true, has_sums = false;
  for (size_t j = loops.first_gradient; j < loops.gradients_end; ++j) {
    const gradient& dst = gradients[j];
    if (!dst.data) continue;
    const bool has_element_type = !dst.is_fp32 || std::is_same_v<E, f32>;
    if (dst.is_single_element) has_sums = true;
    if (dst.is_single_element || dst.mode != gradient_mode::store || !has_element_type) only_stores = false;
  }
  if (only_stores) return loops.store_gradients(gradients, run.operands, n);

  gradient local_gradients[max_gradients];              // stores can't alias this local copy
  std::copy_n(gradients, loops.input_count, local_gradients);
  if (!has_sums && n % 16 == 0) {
    lanes unused_sums[max_gradients][2] = {};
    return loops.write_blocks(local_gradients, run.operands, n, unused_sums);
  }
  write_gradients_in_steps(loops, local_gradients, run.operands, n);
}

}  // namespace velt::VELT_ISA
