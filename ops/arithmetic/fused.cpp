// Casts, functions and arithmetic that follow each other, such as what brings the bytes of a camera into the range of a
// network, or an activation that a model writes out: some elements at a time pass all of them while they lie in the
// nearest cache, and nothing between the operations is written. Results are the same bits: basic arithmetic gives single
// elements as it gives runs, and all others meet no run of a few elements.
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

constexpr int64_t least_bytes = int64_t{1} << 20;      // of a result: smaller ones stay in the caches anyway
constexpr size_t most_steps = 8, block = input_packer::max_elements;
constexpr size_t longest_short_run = 64;               // which are walked as one
constexpr size_t least_run = 16;                       // of what is no basic arithmetic

bool is_cast(uint32_t kernel) { return kernel == KERNEL_CAST_GENERIC || kernel == KERNEL_CAST_DYNAMIC; }
bool is_activation(uint32_t kernel) {
  return kernel == KERNEL_ELEMENTWISE_ACTIVATION || kernel == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
}
bool is_unary(uint32_t kernel) {
  return kernel == KERNEL_ARITHMETIC_UNARY || kernel == KERNEL_ARITHMETIC_UNARY_DYNAMIC;
}
bool is_step(uint32_t kernel) {
  return is_cast(kernel) || is_activation(kernel) || is_unary(kernel) || kernel == KERNEL_ARITHMETIC_BINARY ||
         kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}

// An operation that makes the next value of each element from the latest one, alone or beside another operand.
class step {
 public:
  // `input` has the latest values. False for operations that do something else.
  bool read(const OpCall& call, size_t input) {
    if (is_cast(call.op.kernel_id)) return read_cast(call);
    if (is_activation(call.op.kernel_id)) return input == 0 && read_activation(call);
    if (is_unary(call.op.kernel_id)) return input == 0 && read_unary(call);
    if (call.op.kernel_id == KERNEL_ARITHMETIC_BINARY) {
      const auto& record = op_params<velt_graph_arithmetic_binary_params>(call);
      return read_arithmetic(call, input, record.function, record.runs.single_thread);
    }
    const auto& record = op_params<velt_graph_arithmetic_binary_dynamic_params>(call);
    return read_arithmetic(call, input, record.function, record.single_thread);
  }

  const view& value() const { return value_; }
  const view& other() const { return other_; }         // without data, if there is none
  const view& out() const { return out_; }
  bool single_thread() const { return single_thread_; }
  bool has_short_runs() const { return other_.data && velt::has_short_runs(plan_.nest, longest_short_run); }
  void load(input_packer& runs) const {
    runs.load(plan_.nest, 1, plan_.broadcast[1], other_.data, element_bytes(other_.data_type));
  }

  // n values from element `first` on. `runs` was loaded if they are short.
  void run(void* to, const void* from, size_t first, size_t n, input_packer* runs) const {
    if (!kernel_) return function_(to, from, n);
    const void* in[3] = {from, from};
    const unsigned form = plan_.broadcast[1] ? 1u << (1 - place_) : 0;
    if (other_.data && plan_.nest.rank == 0) {
      in[1 - place_] = element_ptr(other_, plan_.broadcast[1] ? 0 : static_cast<ptrdiff_t>(first));
      return kernel_->run[form](to, in, n);
    }
    if (other_.data && has_short_runs()) in[1 - place_] = runs->at(first, n);
    if (!other_.data || has_short_runs()) return kernel_->run[0](to, in, n);
    const size_t length = plan_.nest.run_length, size = element_bytes(out_.data_type);
    size_t done = 0;
    for_each_run(plan_.nest, {first / length, (first + n - 1) / length + 1}, [&](const auto& offset, size_t) {
      const size_t column = (first + done) % length, some = std::min(length - column, n - done);
      in[place_] = static_cast<const std::byte*>(from) + done * size;
      in[1 - place_] = element_ptr(other_, offset[1] + (plan_.broadcast[1] ? 0 : static_cast<ptrdiff_t>(column)));
      kernel_->run[form](static_cast<std::byte*>(to) + done * size, in, some);
      done += some;
    });
  }

