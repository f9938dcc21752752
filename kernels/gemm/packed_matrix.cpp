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
    first_row += count;
    values += count;
    value_count -= count;
  }
}

std::optional<size_t> packed_matrix::required_floats(size_t rows, size_t columns) {
  return checked_mul(checked_mul(count_k_blocks(columns), count_micropanels(rows)), micropanel_stride);
}

float* packed_matrix::micropanel_ptr(size_t row, size_t k_block) const {
  return data_ + (k_block * count_micropanels(rows_) + row / micropanel_rows) * micropanel_stride;
}

void packed_matrix::pack(const view& source, size_t threads) const {
  const matrix unpacked(source, source.stride[0], source.stride[1]);
  constexpr size_t rows_per_task = 64;
  const size_t k_block_count = count_k_blocks(column_count_);
  parallel_apply(ceil_div(rows_, rows_per_task) * k_block_count, threads, [&](size_t task, size_t) {
    const size_t first_row = task / k_block_count * rows_per_task;
    const range rows = {first_row, std::min(first_row + rows_per_task, rows_)};
    pack_rows(unpacked, rows, task % k_block_count);
  });
}

void packed_matrix::pack_rows(const matrix& source, range rows, size_t k_block) const {
  const size_t row_count = rows.size();
  const bool has_partial_micropanel = row_count % micropanel_rows != 0;
  if (has_partial_micropanel) std::fill_n(micropanel_ptr(rows.end, k_block), micropanel_stride, 0.0f);
  pack_matrix(source.submatrix(rows.begin, k_block * k_block_size), {.columns = k_block_length(k_block),
                                                                     .rows = row_count,
                                                                     .out = micropanel_ptr(rows.begin, k_block),
                                                                     .out_stride = micropanel_rows,
                                                                     .out_micropanel_stride = micropanel_stride});
}

void packed_matrix::accumulate_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                       size_t ldc) const {
  if (b_column_count == 0) return;
  if (unpacked_.data) accumulate_unpacked_product(rows, b, b_column_count, c, ldc);
  else accumulate_packed_product(rows, b, b_column_count, c, ldc);
}

// Multiplies some packed rows of the matrix by columns of b, and adds the products to c. Processes one block of up to
// 128 columns of the matrix after another, and as many rows at a time as a panel has. Packed rows are padded to a
// multiple of 16.
void packed_matrix::accumulate_packed_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                              size_t ldc) const {
  const auto accumulate_panel = select_kernels_for_cpu(gemm_table).accumulate_panel_product;
  for (size_t k_block = 0; k_block < count_k_blocks(column_count_); ++k_block) {
    for (size_t i = rows.begin; i < rows.end; i += gemm_panel_rows) {
      const gemm_block block = {
          .m = std::min(gemm_panel_rows, rows.end - i),
          .n = b_column_count,
          .k = k_block_length(k_block),
          .b = b.element_ptr(k_block * k_block_size, 0),
          .ldb = k_block_size,
          .output = gemm_output::accumulating(c + i - rows.begin, ldc)};
      accumulate_panel({block, micropanel_ptr(i, k_block)});
    }
  }
}

namespace {

// Where the sums of some rows are stored. Groups of 16 rows are contiguous in each column.
struct sum_layout {
  float* sums;
  size_t group_stride, column_stride;        // in floats
};
void copy_sums(const sum_layout& from, const sum_layout& to, size_t row_count, size_t column_count) {
  for (size_t column = 0; column < column_count; ++column)
    for (size_t group = 0; group * micropanel_rows < row_count; ++group)
      std::copy_n(from.sums + column * from.column_stride + group * from.group_stride, micropanel_rows,
                  to.sums + column * to.column_stride + group * to.group_stride);
}

}  // namespace

// Multiplies some rows of the matrix, which is read in place, by columns of b, and adds the products to c. The kernel
// expects the sums in groups of 16 rows, each with all columns of b. So the columns of c are copied to this layout and
// back. b has at most `max_outer_product_columns` columns.
void packed_matrix::accumulate_unpacked_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                                size_t ldc) const {
  constexpr size_t max_sums = 1 << 13;
  alignas(64) float grouped_sums[max_sums];
  const size_t rows_at_once = max_sums / b_column_count / micropanel_rows * micropanel_rows;
  const size_t end = std::min(rows.end, rows_);
  for (size_t first_row = rows.begin; first_row < end; first_row += rows_at_once) {
    const range current_rows = {first_row, std::min(first_row + rows_at_once, end)};
    float* const current_c = c + first_row - rows.begin;
    if (b_column_count == 1) {                       // the sums of a single column are in the right order already
      add_outer_products(current_rows, b, b_column_count, current_c);
      continue;
    }
    const size_t row_count = current_rows.size();
    const sum_layout columns = {.sums = current_c, .group_stride = micropanel_rows, .column_stride = ldc};
    const sum_layout groups = {
        .sums = grouped_sums,
        .group_stride = micropanel_rows * b_column_count,
        .column_stride = micropanel_rows};
    copy_sums(columns, groups, row_count, b_column_count);
    add_outer_products(current_rows, b, b_column_count, grouped_sums);
    copy_sums(groups, columns, row_count, b_column_count);
  }
}

// Multiplies some rows of a matrix that is read in place (`unpacked_`) by columns of b, and adds the products to
// `sums`. The columns of the matrix are processed in blocks of up to 128, since the elements of a column of b are only
// contiguous within such a block.
//
// The sums have the layout of the kernel: groups of 16 rows, each with all columns. The sum of row i, counted from
// rows.begin, and column j is at sums[i / 16 * 16 * b_column_count + j * 16 + i % 16]. With two columns, for example,
// the first 16 floats are the sums of rows 0 to 15 and column 0, and the next 16 those of the same rows and column 1.
void packed_matrix::add_outer_products(range rows, const packed_columns& b, size_t b_column_count, float* sums) const {
  const gemm_element_kernels& kernels = select_kernels_for_cpu(gemm_table).element_kernels[unpacked_.type_index];
  for (size_t k_block = 0; k_block < count_k_blocks(column_count_); ++k_block) {
    const size_t first_column = k_block * k_block_size;
    const gemm_block block = {
        .m = rows.size(),
        .n = b_column_count,
        .k = k_block_length(k_block),
        .b = b.element_ptr(first_column, 0),
        .ldb = k_block_size,
        .output = gemm_output::accumulating(sums)};
    kernels.add_outer_products({{block, unpacked_.element_ptr(rows.begin, first_column), unpacked_.stride[1]}});
  }
}

}  // namespace velt
