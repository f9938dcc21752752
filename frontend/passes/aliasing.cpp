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
#include "graph/compiler/traversal.h"
#include "ops/data_movement/alias_ops.h"

#include <algorithm>
#include <ranges>

namespace velt::graph_compiler {
namespace {

bool is_function_argument(const Tensor* tensor) {
  const Tensor* root = storage_root(tensor);
  return root->is_function_input || root->is_function_output;
}
// Returns the number of elements. Shapes with dynamic sizes count as larger than all static shapes.
uint64_t max_element_count(const Tensor* tensor) { return uint64_t(tensor->num_elements()); }

// Lets the tensors of a block share memory.
class storage_sharing {
 public:
  explicit storage_sharing(Subgraph& block) : block_(block) {}

  // Lets tensors of the block share memory, so that operations such as reshapes and concatenations needn't copy
  // elements. For this, a tensor is replaced by a view of another one, its target. A tensor may have several possible
  // targets, so views are only created after all operations have made their proposals. Returns whether the block
  // changed.
  bool share_memory() {
    for_each_operation_in_block(block_, [&](Operation& op) {
      record_computed_sizes(op);
      propose_sharing(op);
      predict_partition(op);  // the memory of operations with dynamic sizes is planned later
    });
    const std::vector<Tensor*> tensors = tensors_with_proposals();
    for (Tensor* tensor : tensors) tensors_by_target_[proposals_.at(tensor).target].push_back(tensor);

    bool changed = false;
    // Proposals may form chains: `a` may become a view of `b`, and `b` one of `c`. All tensors whose chains end at the
    // same root are replaced together, when the first of them is found.
    arena_set<const Tensor*> visited;
    for (Tensor* tensor : tensors) {
      Tensor* const root = find_new_root(tensor, visited);
      if (root && create_views_of_root(root)) changed = true;
    }
    return changed;
  }

 private:
  // The tensor to which a proposal belongs may become a view of `target`. `op` is the operation that moves the elements
  // between the two.
  struct proposal { Tensor* target; Operation* op; };

  // Returns the tensors that may become views, sorted by id, so that the result is reproducible.
  std::vector<Tensor*> tensors_with_proposals() const {
    std::vector<Tensor*> tensors;
    for (const auto& [tensor, proposal] : proposals_) tensors.push_back(tensor);
    std::ranges::sort(tensors, TensorById());
    return tensors;
  }

  // Follows the proposals from a tensor to its target, the target's target, and so on. Returns the last target, which
  // keeps its own memory. Returns null if one of these tensors has been visited before.
  Tensor* find_new_root(Tensor* tensor, arena_set<const Tensor*>& visited) const {
    for (;;) {
      const bool is_new = visited.insert(tensor).second;
      if (!is_new) return nullptr;
      const auto found = proposals_.find(tensor);
      if (found == proposals_.end()) return tensor;
      tensor = found->second.target;
    }
  }

  // --- Computed sizes ---
  // A branch, a loop or a call with an output of dynamic shape is called a size computation here: the sizes are only
  // known after the operation has been executed. For example:
  //
  //   x = while_loop(...)     x is sized by this loop, and available after 1 size computation
  //   y = relu(x)             y also has computed sizes, because they are those of x
  //   z = while_loop(y)       z is sized by this loop, and available after 2 size computations, one after the other
  //
  // Such tensors can't share memory that must be allocated earlier.

