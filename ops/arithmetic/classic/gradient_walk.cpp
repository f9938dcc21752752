/*
 * Calls a kernel over runs of elements to compute the gradients of an operation's inputs.
 * plan_backward finds the run length, orders the remaining dimensions and settles how threads
 * divide them; run_backward then needs that plan together with the same operands. The kernel gets
 * one run at a time, a line of single-element runs with a step for each operand, or, through
 * joined_backward, many short runs at once. In the joined case, gradients laid out unlike the
 * output's go to a buffer first, and their terms are added to the sums in row order.
 */
#include "ops/arithmetic/classic/gradient_walk.h"

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Runs of terms are added to sums, one after another: all to the same, which stay in registers, or each `step` sums
// further on.
template <size_t width> void add_to_same(float* sums, const float* terms, size_t run, size_t count) {
  float kept[width];
  std::copy_n(sums, width, kept);
  for (; count > 0; --count, terms += run)
    for (size_t k = 0; k < width; ++k) kept[k] = terms[k] + kept[k];
  std::copy_n(kept, width, sums);
}
void add_runs(float* sums, ptrdiff_t step, const float* terms, size_t run, size_t count) {
  if (step == 0) {
    // Blocks are 16 wide while that many elements remain, then at most 4: a run of 23 is added as
    // 16, 4 and 3. A block passes through all `count` runs before the next one starts, which keeps
    // the order of terms within each sum.
    for (size_t k = 0, width; k < run; k += width) {
      constexpr decltype(&add_to_same<1>) by_width[] = {add_to_same<1>, add_to_same<2>, add_to_same<3>, add_to_same<4>};
      width = run - k >= 16 ? 16 : std::min<size_t>(run - k, 4);
      (width == 16 ? add_to_same<16> : by_width[width - 1])(sums + k, terms + k, run, count);
    }
    return;
  }
  for (; count > 0; --count, sums += step, terms += run)
    for (size_t k = 0; k < run; ++k) sums[k] = terms[k] + sums[k];
}

// The sum of a run, in the order in which the kernels for runs form it (see gradient_rows.h).
template <size_t width> float sum_run(const float* terms, size_t n) {
  // The tail is loaded first, with zeros for terms that the steps below add anyway. For n = 7 and
  // width 4, `last` is 3 and `steps_end` is 4: the sums start as 0, t4, t5, t6 and then gain t0 to
  // t3. `n` must be at least `width`, or `last` wraps around.
  const size_t last = n - width, steps_end = width * std::max<size_t>(1, (n - 1) / width);
  float sums[width];
  for (size_t k = 0; k < width; ++k) sums[k] = last + k < steps_end ? 0 : terms[last + k];
  for (size_t i = 0; i < steps_end; i += width)
    for (size_t k = 0; k < width; ++k) sums[k] = sums[k] + terms[i + k];
  for (size_t half = width / 2; half > 0; half /= 2)
    for (size_t k = 0; k < half; ++k) sums[k] += sums[k + half];
  return sums[0];
}
void add_run_sums(float* sums, ptrdiff_t step, const float* terms, size_t run, size_t count) {
  // A run is summed by itself before the old value joins, so the rounding differs from adding its
  // terms one by one.
  const auto sum = run <= 4 ? sum_run<2> : run <= 8 ? sum_run<4> : run <= 16 ? sum_run<8> : sum_run<16>;
  for (; count > 0; --count, sums += step, terms += run) *sums = sum(terms, run) + *sums;
}

// Gradients whose short runs are computed as one (see input_packer.h).
class joined_backward {
 public:
  joined_backward(const backward_plan& plan, const walked_operands& operands, const gradient (&gradients)[3],
                  size_t inputs)
      : plan_(plan), operands_(operands), gradients_(gradients), inputs_(inputs) {}

  // Each gradient lies as the output's does, or consists of fp32 sums that nothing else adds to.
  bool is_possible() const {
    constexpr size_t longest = 64;
    if (!has_short_runs(plan_.nest, longest)) return false;
    for (size_t i = 0; i < inputs_; ++i) {
      const view* const tensor = operands_[deltas_at + i].tensor;
      if (!tensor || is_aligned(i)) continue;
      if (tensor->data_type != VELTDataTypeFloat32 || gradients_[i].mode != gradient_mode::add) return false;
      // Buffered terms are added only after a kernel call for many runs. Two gradients that start
      // at the same address would then receive their terms in another order than run by run.
      for (size_t j = 0; j < inputs_; ++j)
        if (const view* const other = operands_[deltas_at + j].tensor; j != i && other && other->data == tensor->data)
          return false;
    }
    return true;
  }

