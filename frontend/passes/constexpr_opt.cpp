// Constant folding: replaces operations by constants if their results don't depend on inputs. The data of these
// constants is only computed when the graph is written.
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>
#include <deque>

namespace velt::graph_compiler {

namespace {

using operation_set = arena_set<const Operation*>;

// Returns the operations whose results are needed to decompress sparse weights with bitmaps, if the graph is optimized
// for size. No kernel decompresses such weights at run time, so all these operations must be folded.
operation_set find_sparse_weight_producers(const Function& function) {
  std::vector<const Operation*> worklist;
  if (function.options()->wants_small_graph())
    visit_subgraphs_pre_order(function, [&](const Subgraph& block) {
      for (const Operation* op : block.unordered_operations())
        if (dynamic_cast<const op::sparse_to_dense*>(op)) worklist.push_back(op);
      return true;
    });
  operation_set producers;
  while (!worklist.empty()) {
    const Operation* const consumer = worklist.back();
    worklist.pop_back();
    for (const auto& [name, tensor] : consumer->inputs())
      if (const Operation* producer = consumer->owner->unique_producer_of(tensor);
          producer && producers.insert(producer).second)
        worklist.push_back(producer);
  }
  return producers;
}

class constant_folder {
 public:
  constant_folder(Subgraph& block, const operation_set& sparse_weight_producers)
      : block_(block), sparse_weight_producers_(sparse_weight_producers),
        wants_small_graph_(block.options()->wants_small_graph()) {}

  bool fold_operations() {
    block_.visit_operations([&](Operation* op) { return enqueue_if_foldable(op), 0; });
    // Folding an operation may make its consumers foldable, which are then appended to the queue.
    const bool changed = !queue_.empty();
    for (; !queue_.empty(); queue_.pop_front()) replace_with_constants(queue_.front());
    return changed;
  }

 private:
  void enqueue_if_foldable(Operation* op) {
    if (enqueued_.contains(op) || !can_replace_with_constants(*op)) return;
    if (op->must_constexpr_replace()) enqueue(op);
    else if (!can_fold(*op)) return;
    else if (wants_small_graph_ && !sparse_weight_producers_.contains(op)) enqueue_group_if_smaller(op);
    else if (try_reserve_constant_bytes(*op)) enqueue(op);
  }

  // Whether the operation may be replaced by constants. Results of a nested block must be written by an operation, so
  // their producer stays. Graphs that are optimized for size keep compressed weights.
  bool can_replace_with_constants(const Operation& op) const {
    if (wants_small_graph_ && op.decompresses_weights() && !op.must_constexpr_replace() &&
        !sparse_weight_producers_.contains(&op))
      return false;
    // Nested blocks can read constants of this block. So an operation only has to stay if it computes a result of this
    // block.
    const auto is_block_result = [&](const auto& named_output) {
      return block_.is_visible_outside(named_output.second);
    };
    return !block_.parent || std::ranges::none_of(op.outputs(), is_block_result);
  }

  // Subtracts the size of the operation's results from the budget for folded constants. Returns false if the budget is
  // too small, so that the results are computed at run time. Without this limit, broadcasts and concatenations could
  // turn a few constants into a huge graph.
  bool try_reserve_constant_bytes(const Operation& op) {
    std::optional<int64_t>& remaining_bytes = block_.program()->folding_budget_bytes;
    if (!remaining_bytes)
      remaining_bytes = min_constant_budget + 16 * std::min(count_constant_bytes(), int64_t{1} << 56);
    int64_t bytes = 0;
    for (const auto& [name, output] : op.outputs()) {
      bytes += std::min(output->data_size_in_bytes(), *remaining_bytes + 1);
      if (bytes > *remaining_bytes) return false;
    }
    *remaining_bytes -= bytes;
    return true;
  }
  int64_t count_constant_bytes() const {
    int64_t bytes = 0;
    for (const auto& function : block_.program()->functions)
      for (const auto& tensor : function->tensors)
        if (tensor->is_constant() && __builtin_add_overflow(bytes, tensor->data_size_in_bytes(), &bytes))
          return size_overflow;
    return bytes;
  }
  void enqueue(Operation* op) {
    if (enqueued_.insert(op).second) queue_.push_back(op);
  }

  // Folds operations if this makes the graph smaller. Folding adds the results as constants, but an input constant can
  // only be removed if all its consumers are folded. So operations that share constants are folded together, or not at
  // all.
  void enqueue_group_if_smaller(Operation* first_op) {
    if (rejected_operations_.contains(first_op)) return;
    std::vector<Operation*> group{first_op};
    operation_set group_members{first_op};
    TensorSet visited_inputs;
    int64_t saved_bytes = 0;
    for (size_t i = 0; i < group.size(); ++i) {
      for (const auto& [name, tensor] : group[i]->outputs()) saved_bytes -= tensor->data_size_in_bytes();
      for (const auto& [name, tensor] : group[i]->inputs()) {
        if (!visited_inputs.insert(tensor).second || !block_.is_private(tensor)) continue;
        const OperationList& users = block_.users_of(tensor);
        const auto will_be_folded = [&](const Operation* user) {
          return group_members.contains(user) || enqueued_.contains(user) ||
                 (can_replace_with_constants(*user) && can_fold(*user));
        };
        if (!std::all_of(users.begin(), users.end(), will_be_folded)) continue;
        saved_bytes += tensor->data_size_in_bytes();
        for (Operation* user : users)
          if (!enqueued_.contains(user) && group_members.insert(user).second) group.push_back(user);
      }
    }
    for (Operation* op : group)
      if (saved_bytes >= 0) enqueue(op);
      else rejected_operations_.insert(op);
  }

  void replace_with_constants(Operation* op) {
    std::vector<Tensor*> added_constants;
    for (auto& [folded_tensor, new_constant] : op->constexpr_replace_op()) {
      Tensor* constant = block_.add_tensor(std::move(new_constant));
      block_.replace_tensor(folded_tensor, constant, false);
      if (storage_root(folded_tensor)->is_function_output)
        insert_copy(block_, {"copy_constant", "internal.copy_constant", op->location}, constant, folded_tensor);
      added_constants.push_back(constant);
    }
    block_.discard_operation(op);
    for (const Tensor* constant : added_constants)
      for (Operation* user : block_.users_of(constant)) enqueue_if_foldable(user);
  }

  static constexpr int64_t min_constant_budget = 64 << 20;

  Subgraph& block_;
  const operation_set& sparse_weight_producers_;
  const bool wants_small_graph_;
  operation_set enqueued_, rejected_operations_;
  std::deque<Operation*> queue_;           // operations that remain to be folded
};

}  // namespace

int constexpr_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const operation_set sparse_weight_producers = find_sparse_weight_producers(*function);
    visit_subgraphs_post_order(
        *function, [&](Subgraph& block) {
      return changed |= constant_folder(block, sparse_weight_producers).fold_operations(), true;
    });
  }
  return changed;
}

}  // namespace velt::graph_compiler
