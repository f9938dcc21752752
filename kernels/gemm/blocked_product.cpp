#include "kernels/gemm/blocked_product.h"

#include "foundation/thread_scratch.h"

#include <algorithm>

namespace velt {
namespace {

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
  // `unpacked_rows` isn't 0, B has fewer than 8 columns. If A is column-major, `unpacked_rows` is a multiple of 8.
  void compute_product(size_t unpacked_rows) {
    choose_output_buffers();
    if (gemm_.bias.data) read_column(gemm_.bias, {.length = gemm_.m}, scratch_.bias);
    const auto unpacked_strategy = is_a_row_major(gemm_) ? strategy::dot_products : strategy::outer_products;
    if (unpacked_rows > 0) multiply_rows({0, unpacked_rows}, unpacked_strategy);
    if (unpacked_rows < gemm_.m) multiply_rows({unpacked_rows, gemm_.m}, strategy::packed_panels);
    convert_output();
  }

  // Computes the transposed product, a few rows of A at a time. Each of them is multiplied by all columns of B.
  void compute_transposed_product() {
    choose_output_buffers();
    if (gemm_.bias.data) read_column(gemm_.bias, {.length = gemm_.m}, scratch_.bias);
    for (size_t p = 0; p < gemm_.k; p += k_block_size) pack_transposed_b({p, std::min(gemm_.k, p + k_block_size)});
    // The kernel reads these rows in parallel, from their first element to the last one.
    constexpr size_t rows_at_once = 24;
    static_assert(rows_at_once % 8 == 0, "the order of additions differs for the last m % 8 rows");
    for (size_t i = 0; i < gemm_.m; i += rows_at_once) {
      const range rows = {i, std::min(i + rows_at_once, gemm_.m)};
      // The hardware prefetcher then also follows short rows. Prefetching all of their elements would take longer than
      // it saves.
      for (size_t next_row = rows.end; next_row < std::min(gemm_.m, rows.end + rows_at_once); ++next_row)
        __builtin_prefetch(gemm_.a.submatrix(next_row, 0).data, 0, 2);
      multiply_rows_transposed(rows);
    }
    convert_output();
  }

  // Whether `scratch_.b` has space for the packed columns of B.
  static bool can_pack_transposed_b(size_t k, size_t n) {
    return ceil_div(k, k_block_size) * transposed_panel_size(n) <= sizeof(gemm_scratch::b) / sizeof(float);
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

  // How many rows of A, and how many products of each sum, are multiplied at a time, so that the data that is used
  // repeatedly stays in the caches. The packed rows and the partial sums must also fit into `gemm_scratch`.
  struct block_limits { size_t rows, k; };
  block_limits get_block_limits(strategy row_strategy) const {
    switch (row_strategy) {
      case strategy::packed_panels: {                // reuses the packed rows of A, from L1
        constexpr size_t max_l1_rows = 64;
        return {.rows = gemm_.n < 8 ? gemm_panel_rows : max_l1_rows, .k = k_block_size};
      }
      case strategy::outer_products:                 // reuses the sums, from L1
        return {.rows = max_l1_sums / gemm_.n / micropanel_rows * micropanel_rows, .k = k_block_size};
      case strategy::dot_products: break;            // reuses the few columns of B, from L2
    }
    constexpr size_t max_l2_k = 1 << 14;             // the kernel splits k into blocks itself
    return {.rows = gemm_.m, .k = max_l2_k};
  }

  // Multiplies some rows of A by all columns of B, one block of k after another.
  void multiply_rows(range rows, strategy row_strategy) {
    const block_limits limits = get_block_limits(row_strategy);
    range k_range;
    do {                                             // once for k = 0, too: clears C if beta is 0, and adds the bias
      k_range = {k_range.end, std::min(k_range.end + limits.k, gemm_.k)};
      gemm_block block = read_or_pack_b(k_range);
      block.has_separate_columns = gemm_.has_separate_columns;
      for (size_t i = rows.begin; i < rows.end; i += limits.rows) {
        block.m = std::min(limits.rows, rows.end - i);
        block.output = output_for_block(i, k_range);
        // The part of A that is needed next: the next rows, or the first rows of the next block of k.
        const bool has_more_rows = i + limits.rows < rows.end;
        const matrix next_a = has_more_rows ? gemm_.a.submatrix(i + limits.rows, k_range.begin)
                                            : gemm_.a.submatrix(rows.begin, k_range.end);
        multiply_block(row_strategy, gemm_.a.submatrix(i, k_range.begin), block, next_a);
      }
    } while (k_range.end < gemm_.k);
  }

  // Multiplies some rows of A by the block of B that `block` describes, and stores beta * (old values of C) + product +
  // bias. `next_a` is the A of the next call, which may be prefetched.
  void multiply_block(strategy row_strategy, const matrix& a, const gemm_block& block, const matrix& next_a) const {
    switch (row_strategy) {
      case strategy::packed_panels: return multiply_packed_rows(a, block, next_a.data);
      case strategy::outer_products: return multiply_unpacked_columns(a, block);
      case strategy::dot_products:
        return kernels_.element_kernels[a.type_index].compute_dot_products({block, a.data, a.stride[0]});
    }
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
      return {.n = gemm_.n, .k = k, .b = b.floats(), .ldb = ldb, .output = {}};
    }
    const size_t packed_ldb = round_up(k, k_block_size) + gemm_scratch::column_padding;
    gemm_packing packing = make_fp32_packing(b, k, gemm_.n, scratch_.b, packed_ldb);
    packing.scale = gemm_.alpha;
    pack_matrix(b, packing);
    return {.n = gemm_.n, .k = k, .b = scratch_.b, .ldb = packing.out_stride, .output = {}};
  }

