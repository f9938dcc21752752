// Fuses successive elementwise operations when a graph runs: casts, functions, activations and binary arithmetic.
// Examples are the normalization of an image, or an activation that a model expresses by several operations. Each block
// of elements passes through all operations while it is in L1, and intermediate results aren't written to memory.
//
// Results are the same as without fusion. Those of basic arithmetic don't depend on the length of runs. For other
// functions, which compute short runs differently, fusion avoids short runs.
#include "ops/fused.h"

#include "kernels/conversion/conversion.h"
#include "ops/activation/activation_exec.h"
#include "ops/activation/records.h"
#include "ops/arithmetic/arithmetic_exec.h"
#include "ops/arithmetic/records.h"
#include "ops/arithmetic/run_kernel.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

namespace velt {
namespace {

// Minimum size in bytes of an intermediate result that fusion avoids. For elements of 32 bits or more, half of this
// size is enough. Smaller results stay in the caches anyway.
constexpr int64_t min_fused_bytes = int64_t{1} << 20;
constexpr size_t max_steps = 8, block_length = input_packer::max_elements;
constexpr size_t max_short_run_length = 64;            // runs of the other input are packed up to this length
// Minimum number of elements in a kernel call. Some functions have slightly different results if they compute fewer
// elements.
constexpr size_t min_run_length = 16;

bool is_cast(uint32_t kernel_id) { return kernel_id == KERNEL_CAST_GENERIC || kernel_id == KERNEL_CAST_DYNAMIC; }
bool is_activation(uint32_t kernel_id) {
  return kernel_id == KERNEL_ELEMENTWISE_ACTIVATION || kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
}
bool is_unary(uint32_t kernel_id) {
  return kernel_id == KERNEL_ARITHMETIC_UNARY || kernel_id == KERNEL_ARITHMETIC_UNARY_DYNAMIC;
}
bool can_be_fused(uint32_t kernel_id) {
  return is_cast(kernel_id) || is_activation(kernel_id) || is_unary(kernel_id) ||
         kernel_id == KERNEL_ARITHMETIC_BINARY || kernel_id == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}

// One of several elementwise operations that are fused. Its input is the output of the previous operation. Binary
// operations have another input, too.
class fused_step {
 public:
  // Prepares the step. `input_index` is the index of the input that the previous step computes. Returns false if the
  // operation can't be fused.
  bool try_initialize(const OpCall& call, size_t input_index) {
    if (is_cast(call.op.kernel_id)) return init_cast(call);
    if (is_activation(call.op.kernel_id)) return input_index == 0 && init_activation(call);
    if (is_unary(call.op.kernel_id)) return input_index == 0 && init_unary(call);
    if (call.op.kernel_id == KERNEL_ARITHMETIC_BINARY) {
      const auto& params = op_params<velt_graph_arithmetic_binary_params>(call);
      return init_binary(call, input_index, params.function, params.runs.single_thread);
    }
    const auto& params = op_params<velt_graph_arithmetic_binary_dynamic_params>(call);
    return init_binary(call, input_index, params.function, params.single_thread);
  }

  const view& input() const { return input_; }
  const view& other_input() const { return other_input_; }  // without data if the operation has a single input
  const view& out() const { return out_; }
  bool single_thread() const { return single_thread_; }
  bool has_short_runs() const {
    return other_input_.data && velt::has_short_runs(other_input_plan_.nest, max_short_run_length);
  }
  void load_short_runs(input_packer& packer) const {
    packer.set_input(other_input_plan_.nest, 1, other_input_plan_.is_broadcast[1], other_input_.data,
                     element_bytes(other_input_.data_type));
  }