  // Finds tensors whose sizes are only known after a branch, a loop or a call has been executed. These operations are
  // called size computations here if their outputs have dynamic shapes. Records which outputs of `op` have such sizes,
  // and how many size computations must be executed before each output, one after the other. Inputs must have been
  // recorded before.
  //
  // For example, after x = while_loop(...), y = relu(x) and z = while_loop(y), x and y come after one size computation,
  // and z after two. All three have computed sizes.
  void record_computed_sizes(const Operation& op) {
    const bool executes_subgraphs = !op.nested_subgraphs().empty() || op.called_function();
    const bool is_size_computation = executes_subgraphs && has_dynamic_output(op);
    const bool has_computed_sizes = is_size_computation || (has_dynamic_output(op) && depends_on_computed_sizes(op));
    size_t computation_count = 0;
    for (const auto& [name, input] : op.inputs())
      computation_count = std::max(computation_count, size_computation_count(input));
    if (is_size_computation) ++computation_count;

    for (const auto& [name, output] : op.outputs()) {
      if (computation_count != 0) size_computation_counts_[output] = computation_count;
      if (has_computed_sizes) tensors_with_computed_sizes_.insert(output);
      if (is_size_computation && output->has_dynamic_shape()) tensors_sized_by_subgraphs_.insert(output);
    }
  }
  static bool has_dynamic_output(const Operation& op) {
    const auto has_dynamic_shape = [](const auto& named_output) { return named_output.second->has_dynamic_shape(); };
    return std::ranges::any_of(op.outputs(), has_dynamic_shape);
  }
  bool depends_on_computed_sizes(const Operation& op) const {
    for (const auto& [name, input] : op.inputs())
      if (tensors_with_computed_sizes_.contains(input)) return true;
    return std::ranges::any_of(op.shape_input_names(), [&](const Tensor* shape) {
      return size_computation_count(shape) != 0;
    });
  }
  // Returns how many size computations must be executed, one after the other, before the tensor is available.
  size_t size_computation_count(const Tensor* tensor) const {
    const auto found = size_computation_counts_.find(tensor);
    return found == size_computation_counts_.end() ? 0 : found->second;
  }

  // --- Which tensors can share memory ---

  // Whether a tensor may become a view. In a nested block, only private tensors may, because others may be results,
  // which the enclosing block accesses.
  bool can_become_view(const Tensor* tensor) const { return !block_.parent || block_.is_private(tensor); }

  enum class proposal_result {
    accepted,
    has_larger_target,                     // the tensor may already become a view of a larger tensor
    rejected
  };

  // Finds out whether an operation that only moves data can avoid a copy. Its inputs may become views of its output, so
  // that they are computed directly in the memory of the output. Or the output may become a view of an input.
  // `alias_direction` tells which of these the operation supports. Only stores proposals. The views are created later,
  // when all operations have been visited. Stops at the first input that can't share memory with the output.
  void propose_sharing(Operation& op) {
    const AliasDirection direction = op.alias_direction();
    if (direction == no_sharing) return;
    const bool can_store_input_in_output = direction == inputs_in_output || direction == both_directions;
    const bool can_store_output_in_input = direction != inputs_in_output;
    Tensor* const output = op.output("output");
    // Keep a copy that must wait for other operations, such as the readers of a state. If the producer of the input
    // wrote the output directly, it could overwrite the output too early.
    if (storage_root(output)->as_state() || !op.control_dependencies().empty()) return;
    const TensorSet shape_inputs = op.shape_input_names();  // inputs that only determine shapes
    for (const auto& [name, binding] : op.inputs()) {
      Tensor* const input = binding;
      const bool reads_only_sizes = shape_inputs.contains(input);
      if (reads_only_sizes) continue;
      auto result = proposal_result::rejected;
      if (can_store_input_in_output) result = propose_storing_input_in_output(op, input, output);
      // Try the other direction if the input can't become a view of the output, or will become one of a larger tensor.
      if (can_store_output_in_input && result != proposal_result::accepted)
        result = propose_storing_output_in_input(op, input, output);
      if (result == proposal_result::rejected) return;
    }
  }

  proposal_result propose_storing_input_in_output(Operation& op, Tensor* input, Tensor* output) {
    const bool has_fixed_memory = is_function_argument(input) || input->is_constant() || input->is_view();
    if (has_fixed_memory || storage_root(input)->as_state()) return proposal_result::rejected;
    // Shared memory is allocated before the first tensor in it is computed, so its size must be known by then. But in a
    // nested block, dynamic sizes may only be known when their operation is executed.
    if (block_.parent && output->has_dynamic_shape()) return proposal_result::rejected;
    // The size of this output may also depend on the input.
    if (tensors_with_computed_sizes_.contains(input) || tensors_with_computed_sizes_.contains(output) ||
        size_computation_count(output) > size_computation_count(input))
      return proposal_result::rejected;
    return propose_view(input, output, op);
  }

