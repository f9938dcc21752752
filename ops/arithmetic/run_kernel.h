// The one runner of arithmetic: kernels over plans (see plan.h).
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/data_movement/streaming.h"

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

  void* at(size_t i, const std::array<ptrdiff_t, N>& offset) const {
    return static_cast<std::byte*>(data[i]) + offset[i] * static_cast<ptrdiff_t>(element_bytes(type[i]));
  }
};

// Which of a kernel's forms takes these inputs: bit i says that input i stands still.
template <size_t N> unsigned form_of(const std::array<bool, N>& fixed) {
  unsigned form = 0;
  for (size_t i = 1; i < N; ++i) form |= unsigned{fixed[i]} << (i - 1);
  return form;
}

// Runs a kernel over a plan. Runs of one element, which a transposed operand gives, are taken a whole dimension at a
// time. On at most `threads` threads, or as many as there are.
template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const run_plan<N>& plan, const kernel_operands<N>& operands,
                size_t threads = 0) {
  if (plan.nest.rank == 0 && !plan.is_parallel() &&
      !leaves_caches(plan.nest.run * element_bytes(operands.type[0]), 1))
    return kernel.run[form_of(plan.fixed)](operands.data[0], &operands.data[1], plan.nest.run);
  const auto at = [&](const auto& offset, auto&& f) {
    const void* in[3];
    for (size_t i = 1; i < N; ++i) in[i - 1] = operands.at(i, offset);
    for (size_t i = N; i < 4; ++i) in[i - 1] = operands.data[i];
    f(operands.at(0, offset), in);
  };
  // One input that stands still makes fills, which tanh computes in another way than runs.
  const bool fills = N == 2 && plan.fixed[1];
  if (plan.nest.run != 1 || plan.nest.rank == 0 || fills) {
    const auto run = kernel.run[form_of(plan.fixed)];
    const size_t size = element_bytes(operands.type[0]);
    const auto& data = operands.data;                // results in place are in a cache already
    const bool streams = std::find(data.begin() + 1, data.end(), data[0]) == data.end() &&
                         leaves_caches(plan.elements() * size, plan.is_parallel() ? threads : 1);
    run_elements(plan, [&](std::array<ptrdiff_t, N> offset, size_t n) {
      if (!streams) return at(offset, [&](void* out, const void* const* in) { run(out, in, n); });
      stream_elements(operands.at(0, offset), size, n, [&](void* results, size_t, size_t count) {
        at(offset, [&](void*, const void* const* in) { run(results, in, count); });
        for (size_t i = 1; i < N; ++i)
          if (!plan.fixed[i]) offset[i] += static_cast<ptrdiff_t>(count);
      });
    }, threads);
    return;
  }
  run_plan<N> rows = plan;
  const size_t n = plan.nest.size[0];
  ptrdiff_t strides[N];
  for (size_t i = 0; i < N; ++i) strides[i] = plan.nest.stride[i][0];
  rows.nest.remove(0);
  rows.split = undivided(rows.nest.rows(), 1);
  rows.split.parallel = plan.split.parallel;
  rows.split.single_thread = plan.split.single_thread;
  rows.split.rows_per_piece = plan.split.parallel ? (plan.split.rows_per_piece - 1) / n + 1 : rows.split.rows;
  run_elements(rows, [&](const auto& offset, size_t) {
    at(offset, [&](void* out, const void* const* in) { kernel.singles(out, in, n, strides); });
  }, threads);
}

}  // namespace velt