  // Computes n elements, starting at element `first_element` of the output. `in` has the n elements of the previous
  // step. If the other input has short runs, `packer` must have loaded them (`load_short_runs`).
  void compute_elements(void* out, const void* in, size_t first_element, size_t n, input_packer* packer) const {
    if (!binary_kernel_) return unary_function_(out, in, n);
    const void* inputs[3] = {in, in};
    const unsigned broadcast_mask = other_input_plan_.is_broadcast[1] ? 1u << (1 - chained_input_index_) : 0;
    if (other_input_.data && other_input_plan_.nest.rank == 0) {
      inputs[1 - chained_input_index_] =
          element_ptr(other_input_, other_input_plan_.is_broadcast[1] ? 0 : static_cast<ptrdiff_t>(first_element));
      return binary_kernel_->compute_elements[broadcast_mask](out, inputs, n);
    }
    if (other_input_.data && has_short_runs())
      inputs[1 - chained_input_index_] = packer->get_packed_elements(first_element, n);
    if (!other_input_.data || has_short_runs()) return binary_kernel_->compute_elements[0](out, inputs, n);
    const size_t run_length = other_input_plan_.nest.run_length, element_size = element_bytes(out_.data_type);
    size_t done_count = 0;
    for_each_run(other_input_plan_.nest, {first_element / run_length, (first_element + n - 1) / run_length + 1},
                 [&](const auto& offset, size_t) {
                   const size_t position_in_run = (first_element + done_count) % run_length,
                                count = std::min(run_length - position_in_run, n - done_count);
                   inputs[chained_input_index_] = static_cast<const std::byte*>(in) + done_count * element_size;
                   inputs[1 - chained_input_index_] = element_ptr(
                       other_input_,
                       offset[1] + (other_input_plan_.is_broadcast[1] ? 0 : static_cast<ptrdiff_t>(position_in_run)));
                   binary_kernel_->compute_elements[broadcast_mask](
                       static_cast<std::byte*>(out) + done_count * element_size, inputs, count);
                   done_count += count;
                 });
  }

 private:
  bool init_cast(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0], input_ = operands[1];
    if (call.op.kernel_id == KERNEL_CAST_GENERIC) {
      const auto& params = op_params<velt_graph_copy_params>(call);
      single_thread_ = params.single_thread;
      if (params.non_contig_rank != 0 || params.contig_size != element_count(out_)) return false;
    } else {
      single_thread_ = op_params<cast_dynamic_params>(call).single_thread;
    }
    const element_conversion conversion(input_.data_type, out_.data_type);
    unary_function_ = [=](void* out, const void* in, size_t n) { conversion.convert(n, in, out); };
    return conversion && is_packed(out_) && is_packed(input_) && element_count(out_) == element_count(input_);
  }

  bool init_activation(const OpCall& call) {
    const auto& params = op_params<velt_graph_activation_params>(call);
    const bool is_dynamic = call.op.kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
    single_thread_ = is_dynamic ? !params.runs.use_dispatch : params.runs.single_thread != 0;
    unary_function_ = [type = params.data_type, activation = load_activation(call, params)](void* out, const void* in,
                                                                                            size_t n) {
      apply_bias_and_activation(type, out, in, activation, n, 0);
    };
    return params.function != VELTActivationFunctionPReLUPerChannel && load_packed_operands(call);
  }

  bool init_unary(const OpCall& call) {
    const bool is_dynamic = call.op.kernel_id == KERNEL_ARITHMETIC_UNARY_DYNAMIC;
    single_thread_ = is_dynamic ? op_params<velt_graph_arithmetic_unary_dynamic_params>(call).single_thread
                                : op_params<velt_graph_arithmetic_unary_params>(call).runs.single_thread;
    const unary_kernel function = find_unary_kernel(call);
    unary_function_ = [=](void* out, const void* in, size_t n) {
      const void* const inputs[] = {in, &function.constants[0], &function.constants[1]};
      function.kernel->compute_elements[0](out, inputs, n);
    };
    return function.kernel && load_packed_operands(call) && has_long_runs(call);
  }
  bool load_packed_operands(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0], input_ = operands[1];
    return is_packed(out_) && is_packed(input_) && have_same_sizes(out_, input_);
  }
  // Whether this operation would process runs of more than three elements if it weren't fused. Shorter runs are only
  // possible with dynamic shapes, since a dimension of size 1 ends a run there. Their results are slightly different,
  // and fusion must not change them.
  bool has_long_runs(const OpCall& call) const {
    const uint32_t kernel = call.op.kernel_id;
    const bool is_dynamic = kernel == KERNEL_ARITHMETIC_UNARY_DYNAMIC || kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
    return !is_dynamic ||
           plan_elementwise<2>(std::array{out_, input_}, axis_merge_order::last_axis_first).nest.run_length > 3;
  }

