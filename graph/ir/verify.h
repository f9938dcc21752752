// Verifies serialized graphs, which needn't be trusted.
#pragma once

#include "graph/ir/graph_view.h"

#include <optional>

namespace velt {

struct TensorShape;

// The first invalid record of a graph: its kind, for messages, and its index among those.
struct ImageFault { const char* record_kind; uint64_t index; };

// Checks all records in one linear pass, but not the data of tensors. A graph that passes can be read, queried, printed
// and executed without further checks. Sets `view.weights_size_needed`. Returns the first fault, or nullopt.
// `allow_incomplete`: the compiler hasn't planned the memory yet, so the graph has no workspace sizes.
std::optional<ImageFault> verify_image(GraphView& view, bool allow_incomplete);

// Checks only functions and their arguments, names and shape hints.
std::optional<ImageFault> verify_arguments(GraphView& view);

// Whether a tensor would fit into memory if its sizes that are 0 or unknown were 1. Kernels multiply sizes and strides
// before they find out that a tensor is empty, and larger ones would overflow.
bool has_addressable_size(const TensorShape& shape);

}  // namespace velt
