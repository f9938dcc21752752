// Models compute with sizes that they gather from the shape of a tensor. Operations that need such a size can read it
// from the tensor directly, so that shape and gather aren't needed.
#pragma once

#include "graph/compiler/subgraph.h"

#include <optional>

namespace velt::graph_compiler {

// Size number `index` of a tensor. The index is an int32 tensor.
struct picked_size { Tensor *tensor, *index; };

// Returns the size that `value` was gathered from. Returns nullopt if it is none, or if shape and gather are in another
// block: the enclosing blocks wouldn't know that this one uses the tensor.
std::optional<picked_size> find_picked_size(const Subgraph& block, const Tensor* value);

}  // namespace velt::graph_compiler