  proposal_result propose_storing_output_in_input(Operation& op, Tensor* input, Tensor* output) {
    if (storage_root(output)->is_function_output || output->is_view()) return proposal_result::rejected;
    // A later write to the state would also change a view of it.
    const MutableTensor* state = storage_root(input)->as_state();
    if (state && state->next_version()) return proposal_result::rejected;
    return propose_view(output, input, op);
  }

  // Proposes that `tensor` becomes a view of `target`. Replaces an earlier proposal if its target was smaller.
  proposal_result propose_view(Tensor* tensor, Tensor* target, Operation& op) {
    const auto earlier_proposal = proposals_.find(tensor);
    if (earlier_proposal != proposals_.end() &&
        max_element_count(earlier_proposal->second.target) >= max_element_count(target))
      return proposal_result::has_larger_target;
    const bool is_only_one_dynamic = tensor->has_dynamic_shape() != target->has_dynamic_shape();
    if (is_only_one_dynamic && op.alias_direction() != dynamic_view_of_static_input) return proposal_result::rejected;
    if (!can_become_view(tensor)) return proposal_result::rejected;
    proposals_[tensor] = {.target = target, .op = &op};
    return proposal_result::accepted;
  }

  // --- Creating views, from each storage root on ---

  // Replaces the tensors that should share the memory of `root` by views of it, and those that should share the memory
  // of these tensors, and so on. `tensors_by_target_` has the tensors that may become views of each tensor. Returns
  // whether a tensor was replaced. For example, if `a` may become a view of `b`, and `b` one of `root`, `b` is replaced
  // first. `a` becomes a view of the new view, or of `b` if `b` must keep its own memory.
  bool create_views_of_root(Tensor* root) {
    struct view_request { Tensor* tensor; Tensor* target; };
    std::vector<view_request> worklist;
    const auto add_requests = [&](const Tensor* proposed_target, Tensor* actual_target) {
      const auto found = tensors_by_target_.find(proposed_target);
      if (found == tensors_by_target_.end()) return;
      // The last request of the worklist is processed first.
      for (Tensor* tensor : found->second | std::views::reverse) worklist.push_back({tensor, actual_target});
    };
    bool changed = false;
    add_requests(root, root);
    while (!worklist.empty()) {
      const auto [tensor, target] = worklist.back();
      worklist.pop_back();
      Tensor* const view = try_replace_with_view(tensor, target);
      if (view) changed = true;
      add_requests(tensor, view ? view : tensor);
    }
    return changed;
  }

  // Replaces a tensor by a view of `target`, so that the operation that copies elements between the two needn't copy
  // them any more. Either the tensor is an input of this operation and `target` its output, or the other way round.
  // Returns the view, or null if the tensor must keep its own memory.
  Tensor* try_replace_with_view(Tensor* tensor, Tensor* target) {
    if (!supports_views(*target)) return nullptr;
    Operation& op = *proposals_.at(tensor).op;             // moves the elements between the two
    const bool is_input = op.reads(tensor);
    // If an input becomes a view of the output, its producer writes the memory of the output. So the producer must wait
    // until this memory is planned. This only changes `predicted_partitions_`, and isn't undone if no view is created
    // below.
    if (is_input && !try_move_to_later_partition(tensor, op)) return nullptr;
    std::unique_ptr<TensorView> view = op.make_alias_view(tensor, target);
    if (!view || !can_all_users_use_view(op, *tensor, *view)) return nullptr;

    Subgraph& block = *op.owner;
    const bool view_is_output = !is_input;
    insert_alias_op(op, target, tensor, view_is_output);   // orders the operations that use the shared memory
    // Tells `op` that it needn't copy these elements any more. This removes `op`, unless it still copies other inputs,
    // or sizes are dynamic.
    op.commit_alias(tensor, target, view.get());
    Tensor* const added_view = block.add_tensor(std::move(view));
    block.replace_tensor(tensor, added_view);
    return added_view;
  }

