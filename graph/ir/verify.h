// The one check of a serialized graph that may come from anybody.
#pragma once

#include "graph/ir/graph_view.h"

#include <optional>

namespace velt {

struct TensorShape;

// The first record that breaks a rule: its kind and its index.
struct ImageFault { const char* record_kind; uint64_t index; };

// One linear pass over the records behind `view`'s sections; tensor data is not touched. What passes can be
// read, queried, printed and executed through the accessors without a further check. Notes in the view where
// the constants end. An image that the compiler is still planning has no workspace sizes yet.
std::optional<ImageFault> verify_image(GraphView& view, bool allow_incomplete);

// Only functions, their arguments and what belongs to them, for a caller that asks for nothing else.
std::optional<ImageFault> verify_arguments(GraphView& view);

// Whether a memory could hold the tensor if sizes that are 0 or unknown were 1. What is computed from longer sizes and
// strides overflows, even where a tensor turns out to be empty.
bool has_addressable_size(const TensorShape& shape);

}  // namespace velt
