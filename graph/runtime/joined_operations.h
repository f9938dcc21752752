// Operations that run as one where this is faster, with the same results. All sizes are final.
#pragma once

#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

// How many operations have been done, the first one and those that follow it in its subgraph; 0 when the first one is
// to be executed on its own.
size_t run_joined_attention(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations);
size_t run_joined_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> behind);
size_t run_joined_copies(const OpCall& call, std::span<const IR::SerializedOperationV3> behind);
size_t run_joined_expansion(const OpCall& call, std::span<const IR::SerializedOperationV3> behind);
size_t run_joined_dequantization(const OpCall& call, std::span<const IR::SerializedOperationV3> behind);

// Whether the function reads or writes a tensor, or a part of it, also outside of `count` operations from `first` on.
bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count);

// The same for any operation. Nearly all are told apart by their kernel.
inline size_t run_joined_operations(const OpCall& call, std::span<const IR::SerializedOperationV3> operations) {
  switch (call.op.kernel_id) {
    case 0xb02: case 0xb07: case 0xb12: return run_joined_attention(call.context, operations);         // products
    case 0x502: case 0x506: case 0x509: return run_joined_convolution(call, operations.subspan(1));
    case 0x200: return run_joined_copies(call, operations.subspan(1));
    case 0x600: return run_joined_expansion(call, operations.subspan(1));
    case 0x2100: case 0x2101: case 0x2102: case 0x2103: case 0x2104: case 0x2105:
    case 0x1e84: case 0x1ea4: case 0x1ec4: case 0x1ee4: case 0x1fa8: case 0x1fd8: case 0x2204: case 0x2214: case 0x2300:
      return run_joined_dequantization(call, operations.subspan(1));
    default: return 0;
  }
}

}  // namespace velt