  static bool supports_views(const Tensor& target) {
    // A view may refer to another view. The search for the storage root follows this chain, so its length is limited.
    if (target.is_view() && static_cast<const TensorView&>(target).view_chain_length >= IR::max_view_depth)
      return false;
    // The runtime doesn't compute offsets of views into a tensor that has dynamic strides but a static shape.
    const Tensor* root = storage_root(&target);
    return !root->has_dynamic_strides() || root->has_dynamic_shape();
  }

  // The view may have other strides than the tensor that it replaces. Returns whether all operations that use the
  // tensor support these strides. `op` is the operation that created the view.
  bool can_all_users_use_view(const Operation& op, const Tensor& tensor, const TensorView& view) const {
    if (view.is_always_contiguous() && tensor.is_always_contiguous()) return true;
    return std::ranges::all_of(block_.find_users_and_producers(&tensor), [&](const Operation* user) {
      return user == &op || user->can_use_view(tensor, view);
    });
  }

  // --- Predicted partitions ---
  // Functions with dynamic sizes are split into partitions after this pass (see partition.cpp). The memory of each
  // partition is only planned when the values that determine its sizes are known. This pass predicts the partition of
  // each operation, because an operation can only write to memory that has been planned by then.

  // Whether an operation must be in a later partition than the producer of its input `value`: because the value, which
  // is one of `shape_inputs`, determines the shape of a dynamic output, or because the producer determines the sizes of
  // `value`.
  bool needs_later_partition(const TensorSet& shape_inputs, Tensor* value) const {
    return shape_inputs.contains(value) || tensors_sized_by_subgraphs_.contains(value);
  }
  // Stores in which partition the operation will be executed. Functions with dynamic sizes are split into partitions,
  // and the memory of each one is only planned when the values that determine its sizes are known. The index is that of
  // the last partition with a producer of an input, or the next one if the operation must wait for the values or sizes
  // that the producer computes.
  void predict_partition(const Operation& op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(op);
    size_t partition_index = 0;
    bool needs_any_later_partition = false;
    for (Tensor* value : dependencies_of(op)) {
      const bool needs_later = needs_later_partition(shape_inputs, value);
      if (needs_later) needs_any_later_partition = true;
      // Only operations in later partitions have an entry.
      const bool are_all_in_first_partition = predicted_partitions_.empty();
      if (are_all_in_first_partition && !needs_later) continue;
      for (const Operation* producer : block_.producers_of(value)) {
        const size_t producer_partition = predicted_partition_of(producer);
        partition_index = std::max(partition_index, needs_later ? producer_partition + 1 : producer_partition);
      }
    }
    // At most, each operation that needs a later partition begins a new one.
    if (needs_any_later_partition) ++max_partition_index_;
    if (partition_index != 0) predicted_partitions_[&op] = partition_index;
  }
  size_t predicted_partition_of(const Operation* op) const {
    const auto found = predicted_partitions_.find(op);
    return found == predicted_partitions_.end() ? 0 : found->second;
  }

  struct partition_assignment { const Operation* op; size_t partition_index; };
  using partition_assignments = std::vector<partition_assignment>;

