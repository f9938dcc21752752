// Verifies serialized graphs from untrusted sources.
#pragma once

#include "graph/ir/graph_view.h"

#include <optional>

namespace velt {

struct TensorShape;

// Alignment of the persistent memory of each function, in bytes. A context stores that of all functions in one block.
inline constexpr uint64_t persistent_alignment = 256;

// The first invalid record of a graph: the kind of record, for error messages, and its index among records of this
// kind.
struct InvalidRecord { const char* record_kind; uint64_t index; };

// Checks all records of a graph in one linear pass, but not the data of tensors. Returns the first invalid record, or
// nullopt. If there is none, the graph can be read, queried, printed and executed without further checks. Also sets
// `view.weights_size_needed`. `allow_incomplete` accepts graphs without workspace sizes, whose memory the compiler
// hasn't planned yet.
std::optional<InvalidRecord> verify_graph(GraphView& view, bool allow_incomplete);

// Only checks functions, their arguments, names and shape hints. Returns the first invalid record, or nullopt.
std::optional<InvalidRecord> verify_arguments(GraphView& view);

// Whether the size of a tensor can be computed without overflow. Sizes that are 0 or unknown count as 1, because
// kernels multiply sizes and strides before they find out that a tensor is empty.
bool has_addressable_size(const TensorShape& shape);

}  // namespace velt
