// Operations that run as one: see `kernel_row::join`.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"

#include <span>

namespace velt {

// Whether the function reads or writes a tensor, or a part of it, also outside of `count` operations from `first` on.
bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count);

// How many operations have been done; 0 when the first one is to be executed on its own.
inline size_t run_joined_operations(const OpCall& call, std::span<const IR::SerializedOperationV3> operations) {
  const kernel_row* const row = find_kernel(call.op.kernel_id);
  return row && row->join ? row->join(call, operations.subspan(1)) : 0;
}

}  // namespace velt
