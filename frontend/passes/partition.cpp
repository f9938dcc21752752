// Splits functions whose shapes depend on computed values into partitions. The memory of such a function can't be
// planned at once, because some sizes are only known after other operations have been executed. Each partition is
// nested in the previous one. In the previous partition, one operation plans the next partition, and another one
// executes it right after that. Values that shape deduction can compute don't require a new partition.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/shape_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

constexpr int64_t max_deduced_bytes = 64;  // shape deduction only computes tensors up to this size

const op::while_loop* as_shape_changing_loop(const Operation* op) {
  const auto* loop = dynamic_cast<const op::while_loop*>(op);
  return loop && loop->has_dynamic_loop_vars() ? loop : nullptr;
}
// Whether the sizes of a tensor are only known after its producer has been executed.
bool has_computed_sizes(const Subgraph& block, const Tensor* tensor) {
  return tensor->has_dynamic_shape() && std::ranges::any_of(block.producers_of(tensor), [](const Operation* op) {
    const auto* call = dynamic_cast<const op::call*>(op);
    return call ? call->computes_sizes : as_shape_changing_loop(op) != nullptr;
  });
}

// Whether the predicate is true for all inputs and control dependencies of an operation, except constants.
template <class F> bool do_nonconstant_dependencies_match(const Operation& op, F&& predicate) {
  const auto matches = [&](Tensor* tensor) { return tensor->is_constant() || predicate(tensor); };
  return std::ranges::all_of(op.inputs(), [&](const auto& named_tensor) { return matches(named_tensor.second); }) &&
         std::ranges::all_of(op.control_dependencies(), matches);
}

std::unique_ptr<Operation> mark_as_internal(std::unique_ptr<Operation> op, const char* kind) {
  op->kind = kind;
  op->type = std::string("internal.") + kind;
  op->location = "at undefined location";
  return op;
}

// Adds the operation that plans a partition at run time. It is executed after the producers of all tensors that the
// partition reads, since sizes may depend on a branch. Before the branch has been executed, shape deduction can only
// estimate them.
void add_plan_operation(Subgraph& partition, Tensor* plan_tensor) {
  auto op = mark_as_internal(std::make_unique<op::subgraph_dynamic_plan>(&partition), "subgraph_dynamic_plan");
  op->set_output("output", plan_tensor);
  TensorSet shape_inputs;                  // tensors whose values determine shapes in the partition
  partition.visit_operations(
      [&](const Operation* user) { return shape_inputs.merge(shape_inputs_if_dynamic(*user)), 0; });
  int data_count = 0, shape_count = 0;
  for (Tensor* tensor : partition.captured_tensors(false)) {
    if (shape_inputs.contains(tensor)) op->set_input("data_input" + std::to_string(data_count++), tensor);
    else if (!partition.outputs.contains(tensor)) op->set_input("shape_input" + std::to_string(shape_count++), tensor);
  }
  partition.parent->add_operation(std::move(op));
}

struct partition_result { int status; bool has_partitions; };
using value_set = arena_set<const Tensor*>;
// Splits a block into partitions, whose memory is planned one after the other at run time. `known_inputs` are the
// inputs whose values are known whenever the block is planned. `moved_operation_count` is the total number of
// operations that were moved to later partitions. The number grows quadratically if there are many partitions, since
// each one first takes all remaining operations.
partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
                                    uint64_t& moved_operation_count);
constexpr uint64_t max_moved_operations = 1 << 21;

class partitioner {
 public:
  partitioner(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
              uint64_t& moved_operation_count)
      : block_(block), partition_(&block), known_inputs_(known_inputs), moved_operation_count_(moved_operation_count),
        tensor_state_{{inputs.begin(), inputs.end()}, {}, {}} {}

  partition_result create_partitions() {
    for (;;) {
      if (!select_operations()) return {-1, result_.has_partitions};
      if (deferred_operations_.empty()) break;
      if (!partition_->extra_scheduling_successors->empty())
        return report_unsupported(
            "VELT does not support data-dependent dynamic graphs with extra scheduling dependencies. Are you trying "
            "to share input/output pointers?");
      // If all operations are deferred, the partition is only useful if it makes more values known to the next one.
      if (deferred_operations_.size() == partition_->operation_count() &&
          tensor_state_.known_values.size() == tensor_state_.computed_tensors.size())
        return report_unsupported("VELT cannot find an order in which the shapes of this function are known");
      if ((moved_operation_count_ += deferred_operations_.size()) > max_moved_operations)
        return report_unsupported("VELT does not support functions whose shapes become known in so many steps");
      create_next_partition();
    }
    if (current_plan_tensor_) add_plan_operation(*partition_, current_plan_tensor_);
    return result_;
  }

