// What stands as `join` in the rows of kernels, see graph/ir/kernel_row.h.
#pragma once

#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

using FollowingOperations = std::span<const IR::SerializedOperationV3>;
size_t run_joined_attention(const OpCall& call, FollowingOperations behind);
size_t run_joined_convolution(const OpCall& call, FollowingOperations behind);
size_t run_joined_copies(const OpCall& call, FollowingOperations behind);
size_t run_joined_expansion(const OpCall& call, FollowingOperations behind);
size_t run_joined_dequantization(const OpCall& call, FollowingOperations behind);

}  // namespace velt