  bool init_binary(const OpCall& call, size_t input_index, uint32_t function, bool single_thread) {
    const bool is_basic_arithmetic = function == VELTArithmeticAdd || function == VELTArithmeticSub ||
                                     function == VELTArithmeticMul || function == VELTArithmeticDiv;
    std::array<view, 3> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0], input_ = operands[1 + input_index], chained_input_index_ = input_index,
    single_thread_ = single_thread;
    binary_kernel_ = get_binary_arithmetic_kernel(out_.data_type, function);
    if (!binary_kernel_ || !is_packed(out_) || !is_packed(input_) || !have_same_sizes(out_, input_)) return false;
    if (!is_basic_arithmetic && !has_long_runs(call)) return false;
    if (call.input().id == call.input(1).id) return true;
    other_input_ = operands[2 - input_index];
    if (find_mismatched_axis(other_input_, out_) || may_overlap(other_input_, input_)) return false;
    other_input_plan_ = plan_elementwise<3>(std::array{out_, other_input_, other_input_}, axis_merge_order::any);
    if (!is_basic_arithmetic) return other_input_plan_.nest.rank == 0 && element_bytes(out_.data_type) >= sizeof(float);
    return other_input_plan_.nest.run_length > max_short_run_length || has_short_runs();
  }

  view input_, other_input_, out_;
  bool single_thread_ = false;
  // The function that computes this operation, unless `binary_kernel_` does.
  std::function<void(void* out, const void* in, size_t n)> unary_function_;
  const arithmetic_kernel* binary_kernel_ = nullptr;
  size_t chained_input_index_ = 0;                     // index of the input that the previous step computes
  nest_plan<3> other_input_plan_;                       // operands are the output, and twice the other input
};

class fused_steps {
 public:
  // Finds the operations after `first` that can be fused with it.
  fused_steps(const OpCall& first, following_operations next_operations) {
    for (size_t input_index = 0; input_index < first.input_count() && step_count_ == 0; ++input_index)
      step_count_ = (steps_[0] = {}).try_initialize(first, input_index);
    const IR::SerializedOperationV3* last_operation = &first.op;
    for (const IR::SerializedOperationV3& op : next_operations.first(std::min(next_operations.size(), max_steps - 1))) {
      const OpCall next_call{first.context, op, first.scratch};
      const IR::SerializedTensor& previous_result = get_op_tensor(first.context, *last_operation, 0);
      size_t input_index = 0;
      while (input_index < next_call.input_count() && next_call.input(input_index).id != previous_result.id)
        ++input_index;
      // The operation may read the previous result twice, as in x * x. If it reads a part of the previous result as its
      // other input, `try_initialize` returns false, because both overlap.
      if (step_count_ == 0 || !can_be_fused(op.kernel_id) || input_index == next_call.input_count() ||
          previous_result.id.storage() != IR::Storage::workspace ||
          is_used_by_other_operations(first.context, previous_result, *last_operation, 2) ||
          !steps_[step_count_].try_initialize(next_call, input_index))
        break;
      ++step_count_, last_operation = &op;
    }
    while (step_count_ > 1 && !is_aliasing_safe()) --step_count_;
  }
  size_t step_count() const { return step_count_; }

