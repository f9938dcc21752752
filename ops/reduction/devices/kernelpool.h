// Reduction kernels for devices with a VXA. Each supports a single shape.
#pragma once

#include "graph/ir/kernel_row.h"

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

// Has the size and layout of a VELTNDArrayDescriptor, and describes a tensor whose first axis is the outermost. The
// other fields of the descriptor are 0.
struct reduce_kernelpool_operand {
  uint32_t flags;
  VELTDataLayout layout;
  uint64_t size[8], stride[8], data;
  VELTDataType data_type;
  uint32_t reserved[7];
};
static_assert(sizeof(reduce_kernelpool_operand) == sizeof(VELTNDArrayDescriptor));

// The parameters by which a kernel is chosen.
struct reduce_kernelpool_parameters {
  reduce_kernelpool_operand input, output, weights;
  VELTReductionFunction function;
  float epsilon;
  uint32_t axes;                         // bit k: axis k is reduced; 0 is the outermost
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(reduce_kernelpool_parameters) == 544);

// The record of such a kernel in the serialized graph.
struct reduce_kernelpool_record {
  uint32_t group, reserved;              // depends on the element type and the generation of the VXA
  reduce_kernelpool_parameters parameters;
};
static_assert(sizeof(reduce_kernelpool_record) == 552 && alignof(reduce_kernelpool_record) == 8);

// Returns the kernel and its record, or nullopt if there is none for the shape, the types and the target.
struct reduce_kernelpool_kernel { uint32_t id; reduce_kernelpool_record record; };
std::optional<reduce_kernelpool_kernel> reduce_kernelpool_choose_kernel(const reduce_kernelpool_parameters& parameters,
                                                                        int32_t target);

}  // namespace velt
