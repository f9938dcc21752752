/*
 * Resolves tensor names while a model's blocks are read, and keeps each block's name table in step
 * with its subgraph. A lookup starts in the table of the current block and walks outwards through
 * the parent links. Renaming a tensor or moving it to the parent is a release followed by an add,
 * so both structures are updated each time.
 */
#include "frontend/context.h"

#include "platform/process_lock.h"

namespace velt::graph_compiler {

// Ends only at a match or a free slot, so the table must never be full. With 16 slots, the probe
// wraps from slot 15 to (15 + 1) & 15 = 0.
size_t TensorNames::find_slot(uint32_t hash, std::string_view name) const {
  const size_t index_mask = slots_.size() - 1;
  for (size_t i = hash & index_mask;; i = (i + 1) & index_mask) {
    const Slot& slot = slots_[i];
    if (slot.is_free()) return i;
    if (slot.hash != hash) continue;
    const Tensor* tensor = tensors_[slot.tensor_index];
    // The slot of a removed tensor stays occupied, because freeing it would cut the probe chain
    // and hide names stored behind it.
    const bool is_removed = !tensor;
    if (!is_removed && tensor->unversioned_name() == name) return i;
  }
}

Tensor* TensorNames::find(std::string_view name) const {
  const Slot& slot = slots_[find_slot(nonzero_hash(name), name)];
  return slot.is_free() ? nullptr : tensors_[slot.tensor_index];
}

void TensorNames::add(Tensor* tensor) {
  // Removed and replaced tensors count too, so this never underestimates the used slots. With 16
  // slots, the eighth tensor still fits (16 > 16 is false), and the ninth doubles the table.
  const bool would_be_half_full = 2 * (tensors_.size() + 1) > slots_.size();
  if (would_be_half_full) double_slot_count();
  const std::string_view name = tensor->unversioned_name();
  const uint32_t hash = nonzero_hash(name);
  slots_[find_slot(hash, name)] = {.hash = hash, .tensor_index = static_cast<uint32_t>(tensors_.size())};
  tensors_.push_back(tensor);
}

void TensorNames::remove(const Tensor* tensor) {
  const std::string_view name = tensor->unversioned_name();
  const Slot& slot = slots_[find_slot(nonzero_hash(name), name)];
  if (!slot.is_free()) tensors_[slot.tensor_index] = nullptr;
}

// Doubles the size of the hash table that finds tensors by name. The table stores indices in `tensors_`, in which
// removed tensors are null. The number of slots is a power of two.
void TensorNames::double_slot_count() {
  std::vector<Slot> old_slots(2 * slots_.size());
  old_slots.swap(slots_);
  const size_t index_mask = slots_.size() - 1;
  for (const Slot& slot : old_slots) {
    // Slots of removed tensors can be dropped here, since all probe chains are rebuilt.
    const bool has_tensor = !slot.is_free() && tensors_[slot.tensor_index];
    if (!has_tensor) continue;
    // Find a free slot by linear probing. All names in the table are different, so they needn't be compared.
    size_t i = slot.hash & index_mask;
    while (!slots_[i].is_free()) i = (i + 1) & index_mask;
    slots_[i] = slot;
  }
}

Tensor* ParserSubgraphContext::find_tensor(std::string_view name) const {
  for (const ParserSubgraphContext* context = this; context; context = context->parent_)
    if (Tensor* tensor = context->tensors_by_name_.find(name)) return tensor;
  return nullptr;
}

Tensor* ParserSubgraphContext::add_tensor(std::unique_ptr<Tensor> tensor) {
  Tensor* added_tensor = subgraph_->add_tensor(std::move(tensor));
  tensors_by_name_.add(added_tensor);
  return added_tensor;
}

std::unique_ptr<Tensor> ParserSubgraphContext::release_tensor(Tensor* tensor) {
  tensors_by_name_.remove(tensor);
  return subgraph_->release_tensor(tensor);
}

Tensor* ParserSubgraphContext::rename_tensor(Tensor* tensor, std::string name) {
  std::unique_ptr<Tensor> released = release_tensor(tensor);
  released->set_name(std::move(name));
  return add_tensor(std::move(released));
}

Tensor* ParserSubgraphContext::hand_tensor_to_parent(Tensor* tensor, std::string name) {
  std::unique_ptr<Tensor> released = release_tensor(tensor);
  released->set_name(std::move(name));
  // Requires a nested context, because `parent_` is null in the outermost one.
  return parent_->add_tensor(std::move(released));
}

ParserSubgraphContext& ParserSubgraphContext::make_child_context() {
  subgraph_->children.push_back(std::make_unique<Subgraph>(subgraph_));
  // A list doesn't move its elements when it grows, so this reference and the `parent_` pointers
  // of deeper contexts stay valid.
  ParserSubgraphContext& child = children_.emplace_back(*subgraph_->children.back());
  child.parent_ = this;
  return child;
}

const std::string& ParseContext::canonical_operator_name(const QEF::IROperation& qef_op) const {
  const auto& canonical_names = opset_of(qef_op).GetReversedOperatorNamesMap();
  const auto found = canonical_names.find(qef_op.GetOperatorName());
  if (found != canonical_names.end()) return found->second;
  return platform::lazy_static<[] { return std::string("not found in reverse map"); }>();
}

}  // namespace velt::graph_compiler
