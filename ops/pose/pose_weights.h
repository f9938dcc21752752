// Creates the constant that contains all weights of the pose network in a graph.
#pragma once

#include "graph/compiler/tensor.h"
#include "ops/pose/pose_net.h"

namespace velt::graph_compiler {

// Returns a constant with all weights of the network. `tensors` must have the order of `pose_tensors`. The data of the
// constant is computed from them when the graph is written.
std::unique_ptr<TensorConstant> make_pose_weights(const pose_sizes& sizes,
                                                  std::vector<ConstantSource::pointer> tensors, bool has_vxa_marker);

}  // namespace velt::graph_compiler
