// Constant folding: replaces operations whose results are known by constants. Their data is computed when the graph is
// written.
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>
#include <deque>

namespace velt::graph_compiler {

namespace {

using operation_set = arena_set<const Operation*>;

// Returns the operations that sparse weights with bitmaps are computed from, if the graph is optimized for size. There
// is no kernel for these weights, so all of them must be folded.
operation_set find_bitmap_sources(const Function& function) {
  std::vector<const Operation*> readers;
  if (function.options()->wants_small_graph())
    visit_blocks_pre_order(function, [&](const Subgraph& block) {
      for (const Operation* op : block.unordered_operations())
        if (dynamic_cast<const op::sparse_to_dense*>(op)) readers.push_back(op);
      return true;
    });
  operation_set sources;
  while (!readers.empty()) {
    const Operation* const reader = readers.back();
    readers.pop_back();
    for (const auto& [name, tensor] : reader->inputs())
      if (const Operation* source = reader->owner->unique_producer_of(tensor); source && sources.insert(source).second)
        readers.push_back(source);
  }
  return sources;
}

class constant_folder {
 public:
  constant_folder(Subgraph& block, const operation_set& bitmap_sources)
      : block_(block), bitmap_sources_(bitmap_sources), small_graph_(block.options()->wants_small_graph()) {}

  bool run() {
    block_.visit_operations([&](Operation* op) { return enqueue_if_foldable(op), 0; });
    // Folding an operation may make its consumers foldable.
    const bool changed = !queue_.empty();
    for (; !queue_.empty(); queue_.pop_front()) fold(queue_.front());
    return changed;
  }

 private:
  void enqueue_if_foldable(Operation* op) {
    if (accepted_.contains(op) || !can_replace(*op)) return;
    if (op->must_constexpr_replace()) enqueue(op);
    else if (!can_fold(*op)) return;
    else if (small_graph_ && !bitmap_sources_.contains(op)) enqueue_if_smaller(op);
    else if (take_from_budget(*op)) enqueue(op);
  }

  // Whether the operation may be replaced by constants. Outputs of a function get a copy of the constant, but outputs
  // of a nested block must be written by the operation itself. Graphs that are optimized for size keep compressed
  // weights.
  bool can_replace(const Operation& op) const {
    if (small_graph_ && op.decompresses_weights() && !op.must_constexpr_replace() && !bitmap_sources_.contains(&op))
      return false;
    // Nested blocks may also use the tensor: they get the constant.
    const auto is_result = [&](const auto& entry) { return block_.is_visible_outside(entry.second); };
    return !block_.parent || std::ranges::none_of(op.outputs(), is_result);
  }

  // Takes the size of the results from the budget for folded constants. Returns false if it doesn't suffice; then the
  // results are computed at run time. Without a limit, broadcasts and concatenations could produce huge results from a
  // few constants.
  bool take_from_budget(const Operation& op) {
    std::optional<int64_t>& budget = block_.program()->folding_budget;
    if (!budget) budget = min_budget + 16 * std::min(constant_bytes(), int64_t{1} << 56);
    int64_t bytes = 0;
    for (const auto& [name, result] : op.outputs()) {
      bytes += std::min(result->data_size_in_bytes(), *budget + 1);
      if (bytes > *budget) return false;
    }
    *budget -= bytes;
    return true;
  }
  int64_t constant_bytes() const {
    int64_t bytes = 0;
    for (const auto& function : block_.program()->functions)
      for (const auto& tensor : function->tensors)
        if (tensor->is_constant() && __builtin_add_overflow(bytes, tensor->data_size_in_bytes(), &bytes))
          return size_overflow;
    return bytes;
  }
  void enqueue(Operation* op) {
    if (accepted_.insert(op).second) queue_.push_back(op);
  }

  // For graphs that are optimized for size. A constant is only removed if all of its consumers are folded. So
  // operations that share constants are folded together, if their results aren't larger than the constants that this
  // removes.
  void enqueue_if_smaller(Operation* first) {
    if (rejected_.contains(first)) return;
    std::vector<Operation*> group{first};
    operation_set members{first};
    TensorSet constants;
    int64_t saved_bytes = 0;
    for (size_t i = 0; i < group.size(); ++i) {
      for (const auto& [name, tensor] : group[i]->outputs()) saved_bytes -= tensor->data_size_in_bytes();
      for (const auto& [name, tensor] : group[i]->inputs()) {
        if (!constants.insert(tensor).second || !block_.is_private(tensor)) continue;
        const OperationList& users = block_.users_of(tensor);
        const auto will_be_folded = [&](const Operation* user) {
          return members.contains(user) || accepted_.contains(user) || (can_replace(*user) && can_fold(*user));
        };
        if (!std::all_of(users.begin(), users.end(), will_be_folded)) continue;
        saved_bytes += tensor->data_size_in_bytes();
        for (Operation* user : users)
          if (!accepted_.contains(user) && members.insert(user).second) group.push_back(user);
      }
    }
    for (Operation* op : group)
      if (saved_bytes >= 0) enqueue(op);
      else rejected_.insert(op);
  }

  void fold(Operation* op) {
    std::vector<Tensor*> results;
    for (auto& [old, replacement] : op->constexpr_replace_op()) {
      Tensor* constant = block_.add_tensor(std::move(replacement));
      block_.replace_tensor(old, constant, false);
      if (storage_root(old)->is_function_output)
        insert_copy(block_, {"copy_constant", "internal.copy_constant", op->location}, constant, old);
      results.push_back(constant);
    }
    block_.retire_operation(op);
    for (const Tensor* constant : results)
      for (Operation* user : block_.users_of(constant)) enqueue_if_foldable(user);
  }

  static constexpr int64_t min_budget = 64 << 20;

  Subgraph& block_;
  const operation_set& bitmap_sources_;
  const bool small_graph_;
  operation_set accepted_, rejected_;
  std::deque<Operation*> queue_;           // operations that will be replaced
};

}  // namespace

int constexpr_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const operation_set bitmap_sources = find_bitmap_sources(*function);
    visit_blocks_post_order(
        *function, [&](Subgraph& block) { return changed |= constant_folder(block, bitmap_sources).run(), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
