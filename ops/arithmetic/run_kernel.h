// Executes elementwise kernels with the loops that a plan describes (see plan.h).
#pragma once

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/data_movement/streaming.h"
#include "ops/arithmetic/plan.h"

#include <span>

namespace velt {

// The data types and addresses of a kernel's operands, with the output first. If the function has constants, `data`
// also contains their addresses, after those of the operands.
template <size_t N> struct kernel_operands {
  std::array<VELTDataType, N> type{};
  std::array<void*, 4> data{};

  kernel_operands() = default;
  explicit kernel_operands(VELTDataType type) { this->type.fill(type); }
  explicit kernel_operands(std::span<const view, N> views) {
    for (size_t i = 0; i < N; ++i) type[i] = views[i].data_type, data[i] = views[i].data;
  }

  void* element_at(size_t i, ptrdiff_t element) const { return element_ptr(data[i], type[i], element); }
};

// Returns the index of a function in `arithmetic_kernel::compute_elements`. This table has a function for each
// combination of broadcast inputs: bit j of the index is set if input j is broadcast.
template <size_t N> unsigned broadcast_mask_of(const std::array<bool, N>& broadcast) {
  unsigned mask = 0;
  for (size_t i = 1; i < N; ++i) mask |= unsigned{broadcast[i]} << (i - 1);
  return mask;
}

// Executes an elementwise operation with one of three algorithms: `run_with_packed_inputs`, `run_without_packing` or
// `run_strided_elements`. The function `run_kernel` chooses the algorithm.
template <size_t N> class kernel_runner {
 public:
  kernel_runner(const arithmetic_kernel& kernel, const nest_plan<N>& plan, const kernel_operands<N>& operands,
                size_t threads, const VELTActivation* activation)
      : kernel_(kernel), plan_(plan), operands_(operands), threads_(threads), activation_(activation),
        output_element_size_(element_bytes(operands.type[0])) {
    // If the output overwrites an input, its memory is already in the cache, so non-temporal stores wouldn't be faster.
    const auto& data = operands.data;
    uses_streaming_stores_ =
        std::find(data.begin() + 1, data.end(), data[0]) == data.end() &&
        exceeds_caches(plan.element_count() * output_element_size_, plan.is_parallel() ? threads : 1);
  }

  bool should_pack_inputs() const {
    // Maximum size of a short run in bytes, for the operand with the largest elements.
    constexpr size_t max_short_run_bytes = 128;
    size_t max_element_size = output_element_size_;
    for (const VELTDataType type : operands_.type) max_element_size = std::max(max_element_size, element_bytes(type));
    // Functions with one input compute runs of up to three fp16 elements differently from longer runs. Such runs aren't
    // packed into longer ones, because this would change their results.
    const bool are_all_broadcast = broadcast_mask_of(plan_.is_broadcast) + 1 == 1u << (N - 1);
    if (!velt::has_short_runs(plan_.nest, max_short_run_bytes / max_element_size) || are_all_broadcast ||
        (N == 2 && plan_.nest.run_length <= 3))
      return false;
    // If runs consist of complete vectors, reading both inputs directly is faster than packing one of them for each
    // block. With an activation, packing is faster, because it applies the activation to longer runs.
    const bool may_read_unpacked = N == 3 && !activation_ && plan_.nest.run_length % 8 == 0 &&
                                   plan_.nest.run_length * max_element_size > 32;
    for (size_t i = 1; may_read_unpacked && i < N; ++i)
      if (is_packed_in_each_call(extract_operand_nest(plan_.nest, i), plan_.is_broadcast[i])) return false;
    return true;
  }
  void run_with_packed_inputs() const {
    const size_t run_length = plan_.nest.run_length;
    work_split split = refine_split(plan_.split, run_length);
    split.run_chunk_length = run_length;
    for_each_chunk(split, run_length, threads_, [&](range runs, size_t, size_t) {
      const size_t first_element = runs.begin * run_length;
      input_packer packers[N - 1];
      for (size_t i = 1; i < N; ++i)
        packers[i - 1].set_input(plan_.nest, i, plan_.is_broadcast[i], operands_.data[i],
                                 element_bytes(operands_.type[i]));
      compute_in_blocks(0, static_cast<std::byte*>(operands_.data[0]) + first_element * output_element_size_,
                        (runs.end - runs.begin) * run_length, input_packer::max_elements,
                        [&](size_t i, size_t first, size_t count) {
                          return packers[i - 1].get_packed_elements(first_element + first, count);
                        });
    });
  }

  void run_without_packing() const {
    const unsigned broadcast_mask = broadcast_mask_of(plan_.is_broadcast);
    const auto kernel_function = kernel_.compute_elements[broadcast_mask];
    if ((!uses_streaming_stores_ || plan_.nest.run_length * output_element_size_ < min_streamed_bytes) && !activation_)
      return parallel_inner_loops(plan_, [&](const auto& offset, const auto& strides, size_t n, size_t run_count) {
        call_with_element_pointers(offset, [&](void* out, const void** in) {
           for (const std::array<ptrdiff_t, N> byte_strides = to_byte_strides(strides);;
                out = static_cast<std::byte*>(out) + byte_strides[0]) {
             kernel_function(out, in, n);
             if (--run_count == 0) return;
             for (size_t i = 1; i < N; ++i) in[i - 1] = static_cast<const std::byte*>(in[i - 1]) + byte_strides[i];
           }
         });
      }, threads_);
    parallel_elementwise(
        plan_,
        [&](const auto& offset, size_t n) {
          compute_in_blocks(broadcast_mask, operands_.element_at(0, offset[0]), n, activation_ ? 4096 : n + 1,
                            [&](size_t i, size_t first, size_t) {
                              return operands_.element_at(
                                  i, offset[i] + (plan_.is_broadcast[i] ? 0 : static_cast<ptrdiff_t>(first)));
                            });
        },
        threads_);
  }

  // Computes operations whose elements aren't contiguous. Each kernel call handles all elements along one dimension.
  void run_strided_elements() const {
    loop_nest<N> outer_nest = plan_.nest;
    const size_t inner_axis = find_inner_dimension(outer_nest), n = outer_nest.size[inner_axis];
    ptrdiff_t strides[N];
    for (size_t i = 0; i < N; ++i) strides[i] = outer_nest.stride[i][inner_axis];
    outer_nest.remove_dimension(inner_axis);
    work_split split = plan_.split;
    split.run_count = outer_nest.run_count();
    split.run_chunk_length = std::min(n, split.runs_per_chunk);
    split.runs_per_chunk = std::max<size_t>(1, split.runs_per_chunk / n);
    for_each_chunk(refine_split(split, n), n, threads_, [&](range runs, size_t first_element, size_t count) {
      for_each_run(outer_nest, runs, [&](std::array<ptrdiff_t, N> offset, size_t) {
        for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(first_element) * strides[i];
        call_with_element_pointers(offset, [&](void* out, const void* const* in) {
          kernel_.compute_strided(out, in, count, strides);
        });
      });
    });
  }

 private:
  template <class F> void call_with_element_pointers(const std::array<ptrdiff_t, N>& offset, F&& compute) const {
    const void* in[3];
    for (size_t i = 1; i < N; ++i) in[i - 1] = operands_.element_at(i, offset[i]);
    for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
    compute(operands_.element_at(0, offset[0]), in);
  }

  std::array<ptrdiff_t, N> to_byte_strides(std::array<ptrdiff_t, N> strides) const {
    for (size_t i = 0; i < N; ++i) strides[i] *= static_cast<ptrdiff_t>(element_bytes(operands_.type[i]));
    return strides;
  }

  // Computes n output elements in blocks of at most `max_block_length` elements, and applies the activation to each
  // block. get_input_address(input, first_element, count) returns the address of `count` elements of an input.
  template <class F>
  void compute_in_blocks(unsigned broadcast_mask, void* out, size_t n, size_t max_block_length,
                         const F& get_input_address) const {
    const auto compute_blocks = [&](void* results, size_t first_element, size_t length) {
      const void* in[3];
      for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
      for (size_t done_count = 0, block_length; done_count < length; done_count += block_length) {
        // Blocks have half the maximum length, except for the last one, which also takes the elements that remain. So
        // no block is short. Some kernels compute few elements differently.
        block_length = length - done_count < max_block_length ? length - done_count : max_block_length / 2;
        for (size_t i = 1; i < N; ++i) in[i - 1] = get_input_address(i, first_element + done_count, block_length);
        void* const output_block = static_cast<std::byte*>(results) + done_count * output_element_size_;
        kernel_.compute_elements[broadcast_mask](output_block, in, block_length);
        if (activation_)
          apply_bias_and_activation(operands_.type[0], output_block, output_block, *activation_, block_length, 0);
      }
    };
    if (uses_streaming_stores_) stream_elements(out, output_element_size_, n, compute_blocks);
    else compute_blocks(out, 0, n);
  }

  const arithmetic_kernel& kernel_;
  const nest_plan<N>& plan_;
  const kernel_operands<N>& operands_;
  const size_t threads_;
  const VELTActivation* const activation_;
  const size_t output_element_size_;                 // in bytes
  bool uses_streaming_stores_;
};

// Executes a kernel on up to `threads` threads (0: all cores). If there is an activation, it is applied to each block
// while the block is in L1. In this case, runs must have more than one element.
template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const nest_plan<N>& plan, const kernel_operands<N>& operands,
                size_t threads = 0, const VELTActivation* activation = nullptr) {
  const loop_nest<N>& nest = plan.nest;
  if (is_single_run(plan) && !activation &&
      !exceeds_caches(nest.run_length * element_bytes(operands.type[0]), 1))
    return kernel.compute_elements[broadcast_mask_of(plan.is_broadcast)](operands.data[0], &operands.data[1],
                                                                         nest.run_length);
  const kernel_runner<N> runner(kernel, plan, operands, threads, activation);
  // If the only input is broadcast, the kernel fills the run with a single result. tanh computes this result
  // differently from other elements, so runs of one element must use the same kernel.
  const bool is_fill = N == 2 && plan.is_broadcast[1];
  if (runner.should_pack_inputs()) runner.run_with_packed_inputs();
  else if (nest.run_length != 1 || nest.rank == 0 || is_fill) runner.run_without_packing();
  else runner.run_strided_elements();
}

}  // namespace velt
