// Fuses successive elementwise operations when a graph runs: casts, functions, activations and binary arithmetic.
// Examples are the normalization of an image, or an activation that a model expresses by several operations. Each block
// of elements passes through all operations while it is in L1, and intermediate results aren't written to memory.
//
// Results are the same as without fusion. Those of basic arithmetic don't depend on the length of runs. For other
// functions, which compute short runs differently, fusion avoids short runs.
#include "ops/fused.h"

#include "foundation/call_memory.h"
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
#include <variant>

namespace velt {
namespace {

// Minimum size in bytes of an intermediate result that fusion avoids. For elements of 32 bits or more, half of this
// size is enough. Smaller results stay in the caches anyway.
constexpr int64_t min_fused_bytes = int64_t{1} << 20;
constexpr size_t max_steps = 8;
constexpr size_t max_block_length = input_packer::max_elements;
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
// `fused_step::try_initialize` needs a branch for each of these kernels, because their parameters differ.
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
    if (!binary_kernel_) return compute_unary(out, in, n);
    const bool reads_input_twice = !other_input_.data;
    if (reads_input_twice) return compute_binary(out, in, {in, operand_shape::elements}, n);
    const bool is_single_run = other_input_plan_.nest.rank == 0;
    if (is_single_run) return compute_binary(out, in, get_other_elements(0, first_element), n);
    if (has_short_runs())
      return compute_binary(out, in, {packer->get_packed_elements(first_element, n), operand_shape::elements}, n);
    compute_long_runs(out, in, first_element, n);
  }

 private:
  struct typed_activation { VELTDataType type; VELTActivation activation; };

  // The other input of a binary operation: one element for each element of the output, or a single one for all.
  enum class operand_shape : uint8_t { elements, scalar };
  struct other_operand { const void* data; operand_shape shape; };

  // Returns the other input for the elements from `position` on of a run that begins at `run_offset`.
  other_operand get_other_elements(ptrdiff_t run_offset, size_t position) const {
    const bool is_scalar = other_input_plan_.is_broadcast[1];
    if (is_scalar) return {element_ptr(other_input_, run_offset), operand_shape::scalar};
    return {element_ptr(other_input_, run_offset + static_cast<ptrdiff_t>(position)), operand_shape::elements};
  }

  void compute_unary(void* out, const void* in, size_t n) const {
    if (const auto* const conversion = std::get_if<element_conversion>(&unary_operation_))
      return conversion->convert(n, in, out);
    if (const auto* const activation = std::get_if<typed_activation>(&unary_operation_)) {
      constexpr float bias = 0;
      return apply_bias_and_activation(activation->type, out, in, activation->activation, n, bias);
    }
    const unary_kernel& function = std::get<unary_kernel>(unary_operation_);
    const void* const inputs[] = {in, &function.constants[0], &function.constants[1]};
    function.kernel->compute_elements[0](out, inputs, n);
  }

  void compute_binary(void* out, const void* in, other_operand other, size_t n) const {
    const size_t other_index = 1 - chained_input_index_;
    const void* inputs[3] = {};
    inputs[chained_input_index_] = in;
    inputs[other_index] = other.data;
    const unsigned broadcast_mask = other.shape == operand_shape::scalar ? 1u << other_index : 0;
    binary_kernel_->compute_elements[broadcast_mask](out, inputs, n);
  }

  // Computes a binary operation for n elements, from element `first_element` of the output on. The other input has long
  // runs of contiguous elements. Calls the kernel for each run, or for the part of a run that belongs to the n
  // elements. For example, if runs have 100 elements, the elements 250 to 449 take three calls with 50, 100 and 50
  // elements.
  void compute_long_runs(void* out, const void* in, size_t first_element, size_t n) const {
    const size_t run_length = other_input_plan_.nest.run_length;
    const size_t element_size = element_bytes(out_.data_type);
    const range runs = {first_element / run_length, (first_element + n - 1) / run_length + 1};
    size_t done_count = 0;
    for_each_run(other_input_plan_.nest, runs, [&](const auto& offset, size_t) {
      const size_t position_in_run = (first_element + done_count) % run_length;
      const size_t count = std::min(run_length - position_in_run, n - done_count);
      const size_t done_bytes = done_count * element_size;
      compute_binary(static_cast<std::byte*>(out) + done_bytes, static_cast<const std::byte*>(in) + done_bytes,
                     get_other_elements(offset[1], position_in_run), count);
      done_count += count;
    });
  }

