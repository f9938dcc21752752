// Removes unnecessary copies: of states (state_access.cpp), of loop variables (loop_updates.cpp), and of operations
// that only move data, such as reshapes and concatenations. The latter need no copy if their input is computed directly
// in the memory of their output, or if their output is a view of their input. `alias_view_of` and `alias_target_of`
// operations keep the order of the operations that use the shared memory through different tensors.
#include "frontend/passes/loop_updates.h"
#include "frontend/passes/passes.h"
#include "frontend/passes/state_access.h"
#include "ops/data_movement/alias_ops.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {

bool is_function_argument(const Tensor* tensor) {
  const Tensor* root = storage_root(tensor);
  return root->is_function_input || root->is_function_output;
}
// Returns the number of elements. Dynamic sizes give the largest number.
uint64_t element_count(const Tensor* tensor) { return uint64_t(tensor->num_elements()); }

class storage_sharing {
 public:
  explicit storage_sharing(Subgraph& block) : block_(block) {}

  bool run() {
    block_.visit_operations([&](Operation* op) {
      record_computed_sizes(*op);
      if (const int kind = op->alias_kind(); kind != no_sharing) propose(op, kind);
      record_step(*op);
      return 0;
    });
    std::vector<std::pair<int64_t, Tensor*>> tensors;                  // by id
    for (const auto& [tensor, proposal] : proposals_) tensors.emplace_back(tensor->id, tensor);
    std::ranges::sort(tensors);
    for (const auto& [id, tensor] : tensors) sources_[proposals_.at(tensor).target].push_back(tensor);

    bool changed = false;
    arena_set<const Tensor*> visited;
    for (const auto& [id, tensor] : tensors) {
      Tensor* root = tensor;
      for (auto next = proposals_.find(root); next != proposals_.end(); next = proposals_.find(root)) {
        if (!visited.insert(root).second) break;
        root = next->second.target;
      }
      if (!proposals_.contains(root) && visited.insert(root).second) changed |= make_views_from(root);
    }
    return changed;
  }

 private:
  struct proposal { Tensor* target; Operation* op; };

  // Records tensors whose sizes are only known after a nested block or a called function has run, and all tensors whose
  // sizes depend on them. Their memory can't be shared earlier. Also records how many such operations must run before
  // each tensor is available.
  void record_computed_sizes(const Operation& op) {
    const auto is_unknown = [](const auto& entry) { return entry.second->has_dynamic_shape(); };
    const auto is_computed = [&](const auto& entry) { return computed_sizes_.contains(entry.second); };
    const auto is_delayed = [&](const Tensor* value) { return delay_of(value) != 0; };
    const bool executes_subgraphs = !op.carried_tensors().empty() || op.called_function();
    const bool computes_sizes = std::ranges::any_of(op.outputs(), is_unknown) &&
                                (executes_subgraphs || std::ranges::any_of(op.inputs(), is_computed) ||
                                 std::ranges::any_of(op.shape_input_names(), is_delayed));
    size_t delay = 0;
    for (const auto& [name, input] : op.inputs()) delay = std::max(delay, delay_of(input));
    if (computes_sizes && executes_subgraphs) ++delay;
    for (const auto& [name, output] : op.outputs()) {
      if (computes_sizes) computed_sizes_.insert(output);
      if (computes_sizes && executes_subgraphs && output->has_dynamic_shape()) subgraph_sizes_.insert(output);
      if (delay != 0) delays_[output] = delay;
    }
  }
  size_t delay_of(const Tensor* tensor) const {
    const auto entry = delays_.find(tensor);
    return entry == delays_.end() ? 0 : entry->second;
  }

  // --- Which tensors can share memory ---

  // In a nested block, only private tensors with static shapes can share memory. The enclosing block knows the results
  // of this one, and may allocate memory before dynamic sizes of this block are known.
  bool can_share_memory(const Tensor* tensor) const {
    return !block_.parent || (block_.is_private(tensor) && !tensor->has_dynamic_shape());
  }

