// What stands as `join` in the rows of kernels, see graph/ir/kernel_row.h.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

using following_operations = std::span<const IR::SerializedOperationV3>;
size_t run_joined_arithmetic(const OpCall& call, following_operations behind);
// Whether that is worth asking.
bool may_join_arithmetic(const OpCall& call, following_operations behind);
size_t run_joined_attention(const OpCall& call, following_operations behind);
// What stands as `plan_join`.
JoinedRoom plan_joined_attention(const GraphInternal& context, following_operations operations);
size_t run_joined_convolution(const OpCall& call, following_operations behind);
size_t run_joined_copies(const OpCall& call, following_operations behind);
size_t run_joined_expansion(const OpCall& call, following_operations behind);
size_t run_joined_dequantization(const OpCall& call, following_operations behind);
size_t run_joined_permutation(const OpCall& call, following_operations behind);

}  // namespace velt
