#include "ops/attention/repack.h"

#include "ops/data_movement/static_copy.h"

#include <optional>

namespace velt::graph_compiler::op {
namespace {

constexpr int64_t group_size = 32;

// Describes the copy of a part of `source` to `out_offset` in a new constant. The part has three dimensions with any
// strides. The copy is packed if `out_strides` isn't set.
constant_copy make_slice_copy(const TensorConstant& source, int64_t source_offset, const size_list& sizes,
                              const size_list& strides, int64_t out_offset, std::optional<size_list> out_strides = {}) {
  const size_list packed_strides{sizes[1] * sizes[2], sizes[2], 1};
  return {&source,
          plan_static_copy(make_view(source.data_type, sizes, out_strides.value_or(packed_strides)),
                           make_view(source.data_type, sizes, strides)),
          out_offset, source_offset};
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
  const int64_t rows = weights.shape[transposed], columns = weights.shape[!transposed],
                row_stride = weights.strides[transposed], column_stride = weights.strides[!transposed];
  const size_list shape{columns / group_size, rows, group_size};
  return add_repacked_constant(
      block, weights, "combo_op_matmul_repacked(" + weights.name() + ")", shape,
      {make_slice_copy(weights, 0, shape, {group_size * column_stride, row_stride, column_stride}, 0)});
}

Tensor* repack_weight_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                           const std::string& name_suffix) {
  const int64_t columns = matrix.shape[1], row_stride = matrix.strides[0], column_stride = matrix.strides[1];
  std::vector<constant_copy> copies;
  int64_t packed_row_count = 0;
  for (const auto& [first, count] : ranges) {
    const int64_t rows_in_group = count % group_size ? count : group_size;
    copies.push_back(make_slice_copy(matrix, first * row_stride, {count / rows_in_group, columns, rows_in_group},
                                     {rows_in_group * row_stride, column_stride, row_stride},
                                     packed_row_count * columns));
    packed_row_count += count;
  }
  return add_repacked_constant(block, matrix, matrix.name() + " matmul weights repack for " + name_suffix,
                               {columns, packed_row_count}, copies);
}

Tensor* concatenate_element_ranges(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                                   const std::string& name_suffix) {
  std::vector<constant_copy> copies;
  int64_t packed_element_count = 0;
  for (const row_range& range : ranges) {
    copies.push_back(make_slice_copy(vector, range.first * vector.strides[0], {1, 1, range.count},
                                     {0, 0, vector.strides[0]}, packed_element_count));
    packed_element_count += range.count;
  }
  return add_repacked_constant(block, vector, vector.name() + " matmul bias repack for " + name_suffix,
                               {packed_element_count}, copies);
}

Tensor* repack_rotation_table(Subgraph& block, const TensorConstant& table, bool swap_pairs,
                              const std::string& name_suffix) {
  const int64_t rows = table.shape[0], columns = table.shape[1], row_stride = table.strides[0],
                column_stride = table.strides[1], full_groups = rows / group_size, tail_rows = rows % group_size;
  std::vector<constant_copy> copies;
  for (const int64_t pair_member : {0, 1}) {                 // the first and the second column of each pair
    const int64_t pair_offset = (pair_member ^ int64_t{swap_pairs}) * group_size;
    const auto add_copy = [&](int64_t groups, int64_t rows_in_group, int64_t first_row, int64_t source_row_stride,
                              int64_t out_offset) {
      if (groups && rows_in_group)
        copies.push_back(make_slice_copy(table, first_row * row_stride + pair_member * column_stride,
                                         {groups, columns / 2, rows_in_group},
                                         {group_size * row_stride, 2 * column_stride, source_row_stride},
                                         out_offset + pair_offset, size_list{group_size * columns, 2 * group_size, 1}));
    };
    const int64_t tail_offset = full_groups * group_size * columns;
    add_copy(full_groups, group_size, 0, row_stride, 0);
    add_copy(1, tail_rows, full_groups * group_size, row_stride, tail_offset);
    add_copy(tail_rows > 0, group_size - tail_rows, rows - 1, 0, tail_offset + tail_rows);
  }
  return add_repacked_constant(block, table, table.name() + " rot repack for " + name_suffix,
                               {full_groups + (tail_rows > 0), columns, group_size}, copies);
}

}  // namespace velt::graph_compiler::op
