#include "ops/arithmetic/classic/gradient_plan.h"

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// --- Sums of terms ---------------------------------------------------------------------------------------------------

// Adds `count` successive runs of terms to the same sums. Only uses the first `width` terms of each run, so that the
// sums stay in registers. Not inlined, because the compiler would then keep fewer of them there.
template <size_t width>
[[gnu::noinline]] void add_to_shared_sums(float* sums, const float* terms, size_t run_length, size_t count) {
  float registers[width];
  std::copy_n(sums, width, registers);
  for (; count > 0; --count, terms += run_length)
    for (size_t k = 0; k < width; ++k) registers[k] = terms[k] + registers[k];
  std::copy_n(registers, width, sums);
}

void add_runs_to_shared_sums(float* sums, const float* terms, size_t run_length, size_t count) {
  size_t k = 0;
  for (; run_length - k >= 16; k += 16) add_to_shared_sums<16>(sums + k, terms + k, run_length, count);
  for (; run_length - k >= 4; k += 4) add_to_shared_sums<4>(sums + k, terms + k, run_length, count);
  switch (run_length - k) {
    case 3: return add_to_shared_sums<3>(sums + k, terms + k, run_length, count);
    case 2: return add_to_shared_sums<2>(sums + k, terms + k, run_length, count);
    case 1: return add_to_shared_sums<1>(sums + k, terms + k, run_length, count);
    default: return;
  }
}

// Adds `count` successive runs of terms to an array of sums. The sums of successive runs are `stride` elements apart,
// or the same if the stride is 0.
void add_runs_elementwise(float* sums, ptrdiff_t stride, const float* terms, size_t run_length, size_t count) {
  if (stride == 0) return add_runs_to_shared_sums(sums, terms, run_length, count);
  for (; count > 0; --count, sums += stride, terms += run_length)
    for (size_t k = 0; k < run_length; ++k) sums[k] = terms[k] + sums[k];
}

// Returns the sum of n contiguous terms, where n is at least `lane_count`. Adds them in the same order as the kernels
// do (see gradient_rows.h): in blocks of `lane_count` terms, each of which is added to a partial sum of its own.
template <size_t lane_count> float sum_run(const float* terms, size_t n) {
  // The last block ends with the last term, so it can overlap the blocks before. The partial sums begin with the terms
  // that only the last block has. For example, 10 terms in blocks of 4 are the terms 0 to 3, 4 to 7 and 6 to 9, and
  // the partial sums begin with 0, 0, and the terms 8 and 9. If there is only one block, it counts as one of the other
  // blocks.
  const size_t last_block_begin = n - lane_count;
  const size_t other_blocks_end = lane_count * std::max<size_t>(1, (n - 1) / lane_count);
  float sums[lane_count];
  for (size_t k = 0; k < lane_count; ++k) {
    const bool is_in_other_block = last_block_begin + k < other_blocks_end;
    sums[k] = is_in_other_block ? 0 : terms[last_block_begin + k];
  }
  for (size_t i = 0; i < other_blocks_end; i += lane_count)
    for (size_t k = 0; k < lane_count; ++k) sums[k] = sums[k] + terms[i + k];
  for (size_t half_width = lane_count / 2; half_width > 0; half_width /= 2)
    for (size_t k = 0; k < half_width; ++k) sums[k] += sums[k + half_width];
  return sums[0];
}

using run_sum = float (*)(const float* terms, size_t n);
run_sum select_run_sum(size_t run_length) {
  if (run_length <= 4) return sum_run<2>;
  if (run_length <= 8) return sum_run<4>;
  if (run_length <= 16) return sum_run<8>;
  return sum_run<16>;
}

// Adds the total of each of `count` successive runs of terms to a single element. These elements are `stride` elements
// apart.
void add_run_totals(float* sums, ptrdiff_t stride, const float* terms, size_t run_length, size_t count) {
  const run_sum sum = select_run_sum(run_length);
  for (; count > 0; --count, sums += stride, terms += run_length) *sums = sum(terms, run_length) + *sums;
}

// --- Execution -------------------------------------------------------------------------------------------------------

