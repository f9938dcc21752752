#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <utility>

namespace velt::graph_compiler {

Subgraph::Subgraph(Subgraph* parent) : Subgraph(parent->function_, parent->program_) { this->parent = parent; }

Subgraph::Subgraph(Function* function, Program* program)
    : id(program->next_subgraph_id++), program_(program), function_(function) {
  program->subgraphs_.push_back(this);
}

Subgraph::~Subgraph() {
  clear();
  program_->subgraphs_[size_t(id)] = nullptr;
}

void Subgraph::clear() {
  free_nested_subgraphs();
  outputs.clear();
  operations.clear();
  free_operations_and_tensors();
  dag.non_inline_bindings_.clear();
}

// Destroys the nested subgraphs in a loop, innermost first, since recursion could overflow the stack.
//
// Allocates no memory, because this function may run after a failed allocation. If the allocation failed while
// subgraphs were being moved, some `parent` pointers are wrong, so the loop sets them again.
void Subgraph::free_nested_subgraphs() {
  Subgraph* subgraph = this;
  while (subgraph != this || !children.empty()) {
    if (subgraph->children.empty()) {
      subgraph = subgraph->parent;
      subgraph->children.pop_back();
    } else {
      Subgraph* const last_child = subgraph->children.back().get();
      last_child->parent = subgraph;
      subgraph = last_child;
    }
  }
}

// Frees operations and tensors alternately, in the order of their allocation, so that each part of the memory is read
// only once.
void Subgraph::free_operations_and_tensors() {
  const size_t operation_count = owned_operations_.size();
  size_t tensor_index = 0;
  for (size_t i = 0; i < operation_count; ++i) {
    owned_operations_[i] = nullptr;
    const size_t tensors_end = tensors.size() * (i + 1) / operation_count;
    for (; tensor_index < tensors_end; ++tensor_index) tensors[tensor_index] = nullptr;
  }
  owned_operations_.clear();
  tensors.clear();
}

bool Subgraph::is_same_or_nested_in(const Subgraph* subgraph) const {
  const Subgraph* ancestor = this;
  while (ancestor && ancestor != subgraph) ancestor = ancestor->parent;
  return ancestor;
}

// --- Tensors ----------------------------------------------------------------------------------------

Tensor* Subgraph::add_tensor(std::unique_ptr<Tensor> tensor) {
  tensor->owner = this;
  if (tensor->id == -1) tensor->id = program_->next_tensor_id++;
  tensor->index_in_owner_ = static_cast<uint32_t>(tensors.size());
  return tensors.emplace_back(std::move(tensor)).get();
}

// Removes a tensor from the list of this subgraph, which is unordered, and passes its ownership to the caller.
std::unique_ptr<Tensor> Subgraph::release_tensor(Tensor* tensor) {
  assert(owns(tensor));
  const uint32_t index = tensor->index_in_owner_;
  std::unique_ptr<Tensor> released = std::move(tensors[index]);
  // Move the last tensor to the index of the released one.
  const bool was_last = index + 1 == tensors.size();
  if (!was_last) {
    tensors.back()->index_in_owner_ = index;
    tensors[index] = std::move(tensors.back());
  }
  tensors.pop_back();
  tensor->owner = nullptr;
  tensor->index_in_owner_ = Tensor::not_owned;
  return released;
}

Tensor* Subgraph::adopt_tensor(Tensor* tensor) { return add_tensor(parent->release_tensor(tensor)); }

bool Subgraph::owns(const Tensor* tensor) const {
  return tensor->owner == this && tensor->index_in_owner_ != Tensor::not_owned;
}

// --- Operations -------------------------------------------------------------------------------------

Operation* Subgraph::add_operation(std::unique_ptr<Operation> op) {
  const int64_t id = op->id == -1 ? program_->next_operation_id++ : op->id;
  return add_operation_with_id(std::move(op), id);
}

Operation* Subgraph::add_operation_with_id(std::unique_ptr<Operation> op, int64_t id) {
  op->owner = this;
  op->id = id;
  if (op->qef_op_id == ~uint64_t{0}) op->qef_op_id = program_->validated_op_id;
  op->index_in_owner_ = static_cast<uint32_t>(owned_operations_.size());
  dag.add_operation(op.get());
  return owned_operations_.emplace_back(std::move(op)).get();
}

// Removes an operation from the list of this subgraph, which is unordered, and returns it. The operation stays bound to
// its inputs and outputs, but no longer counts as their user or producer in this subgraph. Returns null if this
// subgraph doesn't own the operation.
std::unique_ptr<Operation> Subgraph::remove_operation(Operation* op) {
  if (!owns(op)) return nullptr;
  dag.remove_operation(op);
  const uint32_t index = op->index_in_owner_;
  std::unique_ptr<Operation> removed = std::move(owned_operations_[index]);
  // Move the last operation to the index of the removed one.
  const bool was_last = index + 1 == owned_operations_.size();
  if (!was_last) {
    owned_operations_.back()->index_in_owner_ = index;
    owned_operations_[index] = std::move(owned_operations_.back());
  }
  owned_operations_.pop_back();
  op->index_in_owner_ = Operation::not_owned;
  return removed;
}

void Subgraph::discard_operation(Operation* op) { program_->free_after_pass(remove_operation(op)); }

Operation* Subgraph::replace_operation(Operation* old, std::unique_ptr<Operation> op) {
  discard_operation(old);
  return add_operation_with_id(std::move(op), old->id);
}

void Subgraph::take_over_output(Tensor* tensor, Operation* op, std::string_view output_name) {
  if (Operation* producer = find_sole_producer(tensor)) producer->rebind_outputs(tensor, add_tensor(tensor->clone()));
  op->set_output(output_name, tensor);
}

// Calls `visit_subgraph` for this subgraph and its nested subgraphs if their operations use or produce the tensor. May
// also call it for subgraphs whose operations have used the tensor earlier.
template <class F> void Subgraph::for_each_subgraph_using(const Tensor* tensor, F&& visit_subgraph) const {
  const auto visit_if_nested = [&](int32_t subgraph_id) {
    if (subgraph_id < 0) return;                       // no operation has used the tensor
    Subgraph* subgraph = program_->subgraphs_[size_t(subgraph_id)];
    if (subgraph && subgraph->is_same_or_nested_in(this)) visit_subgraph(*subgraph);
  };
  visit_if_nested(tensor->first_binding_subgraph_id_);
  for (size_t i = 0; i < tensor->other_binding_subgraph_ids_->size(); ++i)
    visit_if_nested((*tensor->other_binding_subgraph_ids_)[i]);
}

void Subgraph::replace_uses(const Tensor* old, Tensor* replacement) {
  for_each_subgraph_using(old, [&](Subgraph& subgraph) {
    for (Operation* user : subgraph.users_of(old).to_vector()) user->rebind_inputs(old, replacement);
  });
}

void Subgraph::replace_operands(Tensor* old, Tensor* replacement) {
  replace_uses(old, replacement);
  for_each_subgraph_using(old, [&](Subgraph& subgraph) {
    for (Operation* producer : subgraph.producers_of(old).to_vector()) producer->rebind_outputs(old, replacement);
  });
}

void Subgraph::replace_tensor(Tensor* old, Tensor* replacement) {
  replace_operands(old, replacement);
  for_each_subgraph_using(old, [&](Subgraph& subgraph) {
    if (subgraph.outputs.erase(old)) subgraph.outputs.insert(replacement);
  });
}

// Moves operations from the parent to this subgraph, with their results and the subgraphs that they execute. The
// operations must belong to the parent.
void Subgraph::move_operations(const OperationSet& ops) {
  for (Operation* op : ops) {
    // The results move, too. Outputs of the parent, and tensors that don't belong to it, are also used elsewhere, so
    // they become outputs of this subgraph.
    for (const auto& [name, tensor] : op->outputs()) {
      if (owns(tensor)) continue;
      const bool is_owned_by_parent = parent->owns(static_cast<Tensor*>(tensor));
      const bool is_used_outside = !is_owned_by_parent || parent->outputs.contains(tensor);
      if (is_used_outside) outputs.insert(tensor);
      if (is_owned_by_parent) adopt_tensor(tensor);
    }
    for (const Operation::NestedSubgraph& nested : op->nested_subgraphs()) nested.subgraph->parent = this;
    add_operation(parent->remove_operation(op));
  }
  // Moves all child subgraphs in one pass, since there may be thousands. If the allocation fails, no subgraph has
  // moved.
  auto& siblings = parent->children;
  const auto stays_in_parent = [&](const auto& child) { return child->parent == parent; };
  const auto moved_subgraphs = std::ranges::stable_partition(siblings, stays_in_parent);
  children.insert(children.end(), std::move_iterator(moved_subgraphs.begin()),
                  std::move_iterator(moved_subgraphs.end()));
  siblings.erase(moved_subgraphs.begin(), moved_subgraphs.end());
}

void Subgraph::adopt_subgraph(Subgraph* subgraph) {
  auto& siblings = subgraph->parent->children;
  const auto moved_subgraph =
      std::find_if(siblings.begin(), siblings.end(), [&](const auto& child) { return child.get() == subgraph; });
  children.push_back(std::move(*moved_subgraph));
  siblings.erase(moved_subgraph);
  subgraph->parent = this;
}

void Subgraph::remove_child(Subgraph* child) {
  std::erase_if(children, [&](const auto& subgraph) { return subgraph.get() == child; });
}

// --- Queries ----------------------------------------------------------------------------------------

bool Subgraph::is_visible_outside(const Tensor* tensor) const {
  if (tensor->owner != this || outputs.contains(const_cast<Tensor*>(tensor))) return true;
  // A `subgraph_outputs_sink` operation reads the results of a loop's body, which the loop accesses by address.
  const auto reads_subgraph_output = [](const Operation* user) { return user->kind == "subgraph_outputs_sink"; };
  return parent && std::ranges::any_of(users_of(tensor), reads_subgraph_output);
}

bool Subgraph::is_private(const Tensor* tensor) const {
  const int32_t first_subgraph_id = tensor->first_binding_subgraph_id_;        // -1 if no operation uses the tensor
  const bool is_used_in_other_subgraphs = (first_subgraph_id != id && first_subgraph_id != -1) ||
                                          !tensor->other_binding_subgraph_ids_->empty();
  return !is_used_in_other_subgraphs && !is_visible_outside(tensor) && !storage_root(tensor)->is_function_output;
}

Operation* Subgraph::find_sole_producer(const Tensor* tensor) const {
  const OperationList& producers = producers_of(tensor);
  return producers.has_exactly(1) ? producers.front() : nullptr;
}

Operation* Subgraph::unique_producer_of(const Tensor* tensor) const {
  Operation* unique_producer = nullptr;
  for (const Subgraph* subgraph = this; subgraph; subgraph = subgraph->parent) {
    const OperationList& producers = subgraph->producers_of(tensor);
    if (producers.empty()) continue;
    if (unique_producer || !producers.has_exactly(1)) return nullptr;
    unique_producer = producers.front();
  }
  return unique_producer;
}

std::vector<Operation*> Subgraph::find_users_and_producers(const Tensor* tensor) const {
  std::vector<Operation*> result;
  for_each_subgraph_using(tensor, [&](const Subgraph& subgraph) {
    for (Operation* user : subgraph.users_of(tensor)) result.push_back(user);
    for (Operation* producer : subgraph.producers_of(tensor)) result.push_back(producer);
  });
  return result;
}

std::vector<Operation*> Subgraph::unordered_operations() const {
  std::vector<Operation*> result;
  result.reserve(owned_operations_.size());
  for (const auto& op : owned_operations_) result.push_back(op.get());
  return result;
}

std::vector<Tensor*> Subgraph::tensors_sorted_by_id() const {
  std::vector<Tensor*> sorted;
  for (const auto& tensor : tensors) sorted.push_back(tensor.get());
  std::sort(sorted.begin(), sorted.end(), TensorById{});
  return sorted;
}

size_t Subgraph::total_tensor_count() const {
  size_t count = 0;
  visit_subgraphs_post_order(*this, [&](const Subgraph& subgraph) {
    count += subgraph.tensors.size();
    return true;
  });
  return count;
}

// Whether an operation of this subgraph, or of a subgraph nested in it, has an operand with dynamic sizes.
bool Subgraph::has_dynamic_shapes() const {
  const auto has_dynamic_operand_shape = [](const Operation* op) {
    const auto is_dynamic = [](const auto& entry) { return entry.second->has_dynamic_shape(); };
    return std::any_of(op->inputs().begin(), op->inputs().end(), is_dynamic) ||
           std::any_of(op->outputs().begin(), op->outputs().end(), is_dynamic);
  };
  bool found_dynamic_shape = false;
  visit_subgraphs_post_order(*this, [&](const Subgraph& subgraph) {
    found_dynamic_shape = subgraph.visit_operations(has_dynamic_operand_shape) != 0;
    return !found_dynamic_shape;                       // stop at the first one
  });
  return found_dynamic_shape;
}

// Returns the tensors of other subgraphs that this subgraph needs: those that its operations read, except constants,
// and those that are its outputs. Branches and loop bodies use tensors of the enclosing subgraph in this way.
TensorSet Subgraph::captured_tensors() const {
  TensorSet captured;
  const auto add_if_captured = [&](Tensor* tensor) {
    if (!tensor->is_constant() && !owns(tensor)) captured.insert(tensor);
  };
  visit_operations([&](const Operation* op) {
    for (const auto& [name, tensor] : op->inputs()) add_if_captured(tensor);
    for (Tensor* tensor : op->control_dependencies()) add_if_captured(tensor);
    return 0;
  });
  for (Tensor* output : outputs)
    if (!owns(output)) captured.insert(output);
  return captured;
}

// Collects the tensors that operations use. Adds each of them only once.
class Subgraph::StorageCollector {
 public:
  explicit StorageCollector(Program& program) : traversal_id_(++program.last_traversal_id_) {}

