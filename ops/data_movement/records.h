// Parameter records of the operations that move data: written by the op classes, read by the executors.
#pragma once

#include <velt/types.h>

#include <cstdint>

namespace velt {

enum DataMovementKernel : uint32_t {
  KERNEL_COPY_DYNAMIC = 0x204,
  KERNEL_COPY_ALIAS_DYNAMIC = 0x20f,
  KERNEL_CAST_DYNAMIC = 0x304,
  KERNEL_MISC_SHAPE = 0x1500
};

// Sizes and strides are those of the operands when the operation runs.
struct copy_dynamic_params {
  uint8_t single_thread, matrix_unit_generation, sme_kind, padding;
  VELTDataType type;
};
static_assert(sizeof(copy_dynamic_params) == 8);

struct cast_dynamic_params {
  uint8_t single_thread, padding[3];
  VELTDataType src_type, dest_type;
};
static_assert(sizeof(cast_dynamic_params) == 12);

}  // namespace velt
