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

// Whether the function reads or writes a tensor, or a part of it, also outside of `count` operations from `first` on.
bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count);

}  // namespace velt
