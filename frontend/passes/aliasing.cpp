// Lets tensors share memory, so that fewer elements must be copied. Three kinds of copies are removed:
// - copies of states: see state_access.cpp
// - copies of loop variables: see loop_updates.cpp
// - operations that only move data, such as reshapes and concatenations: either their input is computed directly in the
//   memory of their output, or their output becomes a view of their input
//
// Operations that use the same memory through different tensors must keep their order. `alias_view_of` and
// `alias_target_of` operations represent these dependencies.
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
// Returns the number of elements. Shapes with dynamic sizes count as larger than all static shapes.
uint64_t max_element_count(const Tensor* tensor) { return uint64_t(tensor->num_elements()); }

class storage_sharing {
 public:
  explicit storage_sharing(Subgraph& block) : block_(block) {}

  bool share_memory() {
    block_.visit_operations([&](Operation* op) {
      record_computed_sizes(*op);
      if (const int alias_kind = op->alias_kind(); alias_kind != no_sharing) propose_sharing(op, alias_kind);
      predict_partition(*op);
      return 0;
    });
    std::vector<std::pair<int64_t, Tensor*>> tensors;                  // sorted by id, for a reproducible result
    for (const auto& [tensor, proposal] : proposals_) tensors.emplace_back(tensor->id, tensor);
    std::ranges::sort(tensors);
    for (const auto& [id, tensor] : tensors) tensors_by_target_[proposals_.at(tensor).target].push_back(tensor);

    bool changed = false;
    arena_set<const Tensor*> visited;
    for (const auto& [id, tensor] : tensors) {
      Tensor* root = tensor;
      for (auto root_proposal = proposals_.find(root); root_proposal != proposals_.end();
           root_proposal = proposals_.find(root)) {
        if (!visited.insert(root).second) break;
        root = root_proposal->second.target;
      }
      if (!proposals_.contains(root) && visited.insert(root).second) changed |= create_views_of_root(root);
    }
    return changed;
  }

 private:
  struct proposal { Tensor* target; Operation* op; };

  // Finds tensors whose sizes are only known after a nested block or a called function has been executed, and tensors
  // whose sizes depend on such sizes. These tensors can't share memory that must be allocated before. Also determines
  // how many such blocks and calls must be executed, one after the other, before each tensor is available.
  void record_computed_sizes(const Operation& op) {
    const auto has_dynamic_shape = [](const auto& named_tensor) { return named_tensor.second->has_dynamic_shape(); };
    const auto has_computed_sizes = [&](const auto& named_tensor) {
      return tensors_with_computed_sizes_.contains(named_tensor.second);
    };
    const auto depends_on_subgraphs = [&](const Tensor* value) { return preceding_subgraph_count(value) != 0; };
    const bool executes_subgraphs = !op.carried_tensors().empty() || op.called_function();
    const bool computes_sizes = std::ranges::any_of(op.outputs(), has_dynamic_shape) &&
                                (executes_subgraphs || std::ranges::any_of(op.inputs(), has_computed_sizes) ||
                                 std::ranges::any_of(op.shape_input_names(), depends_on_subgraphs));
    size_t subgraph_count = 0;
    for (const auto& [name, input] : op.inputs())
      subgraph_count = std::max(subgraph_count, preceding_subgraph_count(input));
    if (computes_sizes && executes_subgraphs) ++subgraph_count;
    for (const auto& [name, output] : op.outputs()) {
      if (computes_sizes) tensors_with_computed_sizes_.insert(output);
      if (computes_sizes && executes_subgraphs && output->has_dynamic_shape())
        tensors_sized_by_subgraphs_.insert(output);
      if (subgraph_count != 0) preceding_subgraph_counts_[output] = subgraph_count;
    }
  }
  size_t preceding_subgraph_count(const Tensor* tensor) const {
    const auto entry = preceding_subgraph_counts_.find(tensor);
    return entry == preceding_subgraph_counts_.end() ? 0 : entry->second;
  }

  // --- Which tensors can share memory ---

  // Whether the memory of a tensor may be shared. In a nested block, this is only supported for private tensors with a
  // static shape. Other tensors may be results, which the enclosing block accesses, and their memory may be allocated
  // before dynamic sizes of this block are known.
  bool can_share_memory(const Tensor* tensor) const {
    return !block_.parent || (block_.is_private(tensor) && !tensor->has_dynamic_shape());
  }

