// Recognizes values that a model computes with `shape` and `gather`, and which are the size of a tensor. Operations
// that need such a value can read it from the tensor directly, so that `shape` and `gather` become dead.
#pragma once

#include "graph/compiler/subgraph.h"

#include <optional>

namespace velt::graph_compiler {

// A reference to a size of a tensor: the size of `tensor` in dimension `index`. `index` is an int32 tensor with one
// element.
struct shape_element { Tensor *tensor, *index; };

// Finds out which size of which tensor `value` contains. Returns nullopt if `value` isn't gathered from a shape, or if
// `shape` and `gather` are in another block than `block`. The enclosing blocks wouldn't know then that this block uses
// the tensor.
std::optional<shape_element> find_shape_element(const Subgraph& block, const Tensor* value);

}  // namespace velt::graph_compiler
