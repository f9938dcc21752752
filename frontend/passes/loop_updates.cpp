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

  bool try_update_variable_in_place(size_t variable_index) {
    Subgraph& body = *loop_.body_block;
    Tensor* const next_value = loop_.body_results[variable_index];
    variable_ = loop_.output(op::numbered_name("output", variable_index));
    updates_.clear();
    if (std::ranges::count(loop_.body_results, next_value) != 1 || !body.producers_of(variable_).empty() ||
        find_reusable_storage(body, next_value) != variable_)
      return false;
    for (const auto& [block, overwriting_op, updated_tensor, readers] : updates_) {
      for (Operation* reader : readers) overwriting_op->add_control_dependency(reader->outputs().begin()->second);
      if (!block->owns(updated_tensor)) continue;  // a branch writes the result of the enclosing conditional: the view
                                                   // is added to the block of the conditional
      Tensor* const view = block->add_tensor(TensorView::make_view_of(*updated_tensor, variable_));
      block->replace_tensor(updated_tensor, view, true);
      if (updated_tensor == next_value) loop_.body_results[variable_index] = view;
    }
    return true;
  }

 private:
  struct in_place_update {
    Subgraph* block;
    Operation* overwriting_op;
    Tensor* updated_tensor;
    OperationSet readers;
  };

  // Returns a tensor from outside the block in whose memory `value` can be computed, because a chain of operations
  // leads from that tensor to `value`, each overwriting its input. Returns null if there is no such chain.
  Tensor* find_reusable_storage(Subgraph& block, Tensor* value) {
    while (!block.producers_of(value).empty()) {
      Operation* const update = value->is_view() ? nullptr : block.find_sole_producer(value);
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

  // Returns the operations that read `overwritten_tensor`, also through views, before `overwriting_op` overwrites the
  // tensor. Returns nullopt if one of them can't be executed before `overwriting_op`. Also returns nullopt if the
  // search has taken too long, as for thousands of variables that depend on one long chain.
  std::optional<OperationSet> find_readers_before_update(const Subgraph& block, const Tensor* overwritten_tensor,
                                                         const Operation* overwriting_op) {
    OperationSet readers;
    std::vector<const Tensor*> worklist{overwritten_tensor};
    while (!worklist.empty()) {
      const Tensor* tensor = worklist.back();
      worklist.pop_back();
      for (Operation* user : block.users_of(tensor)) {
        if (reader_budget_ == 0) return std::nullopt;
        --reader_budget_;
        // The operation may only have a control dependency on the tensor, without reading it.
        if ((user == overwriting_op && tensor == overwritten_tensor) || !user->reads(tensor)) continue;
        if (user->outputs().empty() ||
            !orderings_.try_emplace(&block, block).first->second.try_schedule_before(user, overwriting_op))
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
  for (size_t i = 0; i < loop.body_results.size(); ++i) changed |= updates.try_update_variable_in_place(i);
  return changed;
}

}  // namespace velt::graph_compiler
