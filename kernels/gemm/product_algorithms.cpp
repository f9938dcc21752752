#include "kernels/gemm/product_algorithms.h"

#include "foundation/thread_scratch.h"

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

namespace {

// Calls compute_product(product) for each product of a batch.
template <class F> void for_each_batch_item(const gemm_product& gemm, F&& compute_product) {
  gemm_product batch_item = gemm;
  batch_item.batch_count = 1;
  for (size_t i = 0; i < gemm.batch_count; ++i) {
    compute_product(std::as_const(batch_item));
    batch_item.offset_operands(gemm.batch_stride);
  }
}

// --- Operands that are read in place ----------------------------------------------------------------

bool has_fp32_operands(const gemm_product& gemm) {
  return gemm.a.type_index == 0 && gemm.b.type_index == 0 && gemm.c.type_index == 0 &&
         (!gemm.bias.data || (gemm.bias.type_index == 0 && gemm.bias.stride[0] == 1));
}

const float* fp32_ptr(const matrix& m) { return reinterpret_cast<const float*>(m.data); }

// Returns the arguments for a kernel that reads fp32 operands in place, without those for A.
gemm_block make_unpacked_block(const gemm_product& gemm) {
  const auto ldc = static_cast<size_t>(gemm.c.stride[1]);
  gemm_output output =
      gemm_output::partial_sums(reinterpret_cast<float*>(gemm.c.data), {.ldc = ldc, .accumulate = gemm.beta != 0});
  output.beta = gemm.beta;
  output.bias = fp32_ptr(gemm.bias);
  return {
      .m = gemm.m,
      .n = gemm.n,
      .k = gemm.k,
      .b = fp32_ptr(gemm.b),
      .ldb = static_cast<size_t>(gemm.b.stride[1]),
      .output = output,
      .has_separate_columns = gemm.has_separate_columns};
}

// Whether k fits into a single block, and the kernels can read both operands in place.
bool can_multiply_without_packing(const gemm_product& gemm) {
  const auto has_contiguous_columns = [](const matrix& m) { return m.stride[0] == 1 && m.stride[1] > 0; };
  return gemm.k > 0 && gemm.k <= k_block_size && gemm.alpha == 1 && has_fp32_operands(gemm) &&
         has_contiguous_columns(gemm.a) && has_contiguous_columns(gemm.b);
}

// Whether k is so small that packing takes longer than it saves, for any element type. With more than 16 rows, packing
// is faster, unless many tiny products are converted to fp32 together.
constexpr size_t max_converted_rows = 64;
bool is_small_k(const gemm_product& gemm) {
  const size_t max_small_k_rows = has_fp32_operands(gemm) || gemm.n > 16 ? max_small_k : max_converted_rows;
  return gemm.k > 0 && gemm.k <= max_small_k && gemm.m <= max_small_k_rows && gemm.alpha == 1;
}

// Whether `multiply_without_packing` is faster than `multiply_small_k` for a product that both support. It multiplies
// full groups of 8 rows fast, but the remaining rows one by one.
bool has_enough_full_row_groups(const gemm_product& gemm) {
  if (gemm.m < 8) return false;
  if (gemm.m == 16 && gemm.n >= 8) return true;
  const size_t min_k = std::max<size_t>(gemm.m % 8 * 4, 5);
  return gemm.k >= min_k;
}

constexpr size_t max_l1_elements = 1 << 12;          // A then stays in L1 while it is multiplied by all columns

bool is_fast_without_packing(const gemm_product& gemm) {
  const bool fits_l1 = static_cast<size_t>(gemm.a.stride[1]) * gemm.k <= max_l1_elements;
  // whether the columns of B map to the same cache sets
  const bool has_cache_conflicts = gemm.n > 8 && gemm.b.stride[1] % 1024 == 0;
  if (!fits_l1 || has_cache_conflicts) return false;
  return !is_small_k(gemm) || has_enough_full_row_groups(gemm);
}

void multiply_without_packing(const gemm_product& gemm) {
  // The arguments are constructed in the call, since a copy would take a few percent of the time of tiny products.
  const auto a_k_stride = static_cast<size_t>(gemm.a.stride[1]);
  select_kernels_for_cpu(gemm_table)
      .multiply_panels({{make_unpacked_block(gemm), fp32_ptr(gemm.a), micropanel_rows, a_k_stride},
                        {.batch_count = gemm.batch_count, .batch_stride = gemm.batch_stride}});
}

// Multiplies chunks of the rows of A by all columns. Each chunk stays in L1 meanwhile.
void multiply_row_chunks(const gemm_product& gemm) {
  const size_t max_rows = max_l1_elements / gemm.k / 32 * 32;
  for (size_t i = 0; i < gemm.m; i += max_rows) {
    const range rows = {i, std::min(gemm.m, i + max_rows)};
    multiply_without_packing(gemm.restrict_to_tile({.rows = rows, .columns = {0, gemm.n}}));
  }
}

// Whether `multiply_row_chunks` is faster than `multiply_few_columns`. `multiply_row_chunks` keeps the four partial
// sums of each element in registers, and stores only their total. All limits are measured:
// - All columns of A are read at the same time. If there are many, this is slow for a large A.
// - Each chunk is read again for every 1 to 3 columns of B. If k isn't a multiple of 4, and most products are added
//   without partial sums, this takes longer than it saves.
bool is_fast_in_row_chunks(const gemm_product& gemm) {
  constexpr size_t max_k = 8, max_k_of_large_a = 4, max_columns_at_once = 3;
  constexpr size_t max_small_a_elements = 1 << 21;
  if (gemm.n >= 8 || gemm.k > max_k) return false;
  if (gemm.k > max_k_of_large_a && gemm.m > max_small_a_elements / gemm.k) return false;
  return gemm.n <= max_columns_at_once || gemm.k % 4 == 0;
}

// --- Any k, in blocks -------------------------------------------------------------------------------

constexpr size_t max_packed_rows = 1024, max_packed_columns = 2048;  // maximum size of a tile of C
constexpr size_t max_unpacked_rows = 4096;           // maximum rows of a tile if A is read in place
constexpr size_t max_l1_sums = 1 << 13;              // maximum sums that fit into L1 together with the operands

// Buffers of a thread for packed operands and partial sums. Memory pages that no product writes are never allocated.
// Strides aren't powers of two, since these would map all columns to the same cache sets.
struct gemm_scratch {
  static constexpr size_t column_padding = 16;       // floats between columns: a cache line
  static constexpr size_t ldb = k_block_size + column_padding;

