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
    for (size_t i = 0; i < N; ++i) {
      type[i] = views[i].data_type;
      data[i] = views[i].data;
    }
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
    const bool overwrites_input = std::find(data.begin() + 1, data.end(), data[0]) != data.end();
    uses_streaming_stores_ = !overwrites_input && exceeds_caches(plan.element_count() * output_element_size_,
                                                                 plan.is_parallel() ? threads : 1);
  }

  // Whether runs are so short that it is faster to pack the inputs, so that each kernel call computes many runs.
  bool should_pack_inputs() const {
    // Maximum size of a short run in bytes, for the operand with the largest elements.
    constexpr size_t max_short_run_bytes = 128;
    size_t max_element_size = output_element_size_;
    for (const VELTDataType type : operands_.type) max_element_size = std::max(max_element_size, element_bytes(type));
    if (!velt::has_short_runs(plan_.nest, max_short_run_bytes / max_element_size)) return false;

    constexpr unsigned all_inputs_mask = (1u << (N - 1)) - 1;
    // If all inputs are broadcast, kernels compute a single result for each run. With packed inputs, they couldn't.
    if (broadcast_mask_of(plan_.is_broadcast) == all_inputs_mask) return false;
    // Functions with one input compute runs of up to three fp16 elements differently from longer runs. Such runs aren't
    // packed into longer ones, because this would change their results.
    if (N == 2 && plan_.nest.run_length <= 3) return false;
    return !is_faster_without_packing(max_element_size);
  }

  void run_with_packed_inputs() const {
    if (plan_.nest.run_length == 0) return;              // the split of an empty nest can be anything
    const work_split split = refine_split(plan_.split, plan_.nest.run_length);
    for_each_chunk_of_runs(split, [&](range runs) { compute_packed_runs(runs); }, threads_);
  }

  void run_without_packing() const {
    const bool streams_runs =
        uses_streaming_stores_ && plan_.nest.run_length * output_element_size_ >= min_streamed_bytes;
    if (streams_runs || activation_) compute_runs_in_blocks();
    else compute_runs_directly();
  }

  // Computes operations whose elements aren't contiguous. Each kernel call handles all elements along one dimension.
  void run_strided_elements() const {
    loop_nest<N> outer_nest = plan_.nest;
    const size_t inner_axis = find_inner_dimension(outer_nest);
    const size_t inner_length = outer_nest.size[inner_axis];
    ptrdiff_t strides[N];
    for (size_t i = 0; i < N; ++i) strides[i] = outer_nest.stride[i][inner_axis];
    outer_nest.remove_dimension(inner_axis);

    // In the plan, each element is a run, and a chunk has `runs_per_chunk` elements. Here, the elements along the inner
    // dimension are a run. So a chunk has several of these runs, or a part of one if they are longer than a chunk.
    work_split split = plan_.split;
    split.run_count = outer_nest.run_count();
    split.run_chunk_length = std::min(inner_length, split.runs_per_chunk);
    split.runs_per_chunk = std::max<size_t>(1, split.runs_per_chunk / inner_length);
    split = refine_split(split, inner_length);
    for_each_chunk(split, inner_length, threads_, [&](range runs, size_t first_element, size_t count) {
      for_each_run(outer_nest, runs, [&](std::array<ptrdiff_t, N> offset, size_t) {
        for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(first_element) * strides[i];
        const input_pointers in = get_input_pointers(offset);
        kernel_.compute_strided(operands_.element_at(0, offset[0]), in.data(), count, strides);
      });
    });
  }

 private:
  // The addresses that kernels take: those of the inputs, followed by the constants of the function.
  using input_pointers = std::array<const void*, 3>;
  input_pointers get_input_pointers(const std::array<ptrdiff_t, N>& offset) const {
    input_pointers in;
    for (size_t i = 1; i < N; ++i) in[i - 1] = operands_.element_at(i, offset[i]);
    for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
    return in;
  }

  // Whether reading both inputs directly is faster than packing them. A small operation is only faster if it takes a
  // single kernel call. A larger one is faster if an input would have to be packed for each block, because it doesn't
  // repeat a short pattern. Runs must then have complete vectors, unless the kernel has a loop over runs. With an
  // activation, packing is faster, because the activation is applied to longer runs.
  bool is_faster_without_packing(size_t max_element_size) const {
    if (N != 3 || activation_) return false;
    constexpr size_t vector_length = 8, max_packed_run_bytes = 32;
    const size_t run_length = plan_.nest.run_length;
    const bool has_run_loop = run_length >= arithmetic_kernel::min_looped_run_length &&
                              kernel_.compute_runs[broadcast_mask_of(plan_.is_broadcast)] != nullptr;
    const bool takes_single_call = has_run_loop && plan_.nest.rank == 1;
    if (plan_.element_count() <= input_packer::max_elements) return takes_single_call;
    if (!has_run_loop && run_length % vector_length != 0) return false;
    if (run_length * max_element_size <= max_packed_run_bytes) return false;
    for (size_t i = 1; i < N; ++i)
      if (is_packed_in_each_call(extract_operand_nest(plan_.nest, i), plan_.is_broadcast[i])) return true;
    return false;
  }

  // Packs the inputs of several short runs into contiguous blocks, so that each kernel call computes more than one run.
  // The elements of the output must be contiguous across runs.
  void compute_packed_runs(range runs) const {
    const size_t run_length = plan_.nest.run_length;
    const size_t first_element = runs.begin * run_length;
    input_packer packers[N - 1];
    for (size_t i = 1; i < N; ++i)
      packers[i - 1].set_input(plan_.nest, i, plan_.is_broadcast[i], operands_.data[i],
                               element_bytes(operands_.type[i]));
    const auto get_packed_input = [&](size_t i, size_t first, size_t count) {
      return packers[i - 1].get_packed_elements(first_element + first, count);
    };
    constexpr unsigned no_broadcast = 0;               // packed inputs have all elements
    void* const out = operands_.element_at(0, static_cast<ptrdiff_t>(first_element));
    compute_in_blocks(no_broadcast, out, runs.size() * run_length, input_packer::max_elements,
                      get_packed_input);
  }

  // Computes the runs of each innermost loop, in a single call if the kernel has a loop over runs.
  void compute_runs_directly() const {
    const auto compute_runs = kernel_.compute_runs[broadcast_mask_of(plan_.is_broadcast)];
    const auto compute_loop = [&](const auto& offset, const auto& strides, size_t run_length, size_t run_count) {
      void* const out = operands_.element_at(0, offset[0]);
      const input_pointers in = get_input_pointers(offset);
      // If threads share runs, `run_length` is only the length of a part.
      if (compute_runs && run_length >= arithmetic_kernel::min_looped_run_length)
        compute_runs(out, in.data(), run_length, run_count, strides.data());
      else
        compute_each_run(out, in, run_length, run_count, strides);
    };
    parallel_inner_loops(plan_, compute_loop, threads_);
  }

  // Calls the kernel for each of `run_count` successive runs, which begin `strides` elements apart.
  void compute_each_run(void* out, input_pointers in, size_t run_length, size_t run_count,
                        const std::array<ptrdiff_t, N>& strides) const {
    const auto compute_run = kernel_.compute_elements[broadcast_mask_of(plan_.is_broadcast)];
    std::array<ptrdiff_t, N> byte_strides;
    for (size_t i = 0; i < N; ++i)
      byte_strides[i] = strides[i] * static_cast<ptrdiff_t>(element_bytes(operands_.type[i]));
    for (size_t run = 0; run < run_count; ++run) {
      compute_run(out, in.data(), run_length);
      out = static_cast<std::byte*>(out) + byte_strides[0];
      for (size_t i = 1; i < N; ++i) in[i - 1] = static_cast<const std::byte*>(in[i - 1]) + byte_strides[i];
    }
  }

  // Computes runs with an activation or with non-temporal stores.
  void compute_runs_in_blocks() const {
    // An activation is applied to each block while the block is in L1. Otherwise, a run is a single block.
    constexpr size_t max_activated_block_length = 4096;
    const unsigned broadcast_mask = broadcast_mask_of(plan_.is_broadcast);
    const auto compute_run = [&](const auto& offset, size_t n) {
      const auto get_input = [&](size_t i, size_t first, size_t /*count*/) {
        const size_t run_offset = plan_.is_broadcast[i] ? 0 : first;
        return operands_.element_at(i, offset[i] + static_cast<ptrdiff_t>(run_offset));
      };
      compute_in_blocks(broadcast_mask, operands_.element_at(0, offset[0]), n,
                        activation_ ? max_activated_block_length : n, get_input);
    };
    parallel_elementwise(plan_, compute_run, threads_);
  }

  // Computes n output elements in blocks of at most `max_block_length` elements, and applies the activation to each
  // block. Inputs are numbered from 1, and get_input(i, first_element, count) returns the address of `count` elements
  // of input i. The lowest bit of `broadcast_mask` is set if input 1 has a single element for the whole block, the next
  // bit is for input 2, and so on. Large outputs are written with non-temporal stores: `stream_elements` then passes
  // temporary memory for the results to `compute_blocks`.
  template <class F>
  void compute_in_blocks(unsigned broadcast_mask, void* out, size_t n, size_t max_block_length,
                         const F& get_input) const {
    const auto compute_blocks = [&](void* results, size_t first_element, size_t length) {
      size_t done_count = 0;
      while (done_count < length) {
        // The last two blocks share the remaining elements, so that no block is short. Some kernels compute few
        // elements differently.
        const size_t remaining = length - done_count;
        const size_t block_length =
            remaining <= max_block_length ? remaining : std::min(max_block_length, remaining / 2);
        void* const block = static_cast<std::byte*>(results) + done_count * output_element_size_;
        compute_block(broadcast_mask, block, first_element + done_count, block_length, get_input);
        done_count += block_length;
      }
    };
    if (uses_streaming_stores_) stream_elements(out, output_element_size_, n, compute_blocks);
    else compute_blocks(out, 0, n);
  }

  template <class F>
  void compute_block(unsigned broadcast_mask, void* out, size_t first_element, size_t n, const F& get_input) const {
    const void* in[3];
    for (size_t i = 1; i < N; ++i) in[i - 1] = get_input(i, first_element, n);
    for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
    kernel_.compute_elements[broadcast_mask](out, in, n);
    if (activation_) apply_bias_and_activation(operands_.type[0], out, *activation_, n);
  }

  const arithmetic_kernel& kernel_;
  const nest_plan<N>& plan_;
  const kernel_operands<N>& operands_;
  const size_t threads_;
  const VELTActivation* const activation_;
  const size_t output_element_size_;                 // in bytes
  bool uses_streaming_stores_;
};

