#include "ops/arithmetic/classic/gradient_plan.h"

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// `add_runs_elementwise` adds `count` runs of terms, one after the other, to an array of sums. After each run, it
// continues `stride` elements further in this array. If the stride is 0, all runs are added to the same sums. In this
// case, it calls `add_to_shared_sums`, which keeps these sums in registers.
template <size_t width> void add_to_shared_sums(float* sums, const float* terms, size_t run_length, size_t count) {
  float registers[width];
  std::copy_n(sums, width, registers);
  for (; count > 0; --count, terms += run_length)
    for (size_t k = 0; k < width; ++k) registers[k] = terms[k] + registers[k];
  std::copy_n(registers, width, sums);
}
void add_runs_elementwise(float* sums, ptrdiff_t stride, const float* terms, size_t run_length, size_t count) {
  if (stride == 0) {
    for (size_t k = 0, width; k < run_length; k += width) {
      constexpr decltype(&add_to_shared_sums<1>) functions_by_width[] = {add_to_shared_sums<1>, add_to_shared_sums<2>,
                                                                         add_to_shared_sums<3>, add_to_shared_sums<4>};
      width = run_length - k >= 16 ? 16 : std::min<size_t>(run_length - k, 4);
      (width == 16 ? add_to_shared_sums<16> : functions_by_width[width - 1])(sums + k, terms + k, run_length, count);
    }
    return;
  }
  for (; count > 0; --count, sums += stride, terms += run_length)
    for (size_t k = 0; k < run_length; ++k) sums[k] = terms[k] + sums[k];
}

// Returns the sum of n contiguous terms. Adds them in the same order as the kernels do (see gradient_rows.h).
template <size_t lane_count> float sum_run(const float* terms, size_t n) {
  const size_t tail_begin = n - lane_count, blocks_end = lane_count * std::max<size_t>(1, (n - 1) / lane_count);
  float sums[lane_count];
  for (size_t k = 0; k < lane_count; ++k) sums[k] = tail_begin + k < blocks_end ? 0 : terms[tail_begin + k];
  for (size_t i = 0; i < blocks_end; i += lane_count)
    for (size_t k = 0; k < lane_count; ++k) sums[k] = sums[k] + terms[i + k];
  for (size_t half_width = lane_count / 2; half_width > 0; half_width /= 2)
    for (size_t k = 0; k < half_width; ++k) sums[k] += sums[k + half_width];
  return sums[0];
}
void add_run_totals(float* sums, ptrdiff_t stride, const float* terms, size_t run_length, size_t count) {
  const auto sum = run_length <= 4    ? sum_run<2>
                   : run_length <= 8  ? sum_run<4>
                   : run_length <= 16 ? sum_run<8>
                                      : sum_run<16>;
  for (; count > 0; --count, sums += stride, terms += run_length) *sums = sum(terms, run_length) + *sums;
}

// Processes several short runs in one kernel call, to compute gradients faster. For this, the inputs are first packed
// into contiguous blocks (see input_packer.h).
class packed_gradient_computation {
 public:
  packed_gradient_computation(const backward_plan& plan, const nest_operands& operands, const gradient (&gradients)[3],
                              size_t input_count)
      : plan_(plan), operands_(operands), gradients_(gradients), input_count_(input_count) {}

  // Whether runs are so short that they should be packed, and all gradients support this. Each gradient must have the
  // strides of the output's gradient, or consist of fp32 sums in a buffer of its own.
  bool supports_operands() const {
    constexpr size_t max_short_run_length = 64;
    if (!has_short_runs(plan_.nest, max_short_run_length)) return false;
    for (size_t i = 0; i < input_count_; ++i) {
      const view* const gradient_view = operands_[first_delta + i].tensor;
      if (!gradient_view || has_strides_of_output_gradient(i)) continue;
      if (gradient_view->data_type != VELTDataTypeFloat32 || gradients_[i].mode != gradient_mode::add) return false;
      for (size_t j = 0; j < input_count_; ++j)
        if (const view* const other_gradient = operands_[first_delta + j].tensor;
            j != i && other_gradient && other_gradient->data == gradient_view->data)
          return false;
    }
    return true;
  }