  // Checks whether `tensor` can be computed in the memory of the output of `reader`. Functions with dynamic sizes are
  // executed in several partitions, and the memory of each one is only planned when its sizes are known. So the
  // producers of `tensor` must run in the partition of `reader`, or later.
  //
  // Moves them there in `predicted_partitions_`, and other operations as far as they must follow. Returns false and
  // changes nothing in two cases:
  // - `reader` would have to wait for itself, because the size of its output depends on `tensor`.
  // - Operations have been moved too often. In long chains, this search would cost more than copies.
  bool try_move_to_later_partition(const Tensor* tensor, const Operation& reader) {
    partition_assignments pending_moves, previous_assignments;
    add_producer_moves(tensor, predicted_partition_of(&reader), pending_moves);
    while (!pending_moves.empty()) {
      const auto [op, partition_index] = pending_moves.back();
      pending_moves.pop_back();
      const size_t previous_index = predicted_partition_of(op);
      const bool is_late_enough = previous_index >= partition_index;
      if (is_late_enough) continue;
      // If operations wait for each other, their partitions would grow without end.
      const bool waits_for_itself = op == &reader || partition_index > max_partition_index_;
      if (waits_for_itself || reassignment_budget_ == 0) {
        restore_partitions(previous_assignments);
        return false;
      }
      --reassignment_budget_;
      previous_assignments.push_back({op, previous_index});
      predicted_partitions_[op] = partition_index;
      add_following_moves(*op, partition_index, pending_moves);
    }
    return true;
  }

  // Adds the moves that become necessary when `op` moves to a later partition:
  // - Operations that read its outputs move to the same partition, or to the next one.
  // - All operations that write the same memory stay in one partition.
  void add_following_moves(const Operation& op, size_t partition_index, partition_assignments& moves) const {
    for (const Tensor* tensor : find_written_tensors(op)) add_producer_moves(tensor, partition_index, moves);
    for (const auto& [name, output] : op.outputs()) {
      for (const Operation* user : block_.users_of(output)) {
        const bool needs_later = needs_later_partition(shape_inputs_if_dynamic(*user), output);
        moves.push_back({user, needs_later ? partition_index + 1 : partition_index});
      }
    }
  }
  void add_producer_moves(const Tensor* tensor, size_t partition_index, partition_assignments& moves) const {
    for (const Operation* producer : block_.producers_of(tensor)) moves.push_back({producer, partition_index});
  }

  // Undoes moves, from the last to the first, since an operation may have moved several times.
  void restore_partitions(const partition_assignments& previous_assignments) {
    for (const auto& [op, partition_index] : previous_assignments | std::views::reverse)
      predicted_partitions_[op] = partition_index;
  }

  Subgraph& block_;
  arena_map<Tensor*, proposal> proposals_;
  // For each target, the tensors that may become views of it, sorted by id.
  arena_map<const Tensor*, std::vector<Tensor*>> tensors_by_target_;
  arena_set<const Tensor*> tensors_with_computed_sizes_;     // tensors whose sizes depend on size computations
  // The length of the longest chain of size computations before each tensor. Tensors without any have no entry.
  arena_map<const Tensor*, size_t> size_computation_counts_;
  arena_set<const Tensor*> tensors_sized_by_subgraphs_;      // results of size computations with dynamic shapes
  size_t max_partition_index_ = 0;                           // upper bound of all partition indices
  arena_map<const Operation*, size_t> predicted_partitions_;  // operations in partition 0 have no entry
  size_t reassignment_budget_ = 1'000'000 + 10 * block_.operation_count();
};

bool alias_block_tensors(Subgraph& block) {
  bool changed = storage_sharing(block).share_memory();
  for_each_operation_in_block(block, [&](Operation& op) {
    auto* loop = dynamic_cast<op::while_loop*>(&op);
    if (loop && update_variables_in_place(*loop)) changed = true;
  });
  return changed;
}

}  // namespace

// Lets tensors share memory, so that fewer elements are copied. Removes copies of states first, then operations that
// only move data, and then copies of loop variables. A state is a tensor that keeps its value between executions.
// Returns whether the program changed.
int aliasing_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    if (optimize_mutable_accesses(*function)) changed = 1;
    if (function->aliasing_done) continue;             // views are only created once
    function->aliasing_done = true;
    // Outer blocks come first: a nested block must refer to views that already exist.
    visit_subgraphs_pre_order(*function, [&](Subgraph& block) {
      if (alias_block_tensors(block)) changed = 1;
      return true;
    });
  }
  return changed;
}

}  // namespace velt::graph_compiler
