// Splits functions whose shapes depend on computed values into partitions. The memory of such a function can't be
// planned at once, because some sizes are only known after other operations have been executed. Each partition is
// nested in the previous one. In the previous partition, one operation plans the next partition, and another one
// executes it right after that. Values that shape deduction can compute don't require a new partition.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/shape_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

constexpr int64_t max_deduced_bytes = 64;  // shape deduction only computes tensors up to this size

// Returns the operation as a loop if its variables change their shapes. Otherwise returns null.
const op::while_loop* as_shape_changing_loop(const Operation* op) {
  const auto* loop = dynamic_cast<const op::while_loop*>(op);
  return loop && loop->has_dynamic_loop_vars() ? loop : nullptr;
}
// Whether the sizes of a tensor are only known after its producer has been executed.
bool has_computed_sizes(const Subgraph& block, const Tensor* tensor) {
  const auto computes_sizes = [](const Operation* op) {
    const auto* call = dynamic_cast<const op::call*>(op);
    return call ? call->computes_sizes : as_shape_changing_loop(op) != nullptr;
  };
  return tensor->has_dynamic_shape() && std::ranges::any_of(block.producers_of(tensor), computes_sizes);
}

// Whether the predicate is true for all inputs and control dependencies of an operation, except constants.
template <class F> bool do_nonconstant_dependencies_match(const Operation& op, F&& predicate) {
  return std::ranges::all_of(dependencies_of(op), [&](Tensor* tensor) {
    return tensor->is_constant() || predicate(tensor);
  });
}

// Creates an operation that the model doesn't contain.
template <class Op> std::unique_ptr<Op> make_partition_op(const char* kind, Subgraph* partition) {
  return make_internal_op<Op>(kind, "at undefined location", partition);
}

// Adds the operation that plans the memory of a partition at run time. A partition is a part of the function whose
// shapes depend on values that other operations compute first. `plan_tensor` links this operation to the one that
// executes the partition.
//
// The plan is made after all tensors that the partition reads have been computed, since sizes may depend on a branch.
// Before the branch has been executed, shape deduction can only estimate them.
void add_plan_operation(Subgraph& partition, Tensor* plan_tensor) {
  TensorSet shape_inputs;                  // tensors whose values determine shapes in the partition
  for_each_operation_in_block(partition, [&](const Operation& op) { shape_inputs.merge(shape_inputs_if_dynamic(op)); });

  auto plan_op = make_partition_op<op::subgraph_dynamic_plan>("subgraph_dynamic_plan", &partition);
  plan_op->set_output("output", plan_tensor);
  size_t data_count = 0;
  size_t shape_count = 0;
  // The plan depends on the elements of the data inputs, but only on the sizes of the shape inputs. `captured_tensors`
  // also returns the outputs of the partition, whose sizes the plan itself determines.
  for (Tensor* tensor : partition.captured_tensors()) {
    if (shape_inputs.contains(tensor)) {
      plan_op->set_input(op::numbered_name("data_input", data_count), tensor);
      ++data_count;
    } else if (!partition.outputs.contains(tensor)) {
      plan_op->set_input(op::numbered_name("shape_input", shape_count), tensor);
      ++shape_count;
    }
  }
  partition.parent->add_operation(std::move(plan_op));
}

struct partition_result {
  bool has_failed = false;                 // an error was reported, and the other members don't count
  bool was_split = false;                  // whether the block, or a block nested in it, has several partitions
  bool has_unknown_sizes = false;          // whether some sizes are unknown when the memory of the block is planned
};
using value_set = arena_set<const Tensor*>;
// Splits a block into partitions, whose memory is planned one after the other at run time. `known_inputs` are the
// inputs whose values are known whenever the block is planned. `moved_operation_count` is the total number of
// operations that were moved to later partitions. The number grows quadratically if there are many partitions, since
// each one first takes all remaining operations.
partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
                                    uint64_t& moved_operation_count);
constexpr uint64_t max_moved_operations = 1 << 21;

// Splits a block. The current partition first contains all remaining operations, and passes those that can't be planned
// with it to the next partition, which is nested in it.
class partitioner {
 public:
  partitioner(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
              uint64_t& moved_operation_count)
      : block_(block), partition_(&block), known_inputs_(known_inputs), moved_operation_count_(moved_operation_count) {
    tensor_state_.computed_tensors = {inputs.begin(), inputs.end()};
  }

