// Encodes constant convolution weights that are mostly zeros.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// Returns the nonzero weights, encoded for the sparse kernels. Returns an empty vector if the convolution doesn't
// support sparse weights, or has so few zeros that a dense convolution is faster.
std::vector<std::byte> encode_pruned_weights(const conv& op);
conv_sparse_params make_pruned_record(const conv& op);

}  // namespace velt::graph_compiler::op