  // Prepares a cast of the fused chain. Like the functions for other operations, sets the output `out_`, the input
  // `input_`, which the operation before it computes, and how the elements are computed. Returns false if the
  // operation can't be fused, for example if its operands aren't packed, or if fusion would change the results.
  bool init_cast(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0];
    input_ = operands[1];
    if (call.op.kernel_id == KERNEL_CAST_GENERIC) {
      const auto& params = op_params<velt_graph_copy_params>(call);
      single_thread_ = params.single_thread;
      if (params.non_contig_rank != 0 || params.contig_size != element_count(out_)) return false;
    } else {
      single_thread_ = op_params<cast_dynamic_params>(call).single_thread;
    }
    const element_conversion conversion(input_.data_type, out_.data_type);
    if (!conversion) return false;
    unary_operation_ = conversion;
    return is_packed(out_) && is_packed(input_) && element_count(out_) == element_count(input_);
  }

  // Prepares an activation of the fused chain. Returns false if the activation can't be fused.
  bool init_activation(const OpCall& call) {
    const auto& params = op_params<velt_graph_activation_params>(call);
    if (params.function == VELTActivationFunctionPReLUPerChannel) return false;
    const bool is_dynamic = call.op.kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
    // With dynamic shapes, `runs` only has `use_dispatch`, which allows several threads.
    single_thread_ = is_dynamic ? !params.runs.use_dispatch : params.runs.single_thread != 0;
    unary_operation_ = typed_activation{.type = params.data_type, .activation = load_activation(call, params)};
    return load_packed_operands(call);
  }

  bool init_unary(const OpCall& call) {
    const bool is_dynamic = call.op.kernel_id == KERNEL_ARITHMETIC_UNARY_DYNAMIC;
    single_thread_ = is_dynamic ? op_params<velt_graph_arithmetic_unary_dynamic_params>(call).single_thread
                                : op_params<velt_graph_arithmetic_unary_params>(call).runs.single_thread;
    const unary_kernel function = find_unary_kernel(call);
    if (!function.kernel) return false;
    unary_operation_ = function;
    return load_packed_operands(call) && has_long_runs(call);
  }

  // Loads the output and the only input. Returns false if their elements don't have the same order in memory.
  bool load_packed_operands(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0];
    input_ = operands[1];
    return has_packed_operands();
  }
  bool has_packed_operands() const {
    return is_packed(out_) && is_packed(input_) && have_same_sizes(out_, input_);
  }

  // Whether this operation would process runs of more than three elements if it weren't fused. Shorter runs are only
  // possible with dynamic shapes, since a dimension of size 1 ends a run there. Their results are slightly different,
  // and fusion must not change them.
  bool has_long_runs(const OpCall& call) const {
    const uint32_t kernel = call.op.kernel_id;
    const bool is_dynamic = kernel == KERNEL_ARITHMETIC_UNARY_DYNAMIC || kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
    if (!is_dynamic) return true;
    const nest_plan<2> plan = plan_elementwise<2>(std::array{out_, input_}, axis_merge_order::last_axis_first);
    return plan.nest.run_length > 3;
  }

  // Prepares a binary operation. The operation before it in the fused chain computes its input `input_index`, and the
  // other input can be any tensor. The chain processes the elements in the order of memory, so the elements of the
  // other input must be a single run, long runs, or short runs that can be packed. A run is a range of contiguous
  // elements. For example, a vector that is added to each row of a matrix has a run for each row.
  bool init_binary(const OpCall& call, size_t input_index, uint32_t function, bool single_thread) {
    std::array<view, 3> operands;
    if (!load_operand_views(call, operands)) return false;
    out_ = operands[0];
    input_ = operands[1 + input_index];
    chained_input_index_ = input_index;
    single_thread_ = single_thread;
    binary_kernel_ = get_binary_arithmetic_kernel(out_.data_type, function);
    if (!binary_kernel_ || !has_packed_operands()) return false;

    const bool is_basic_arithmetic = is_basic_arithmetic_function(function);
    if (!is_basic_arithmetic && !has_long_runs(call)) return false;
    const bool reads_input_twice = call.input(0).id == call.input(1).id;
    if (reads_input_twice) return true;

    other_input_ = operands[2 - input_index];
    if (find_mismatched_axis(other_input_, out_) || may_overlap(other_input_, input_)) return false;
    // The other input is passed twice, because plans for a single input can't broadcast it.
    other_input_plan_ = plan_elementwise<3>(std::array{out_, other_input_, other_input_}, axis_merge_order::any);
    if (is_basic_arithmetic) return other_input_plan_.nest.run_length > max_short_run_length || has_short_runs();
    const bool is_single_run = other_input_plan_.nest.rank == 0;
    return is_single_run && element_bytes(out_.data_type) >= sizeof(float);
  }

  view input_, other_input_, out_;
  bool single_thread_ = false;
  // The operation, unless `binary_kernel_` computes it. (An std::function would allocate memory.)
  std::variant<element_conversion, typed_activation, unary_kernel> unary_operation_;
  const arithmetic_kernel* binary_kernel_ = nullptr;
  size_t chained_input_index_ = 0;                     // index of the input that the previous step computes
  nest_plan<3> other_input_plan_;                       // operands are the output, and twice the other input
};

