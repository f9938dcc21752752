// Ids and serialized parameters of the convolution kernels that only devices have.
#pragma once

#include "ops/convolution/records.h"

namespace velt {

enum : uint32_t {
  KERNEL_CONV_VXA_SPECIAL = 0x504,
  KERNEL_CONV_VXA = 0x505,
  KERNEL_CONV_VXA_DYNAMIC = 0x50c,
  KERNEL_CONV_SME2 = 0x50d,
  KERNEL_CONV_SME2_DYNAMIC = 0x50e,
  KERNEL_CONV_TRANS_2D_NEON = 0x581, KERNEL_CONV_TRANS_2D_VXA1, KERNEL_CONV_TRANS_2D_VXA2, KERNEL_CONV_TRANS_2D_VXA3,
  KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0 = 0x585,
  KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0 = 0x586,
  KERNEL_CONV_3D_NEON = 0x5f1, KERNEL_CONV_3D_VXA1, KERNEL_CONV_3D_VXA2, KERNEL_CONV_3D_VXA3,
  KERNEL_CONV_TRANS_3D_NEON = 0x5f5, KERNEL_CONV_TRANS_3D_VXA1, KERNEL_CONV_TRANS_3D_VXA2, KERNEL_CONV_TRANS_3D_VXA3,
  KERNEL_CONV_3D_SME2_0 = 0x5fa,
  KERNEL_CONV_TRANS_3D_SME2_0 = 0x5fb
};

// The serialized parameters of kernels for SME, the matrix extension of some devices. `pad` is the padding that the
// model specifies.
struct conv_sme2_params {
  uint8_t has_bias, single_thread;
  window_padding pad_type;
  uint8_t reserved0;
  VELTDataType compute_type;
  uint32_t repack_format;                // how the weights are packed
  uint32_t activation;
  float alpha, beta;
  uint64_t window[2], stride[2], dilation[2];      // columns, rows
  uint64_t pad[4];                       // left, right, top, bottom
  uint64_t groups;
};
static_assert(sizeof(conv_sme2_params) == 112);

// The serialized parameters of transposed convolutions that devices compute as matrix products.
struct conv_transpose_matrix_params {
  uint64_t window[2], stride[2], dilation[2];      // columns, rows
  uint64_t pad[4];                       // left, right, top, bottom
  uint64_t groups;
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;
  uint32_t activation;
  float alpha, beta;
  uint32_t reserved1;
};
static_assert(sizeof(conv_transpose_matrix_params) == 112);

bool is_valid_operation(const conv_sme2_params& params, const Operands& operands);

}  // namespace velt
