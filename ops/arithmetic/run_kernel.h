// The one runner of arithmetic: kernels over plans (see plan.h).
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

// The operands of a kernel, the output first: where each begins, and the type of its elements. Behind them lie the
// constants of functions that have some.
template <size_t N> struct kernel_operands {
  std::array<VELTDataType, N> type{};
  std::array<void*, 4> data{};

  kernel_operands() = default;
  explicit kernel_operands(VELTDataType type) { this->type.fill(type); }
  explicit kernel_operands(std::span<const view, N> views) {
    for (size_t i = 0; i < N; ++i) type[i] = views[i].data_type, data[i] = views[i].data;
  }

  void* at(size_t i, ptrdiff_t element) const { return element_ptr(data[i], type[i], element); }
};

// Which of a kernel's forms takes these inputs: bit i says that input i is one element for the whole run.
template <size_t N> unsigned form_of(const std::array<bool, N>& fixed) {
  unsigned form = 0;
  for (size_t i = 1; i < N; ++i) form |= unsigned{fixed[i]} << (i - 1);
  return form;
}

// What the ways to walk a plan have in common.
template <size_t N> class kernel_run {
 public:
  kernel_run(const arithmetic_kernel& kernel, const nest_plan<N>& plan, const kernel_operands<N>& operands,
             size_t threads, const VELTActivation* activation)
      : kernel_(kernel), plan_(plan), operands_(operands), threads_(threads), activation_(activation),
        size_(element_bytes(operands.type[0])) {
    const auto& data = operands.data;                // results in place are in a cache already
    streams_ = std::find(data.begin() + 1, data.end(), data[0]) == data.end() &&
               leaves_caches(plan.elements() * size_, plan.is_parallel() ? threads : 1);
  }

  bool has_short_runs() const {
    constexpr size_t longest = 128;                  // bytes of the widest elements
    size_t widest = size_;
    for (const VELTDataType type : operands_.type) widest = std::max(widest, element_bytes(type));
    // Functions of one input compute up to three elements of fp16 as single ones.
    const bool all_stand_still = form_of(plan_.broadcast) + 1 == 1u << (N - 1);
    if (!velt::has_short_runs(plan_.nest, longest / widest) || all_stand_still ||
        (N == 2 && plan_.nest.run_length <= 3))
      return false;
    // Two inputs that are whole vectors are computed sooner than one of them is copied for each block. An activation
    // behind them takes longer for short runs.
    const bool may_stay = N == 3 && !activation_ && plan_.nest.run_length % 8 == 0 &&
                          plan_.nest.run_length * widest > 32;
    for (size_t i = 1; may_stay && i < N; ++i)
      if (is_written_again(operand_nest(plan_.nest, i), plan_.broadcast[i])) return false;
    return true;
  }
  void join_runs() const {
    const size_t run = plan_.nest.run_length;
    work_split split = refined(plan_.split, run);
    split.columns_per_chunk = run;
    for_each_chunk(split, run, threads_, [&](range rows, size_t, size_t) {
      const size_t begin = rows.begin * run;
      input_packer inputs[N - 1];
      for (size_t i = 1; i < N; ++i)
        inputs[i - 1].load(plan_.nest, i, plan_.broadcast[i], operands_.data[i], element_bytes(operands_.type[i]));
      compute(0, static_cast<std::byte*>(operands_.data[0]) + begin * size_, (rows.end - rows.begin) * run,
              input_packer::max_elements,
              [&](size_t i, size_t first, size_t count) { return inputs[i - 1].at(begin + first, count); });
    });
  }

  void take_runs() const {
    const unsigned form = form_of(plan_.broadcast);
    const auto run = kernel_.run[form];
    if ((!streams_ || plan_.nest.run_length * size_ < least_streamed) && !activation_)
      return parallel_inner_loops(plan_, [&](const auto& first, const auto& steps, size_t n, size_t runs) {
        at(first, [&](void* out, const void** in) {
          for (const std::array<ptrdiff_t, N> bytes = bytes_of(steps);; out = static_cast<std::byte*>(out) + bytes[0]) {
            run(out, in, n);
            if (--runs == 0) return;
            for (size_t i = 1; i < N; ++i) in[i - 1] = static_cast<const std::byte*>(in[i - 1]) + bytes[i];
          }
        });
      }, threads_);
    parallel_elementwise(plan_, [&](const auto& offset, size_t n) {
      compute(form, operands_.at(0, offset[0]), n, activation_ ? 4096 : n + 1, [&](size_t i, size_t first, size_t) {
        return operands_.at(i, offset[i] + (plan_.broadcast[i] ? 0 : static_cast<ptrdiff_t>(first)));
      });
    }, threads_);
  }

  // Runs of one element, a whole dimension at a time.
  void take_singles() const {
    loop_nest<N> rows = plan_.nest;
    const size_t k = find_inner_dimension(rows), n = rows.size[k];
    ptrdiff_t strides[N];
    for (size_t i = 0; i < N; ++i) strides[i] = rows.stride[i][k];
    rows.remove(k);
    work_split split = plan_.split;
    split.rows = rows.run_count();
    split.columns_per_chunk = std::min(n, split.rows_per_chunk);
    split.rows_per_chunk = std::max<size_t>(1, split.rows_per_chunk / n);
    for_each_chunk(refined(split, n), n, threads_, [&](range some, size_t first, size_t count) {
      for_each_run(rows, some, [&](std::array<ptrdiff_t, N> offset, size_t) {
        for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(first) * strides[i];
        at(offset, [&](void* out, const void* const* in) { kernel_.singles(out, in, count, strides); });
      });
    });
  }

 private:
  template <class F> void at(const std::array<ptrdiff_t, N>& offset, F&& f) const {
    const void* in[3];
    for (size_t i = 1; i < N; ++i) in[i - 1] = operands_.at(i, offset[i]);
    for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
    f(operands_.at(0, offset[0]), in);
  }

  std::array<ptrdiff_t, N> bytes_of(std::array<ptrdiff_t, N> elements) const {
    for (size_t i = 0; i < N; ++i) elements[i] *= static_cast<ptrdiff_t>(element_bytes(operands_.type[i]));
    return elements;
  }

  // Computes n results, at most `most` at a time, and what follows them. Their inputs are where
  // find(input, first, count) says.
  template <class F> void compute(unsigned form, void* out, size_t n, size_t most, const F& find) const {
    const auto compute_blocks = [&](void* results, size_t first, size_t all) {
      const void* in[3];
      for (size_t i = N; i < 4; ++i) in[i - 1] = operands_.data[i];
      for (size_t done = 0, count; done < all; done += count) {
        // No piece is short: some functions compute a few elements in another way than many.
        count = all - done < most ? all - done : most / 2;
        for (size_t i = 1; i < N; ++i) in[i - 1] = find(i, first + done, count);
        void* const block = static_cast<std::byte*>(results) + done * size_;
        kernel_.run[form](block, in, count);
        if (activation_) apply_bias_and_activation(operands_.type[0], block, block, *activation_, count, 0);
      }
    };
    if (streams_) stream_elements(out, size_, n, compute_blocks);
    else compute_blocks(out, 0, n);
  }

  const arithmetic_kernel& kernel_;
  const nest_plan<N>& plan_;
  const kernel_operands<N>& operands_;
  const size_t threads_;
  const VELTActivation* const activation_;
  const size_t size_;                                // of a result
  bool streams_;                                     // results go to memory past the caches
};

// Runs a kernel over a plan, on at most `threads` threads, or as many as there are. An activation may follow runs of
// more than one element: each block, while it is in the nearest cache.
template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const nest_plan<N>& plan, const kernel_operands<N>& operands,
                size_t threads = 0, const VELTActivation* activation = nullptr) {
  const loop_nest<N>& nest = plan.nest;
  if (is_single_run(plan) && !activation &&
      !leaves_caches(nest.run_length * element_bytes(operands.type[0]), 1))
    return kernel.run[form_of(plan.broadcast)](operands.data[0], &operands.data[1], nest.run_length);
  const kernel_run<N> all(kernel, plan, operands, threads, activation);
  // A run whose only input is one element is filled with one result, which tanh computes in another way.
  const bool fills = N == 2 && plan.broadcast[1];
  if (all.has_short_runs()) all.join_runs();
  else if (nest.run_length != 1 || nest.rank == 0 || fills) all.take_runs();
  else all.take_singles();
}

}  // namespace velt
