// Constant folding: replaces operations by constants if their results don't depend on inputs. The data of these
// constants is only computed when the graph is written.
#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>
#include <deque>

namespace velt::graph_compiler {
namespace {

using operation_set = arena_set<const Operation*>;

// Returns the operations whose results are needed to decompress sparse weights, of which a bitmap tells the nonzero
// ones, if the graph is optimized for size. No kernel decompresses such weights at run time, so the compiler must
// replace all these operations by constants.
operation_set find_sparse_weight_producers(const Function& function) {
  if (!function.options()->wants_small_graph()) return {};
  std::vector<const Operation*> worklist;
  for (const Subgraph* block : nested_blocks_first(function))
    for (const Operation* op : block->unordered_operations())
      if (dynamic_cast<const op::sparse_to_dense*>(op)) worklist.push_back(op);
  operation_set producers;
  while (!worklist.empty()) {
    const Operation* const consumer = worklist.back();
    worklist.pop_back();
    for (const auto& [name, tensor] : consumer->inputs()) {
      const Operation* producer = consumer->owner->unique_producer_of(tensor);
      if (!producer) continue;
      const bool is_new = producers.insert(producer).second;
      if (is_new) worklist.push_back(producer);
    }
  }
  return producers;
}

class constant_folder {
 public:
  constant_folder(Subgraph& block, const operation_set& sparse_weight_producers)
      : block_(block), sparse_weight_producers_(sparse_weight_producers),
        wants_small_graph_(block.options()->wants_small_graph()) {}

  // Returns whether the block changed.
  bool fold_operations() {
    for_each_operation_in_block(block_, [&](Operation& op) { enqueue_if_foldable(&op); });
    const bool changed = !queue_.empty();
    while (!queue_.empty()) {
      Operation* op = queue_.front();
      queue_.pop_front();
      // The consumers may have become foldable. They are then appended to the queue.
      for (const Tensor* constant : replace_with_constants(op))
        for (Operation* user : block_.users_of(constant)) enqueue_if_foldable(user);
    }
    return changed;
  }

 private:
  // Adds the operation to the queue if it can be folded, and the graph doesn't become too large.
  void enqueue_if_foldable(Operation* op) {
    if (enqueued_.contains(op) || !can_replace_with_constants(*op)) return;
    if (op->must_constexpr_replace()) {
      enqueue(op);
      return;
    }
    if (!can_fold(*op)) return;
    const bool must_not_enlarge_graph = wants_small_graph_ && !sparse_weight_producers_.contains(op);
    if (must_not_enlarge_graph) enqueue_group_if_smaller(op);
    else if (try_reserve_constant_bytes(*op)) enqueue(op);
  }
  void enqueue(Operation* op) {
    const bool is_new = enqueued_.insert(op).second;
    if (is_new) queue_.push_back(op);
  }

  // Whether the operation may be replaced by constants that contain its results. This isn't allowed if it would make
  // the graph larger than the user wants, or if another block needs the operation to write a result.
  bool can_replace_with_constants(const Operation& op) const {
    if (wants_small_graph_ && op.decompresses_weights()) {
      // Graphs that are optimized for size keep compressed weights.
      const bool is_needed_at_compile_time = op.must_constexpr_replace() || sparse_weight_producers_.contains(&op);
      if (!is_needed_at_compile_time) return false;
    }
    const bool is_nested_block = block_.parent != nullptr;
    if (!is_nested_block) return true;
    // Results of a nested block must be written by an operation, so their producer stays. Other tensors can be
    // replaced, since nested blocks can read constants of this block.
    const auto is_block_result = [&](const auto& named_output) {
      return block_.is_visible_outside(named_output.second);
    };
    return std::ranges::none_of(op.outputs(), is_block_result);
  }

  // Subtracts the size of the operation's results from the budget for folded constants. Returns false if the budget is
  // too small, so that the results are computed at run time. Without this limit, broadcasts and concatenations could
  // turn a few constants into a huge graph.
  bool try_reserve_constant_bytes(const Operation& op) {
    std::optional<int64_t>& budget = block_.program()->folding_budget_bytes;
    if (!budget) budget = initial_folding_budget();
    int64_t result_bytes = 0;
    for (const auto& [name, output] : op.outputs()) {
      const int64_t output_bytes = output->data_size_in_bytes();
      if (output_bytes > *budget - result_bytes) return false;
      result_bytes += output_bytes;
    }
    *budget -= result_bytes;
    return true;
  }

