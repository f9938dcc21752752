// Encodes constant weights that were pruned, so that a graph stores only those that aren't zero.
#pragma once

#include "graph/compiler/rewrite.h"

#include <string>
#include <vector>

namespace velt::graph_compiler {

// Whether the model marks the weights as pruned. They may still be dense.
bool are_pruned(const Tensor& weights);

// Returns a constant with the encoded weights, which replaces the one with the dense weights.
std::unique_ptr<TensorConstant> make_encoded_constant(const TensorConstant& dense, std::string name,
                                                      std::vector<std::byte> buffer);

}  // namespace velt::graph_compiler
