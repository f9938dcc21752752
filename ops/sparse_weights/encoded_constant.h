// Constant weights of a graph that were pruned become a block that holds only the others.
#pragma once

#include "graph/compiler/rewrite.h"

#include <string>
#include <vector>

namespace velt::graph_compiler {

// Whether the model says so; the weights may be dense all the same.
bool are_pruned(const Tensor& weights);

// A constant with the bytes of a block, which lies where the dense weights would.
std::unique_ptr<TensorConstant> make_encoded_constant(const TensorConstant& dense, std::string name,
                                                      std::vector<std::byte> block);

}  // namespace velt::graph_compiler
