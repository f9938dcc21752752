// Models compute with sizes by gathering them from a tensor's shape. An operation that needs such a size can take it
// from the tensor itself, which spares the computation.
#pragma once

#include "graph/compiler/subgraph.h"

#include <optional>

namespace velt::graph_compiler {

// A tensor, and an int32 with the number of one of its dimensions.
struct picked_size { Tensor *measured, *index; };

// Which size of which tensor a value is; nothing for values that the block doesn't gather from a shape itself. The
// blocks around it wouldn't know that it reads that tensor.
std::optional<picked_size> find_picked_size(const Subgraph& block, const Tensor* value);

}  // namespace velt::graph_compiler
