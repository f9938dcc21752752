// Finds sizes of tensors that a model computes with `shape` and `gather`. Operations that need such a size can read it
// from the tensor directly, so that `shape` and `gather` become dead.
#pragma once

#include "graph/compiler/subgraph.h"

#include <optional>

namespace velt::graph_compiler {

// The size of `tensor` in dimension `index`. `index` is an int32 tensor with one element.
struct shape_element { Tensor *tensor, *index; };

// Returns the size of a tensor that `value` contains. Returns nullopt if `value` isn't gathered from a shape, or if
// `shape` and `gather` are in another block. In that case, the enclosing blocks wouldn't know that this block uses the
// tensor.
std::optional<shape_element> find_shape_element(const Subgraph& block, const Tensor* value);

}  // namespace velt::graph_compiler
