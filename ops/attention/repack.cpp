#include "ops/attention/repack.h"

#include "ops/data_movement/static_copy.h"

#include <optional>

namespace velt::graph_compiler::op {
namespace {

constexpr int64_t group_size = 32;

// Describes the copy of a part of a constant to a new constant. The part has three dimensions with any strides.
struct slice_copy {
  size_list sizes, strides;
  int64_t offset = 0;                        // offset of the part in the source, in elements
  int64_t out_offset = 0;
  std::optional<size_list> out_strides = {};  // nullopt: the copy is packed
};

constant_copy make_slice_copy(const TensorConstant& source, const slice_copy& slice) {
  const size_list& sizes = slice.sizes;
  const size_list packed_strides{sizes[1] * sizes[2], sizes[2], 1};
  const auto out = make_view(source.data_type, sizes, slice.out_strides.value_or(packed_strides));
  const auto in = make_view(source.data_type, sizes, slice.strides);
  return {&source, plan_static_copy(out, in), slice.out_offset, slice.offset};
}

Tensor* add_repacked_constant(Subgraph& block, const TensorConstant& prototype, std::string name, size_list shape,
                              const std::vector<constant_copy>& copies) {
  auto constant = std::make_unique<TensorConstant>(static_cast<const Tensor&>(prototype));
  constant->set_name(std::move(name));
  constant->set_shape(std::move(shape));
  set_copy_generator(*constant, copies);
  return block.add_tensor(std::move(constant));
}

}  // namespace

Tensor* repack_matmul_weights(Subgraph& block, const TensorConstant& weights, bool transposed) {
  const size_t row_dimension = transposed ? 1 : 0, column_dimension = transposed ? 0 : 1;
  const int64_t rows = weights.shape[row_dimension], columns = weights.shape[column_dimension];
  const int64_t row_stride = weights.strides[row_dimension], column_stride = weights.strides[column_dimension];
  const size_list packed_shape{columns / group_size, rows, group_size};
  const slice_copy copy = {.sizes = packed_shape,
                           .strides = {group_size * column_stride, row_stride, column_stride}};
  return add_repacked_constant(block, weights, "combo_op_matmul_repacked(" + weights.name() + ")", packed_shape,
                               {make_slice_copy(weights, copy)});
}

// Copies ranges of rows to a new constant, one after another. The packed order is [group, column, row in group], with
// 32 rows in each group. For example, 64 rows and 10 columns become two groups, each with 10 columns of 32 elements.
// Kernels read a range whose size isn't a multiple of 32 as a single matrix [column, row], so it forms a single group.
// The copies only run when the graph is written.
Tensor* repack_weight_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                           const std::string& name_suffix) {
  const int64_t columns = matrix.shape[1], row_stride = matrix.strides[0], column_stride = matrix.strides[1];
  std::vector<constant_copy> copies;
  int64_t packed_row_count = 0;
  for (const auto& [first_row, row_count] : ranges) {
    const bool has_full_groups = row_count % group_size == 0;
    const int64_t rows_in_group = has_full_groups ? group_size : row_count;
    copies.push_back(make_slice_copy(matrix, {.sizes = {row_count / rows_in_group, columns, rows_in_group},
                                              .strides = {rows_in_group * row_stride, column_stride, row_stride},
                                              .offset = first_row * row_stride,
                                              .out_offset = packed_row_count * columns}));
    packed_row_count += row_count;
  }
  return add_repacked_constant(block, matrix, matrix.name() + " matmul weights repack for " + name_suffix,
                               {columns, packed_row_count}, copies);
}

// Copies ranges of a vector's elements to a new vector, one after another. For example, the ranges {4, 2} and {0, 3},
// as first element and count, result in the elements 4, 5, 0, 1, 2. A slice to copy always has three dimensions, so the
// first two have size 1.
Tensor* concatenate_element_ranges(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                                   const std::string& name_suffix) {
  const int64_t stride = vector.strides[0];
  std::vector<constant_copy> copies;
  int64_t packed_element_count = 0;
  for (const auto& [first_element, element_count] : ranges) {
    copies.push_back(make_slice_copy(vector, {.sizes = {1, 1, element_count},
                                              .strides = {0, 0, stride},
                                              .offset = first_element * stride,
                                              .out_offset = packed_element_count}));
    packed_element_count += element_count;
  }
  return add_repacked_constant(block, vector, vector.name() + " matmul bias repack for " + name_suffix,
                               {packed_element_count}, copies);
}

// Packs a table [rows, columns] as [group, column, row in group], with 32 rows in each group. The columns form pairs,
// 2i and 2i + 1, which `order` may swap. Makes up to three copies for the first column of each pair, and as many for
// the second one: of all full groups of rows, of the remaining rows, and of the last row, which is repeated to fill the
// last group. For example, 40 rows are copied as 32 rows, 8 rows, and 24 copies of the last row.
Tensor* repack_rotation_table(Subgraph& block, const TensorConstant& table, pair_order order,
                              const std::string& name_suffix) {
  const int64_t rows = table.shape[0], columns = table.shape[1], pairs = columns / 2;
  const int64_t row_stride = table.strides[0], column_stride = table.strides[1];
  const int64_t full_groups = rows / group_size, tail_rows = rows % group_size;
  std::vector<constant_copy> copies;
  for (const int64_t column : {0, 1}) {                  // the first and the second column of each pair
    const int64_t out_column = order == pair_order::swapped ? 1 - column : column;
    const slice_copy full_group_copy = {.sizes = {full_groups, pairs, group_size},
                                        .strides = {group_size * row_stride, 2 * column_stride, row_stride},
                                        .offset = column * column_stride,
                                        .out_offset = out_column * group_size,
                                        .out_strides = size_list{group_size * columns, 2 * group_size, 1}};
    if (full_groups > 0) copies.push_back(make_slice_copy(table, full_group_copy));
    if (tail_rows == 0) continue;
    slice_copy tail_copy = full_group_copy;
    tail_copy.sizes = {1, pairs, tail_rows};
    tail_copy.offset += full_groups * group_size * row_stride;
    tail_copy.out_offset += full_groups * group_size * columns;
    copies.push_back(make_slice_copy(table, tail_copy));
    slice_copy padding_copy = tail_copy;                 // repeats the last row
    padding_copy.sizes = {1, pairs, group_size - tail_rows};
    padding_copy.strides.back() = 0;
    padding_copy.offset += (tail_rows - 1) * row_stride;
    padding_copy.out_offset += tail_rows;
    copies.push_back(make_slice_copy(table, padding_copy));
  }
  const int64_t group_count = tail_rows == 0 ? full_groups : full_groups + 1;
  return add_repacked_constant(block, table, table.name() + " rot repack for " + name_suffix,
                               {group_count, columns, group_size}, copies);
}

}  // namespace velt::graph_compiler::op
