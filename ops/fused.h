// Operations that run fused with the ones after them, if that is faster. Each function is the `run_fused` of a row in a
// table of kernels: see graph/ir/kernel_info.h.
#pragma once

#include "graph/ir/kernel_info.h"
#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

using following_operations = std::span<const IR::SerializedOperationV3>;
size_t run_fused_arithmetic(const OpCall& call, following_operations next_operations);
// Whether `run_fused_arithmetic` is worth a try.
bool may_fuse_arithmetic(const OpCall& call, following_operations next_operations);
size_t run_fused_attention(const OpCall& call, following_operations following_ops);
// The `plan_fused` of attention.
FusedMemory plan_fused_attention(const GraphInternal& context, following_operations operations);
size_t run_fused_convolution(const OpCall& call, following_operations next_operations);
size_t run_fused_copies(const OpCall& call, following_operations following_ops);
size_t run_fused_dilation(const OpCall& call, following_operations next_operations);
size_t run_fused_dequantization(const OpCall& call, following_operations next_operations);
// Tried by `run_fused_dequantization`: executes several decompressions of weights together with the recurrent layer that
// reads them.
size_t run_fused_recurrent_step(const OpCall& first_decompression, following_operations next_operations);
size_t run_fused_permutation(const OpCall& call, following_operations next_operations);

}  // namespace velt
