#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <utility>

namespace velt::graph_compiler {

Subgraph::Subgraph(Subgraph* parent) : Subgraph(parent->function_, parent->program_) { this->parent = parent; }

Subgraph::Subgraph(Function* function, Program* program)
    : id(program->next_subgraph_id++), program_(program), function_(function) {
  program->blocks_.push_back(this);
}

Subgraph::~Subgraph() {
  clear();
  program_->blocks_[size_t(id)] = nullptr;
}

// Blocks may nest deeply: they are taken apart one by one, the inner ones first, not by recursion. This takes no
// memory, which may have run out: perhaps while blocks moved, so that some name a parent that doesn't hold them yet.
void Subgraph::clear() {
  for (Subgraph* block = this; block != this || !children.empty();) {
    if (block->children.empty()) {
      block = block->parent;
      block->children.pop_back();
    } else {
      Subgraph* const inner = block->children.back().get();
      inner->parent = block;
      block = inner;
    }
  }
  outputs.clear();
  operations.clear();
  // They were made side by side, and go side by side: so each part of the memory is read once.
  for (size_t i = 0, t = 0; i < owned_.size(); ++i) {
    owned_[i] = nullptr;
    for (const size_t end = tensors.size() * (i + 1) / owned_.size(); t < end; ++t) tensors[t] = nullptr;
  }
  owned_.clear();
  tensors.clear();
  dag.foreign_.clear();
}

bool Subgraph::is_inside(const Subgraph* block) const {
  const Subgraph* around = this;
  while (around && around != block) around = around->parent;
  return around;
}

// --- Tensors ----------------------------------------------------------------------------------------

Tensor* Subgraph::add_tensor(std::unique_ptr<Tensor> tensor) {
  tensor->owner = this;
  if (tensor->id == -1) tensor->id = program_->next_tensor_id++;
  tensor->slot_ = static_cast<uint32_t>(tensors.size());
  return tensors.emplace_back(std::move(tensor)).get();
}

std::unique_ptr<Tensor> Subgraph::release_tensor(Tensor* tensor) {
  assert(owns(tensor));
  std::unique_ptr<Tensor> released = std::move(tensors[tensor->slot_]);
  if (tensors.back()) {                            // it was not the last one
    tensors.back()->slot_ = tensor->slot_;
    tensors[tensor->slot_] = std::move(tensors.back());
  }
  tensors.pop_back();
  tensor->owner = nullptr;
  tensor->slot_ = Tensor::nowhere;
  return released;
}

Tensor* Subgraph::adopt_tensor(Tensor* tensor) { return add_tensor(parent->release_tensor(tensor)); }

bool Subgraph::owns(const Tensor* tensor) const { return tensor->owner == this && tensor->slot_ != Tensor::nowhere; }

// --- Operations -------------------------------------------------------------------------------------

Operation* Subgraph::add_operation(std::unique_ptr<Operation> op) {
  const int64_t id = op->id == -1 ? program_->next_operation_id++ : op->id;
  return add_operation_with_id(std::move(op), id);
}

Operation* Subgraph::add_operation_with_id(std::unique_ptr<Operation> op, int64_t id) {
  op->owner = this;
  op->id = id;
  if (op->qef_op_id == ~uint64_t{0}) op->qef_op_id = program_->validated_op_id;
  op->slot_ = static_cast<uint32_t>(owned_.size());
  dag.add_operation(op.get());
  return owned_.emplace_back(std::move(op)).get();
}

std::unique_ptr<Operation> Subgraph::remove_operation(Operation* op) {
  if (!owns(op)) return nullptr;
  dag.remove_operation(op);
  std::unique_ptr<Operation> removed = std::move(owned_[op->slot_]);
  if (op->slot_ + 1 != owned_.size()) {
    owned_.back()->slot_ = op->slot_;
    owned_[op->slot_] = std::move(owned_.back());
  }
  owned_.pop_back();
  op->slot_ = Operation::nowhere;
  return removed;
}

void Subgraph::drop_operation(Operation* op) { program_->retire(remove_operation(op)); }

Operation* Subgraph::replace_operation(Operation* old, std::unique_ptr<Operation> op) {
  drop_operation(old);
  return add_operation_with_id(std::move(op), old->id);
}

void Subgraph::take_over_output(Tensor* tensor, Operation* op, std::string_view output) {
  if (Operation* producer = sole_producer_of(tensor)) producer->rebind_outputs(tensor, add_tensor(tensor->clone()));
  op->set_output(output, tensor);
}

// Itself and nested blocks; blocks that bind the tensor no longer may be among them.
template <class F> void Subgraph::for_each_block_binding(const Tensor* tensor, F&& f) const {
  const auto visit = [&](int32_t id) {
    Subgraph* block = id < 0 ? nullptr : program_->blocks_[size_t(id)];
    if (block && block->is_inside(this)) f(*block);
  };
  visit(tensor->bound_first_);
  for (size_t i = 0; i < tensor->bound_later_->size(); ++i) visit((*tensor->bound_later_)[i]);
}

void Subgraph::replace_uses(const Tensor* old, Tensor* with) {
  for_each_block_binding(old, [&](Subgraph& block) {
    for (Operation* user : block.users_of(old).snapshot()) user->rebind_inputs(old, with);
  });
}

void Subgraph::replace_tensor(Tensor* old, Tensor* with, bool update_outputs) {
  replace_uses(old, with);
  for_each_block_binding(old, [&](Subgraph& block) {
    for (Operation* producer : block.producers_of(old).snapshot()) producer->rebind_outputs(old, with);
    if (update_outputs && block.outputs.erase(old)) block.outputs.insert(with);
  });
}

void Subgraph::move_operations(const OperationSet& ops) {
  for (Operation* op : ops) {
    for (const auto& [name, tensor] : op->outputs()) {
      if (owns(tensor)) continue;
      const bool parents = parent->owns(static_cast<Tensor*>(tensor));
      if (!parents || parent->outputs.contains(tensor)) outputs.insert(tensor);
      if (parents) adopt_tensor(tensor);
    }
    for (const Operation::Carried& carried : op->carried_tensors()) carried.subgraph->parent = this;
    add_operation(parent->remove_operation(op));
  }
  // All blocks at once: there may be thousands, and without memory for them none leaves.
  const auto left =
      std::ranges::stable_partition(parent->children, [&](const auto& child) { return child->parent == parent; });
  children.insert(children.end(), std::move_iterator(left.begin()), std::move_iterator(left.end()));
  parent->children.erase(left.begin(), left.end());
}

void Subgraph::adopt_block(Subgraph* block) {
  auto& siblings = block->parent->children;
  const auto found =
      std::find_if(siblings.begin(), siblings.end(), [&](const auto& child) { return child.get() == block; });
  children.push_back(std::move(*found));
  siblings.erase(found);
  block->parent = this;
}

void Subgraph::remove_child(Subgraph* child) {
  std::erase_if(children, [&](const auto& block) { return block.get() == child; });
}

// --- Questions --------------------------------------------------------------------------------------

bool Subgraph::hands_on(const Tensor* tensor) const {
  if (tensor->owner != this || outputs.contains(const_cast<Tensor*>(tensor))) return true;
  // A loop knows the results of its blocks by their address.
  const auto closes_block = [](const Operation* user) { return user->kind == "subgraph_outputs_sink"; };
  return parent && std::ranges::any_of(users_of(tensor), closes_block);
}

bool Subgraph::keeps_to_itself(const Tensor* tensor) const {
  const bool bound_elsewhere =
      (tensor->bound_first_ != id && tensor->bound_first_ != -1) || !tensor->bound_later_->empty();
  return !bound_elsewhere && !hands_on(tensor) && !storage_root(tensor)->is_function_output;
}

Operation* Subgraph::sole_producer_of(const Tensor* tensor) const {
  const OperationList& producers = producers_of(tensor);
  return producers.has(1) ? producers.front() : nullptr;
}

Operation* Subgraph::unique_producer_of(const Tensor* tensor) const {
  Operation* unique = nullptr;
  for (const Subgraph* block = this; block; block = block->parent) {
    const OperationList& producers = block->producers_of(tensor);
    if (producers.empty()) continue;
    if (unique || !producers.has(1)) return nullptr;
    unique = producers.front();
  }
  return unique;
}

std::vector<Operation*> Subgraph::bound_by(const Tensor* tensor) const {
  std::vector<Operation*> all;
  for_each_block_binding(tensor, [&](const Subgraph& block) {
    all.insert(all.end(), block.users_of(tensor).begin(), block.users_of(tensor).end());
    all.insert(all.end(), block.producers_of(tensor).begin(), block.producers_of(tensor).end());
  });
  return all;
}

std::vector<Operation*> Subgraph::all_operations() const {
  std::vector<Operation*> all;
  all.reserve(owned_.size());
  for (const auto& op : owned_) all.push_back(op.get());
  return all;
}

std::vector<Tensor*> Subgraph::tensors_by_id() const {
  std::vector<Tensor*> sorted;
  for (const auto& tensor : tensors) sorted.push_back(tensor.get());
  std::sort(sorted.begin(), sorted.end(), TensorById{});
  return sorted;
}

size_t Subgraph::total_tensor_count() const {
  size_t count = 0;
  post_order(*this, [&](const Subgraph& block) { count += block.tensors.size(); return true; });
  return count;
}

bool Subgraph::has_dynamic_shapes() const {
  const auto dynamic = [](const auto& entry) { return entry.second->has_dynamic_shape(); };
  bool found = false;
  post_order(*this, [&](const Subgraph& block) {
    found = block.visit_operations([&](const Operation* op) {
      return std::any_of(op->inputs().begin(), op->inputs().end(), dynamic) ||
             std::any_of(op->outputs().begin(), op->outputs().end(), dynamic);
    });
    return !found;
  });
  return found;
}

TensorSet Subgraph::captured_tensors(bool include_constants) const {
  TensorSet captured;
  visit_operations([&](const Operation* op) {
    const auto capture = [&](Tensor* tensor) {
      if ((include_constants || !tensor->is_constant()) && !owns(tensor)) captured.insert(tensor);
    };
    for (const auto& [name, tensor] : op->inputs()) capture(tensor);
    for (Tensor* tensor : op->order_after()) capture(tensor);
    return 0;
  });
  for (Tensor* output : outputs)
    if (!owns(output)) captured.insert(output);
  return captured;
}

Subgraph::Contents Subgraph::contents() const {
  Contents found;
  std::vector<std::pair<int64_t, Tensor*>> others;
  const uint32_t mark = ++program_->marks_;
  const auto is_new = [&](Tensor* root) { return std::exchange(root->mark_, mark) != mark; };
  const auto add = [&](Tensor* tensor) {
    if (Tensor* root = storage_root(tensor); !root->is_constant() && is_new(root)) others.emplace_back(root->id, root);
  };
  pre_order(*this, [&](const Subgraph& block) {
    for (Operation* op : FetchedAhead(block.operations)) {
      for (const auto& [name, tensor] : op->inputs()) {
        if (Tensor* base = tensor->base(); !base->is_constant()) add(tensor);
        else if (is_new(base)) found.constants.push_back(base);
        found.has_dynamic_shapes = found.has_dynamic_shapes || tensor->has_dynamic_shape();
      }
      for (const auto& [name, tensor] : op->outputs()) {
        add(tensor);
        found.has_dynamic_shapes = found.has_dynamic_shapes || tensor->has_dynamic_shape();
      }
      for (Tensor* tensor : op->extra_dependencies()) add(tensor);
      found.max_scratch = std::max(found.max_scratch, op->get_scratch_size(block.target_unit_of(op)));
    }
    return true;
  });
  std::sort(others.begin(), others.end());
  for (const auto& [id, tensor] : others) found.others.push_back(tensor);
  return found;
}

TargetUnit Subgraph::target_unit_of(const Operation* op) const {
  if (!owns(op) || op->target_unit == TargetUnit::None) throw_key_not_found();
  return op->target_unit;
}

void Subgraph::report_message(uint32_t level, const std::string& location, const std::string& text,
                              uint64_t qef_op_id) const {
  if (program_->validation_mode && qef_op_id != ~uint64_t{0} && (level == unsupported || level == error)) {
    function_->op_messages[qef_op_id] += text;
    return;
  }
  options()->report(level, text.c_str(), location.empty() ? nullptr : location.c_str());
}

}  // namespace velt::graph_compiler