  // Splits the function into partitions, until the memory of each partition can be planned at once. Operations whose
  // shapes depend on values that a partition computes are deferred to the next one. Reports an error if no such order
  // exists.
  partition_result create_partitions() {
    constexpr partition_result failure = {.has_failed = true};
    if (!select_operations()) return failure;
    while (!deferred_operations_.empty()) {
      const char* const problem = find_problem_of_next_partition();
      if (problem) {
        partition_->report_message(unsupported, "", problem, no_model_operation);
        return failure;
      }
      create_next_partition();
      if (!select_operations()) return failure;
    }
    // The last partition needs an operation that plans it, unless it is also the first one.
    if (current_plan_tensor_) add_plan_operation(*partition_, current_plan_tensor_);
    return result_;
  }

 private:
  // Returns an error message if the operations that must wait can't be moved to another partition, otherwise null. A
  // partition is a part of the function whose memory is planned at once. Operations must wait if their shapes depend on
  // values that this partition computes.
  const char* find_problem_of_next_partition() const {
    if (!partition_->extra_scheduling_successors->empty())
      return "VELT does not support data-dependent dynamic graphs with extra scheduling dependencies. Are you trying "
             "to share input/output pointers?";
    // The next partition is planned when all `computed_tensors` have been computed, so their values are known then. So
    // far, only the `known_values` are known. If no operation remains in this partition, and no more values become
    // known, the next one would be empty, too, and so on.
    const bool is_partition_empty = deferred_operations_.size() == partition_->operation_count();
    const bool makes_values_known = tensor_state_.known_values.size() != tensor_state_.computed_tensors.size();
    if (is_partition_empty && !makes_values_known)
      return "VELT cannot find an order in which the shapes of this function are known";
    if (moved_operation_count_ + deferred_operations_.size() > max_moved_operations)
      return "VELT does not support functions whose shapes become known in so many steps";
    return nullptr;
  }

  // Selects the operations of the current partition, whose memory is planned together. All others are deferred to the
  // next partition, because their shapes depend on values that this partition computes. All operations that write the
  // same tensor must be in the same partition. If this defers an operation that was already selected, the selection
  // starts again. Returns false after an error.
  bool select_operations() {
    deferred_operations_.clear();
    const tensor_state previous_tensors = tensor_state_;  // which tensors and values were known before
    do {
      tensor_state_ = previous_tensors;
      deduced_tensors_.clear();  // small tensors, such as shapes, that are computed before the memory is planned
      selected_operations_.clear();
      needs_retry_ = false;
      select_operations_that_are_not_deferred();
    } while (needs_retry_);
    // Nested blocks are partitioned when the selection is final, since this can only be done once.
    const auto partition_blocks_of = [&](const Operation* op) {
      return selected_operations_.contains(op) && !partition_nested_blocks(*op) ? -1 : 0;
    };
    if (partition_->visit_operations(partition_blocks_of) != 0) return false;
    // Shape deduction computes these tensors before the memory of the partition is planned, so they have separate
    // memory.
    for (Tensor* tensor : deduced_tensors_) {
      tensor->view_target_or_self()->in_shape_workspace = true;
      // Whether shape deduction can read the elements.
      tensor->sd_available = tensor_state_.known_values.contains(tensor);
    }
    return true;
  }

  // Decides for each operation of the current partition whether the partition keeps it (select), or whether it moves to
  // the next one (defer), because its shapes aren't known yet. Skips operations that are already deferred. Sets
  // `needs_retry_` if an operation is deferred after it was selected.
  void select_operations_that_are_not_deferred() {
    std::vector<Operation*> later_loops;
    for_each_operation_in_block(*partition_, [&](Operation& op) {
      if (deferred_operations_.contains(&op)) return;
      // A loop whose variables change their shapes must be the first operation of its partition. Whether operations
      // before the loop are deferred is only known at the end, so loops are decided last.
      const bool must_be_first = as_shape_changing_loop(&op) != nullptr;
      if (must_be_first && !selected_operations_.empty()) later_loops.push_back(&op);
      else select_or_defer_operation(&op);
    });
    if (needs_retry_) return;
    for (Operation* loop : later_loops) defer_with_writers(loop);
  }