// Processes several short runs in one kernel call, to compute gradients faster. For this, the inputs are first packed
// into contiguous blocks (see input_packer.h).
class packed_gradient_computation {
 public:
  packed_gradient_computation(const arithmetic_backward_kernel& kernel, const backward_plan& plan,
                              const nest_operands& operands, const gradient (&gradients)[3], size_t input_count)
      : kernel_(kernel), plan_(plan), operands_(operands), gradients_(gradients), input_count_(input_count) {}

  // Whether runs are so short that they should be packed, and all gradients support this. Each gradient must have the
  // strides of the output's gradient, or consist of fp32 sums in a buffer of its own.
  bool supports_operands() const {
    constexpr size_t max_short_run_length = 64;
    if (!has_short_runs(plan_.nest, max_short_run_length)) return false;
    for (size_t i = 0; i < input_count_; ++i) {
      if (!has_gradient(i) || has_strides_of_output_gradient(i)) continue;
      const bool has_fp32_sums = operands_[first_delta + i].tensor->data_type == VELTDataTypeFloat32 &&
                                 gradients_[i].mode == gradient_mode::add;
      if (!has_fp32_sums || shares_gradient_buffer(i)) return false;
    }
    return true;
  }

  void compute_all_runs(size_t threads) const {
    for_each_chunk_of_runs(plan_.split, [&](range runs) { compute_runs(runs); }, threads);
  }

 private:
  void compute_runs(range runs) const {
    input_packer inputs[3];
    for (size_t i = 0; i < input_count_; ++i) {
      const size_t operand = first_input + i;
      const view* const input = operands_[operand].tensor;
      if (input)
        inputs[i].set_input(plan_.nest, operand, plan_.broadcast[operand], input->data,
                            element_bytes(input->data_type));
    }
    const size_t max_runs_per_call = input_packer::max_elements / plan_.nest.run_length;
    for_each_subrange(runs, max_runs_per_call, [&](range call_runs) { compute_packed_runs(call_runs, inputs); });
  }

  // Computes the gradients of several short runs in one kernel call. A run is a range of contiguous elements, such as a
  // row of a 1000 x 3 matrix. The kernel expects the elements of all runs one after the other, so `inputs` packs those
  // of the forward inputs in this order. The runs have at most `input_packer::max_elements` elements in total.
  //
  // A gradient with the strides of the output's gradient is written directly. Any other one is a sum, as that of a
  // broadcast input: the kernel writes the terms of this sum to a buffer, and they are added to the gradient
  // afterwards.
  void compute_packed_runs(range runs, input_packer (&inputs)[3]) const {
    const size_t first_element = runs.begin * plan_.nest.run_length;
    const size_t n = runs.size() * plan_.nest.run_length;
    alignas(64) float terms[3][input_packer::max_elements];
    gradient packed_gradients[3];
    const void* in[3] = {};
    for (size_t i = 0; i < input_count_; ++i) {
      if (operands_[first_input + i].tensor) in[i] = inputs[i].get_packed_elements(first_element, n);
      if (!has_gradient(i)) continue;
      if (has_strides_of_output_gradient(i)) {
        packed_gradients[i] = gradients_[i];
        packed_gradients[i].data = get_element_address(first_delta + i, first_element);
      } else {
        packed_gradients[i] = {
            .data = terms[i], .mode = gradient_mode::store, .is_single_element = false, .is_fp32 = true};
      }
    }
    kernel_.compute_gradients(packed_gradients, in, get_element_address(output_delta, first_element), n);
    for (size_t i = 0; i < input_count_; ++i)
      if (has_gradient(i) && !has_strides_of_output_gradient(i)) add_terms_to_gradient(first_delta + i, runs, terms[i]);
  }

  bool has_gradient(size_t i) const { return operands_[first_delta + i].tensor; }
  // Whether the gradient of input i has the strides of the output's gradient.
  bool has_strides_of_output_gradient(size_t i) const {
    return !plan_.broadcast[first_delta + i] && plan_.nest.stride[first_delta + i] == plan_.nest.stride[output_delta];
  }
  // Whether the gradient of another input has the same buffer as that of input i.
  bool shares_gradient_buffer(size_t i) const {
    const void* const buffer = operands_[first_delta + i].tensor->data;
    for (size_t j = 0; j < input_count_; ++j)
      if (j != i && has_gradient(j) && operands_[first_delta + j].tensor->data == buffer) return true;
    return false;
  }
  void* get_element_address(size_t i, size_t element) const { return element_ptr(*operands_[i].tensor, element); }

