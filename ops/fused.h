// What stands as `join` in the rows of kernels, see graph/ir/kernel_row.h.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

using following_operations = std::span<const IR::SerializedOperationV3>;
size_t run_fused_arithmetic(const OpCall& call, following_operations behind);
// Whether that is worth asking.
bool may_fuse_arithmetic(const OpCall& call, following_operations behind);
size_t run_fused_attention(const OpCall& call, following_operations behind);
// What stands as `plan_fused`.
FusedMemory plan_fused_attention(const GraphInternal& context, following_operations operations);
size_t run_fused_convolution(const OpCall& call, following_operations behind);
size_t run_fused_copies(const OpCall& call, following_operations behind);
size_t run_fused_expansion(const OpCall& call, following_operations behind);
size_t run_fused_dequantization(const OpCall& call, following_operations behind);
size_t run_fused_permutation(const OpCall& call, following_operations behind);

}  // namespace velt
