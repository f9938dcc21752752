// The parameter records of matrix products in the serialized graph.
#pragma once

#include "foundation/view.h"
#include "graph/ir/kernel_row.h"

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

// A product of known sizes, in column-major terms: the right matrix comes first. Strides count elements.
struct velt_graph_matmul_params {
  uint64_t columns, rows, inner;                       // N, M, K
  uint64_t right_row_stride, left_row_stride, out_row_stride;
  uint8_t transpose_y, transpose_x, reserved[6];
  uint64_t batch_rank;
  uint64_t batch_size[8];
  uint64_t right_batch_stride[8], left_batch_stride[8], out_batch_stride[8];   // 0 where an operand is broadcast
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_matmul_params) == 328);

struct matmul_dynamic_params {
  uint8_t transpose_y, transpose_x, reserved[2];
  VELTDataType compute_type;
  uint32_t single_thread;
};
static_assert(sizeof(matmul_dynamic_params) == 12);

// The same for weights of 8 bits.
struct affine_product_params : matmul_dynamic_params {};

// Weights in groups with a table or a scale each.
struct matmul_grouped_params {
  enum : uint32_t { has_custom_lut = 2, has_qparam = 4 };
  VELTDataType compute_type;
  uint32_t reserved[3];
  uint8_t single_thread, weight_bits;
  uint16_t group_size_n;
  uint32_t flags;
};
static_assert(sizeof(matmul_grouped_params) == 24);

// Weights of 3 bits that index tables, one for each block of group_size_n x group_size_k of them.
struct matmul_lut_params {
  VELTDataType compute_type;
  uint32_t reserved[3];
  uint8_t single_thread, weight_bits;
  uint16_t group_size_n, group_size_k, reserved_end;
  int32_t lut_size;                                    // bytes
};
static_assert(sizeof(matmul_lut_params) == 28);

// Which dimensions of the operands are rows, columns and summed ones; the others are the batch, in one order for all
// three. A batch dimension that an operand doesn't have is -1.
struct product_dims {
  int64_t left_row, left_inner, left_batch[8];
  int64_t right_column, right_inner, right_batch[8];
  int64_t out_row, out_column, out_batch[8];
};

// A product whose operands lie in any order of dimensions.
struct velt_graph_strided_matmul_params {
  product_dims dims;
  VELTDataType compute_type;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_strided_matmul_params) == 248);

// Einsum: a letter per dimension, each text ends with a 0. With one value, `input1` is empty.
struct velt_graph_einsum_params {
  char input0[10], input1[10], output[10], reserved[34];
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_einsum_params) == 72);

struct velt_graph_dot_product_params {
  VELTDataType compute_type;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_dot_product_params) == 8);

// The last two dimensions, with batches aligned from the right. The result has those of the longer operand.
product_dims plain_product(size_t right_rank, size_t left_rank, bool transpose_y, bool transpose_x);

// A result whose right matrix is stored in groups of columns, [groups, K, columns of each], with its columns in the
// same groups; any other as it is.
view in_groups(const view& out, const view& right);

// Sizes and strides of a product from its operands. One of the two matrix dimensions of each has stride 1.
velt_graph_matmul_params matmul_make_params(const product_dims& dims, const view& out, const view& right,
                                            const view& left);

bool verify(const velt_graph_matmul_params& record, const Operands& operands);
bool verify(const matmul_dynamic_params& record, const Operands& operands);
bool verify(const affine_product_params& record, const Operands& operands);
bool verify(const matmul_grouped_params& record, const Operands& operands);
bool verify(const matmul_lut_params& record, const Operands& operands);
bool verify(const velt_graph_strided_matmul_params& record, const Operands& operands);
bool verify(const velt_graph_einsum_params& record, const Operands& operands);
bool verify(const velt_graph_dot_product_params& record, const Operands& operands);

}  // namespace velt
