#include "ops/attention/repack.h"

#include "ops/data_movement/static_copy.h"

#include <optional>

namespace velt::graph_compiler::op {
namespace {

constexpr int64_t group = 32;

// A part of a constant as three dimensions with any strides, which the new one has from `to` on: one after the other,
// unless it has strides of its own.
constant_copy copy_part(const TensorConstant& from, int64_t first, const size_list& sizes, const size_list& strides,
                        int64_t to, std::optional<size_list> to_strides = {}) {
  const size_list dense{sizes[1] * sizes[2], sizes[2], 1};
  return {&from,
          copy_between(make_view(from.data_type, sizes, to_strides.value_or(dense)),
                       make_view(from.data_type, sizes, strides)),
          to, first};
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

Tensor* repack_table(Subgraph& block, const TensorConstant& table, bool swaps_pairs, const std::string& ending) {
  const int64_t rows = table.shape[0], columns = table.shape[1], row = table.strides[0], column = table.strides[1],
                whole = rows / group, rest = rows % group;
  std::vector<constant_copy> copies;
  for (const int64_t member : {0, 1}) {                      // of each pair of columns
    const int64_t place = (member ^ int64_t{swaps_pairs}) * group;
    const auto add = [&](int64_t groups, int64_t count, int64_t from_row, int64_t step, int64_t to) {
      if (groups && count)
        copies.push_back(copy_part(table, from_row * row + member * column, {groups, columns / 2, count},
                                   {group * row, 2 * column, step}, to + place,
                                   size_list{group * columns, 2 * group, 1}));
    };
    const int64_t last = whole * group * columns;
    add(whole, group, 0, row, 0);
    add(1, rest, whole * group, row, last);
    add(rest > 0, group - rest, rows - 1, 0, last + rest);
  }
  return add_constant(block, table, table.name() + " rot repack for " + ending, {whole + (rest > 0), columns, group},
                      copies);
}

}  // namespace velt::graph_compiler::op
