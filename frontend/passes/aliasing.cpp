// Copies that nobody needs: accesses to states (state_access.cpp), updates of a loop's variables (loop_updates.cpp), and
// operations that only arrange data. Such an operation can have its input computed right inside its output, or let its
// output be a view of its input; it does nothing then. Markers keep the order between those who use the memory under
// both names.
#include "frontend/passes/loop_updates.h"
#include "frontend/passes/passes.h"
#include "frontend/passes/state_access.h"
#include "ops/data_movement/alias_ops.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {

bool is_argument(const Tensor* tensor) {
  const Tensor* root = storage_root(tensor);
  return root->is_function_input || root->is_function_output;
}
// An unknown number of elements counts as the largest.
uint64_t elements(const Tensor* tensor) { return uint64_t(tensor->num_elements()); }

class storage_sharing {
 public:
  explicit storage_sharing(Subgraph& block) : block_(block) {}

  bool run() {
    block_.visit_operations([&](Operation* op) {
      note_found_sizes(*op);
      if (const int kind = op->alias_kind(); kind != no_sharing) propose(op, kind);
      note_step(*op);
      return 0;
    });
    std::vector<std::pair<int64_t, Tensor*>> tensors;                  // by id
    for (const auto& [tensor, proposal] : proposals_) tensors.emplace_back(tensor->id, tensor);
    std::ranges::sort(tensors);
    for (const auto& [id, tensor] : tensors) sources_[proposals_.at(tensor).target].push_back(tensor);

    bool changed = false;
    arena_set<const Tensor*> passed;
    for (const auto& [id, tensor] : tensors) {
      Tensor* root = tensor;
      for (auto next = proposals_.find(root); next != proposals_.end(); next = proposals_.find(root)) {
        if (!passed.insert(root).second) break;
        root = next->second.target;
      }
      if (!proposals_.contains(root) && passed.insert(root).second) changed |= place_sources(root);
    }
    return changed;
  }

 private:
  struct proposal { Tensor* target; Operation* by; };

  // Sizes that only the run of a block or of a called function tells, and those that follow from them: nothing can be
  // placed there, or from there, before. What comes along with them is ready as late, and so is all that reads it.
  void note_found_sizes(const Operation& op) {
    const auto is_unknown = [](const auto& entry) { return entry.second->has_dynamic_shape(); };
    const auto is_found = [&](const auto& entry) { return found_.contains(entry.second); };
    const auto is_late = [&](const Tensor* value) { return lateness_of(value) != 0; };
    const bool runs_others = !op.carried_tensors().empty() || op.called_function();
    const bool finds_sizes = std::ranges::any_of(op.outputs(), is_unknown) &&
                             (runs_others || std::ranges::any_of(op.inputs(), is_found) ||
                              std::ranges::any_of(op.shape_input_names(), is_late));
    size_t lateness = 0;
    for (const auto& [name, input] : op.inputs()) lateness = std::max(lateness, lateness_of(input));
    if (finds_sizes && runs_others) ++lateness;
    for (const auto& [name, output] : op.outputs()) {
      if (finds_sizes) found_.insert(output);
      if (finds_sizes && runs_others && output->has_dynamic_shape()) told_.insert(output);
      if (lateness != 0) lateness_[output] = lateness;
    }
  }
  size_t lateness_of(const Tensor* tensor) const {
    const auto known = lateness_.find(tensor);
    return known == lateness_.end() ? 0 : known->second;
  }

  // --- Who could lie where ---

  // Operations around a block know its results. Unknown sizes in it may be found when what is around has its memory
  // already: these tensors keep places of their own.
  bool can_place(const Tensor* tensor) const {
    return !block_.parent || (block_.keeps_to_itself(tensor) && !tensor->has_dynamic_shape());
  }

  void propose(Operation* op, int kind) {
    Tensor* output = op->output("output");
    // What has to wait before it writes, into a state above all, cannot have its work done earlier.
    if (storage_root(output)->as_mutable() || !op->order_after().empty()) return;
    const TensorSet shape_inputs = op->shape_input_names();
    for (const auto& [name, binding] : op->inputs()) {
      Tensor* input = binding;
      if (shape_inputs.contains(input)) continue;      // read as numbers, not as data to arrange
      step next = kind == view_of_input ? step::reverse : place_input(op, kind, input, output);
      if (next == step::reverse) next = place_output(op, input, output);
      if (next == step::stop) return;
    }
  }

  enum class step { next_input, reverse, stop };