  void compute_runs(const arithmetic_backward_kernel& kernel, range runs) const {
    const size_t run_length = plan_.nest.run_length, max_runs_per_call = input_packer::max_elements / run_length;
    input_packer inputs[3];
    alignas(64) float terms[3][input_packer::max_elements];
    for (size_t i = 0; i < input_count_; ++i)
      if (const view* const input = operands_[first_input + i].tensor)
        inputs[i].set_input(plan_.nest, first_input + i, plan_.broadcast[first_input + i], input->data,
                            element_bytes(input->data_type));
    for (range chunk = runs; chunk.begin < runs.end; chunk.begin = chunk.end) {
      chunk.end = std::min(runs.end, chunk.begin + max_runs_per_call);
      const size_t first_element = chunk.begin * run_length, n = (chunk.end - chunk.begin) * run_length;
      gradient chunk_gradients[3];
      const void* in[3] = {};
      for (size_t i = 0; i < input_count_; ++i) {
        if (operands_[first_input + i].tensor) in[i] = inputs[i].get_packed_elements(first_element, n);
        if (!operands_[first_delta + i].tensor) continue;
        chunk_gradients[i] = gradients_[i];
        if (has_strides_of_output_gradient(i))
          chunk_gradients[i].data = get_element_address(first_delta + i, first_element);
        else chunk_gradients[i] = {terms[i], gradient_mode::store, false, true};
      }
      kernel.compute_gradients(chunk_gradients, in, get_element_address(0, first_element), n);
      for (size_t i = 0; i < input_count_; ++i)
        if (operands_[first_delta + i].tensor && !has_strides_of_output_gradient(i))
          add_terms_to_gradient(first_delta + i, chunk, terms[i]);
    }
  }

 private:
  // Whether the gradient of input i has the strides of the output's gradient.
  bool has_strides_of_output_gradient(size_t i) const {
    return !plan_.broadcast[first_delta + i] && plan_.nest.stride[first_delta + i] == plan_.nest.stride[0];
  }
  void* get_element_address(size_t i, size_t element) const { return element_ptr(*operands_[i].tensor, element); }
  void add_terms_to_gradient(size_t operand, range runs, const float* terms) const {
    const loop_nest<1> sum_nest = extract_operand_nest(plan_.nest, operand);
    for_each_inner_loop(sum_nest, runs, [&](const auto& offset, size_t count) {
      (plan_.broadcast[operand] ? add_run_totals : add_runs_elementwise)(
          static_cast<float*>(operands_[operand].tensor->data) + offset[0], sum_nest.stride[0][0], terms,
          sum_nest.run_length, count);
      terms += count * sum_nest.run_length;
    });
  }

  const backward_plan& plan_;
  const nest_operands& operands_;
  const gradient (&gradients_)[3];
  const size_t input_count_;
};

}  // namespace

