// Convolutions whose constant weights were pruned.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// The weights without their zeros, as a block; nothing where so few are zero that the dense layer is faster.
std::vector<std::byte> encode_pruned_weights(const conv& op);
conv_sparse_params make_pruned_record(const conv& op);

}  // namespace velt::graph_compiler::op