  void run(const arithmetic_backward_kernel& kernel, range rows) const {
    // The limit on run lengths in is_possible must not exceed max_elements: if `most` were 0, the
    // loop over parts would never advance.
    const size_t width = plan_.nest.run_length, most = input_packer::max_elements / width;
    input_packer inputs[3];
    alignas(64) float terms[3][input_packer::max_elements];
    for (size_t i = 0; i < inputs_; ++i)
      if (const view* const input = operands_[inputs_at + i].tensor)
        inputs[i].load(plan_.nest, inputs_at + i, plan_.broadcast[inputs_at + i], input->data,
                       element_bytes(input->data_type));
    for (range part = rows; part.begin < rows.end; part.begin = part.end) {
      part.end = std::min(rows.end, part.begin + most);
      const size_t first = part.begin * width, n = (part.end - part.begin) * width;
      gradient placed[3];
      const void* in[3] = {};
      for (size_t i = 0; i < inputs_; ++i) {
        if (operands_[inputs_at + i].tensor) in[i] = inputs[i].at(first, n);
        if (!operands_[deltas_at + i].tensor) continue;
        placed[i] = gradients_[i];
        if (is_aligned(i)) placed[i].data = at(deltas_at + i, first);
        else placed[i] = {terms[i], gradient_mode::store, false, true};
      }
      kernel.run(placed, in, at(0, first), n);
      for (size_t i = 0; i < inputs_; ++i)
        if (operands_[deltas_at + i].tensor && !is_aligned(i)) add(deltas_at + i, part, terms[i]);
    }
  }

 private:
  // Whether a gradient lies as the output's.
  bool is_aligned(size_t i) const {
    return !plan_.broadcast[deltas_at + i] && plan_.nest.stride[deltas_at + i] == plan_.nest.stride[0];
  }
  void* at(size_t i, size_t element) const { return element_ptr(*operands_[i].tensor, element); }
  void add(size_t operand, range rows, const float* terms) const {
    const loop_nest<1> sums = operand_nest(plan_.nest, operand);
    for_each_inner_loop(sums, rows, [&](const auto& offset, size_t count) {
      (plan_.broadcast[operand] ? add_run_sums : add_runs)(
          static_cast<float*>(operands_[operand].tensor->data) + offset[0], sums.stride[0][0], terms, sums.run_length,
          count);
      // Terms are packed run after run, so this relies on the inner loops being visited in row
      // order.
      terms += count * sums.run_length;
    });
  }

  const backward_plan& plan_;
  const walked_operands& operands_;
  const gradient (&gradients_)[3];
  const size_t inputs_;
};

}  // namespace

