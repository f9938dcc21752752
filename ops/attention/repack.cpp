#include "ops/attention/repack.h"

#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr int64_t group = 32;

// A part of a constant as three dimensions with any strides: the new one has them one after the other, from `to` on.
constant_copy copy_part(const TensorConstant& from, int64_t first, const size_list& sizes, const size_list& strides,
                        int64_t to) {
  const size_list dense{sizes[1] * sizes[2], sizes[2], 1};
  return {&from, copy_between(make_view(from.data_type, sizes, dense), make_view(from.data_type, sizes, strides)), to,
          first};
}

Tensor* add_constant(Subgraph& block, const TensorConstant& like, std::string name, size_list shape,
                     const std::vector<constant_copy>& copies) {
  auto made = std::make_unique<TensorConstant>(static_cast<const Tensor&>(like));
  made->set_name(std::move(name));
  made->set_shape(std::move(shape));
  set_copies(*made, copies);
  return block.add_tensor(std::move(made));
}

}  // namespace

Tensor* repack_matmul_weights(Subgraph& block, const TensorConstant& weights, bool transposed) {
  const int64_t rows = weights.shape[transposed], columns = weights.shape[!transposed],
                row = weights.strides[transposed], column = weights.strides[!transposed];
  const size_list shape{columns / group, rows, group};
  return add_constant(block, weights, "combo_op_matmul_repacked(" + weights.name() + ")", shape,
                      {copy_part(weights, 0, shape, {group * column, row, column}, 0)});
}

Tensor* repack_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                    const std::string& ending) {
  const int64_t columns = matrix.shape[1], row = matrix.strides[0], column = matrix.strides[1];
  std::vector<constant_copy> copies;
  int64_t rows = 0;
  for (const auto& [first, count] : ranges) {
    const int64_t together = count % group ? count : group;
    copies.push_back(copy_part(matrix, first * row, {count / together, columns, together},
                               {together * row, column, row}, rows * columns));
    rows += count;
  }
  return add_constant(block, matrix, matrix.name() + " matmul weights repack for " + ending, {columns, rows}, copies);
}

Tensor* repack_elements(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                        const std::string& ending) {
  std::vector<constant_copy> copies;
  int64_t count = 0;
  for (const row_range& range : ranges) {
    copies.push_back(copy_part(vector, range.first * vector.strides[0], {1, 1, range.count},
                               {0, 0, vector.strides[0]}, count));
    count += range.count;
  }
  return add_constant(block, vector, vector.name() + " matmul bias repack for " + ending, {count}, copies);
}

Tensor* repack_table(Subgraph& block, const TensorConstant& table, const std::string& ending) {
  const int64_t rows = table.shape[0], columns = table.shape[1], row = table.strides[0], column = table.strides[1],
                whole = rows / group, rest = rows % group;
  std::vector<constant_copy> copies;
  if (whole) copies.push_back(copy_part(table, 0, {whole, columns, group}, {group * row, column, row}, 0));
  if (rest) {
    const int64_t to = whole * group * columns;
    const auto place = [&](int64_t first, int64_t count, int64_t stride, int64_t behind) {
      const size_list sizes{1, columns, count};
      copies.push_back({&table,
                        copy_between(make_view(table.data_type, sizes, {0, group, 1}),
                                     make_view(table.data_type, sizes, {0, column, stride})),
                        to + behind, first * row});
    };
    place(whole * group, rest, row, 0);
    place(rows - 1, group - rest, 0, rest);
  }
  return add_constant(block, table, table.name() + " rot repack for " + ending, {whole + (rest > 0), columns, group},
                      copies);
}

}  // namespace velt::graph_compiler::op