 private:
  partition_result report_unsupported(const char* text) const {
    partition_->report_message(unsupported, "", text, ~uint64_t{0});
    return {-1, true};
  }

  // Selects the operations of the current partition, whose memory is planned together. Defers all others to the next
  // partition. All operations that write the same tensor must be in the same partition. If this defers an operation
  // that was already selected, the selection starts again.
  bool select_operations() {
    deferred_operations_.clear();
    const tensor_state previous_tensors = tensor_state_;
    do {
      tensor_state_ = previous_tensors;
      deduced_tensors_.clear();
      selected_operations_.clear();
      needs_retry_ = false;
      std::vector<Operation*> loops;
      partition_->visit_operations([&](Operation* op) {
        if (deferred_operations_.contains(op)) return 0;
        // A loop whose variables change their shapes must be the first operation of its partition. Whether operations
        // before the loop are deferred is only known at the end, so loops are decided last.
        if (as_shape_changing_loop(op) && !selected_operations_.empty()) loops.push_back(op);
        else select_or_defer_operation(op);
        return 0;
      });
      if (needs_retry_) continue;
      for (Operation* loop : loops) defer_with_writers(loop);
    } while (needs_retry_);
    // Nested blocks are partitioned when the selection is final, since this can only be done once.
    const auto partition_blocks_of = [&](const Operation* op) {
      return selected_operations_.contains(op) && !partition_nested_blocks(*op) ? -1 : 0;
    };
    if (partition_->visit_operations(partition_blocks_of) < 0) return false;
    for (Tensor* tensor : deduced_tensors_) {
      tensor->view_target_or_self()->in_shape_workspace = true;
      tensor->sd_available = tensor_state_.known_values.contains(tensor);
    }
    return true;
  }

  void select_or_defer_operation(Operation* op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(*op);
    if (!can_run_in_partition(*op, shape_inputs)) return defer_with_writers(op);
    selected_operations_.insert(op);
    const bool has_deducible_outputs = can_deduce_outputs(*op);
    for (const auto& [name, binding] : op->outputs()) {
      Tensor* output = binding;
      tensor_state_.computed_tensors.insert(output);
      if (!has_deducible_outputs) continue;
      deduced_tensors_.push_back(output);
      if (partition_->producers_of(output).has_exactly(++tensor_state_.visited_producer_count[output]))
        tensor_state_.known_values.insert(output);
    }
    // If the value of a shape input is unknown, sizes are still unknown when the block is planned.
    result_.has_partitions |= !std::ranges::all_of(shape_inputs, [&](const Tensor* tensor) {
      return tensor->is_constant() || tensor_state_.known_values.contains(tensor);
    });
  }

  bool is_available(const Tensor* tensor) const {
    // A view without a producer is available as soon as its target is computed.
    while (tensor->is_view() && !tensor_state_.computed_tensors.contains(tensor) &&
           partition_->producers_of(tensor).empty())
      tensor = tensor->view_target_or_self();
    return tensor_state_.computed_tensors.contains(tensor) || tensor->is_constant();
  }

  // Whether the tensor is an input with a known value, or a reshaped view of one. Comparing storage roots would be
  // wrong, because the next value of a loop variable may use the memory of the variable.
  bool has_known_input_value(const Tensor* tensor) const {
    while (!known_inputs_.contains(tensor)) {
      const auto* alias = dynamic_cast<const op::alias_view_of*>(partition_->find_sole_producer(tensor));
      if (!alias) return false;
      tensor = alias->input("input");
    }
    return true;
  }