  alignas(64) float a[gemm_panel_rows / micropanel_rows * micropanel_stride];
  alignas(64) float a_tail[8 * k_block_size];
  alignas(64) float b[max_packed_columns * ldb];
  alignas(64) float bias[max_unpacked_rows];
  alignas(64) float c[(max_packed_rows + column_padding) * max_packed_columns];      // partial sums, or C as fp32
  alignas(64) float sums[4 * max_l1_sums];
};

// Returns the layout for copying a matrix to `out` as fp32. `out_stride` is the number of floats from one column to the
// next. Short contiguous columns are copied as a single long column, which is faster.
gemm_packing make_fp32_packing(const matrix& source, size_t rows, size_t columns, float* out, size_t out_stride) {
  const bool is_contiguous = rows <= 64 && source.stride[0] == 1 && source.stride[1] == static_cast<ptrdiff_t>(rows);
  if (is_contiguous) return {.columns = 1, .rows = rows * columns, .out = out, .out_stride = rows};
  return {.columns = columns, .rows = rows, .out = out, .out_stride = out_stride};
}

class blocked_product {
 public:
  explicit blocked_product(const gemm_product& gemm) : gemm_(gemm) {}

  // Computes the product. Reads the first `unpacked_rows` rows of A in place, and packs the other rows. If
  // `unpacked_rows` isn't 0, it is a multiple of 8, and B has fewer than 8 columns.
  void compute_product(size_t unpacked_rows) {
    choose_output_buffers();
    if (gemm_.bias.data) read_column(gemm_.bias, {.length = gemm_.m}, scratch_.bias);
    const auto unpacked_strategy = gemm_.a.stride[0] == 1 ? strategy::outer_products : strategy::dot_products;
    if (unpacked_rows > 0) multiply_rows({0, unpacked_rows}, unpacked_strategy);
    if (unpacked_rows < gemm_.m) multiply_rows({unpacked_rows, gemm_.m}, strategy::packed_panels);
    convert_output();
  }

