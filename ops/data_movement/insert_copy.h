// Copies that passes and rewrites put between tensors.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

// Inserts a copy, or a cast when the types differ, whatever the layouts of both. Answers the operation that writes the
// output.
struct copy_description { std::string kind, type, location; };
Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output);

// Adds a tensor that has the elements of `tensor` and `shape`, which differs by dimensions of size 1 only, and a copy
// between the two: from the new one to the old one when `from_new`, else the other way. The copy costs nothing, since
// both share their memory. Messages name the place of `op` in the model.
Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool from_new);

}  // namespace velt::graph_compiler