  // Adds the terms of `runs`, which are contiguous, to the sums that a gradient consists of.
  void add_terms_to_gradient(size_t operand, range runs, const float* terms) const {
    const loop_nest<1> sum_nest = extract_operand_nest(plan_.nest, operand);
    auto* const sums = static_cast<float*>(operands_[operand].tensor->data);
    const auto add_runs = plan_.broadcast[operand] ? add_run_totals : add_runs_elementwise;
    for_each_inner_loop(sum_nest, runs, [&](const auto& offset, size_t run_count) {
      add_runs(sums + offset[0], sum_nest.stride[0][0], terms, sum_nest.run_length, run_count);
      terms += run_count * sum_nest.run_length;
    });
  }

  const arithmetic_backward_kernel& kernel_;
  const backward_plan& plan_;
  const nest_operands& operands_;
  const gradient (&gradients_)[3];
  const size_t input_count_;
};

// Calls the kernel for each run, or for many runs with a single element at a time.
class direct_gradient_computation {
 public:
  // Prepares the sizes and strides for the kernel calls. `operands` has the gradient of the output, then the gradients
  // of the inputs (from index `first_delta` on), and then the inputs (from `first_input` on). A kernel call usually
  // processes a run, a range of elements that are contiguous in each operand, or broadcast (stride 0). If runs have a
  // single element, each call processes `plan.strided_call_length` runs instead, whose distances are
  // `plan.call_strides`.
  direct_gradient_computation(const arithmetic_backward_kernel& kernel, const backward_plan& plan,
                              const nest_operands& operands, const gradient (&gradients)[3], size_t input_count)
      : kernel_(kernel), plan_(plan), operands_(operands), gradients_(gradients), input_count_(input_count) {
    // Sizes and strides are computed only once, because runs may be short.
    for (size_t i = 0; i < operand_count; ++i) {
      if (!operands[i].tensor) continue;
      element_size_[i] = static_cast<ptrdiff_t>(element_bytes(operands[i].tensor->data_type));
      element_stride_[i] = plan.broadcast[i] ? 0 : 1;
      if (plan.strided_call_length) element_stride_[i] = plan.call_strides[i];
    }
    // Kernels expect the strides in this order: gradients, inputs, gradient of the output.
    std::copy_n(&plan.call_strides[first_delta], input_count, kernel_strides_);
    std::copy_n(&plan.call_strides[first_input], input_count, kernel_strides_ + input_count);
    kernel_strides_[2 * input_count] = plan.call_strides[output_delta];
  }

  void compute_all_runs(size_t threads) const {
    for_each_chunk(plan_.split, plan_.elements_per_call(), threads, [&](range runs, size_t first_element, size_t n) {
      for_each_run(plan_.nest, runs, [&](const auto& offset, size_t) { compute_run(offset, first_element, n); });
    });
  }

 private:
  using operand_offsets = std::array<ptrdiff_t, operand_count>;

  // Computes the gradients of all inputs for n elements of a run, beginning with element `first_element`. A run is a
  // range of contiguous elements, and `offset` has its offset in each operand. `gradients_` tells how each gradient is
  // written, but has no addresses, so they are set here. If `strided_call_length` isn't 0, runs have a single element,
  // and the n elements are successive runs, whose distances are `kernel_strides_`.
  void compute_run(const operand_offsets& offset, size_t first_element, size_t n) const {
    gradient run_gradients[3];
    const void* in[3];
    for (size_t i = 0; i < input_count_; ++i) {
      run_gradients[i] = gradients_[i];
      run_gradients[i].data = get_element_address(first_delta + i, offset, first_element);
      in[i] = get_element_address(first_input + i, offset, first_element);
    }
    const void* const out_delta = get_element_address(output_delta, offset, first_element);
    if (plan_.strided_call_length)
      kernel_.compute_strided_gradients(run_gradients, in, out_delta, n, kernel_strides_);
    else
      kernel_.compute_gradients(run_gradients, in, out_delta, n);
  }

