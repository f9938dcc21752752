// Copies that passes and rewrites put between tensors.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

// Inserts a copy, or a cast when the types differ.
struct CopyDescription { std::string kind, type, location; };
Operation* insert_copy(Subgraph& subgraph, const CopyDescription& description, Tensor* input, Tensor* output);

// The same elements with other dimensions of size 1, and the copy between the two, which shares memory and takes its
// place in the model from `op`. The copy reads the new tensor when `from_new`, else writes it.
Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool from_new);

}  // namespace velt::graph_compiler
