// Functions that insert copy operations into the compiler's graph.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

// Inserts a copy from `input` to `output` into the graph, or a cast if their types differ. Their memory layouts may
// differ, too. Returns the operation that writes `output`. `description` has the kind, type and location of the new
// operation.
struct copy_description { std::string kind, type, location; };
Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output);

// Adds a tensor that has the elements of `tensor` in another shape, and a copy between the two tensors. The shapes may
// only differ by dimensions of size 1. If `new_tensor_is_input`, the copy reads the new tensor and writes `tensor`.
// Otherwise it is the other way round. The copy takes no time when the graph runs, since both tensors share memory.
// Messages name the location of `op` in the model.
Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool new_tensor_is_input);

}  // namespace velt::graph_compiler