  // Selects the operation if it can belong to the current partition, whose memory is planned at once. Otherwise defers
  // it to the next partition, because its shapes depend on values that aren't known yet.
  //
  // All outputs of selected operations are computed when the next partition is planned. Shape deduction computes the
  // elements of some small outputs earlier, when this partition is planned. These outputs can determine shapes in it.
  void select_or_defer_operation(Operation* op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(*op);  // inputs whose values determine shapes
    if (!can_run_in_partition(*op, shape_inputs)) {
      defer_with_writers(op);
      return;
    }
    selected_operations_.insert(op);
    const bool can_deduce_elements = can_deduce_outputs(*op);
    for (const auto& [name, output] : op->outputs()) {
      tensor_state_.computed_tensors.insert(output);
      if (can_deduce_elements) add_deduced_tensor(output);
    }
    // Shapes of selected operations may also depend on `known_inputs_`. Their values are known when this block is
    // planned, for example in each iteration of a loop, but possibly not when the enclosing block is planned.
    const auto is_known = [&](const Tensor* tensor) { return has_known_value(tensor); };
    if (!std::ranges::all_of(shape_inputs, is_known)) result_.has_unknown_sizes = true;
  }
  // Adds an output that shape deduction computes. Its value is known after the last producer.
  void add_deduced_tensor(Tensor* output) {
    deduced_tensors_.push_back(output);
    size_t& visited_producer_count = tensor_state_.visited_producer_count[output];
    ++visited_producer_count;
    const bool is_last_producer = partition_->producers_of(output).has_exactly(visited_producer_count);
    if (is_last_producer) tensor_state_.known_values.insert(output);
  }

  bool has_known_value(const Tensor* tensor) const {
    return tensor->is_constant() || tensor_state_.known_values.contains(tensor);
  }