  // Adds the tensors that an operation uses to the summary: constants, and tensors that need memory. For a view, the
  // tensor that owns the memory is added. Each tensor is added only once. `unit` is the processing unit for which the
  // operation is compiled, and determines its scratch memory.
  void add_operation(const Operation& op, TargetUnit unit) {
    for (const auto& [name, tensor] : op.inputs()) {
      Tensor* const target = tensor->view_target_or_self();
      if (!target->is_constant()) add_storage_root(tensor);
      else if (is_first_visit(target)) summary_.constants.push_back(target);
      if (tensor->has_dynamic_shape()) summary_.has_dynamic_shapes = true;
    }
    for (const auto& [name, tensor] : op.outputs()) {
      add_storage_root(tensor);
      if (tensor->has_dynamic_shape()) summary_.has_dynamic_shapes = true;
    }
    // Other tensors whose memory the operation uses, such as the workspace of a loop.
    for (Tensor* tensor : op.extra_dependencies()) add_storage_root(tensor);
    summary_.max_scratch_bytes = std::max(summary_.max_scratch_bytes, op.get_scratch_size(unit));
  }

  StorageSummary finish() {
    std::sort(ids_and_roots_.begin(), ids_and_roots_.end());
    for (const auto& [id, tensor] : ids_and_roots_) summary_.storage_roots.push_back(tensor);
    return std::move(summary_);
  }

