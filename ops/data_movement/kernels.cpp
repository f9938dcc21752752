// Kernels that move data.
#include "graph/ir/kernel_row.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"

namespace velt {

// Types, sizes and strides are read from the operands.
bool verify(const copy_dynamic_params&, const Operands&) { return true; }
bool verify(const cast_dynamic_params&, const Operands&) { return true; }

namespace {
constexpr kernel_row rows[] = {
    kernel<copy_dynamic_params>(KERNEL_COPY_DYNAMIC, "KERNEL_COPY_DYNAMIC", 1, 1, execute_copy_dynamic_op, deduce_copy_shape),
    kernel<copy_dynamic_params>(KERNEL_COPY_ALIAS_DYNAMIC, "KERNEL_COPY_ALIAS_DYNAMIC", 1, 1, execute_copy_alias_op, deduce_copy_alias_shape),
    kernel<cast_dynamic_params>(KERNEL_CAST_DYNAMIC, "KERNEL_CAST_DYNAMIC", 1, 1, execute_cast_dynamic_op, deduce_copy_shape),
};
}
extern const std::span<const kernel_row> data_movement_kernels;
const std::span<const kernel_row> data_movement_kernels = rows;

}  // namespace velt
