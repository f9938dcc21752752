// Functions that insert copy operations into the compiler's graph.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

// Inserts a copy from `input` to `output` into the graph, or a cast if their types differ. Their memory layouts may
// differ, too. Returns the operation that writes `output`. `description` has the kind, type and location of the new
// operation.
struct copy_description { std::string kind, type, location; };
Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output);

enum class operand_role { input, output };
// Replaces an operand of an operation that needs another shape: adds a tensor that has the elements of `tensor` in this
// shape, and returns it. Also adds a copy, from `tensor` to the new tensor for an input, and from the new tensor to
// `tensor` for an output. The shapes may only differ by dimensions of size 1. The copy takes no time when the graph
// runs, since both tensors share memory. Messages name the location of `op` in the model.
Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, operand_role role, Tensor* tensor, size_list shape,
                          const std::string& name);

}  // namespace velt::graph_compiler
