// Parameter records of matrix products in serialized graphs.
#pragma once

#include "foundation/view.h"
#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t {
  KERNEL_DOT_PRODUCT_GENERIC = 0xb01,
  KERNEL_MATMUL_INTEL64, KERNEL_MATMUL_NEON, KERNEL_MATMUL_VXA1, KERNEL_MATMUL_VXA2, KERNEL_MATMUL_VXA3,
  KERNEL_MATMUL_INTEL64_DYNAMIC, KERNEL_MATMUL_NEON_DYNAMIC, KERNEL_MATMUL_VXA1_DYNAMIC,
  KERNEL_MATMUL_VXA2_DYNAMIC, KERNEL_MATMUL_VXA3_DYNAMIC,
  KERNEL_MATMUL_LARGE_N_REPACK = 0xb0d,
  KERNEL_MATMUL_LARGE_N_REPACK_DYNAMIC,
  KERNEL_MATMUL_VXA3_GRP_INT4_V2,
  KERNEL_EINSUM_ONE_INPUT,
  KERNEL_EINSUM_TWO_INPUT,
  KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_NEON_DYNAMIC,
  KERNEL_EINSUM_STRIDED_MATMUL_VXA1_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA2_DYNAMIC,
  KERNEL_EINSUM_STRIDED_MATMUL_VXA3_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_SME2_DYNAMIC,
  KERNEL_MATMUL_VXA2_GRP_INT4 = 0xb28,
  KERNEL_MATMUL_VXA3_DKM_INT3,
  KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT = 0xb30,
  KERNEL_MATMUL_SME2, KERNEL_MATMUL_SME2_DYNAMIC,
  KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3 = 0xb82,
  KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL = 0x1d71
};

// A matrix product with static sizes. The right matrix is the first input, as in a column-major product. Strides are in
// elements.
struct velt_graph_matmul_params {
  uint64_t columns, rows, inner;                       // N, M, K
  uint64_t right_row_stride, left_row_stride, out_row_stride;
  uint8_t transpose_y, transpose_x, reserved[6];
  uint64_t batch_rank;
  uint64_t batch_size[8];
  // 0 along dimensions in which an operand is broadcast
  uint64_t right_batch_stride[8], left_batch_stride[8], out_batch_stride[8];
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_matmul_params) == 328);

struct matmul_dynamic_params {
  uint8_t transpose_y, transpose_x, reserved[2] = {};
  VELTDataType compute_type;
  uint32_t single_thread;
};
static_assert(sizeof(matmul_dynamic_params) == 12);

// A matrix product with int8 weights. The fields are those of `matmul_dynamic_params`.
struct affine_product_params : matmul_dynamic_params {};

// A matrix product with grouped weights, where each group has its own lookup table or scale.
struct matmul_grouped_params {
  enum : uint32_t { has_symmetric_codes = 1, has_custom_lut = 2, has_qparam = 4 };
  VELTDataType compute_type;
  uint32_t reserved[3] = {};
  uint8_t single_thread, weight_bits;
  uint16_t group_size_n;
  uint32_t flags;
};
static_assert(sizeof(matmul_grouped_params) == 24);

// A matrix product whose weights are 3-bit indices into lookup tables. Each block of group_size_n x group_size_k
// weights has its own table.
struct matmul_lut_params {
  VELTDataType compute_type;
  uint32_t reserved[3] = {};
  uint8_t single_thread, weight_bits;
  uint16_t group_size_n, group_size_k, reserved_end = 0;
  int32_t lut_size;                                    // in bytes
};
static_assert(sizeof(matmul_lut_params) == 28);

// Which dimensions of the operands are the rows, the columns, and the inner dimension that is summed over. All
// remaining dimensions are batch dimensions, listed in the same order for all operands. -1 stands for a batch dimension
// that an operand lacks.
struct product_dims {
  int64_t left_row, left_inner, left_batch[8];
  int64_t right_column, right_inner, right_batch[8];
  int64_t out_row, out_column, out_batch[8];
};

// A matrix product whose operands may have their dimensions in any order.
struct velt_graph_strided_matmul_params {
  product_dims dims;
  VELTDataType compute_type;
  uint8_t single_thread, reserved[3] = {};
};
static_assert(sizeof(velt_graph_strided_matmul_params) == 248);

// The subscripts of an einsum. They have a letter for each dimension, and end with 0. With a single input, `input1` is
// empty.
struct velt_graph_einsum_params {
  char input0[10], input1[10], output[10], reserved[34];
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_einsum_params) == 72);

struct velt_graph_dot_product_params {
  VELTDataType compute_type;
  uint8_t single_thread, reserved[3] = {};
};
static_assert(sizeof(velt_graph_dot_product_params) == 8);

// Returns the dimensions of a matrix product whose matrices are the last two dimensions of each operand. Batch
// dimensions are aligned from the right. The output has the rank of the operand with more dimensions.
product_dims matmul_dims(size_t right_rank, size_t left_rank, bool transpose_y, bool transpose_x);

// Splits the columns of the output into groups if the right matrix is stored as [groups, K, columns per group].
// Otherwise returns `out`.
view split_column_groups(const view& out, const view& right);

// Returns the serialized parameters of a matrix product, with the sizes and strides of these operands. One of the two
// matrix dimensions of each operand must have stride 1.
velt_graph_matmul_params matmul_make_params(const product_dims& dims, const view& out, const view& right,
                                            const view& left);

bool is_valid_operation(const velt_graph_matmul_params& params, const Operands& operands);
bool is_valid_operation(const matmul_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const affine_product_params& params, const Operands& operands);
bool is_valid_operation(const matmul_grouped_params& params, const Operands& operands);
bool is_valid_operation(const matmul_lut_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_strided_matmul_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_einsum_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_dot_product_params& params, const Operands& operands);

}  // namespace velt
