// Selects reduction kernels for devices with the matrix accelerator VXA. Each kernel supports a single shape.
#pragma once

#include "graph/ir/kernel_info.h"

#include <velt/reduction.h>

namespace velt {

enum : uint32_t {
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA1_FP32 = 0x20000,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL1_VXA1_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL2_VXA1_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL3_VXA1_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL4_VXA1_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA2_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL1_VXA2_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL2_VXA2_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL3_VXA2_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL4_VXA2_FP32,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA3_BF16,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL1_VXA3_BF16,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL2_VXA3_BF16,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL3_VXA3_BF16,
  KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL4_VXA3_BF16
};

// A tensor, stored like the struct VELTNDArrayDescriptor of the C interface, in which the fields that are missing here
// are 0. The first axis is the outermost one.
struct reduce_kernelpool_operand {
  uint32_t flags;
  VELTDataLayout layout;
  uint64_t size[8], stride[8], data;
  VELTDataType data_type;
  uint32_t reserved[7];
};
static_assert(sizeof(reduce_kernelpool_operand) == sizeof(VELTNDArrayDescriptor));

// The parameters of a reduction. They determine which kernel can compute it.
struct reduce_kernelpool_parameters {
  reduce_kernelpool_operand input, output, weights;
  VELTReductionFunction function;
  float epsilon;
  uint32_t axes;                         // mask of reduced axes: bit k for axis k; axis 0 is the outermost one
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(reduce_kernelpool_parameters) == 544);

// Parameters of a reduction for the matrix accelerator, as they are stored in serialized graphs.
struct reduce_kernelpool_record {
  uint32_t group, reserved;              // `group` depends on the element type and the accelerator's generation
  reduce_kernelpool_parameters parameters;
};
static_assert(sizeof(reduce_kernelpool_record) == 552 && alignof(reduce_kernelpool_record) == 8);

// Returns the id and the parameters of the kernel that computes a reduction on an accelerator. Returns nullopt if no
// kernel supports the shape, the types and the compile target.
struct reduce_kernelpool_kernel { uint32_t id; reduce_kernelpool_record record; };
std::optional<reduce_kernelpool_kernel> reduce_kernelpool_choose_kernel(const reduce_kernelpool_parameters& parameters,
                                                                        int32_t target);

}  // namespace velt