  // Computes the transposed product, C^T = B^T * A^T. The rows of A are the columns of A^T, so they needn't be packed.
  // Only the few columns of B are. `can_multiply_transposed` checks the requirements.
  void compute_transposed_product() {
    choose_output_buffers();
    if (gemm_.bias.data) read_column(gemm_.bias, {.length = gemm_.m}, scratch_.bias);
    const size_t block_size = packed_block_size(gemm_.n);
    for (size_t p = 0; p < gemm_.k; p += k_block_size)
      pack_transposed_b({p, std::min(gemm_.k, p + k_block_size)}, scratch_.b + p / k_block_size * block_size);
    constexpr size_t rows_at_once = 24;              // read in parallel, from their first element to the last one
    const size_t sums_stride = round_up(gemm_.n, 8);
    for (size_t i = 0; i < gemm_.m; i += rows_at_once) {
      const size_t row_count = std::min(rows_at_once, gemm_.m - i);
      // The hardware prefetcher then also follows short rows. Prefetching all of their elements would take longer than
      // it saves.
      for (size_t next_row = i + row_count; next_row < std::min(gemm_.m, i + 2 * rows_at_once); ++next_row)
        __builtin_prefetch(fp32_ptr(gemm_.a.submatrix(next_row, 0)), 0, 2);
      for (size_t p = 0; p < gemm_.k; p += k_block_size) {
        const float* const panel = scratch_.b + p / k_block_size * block_size;
        const gemm_block block = {
            .m = gemm_.n,
            .n = row_count,
            .k = std::min(k_block_size, gemm_.k - p),
            .b = fp32_ptr(gemm_.a.submatrix(i, p)),
            .ldb = static_cast<size_t>(gemm_.a.stride[0]),
            .output = gemm_output::partial_sums(scratch_.sums, {.ldc = sums_stride, .accumulate = p > 0})};
        constexpr gemm_strided_batch single_product;
        kernels_.multiply_panels({{block, panel}, single_product, panel + tail_offset(gemm_.n)});
      }
      gemm_output output = final_output_;
      output.c += i;
      if (gemm_.bias.data) output.bias = scratch_.bias + i;
      kernels_.store_transposed(output, scratch_.sums, sums_stride, row_count, gemm_.n);
    }
    convert_output();
  }

  // Whether `scratch_.b` has space for the packed columns of B.
  static bool can_pack_transposed_b(size_t k, size_t n) {
    return ceil_div(k, k_block_size) * packed_block_size(n) <= sizeof(gemm_scratch::b) / sizeof(float);
  }

 private:
  // How rows of A are multiplied.
  enum class strategy {
    packed_panels,                                   // packs A
    outer_products,                                  // reads a column-major A in place
    dot_products                                     // reads a row-major A in place
  };

  // --- C as fp32 ------------------------------------------------------------------------------------

  // Chooses where to store sums. k is split into blocks, whose products are added one after another. The last block
  // stores the sums in `final_output_`, and all others in `partial_output_`. If C isn't fp32, both are a scratch
  // buffer, which is converted at the end.
  void choose_output_buffers() {
    const matrix& c = gemm_.c;
    partial_output_ = {.c = scratch_.c, .ldc = round_up(gemm_.m, 32) + gemm_scratch::column_padding};
    if (c.type_index != gemm_type_index(VELTDataTypeFloat32)) {
      fp32_c_packing_ = make_fp32_packing(c, gemm_.m, gemm_.n, scratch_.c, partial_output_.ldc);
      partial_output_.ldc = fp32_c_packing_.out_stride;        // smaller if C is copied as a single long column
      final_output_ = partial_output_;
      if (gemm_.beta != 0) pack_matrix(c, fp32_c_packing_);
      return;
    }
    final_output_ = {.c = reinterpret_cast<float*>(c.data), .ldc = static_cast<size_t>(c.stride[1])};
    // Partial sums are stored in C, too, unless its columns map to the same cache sets or straddle cache lines. But if
    // there are few blocks of k or few columns, the scratch buffer takes longer than it saves.
    const bool has_cache_conflicts = c.stride[1] % 256 == 0, straddles_cache_lines = c.stride[1] % 8 != 0;
    const bool has_few_partial_sums = gemm_.k <= 2 * k_block_size || gemm_.n < 8;
    const bool uses_scratch = (has_cache_conflicts || straddles_cache_lines) && !has_few_partial_sums;
    if (!uses_scratch) partial_output_ = final_output_;
  }

  // Rounds the sums to the type of C, and stores them in C. Does nothing if C is fp32.
  void convert_output() const {
    for (size_t j = 0; j < fp32_c_packing_.columns; ++j)
      write_column(gemm_.c, {.column = j, .length = fp32_c_packing_.rows},
                   fp32_c_packing_.out + j * fp32_c_packing_.out_stride);
  }

  // Returns where to store the product of a block of k, from row `first_row` on. The first block multiplies the old
  // values of C by beta, and the last block adds the bias. Other blocks add their sums to those of the previous ones:
  // by default, `gemm_output::beta` is 1. If k is 0, C isn't multiplied by beta, as gemm.h specifies.
  gemm_output output_for_block(size_t first_row, range k_range) const {
    const bool is_first_block = k_range.begin == 0, is_last_block = k_range.end == gemm_.k;
    gemm_output output = is_last_block ? final_output_ : partial_output_;
    output.c += first_row;
    if (!is_first_block || gemm_.beta != 0) {
      const gemm_output& previous_output = is_first_block ? final_output_ : partial_output_;
      output.old_c = previous_output.c + first_row;
      output.old_ldc = previous_output.ldc;
    }
    if (is_first_block && gemm_.k != 0) output.beta = gemm_.beta;
    if (is_last_block && gemm_.bias.data) output.bias = scratch_.bias + first_row;
    return output;
  }

  // --- The product ----------------------------------------------------------------------------------