 private:
  bool read_cast(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_views(call, operands)) return false;
    out_ = operands[0], value_ = operands[1];
    if (call.op.kernel_id == KERNEL_CAST_GENERIC) {
      const auto& record = op_params<velt_graph_copy_params>(call);
      single_thread_ = record.single_thread;
      if (record.non_contig_rank != 0 || record.contig_size != element_count(out_)) return false;
    } else {
      single_thread_ = op_params<cast_dynamic_params>(call).single_thread;
    }
    const element_conversion conversion(value_.data_type, out_.data_type);
    function_ = [=](void* to, const void* from, size_t n) { conversion.run(n, from, to); };
    return conversion && is_packed(out_) && is_packed(value_) && element_count(out_) == element_count(value_);
  }

  bool read_activation(const OpCall& call) {
    const auto& record = op_params<velt_graph_activation_params>(call);
    const bool is_dynamic = call.op.kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
    single_thread_ = is_dynamic ? !record.runs.use_dispatch : record.runs.single_thread != 0;
    function_ = [type = record.data_type, activation = activation_of(call, record)](void* to, const void* from,
                                                                                    size_t n) {
      apply_bias_and_activation(type, to, from, activation, n, 0);
    };
    return record.function != VELTActivationFunctionPReLUPerChannel && has_equal_operands(call);
  }

  bool read_unary(const OpCall& call) {
    const bool is_dynamic = call.op.kernel_id == KERNEL_ARITHMETIC_UNARY_DYNAMIC;
    single_thread_ = is_dynamic ? op_params<velt_graph_arithmetic_unary_dynamic_params>(call).single_thread
                                : op_params<velt_graph_arithmetic_unary_params>(call).runs.single_thread;
    const unary_function function = find_unary_function(call);
    function_ = [=](void* to, const void* from, size_t n) {
      const void* const in[] = {from, &function.constants[0], &function.constants[1]};
      function.kernel->run[0](to, in, n);
    };
    return function.kernel && has_equal_operands(call) && has_long_runs(call);
  }
  bool has_equal_operands(const OpCall& call) {
    std::array<view, 2> operands;
    if (!load_views(call, operands)) return false;
    out_ = operands[0], value_ = operands[1];
    return is_packed(out_) && is_packed(value_) && same_sizes(out_, value_);
  }
  // Open sizes end a run where one of them is 1: the operation itself may then compute each element alone.
  bool has_long_runs(const OpCall& call) const {
    const uint32_t kernel = call.op.kernel_id;
    const bool is_open = kernel == KERNEL_ARITHMETIC_UNARY_DYNAMIC || kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
    return !is_open || plan_elementwise<2>(std::array{out_, value_}, run_rule::last_first).nest.run_length > 3;
  }

  bool read_arithmetic(const OpCall& call, size_t input, uint32_t function, bool single_thread) {
    const bool is_basic = function == VELTArithmeticAdd || function == VELTArithmeticSub ||
                          function == VELTArithmeticMul || function == VELTArithmeticDiv;
    std::array<view, 3> operands;
    if (!load_views(call, operands)) return false;
    out_ = operands[0], value_ = operands[1 + input], place_ = input, single_thread_ = single_thread;
    kernel_ = get_binary_arithmetic_kernel(out_.data_type, function);
    if (!kernel_ || !is_packed(out_) || !is_packed(value_) || !same_sizes(out_, value_)) return false;
    if (!is_basic && !has_long_runs(call)) return false;
    if (call.input().id == call.input(1).id) return true;
    other_ = operands[2 - input];
    if (find_misfit(other_, out_) || overlap(other_, value_)) return false;
    plan_ = plan_elementwise<3>(std::array{out_, other_, other_}, run_rule::longest);
    if (!is_basic) return plan_.nest.rank == 0 && element_bytes(out_.data_type) >= sizeof(float);
    return plan_.nest.run_length > longest_short_run || has_short_runs();
  }

  view value_, other_, out_;
  bool single_thread_ = false;
  std::function<void(void* to, const void* from, size_t n)> function_;         // where there is no kernel
  const arithmetic_kernel* kernel_ = nullptr;
  size_t place_ = 0;                                   // of the value among the inputs
  nest_plan<3> plan_;                                   // of the output and the other operand, twice
};