  bool can_run_in_partition(const Operation& op, const TensorSet& shape_inputs) const {
    const bool has_known_shapes = std::ranges::all_of(shape_inputs, [&](const Tensor* tensor) {
      return tensor->is_constant() || tensor_state_.known_values.contains(tensor) || has_known_input_value(tensor);
    });
    return has_known_shapes && do_nonconstant_dependencies_match(op, [&](const Tensor* tensor) {
      return is_available(tensor) && !has_computed_sizes(*op.owner, tensor);
    });
  }

  // Whether the tensor belongs to this block or to a block nested in it. Otherwise, it may be the result of an
  // enclosing operation. For example, both branches of a conditional write its result, and only at run time is it known
  // which branch is executed.
  bool is_inside_block(const Tensor& tensor) const {
    const Subgraph* owner = tensor.owner;
    while (owner && owner != &block_) owner = owner->parent;
    return owner != nullptr;
  }

  // Whether shape deduction can compute the outputs of the operation. They must be small, and depend only on known
  // values. Shape deduction doesn't access buffers and states.
  bool can_deduce_outputs(const Operation& op) const {
    const auto is_small = [&](const auto& named_output) {
      const Tensor *output = named_output.second, *base = output->view_target_or_self();
      return is_inside_block(*base) && !output->has_dynamic_shape() && !base->has_dynamic_shape() &&
             base->data_size_in_bytes() <= max_deduced_bytes && !base->is_function_output &&
             !output->is_buffer() && !storage_root(output)->as_mutable();
    };
    return op.can_partition() && std::ranges::all_of(op.outputs(), is_small) &&
           (dynamic_cast<const op::shape*>(&op) || do_nonconstant_dependencies_match(op, [&](Tensor* tensor) {
              return tensor_state_.known_values.contains(tensor);
            }));
  }

  // Partitions the blocks nested in an operation. The memory of most blocks is planned together with that of the
  // enclosing block. If the variables of a loop change their shapes, the memory of its condition and body is planned in
  // each iteration, when the values of all inputs are known.
  bool partition_nested_blocks(const Operation& op) {
    for (const Operation::CarriedTensors& block : op.carried_tensors()) {
      std::vector<Tensor*> inputs;
      for (const auto& [name, tensor] : op.inputs()) inputs.push_back(tensor);
      inputs.insert(inputs.end(), block.tensors.begin(), block.tensors.end());
      value_set known_inputs;
      for (const Tensor* tensor : inputs)
        if (as_shape_changing_loop(&op) || tensor_state_.known_values.contains(tensor) || has_known_input_value(tensor))
          known_inputs.insert(tensor);
      const partition_result result = partition_subgraph(*block.subgraph, inputs, known_inputs, moved_operation_count_);
      if (result.status < 0) return false;
      result_.status |= result.status;
      result_.has_partitions |= result.has_partitions;
    }
    return true;
  }

  // Defers an operation to the next partition, with all operations that write the same memory, also through views: the
  // memory isn't allocated before the next partition.
  void defer_with_writers(Operation* first) {
    std::vector<Operation*> worklist{first};
    while (!worklist.empty()) {
      Operation* op = worklist.back();
      worklist.pop_back();
      if (!deferred_operations_.insert(op).second) continue;
      needs_retry_ |= selected_operations_.contains(op);
      const auto add_writers = [&](const Tensor* tensor) {
        for (Operation* writer : partition_->producers_of(tensor)) worklist.push_back(writer);
      };
      for (const auto& [name, output] : op->outputs()) add_writers(output);
      if (!dynamic_cast<op::alias_target_of*>(op)) continue;
      for (const auto& [name, input] : op->inputs()) add_writers(input);
    }
  }

  // Moves the deferred operations to a new partition, whose memory is planned later. Adds an operation to the current
  // partition that executes the new one.
  void create_next_partition() {
    result_ = {1, true};
    tensor_state_.known_values = tensor_state_.computed_tensors;

    Subgraph* next_partition = partition_->children.emplace_back(std::make_unique<Subgraph>(partition_)).get();
    next_partition->move_operations(deferred_operations_);
    auto invocation = mark_as_internal(std::make_unique<op::subgraph_invocation>(next_partition), "subgraph");
    int binding_index = 0;
    for (Tensor* output : next_partition->outputs) {
      invocation->set_output("output" + std::to_string(binding_index++), output);
      output->dynamic_part_id = std::max(output->dynamic_part_id, uint32_t(next_partition->id));
    }
    binding_index = 0;
    for (Tensor* input : next_partition->captured_tensors(false))
      if (!next_partition->outputs.contains(input))
        invocation->set_input("input" + std::to_string(binding_index++), input);

    Tensor* plan_tensor = partition_->add_tensor(
        std::make_unique<Tensor>("dynamic_subgraph_plan(" + std::to_string(partition_->id) + ")"));
    invocation->set_input("plan", plan_tensor);
    partition_->add_operation(std::move(invocation));
    // The current partition is complete, so all tensors that it reads from outside are known. Add the operation that
    // plans it.
    if (partition_ != &block_) add_plan_operation(*partition_, current_plan_tensor_);
    current_plan_tensor_ = plan_tensor;
    partition_ = next_partition;
  }

