#include "kernels/gemm/product_algorithms.h"

#include "kernels/gemm/blocked_product.h"
#include "kernels/gemm/small_product.h"

#include <algorithm>

namespace velt {

gemm_product gemm_product::restrict_to_tile(const matrix_tile& tile) const {
  gemm_product tile_product = *this;
  tile_product.a = a.submatrix(tile.rows.begin, 0);
  tile_product.b = b.submatrix(0, tile.columns.begin);
  tile_product.c = c.submatrix(tile.rows.begin, tile.columns.begin);
  if (bias.data) tile_product.bias = bias.submatrix(tile.rows.begin, 0);
  tile_product.m = tile.height();
  tile_product.n = tile.width();
  return tile_product;
}

void gemm_product::offset_operands(const std::array<ptrdiff_t, 3>& offsets) {
  c = c.offset_by(offsets[0]);
  a = a.offset_by(offsets[1]);
  b = b.offset_by(offsets[2]);
}

gemm_product gemm_product::transposed() const {
  gemm_product transposed_product = *this;
  transposed_product.a = b.transposed();
  transposed_product.b = a.transposed();
  transposed_product.c = c.transposed();
  transposed_product.bias = matrix();
  std::swap(transposed_product.m, transposed_product.n);
  std::swap(transposed_product.batch_stride[1], transposed_product.batch_stride[2]);
  return transposed_product;
}

namespace {

// For each algorithm, `is_fast_...` tells whether it is faster than those after it in the table. All limits are
// measured.

constexpr size_t min_packed_sums = 256;              // for fewer elements of C, packing A takes longer than it saves

// --- A single row -----------------------------------------------------------------------------------

bool can_multiply_as_column(const gemm_product& gemm) {
  return gemm.can_transpose_row() && (gemm.b.stride[0] == 1 || gemm.b.stride[1] == 1);
}

bool is_fast_as_column(const gemm_product& gemm) {
  if (gemm.n == 1) return false;                     // the transposed product would be a single row again, without end
  const bool has_contiguous_rows = gemm.b.stride[1] == 1;
  if (has_contiguous_rows) return true;              // other algorithms read each column, or pack B
  if (gemm.k <= max_small_k) return false;
  const bool has_fp32_operands = gemm.b.type_index == gemm_type_index(VELTDataTypeFloat32) && is_a_row_major(gemm);
  if (!has_fp32_operands) return true;
  // The other algorithms read such operands in place, too. They are slower for many or long columns.
  constexpr size_t min_columns = 128;
  return gemm.n >= min_columns || (gemm.n >= 8 && gemm.k > k_block_size);
}

// Computes the transposed product, whose only column is read and stored in order. It may have more rows than a tile of
// the algorithm that is chosen for it.
void multiply_as_column(const gemm_product& gemm) {
  gemm_product column = gemm.transposed();
  float bias[max_unpacked_rows];
  if (gemm.bias.data) {                              // one value, which is added to all elements of the row
    float value[8];                                  // `read_column` overwrites all eight
    read_column(gemm.bias, {.length = 1}, value);
    std::fill_n(bias, gemm.n, value[0]);
    column.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  const gemm_algorithm& algorithm = choose_gemm_algorithm(column);
  const size_t tile_rows = std::min(algorithm.max_rows, column.m);
  for (size_t i = 0; i < column.m; i += tile_rows) {
    const range rows = {i, std::min(column.m, i + tile_rows)};
    algorithm.compute(column.restrict_to_tile({.rows = rows, .columns = {0, 1}}));
  }
}

// --- Small products ---------------------------------------------------------------------------------

// Packing is faster if the rows fill registers, and k and C are large enough.
bool is_fast_for_small_k(const gemm_product& gemm) {
  constexpr size_t min_packed_k = 10;
  const bool fills_registers = gemm.m % 8 == 0;
  return !fills_registers || gemm.k < min_packed_k || gemm.m * gemm.n < min_packed_sums;
}

// Whether `multiply_in_place` is as fast as `multiply_small_k`. It multiplies full groups of 8 rows fast, but the
// remaining rows one by one.
bool has_enough_full_row_groups(const gemm_product& gemm) {
  if (gemm.m < 8) return false;
  if (gemm.m == 16 && gemm.n >= 8) return true;
  const size_t min_k = std::max<size_t>(gemm.m % 8 * 4, 5);
  return gemm.k >= min_k;
}

bool is_fast_in_place(const gemm_product& gemm) {
  const bool fits_l1 = static_cast<size_t>(gemm.a.stride[1]) * gemm.k <= max_l1_elements;
  const bool has_cache_conflicts = gemm.n > 8 && gemm.b.stride[1] % 1024 == 0;   // columns share the same cache sets
  if (!fits_l1 || has_cache_conflicts) return false;
  return has_enough_full_row_groups(gemm) || !has_small_k(gemm);
}

// Compared with `multiply_few_columns`, this keeps the four partial sums of each element in registers, and stores only
// their total.
bool is_fast_in_row_chunks(const gemm_product& gemm) {
  if (gemm.n >= 8 || gemm.k > 8) return false;
  // All columns of A are read at the same time. If there are many, this is slow for a large A.
  constexpr size_t max_k_of_large_a = 4, max_small_a_elements = 1 << 21;
  if (gemm.k > max_k_of_large_a && gemm.m > max_small_a_elements / gemm.k) return false;
  // Each chunk is read again for every 1 to 3 columns of B. If k isn't a multiple of 4, and most products are added
  // without partial sums, this takes longer than it saves.
  constexpr size_t max_columns_at_once = 3;
  return gemm.n <= max_columns_at_once || gemm.k % 4 == 0;
}

// --- Products of any size ---------------------------------------------------------------------------

bool is_fast_for_few_columns(const gemm_product& gemm) {
  if (gemm.k < 2) return false;
  if (!is_a_row_major(gemm)) return gemm.m >= 8 && gemm.k >= 4;
  if (gemm.m * gemm.n < min_packed_sums) return true;
  return gemm.k >= gemm.n * select_kernels_for_cpu(gemm_table).min_dot_product_length_per_column;
}

// Whether packing B and transposing the result take less time than packing A.
bool is_fast_transposed(const gemm_product& gemm) {
  constexpr size_t min_rows = 64, min_columns = 8, min_k = 128;
  return gemm.m >= min_rows && gemm.n >= min_columns && gemm.k >= min_k &&
         gemm.n % select_kernels_for_cpu(gemm_table).transposed_column_multiple == 0;
}

bool always_true(const gemm_product&) { return true; }
constexpr size_t unlimited = SIZE_MAX;

}  // namespace

constinit const std::array<gemm_algorithm, 8> gemm_algorithms = {{
    {"in order", needs_order_of_k, always_true, unlimited, unlimited, multiply_in_order},
    {"row as column", can_multiply_as_column, is_fast_as_column, unlimited, max_unpacked_rows, multiply_as_column},
    {"in place", can_multiply_in_place, is_fast_in_place, unlimited, unlimited, multiply_in_place},
    {"small k", has_small_k, is_fast_for_small_k, unlimited, unlimited, multiply_small_k},
    {"row chunks", can_multiply_in_place, is_fast_in_row_chunks, unlimited, unlimited, multiply_row_chunks},
    {"few columns", can_multiply_few_columns, is_fast_for_few_columns, max_unpacked_rows, unlimited,
     multiply_few_columns},
    {"transposed", can_multiply_transposed, is_fast_transposed, max_unpacked_rows, unlimited, multiply_transposed},
    {"packed", always_true, always_true, max_packed_rows, max_packed_columns, multiply_packed},
}};

const gemm_algorithm& choose_gemm_algorithm(const gemm_product& gemm) {
  return *std::find_if(gemm_algorithms.begin(), gemm_algorithms.end(), [&](const gemm_algorithm& algorithm) {
    return algorithm.supports(gemm) && algorithm.is_fast(gemm);
  });
}

}  // namespace velt
