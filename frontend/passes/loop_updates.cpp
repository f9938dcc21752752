#include "frontend/passes/loop_updates.h"

#include "frontend/passes/ordering.h"
#include "ops/data_movement/copy_op.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

namespace velt::graph_compiler {
namespace {

class variable_updates {
 public:
  explicit variable_updates(op::while_loop& loop)
      : loop_(loop), reader_budget_(100'000 + 100 * loop.body_block->operation_count()) {}

  bool try_update_in_place(size_t index) {
    Subgraph& body = *loop_.body_block;
    Tensor* const next_value = loop_.body_results[index];
    variable_ = loop_.output(op::numbered_name("output", index));
    updates_.clear();
    if (std::ranges::count(loop_.body_results, next_value) != 1 || !body.producers_of(variable_).empty() ||
        find_reusable_storage(body, next_value) != variable_)
      return false;
    for (const auto& [block, update, result, readers] : updates_) {
      for (Operation* reader : readers) update->add_control_dependency(reader->outputs().begin()->second);
      if (!block->owns(result)) continue;          // the result of a conditional, written in a branch: the view is
                                                   // added for the conditional
      Tensor* const view = block->add_tensor(TensorView::make_view_of(*result, variable_));
      block->replace_tensor(result, view, true);
      if (result == next_value) loop_.body_results[index] = view;
    }
    return true;
  }

 private:
  struct in_place_update {
    Subgraph* block;
    Operation* update;
    Tensor* result;
    OperationSet readers;
  };

  // Returns a tensor from outside the block in whose memory `value` can be computed, because a chain of operations
  // leads from that tensor to `value`, each overwriting its input. Returns null if there is no such chain.
  Tensor* find_reusable_storage(Subgraph& block, Tensor* value) {
    while (!block.producers_of(value).empty()) {
      Operation* const update = value->is_view() ? nullptr : block.sole_producer_of(value);
      Tensor* const overwritten_input = update ? find_overwritable_input(*update, value) : nullptr;
      auto readers = overwritten_input ? find_readers_before_update(block, overwritten_input, update) : std::nullopt;
      if (!readers) return nullptr;
      updates_.push_back({&block, update, value, std::move(*readers)});
      value = overwritten_input;
    }
    return value;
  }

  // Returns an input that the operation can overwrite with its result. Returns null if there is none.
  Tensor* find_overwritable_input(const Operation& update, Tensor* result) {
    if (const auto* conditional = dynamic_cast<const op::cond*>(&update)) {
      Tensor* const overwritten_input = find_reusable_storage(*conditional->then_branch, result);
      return overwritten_input != result &&
                     find_reusable_storage(*conditional->else_branch, result) == overwritten_input
                 ? overwritten_input
                 : nullptr;
    }
    std::string initial_value_name;                // if the operation is a nested loop: the input with the initial
                                                   // value of its variable
    if (const auto* loop = dynamic_cast<const op::while_loop*>(&update)) {
      if (loop->has_dynamic_loop_vars() || std::ranges::count(loop->body_results, result)) return nullptr;
      constexpr std::string_view output_prefix = "output";
      for (const auto& [name, output] : loop->outputs())
        if (output == result) initial_value_name = "loop_var" + std::string(name).substr(output_prefix.size());
    }
    // a copy can be removed if input and output share memory
    const bool is_copy = dynamic_cast<const op::copy*>(&update);
    for (const auto& [name, binding] : update.inputs()) {
      Tensor* const input = binding;
      if ((!is_copy && std::string_view(name) != initial_value_name && !update.can_overwrite_input(name)) ||
          input->shape != result->shape || input->strides != result->strides || input->data_type != result->data_type)
        continue;
      // If sizes are dynamic, another input may have more elements than this one.
      if (!is_copy && update.is_elementwise() && (input != variable_ || variable_->has_dynamic_shape())) continue;
      if (std::ranges::count_if(update.inputs(), [&](const auto& other) { return other.second == input; }) == 1)
        return input;
    }
    return nullptr;
  }

  // Returns the operations that read `overwritten`, also through views, before `update` overwrites the tensor. Returns
  // nullopt if one of them can't be executed before `update`. Also returns nullopt if the search has taken too long, as
  // for thousands of variables that depend on one long chain.
  std::optional<OperationSet> find_readers_before_update(const Subgraph& block, const Tensor* overwritten,
                                                         const Operation* update) {
    OperationSet readers;
    std::vector<const Tensor*> worklist{overwritten};
    while (!worklist.empty()) {
      const Tensor* tensor = worklist.back();
      worklist.pop_back();
      for (Operation* user : block.users_of(tensor)) {
        if (reader_budget_ == 0) return std::nullopt;
        --reader_budget_;
        // Operations may be bound to the tensor by a control dependency only, without reading it.
        if ((user == update && tensor == overwritten) || !user->reads(tensor)) continue;
        if (user->outputs().empty() || !orderings_.try_emplace(&block, block).first->second.try_order(user, update))
          return std::nullopt;
        if (!readers.insert(user).second) continue;
        if (const int kind = user->alias_kind(); kind == view_of_input || kind == both_directions)
          worklist.push_back(user->output("output"));
      }
    }
    return readers;
  }

  op::while_loop& loop_;
  Tensor* variable_ = nullptr;
  std::vector<in_place_update> updates_;           // from the last operation of the chain to the first
  std::map<const Subgraph*, Ordering> orderings_;  // order of operations in the body, and in branches within it
  uint64_t reader_budget_;                         // number of readers that may still be visited
};

}  // namespace

bool update_variables_in_place(op::while_loop& loop) {
  variable_updates updates(loop);
  bool changed = false;
  for (size_t i = 0; i < loop.body_results.size(); ++i) changed |= updates.try_update_in_place(i);
  return changed;
}

}  // namespace velt::graph_compiler
