// Parameter records of matrix-vector products in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

#include <velt/functions.h>

namespace velt {

enum : uint32_t {
  KERNEL_MATVEC_GENERIC = 0xb00,
  // Each back end has a kernel for static sizes, followed by the one for dynamic sizes. `matvec_back_end` relies on the
  // order of these ids.
  KERNEL_MATVEC_SME2 = 0xb60,
  KERNEL_MATVEC_SME2_DYNAMIC,
  KERNEL_MATVEC_NEON, KERNEL_MATVEC_NEON_DYNAMIC,
  KERNEL_MATVEC_VXA3, KERNEL_MATVEC_VXA3_DYNAMIC,
  KERNEL_MATVEC_VXA2, KERNEL_MATVEC_VXA2_DYNAMIC,
  KERNEL_MATVEC_VXA1, KERNEL_MATVEC_VXA1_DYNAMIC,
  KERNEL_MATVEC_WAVERNN_0 = 0xb80,
  KERNEL_SPARSE_MATVEC_GENERIC = 0x1a00,
  KERNEL_SPARSE_MATVEC_WAVERNN_0 = 0x1a80, KERNEL_SPARSE_MATVEC_WAVERNN_1,
  KERNEL_SPARSE_MATVEC_WAVERNN_2, KERNEL_SPARSE_MATVEC_WAVERNN_3
};

struct velt_graph_matvec_params {
  VELTDataType compute_type;
  VELTActivationFunction activation = VELTActivationFunctionIdentity;
  float alpha = 0, beta = 0;
  uint8_t single_thread, sparse, keep_layout, reserved = 0;   // keep_layout: the matrix is [N, K], otherwise [K, N]
};
static_assert(sizeof(velt_graph_matvec_params) == 20);

// The parameters of kernels for a single back end. With static sizes, the record has more reserved bytes.
struct matvec_variant_dynamic_params {
  VELTDataType compute_type;
  VELTActivationFunction activation = VELTActivationFunctionIdentity;
  float alpha = 0, beta = 0;
  uint8_t single_thread, has_bias, row_major;                      // row_major: the matrix is [N, K], otherwise [K, N]
  uint8_t equal_sums, reserved[16] = {};                           // equal_sums: add terms in the order for a [K, N]
                                                                   // matrix
};
static_assert(sizeof(matvec_variant_dynamic_params) == 36);

struct alignas(8) velt_graph_matvec_variant_params {
  matvec_variant_dynamic_params product;
  uint8_t reserved[260] = {};
};
static_assert(sizeof(velt_graph_matvec_variant_params) == 296);

bool is_valid_operation(const velt_graph_matvec_params& params, const Operands& operands);
bool is_valid_operation(const matvec_variant_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_matvec_variant_params& params, const Operands& operands);

}  // namespace velt
