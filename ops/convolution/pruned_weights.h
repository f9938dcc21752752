// Convolutions with constant weights that were pruned.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// Returns the encoded weights without their zeros; nothing if there are so few zeros that the dense layer is faster.
std::vector<std::byte> encode_pruned_weights(const conv& op);
conv_sparse_params make_pruned_record(const conv& op);

}  // namespace velt::graph_compiler::op
