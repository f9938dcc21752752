// Sizes of tensors that a model picks out of their shapes: who needs them can ask the tensors themselves.
#pragma once

#include "graph/compiler/subgraph.h"

#include <optional>

namespace velt::graph_compiler {

// A tensor, and an int32 with the number of one of its dimensions.
struct picked_size { Tensor *measured, *index; };

// What lies behind a value that an operation gathers from a shape; nothing for others.
std::optional<picked_size> find_picked_size(const Tensor* value);

}  // namespace velt::graph_compiler