  // Returns how many rows of A are multiplied at a time, so that the data that is used repeatedly stays in the caches.
  // The packed rows and the partial sums must also fit into `gemm_scratch`.
  size_t rows_at_once(strategy row_strategy) const {
    if (row_strategy == strategy::dot_products) return gemm_.m;        // reuses the few columns of B, from L2
    if (row_strategy == strategy::outer_products)                      // reuses the sums, from L1
      return max_l1_sums / gemm_.n / micropanel_rows * micropanel_rows;
    constexpr size_t max_l1_rows = 64;                                 // reuses the packed rows of A, from L1
    return gemm_.n < 8 ? gemm_panel_rows : max_l1_rows;
  }

  // Multiplies some rows of A by all columns of B, one block of k after another. `row_strategy` tells whether the rows
  // of A are packed, or read in place: as columns for outer products, or as rows for dot products.
  void multiply_rows(range rows, strategy row_strategy) {
    const size_t max_rows = rows_at_once(row_strategy);
    // Dot products split k into blocks themselves. With this limit, a part of the few columns of B still stays in L2.
    constexpr size_t max_dot_product_k = 1 << 14;
    const size_t max_k = row_strategy == strategy::dot_products ? max_dot_product_k : k_block_size;
    range k_range;
    do {                                             // once for k = 0, too: clears C if beta is 0, and adds the bias
      k_range = {k_range.end, std::min(k_range.end + max_k, gemm_.k)};
      gemm_block block = read_or_pack_b(k_range);
      block.has_separate_columns = gemm_.has_separate_columns;
      for (size_t i = rows.begin; i < rows.end; i += max_rows) {
        block.m = std::min(max_rows, rows.end - i);
        block.output = output_for_block(i, k_range);
        const matrix a = gemm_.a.submatrix(i, k_range.begin);
        if (row_strategy == strategy::dot_products) {
          kernels_.element_kernels[a.type_index].compute_dot_products({block, a.data, a.stride[0]});
        } else if (row_strategy == strategy::outer_products) {
          multiply_unpacked_columns(a, block);
        } else {
          // The part of A that is needed next is prefetched: the next rows, or the first rows of the next block of k.
          const bool has_more_rows = i + max_rows < rows.end;
          const matrix next_a = has_more_rows ? gemm_.a.submatrix(i + max_rows, k_range.begin)
                                              : gemm_.a.submatrix(rows.begin, k_range.end);
          multiply_packed(a, block, next_a.data);
        }
      }
    } while (k_range.end < gemm_.k);
  }

  // Returns the arguments for multiplying by a block of B, without those for A. Contiguous fp32 columns of B are read
  // in place if alpha is 1. Columns that map to the same cache sets are packed if they are multiplied by many rows.
  gemm_block read_or_pack_b(range k_range) const {
    const matrix b = gemm_.b.submatrix(k_range.begin, 0);
    const size_t k = k_range.size();
    const bool has_contiguous_floats =
        b.type_index == gemm_type_index(VELTDataTypeFloat32) && b.stride[0] == 1 && b.stride[1] > 0;
    const bool has_cache_conflicts = b.stride[1] % 1024 == 0;        // 4 KiB apart: the columns share cache sets
    const bool has_many_rows = gemm_.m > 64;
    if (has_contiguous_floats && gemm_.alpha == 1 && !(has_cache_conflicts && has_many_rows)) {
      const auto ldb = static_cast<size_t>(b.stride[1]);
      return {.n = gemm_.n, .k = k, .b = fp32_ptr(b), .ldb = ldb, .output = {}};
    }
    const size_t packed_ldb = round_up(k, k_block_size) + gemm_scratch::column_padding;
    gemm_packing packing = make_fp32_packing(b, k, gemm_.n, scratch_.b, packed_ldb);
    packing.scale = gemm_.alpha;
    pack_matrix(b, packing);
    return {.n = gemm_.n, .k = k, .b = scratch_.b, .ldb = packing.out_stride, .output = {}};
  }

  // `pack_transposed_b` packs a block of k of B^T like a panel of A. The last n % 8 columns of B follow `tail_offset`
  // floats later. `packed_block_size` returns the number of floats for n columns.
  static size_t tail_offset(size_t n) { return ceil_div(n / 8, 2) * micropanel_stride; }
  static size_t packed_block_size(size_t n) { return tail_offset(n) + n % 8 * k_block_size; }
  void pack_transposed_b(range k_range, float* panel) const {
    const matrix b = gemm_.b.submatrix(k_range.begin, 0);
    const size_t full_group_columns = gemm_.n / 8 * 8;
    pack_matrix(b.transposed(), {.columns = k_range.size(),
                                 .rows = full_group_columns,
                                 .out = panel,
                                 .out_stride = micropanel_rows,
                                 .out_micropanel_stride = micropanel_stride});
    if (full_group_columns == gemm_.n) return;
    pack_matrix(b.submatrix(0, full_group_columns), {.columns = gemm_.n - full_group_columns,
                                                     .rows = k_range.size(),
                                                     .out = panel + tail_offset(gemm_.n),
                                                     .out_stride = k_block_size});
  }

