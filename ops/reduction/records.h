// Kernel ids and parameters of reductions and prefix sums in serialized graphs.
#pragma once

#include "foundation/element.h"
#include "graph/ir/kernel_info.h"

#include <velt/reduction.h>

namespace velt {

enum ReductionKernel : uint32_t {
  KERNEL_REDUCE = 0x800,
  KERNEL_REDUCE_FP_SUM,                  // sum or mean of floating-point elements
  KERNEL_REDUCE_MIN_MAX,
  KERNEL_REDUCE_FP_SUM_SME = 0x811,
  KERNEL_REDUCE_MIN_MAX_SME,
  KERNEL_MISC_PREFIX_SUM = 0x1501
};

// Returns the kernel id for a reduction function and an element type.
constexpr ReductionKernel find_reduction_kernel(VELTReductionFunction function, VELTDataType type) {
  if (function == VELTReductionMax || function == VELTReductionMin) return KERNEL_REDUCE_MIN_MAX;
  const bool is_sum = function == VELTReductionMean || function == VELTReductionSum;
  return is_sum && is_floating(type) ? KERNEL_REDUCE_FP_SUM : KERNEL_REDUCE;
}

struct velt_graph_reduce_params {
  uint8_t single_thread, reserved[3];
  VELTDataType compute_type;             // requested by the model; doesn't change results
  VELTReductionFunction function;
  float epsilon;
  uint8_t keep_dims, padding[3];
  // Mask of reduced axes: bit k for axis k of the input; axis 0 is the outermost one.
  uint32_t axes;
};
static_assert(sizeof(velt_graph_reduce_params) == 24);

struct velt_graph_prefix_sum_params {
  uint8_t exclusive, reverse;
  uint16_t reserved;
  uint32_t axis;                         // axis along which elements are summed; 0 is the outermost one
  uint8_t single_thread, padding[3];
  VELTDataType compute_type;
};
static_assert(sizeof(velt_graph_prefix_sum_params) == 16);

bool is_valid_operation(const velt_graph_reduce_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_prefix_sum_params& params, const Operands& operands);

}  // namespace velt
