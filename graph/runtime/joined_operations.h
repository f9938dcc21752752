// Operations that run as one where this is faster, with the same results.
#pragma once

#include "graph/ir/access.h"

#include <span>

namespace velt {

// Whether a run of joined operations may begin with this kernel: a matrix product.
constexpr bool may_begin_joined_operations(uint32_t kernel_id) {
  return kernel_id == 0xb02 || kernel_id == 0xb07 || kernel_id == 0xb12;
}

// How many of these operations, which follow each other in a subgraph, have been done; 0 when the first one is to be
// executed on its own. All sizes are final. Defined with the only such run, that of attention.
size_t run_joined_operations(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations);

}  // namespace velt
