// Replaces constant weights of pruned models by encoded ones, so that graphs only store nonzero weights.
#pragma once

#include "graph/compiler/rewrite.h"

#include <string>
#include <vector>

namespace velt::graph_compiler {

// Returns whether the model marks the weights as pruned, which means that most of them are 0. They may still be stored
// as a dense tensor.
bool are_marked_as_pruned(const Tensor& weights);

// Returns a constant with the encoded weights in `buffer`. It replaces the constant `dense`.
std::unique_ptr<TensorConstant> make_encoded_constant(const TensorConstant& dense, std::string name,
                                                      std::vector<std::byte> buffer);

}  // namespace velt::graph_compiler