  // Whether the tensor is computed in this partition or before.
  bool is_available(const Tensor* tensor) const {
    while (!tensor_state_.computed_tensors.contains(tensor)) {
      // A view without a producer is available as soon as its target is computed.
      const bool is_unwritten_view = tensor->is_view() && partition_->producers_of(tensor).empty();
      if (!is_unwritten_view) return tensor->is_constant();
      tensor = tensor->view_target_or_self();
    }
    return true;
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

  // Whether the operation can belong to the current partition: its shapes are known, and its operands are available.
  // `needs_later_partition` in aliasing.cpp predicts this decision, so a new condition must be added there, too.
  // Otherwise, an operation could write its result to memory that is only planned later.
  bool can_run_in_partition(const Operation& op, const TensorSet& shape_inputs) const {
    const bool has_known_shapes = std::ranges::all_of(shape_inputs, [&](const Tensor* tensor) {
      return has_known_value(tensor) || has_known_input_value(tensor);
    });
    if (!has_known_shapes) return false;
    return do_nonconstant_dependencies_match(op, [&](const Tensor* tensor) {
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

  // Whether shape deduction can compute the elements of the operation's outputs, that is, before the memory of the
  // partition is planned. The outputs must be small, and depend only on known values.
  bool can_deduce_outputs(const Operation& op) const {
    if (!op.can_partition()) return false;
    for (const auto& [name, output] : op.outputs())
      if (!can_deduce_tensor(*output)) return false;
    const bool reads_only_sizes = dynamic_cast<const op::shape*>(&op) != nullptr;
    if (reads_only_sizes) return true;
    return do_nonconstant_dependencies_match(op, [&](const Tensor* tensor) {
      return tensor_state_.known_values.contains(tensor);
    });
  }
  // Whether shape deduction can write the tensor. It doesn't access arguments, buffers and states.
  bool can_deduce_tensor(const Tensor& tensor) const {
    const Tensor& target = *tensor.view_target_or_self();
    if (tensor.has_dynamic_shape() || target.has_dynamic_shape()) return false;
    if (target.data_size_in_bytes() > max_deduced_bytes) return false;
    const bool is_state = storage_root(&tensor)->as_state() != nullptr;
    if (is_state || tensor.is_buffer() || target.is_function_output) return false;
    return is_inside_block(target);
  }

  // Splits the blocks that an operation executes, such as branches and loop bodies, into partitions. The memory of a
  // partition is planned at once, when all values that determine its shapes are known. The memory of most blocks is
  // planned together with that of the enclosing block. If the variables of a loop change their shapes, the memory of
  // its condition and body is planned in each iteration, when the values of all inputs are known. Returns false after
  // an error.
  bool partition_nested_blocks(const Operation& op) {
    const bool is_planned_in_each_iteration = as_shape_changing_loop(&op) != nullptr;
    for (const Operation::NestedSubgraph& block : op.nested_subgraphs()) {
      std::vector<Tensor*> inputs;
      for (const auto& [name, tensor] : op.inputs()) inputs.push_back(tensor);
      inputs.insert(inputs.end(), block.passed_tensors.begin(), block.passed_tensors.end());
      value_set known_inputs;  // inputs whose values are known when the block is planned
      for (const Tensor* tensor : inputs) {
        const bool is_known = tensor_state_.known_values.contains(tensor) || has_known_input_value(tensor);
        if (is_planned_in_each_iteration || is_known) known_inputs.insert(tensor);
      }
      const partition_result result = partition_subgraph(*block.subgraph, inputs, known_inputs, moved_operation_count_);
      if (result.has_failed) return false;
      if (result.was_split) result_.was_split = true;
      if (result.has_unknown_sizes) result_.has_unknown_sizes = true;
    }
    return true;
  }

  // Moves an operation from the current partition to the next one, whose memory is planned later. All operations that
  // write the same memory, also through views, must follow. If one of them was already selected for the current
  // partition, the selection must be repeated, because others may only have been selected since its results seemed to
  // be available.
  void defer_with_writers(Operation* first) {
    std::vector<Operation*> worklist{first};
    while (!worklist.empty()) {
      Operation* op = worklist.back();
      worklist.pop_back();
      const bool is_new = deferred_operations_.insert(op).second;
      if (!is_new) continue;
      if (selected_operations_.contains(op)) needs_retry_ = true;
      for (const Tensor* tensor : find_written_tensors(*op))
        for (Operation* writer : partition_->producers_of(tensor)) worklist.push_back(writer);
    }
  }

  // Moves the deferred operations to a new partition, which is nested in the current one, and makes it the current
  // partition. A partition is a part of the function whose memory is planned at once. The deferred operations need a
  // new one, because their shapes depend on values that the current partition computes.
  //
  // At run time, one operation plans the memory of a partition, and another one executes it. Both are in the previous
  // partition, and are linked by `plan_tensor`.
  void create_next_partition() {
    // The sizes in the next partition are unknown when the memory of the whole block is planned.
    result_ = {.was_split = true, .has_unknown_sizes = true};
    moved_operation_count_ += deferred_operations_.size();   // `max_moved_operations` limits the time of the pass
    // The new partition is planned after these tensors have been computed.
    tensor_state_.known_values = tensor_state_.computed_tensors;
    Subgraph* next_partition = partition_->children.emplace_back(std::make_unique<Subgraph>(partition_)).get();
    next_partition->move_operations(deferred_operations_);
    Tensor* plan_tensor = partition_->add_tensor(
        std::make_unique<Tensor>("dynamic_subgraph_plan(" + std::to_string(partition_->id) + ")"));
    add_invocation(next_partition, plan_tensor);
    // The current partition is complete, so all tensors that it reads from outside are known. Add the operation that
    // plans it.
    if (partition_ != &block_) add_plan_operation(*partition_, current_plan_tensor_);
    current_plan_tensor_ = plan_tensor;
    partition_ = next_partition;
  }

  // Adds an operation to the current partition that executes the next one. A partition is a part of the function whose
  // memory is planned at once, at run time. `plan_tensor` lets this operation run after the one that plans the next
  // partition.
  void add_invocation(Subgraph* next_partition, Tensor* plan_tensor) {
    auto invocation = make_partition_op<op::subgraph_invocation>("subgraph", next_partition);
    size_t output_count = 0;
    for (Tensor* output : next_partition->outputs) {
      invocation->set_output(op::numbered_name("output", output_count), output);
      ++output_count;
      // The last partition that writes an output has the highest id.
      output->dynamic_part_id = std::max(output->dynamic_part_id, uint32_t(next_partition->id));
    }
    size_t input_count = 0;
    // `captured_tensors` returns the tensors from outside that the partition uses, including its outputs.
    for (Tensor* input : next_partition->captured_tensors()) {
      if (next_partition->outputs.contains(input)) continue;
      invocation->set_input(op::numbered_name("input", input_count), input);
      ++input_count;
    }
    invocation->set_input("plan", plan_tensor);
    partition_->add_operation(std::move(invocation));
  }

  struct tensor_state {
    arena_set<const Tensor*> computed_tensors;     // tensors that are computed in this partition or before
    arena_set<const Tensor*> known_values;         // tensors whose values are known when the partition is planned
    arena_map<const Tensor*, size_t> visited_producer_count;  // only for tensors that shape deduction computes
  };

  Subgraph& block_;
  Subgraph* partition_;                    // the current partition: at first the block itself
  const value_set& known_inputs_;
  uint64_t& moved_operation_count_;        // limited by `max_moved_operations`, see `partition_subgraph`
  Tensor* current_plan_tensor_ = nullptr;  // links the operations that plan and execute the current partition
  tensor_state tensor_state_;
  OperationSet deferred_operations_;       // operations that the next partition will contain
  arena_set<const Operation*> selected_operations_;  // operations that the current partition will contain
  bool needs_retry_ = false;
  std::vector<Tensor*> deduced_tensors_;   // tensors that shape deduction computes
  partition_result result_;
};

partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const value_set& known_inputs,
                                    uint64_t& moved_operation_count) {
  return partitioner(block, inputs, known_inputs, moved_operation_count).create_partitions();
}

// Appends a function to `order`, after all functions that it calls.
void append_after_callees(const Program& program, Function& function, std::vector<Function*>& order) {
  const bool was_appended = std::ranges::count(order, &function) != 0;
  if (was_appended) return;
  for (const Operation* call : find_calls(function))
    append_after_callees(program, *program.find_function(*call->called_function()), order);
  order.push_back(&function);
}

// Marks calls of functions whose result sizes are only known after the call.
void mark_size_computing_calls(const Program& program, const Function& function) {
  for (Operation* op : find_calls(function)) {
    auto* call = dynamic_cast<op::call*>(op);
    if (call) call->computes_sizes = program.find_function(call->function_name)->has_dynamic_partition;
  }
}

}  // namespace

// Splits all functions whose shapes depend on computed values into partitions. The memory of a partition is planned at
// run time, when these values are known. Called functions come first, because calls are treated differently if the
// sizes of their results are only known after the call. Returns 1 if a function was split, 0 if none was, and -1 after
// an error.
int dynamic_shape_subgraph_partition_pass(Program& program) {
  std::vector<Function*> callees_first;
  for (const auto& function : program.functions) append_after_callees(program, *function, callees_first);
  // Lets operations that decompress weights run as late as possible, even in a later partition than they could.
  schedule_weight_decompression(program);
  bool was_split = false;
  uint64_t moved_operation_count = 0;                                // of all functions, to limit the time of this pass
  for (Function* function : callees_first) {
    if (!function->has_dynamic_shapes()) continue;
    mark_size_computing_calls(program, *function);
    const value_set known_inputs;                                    // callers only pass the shapes before the call
    const partition_result result =
        partition_subgraph(*function, function->inputs, known_inputs, moved_operation_count);
    function->has_dynamic_partition = result.has_unknown_sizes;
    if (result.has_failed) return -1;
    if (result.was_split) was_split = true;
  }
  return was_split ? 1 : 0;
}

// Moves the condition and the body of some loops to a subgraph of their own, which has separate memory. These are the
// loops whose variables change their shapes: the memory of their blocks must be planned in each iteration, instead of
// once for the whole function. Returns 1 if there was such a loop, otherwise 0.
int handle_dynamic_while_loops(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    std::vector<op::while_loop*> loops;
    for (const Subgraph* block : nested_blocks_first(*function)) {
      const bool may_have_loops = !block->children.empty();
      if (!may_have_loops) continue;
      for_each_operation_in_block(*block, [&](Operation& op) {
        if (as_shape_changing_loop(&op)) loops.push_back(static_cast<op::while_loop*>(&op));
      });
    }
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