  // Multiplies some rows of A by the block of B that `block` describes, and stores beta * (old values of C) + product +
  // bias. First packs the rows as fp32: full groups of 8 rows in `scratch_.a`, in micropanels of 16 rows, and the last
  // rows in `scratch_.a_tail`. `next_a` is the A of the next call, which is prefetched.
  void multiply_packed(const matrix& a, const gemm_block& block, const void* next_a) const {
    const size_t full_group_rows = block.m / 8 * 8;
    constexpr gemm_strided_batch single_product;
    gemm_panel_batch panel{{block, scratch_.a}, single_product, scratch_.a_tail};
    // If A is column-major, the kernel packs A while it multiplies the first full group of 8 columns of B.
    const bool packs_in_kernel = a.stride[0] == 1 && a.stride[1] > 0 && block.full_group_columns() > 0;
    if (packs_in_kernel) {
      panel.packed_a = scratch_.a;
      panel.unpacked_a = a.data;
      panel.unpacked_a_k_stride = a.stride[1];
      panel.unpacked_a_type = a.type_index;
      panel.next_a = next_a;
    } else {
      pack_matrix(a, {.columns = block.k,
                      .rows = full_group_rows,
                      .out = scratch_.a,
                      .out_stride = micropanel_rows,
                      .out_micropanel_stride = micropanel_stride});
    }
    if (full_group_rows < block.m) {                 // the last rows aren't in micropanels, but each is contiguous
      const matrix tail_rows = a.submatrix(full_group_rows, 0);
      pack_matrix(tail_rows.transposed(), {.columns = block.m - full_group_rows,
                                           .rows = block.k,
                                           .out = scratch_.a_tail,
                                           .out_stride = k_block_size});
    }
    kernels_.multiply_panels(panel);
  }

  // Multiplies a column-major A, which is read in place.
  void multiply_unpacked_columns(const matrix& a, const gemm_block& block) const {
    constexpr size_t max_short_gemv_rows = 128;
    const gemm_element_kernels& kernels = kernels_.element_kernels[a.type_index];
    if (block.n == 1 && block.m <= max_short_gemv_rows) return kernels.compute_short_gemv({block, a.data, a.stride[1]});
    // Computes four partial sums for each element of C, one for each remainder of the column index in A modulo 4, and
    // then adds the last products one by one. gemm_kernels.h defines this order for fewer than 8 columns.
    const size_t products_per_sum = block.k / 4;
    const size_t sum_count = round_up(block.m, micropanel_rows) * block.n;
    for (size_t sum_index = 0; sum_index < 4; ++sum_index) {
      const product_selection every_fourth = {.first_k = sum_index, .count = products_per_sum, .k_step = 4};
      gemm_outer_products products = select_products(a, block, every_fourth);
      products.output = gemm_output::overwriting(scratch_.sums + sum_index * sum_count);
      kernels.add_outer_products(products);
    }
    kernels_.add_four_partial_sums(scratch_.sums, sum_count);
    const product_selection last_products = {.first_k = 4 * products_per_sum, .count = block.k % 4};
    gemm_outer_products products = select_products(a, block, last_products);
    products.output = gemm_output::accumulating(scratch_.sums);
    kernels.add_outer_products(products);
    kernels_.store_outer_products(block.output, scratch_.sums, block.m, block.n);
  }

  // Some outer products of a block: that of column `first_k` of A, and those of every `k_step`-th column after it.
  struct product_selection {
    size_t first_k, count;
    ptrdiff_t k_step = 1;
  };
  // Returns the arguments for computing only the selected products, except for where to store them.
  static gemm_outer_products select_products(const matrix& a, const gemm_block& block,
                                             const product_selection& selection) {
    const ptrdiff_t k_step = selection.k_step;
    gemm_outer_products products{{block, a.element_ptr(0, selection.first_k), k_step * a.stride[1]}, k_step};
    products.k = selection.count;
    products.b += selection.first_k;
    return products;
  }

  const gemm_kernels& kernels_ = select_kernels_for_cpu(gemm_table);
  gemm_scratch& scratch_ = thread_scratch<gemm_scratch>();
  const gemm_product& gemm_;
  // Where to store sums before the last block of k is added, and where to store the final sums.
  gemm_output partial_output_, final_output_;
  gemm_packing fp32_c_packing_;                      // layout of C as fp32, if C has another type
};

void multiply_few_columns(const gemm_product& gemm) {
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    const size_t full_group_rows = batch_item.m / 8 * 8;
    blocked_product(batch_item).compute_product(full_group_rows);
  });
}

