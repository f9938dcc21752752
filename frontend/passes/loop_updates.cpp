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

  bool update_in_place(size_t index) {
    Subgraph& body = *loop_.body_block;
    Tensor* const next = loop_.body_results[index];
    variable_ = loop_.output(op::numbered_name("output", index));
    steps_.clear();
    if (std::ranges::count(loop_.body_results, next) != 1 || !body.producers_of(variable_).empty() ||
        find_reusable_storage(body, next) != variable_)
      return false;
    for (const auto& [block, update, result, readers] : steps_) {
      for (Operation* reader : readers) update->add_control_dependency(reader->outputs().begin()->second);
      if (!block->owns(result)) continue;          // the output of a conditional, for which a view was created already
      Tensor* const view = block->add_tensor(TensorView::make_view_of(*result, variable_));
      block->replace_tensor(result, view, true);
      if (result == next) loop_.body_results[index] = view;
    }
    return true;
  }

 private:
  struct step {
    Subgraph* block;
    Operation* update;
    Tensor* result;
    OperationSet readers;
  };

  // Returns a tensor from outside of the block in whose memory `value` can be computed, by a chain of operations that
  // overwrite their input. Returns null if there is none.
  Tensor* find_reusable_storage(Subgraph& block, Tensor* value) {
    while (!block.producers_of(value).empty()) {
      Operation* const update = value->is_view() ? nullptr : block.sole_producer_of(value);
      Tensor* const previous = update ? find_overwritable_input(*update, value) : nullptr;
      auto readers = previous ? readers_before_update(block, previous, update) : std::nullopt;
      if (!readers) return nullptr;
      steps_.push_back({&block, update, value, std::move(*readers)});
      value = previous;
    }
    return value;
  }

  // Returns an input that the operation can overwrite with its result, or null.
  Tensor* find_overwritable_input(const Operation& update, Tensor* result) {
    if (const auto* conditional = dynamic_cast<const op::cond*>(&update)) {
      Tensor* const previous = find_reusable_storage(*conditional->then_branch, result);
      return previous != result && find_reusable_storage(*conditional->else_branch, result) == previous ? previous
                                                                                                        : nullptr;
    }
    std::string initial_value_name;                // if the operation is a loop
    if (const auto* loop = dynamic_cast<const op::while_loop*>(&update)) {
      if (loop->has_dynamic_loop_vars() || std::ranges::count(loop->body_results, result)) return nullptr;
      constexpr std::string_view output_prefix = "output";
      for (const auto& [name, output] : loop->outputs())
        if (output == result) initial_value_name = "loop_var" + std::string(name).substr(output_prefix.size());
    }
    const bool is_copy = dynamic_cast<const op::copy*>(&update);         // doesn't do anything in place
    for (const auto& [name, binding] : update.inputs()) {
      Tensor* const input = binding;
      if ((!is_copy && std::string_view(name) != initial_value_name && !update.can_overwrite_input(name)) ||
          input->shape != result->shape || input->strides != result->strides || input->data_type != result->data_type)
        continue;
      // If input sizes are dynamic, another input may have more elements than this one.
      if (!is_copy && update.is_elementwise() && (input != variable_ || variable_->has_dynamic_shape())) continue;
      if (std::ranges::count_if(update.inputs(), [&](const auto& other) { return other.second == input; }) == 1)
        return input;
    }
    return nullptr;
  }

  // Returns the operations that read `overwritten`, except `update`, which overwrites it. Includes readers of views of
  // the tensor. Returns nullopt if one of them can't run before `update`. Also returns nullopt once the search has
  // taken too long: thousands of variables may depend on one long chain.
  std::optional<OperationSet> readers_before_update(const Subgraph& block, const Tensor* overwritten,
                                                    const Operation* update) {
    OperationSet readers;
    std::vector<const Tensor*> worklist{overwritten};
    while (!worklist.empty()) {
      const Tensor* tensor = worklist.back();
      worklist.pop_back();
      for (Operation* user : block.users_of(tensor)) {
        if (reader_budget_ == 0) return std::nullopt;
        --reader_budget_;
        // Control dependencies don't read the tensor.
        if ((user == update && tensor == overwritten) || !user->reads(tensor)) continue;
        if (user->outputs().empty() || !orders_.try_emplace(&block, block).first->second.try_order(user, update))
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
  std::vector<step> steps_;                        // last operation first
  std::map<const Subgraph*, Ordering> orders_;     // for the body and branches in it
  uint64_t reader_budget_;                         // how many users may still be visited
};

}  // namespace

bool update_variables_in_place(op::while_loop& loop) {
  variable_updates updates(loop);
  bool changed = false;
  for (size_t i = 0; i < loop.body_results.size(); ++i) changed |= updates.update_in_place(i);
  return changed;
}

}  // namespace velt::graph_compiler