class steps {
 public:
  // The operations from this one on that are steps, as many as can run together.
  steps(const OpCall& first, following_operations behind) {
    for (size_t input = 0; input < first.input_count() && count_ == 0; ++input)
      count_ = (steps_[0] = {}).read(first, input);
    const IR::SerializedOperationV3* latest = &first.op;
    for (const IR::SerializedOperationV3& op : behind.first(std::min(behind.size(), most_steps - 1))) {
      const OpCall next{first.context, op, first.scratch};
      const IR::SerializedTensor& value = get_op_tensor(first.context, *latest, 0);
      size_t input = 0;
      while (input < next.input_count() && next.input(input).id != value.id) ++input;
      // `is_read_once` would refuse x * x. A part of the value as the other operand overlaps it, and ends the steps.
      if (count_ == 0 || !is_step(op.kernel_id) || input == next.input_count() ||
          value.id.storage() != IR::Storage::workspace || is_used_elsewhere(first.context, value, *latest, 2) ||
          !steps_[count_].read(next, input))
        break;
      ++count_, latest = &op;
    }
    while (count_ > 1 && !lie_apart()) --count_;
  }
  size_t count() const { return count_; }

  void run() const {
    const view& out = last().out();
    const size_t n = element_count(out), size = element_bytes(out.data_type);
    const bool single_thread = any_step(&step::single_thread);
    nest_plan<1> plan;
    plan.nest.run_length = n;
    plan.split = split_elementwise(1, n, false, single_thread);
    const bool streams = !writes_in_place() && leaves_caches(n * size, plan.is_parallel() ? 0 : 1);
    parallel_elementwise(plan, [&](const auto& offset, size_t count) {
      const auto first = static_cast<size_t>(offset[0]);
      std::vector<input_packer> runs(count_);
      for (size_t i = 0; i < count_; ++i)
        if (steps_[i].has_short_runs()) steps_[i].load(runs[i]);
      const auto compute = [&](void* to, size_t begin, size_t all) { run_some(to, first + begin, all, runs); };
      if (streams) stream_elements(element_ptr(out, offset[0]), size, count, compute);
      else compute(element_ptr(out, offset[0]), 0, count);
    });
  }

 private:
  const step& last() const { return steps_[count_ - 1]; }
  template <class F> bool any_step(F f) const {
    return std::any_of(steps_.begin(), steps_.begin() + count_, [&](const step& s) { return std::invoke(f, s); });
  }

  // Whether no operand is overwritten before it is read.
  bool lie_apart() const {
    const view& out = last().out();
    const auto is_sound = [&](const view& from) {
      const bool lies_there = from.data == out.data && is_packed(from) && same_sizes(from, out) &&
                              element_bytes(from.data_type) == element_bytes(out.data_type);
      return !from.data || lies_there || !overlap(from, out);
    };
    return is_sound(steps_[0].value()) && !any_step([&](const step& s) { return !is_sound(s.other()); });
  }
  bool writes_in_place() const {
    const void* const out = last().out().data;
    return steps_[0].value().data == out || any_step([&](const step& s) { return s.other().data == out; });
  }

  void run_some(void* to, size_t first, size_t all, std::vector<input_packer>& runs) const {
    alignas(64) std::byte between[2][block * sizeof(uint64_t)];
    const size_t size = element_bytes(last().out().data_type);
    for (size_t done = 0, n; done < all; done += n) {
      n = std::min(block, all - done);
      if (const size_t left = all - done - n; left > 0 && left < least_run) n -= least_run;
      const void* value = element_ptr(steps_[0].value(), static_cast<ptrdiff_t>(first + done));
      for (size_t i = 0; i < count_; ++i) {
        void* const next = i + 1 < count_ ? between[i % 2] : static_cast<std::byte*>(to) + done * size;
        steps_[i].run(next, value, first + done, n, &runs[i]);
        value = next;
      }
    }
  }

  std::array<step, most_steps> steps_;
  size_t count_ = 0;
};

}  // namespace

bool may_fuse_arithmetic(const OpCall& call, following_operations behind) {
  if (behind.empty() || !is_step(behind[0].kernel_id)) return false;
  const auto operands = get_op_operands(call.context, behind[0]).subspan(behind[0].output_count);
  // Halves take longer to compute than to move.
  const bool is_wide = element_bytes(get_tensor_data_type(call.context, call.output())) >= sizeof(float);
  return std::ranges::count(operands, call.output().id) != 0 &&
         get_tensor_byte_size(call.context, call.output()) >= (is_wide ? least_bytes / 2 : least_bytes);
}

size_t run_fused_arithmetic(const OpCall& call, following_operations behind) {
  if (!may_fuse_arithmetic(call, behind)) return 0;
  const steps found(call, behind);
  if (found.count() < 2) return 0;
  found.run();
  return found.count();
}

}  // namespace velt
