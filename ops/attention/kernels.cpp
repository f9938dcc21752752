// The kernels of fused transformer blocks, and what their operands must be.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/attention/executors.h"

namespace velt {
namespace {

VELTDataType type_of(const Operands& operands, size_t i) {
  return get_tensor_data_type(operands.graph, get_op_tensor(operands.graph, operands.op, i));
}

bool verify_rotation(const Operands& operands) {
  const VELTDataType type = type_of(operands, 0);
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return false;
  for (size_t i = 1; i < 4; ++i)
    if (type_of(operands, i) != type) return false;
  return operands.outputs() == 1;
}

constexpr kernel_row rows[] = {
    {0x1d72, "KERNEL_ROTATION", execute_rotation_op, deduce_same_shape, verify_rotation, 0, 1, 1, 3},
};

}  // namespace

extern const std::span<const kernel_row> attention_kernel_rows;
const std::span<const kernel_row> attention_kernel_rows = rows;

}  // namespace velt
