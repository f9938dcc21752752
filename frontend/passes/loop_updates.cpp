#include "frontend/passes/loop_updates.h"

#include "frontend/passes/ordering.h"
#include "ops/data_movement/copy_op.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

namespace velt::graph_compiler {
namespace {

// Finds variables that the body of a loop can update in place, and removes their copies.
class variable_updates {
 public:
  explicit variable_updates(op::while_loop& loop) : loop_(loop) {}

  // Lets the body of a loop write the next value of a variable to the memory of the current value, so that no copy is
  // needed after each iteration. Returns false and changes nothing if this isn't possible. The next value must be
  // computed by a chain of operations that can each overwrite an input. `updates_` has the operations of this chain,
  // and the readers that must run before each of them.
  bool try_update_variable_in_place(size_t variable_index) {
    Subgraph& body = *loop_.body_block;
    Tensor* const next_value = loop_.body_results[variable_index];
    // The outputs of the loop are its variables: the body reads the current value there.
    variable_ = loop_.output(op::numbered_name("output", variable_index));
    updates_.clear();
    const bool is_next_value_of_several_variables = std::ranges::count(loop_.body_results, next_value) > 1;
    const bool is_variable_written = !body.producers_of(variable_).empty();
    if (is_next_value_of_several_variables || is_variable_written) return false;
    if (find_reusable_storage(body, next_value) != variable_) return false;

    for (const in_place_update& update : updates_) {
      for (Operation* reader : update.readers)
        update.overwriting_op->add_control_dependency(reader->outputs().begin()->second);
      // Both branches of a conditional write its result, which belongs to the enclosing block. `updates_` also has an
      // entry for the conditional itself, which replaces the result by a view.
      if (!update.block->owns(update.result)) continue;
      Tensor* const view = update.block->add_tensor(TensorView::make_view_of(*update.result, variable_));
      update.block->replace_tensor(update.result, view);
      if (update.result == next_value) loop_.body_results[variable_index] = view;
    }
    return true;
  }

 private:
  // An operation that will write its result to the memory of an input.
  struct in_place_update {
    Subgraph* block;
    Operation* overwriting_op;
    Tensor* result;
    OperationSet readers;                          // operations that must read the input before
  };

  // Finds out in whose memory `value` can be computed. `value` is the next value of a loop variable, or the result of a
  // branch. Follows the operations that compute it backwards, as long as each of them can overwrite one of its inputs
  // with its result. Returns the tensor from outside the block at which this chain begins, or null if there is no such
  // chain. Adds the operations of the chain to `updates_`, which the caller must ignore if the result is null.
  Tensor* find_reusable_storage(Subgraph& block, Tensor* value) {
    while (!block.producers_of(value).empty()) {
      if (value->is_view()) return nullptr;
      Operation* const producer = block.find_sole_producer(value);
      if (!producer) return nullptr;
      Tensor* const overwritten_input = find_overwritable_input(*producer, value);
      if (!overwritten_input) return nullptr;
      std::optional<OperationSet> readers =
          ordering_of(block).try_schedule_readers_before(overwritten_input, producer);
      if (!readers) return nullptr;
      updates_.push_back(
          {.block = &block, .overwriting_op = producer, .result = value, .readers = std::move(*readers)});
      value = overwritten_input;
    }
    return value;
  }

  // Returns an input that the operation can overwrite with its result. Returns null if there is none.
  Tensor* find_overwritable_input(const Operation& op, Tensor* result) {
    if (const auto* conditional = dynamic_cast<const op::cond*>(&op))
      return find_storage_reused_by_both_branches(*conditional, result);
    if (const auto* loop = dynamic_cast<const op::while_loop*>(&op)) return find_initial_value(*loop, result);
    for (const auto& [name, binding] : op.inputs()) {
      Tensor* const input = binding;
      if (can_overwrite(op, name, *input) && can_replace(op, input, result)) return input;
    }
    return nullptr;
  }

  // Returns the tensor in whose memory both branches can compute the result, or null.
  Tensor* find_storage_reused_by_both_branches(const op::cond& conditional, Tensor* result) {
    Tensor* const storage = find_reusable_storage(*conditional.then_branch, result);
    const bool is_result_written = storage != result;
    if (!is_result_written) return nullptr;
    return find_reusable_storage(*conditional.else_branch, result) == storage ? storage : nullptr;
  }

  // Returns the initial value of the variable `result` of a nested loop, if the loop can overwrite it.
  static Tensor* find_initial_value(const op::while_loop& nested_loop, const Tensor* result) {
    const bool is_next_value = std::ranges::count(nested_loop.body_results, result) != 0;
    if (is_next_value || nested_loop.has_dynamic_loop_vars()) return nullptr;
    for (size_t i = 0; i < nested_loop.body_results.size(); ++i) {
      if (nested_loop.output(op::numbered_name("output", i)) != result) continue;
      Tensor* const initial_value = nested_loop.input(op::numbered_name("loop_var", i));
      return can_replace(nested_loop, initial_value, result) ? initial_value : nullptr;
    }
    return nullptr;
  }

  // Whether the operation still works if it overwrites the input `name`.
  bool can_overwrite(const Operation& op, std::string_view name, const Tensor& input) const {
    const bool is_copy = dynamic_cast<const op::copy*>(&op) != nullptr;
    if (is_copy) return true;                      // it has nothing to do if input and output share memory
    if (!op.can_overwrite_input(name)) return false;
    // An elementwise operation only overwrites the variable itself. If sizes are dynamic, another input may have more
    // elements than this one.
    return !op.is_elementwise() || (&input == variable_ && !variable_->has_dynamic_shape());
  }

  // Whether `result` can be stored in the memory of `input`: both have the same layout, and the operation reads the
  // input only once.
  static bool can_replace(const Operation& op, const Tensor* input, const Tensor* result) {
    if (input->shape != result->shape || input->strides != result->strides || input->data_type != result->data_type)
      return false;
    const auto is_input = [&](const auto& operand) { return operand.second == input; };
    return std::ranges::count_if(op.inputs(), is_input) == 1;
  }

  Ordering& ordering_of(const Subgraph& block) { return orderings_.try_emplace(&block, block).first->second; }

  op::while_loop& loop_;
  Tensor* variable_ = nullptr;
  std::vector<in_place_update> updates_;           // from the last operation of the chain to the first
  std::map<const Subgraph*, Ordering> orderings_;  // order of operations in the body, and in branches within it
};

}  // namespace

bool update_variables_in_place(op::while_loop& loop) {
  variable_updates updates(loop);
  bool changed = false;
  for (size_t i = 0; i < loop.body_results.size(); ++i)
    if (updates.try_update_variable_in_place(i)) changed = true;
  return changed;
}

}  // namespace velt::graph_compiler
