/*
 * Keeps the tensors of nested subgraphs findable by name while a graph is built. The subgraph owns
 * a tensor and the context maps its own name to it, so additions, releases and renames go through
 * the context to keep both in step. A lookup climbs from a child to its parents, and the nearest
 * tensor of that name wins.
 */
#include "graph/frontend/context.h"

#include <limits>

namespace velt::graph_compiler {

Tensor* ParserSubgraphContext::find_tensor(std::string_view name) const {
  const std::string key(name);
  for (const ParserSubgraphContext* context = this; context; context = context->parent_)
    if (const auto found = context->names_.find(key); found != context->names_.end()) return found->second;
  return nullptr;
}

Tensor* ParserSubgraphContext::add_tensor(std::unique_ptr<Tensor> tensor) {
  Tensor* added = subgraph_->add_tensor(std::move(tensor));
  // If the name is already in the map, the new tensor takes over its entry.
  return names_[added->own_name()] = added;
}

std::unique_ptr<Tensor> ParserSubgraphContext::release_tensor(Tensor* tensor) {
  names_.erase(tensor->own_name());
  return subgraph_->release_tensor(tensor);
}

Tensor* ParserSubgraphContext::rename_tensor(Tensor* tensor, std::string name) {
  // Release comes before the new name, because the map entry is erased under the name that the
  // tensor has then.
  std::unique_ptr<Tensor> released = release_tensor(tensor);
  released->set_name(std::move(name));
  return add_tensor(std::move(released));
}

Tensor* ParserSubgraphContext::hand_tensor_to_parent(Tensor* tensor, std::string name) {
  std::unique_ptr<Tensor> released = release_tensor(tensor);
  released->set_name(std::move(name));
  // There must be a parent, as parent_ isn't tested.
  return parent_->add_tensor(std::move(released));
}

ParserSubgraphContext& ParserSubgraphContext::make_child_context() {
  subgraph_->children.push_back(std::make_unique<Subgraph>(subgraph_));
  ParserSubgraphContext& child = children_.emplace_back(*subgraph_->children.back());
  child.parent_ = this;
  return child;
}

std::string ParseContext::canonical_operator_name(const QEF::IROperation& operation) const {
  const auto& names = opset_of(operation).GetReversedOperatorNamesMap();
  const auto found = names.find(std::string(operation.GetOperatorName()));
  return found == names.end() ? "not found in reverse map" : found->second;
}

int opset_version(std::string_view name) {
  // "tza17" gives 17. Other names count as newer than all of these, so they pass each check for a
  // minimum version.
  for (const int version : {15, 16, 17, 18})
    if (name == "tza" + std::to_string(version)) return version;
  return std::numeric_limits<int>::max();
}

}  // namespace velt::graph_compiler