  step place_input(Operation* op, int kind, Tensor* input, Tensor* output) {
    const step otherwise = kind == both_ways ? step::reverse : step::stop;
    if (is_argument(input) || input->is_constant() || input->is_view() || storage_root(input)->as_mutable())
      return otherwise;
    if (found_.contains(input) || found_.contains(output)) return otherwise;
    // All that lies in one memory is computed together, and what finds the sizes may need this input.
    if (lateness_of(output) > lateness_of(input)) return otherwise;
    if (const auto other = proposals_.find(input);
        other != proposals_.end() && elements(output) <= elements(other->second.target))
      return kind == both_ways ? step::reverse : step::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape()) return step::stop;
    if (!can_place(input)) return otherwise;
    proposals_[input] = {output, op};
    return step::next_input;
  }

  step place_output(Operation* op, Tensor* input, Tensor* output) {
    if (storage_root(output)->is_function_output || output->is_view()) return step::stop;
    // A state that is written again would change under its view.
    if (const MutableTensor* state = storage_root(input)->as_mutable(); state && state->next()) return step::stop;
    if (const auto other = proposals_.find(output);
        other != proposals_.end() && elements(input) <= elements(other->second.target))
      return step::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape() || !can_place(output)) return step::stop;
    proposals_[output] = {input, op};
    return step::next_input;
  }

  // --- Making views, from each root outwards ---

  bool place_sources(Tensor* root) {
    struct placement { Tensor* tensor; Tensor* target; };
    bool changed = false;
    std::vector<placement> open;
    const auto add_sources = [&](const Tensor* tensor, Tensor* target) {
      const auto found = sources_.find(tensor);
      if (found == sources_.end()) return;
      for (size_t i = found->second.size(); i-- > 0;) open.push_back({found->second[i], target});
    };
    add_sources(root, root);
    while (!open.empty()) {
      const placement next = open.back();
      open.pop_back();
      Tensor* view = make_view(next.tensor, next.target);
      changed |= view != nullptr;
      add_sources(next.tensor, view ? view : next.tensor);
    }
    return changed;
  }

  Tensor* make_view(Tensor* tensor, Tensor* target) {
    // Whoever looks for the memory walks through all views.
    if (target->is_view() && static_cast<const TensorView*>(target)->depth >= IR::max_view_depth) return nullptr;
    // Where sizes are known but strides are not, nobody says during a run where a view lies.
    const Tensor* root = storage_root(target);
    if (root->has_dynamic_strides() && !root->has_dynamic_shape()) return nullptr;
    Operation* op = proposals_.at(tensor).by;
    if (op->reads(tensor) && !postpone(tensor, *op)) return nullptr;
    std::unique_ptr<TensorView> view = op->make_alias_view(tensor, target);
    if (!view) return nullptr;
    // A buffer without gaps takes the place of one that a called function writes with strides.
    if (!view->is_contiguous() || !tensor->is_contiguous()) {
      const std::vector<Operation*> others = block_.bound_by(tensor);
      if (!std::all_of(others.begin(), others.end(),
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

  // --- Memory whose size is known in time ---

  // What has a computed shape runs a step after the operation that computes this, and what waits for a tensor whose
  // sizes only a block or a called function tells a step after that.
  bool is_later(const TensorSet& shape_inputs, Tensor* value) const {
    return shape_inputs.contains(value) || told_.contains(value);
  }
  void note_step(const Operation& op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(op);
    size_t step = 0;
    bool is_later_than_any = false;
    const auto follow = [&](Tensor* value) {
      const bool later = is_later(shape_inputs, value);
      is_later_than_any |= later;
      if (later || !steps_.empty())
        for (const Operation* producer : block_.producers_of(value)) step = std::max(step, step_of(producer) + later);
    };
    for (const auto& [name, input] : op.inputs()) follow(input);
    for (const Binding& tensor : op.order_after()) follow(tensor);
    last_step_ += is_later_than_any;
    if (step != 0) steps_[&op] = step;
  }
  size_t step_of(const Operation* op) const {
    const auto known = steps_.find(op);
    return known == steps_.end() ? 0 : known->second;
  }

  // Has `tensor` computed in the step in which `by` runs, and all that follows from it no earlier. What lies in one
  // memory is computed together, and so is all that one operation gives. False, and nothing has changed, when `by`
  // would have to wait for itself: the size of the memory follows from the value of `tensor`. The same when operations
  // have been postponed too often, as in long chains: copies cost less than the search.
  bool postpone(const Tensor* tensor, const Operation& by) {
    struct visit { const Operation* op; size_t step; };
    std::vector<visit> open, before;
    const auto add_producers = [&](const Tensor* value, size_t step) {
      for (const Operation* producer : block_.producers_of(value)) open.push_back({producer, step});
    };
    add_producers(tensor, step_of(&by));
    while (!open.empty()) {
      const auto [op, step] = open.back();
      open.pop_back();
      if (step_of(op) >= step) continue;
      if (op == &by || step > last_step_ || moves_left_ == 0) {
        for (; !before.empty(); before.pop_back()) steps_[before.back().op] = before.back().step;
        return false;
      }
      --moves_left_;
      before.push_back({op, std::exchange(steps_[op], step)});
      for (const auto& [name, output] : op->outputs()) {
        add_producers(output, step);
        for (const Operation* user : block_.users_of(output))
          open.push_back({user, step + is_later(shape_inputs_if_dynamic(*user), output)});
      }
      if (dynamic_cast<const op::alias_target_of*>(op))
        for (const auto& [name, input] : op->inputs()) add_producers(input, step);
    }
    return true;
  }

  Subgraph& block_;
  arena_map<Tensor*, proposal> proposals_;
  arena_map<const Tensor*, std::vector<Tensor*>> sources_;   // who is to be placed into a tensor, by id
  arena_set<const Tensor*> found_;                           // whose sizes are found by operations
  arena_map<const Tensor*, size_t> lateness_;                // how many of these run before, one after another
  arena_set<const Tensor*> told_;                            // those of them that the operations themselves give
  size_t last_step_ = 0;                                     // at most
  arena_map<const Operation*, size_t> steps_;                // but for the first one, 0
  size_t moves_left_ = 1'000'000 + 10 * block_.operation_count();
};

bool share_memory(Subgraph& block) {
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
    // From the outside inwards: a view shows the tensor that was there when it was made.
    pre_order<Subgraph>(*function, [&](Subgraph& block) { return changed |= share_memory(block), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