 private:
  void add_storage_root(Tensor* tensor) {
    Tensor* const root = storage_root(tensor);
    if (!root->is_constant() && is_first_visit(root)) ids_and_roots_.emplace_back(root->id, root);
  }

  bool is_first_visit(Tensor* tensor) const {
    const bool was_visited = tensor->last_traversal_id_ == traversal_id_;
    tensor->last_traversal_id_ = traversal_id_;
    return !was_visited;
  }

  const uint32_t traversal_id_;
  StorageSummary summary_;
  std::vector<std::pair<int64_t, Tensor*>> ids_and_roots_;     // with ids, so that sorting doesn't read the tensors
};

Subgraph::StorageSummary Subgraph::summarize_storage() const {
  StorageCollector collector(*program_);
  visit_subgraphs_pre_order(*this, [&](const Subgraph& subgraph) {
    for (const Operation* op : PrefetchedList(subgraph.operations))
      collector.add_operation(*op, subgraph.target_unit_of(op));
    return true;
  });
  return collector.finish();
}

TargetUnit Subgraph::target_unit_of(const Operation* op) const {
  if (!owns(op) || op->target_unit == TargetUnit::None) throw_key_not_found();
  return op->target_unit;
}

void Subgraph::report_message(uint32_t level, const std::string& location, const std::string& text,
                              uint64_t qef_op_id) const {
  const bool belongs_to_operation = qef_op_id != ~uint64_t{0};
  const bool is_failure = level == unsupported || level == error;
  if (program_->validation_mode && belongs_to_operation && is_failure) {
    function_->op_messages[qef_op_id] += text;
    return;
  }
  options()->report(level, text.c_str(), location.empty() ? nullptr : location.c_str());
}

}  // namespace velt::graph_compiler
