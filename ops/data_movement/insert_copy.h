// Functions with which passes and rewrites insert copies.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

// Inserts a copy between tensors of any layouts, or a cast if the types differ. Returns the operation that writes the
// output.
struct copy_description { std::string kind, type, location; };
Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output);

// Adds a tensor with the elements of `tensor` and another shape, which may only differ by dimensions of size 1, and a
// copy between both. The copy reads the new tensor if `reads_new_tensor`, and writes it otherwise. It costs nothing,
// since both share their memory. Messages give the location of `op` in the model.
Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool reads_new_tensor);

}  // namespace velt::graph_compiler