  // Returns the address of an operand's element in a run, or null if the operand is missing.
  void* get_element_address(size_t operand, const operand_offsets& offset, size_t element) const {
    const view* const tensor = operands_[operand].tensor;
    if (!tensor) return nullptr;
    const ptrdiff_t element_offset = offset[operand] + static_cast<ptrdiff_t>(element) * element_stride_[operand];
    return static_cast<std::byte*>(tensor->data) + element_offset * element_size_[operand];
  }

  const arithmetic_backward_kernel& kernel_;
  const backward_plan& plan_;
  const nest_operands& operands_;
  const gradient (&gradients_)[3];
  const size_t input_count_;
  ptrdiff_t element_size_[operand_count] = {};               // in bytes
  ptrdiff_t element_stride_[operand_count] = {};             // distance of successive elements in a kernel call
  ptrdiff_t kernel_strides_[operand_count] = {};
};

// --- Plans -----------------------------------------------------------------------------------------------------------

// Returns the stride of an operand along a dimension of the output. It is 0 if the operand is broadcast or missing.
ptrdiff_t stride_of(const nest_operands& operands, size_t i, size_t dimension) {
  const view* const tensor = operands[i].tensor;
  return tensor ? broadcast_stride(*tensor, *operands[output_delta].tensor, dimension) : 0;
}

// Marks the operands that have one element per run. An input and its gradient are always marked together.
void mark_broadcast_operands(backward_plan& plan, const nest_operands& operands, size_t input_count) {
  if (input_count == 1) return;                        // kernels with one input don't support this
  for (size_t i = 0; i < input_count; ++i) {
    const size_t operand = operands[first_delta + i].tensor ? first_delta + i : first_input + i;
    const bool has_single_element = operands[operand].tensor && stride_of(operands, operand, 0) == 0;
    plan.broadcast[first_delta + i] = has_single_element;
    plan.broadcast[first_input + i] = has_single_element;
  }
}

// Whether a further dimension can become a part of the runs, because each operand is contiguous or broadcast there.
bool can_extend_runs(const backward_plan& plan, const nest_operands& operands, size_t dimension) {
  for (size_t i = 0; i < operand_count; ++i) {
    if (!operands[i].limits_run_length) continue;
    const ptrdiff_t required_stride = plan.broadcast[i] ? 0 : static_cast<ptrdiff_t>(plan.nest.run_length);
    if (stride_of(operands, i, dimension) != required_stride) return false;
  }
  return true;
}

// Extends the runs as far as possible, beginning with the first dimension, which is the innermost one. Returns the
// number of dimensions that are a part of the runs.
size_t extend_runs(backward_plan& plan, const nest_operands& operands) {
  const view& delta = *operands[output_delta].tensor;
  size_t dimension = 0;
  while (dimension < delta.rank && can_extend_runs(plan, operands, dimension)) {
    plan.nest.run_length *= delta.size[dimension];
    ++dimension;
  }
  return dimension;
}

// Whether the elements of a run are terms of the same sum, because an input has a single element there.
bool has_sums_within_runs(const backward_plan& plan, size_t input_count) {
  const bool* const is_gradient_broadcast = &plan.broadcast[first_delta];
  return std::count(is_gradient_broadcast, is_gradient_broadcast + input_count, true) != 0;
}

// Whether the gradient of an input is a sum along this dimension.
bool is_summed_dimension(const nest_operands& operands, size_t input_count, size_t dimension) {
  for (size_t i = first_delta; i < first_delta + input_count; ++i)
    if (operands[i].tensor && stride_of(operands, i, dimension) == 0) return true;
  return false;
}

// Groups the runs whose gradients are added up. A single thread computes a group. The dimensions before
// `first_dimension` belong to the runs.
grouped_runs find_grouped_runs(const backward_plan& plan, const nest_operands& operands, size_t input_count,
                               size_t first_dimension) {
  const view& delta = *operands[output_delta].tensor;
  grouped_runs work = {.run_length = plan.nest.run_length};
  for (size_t d = first_dimension; d < delta.rank; ++d) {
    if (is_summed_dimension(operands, input_count, d)) work.runs_per_group *= delta.size[d];
    else work.group_count *= delta.size[d];
  }
  return work;
}

void add_dimension(loop_nest<operand_count>& nest, const nest_operands& operands, size_t dimension) {
  const size_t size = operands[output_delta].tensor->size[dimension];
  if (size == 1) return;
  std::array<ptrdiff_t, operand_count> strides;
  for (size_t i = 0; i < operand_count; ++i) strides[i] = stride_of(operands, i, dimension);
  nest.add_dimension(size, strides);
}

