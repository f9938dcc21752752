// Constant folding: operations whose results are known now become constants, which are computed when the graph is
// written.
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>
#include <deque>

namespace velt::graph_compiler {

namespace {

using operations = arena_set<const Operation*>;

// What the bitmaps of a small graph are made of. They have no kernel, so none of this can wait for a run.
operations sources_of_bitmaps(const Function& function) {
  std::vector<const Operation*> readers;
  if (function.options()->wants_small_graph())
    pre_order(function, [&](const Subgraph& block) {
      for (const Operation* op : block.all_operations())
        if (dynamic_cast<const op::sparse_to_dense*>(op)) readers.push_back(op);
      return true;
    });
  operations sources;
  while (!readers.empty()) {
    const Operation* const reader = readers.back();
    readers.pop_back();
    for (const auto& [name, tensor] : reader->inputs())
      if (const Operation* source = reader->owner->unique_producer_of(tensor); source && sources.insert(source).second)
        readers.push_back(source);
  }
  return sources;
}

class folding {
 public:
  folding(Subgraph& block, const operations& for_bitmaps)
      : block_(block), for_bitmaps_(for_bitmaps), small_graph_(block.options()->wants_small_graph()) {}

  bool run() {
    block_.visit_operations([&](Operation* op) { return consider(op), 0; });
    // A folded operation may have been the last obstacle for those that read it.
    const bool changed = !queue_.empty();
    for (; !queue_.empty(); queue_.pop_front()) fold(queue_.front());
    return changed;
  }

 private:
  void consider(Operation* op) {
    if (accepted_.contains(op) || !may_go(*op)) return;
    if (op->must_constexpr_replace()) accept(op);
    else if (!can_fold(*op)) return;
    else if (small_graph_ && !for_bitmaps_.contains(op)) accept_if_smaller(op);
    else if (has_room_for(*op)) accept(op);
  }

  // A function's results get a copy of the constant; those of a block are written by the operation itself. Weights of
  // few bits stay as they are in a small graph.
  bool may_go(const Operation& op) const {
    if (small_graph_ && op.restores_weights() && !op.must_constexpr_replace() && !for_bitmaps_.contains(&op))
      return false;
    // Blocks inside this one may read a tensor: they get the constant.
    const auto is_result = [&](const auto& entry) { return block_.hands_on(entry.second); };
    return !block_.parent || std::ranges::none_of(op.outputs(), is_result);
  }

  // Broadcasts and joins let a few constants stand for results of any size. Beyond a multiple of what the program
  // brought along they are computed when it runs.
  bool has_room_for(const Operation& op) {
    std::optional<int64_t>& room = block_.program()->room_for_folding;
    if (!room) room = usual_room + 16 * std::min(bytes_of_constants(), int64_t{1} << 56);
    int64_t bytes = 0;
    for (const auto& [name, result] : op.outputs()) {
      bytes += std::min(result->data_size_in_bytes(), *room + 1);
      if (bytes > *room) return false;
    }
    *room -= bytes;
    return true;
  }
  int64_t bytes_of_constants() const {
    int64_t bytes = 0;
    for (const auto& function : block_.program()->functions)
      for (const auto& tensor : function->tensors)
        if (tensor->is_constant() && __builtin_add_overflow(bytes, tensor->data_size_in_bytes(), &bytes))
          return size_overflow;
    return bytes;
  }
  void accept(Operation* op) {
    if (accepted_.insert(op).second) queue_.push_back(op);
  }

  // Constants only go away when nobody reads them any more, so operations that share some are folded together,
  // or not at all: when their results take more room than the constants that disappear.
  void accept_if_smaller(Operation* first) {
    if (rejected_.contains(first)) return;
    std::vector<Operation*> group{first};
    operations members{first};
    TensorSet constants;
    int64_t saved = 0;
    for (size_t i = 0; i < group.size(); ++i) {
      for (const auto& [name, tensor] : group[i]->outputs()) saved -= tensor->data_size_in_bytes();
      for (const auto& [name, tensor] : group[i]->inputs()) {
        if (!constants.insert(tensor).second || !block_.keeps_to_itself(tensor)) continue;
        const OperationList& users = block_.users_of(tensor);
        const auto folds = [&](const Operation* user) {
          return members.contains(user) || accepted_.contains(user) || (may_go(*user) && can_fold(*user));
        };
        if (!std::all_of(users.begin(), users.end(), folds)) continue;
        saved += tensor->data_size_in_bytes();
        for (Operation* user : users)
          if (!accepted_.contains(user) && members.insert(user).second) group.push_back(user);
      }
    }
    for (Operation* op : group)
      if (saved >= 0) accept(op);
      else rejected_.insert(op);
  }

  void fold(Operation* op) {
    std::vector<Tensor*> results;
    for (auto& [old, made] : op->constexpr_replace_op()) {
      Tensor* constant = block_.add_tensor(std::move(made));
      block_.replace_tensor(old, constant, false);
      if (storage_root(old)->is_function_output)
        insert_copy(block_, {"copy_constant", "internal.copy_constant", op->location}, constant, old);
      results.push_back(constant);
    }
    block_.drop_operation(op);
    for (const Tensor* constant : results)
      for (Operation* user : block_.users_of(constant)) consider(user);
  }

  static constexpr int64_t usual_room = 64 << 20;

  Subgraph& block_;
  const operations& for_bitmaps_;
  const bool small_graph_;
  operations accepted_, rejected_;
  std::deque<Operation*> queue_;           // accepted, still to be replaced
};

}  // namespace

int constexpr_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const operations for_bitmaps = sources_of_bitmaps(*function);
    post_order(*function, [&](Subgraph& block) { return changed |= folding(block, for_bitmaps).run(), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
