// Convolutions whose constant weights were pruned.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// The block, or nothing: weights that only carry the mark, and are as dense as others, stay as they are.
std::vector<std::byte> encode_pruned_weights(const conv& op);
conv_sparse_params make_pruned_record(const conv& op);

}  // namespace velt::graph_compiler::op