// Adds all dimensions from `first_dimension` on. Those along which a gradient is summed become the inner loops.
void add_grouped_dimensions(loop_nest<operand_count>& nest, const nest_operands& operands, size_t input_count,
                            size_t first_dimension) {
  const size_t rank = operands[output_delta].tensor->rank;
  for (size_t d = first_dimension; d < rank; ++d)
    if (is_summed_dimension(operands, input_count, d)) add_dimension(nest, operands, d);
  for (size_t d = first_dimension; d < rank; ++d)
    if (!is_summed_dimension(operands, input_count, d)) add_dimension(nest, operands, d);
}

// Makes kernel calls process all elements along one dimension, for runs with a single element.
void use_strided_calls(backward_plan& plan, bool has_sums) {
  loop_nest<operand_count>& nest = plan.nest;
  merge_dimensions(nest);
  // If there are sums, the inner loop must be the first dimension, because the order of the terms must not change.
  const size_t inner_axis = has_sums ? 0 : find_inner_dimension(nest);
  plan.strided_call_length = nest.size[inner_axis];
  for (size_t i = 0; i < operand_count; ++i) plan.call_strides[i] = nest.stride[i][inner_axis];
  nest.remove_dimension(inner_axis);
}

}  // namespace

// Plans the loops that compute the gradients of all inputs. A run is a range of contiguous elements. Runs whose
// gradients are added up form a group, and a single thread must add them in order. For example, if a bias of 64
// elements was added to 100 x 64 elements, there is 1 group of 100 runs with 64 elements.
//
// 1. The first dimensions of the output's gradient become the runs, and the others become loops over the runs.
// 2. The order of these loops depends on whether several threads are used. So the work is split a first time.
// 3. Usually, a kernel call processes a run. If runs have a single element, a call processes many runs instead.
// 4. The work is split again, with the final kernel calls.
backward_plan plan_backward(const nest_operands& operands, size_t input_count, bool transcendental, size_t threads) {
  const view& delta = *operands[output_delta].tensor;
  backward_plan plan;
  loop_nest<operand_count>& nest = plan.nest;
  mark_broadcast_operands(plan, operands, input_count);
  const size_t run_dimension_count = extend_runs(plan, operands);

  grouped_runs work = find_grouped_runs(plan, operands, input_count, run_dimension_count);
  work.is_transcendental = transcendental;
  const bool has_sums = work.runs_per_group != 1;
  const bool uses_threads = split_filter_work(work, threads).parallel;
  if (uses_threads) {                            // each thread gets complete groups, so their runs must be successive
    add_grouped_dimensions(nest, operands, input_count, run_dimension_count);
  } else {                                       // all runs form one group, in the order of the output
    for (size_t d = run_dimension_count; d < delta.rank; ++d) add_dimension(nest, operands, d);
    work.runs_per_group *= work.group_count;
    work.group_count = 1;
  }

  if (nest.run_length == 1 && nest.rank > 0) {
    // From here on, `work` counts kernel calls instead of runs. A call processes all runs of the inner loop, which is a
    // loop within the groups if these have several runs. For example, if a call processes 100 runs, then 6 groups of
    // 100 runs become 6 groups of 1 call, and 600 groups of 1 run also become 6 groups of 1 call.
    use_strided_calls(plan, has_sums);
    if (work.runs_per_group > 1) work.runs_per_group /= plan.strided_call_length;
    else work.group_count /= plan.strided_call_length;
    work.can_split_runs = !has_sums;             // the elements of a call may be terms of the same sum
  } else {
    work.can_split_runs = !has_sums_within_runs(plan, input_count);
  }
  work.run_length = plan.elements_per_call();
  plan.split = split_filter_work(work, threads);
  return plan;
}

void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const nest_operands& operands,
                  const gradient (&gradients)[3], size_t input_count, size_t threads) {
  const packed_gradient_computation packed(kernel, plan, operands, gradients, input_count);
  if (packed.supports_operands()) return packed.compute_all_runs(threads);
  direct_gradient_computation(kernel, plan, operands, gradients, input_count).compute_all_runs(threads);
}

}  // namespace velt