// Executes a kernel on up to `threads` threads (0: all cores). The plan describes the tensors as runs, which are ranges
// of contiguous elements, and as loops over these runs. Most operations are a single small run, for which one kernel
// call is enough. Otherwise, the best algorithm of `kernel_runner` is chosen.
//
// If there is an activation, it is applied to each block while the block is in L1. In this case, runs must have more
// than one element.
template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const nest_plan<N>& plan, const kernel_operands<N>& operands,
                size_t threads = 0, const VELTActivation* activation = nullptr) {
  const size_t run_length = plan.nest.run_length;
  constexpr size_t thread_count = 1;
  if (is_single_run(plan) && !activation && !exceeds_caches(run_length * element_bytes(operands.type[0]), thread_count))
    return kernel.compute_elements[broadcast_mask_of(plan.is_broadcast)](operands.data[0], &operands.data[1],
                                                                         run_length);
  const kernel_runner<N> runner(kernel, plan, operands, threads, activation);
  if (runner.should_pack_inputs()) return runner.run_with_packed_inputs();
  // If the only input is broadcast, the kernel fills the run with a single result. tanh computes this result
  // differently from other elements, so runs of one element must use the same kernel.
  const bool is_fill = N == 2 && plan.is_broadcast[1];
  const bool has_strided_elements = run_length == 1 && plan.nest.rank > 0 && !is_fill;
  if (has_strided_elements) runner.run_strided_elements();
  else runner.run_without_packing();
}

}  // namespace velt