  void propose(Operation* op, int kind) {
    Tensor* output = op->output("output");
    // An operation that must wait before it writes, for example into a state, can't be replaced by earlier writes.
    if (storage_root(output)->as_mutable() || !op->control_dependencies().empty()) return;
    const TensorSet shape_inputs = op->shape_input_names();
    for (const auto& [name, binding] : op->inputs()) {
      Tensor* input = binding;
      if (shape_inputs.contains(input)) continue;      // the values of the tensor are read, not copied
      next_action next =
          kind == view_of_input ? next_action::reverse : propose_input_in_output(op, kind, input, output);
      if (next == next_action::reverse) next = propose_output_in_input(op, input, output);
      if (next == next_action::stop) return;
    }
  }

  enum class next_action { next_input, reverse, stop };

  next_action propose_input_in_output(Operation* op, int kind, Tensor* input, Tensor* output) {
    const next_action fallback = kind == both_directions ? next_action::reverse : next_action::stop;
    if (is_function_argument(input) || input->is_constant() || input->is_view() || storage_root(input)->as_mutable())
      return fallback;
    if (computed_sizes_.contains(input) || computed_sizes_.contains(output)) return fallback;
    // The size of shared memory must be known before any tensor in it is computed, but this input may be needed to
    // determine the size of the output.
    if (delay_of(output) > delay_of(input)) return fallback;
    if (const auto proposal_for_input = proposals_.find(input);
        proposal_for_input != proposals_.end() &&
        element_count(output) <= element_count(proposal_for_input->second.target))
      return kind == both_directions ? next_action::reverse : next_action::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape()) return next_action::stop;
    if (!can_share_memory(input)) return fallback;
    proposals_[input] = {output, op};
    return next_action::next_input;
  }

  next_action propose_output_in_input(Operation* op, Tensor* input, Tensor* output) {
    if (storage_root(output)->is_function_output || output->is_view()) return next_action::stop;
    // ^The next write of the state would change the view.
    if (const MutableTensor* state = storage_root(input)->as_mutable(); state && state->next_version())
      return next_action::stop;
    if (const auto proposal_for_output = proposals_.find(output);
        proposal_for_output != proposals_.end() &&
        element_count(input) <= element_count(proposal_for_output->second.target))
      return next_action::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape() || !can_share_memory(output))
      return next_action::stop;
    proposals_[output] = {input, op};
    return next_action::next_input;
  }

  // --- Creating views, from each storage root on ---

  bool make_views_from(Tensor* root) {
    struct placement { Tensor* tensor; Tensor* target; };
    bool changed = false;
    std::vector<placement> worklist;
    const auto add_sources = [&](const Tensor* tensor, Tensor* target) {
      const auto found = sources_.find(tensor);
      if (found == sources_.end()) return;
      for (size_t i = found->second.size(); i-- > 0;) worklist.push_back({found->second[i], target});
    };
    add_sources(root, root);
    while (!worklist.empty()) {
      const placement next = worklist.back();
      worklist.pop_back();
      Tensor* view = make_view(next.tensor, next.target);
      changed |= view != nullptr;
      add_sources(next.tensor, view ? view : next.tensor);
    }
    return changed;
  }

  Tensor* make_view(Tensor* tensor, Tensor* target) {
    // Finding the storage root takes a step for each view in the chain, so chains have a maximum length.
    if (target->is_view() && static_cast<const TensorView*>(target)->view_chain_length >= IR::max_view_depth)
      return nullptr;
    // If only the strides are dynamic, the offset of a view isn't computed at run time.
    const Tensor* root = storage_root(target);
    if (root->has_dynamic_strides() && !root->has_dynamic_shape()) return nullptr;
    Operation* op = proposals_.at(tensor).op;
    if (op->reads(tensor) && !try_postpone(tensor, *op)) return nullptr;
    std::unique_ptr<TensorView> view = op->make_alias_view(tensor, target);
    if (!view) return nullptr;
    // A contiguous tensor that a called function writes may replace one with strides. So all users must support the
    // strides of the view.
    if (!view->is_contiguous() || !tensor->is_contiguous()) {
      const std::vector<Operation*> users = block_.users_and_producers_of(tensor);
      if (!std::all_of(users.begin(), users.end(),
                       [&](Operation* other) { return other == op || other->can_use_view(*tensor, *view); }))
        return nullptr;
    }
    Subgraph& block = *op->owner;
    insert_alias_op(*op, target, tensor, !op->reads(tensor));
    op->commit_alias(tensor, target, view.get());
    Tensor* added = block.add_tensor(std::move(view));
    block.replace_tensor(tensor, added, true);
    return added;
  }

  // --- Steps after which sizes are known ---

  // Whether an operation must run in a later step than the producer of `value`. Sizes are determined in steps: an
  // operation with dynamic outputs runs a step after the producers of its shape inputs, and a step after blocks and
  // called functions that determine the sizes of its operands.
  bool needs_later_step(const TensorSet& shape_inputs, Tensor* value) const {
    return shape_inputs.contains(value) || subgraph_sizes_.contains(value);
  }
  void record_step(const Operation& op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(op);
    size_t step = 0;
    bool adds_step = false;
    const auto add_dependency = [&](Tensor* value) {
      const bool needs_step = needs_later_step(shape_inputs, value);
      adds_step |= needs_step;
      if (needs_step || !steps_.empty())
        for (const Operation* producer : block_.producers_of(value))
          step = std::max(step, step_of(producer) + needs_step);
    };
    for (const auto& [name, input] : op.inputs()) add_dependency(input);
    for (const Binding& tensor : op.control_dependencies()) add_dependency(tensor);
    last_step_ += adds_step;
    if (step != 0) steps_[&op] = step;
  }
  size_t step_of(const Operation* op) const {
    const auto entry = steps_.find(op);
    return entry == steps_.end() ? 0 : entry->second;
  }

  // Moves the producers of `tensor` to the step of `reader`, and all operations that depend on them to the same step or
  // a later one. Producers of tensors that share memory, and all outputs of an operation, stay in the same step.
  // Returns false and changes nothing if `reader` would have to wait for itself, because the size of its output depends
  // on `tensor`. Also returns false once operations have been moved too often, as in long chains, where the search
  // costs more than copies.
  bool try_postpone(const Tensor* tensor, const Operation& reader) {
    struct visit { const Operation* op; size_t step; };
    std::vector<visit> worklist, previous_steps;
    const auto add_producers = [&](const Tensor* value, size_t step) {
      for (const Operation* producer : block_.producers_of(value)) worklist.push_back({producer, step});
    };
    add_producers(tensor, step_of(&reader));
    while (!worklist.empty()) {
      const auto [op, step] = worklist.back();
      worklist.pop_back();
      if (step_of(op) >= step) continue;
      if (op == &reader || step > last_step_ || move_budget_ == 0) {
        for (; !previous_steps.empty(); previous_steps.pop_back())
          steps_[previous_steps.back().op] = previous_steps.back().step;
        return false;
      }
      --move_budget_;
      previous_steps.push_back({op, std::exchange(steps_[op], step)});
      for (const auto& [name, output] : op->outputs()) {
        add_producers(output, step);
        for (const Operation* user : block_.users_of(output))
          worklist.push_back({user, step + needs_later_step(shape_inputs_if_dynamic(*user), output)});
      }
      if (dynamic_cast<const op::alias_target_of*>(op))
        for (const auto& [name, input] : op->inputs()) add_producers(input, step);
    }
    return true;
  }

  Subgraph& block_;
  arena_map<Tensor*, proposal> proposals_;
  arena_map<const Tensor*, std::vector<Tensor*>> sources_;   // key: target; tensors that could be views of it, by id
  arena_set<const Tensor*> computed_sizes_;                  // tensors whose sizes are determined by operations
  arena_map<const Tensor*, size_t> delays_;                  // length of the chain of these operations before it
  arena_set<const Tensor*> subgraph_sizes_;                  // those that blocks and functions determine
  size_t last_step_ = 0;                                     // upper bound
  arena_map<const Operation*, size_t> steps_;                // 0 if missing
  size_t move_budget_ = 1'000'000 + 10 * block_.operation_count();
};

bool alias_block_tensors(Subgraph& block) {
  bool changed = storage_sharing(block).run();
  block.visit_operations([&](Operation* op) {
    if (auto* loop = dynamic_cast<op::while_loop*>(op)) changed |= update_variables_in_place(*loop);
    return 0;
  });
  return changed;
}

}  // namespace

int aliasing_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    changed |= optimize_mutable_accesses(*function);
    if (std::exchange(function->aliasing_done, true)) continue;
    // Outer blocks come first, because a view refers to the tensor that exists when the view is created.
    visit_blocks_pre_order<Subgraph>(*function,
                                     [&](Subgraph& block) { return changed |= alias_block_tensors(block), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
