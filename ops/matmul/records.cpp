#include "ops/matmul/records.h"

#include <algorithm>

namespace velt {

// Returns which dimensions of the operands are rows, columns and so on. The matrices are the last two dimensions. For
// example, a left operand [8, M, K] and a right one [K, N] have the dimensions left_row = 1, left_inner = 2,
// right_inner = 0 and right_column = 1. Batch dimension 0 of the output is dimension 0 of the left operand, and the
// right one lacks it, which is stored as -1.
product_dims matmul_dims(size_t right_rank, size_t left_rank, bool transpose_y, bool transpose_x) {
  const size_t out_rank = std::max(right_rank, left_rank);
  // Returns the i-th dimension from the end, where 1 stands for the last one. It is negative if there is none.
  const auto dimension_from_end = [](size_t rank, size_t i) {
    return static_cast<int64_t>(rank) - static_cast<int64_t>(i);
  };
  product_dims dims{};
  dims.left_row = dimension_from_end(left_rank, transpose_x ? 1 : 2);
  dims.left_inner = dimension_from_end(left_rank, transpose_x ? 2 : 1);
  dims.right_column = dimension_from_end(right_rank, transpose_y ? 2 : 1);
  dims.right_inner = dimension_from_end(right_rank, transpose_y ? 1 : 2);
  dims.out_row = dimension_from_end(out_rank, 2);
  dims.out_column = dimension_from_end(out_rank, 1);
  for (size_t i = 0; i + 2 < out_rank; ++i) {
    dims.out_batch[i] = static_cast<int64_t>(i);
    dims.left_batch[i] = std::max<int64_t>(-1, dimension_from_end(left_rank, out_rank - i));
    dims.right_batch[i] = std::max<int64_t>(-1, dimension_from_end(right_rank, out_rank - i));
  }
  return dims;
}

view split_column_groups(const view& out, const view& right) {
  if (out.rank != 2 || right.rank != 3 || checked_mul(right.size[0], right.size[2]) != out.size[1]) return out;
  view grouped = out;
  grouped.rank = 3;
  grouped.size[0] = right.size[0];
  grouped.size[1] = out.size[0];
  grouped.size[2] = right.size[2];
  grouped.stride[0] = static_cast<ptrdiff_t>(right.size[2]) * out.stride[1];
  grouped.stride[1] = out.stride[0];
  grouped.stride[2] = out.stride[1];
  return grouped;
}

// Returns the parameters of a matrix product for these operands. `dims` tells which of their dimensions are rows,
// columns and so on. The two dimensions of a matrix can have either order: if the column of the right matrix comes
// before the inner dimension, the matrix is transposed. A batch dimension that an operand lacks (-1) or has with size 1
// is broadcast with stride 0.
velt_graph_matmul_params matmul_make_params(const product_dims& dims, const view& out, const view& right,
                                            const view& left) {
  // Returns the stride of the first of the two matrix dimensions.
  const auto row_stride = [](const view& v, int64_t dim, int64_t other_dim) {
    return static_cast<uint64_t>(v.stride[std::min(dim, other_dim)]);
  };
  const auto batch_stride = [](const view& v, int64_t dimension) {
    return dimension < 0 || v.size[dimension] == 1 ? 0 : static_cast<uint64_t>(v.stride[dimension]);
  };
  velt_graph_matmul_params params{};
  params.columns = out.size[dims.out_column];
  params.rows = out.size[dims.out_row];
  params.inner = left.size[dims.left_inner];
  params.right_row_stride = row_stride(right, dims.right_column, dims.right_inner);
  params.left_row_stride = row_stride(left, dims.left_row, dims.left_inner);
  params.out_row_stride = row_stride(out, dims.out_row, dims.out_column);
  params.transpose_y = dims.right_column < dims.right_inner;   // otherwise, the right matrix is [inner, column]
  params.transpose_x = dims.left_inner < dims.left_row;        // otherwise, the left matrix is [row, inner]
  params.batch_rank = out.rank - 2;
  for (size_t i = 0; i < params.batch_rank; ++i) {
    params.batch_size[i] = out.size[dims.out_batch[i]];
    params.right_batch_stride[i] = batch_stride(right, dims.right_batch[i]);
    params.left_batch_stride[i] = batch_stride(left, dims.left_batch[i]);
    params.out_batch_stride[i] = static_cast<uint64_t>(out.stride[dims.out_batch[i]]);
  }
  return params;
}

}  // namespace velt