  void execute_all_steps() const {
    const view& out = last_step().out();
    const size_t n = element_count(out), element_size = element_bytes(out.data_type);
    const bool single_thread = any_step(&fused_step::single_thread);
    nest_plan<1> plan;
    plan.nest.run_length = n;
    plan.split = split_elementwise_work(1, n, false, single_thread);
    const bool uses_streaming_stores =
        !writes_in_place() && exceeds_caches(n * element_size, plan.is_parallel() ? 0 : 1);
    parallel_elementwise(plan, [&](const auto& offset, size_t count) {
      const auto first = static_cast<size_t>(offset[0]);
      std::vector<input_packer> packers(step_count_);
      for (size_t i = 0; i < step_count_; ++i)
        if (steps_[i].has_short_runs()) steps_[i].load_short_runs(packers[i]);
      const auto compute = [&](void* result, size_t begin, size_t length) {
        compute_blocks(result, first + begin, length, packers);
      };
      if (uses_streaming_stores) stream_elements(element_ptr(out, offset[0]), element_size, count, compute);
      else compute(element_ptr(out, offset[0]), 0, count);
    });
  }

 private:
  const fused_step& last_step() const { return steps_[step_count_ - 1]; }
  template <class F> bool any_step(F predicate) const {
    return std::any_of(steps_.begin(), steps_.begin() + step_count_,
                       [&](const fused_step& s) { return std::invoke(predicate, s); });
  }

  // Whether every operand is read before the output overwrites it.
  bool is_aliasing_safe() const {
    const view& out = last_step().out();
    const auto is_safe = [&](const view& operand) {
      const bool is_in_place = operand.data == out.data && is_packed(operand) && have_same_sizes(operand, out) &&
                               element_bytes(operand.data_type) == element_bytes(out.data_type);
      return !operand.data || is_in_place || !may_overlap(operand, out);
    };
    return is_safe(steps_[0].input()) && !any_step([&](const fused_step& s) { return !is_safe(s.other_input()); });
  }
  bool writes_in_place() const {
    const void* const out = last_step().out().data;
    return steps_[0].input().data == out || any_step([&](const fused_step& s) { return s.other_input().data == out; });
  }

  void compute_blocks(void* out, size_t first_element, size_t length, std::vector<input_packer>& packers) const {
    alignas(64) std::byte buffers[2][block_length * sizeof(uint64_t)];
    const size_t element_size = element_bytes(last_step().out().data_type);
    for (size_t done_count = 0, n; done_count < length; done_count += n) {
      n = std::min(block_length, length - done_count);
      if (const size_t remaining = length - done_count - n; remaining > 0 && remaining < min_run_length)
        n -= min_run_length;
      const void* in = element_ptr(steps_[0].input(), static_cast<ptrdiff_t>(first_element + done_count));
      for (size_t i = 0; i < step_count_; ++i) {
        void* const result =
            i + 1 < step_count_ ? buffers[i % 2] : static_cast<std::byte*>(out) + done_count * element_size;
        steps_[i].compute_elements(result, in, first_element + done_count, n, &packers[i]);
        in = result;
      }
    }
  }

  std::array<fused_step, max_steps> steps_;
  size_t step_count_ = 0;
};

}  // namespace

bool may_fuse_arithmetic(const OpCall& call, following_operations next_operations) {
  if (next_operations.empty() || !can_be_fused(next_operations[0].kernel_id)) return false;
  const auto operands = get_op_operands(call.context, next_operations[0]).subspan(next_operations[0].output_count);
  // Fusion saves memory accesses. For fp16, arithmetic takes longer than these, so fusion only pays for larger results.
  const bool has_32_bits = element_bytes(get_tensor_data_type(call.context, call.output())) >= sizeof(float);
  return std::ranges::count(operands, call.output().id) != 0 &&
         get_tensor_byte_size(call.context, call.output()) >= (has_32_bits ? min_fused_bytes / 2 : min_fused_bytes);
}

size_t run_fused_arithmetic(const OpCall& call, following_operations next_operations) {
  if (!may_fuse_arithmetic(call, next_operations)) return 0;
  const fused_steps steps(call, next_operations);
  if (steps.step_count() < 2) return 0;
  steps.execute_all_steps();
  return steps.step_count();
}

}  // namespace velt