class fused_steps {
 public:
  // Finds the operations after `first` that can be fused with it.
  fused_steps(const OpCall& first, following_operations next_operations) {
    if (!try_add_first_step(first)) return;
    const IR::SerializedOperationV3* last_operation = &first.op;
    for (const IR::SerializedOperationV3& op : next_operations.first(std::min(next_operations.size(), max_steps - 1))) {
      const OpCall call{.context = first.context, .op = op, .scratch = first.scratch};
      if (!try_add_step(call, *last_operation)) break;
      last_operation = &op;
    }
    while (step_count_ > 1 && !is_aliasing_safe()) --step_count_;
  }
  size_t step_count() const { return step_count_; }

  // Executes all operations block by block. Only the results of the last one are written to memory.
  void execute_all_steps() const {
    const view& out = last_step().out();
    const size_t n = element_count(out);
    // All tensors are packed, so the elements are a single run, which is split into chunks for threads.
    nest_plan<1> plan;
    plan.nest.run_length = n;
    plan.split = split_elementwise_work({.run_length = n, .single_thread = any_step(&fused_step::single_thread)});
    const size_t thread_count = plan.is_parallel() ? 0 : 1;            // 0 means all cores
    const bool uses_streaming_stores =
        !writes_in_place() && exceeds_caches(n * element_bytes(out.data_type), thread_count);
    parallel_elementwise(plan, [&](const auto& offset, size_t count) {
      compute_elements(static_cast<size_t>(offset[0]), count, uses_streaming_stores);
    });
  }

 private:
  // The first operation can read the result of an operation before it in any of its inputs.
  bool try_add_first_step(const OpCall& call) {
    for (size_t input_index = 0; input_index < call.input_count(); ++input_index) {
      steps_[0] = {};
      if (!steps_[0].try_initialize(call, input_index)) continue;
      step_count_ = 1;
      return true;
    }
    return false;
  }

  // Adds an operation if it reads the result of `last_operation`, and no other operation does.
  bool try_add_step(const OpCall& call, const IR::SerializedOperationV3& last_operation) {
    if (!can_be_fused(call.op.kernel_id)) return false;
    const IR::SerializedTensor& last_result = get_op_tensor(call.context, last_operation, 0);
    size_t input_index = 0;
    while (input_index < call.input_count() && call.input(input_index).id != last_result.id) ++input_index;
    const bool reads_last_result = input_index < call.input_count();
    if (!reads_last_result || last_result.id.storage() != IR::Storage::workspace) return false;
    constexpr size_t fused_op_count = 2;         // the last operation and this one
    if (is_used_by_other_operations(call.context, last_result, last_operation, fused_op_count)) return false;
    // The operation may read the last result twice, as in x * x. If it reads a part of the last result as its other
    // input, `try_initialize` returns false, because both overlap.
    if (!steps_[step_count_].try_initialize(call, input_index)) return false;
    ++step_count_;
    return true;
  }

  const fused_step& last_step() const { return steps_[step_count_ - 1]; }
  template <class F> bool any_step(F predicate) const {
    return std::any_of(steps_.begin(), steps_.begin() + step_count_,
                       [&](const fused_step& s) { return std::invoke(predicate, s); });
  }