backward_plan plan_backward(const nest_operands& operands, size_t input_count, bool transcendental, size_t threads) {
  const view& delta = *operands[0].tensor;
  const auto stride_of = [&](size_t i, size_t k) {
    return operands[i].tensor ? broadcast_stride(*operands[i].tensor, delta, k) : 0;
  };
  backward_plan plan;
  loop_nest<operand_count>& nest = plan.nest;
  // An input and its gradient are marked as broadcast if they have one element per run. Kernels with one input don't
  // support this.
  for (size_t i = 0; i < input_count && input_count > 1; ++i) {
    const size_t operand = operands[first_delta + i].tensor ? first_delta + i : first_input + i;
    plan.broadcast[first_delta + i] = plan.broadcast[first_input + i] =
        operands[operand].tensor && stride_of(operand, 0) == 0;
  }
  size_t run_dimension_count = 0;
  const auto can_extend_run = [&] {
    for (size_t i = 0; i < operand_count; ++i)
      if (operands[i].limits_run_length &&
          stride_of(i, run_dimension_count) != (plan.broadcast[i] ? 0 : static_cast<ptrdiff_t>(nest.run_length)))
        return false;
    return true;
  };
  for (; run_dimension_count < delta.rank && can_extend_run(); ++run_dimension_count)
    nest.run_length *= delta.size[run_dimension_count];

  const auto is_summed_dimension = [&](size_t d) {
    for (size_t i = 0; i < input_count; ++i)
      if (operands[first_delta + i].tensor && stride_of(first_delta + i, d) == 0) return true;
    return false;
  };
  size_t group_count = 1, rows_per_group = 1;
  for (size_t d = run_dimension_count; d < delta.rank; ++d)
    (is_summed_dimension(d) ? rows_per_group : group_count) *= delta.size[d];
  const auto add_dimensions = [&](auto&& is_included) {
    for (size_t d = run_dimension_count; d < delta.rank; ++d) {
      if (delta.size[d] == 1 || !is_included(d)) continue;
      std::array<ptrdiff_t, operand_count> strides;
      for (size_t i = 0; i < operand_count; ++i) strides[i] = stride_of(i, d);
      nest.add_dimension(delta.size[d], strides);
    }
  };
  const bool has_sums = rows_per_group != 1;
  if (split_filter_work({group_count, rows_per_group, nest.run_length, false}, transcendental, threads).parallel) {
    add_dimensions(is_summed_dimension);
    add_dimensions([&](size_t d) { return !is_summed_dimension(d); });
  } else {
    add_dimensions([](size_t) { return true; });
    rows_per_group *= std::exchange(group_count, 1);
  }
  if (nest.run_length == 1 && nest.rank > 0) {
    merge_dimensions(nest);
    // If there are sums, the inner loop must be the first dimension, because the order of the terms must not change.
    const size_t inner_axis = has_sums ? 0 : find_inner_dimension(nest);
    plan.strided_call_length = nest.size[inner_axis];
    for (size_t i = 0; i < operand_count; ++i) plan.call_strides[i] = nest.stride[i][inner_axis];
    nest.remove_dimension(inner_axis);
    (rows_per_group > 1 ? rows_per_group : group_count) /= plan.strided_call_length;
  }
  const bool sums_within_runs = std::any_of(&plan.broadcast[first_delta], &plan.broadcast[first_input],
                                            [](bool is_broadcast) { return is_broadcast; });
  const bool can_split_runs = plan.strided_call_length ? !has_sums : !sums_within_runs;
  plan.split = split_filter_work({group_count, rows_per_group, plan.elements_per_call(), can_split_runs},
                                 transcendental, threads);
  return plan;
}

void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const nest_operands& operands,
                  const gradient (&gradients)[3], size_t input_count, size_t threads) {
  if (const packed_gradient_computation packed(plan, operands, gradients, input_count); packed.supports_operands()) {
    work_split split = plan.split;
    split.run_chunk_length = plan.nest.run_length;
    return for_each_chunk(split, plan.nest.run_length, threads,
                          [&](range runs, size_t, size_t) { packed.compute_runs(kernel, runs); });
  }
  // Element sizes in bytes, computed before the loop, because runs may be short.
  std::array<ptrdiff_t, operand_count> element_size{};
  for (size_t i = 0; i < operand_count; ++i)
    if (operands[i].tensor) element_size[i] = static_cast<ptrdiff_t>(element_bytes(operands[i].tensor->data_type));
  // Kernels expect the inner strides in this order: gradients, inputs, gradient of the output.
  ptrdiff_t strides[operand_count] = {};
  std::copy_n(&plan.call_strides[first_delta], input_count, strides);
  std::copy_n(&plan.call_strides[first_input], input_count, strides + input_count);
  strides[2 * input_count] = plan.call_strides[0];

  for_each_chunk(plan.split, plan.elements_per_call(), threads, [&](range runs, size_t first_element, size_t n) {
    for_each_run(plan.nest, runs, [&](const auto& offset, size_t) {
      const auto element_pointer = [&](size_t i) -> void* {
        if (!operands[i].tensor) return nullptr;
        const ptrdiff_t stride = plan.strided_call_length ? plan.call_strides[i] : !plan.broadcast[i],
                        element_offset = offset[i] + static_cast<ptrdiff_t>(first_element) * stride;
        return static_cast<std::byte*>(operands[i].tensor->data) + element_offset * element_size[i];
      };
      gradient run_gradients[3];
      const void* in[3];
      for (size_t i = 0; i < input_count; ++i) {
        run_gradients[i] = gradients[i];
        run_gradients[i].data = element_pointer(first_delta + i);
        in[i] = element_pointer(first_input + i);
      }
      if (plan.strided_call_length)
        kernel.compute_strided_gradients(run_gradients, in, element_pointer(0), n, strides);
      else
        kernel.compute_gradients(run_gradients, in, element_pointer(0), n);
    });
  });
}

}  // namespace velt
