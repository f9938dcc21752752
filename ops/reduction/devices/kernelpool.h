// Reductions that devices with a VXA have kernels of their own for, each made for one shape.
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

// A first-major tensor, in the place of a descriptor: what isn't said here is 0.
struct reduce_kernelpool_operand {
  uint32_t flags;
  VELTDataLayout layout;
  uint64_t size[8], stride[8], data;
  VELTDataType data_type;
  uint32_t reserved[7];
};
static_assert(sizeof(reduce_kernelpool_operand) == sizeof(VELTNDArrayDescriptor));

// What a kernel is chosen by.
struct reduce_kernelpool_parameters {
  reduce_kernelpool_operand input, output, weights;
  VELTReductionFunction function;
  float epsilon;
  uint32_t axes;                         // bit k: dimension k is reduced; 0 is the outermost
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(reduce_kernelpool_parameters) == 544);

// The parameter record of the kernels.
struct reduce_kernelpool_record {
  uint32_t group, reserved;              // by element type and generation of the unit
  reduce_kernelpool_parameters parameters;
};
static_assert(sizeof(reduce_kernelpool_record) == 552 && alignof(reduce_kernelpool_record) == 8);

// The kernel and its record; nothing when none is made for the shape, the types and the target.
struct reduce_kernelpool_kernel { uint32_t id; reduce_kernelpool_record record; };
std::optional<reduce_kernelpool_kernel> reduce_kernelpool_choose_kernel(const reduce_kernelpool_parameters& parameters,
                                                                        int32_t target);

}  // namespace velt
