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
      : loop_(loop), readers_left_(100'000 + 100 * loop.body_block->operation_count()) {}

  bool run(size_t number) {
    Subgraph& body = *loop_.body_block;
    Tensor* const next = loop_.body_results[number];
    variable_ = loop_.output(op::numbered("output", number));
    steps_.clear();
    if (std::ranges::count(loop_.body_results, next) != 1 || !body.producers_of(variable_).empty() ||
        start_of(body, next) != variable_)
      return false;
    for (const auto& [block, update, result, readers] : steps_) {
      for (Operation* reader : readers) update->add_order_after(reader->outputs().begin()->second);
      if (!block->owns(result)) continue;          // a branch writes the result of its conditional, which has its place
      Tensor* const place = block->add_tensor(TensorView::make_view_of(*result, variable_));
      block->replace_tensor(result, place, true);
      if (result == next) loop_.body_results[number] = place;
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

  // The tensor from outside of the block in whose memory a value can be computed, step by step; null: in none.
  Tensor* start_of(Subgraph& block, Tensor* value) {
    while (!block.producers_of(value).empty()) {
      Operation* const update = value->is_view() ? nullptr : block.sole_producer_of(value);
      Tensor* const before = update ? overwritten_by(*update, value) : nullptr;
      auto readers = before ? earlier_readers(block, before, update) : std::nullopt;
      if (!readers) return nullptr;
      steps_.push_back({&block, update, value, std::move(*readers)});
      value = before;
    }
    return value;
  }

  // The input on whose memory an operation can leave its result, or null.
  Tensor* overwritten_by(const Operation& update, Tensor* result) {
    if (const auto* choice = dynamic_cast<const op::cond*>(&update)) {
      Tensor* const before = start_of(*choice->then_branch, result);
      return before != result && start_of(*choice->else_branch, result) == before ? before : nullptr;
    }
    std::string first_value;                       // where the update is a loop itself
    if (const auto* loop = dynamic_cast<const op::while_loop*>(&update)) {
      if (loop->has_dynamic_loop_vars() || std::ranges::count(loop->body_results, result)) return nullptr;
      constexpr std::string_view variable = "output";
      for (const auto& [name, output] : loop->outputs())
        if (output == result) first_value = "loop_var" + std::string(name).substr(variable.size());
    }
    const bool is_copy = dynamic_cast<const op::copy*>(&update);         // which has nothing to do then
    for (const auto& [name, binding] : update.inputs()) {
      Tensor* const input = binding;
      if ((!is_copy && std::string_view(name) != first_value && !update.works_in_place_on(name)) ||
          input->shape != result->shape || input->strides != result->strides || input->data_type != result->data_type)
        continue;
      // Other inputs of unknown size may have more elements.
      if (!is_copy && update.is_elementwise() && (input != variable_ || variable_->has_dynamic_shape())) continue;
      if (std::ranges::count_if(update.inputs(), [&](const auto& other) { return other.second == input; }) == 1)
        return input;
    }
    return nullptr;
  }

  // Those who read a tensor besides the operation that overwrites it. Whoever may let its output be a view of the
  // tensor hands it on to readers of its own. None where somebody can't run before the update, or once the search has
  // taken very long: thousands of variables may follow from one long chain.
  std::optional<OperationSet> earlier_readers(const Subgraph& block, const Tensor* overwritten,
                                              const Operation* update) {
    OperationSet readers;
    std::vector<const Tensor*> open{overwritten};
    while (!open.empty()) {
      const Tensor* tensor = open.back();
      open.pop_back();
      for (Operation* user : block.users_of(tensor)) {
        if (readers_left_ == 0) return std::nullopt;
        --readers_left_;
        if ((user == update && tensor == overwritten) || !user->reads(tensor)) continue;   // some merely wait for it
        if (user->outputs().empty() || !orders_.try_emplace(&block, block).first->second.demand(user, update))
          return std::nullopt;
        if (!readers.insert(user).second) continue;
        if (const int kind = user->alias_kind(); kind == view_of_input || kind == both_ways)
          open.push_back(user->output("output"));
      }
    }
    return readers;
  }

  op::while_loop& loop_;
  Tensor* variable_ = nullptr;
  std::vector<step> steps_;                        // the last one first
  std::map<const Subgraph*, Ordering> orders_;     // of the body and of branches in it
  uint64_t readers_left_;                          // that may still be looked at
};

}  // namespace

bool update_variables_in_place(op::while_loop& loop) {
  variable_updates updates(loop);
  bool changed = false;
  for (size_t i = 0; i < loop.body_results.size(); ++i) changed |= updates.run(i);
  return changed;
}

}  // namespace velt::graph_compiler