void multiply_transposed(const gemm_product& gemm) {
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    blocked_product(batch_item).compute_transposed_product();
  });
}

void multiply_packed(const gemm_product& gemm) {
  constexpr size_t unpacked_rows = 0;
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    blocked_product(batch_item).compute_product(unpacked_rows);
  });
}

// --- Small k ----------------------------------------------------------------------------------------

void multiply_small_k_fp32(const gemm_product& gemm) {
  const gemm_kernels& kernels = select_kernels_for_cpu(gemm_table);
  const auto multiply = gemm.in_order ? kernels.multiply_small_k_in_order : kernels.multiply_small_k;
  multiply({make_unpacked_block(gemm),
            {.batch_count = gemm.batch_count, .batch_stride = gemm.batch_stride},
            fp32_ptr(gemm.a),
            gemm.a.stride[0],
            gemm.a.stride[1],
            gemm.b.stride[0]});
}

// Whether each matrix of a batch is contiguous, and the next one either follows without a gap or is the same matrix.
bool is_contiguous_batch(const matrix& first_matrix, size_t rows, size_t columns, size_t batch_count,
                         ptrdiff_t batch_stride) {
  const auto height = static_cast<ptrdiff_t>(rows), width = static_cast<ptrdiff_t>(columns);
  const bool is_column_major = first_matrix.stride[0] == 1 && first_matrix.stride[1] == height;
  const bool is_row_major = first_matrix.stride[1] == 1 && first_matrix.stride[0] == width;
  const bool follows_without_gap = batch_count == 1 || batch_stride == 0 || batch_stride == height * width;
  return (is_column_major || is_row_major) && follows_without_gap;
}

// The fp32 copy of an operand of small products. The operand has to be contiguous over the whole batch. For a single
// product, contiguous rows are enough.
constexpr size_t max_converted_values = 1 << 11;
class fp32_operand {
 public:
  fp32_operand(const matrix& original, size_t rows, size_t columns, size_t batch_count, ptrdiff_t batch_stride)
      : original_(original), batch_stride_(batch_stride) {
    const bool is_contiguous = is_contiguous_batch(original, rows, columns, batch_count, batch_stride);
    is_supported_ = is_contiguous || (batch_count == 1 && original.stride[1] == 1);
    run_count_ = is_contiguous ? 1 : rows;
    run_length_ = rows * columns / run_count_;
    row_stride_ = is_contiguous ? original.stride[0] : static_cast<ptrdiff_t>(columns);
  }

  bool is_supported() const { return is_supported_; }
  matrix fp32_matrix() { return matrix(values_, VELTDataTypeFloat32, row_stride_, original_.stride[1]); }

  // Convert the operand of some products of the batch to fp32, or store the copy in the original.
  void read_products(size_t first_product, size_t product_count) {
    const size_t length = converted_run_length(product_count);
    for (size_t run = 0; run < run_count_; ++run)
      read_column(contiguous_run(first_product, run), {.length = length}, values_ + run * length);
  }
  void write_products(size_t first_product, size_t product_count) const {
    const size_t length = converted_run_length(product_count);
    for (size_t run = 0; run < run_count_; ++run)
      write_column(contiguous_run(first_product, run), {.length = length}, values_ + run * length);
  }

 private:
  // Returns the number of contiguous values that are converted at once. If all products have the same operand, it is
  // converted only once.
  size_t converted_run_length(size_t product_count) const {
    return batch_stride_ == 0 ? run_length_ : run_length_ * product_count;
  }
  matrix contiguous_run(size_t first_product, size_t run) const {
    matrix contiguous_run =
        original_.submatrix(run, 0).offset_by(static_cast<ptrdiff_t>(first_product) * batch_stride_);
    contiguous_run.stride[0] = 1;
    return contiguous_run;
  }

  const matrix original_;                            // the operand of the first product
  const ptrdiff_t batch_stride_;
  bool is_supported_;
  size_t run_count_, run_length_;                    // contiguous runs in each matrix: the whole matrix, or its rows
  ptrdiff_t row_stride_;                             // of the copy
  alignas(64) float values_[max_converted_values];
};