  struct tensor_state {
    // `computed_tensors` are computed in this partition or before. `known_values` are tensors whose values the planner
    // of the partition also knows.
    arena_set<const Tensor*> computed_tensors, known_values;
    arena_map<const Tensor*, size_t> visited_producer_count;  // only for tensors that shape deduction computes
  };

  Subgraph& block_;
  Subgraph* partition_;
  const value_set& known_inputs_;
  uint64_t& moved_operation_count_;
  Tensor* current_plan_tensor_ = nullptr;
  tensor_state tensor_state_;
  OperationSet deferred_operations_;
  arena_set<const Operation*> selected_operations_;
  bool needs_retry_ = false;
  std::vector<Tensor*> deduced_tensors_;   // tensors that shape deduction computes
  partition_result result_{0, false};
};

partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
                                    uint64_t& moved_operation_count) {
  return partitioner(block, inputs, known_inputs, moved_operation_count).create_partitions();
}

// Appends a function to `order`, after all functions that it calls.
void append_after_callees(const Program& program, Function& function, std::vector<Function*>& order) {
  if (std::ranges::count(order, &function)) return;
  visit_subgraphs_pre_order(function, [&](const Subgraph& block) {
    block.visit_operations([&](const Operation* op) {
      if (const std::string* name = op->called_function())
        append_after_callees(program, *program.find_function(*name), order);
      return 0;
    });
    return true;
  });
  order.push_back(&function);
}

// Marks calls of functions whose result sizes are only known after the call.
void mark_size_computing_calls(const Program& program, Function& function) {
  visit_subgraphs_post_order(function, [&](Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      if (auto* call = dynamic_cast<op::call*>(op))
        call->computes_sizes = program.find_function(call->function_name)->has_dynamic_partition;
      return 0;
    });
    return true;
  });
}

}  // namespace

int dynamic_shape_subgraph_partition_pass(Program& program) {
  int max_status = 0;
  uint64_t moved_operation_count = 0;
  std::vector<Function*> callees_first;
  for (const auto& function : program.functions) append_after_callees(program, *function, callees_first);
  schedule_weight_decompression(program);
  for (Function* function : callees_first) {
    if (!function->has_dynamic_shapes()) continue;
    mark_size_computing_calls(program, *function);
    const partition_result result = partition_subgraph(*function, function->inputs, {}, moved_operation_count);
    function->has_dynamic_partition = result.has_partitions;
    if (result.status < 0) return result.status;
    max_status = std::max(max_status, result.status);
  }
  return max_status;
}

// If the variables of a loop change their shapes, the memory of its condition and body is planned in each iteration.
// This pass moves both to a subgraph of their own, which has separate memory.
int handle_dynamic_while_loops(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    std::vector<op::while_loop*> loops;
    visit_subgraphs_post_order(*function, [&](Subgraph& block) {
      if (block.children.empty()) return true;         // no nested blocks, so no loops
      block.visit_operations([&](Operation* op) {
        if (as_shape_changing_loop(op)) loops.push_back(static_cast<op::while_loop*>(op));
        return 0;
      });
      return true;
    });
    for (op::while_loop* loop : loops) {
      Subgraph& block = *loop->owner;
      loop->own_subgraph = block.children.emplace_back(std::make_unique<Subgraph>(&block)).get();
      loop->own_subgraph->adopt_subgraph(loop->cond_block);
      loop->own_subgraph->adopt_subgraph(loop->body_block);
      changed = 1;
    }
  }
  return changed;
}

}  // namespace velt::graph_compiler