backward_plan plan_backward(const walked_operands& operands, size_t inputs, bool transcendental, size_t threads) {
  const view& delta = *operands[0].tensor;
  const auto stride = [&](size_t i, size_t k) {
    return operands[i].tensor ? broadcast_stride(*operands[i].tensor, delta, k) : 0;
  };
  backward_plan plan;
  loop_nest<operand_count>& nest = plan.nest;
  // An input and its gradient stand still together. Functions of one input have no form for that.
  for (size_t i = 0; i < inputs && inputs > 1; ++i) {
    // Without a gradient for this input, the input itself shows whether it is broadcast. Both
    // flags are set alike.
    const size_t own = operands[deltas_at + i].tensor ? deltas_at + i : inputs_at + i;
    plan.broadcast[deltas_at + i] = plan.broadcast[inputs_at + i] = operands[own].tensor && stride(own, 0) == 0;
  }
  size_t k = 0;
  const auto continues = [&] {
    // A dimension extends the run if its stride equals the length so far, or is 0 for a broadcast
    // operand. With sizes 8 and 5, strides 1 and 8 allow a run of 40, but a deciding operand with
    // strides 0 and 1 ends it at 8.
    for (size_t i = 0; i < operand_count; ++i)
      if (operands[i].decides_runs && stride(i, k) != (plan.broadcast[i] ? 0 : static_cast<ptrdiff_t>(nest.run_length)))
        return false;
    return true;
  };
  for (; k < delta.rank && continues(); ++k) nest.run_length *= delta.size[k];

  const auto is_summed = [&](size_t d) {
    for (size_t i = 0; i < inputs; ++i)
      if (operands[deltas_at + i].tensor && stride(deltas_at + i, d) == 0) return true;
    return false;
  };
  size_t groups = 1, rows_per_group = 1;
  // If the outer dimensions are 5, which is summed, and 7, which is not, there are 7 groups of 5
  // rows.
  for (size_t d = k; d < delta.rank; ++d) (is_summed(d) ? rows_per_group : groups) *= delta.size[d];
  const auto add_dimensions = [&](auto&& belongs) {
    for (size_t d = k; d < delta.rank; ++d) {
      if (delta.size[d] == 1 || !belongs(d)) continue;
      std::array<ptrdiff_t, operand_count> strides;
      for (size_t i = 0; i < operand_count; ++i) strides[i] = stride(i, d);
      nest.add(delta.size[d], strides);
    }
  };
  // Recorded now, because the serial branch below also multiplies dimensions without sums into
  // `rows_per_group`.
  const bool has_sums = rows_per_group != 1;
  if (split_classic({groups, rows_per_group, nest.run_length, false}, transcendental, threads).parallel) {
    add_dimensions(is_summed);
    add_dimensions([&](size_t d) { return !is_summed(d); });
  } else {
    add_dimensions([](size_t) { return true; });
    // The dimensions keep their order here, so rows of a group are no longer adjacent. Everything
    // becomes one group, such as 35 rows instead of 7 groups of 5.
    rows_per_group *= std::exchange(groups, 1);
  }
  if (nest.run_length == 1 && nest.rank > 0) {
    merge(nest);
    // The order of sums is that of the dimensions.
    const size_t line = has_sums ? 0 : find_inner_dimension(nest);
    plan.line = nest.size[line];
    for (size_t i = 0; i < operand_count; ++i) plan.step[i] = nest.stride[i][line];
    // The size and strides must be read before the dimension is removed. Its rows now belong to
    // one call, so the row counts shrink: 7 groups of 5 rows with a line of 5 become 7 groups of
    // 1.
    nest.remove(line);
    (rows_per_group > 1 ? rows_per_group : groups) /= plan.line;
  }
  const bool sums_runs =
      std::any_of(&plan.broadcast[deltas_at], &plan.broadcast[inputs_at], [](bool fixed) { return fixed; });
  // Cutting a call along a summed direction would let two threads add to the same element. For
  // lines the test is coarser: a sum along any outer dimension prevents the cut.
  const bool divisible = plan.line ? !has_sums : !sums_runs;
  plan.split = split_classic({groups, rows_per_group, plan.length(), divisible}, transcendental, threads);
  return plan;
}

void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const walked_operands& operands,
                  const gradient (&gradients)[3], size_t inputs, size_t threads) {
  if (const joined_backward joined(plan, operands, gradients, inputs); joined.is_possible()) {
    work_split split = plan.split;
    // joined_backward::run ignores the column range, so each chunk must cover whole runs.
    split.columns_per_chunk = plan.nest.run_length;
    return for_each_chunk(split, plan.nest.run_length, threads,
                          [&](range rows, size_t, size_t) { joined.run(kernel, rows); });
  }
  std::array<ptrdiff_t, operand_count> size{};  // of an element, found once: runs may be short
  for (size_t i = 0; i < operand_count; ++i)
    if (operands[i].tensor) size[i] = static_cast<ptrdiff_t>(element_bytes(operands[i].tensor->data_type));
  // A line's strides in the order of the kernels: gradients, inputs, the output's gradient.
  ptrdiff_t steps[operand_count] = {};
  // For two inputs, this gives the steps of operands 1, 2, 4, 5 and 0.
  std::copy_n(&plan.step[deltas_at], inputs, steps);
  std::copy_n(&plan.step[inputs_at], inputs, steps + inputs);
  steps[2 * inputs] = plan.step[0];

  for_each_chunk(plan.split, plan.length(), threads, [&](range rows, size_t column, size_t n) {
    for_each_run(plan.nest, rows, [&](const auto& offset, size_t) {
      const auto at = [&](size_t i) -> void* {
        if (!operands[i].tensor) return nullptr;
        // Offsets count elements until the last multiplication. In a run, a broadcast operand has
        // step 0 and stays at its element whatever the column is.
        const ptrdiff_t step = plan.line ? plan.step[i] : !plan.broadcast[i],
                        elements = offset[i] + static_cast<ptrdiff_t>(column) * step;
        return static_cast<std::byte*>(operands[i].tensor->data) + elements * size[i];
      };
      gradient placed[3];
      const void* in[3];
      for (size_t i = 0; i < inputs; ++i) {
        placed[i] = gradients[i];
        placed[i].data = at(deltas_at + i);
        in[i] = at(inputs_at + i);
      }
      if (plan.line)
        kernel.singles(placed, in, at(0), n, steps);
      else
        kernel.run(placed, in, at(0), n);
    });
  });
}

}  // namespace velt