// Converts the operands to fp32, as many products at a time as fit into the buffers, and rounds the results. Products
// whose operands `fp32_operand` doesn't support are computed by `multiply_packed`.
void multiply_small_k_converted(const gemm_product& gemm) {
  const size_t batch_count = gemm.batch_count;
  const auto [c_stride, a_stride, b_stride] = gemm.batch_stride;
  fp32_operand c(gemm.c, gemm.m, gemm.n, batch_count, c_stride);
  fp32_operand a(gemm.a, gemm.m, gemm.k, batch_count, a_stride);
  fp32_operand b(gemm.b, gemm.k, gemm.n, batch_count, b_stride);
  if (!c.is_supported() || !a.is_supported() || !b.is_supported()) return multiply_packed(gemm);
  // The copies are as dense as the supported operands, so the strides between the products of the batch are the same.
  gemm_product fp32_product = gemm;
  fp32_product.c = c.fp32_matrix();
  fp32_product.a = a.fp32_matrix();
  fp32_product.b = b.fp32_matrix();
  alignas(64) float bias[max_converted_rows];
  if (gemm.bias.data) {
    read_column(gemm.bias, {.length = gemm.m}, bias);
    fp32_product.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  const size_t largest_operand = std::max(gemm.m, gemm.k) * std::max(gemm.n, gemm.k);
  const size_t products_at_once = max_converted_values / largest_operand;        // at least 1, see `multiply_small_k`
  for (size_t first_product = 0; first_product < batch_count; first_product += products_at_once) {
    const size_t product_count = std::min(products_at_once, batch_count - first_product);
    if (gemm.beta != 0) c.read_products(first_product, product_count);
    a.read_products(first_product, product_count);
    b.read_products(first_product, product_count);
    fp32_product.batch_count = product_count;
    // The chosen algorithm may be `multiply_small_k`, which called this function. With fp32 operands,
    // `multiply_small_k` doesn't call this function again.
    choose_gemm_algorithm(fp32_product).compute(fp32_product);
    c.write_products(first_product, product_count);
  }
}

void multiply_small_k(const gemm_product& gemm) {
  if (has_fp32_operands(gemm)) return multiply_small_k_fp32(gemm);
  // The operands of a product must fit into the buffers, so wide ones are computed in several parts. These begin at
  // multiples of 8 columns, so that the order of additions stays the same.
  const size_t max_columns = max_converted_values / std::max(gemm.m, gemm.k) / 8 * 8;
  if (gemm.n <= max_columns) return multiply_small_k_converted(gemm);
  for_each_batch_item(gemm, [&](const gemm_product& batch_item) {
    for (size_t j = 0; j < gemm.n; j += max_columns) {
      const range columns = {j, std::min(gemm.n, j + max_columns)};
      multiply_small_k_converted(batch_item.restrict_to_tile({.rows = {0, gemm.m}, .columns = columns}));
    }
  });
}

// --- The choice of an algorithm ---------------------------------------------------------------------

bool can_read_few_columns_in_place(const gemm_product& gemm) {
  return gemm.n < 8 && (gemm.a.stride[0] == 1 || gemm.a.stride[1] == 1);
}
bool is_fast_for_few_columns(const gemm_product& gemm) {
  if (gemm.m < 8 || gemm.k < 2) return false;
  const bool is_column_major = gemm.a.stride[0] == 1;
  if (is_column_major) return gemm.k >= 4;
  constexpr size_t min_packed_sums = 256;            // for fewer elements of C, packing A takes longer than it saves
  if (gemm.m * gemm.n < min_packed_sums) return true;
  return gemm.k >= gemm.n * select_kernels_for_cpu(gemm_table).min_dot_product_length_per_column;
}

bool has_contiguous_fp32_rows(const matrix& m) { return m.type_index == 0 && m.stride[1] == 1 && m.stride[0] > 0; }

// The rows of A are read in place. beta must be 0, because old values of C would have to be added before the second
// block of k.
bool can_multiply_transposed(const gemm_product& gemm) {
  constexpr size_t max_columns = 32;
  if (gemm.has_separate_columns) return false;
  return has_contiguous_fp32_rows(gemm.a) && gemm.alpha == 1 && gemm.beta == 0 && gemm.n <= max_columns && gemm.k > 0 &&
         blocked_product::can_pack_transposed_b(gemm.k, gemm.n);
}
// Whether packing B and transposing the result take less time than packing A.
bool is_fast_transposed(const gemm_product& gemm) {
  constexpr size_t min_rows = 64, min_columns = 8, min_k = 128;        // measured
  return gemm.m >= min_rows && gemm.n >= min_columns && gemm.k >= min_k &&
         gemm.n % select_kernels_for_cpu(gemm_table).transposed_column_multiple == 0;
}

// Whether `multiply_small_k` is faster than packing. It reads the elements of a row-major A one by one, which takes
// longer than packing them if they fill a micropanel.
bool is_fast_for_small_k(const gemm_product& gemm) {
  constexpr size_t min_packed_k = 10, min_packed_columns = 16;         // measured
  const bool fills_micropanel = gemm.m == micropanel_rows && gemm.k >= min_packed_k;
  return !(has_contiguous_fp32_rows(gemm.a) && fills_micropanel && gemm.n >= min_packed_columns);
}

bool always_true(const gemm_product&) { return true; }

// --- A single row -----------------------------------------------------------------------------------

// C must be a single row of contiguous elements. With another alpha, the other operand would be scaled, and rounded.
bool can_transpose_single_row(const gemm_product& gemm) {
  if (gemm.has_separate_columns) return false;
  return gemm.m == 1 && gemm.alpha == 1 && gemm.c.stride[1] == 1 && (gemm.b.stride[0] == 1 || gemm.b.stride[1] == 1);
}

// The other algorithms also read contiguous fp32 columns of B in place. They are as fast or faster, unless B is large.
// All limits are measured.
bool is_fast_for_single_row(const gemm_product& gemm) {
  constexpr size_t min_columns = 32, min_elements_of_large_b = 1 << 17;
  if (gemm.n < min_columns || gemm.k <= max_small_k) return false;
  const bool has_contiguous_floats = gemm.b.type_index == 0 && gemm.b.stride[0] == 1;
  return !has_contiguous_floats || gemm.n * gemm.k >= min_elements_of_large_b;
}

// Returns the transposed product, C^T = B^T * A^T, which has a single column. Leaves out the bias.
gemm_product transpose_single_row(const gemm_product& gemm) {
  const auto [c_stride, a_stride, b_stride] = gemm.batch_stride;
  gemm_product transposed_product = gemm;
  transposed_product.a = gemm.b.transposed();
  transposed_product.b = gemm.a.transposed();
  transposed_product.c = gemm.c.transposed();
  transposed_product.bias = matrix();
  std::swap(transposed_product.m, transposed_product.n);
  transposed_product.batch_stride = {c_stride, b_stride, a_stride};
  return transposed_product;
}

// Computes the transposed product. `multiply_few_columns` then reads each part of B only once, and in order.
void multiply_single_row(const gemm_product& gemm) {
  gemm_product transposed_product = transpose_single_row(gemm);
  float bias[max_unpacked_rows];
  if (gemm.bias.data) {                              // one value, which is added to all elements of the row
    float value[8];                                  // `read_column` overwrites all eight
    read_column(gemm.bias, {.length = 1}, value);
    std::fill_n(bias, gemm.n, value[0]);
    transposed_product.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  multiply_few_columns(transposed_product);
}

// A transposed matrix times a vector, such as J^T r, is a single row here. The transposed product reads the matrix in
// place.
bool can_read_single_row_in_place(const gemm_product& gemm) {
  return can_transpose_single_row(gemm) && !gemm.bias.data && can_multiply_without_packing(transpose_single_row(gemm));
}
// The last n % 8 elements are computed one by one. This is slow for a large k, and for a small k unless there are many
// other elements. All limits are measured.
bool is_fast_for_single_row_in_place(const gemm_product& gemm) {
  const size_t tail_length = gemm.n % 8;
  if (gemm.n == 1 || tail_length * gemm.k > 160) return false;
  return gemm.n <= 16 || gemm.k >= 8 || gemm.n >= 16 * tail_length;
}
void multiply_single_row_in_place(const gemm_product& gemm) {
  const gemm_product transposed_product = transpose_single_row(gemm);
  choose_gemm_algorithm(transposed_product).compute(transposed_product);
}

constexpr size_t unlimited = SIZE_MAX;
// Computes products with `in_order`.
constexpr gemm_algorithm in_order_algorithm = {
    "in order", is_small_k, always_true, unlimited, unlimited, multiply_small_k_fp32};

}  // namespace

constinit const std::array<gemm_algorithm, 8> gemm_algorithms = {{
    {"single row", can_transpose_single_row, is_fast_for_single_row, unlimited, max_unpacked_rows, multiply_single_row},
    {"single row in place", can_read_single_row_in_place, is_fast_for_single_row_in_place, unlimited, max_unpacked_rows,
     multiply_single_row_in_place},
    {"in place", can_multiply_without_packing, is_fast_without_packing, unlimited, unlimited, multiply_without_packing},
    {"shallow", is_small_k, is_fast_for_small_k, unlimited, unlimited, multiply_small_k},
    {"row chunks", can_multiply_without_packing, is_fast_in_row_chunks, unlimited, unlimited, multiply_row_chunks},
    {"few columns", can_read_few_columns_in_place, is_fast_for_few_columns, max_unpacked_rows, unlimited,
     multiply_few_columns},
    {"transposed", can_multiply_transposed, is_fast_transposed, max_unpacked_rows, unlimited, multiply_transposed},
    {"packed", always_true, always_true, max_packed_rows, max_packed_columns, multiply_packed},
}};

const gemm_algorithm& choose_gemm_algorithm(const gemm_product& gemm) {
  if (gemm.in_order) return in_order_algorithm;
  return *std::find_if(gemm_algorithms.begin(), gemm_algorithms.end(), [&](const gemm_algorithm& algorithm) {
    return algorithm.supports(gemm) && algorithm.is_fast(gemm);
  });
}

}  // namespace velt