  void propose_sharing(Operation* op, int alias_kind) {
    Tensor* output = op->output("output");
    // Keep a copy that must wait for other operations, such as the readers of a state. If the producer of the input
    // wrote the output directly, it could overwrite the output too early.
    if (storage_root(output)->as_mutable() || !op->control_dependencies().empty()) return;
    const TensorSet shape_inputs = op->shape_input_names();
    for (const auto& [name, binding] : op->inputs()) {
      Tensor* input = binding;
      if (shape_inputs.contains(input)) continue;      // the operation only reads sizes from this tensor
      next_action action = alias_kind == view_of_input ? next_action::try_storing_output_in_input
                                                       : propose_storing_input_in_output(op, alias_kind, input, output);
      if (action == next_action::try_storing_output_in_input)
        action = propose_storing_output_in_input(op, input, output);
      if (action == next_action::stop) return;
    }
  }

  enum class next_action { next_input, try_storing_output_in_input, stop };

  next_action propose_storing_input_in_output(Operation* op, int alias_kind, Tensor* input, Tensor* output) {
    const next_action action_if_unsupported =
        alias_kind == both_directions ? next_action::try_storing_output_in_input : next_action::stop;
    if (is_function_argument(input) || input->is_constant() || input->is_view() || storage_root(input)->as_mutable())
      return action_if_unsupported;
    if (tensors_with_computed_sizes_.contains(input) || tensors_with_computed_sizes_.contains(output))
      return action_if_unsupported;
    // Shared memory is allocated before the first tensor in it is computed, so its size must be known by then. But the
    // size of this output may depend on the input.
    if (preceding_subgraph_count(output) > preceding_subgraph_count(input)) return action_if_unsupported;
    if (const auto input_proposal = proposals_.find(input);
        input_proposal != proposals_.end() &&
        max_element_count(output) <= max_element_count(input_proposal->second.target))
      return alias_kind == both_directions ? next_action::try_storing_output_in_input : next_action::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape()) return next_action::stop;
    if (!can_share_memory(input)) return action_if_unsupported;
    proposals_[input] = {output, op};
    return next_action::next_input;
  }

  next_action propose_storing_output_in_input(Operation* op, Tensor* input, Tensor* output) {
    if (storage_root(output)->is_function_output || output->is_view()) return next_action::stop;
    // A later write to the state would also change a view of it.
    if (const MutableTensor* state = storage_root(input)->as_mutable(); state && state->next_version())
      return next_action::stop;
    if (const auto output_proposal = proposals_.find(output);
        output_proposal != proposals_.end() &&
        max_element_count(input) <= max_element_count(output_proposal->second.target))
      return next_action::next_input;
    if (input->has_dynamic_shape() != output->has_dynamic_shape() || !can_share_memory(output))
      return next_action::stop;
    proposals_[output] = {input, op};
    return next_action::next_input;
  }

  // --- Creating views, from each storage root on ---

  bool create_views_of_root(Tensor* root) {
    struct view_request { Tensor* tensor; Tensor* target; };
    bool changed = false;
    std::vector<view_request> worklist;
    const auto add_tensors_with_target = [&](const Tensor* proposed_target, Tensor* actual_target) {
      const auto found = tensors_by_target_.find(proposed_target);
      if (found == tensors_by_target_.end()) return;
      for (size_t i = found->second.size(); i-- > 0;) worklist.push_back({found->second[i], actual_target});
    };
    add_tensors_with_target(root, root);
    while (!worklist.empty()) {
      const view_request current = worklist.back();
      worklist.pop_back();
      Tensor* view = replace_with_view(current.tensor, current.target);
      changed |= view != nullptr;
      add_tensors_with_target(current.tensor, view ? view : current.tensor);
    }
    return changed;
  }

  Tensor* replace_with_view(Tensor* tensor, Tensor* target) {
    // A view may refer to another view. The search for the storage root follows this chain, so its length is limited.
    if (target->is_view() && static_cast<const TensorView*>(target)->view_chain_length >= IR::max_view_depth)
      return nullptr;
    // The runtime doesn't compute offsets of views into a tensor that has dynamic strides but a static shape.
    const Tensor* root = storage_root(target);
    if (root->has_dynamic_strides() && !root->has_dynamic_shape()) return nullptr;
    Operation* op = proposals_.at(tensor).op;
    if (op->reads(tensor) && !try_move_to_later_partition(tensor, *op)) return nullptr;
    std::unique_ptr<TensorView> view = op->make_alias_view(tensor, target);
    if (!view) return nullptr;
    // The view may have other strides than the tensor that it replaces. All operations that use the tensor must support
    // these strides.
    if (!view->is_contiguous() || !tensor->is_contiguous()) {
      const std::vector<Operation*> users = block_.find_users_and_producers(tensor);
      if (!std::all_of(users.begin(), users.end(),
                       [&](Operation* user) { return user == op || user->can_use_view(*tensor, *view); }))
        return nullptr;
    }
    Subgraph& block = *op->owner;
    insert_alias_op(*op, target, tensor, !op->reads(tensor));
    op->commit_alias(tensor, target, view.get());
    Tensor* added_view = block.add_tensor(std::move(view));
    block.replace_tensor(tensor, added_view, true);
    return added_view;
  }

  // --- Predicted partitions ---

  // Whether an operation must be in a later partition than the producer of its input `value`. Functions with dynamic
  // sizes are partitioned after this pass (see partition.cpp), so this pass predicts the partition of each operation.
  // An operation with dynamic outputs comes one partition after the producers of its shape inputs. It also comes one
  // partition after nested blocks and called functions that determine sizes of its inputs.
  bool needs_later_partition(const TensorSet& shape_inputs, Tensor* value) const {
    return shape_inputs.contains(value) || tensors_sized_by_subgraphs_.contains(value);
  }
  void predict_partition(const Operation& op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(op);
    size_t partition_index = 0;
    bool adds_partition = false;
    const auto add_dependency = [&](Tensor* value) {
      const bool needs_new_partition = needs_later_partition(shape_inputs, value);
      adds_partition |= needs_new_partition;
      if (needs_new_partition || !predicted_partitions_.empty())
        for (const Operation* producer : block_.producers_of(value))
          partition_index = std::max(partition_index, predicted_partition_of(producer) + needs_new_partition);
    };
    for (const auto& [name, input] : op.inputs()) add_dependency(input);
    for (const OperandBinding& tensor : op.control_dependencies()) add_dependency(tensor);
    last_partition_index_ += adds_partition;
    if (partition_index != 0) predicted_partitions_[&op] = partition_index;
  }
  size_t predicted_partition_of(const Operation* op) const {
    const auto entry = predicted_partitions_.find(op);
    return entry == predicted_partitions_.end() ? 0 : entry->second;
  }

  // Moves the producers of `tensor` to the predicted partition of `reader`. Operations that depend on these producers
  // move to the same or a later partition. Producers of tensors that share memory always stay in the same partition.
  //
  // Returns false and changes nothing in two cases:
  // - `reader` would have to wait for itself, because the size of its output depends on `tensor`.
  // - Operations have been moved too often. In long chains, this search would cost more than copies.
  bool try_move_to_later_partition(const Tensor* tensor, const Operation& reader) {
    struct partition_assignment { const Operation* op; size_t partition_index; };
    std::vector<partition_assignment> worklist, previous_assignments;
    const auto add_producers = [&](const Tensor* value, size_t partition_index) {
      for (const Operation* producer : block_.producers_of(value)) worklist.push_back({producer, partition_index});
    };
    add_producers(tensor, predicted_partition_of(&reader));
    while (!worklist.empty()) {
      const auto [op, partition_index] = worklist.back();
      worklist.pop_back();
      if (predicted_partition_of(op) >= partition_index) continue;
      if (op == &reader || partition_index > last_partition_index_ || reassignment_budget_ == 0) {
        for (; !previous_assignments.empty(); previous_assignments.pop_back())
          predicted_partitions_[previous_assignments.back().op] = previous_assignments.back().partition_index;
        return false;
      }
      --reassignment_budget_;
      previous_assignments.push_back({op, std::exchange(predicted_partitions_[op], partition_index)});
      for (const auto& [name, output] : op->outputs()) {
        add_producers(output, partition_index);
        for (const Operation* user : block_.users_of(output))
          worklist.push_back({user, partition_index + needs_later_partition(shape_inputs_if_dynamic(*user), output)});
      }
      if (dynamic_cast<const op::alias_target_of*>(op))
        for (const auto& [name, input] : op->inputs()) add_producers(input, partition_index);
    }
    return true;
  }

  Subgraph& block_;
  arena_map<Tensor*, proposal> proposals_;
  // For each target, the tensors that may become views of it, sorted by id.
  arena_map<const Tensor*, std::vector<Tensor*>> tensors_by_target_;
  arena_set<const Tensor*> tensors_with_computed_sizes_;     // tensors whose sizes depend on executed blocks or calls
  // Some sizes are only known after nested blocks or called functions have been executed. For each tensor, this map has
  // the length of the longest chain of such blocks and calls before it.
  arena_map<const Tensor*, size_t> preceding_subgraph_counts_;
  arena_set<const Tensor*> tensors_sized_by_subgraphs_;      // tensors whose sizes a block or call determines directly
  size_t last_partition_index_ = 0;                          // upper bound of all partition indices
  arena_map<const Operation*, size_t> predicted_partitions_;  // operations in partition 0 have no entry
  size_t reassignment_budget_ = 1'000'000 + 10 * block_.operation_count();
};

bool alias_block_tensors(Subgraph& block) {
  bool changed = storage_sharing(block).share_memory();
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
    // Outer blocks come first: a nested block must refer to views that already exist.
    visit_subgraphs_pre_order<Subgraph>(*function,
                                        [&](Subgraph& block) { return changed |= alias_block_tensors(block), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
