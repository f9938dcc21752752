/*
 * Scans the function of a tensor for operations outside a run of `count`, starting at `first`,
 * that have the tensor as an operand.
 */
#include "ops/joined.h"

#include <algorithm>

namespace velt {

bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count) {
  // Operands may be views of views, so the chain is followed to its end before comparing.
  const auto is_of_tensor = [&](IR::TensorId id) {
    while (id.storage() == IR::Storage::view) id = get_tensor(context, id).target();
    return id == tensor.id;
  };
  const auto [begin, end] = get_function_op_range(context, get_subgraph_function(context, tensor.subgraph));
  const uint64_t own = get_op_index(context, first);
  // With `own` 5 and `count` 3, operations 5 to 7 are skipped.
  for (uint64_t i = begin; i < end; ++i)
    if ((i < own || i >= own + count) &&
        std::ranges::any_of(get_op_operands(context, context.operations[i]), is_of_tensor))
      return true;
  return false;
}

}  // namespace velt
