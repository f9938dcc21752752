#include "kernels/gemm/packed_matrix.h"

#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t count_k_blocks(size_t k) { return (k + k_block_size - 1) / k_block_size; }
constexpr size_t count_micropanels(size_t rows) { return (rows + micropanel_rows - 1) / micropanel_rows; }

}  // namespace

std::optional<size_t> packed_columns::required_floats(size_t row_count, size_t column_count) {
  return checked_mul(checked_mul(count_k_blocks(row_count), column_count), k_block_size);
}

void packed_columns::write_column(size_t first_row, size_t value_count, size_t column, const float* values) const {
  while (value_count > 0) {
    const size_t count = std::min(value_count, k_block_size - first_row % k_block_size);
    std::copy_n(values, count, element_ptr(first_row, column));
    first_row += count, values += count, value_count -= count;
  }
}

std::optional<size_t> packed_matrix::required_floats(size_t rows, size_t columns) {
  return checked_mul(checked_mul(count_k_blocks(columns), count_micropanels(rows)), micropanel_stride);
}

void packed_matrix::pack(const view& source, size_t threads) const {
  const matrix unpacked(source, source.stride[0], source.stride[1]);
  constexpr size_t rows_per_task = 64;
  parallel_apply(
      ceil_div(source.size[0], rows_per_task) * count_k_blocks(column_count_), threads, [&](size_t task, size_t) {
        const size_t k_block = task % count_k_blocks(column_count_), first_column = k_block * k_block_size,
                     column_count = std::min(k_block_size, column_count_ - first_column),
                     first_row = task / count_k_blocks(column_count_) * rows_per_task,
                     row_count = std::min(rows_per_task, source.size[0] - first_row);
        float* const out =
            data_ + (k_block * count_micropanels(rows_) + first_row / micropanel_rows) * micropanel_stride;
        if (row_count % micropanel_rows != 0)
          std::fill_n(out + row_count / micropanel_rows * micropanel_stride, micropanel_stride, 0.0f);
        velt::pack_matrix(unpacked.submatrix(first_row, first_column), {.columns = column_count,
                                                                        .rows = row_count,
                                                                        .out = out,
                                                                        .out_stride = micropanel_rows,
                                                                        .out_micropanel_stride = micropanel_stride});
      });
}

void packed_matrix::accumulate_product(range rows, const packed_columns& b, size_t b_column_count, float* c, size_t ldc,
                                       const float* initial_values) const {
  const auto accumulate_panel = select_kernels_for_cpu(gemm_table).accumulate_panel_product;
  for (size_t j = 0; j < b_column_count && initial_values; ++j)
    std::copy_n(initial_values, rows.end - rows.begin, c + j * ldc);
  if (unpacked_.data) return accumulate_unpacked_product(rows, b, b_column_count, c, ldc);
  for (size_t k_block = 0; k_block < count_k_blocks(column_count_) && b_column_count > 0; ++k_block)
    for (size_t i = rows.begin; i < rows.end; i += gemm_panel_rows)
      accumulate_panel({{.m = std::min(gemm_panel_rows, rows.end - i),
                         .n = b_column_count,
                         .k = std::min(k_block_size, column_count_ - k_block * k_block_size),
                         .b = b.data + k_block * b.column_count * k_block_size,
                         .output = gemm_output::partial_sums(c + i - rows.begin, ldc, true)},
                        data_ + (k_block * count_micropanels(rows_) + i / micropanel_rows) * micropanel_stride});
}

void packed_matrix::accumulate_unpacked_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                                size_t ldc) const {
  constexpr size_t max_sums = 1 << 13;
  alignas(64) float grouped_sums[max_sums];
  const auto add_outer_products =
      select_kernels_for_cpu(gemm_table).element_kernels[unpacked_.type_index].add_outer_products;
  const size_t end = std::min(rows.end, rows_),
               rows_at_once = max_sums / std::max<size_t>(b_column_count, 1) / micropanel_rows * micropanel_rows;
  for (size_t first_row = rows.begin; first_row < end && b_column_count > 0;
       first_row += rows_at_once, c += rows_at_once) {
    const size_t row_count = std::min(rows_at_once, end - first_row);
    // The kernel needs the sums as groups of 16 rows, each with all columns. If c has a single column, its sums have
    // this layout already.
    float* const sums = b_column_count == 1 ? c : grouped_sums;
    const auto for_each_sum_group = [&](auto&& copy_sums) {
      for (size_t column = 0; column < b_column_count && b_column_count > 1; ++column)
        for (size_t row = 0; row < row_count; row += micropanel_rows)
          copy_sums(c + column * ldc + row, grouped_sums + row * b_column_count + column * micropanel_rows);
    };
    for_each_sum_group([](float* c_rows, float* grouped_rows) { std::copy_n(c_rows, micropanel_rows, grouped_rows); });
    for (size_t k_block = 0; k_block < count_k_blocks(column_count_); ++k_block)
      add_outer_products({{{.m = row_count,
                            .n = b_column_count,
                            .k = std::min(k_block_size, column_count_ - k_block * k_block_size),
                            .b = b.data + k_block * b.column_count * k_block_size,
                            .output = gemm_output::partial_sums(sums, 0, true)},
                           unpacked_.element_ptr(first_row, k_block * k_block_size),
                           unpacked_.stride[1]}});
    for_each_sum_group([](float* c_rows, float* grouped_rows) { std::copy_n(grouped_rows, micropanel_rows, c_rows); });
  }
}

}  // namespace velt