  // Packs some rows of A as fp32, and multiplies them. Full groups of 8 rows are packed in `scratch_.a`, in micropanels
  // of 16 rows, and the last rows in `scratch_.a_tail`.
  void multiply_packed_rows(const matrix& a, const gemm_block& block, const void* next_a) const {
    const size_t full_group_rows = block.m / 8 * 8;
    constexpr gemm_strided_batch single_product;
    gemm_panel_batch panel{{block}, single_product};
    panel.a = scratch_.a;
    panel.a_tail_rows = scratch_.a_tail;
    // If A is column-major, the kernel packs A while it multiplies the first full group of 8 columns of B. It can't read
    // columns backwards.
    const bool packs_in_kernel = a.stride[0] == 1 && a.stride[1] > 0 && block.full_group_columns() > 0;
    if (packs_in_kernel) {
      panel.packed_a = scratch_.a;                   // where to pack A; null if `panel.a` is already packed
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

  // --- The transposed product -----------------------------------------------------------------------

  // `scratch_.b` has a panel for each block of k. It contains the columns of B like the rows of a packed A: full groups
  // of 8 columns in micropanels, and from `tail_offset` on the last n % 8 columns.
  static size_t tail_offset(size_t n) { return ceil_div(n / 8, 2) * micropanel_stride; }
  static size_t transposed_panel_size(size_t n) { return tail_offset(n) + n % 8 * k_block_size; }
  float* transposed_panel(size_t first_k) const {
    return scratch_.b + first_k / k_block_size * transposed_panel_size(gemm_.n);
  }

  void pack_transposed_b(range k_range) const {
    const matrix b = gemm_.b.submatrix(k_range.begin, 0);
    const size_t full_group_columns = gemm_.n / 8 * 8;
    float* const panel = transposed_panel(k_range.begin);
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

  // Multiplies some rows of A by the packed columns of B. The sums are transposed when they are stored in C.
  void multiply_rows_transposed(range rows) const {
    const size_t sums_stride = round_up(gemm_.n, 8);
    for (size_t p = 0; p < gemm_.k; p += k_block_size) {
      const float* const panel = transposed_panel(p);
      const gemm_block block = {
          .m = gemm_.n,
          .n = rows.size(),
          .k = std::min(k_block_size, gemm_.k - p),
          .b = gemm_.a.submatrix(rows.begin, p).floats(),
          .ldb = static_cast<size_t>(gemm_.a.stride[0]),
          .output = gemm_output::partial_sums(scratch_.sums, {.ldc = sums_stride, .accumulate = p > 0})};
      constexpr gemm_strided_batch single_product;
      kernels_.multiply_panels({{block, panel}, single_product, panel + tail_offset(gemm_.n)});
    }
    gemm_output output = final_output_;
    output.c += rows.begin;
    if (gemm_.bias.data) output.bias = scratch_.bias + rows.begin;
    kernels_.store_transposed(output, scratch_.sums, sums_stride, rows.size(), gemm_.n);
  }

  const gemm_kernels& kernels_ = select_kernels_for_cpu(gemm_table);
  gemm_scratch& scratch_ = thread_scratch<gemm_scratch>();
  const gemm_product& gemm_;
  // Where to store sums before the last block of k is added, and where to store the final sums.
  gemm_output partial_output_, final_output_;
  gemm_packing fp32_c_packing_;                      // layout of C as fp32, if C has another type
};

}  // namespace

void multiply_packed(const gemm_product& gemm) {
  constexpr size_t unpacked_rows = 0;
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    blocked_product(batch_item).compute_product(unpacked_rows);
  });
}

bool is_a_row_major(const gemm_product& gemm) {
  return gemm.a.stride[1] == 1 && (gemm.a.stride[0] != 1 || gemm.m == 1);
}

bool can_multiply_few_columns(const gemm_product& gemm) {
  return gemm.n < 8 && (gemm.a.stride[0] == 1 || gemm.a.stride[1] == 1);
}
void multiply_few_columns(const gemm_product& gemm) {
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    const size_t unpacked_rows = is_a_row_major(batch_item) ? batch_item.m : batch_item.m / 8 * 8;
    blocked_product(batch_item).compute_product(unpacked_rows);
  });
}

bool can_multiply_transposed(const gemm_product& gemm) {
  constexpr size_t max_columns = 32;
  const matrix& a = gemm.a;
  const bool has_contiguous_fp32_rows =
      a.type_index == gemm_type_index(VELTDataTypeFloat32) && a.stride[1] == 1 && a.stride[0] > 0;
  if (!has_contiguous_fp32_rows || gemm.has_separate_columns || gemm.n > max_columns) return false;
  // beta must be 0, because old values of C would have to be added before the second block of k.
  return gemm.alpha == 1 && gemm.beta == 0 && gemm.k > 0 && blocked_product::can_pack_transposed_b(gemm.k, gemm.n);
}
void multiply_transposed(const gemm_product& gemm) {
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    blocked_product(batch_item).compute_transposed_product();
  });
}

}  // namespace velt
