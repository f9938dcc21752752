// The pose network in a graph: one operation, and one constant that holds all of its tensors.
#pragma once

#include "graph/compiler/tensor.h"
#include "ops/pose/pose_net.h"

namespace velt::graph_compiler {

// Made of the sixteen tensors when it is written.
std::unique_ptr<TensorConstant> make_pose_weights(const pose_sizes& sizes,
                                                  std::vector<ConstantSource::pointer> tensors, bool is_marked);

}  // namespace velt::graph_compiler