  // Returns how many bytes of constants folding may add: 64 MiB, plus 16 times the size of the program's own constants.
  int64_t initial_folding_budget() const {
    constexpr int64_t min_budget = 64 << 20;
    constexpr int64_t max_counted_bytes = int64_t{1} << 56;        // so that the budget fits into 63 bits
    return min_budget + 16 * std::min(count_constant_bytes(), max_counted_bytes);
  }
  int64_t count_constant_bytes() const {
    int64_t bytes = 0;
    for (const auto& function : block_.program()->functions)
      for (const auto& tensor : function->tensors) {
        if (!tensor->is_constant()) continue;
        const bool overflows = __builtin_add_overflow(bytes, tensor->data_size_in_bytes(), &bytes);
        if (overflows) return size_overflow;
      }
    return bytes;
  }

  // Folds operations if this makes the graph smaller. Folding adds the results as constants, but an input constant can
  // only be removed if all its consumers are folded. So operations that share constants are folded together, or not at
  // all.
  void enqueue_group_if_smaller(Operation* first_op) {
    if (rejected_operations_.contains(first_op)) return;
    const fold_group group = collect_fold_group(first_op);
    const bool enlarges_graph = group.saved_bytes < 0;
    for (Operation* op : group.operations) {
      if (enlarges_graph) rejected_operations_.insert(op);
      else enqueue(op);
    }
  }

  struct fold_group {
    std::vector<Operation*> operations;
    int64_t saved_bytes = 0;                       // size of the removed constants, minus the size of the added ones
  };

  // Returns a group of operations that are only worth replacing by constants together: `first_op`, all operations that
  // read the same constants, those that share other constants with these operations, and so on. If all readers of a
  // constant are replaced, the graph needn't store this constant any more. `saved_bytes` gets the size of these
  // constants, minus the size of the new ones. Constants with a reader that can't be replaced stay in the graph, so
  // they don't count.
  fold_group collect_fold_group(Operation* first_op) {
    fold_group group = {.operations = {first_op}};
    operation_set members{first_op};
    const auto will_be_folded = [&](const Operation* op) {
      return members.contains(op) || enqueued_.contains(op) || (can_replace_with_constants(*op) && can_fold(*op));
    };
    TensorSet visited_inputs;
    for (size_t i = 0; i < group.operations.size(); ++i) {         // the loop below appends operations
      const Operation& op = *group.operations[i];
      for (const auto& [name, output] : op.outputs()) group.saved_bytes -= output->data_size_in_bytes();
      for (const auto& [name, input] : op.inputs()) {
        const bool is_new = visited_inputs.insert(input).second;
        if (!is_new || !block_.is_private(input)) continue;
        const OperationList& users = block_.users_of(input);
        if (!std::ranges::all_of(users, will_be_folded)) continue;
        group.saved_bytes += input->data_size_in_bytes();
        for (Operation* user : users) {
          const bool belongs_to_earlier_group = enqueued_.contains(user);    // which has counted its results
          if (belongs_to_earlier_group) continue;
          const bool is_new_member = members.insert(user).second;
          if (is_new_member) group.operations.push_back(user);
        }
      }
    }
    return group;
  }

  // Replaces the results of an operation by constants, which the compiler computes later, and removes the operation.
  // Returns these constants.
  std::vector<const Tensor*> replace_with_constants(Operation* op) {
    std::vector<const Tensor*> constants;
    for (auto& [result, new_constant] : op->constexpr_replace_op()) {
      Tensor* const constant = block_.add_tensor(std::move(new_constant));
      block_.replace_operands(result, constant);
      // The caller reads an output from its own memory, so the constant is copied there.
      if (storage_root(result)->is_function_output)
        insert_copy(block_, {"copy_constant", "internal.copy_constant", op->location}, constant, result);
      constants.push_back(constant);
    }
    block_.discard_operation(op);
    return constants;
  }

  Subgraph& block_;
  const operation_set& sparse_weight_producers_;
  const bool wants_small_graph_;
  std::deque<Operation*> queue_;                   // operations that remain to be folded
  operation_set enqueued_;                         // all operations that have ever been in the queue
  operation_set rejected_operations_;              // operations that would make the graph larger
};

}  // namespace

int constexpr_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const operation_set sparse_weight_producers = find_sparse_weight_producers(*function);
    for (Subgraph* block : nested_blocks_first(*function))
      if (constant_folder(*block, sparse_weight_producers).fold_operations()) changed = 1;
  }
  return changed;
}

}  // namespace velt::graph_compiler