  // Whether every operand is read before the output overwrites it.
  bool is_aliasing_safe() const {
    const view& out = last_step().out();
    const auto is_overwritten_early = [&](const view& operand) {
      if (!operand.data || !may_overlap(operand, out)) return false;
      const bool is_in_place = operand.data == out.data && is_packed(operand) && have_same_sizes(operand, out) &&
                               element_bytes(operand.data_type) == element_bytes(out.data_type);
      return !is_in_place;
    };
    if (is_overwritten_early(steps_[0].input())) return false;
    return !any_step([&](const fused_step& step) { return is_overwritten_early(step.other_input()); });
  }
  bool writes_in_place() const {
    const void* const out = last_step().out().data;
    return steps_[0].input().data == out || any_step([&](const fused_step& s) { return s.other_input().data == out; });
  }

  // Executes all steps for `count` elements, from element `first_element` on.
  void compute_elements(size_t first_element, size_t count, bool uses_streaming_stores) const {
    call_vector<input_packer> packers(step_count_);
    for (size_t i = 0; i < step_count_; ++i)
      if (steps_[i].has_short_runs()) steps_[i].load_short_runs(packers[i]);
    const auto compute = [&](void* results, size_t begin, size_t length) {
      compute_blocks(results, first_element + begin, length, packers);
    };
    const view& out = last_step().out();
    void* const results = element_ptr(out, static_cast<ptrdiff_t>(first_element));
    if (uses_streaming_stores) stream_elements(results, element_bytes(out.data_type), count, compute);
    else compute(results, 0, count);
  }

  void compute_blocks(void* out, size_t first_element, size_t length, call_vector<input_packer>& packers) const {
    const size_t element_size = element_bytes(last_step().out().data_type);
    size_t done_count = 0;
    while (done_count < length) {
      const size_t n = choose_block_length(length - done_count);
      void* const results = static_cast<std::byte*>(out) + done_count * element_size;
      compute_block(results, first_element + done_count, n, packers);
      done_count += n;
    }
  }

  // Returns the length of the next block. The block is shorter than possible if too few elements would remain for the
  // last block.
  static size_t choose_block_length(size_t remaining_count) {
    if (remaining_count <= max_block_length) return remaining_count;
    const bool leaves_short_block = remaining_count - max_block_length < min_run_length;
    return leaves_short_block ? max_block_length - min_run_length : max_block_length;
  }

  // Executes all steps for one block. The intermediate results alternate between two buffers, which stay in L1.
  void compute_block(void* out, size_t first_element, size_t n, call_vector<input_packer>& packers) const {
    alignas(64) std::byte buffers[2][max_block_length * sizeof(uint64_t)];
    const void* in = element_ptr(steps_[0].input(), static_cast<ptrdiff_t>(first_element));
    for (size_t i = 0; i < step_count_; ++i) {
      const bool is_last_step = i + 1 == step_count_;
      void* const result = is_last_step ? out : buffers[i % 2];
      steps_[i].compute_elements(result, in, first_element, n, &packers[i]);
      in = result;
    }
  }

  std::array<fused_step, max_steps> steps_;
  size_t step_count_ = 0;
};

}  // namespace

bool may_fuse_arithmetic(const OpCall& call, following_operations next_operations) {
  if (next_operations.empty() || !can_be_fused(next_operations[0].kernel_id)) return false;
  const IR::SerializedOperationV3& next = next_operations[0];
  const auto next_inputs = get_op_operands(call.context, next).subspan(next.output_count);
  const bool reads_result = std::ranges::count(next_inputs, call.output().id) != 0;
  if (!reads_result) return false;
  // Fusion saves memory accesses. For fp16, arithmetic takes longer than these, so fusion only pays for larger results.
  const bool has_32_bits = element_bytes(get_tensor_data_type(call.context, call.output())) >= sizeof(float);
  const int64_t min_bytes = has_32_bits ? min_fused_bytes / 2 : min_fused_bytes;
  return get_tensor_byte_size(call.context, call.output()) >= min_bytes;
}

size_t run_fused_arithmetic(const OpCall& call, following_operations next_operations) {
  if (!may_fuse_arithmetic(call, next_operations)) return 0;
  const fused_steps steps(call, next_operations);
  if (steps.step_count() < 2) return 0;
  steps.execute_all_steps();
  return steps.step_count();
}

}  // namespace velt
