#include "kernels/gemm/product_algorithms.h"

#include <algorithm>

namespace velt {

gemm_product gemm_product::restrict_to_tile(const matrix_tile& tile) const {
  gemm_product tile_product = *this;
  tile_product.a = a.submatrix(tile.rows.begin, 0), tile_product.b = b.submatrix(0, tile.columns.begin);
  tile_product.c = c.submatrix(tile.rows.begin, tile.columns.begin);
  if (bias.data) tile_product.bias = bias.submatrix(tile.rows.begin, 0);
  tile_product.m = tile.height(), tile_product.n = tile.width();
  return tile_product;
}

void gemm_product::offset_operands(const std::array<ptrdiff_t, 3>& offsets) {
  c = c.offset_by(offsets[0]), a = a.offset_by(offsets[1]), b = b.offset_by(offsets[2]);
}

namespace {

// Calls compute_product(product) for each product of a batch.
template <class F> void for_each_batch_item(const gemm_product& gemm, F&& compute_product) {
  gemm_product batch_item = gemm;
  batch_item.batch_count = 1;
  for (size_t remaining = gemm.batch_count; remaining > 0; --remaining, batch_item.offset_operands(gemm.batch_stride))
    compute_product(std::as_const(batch_item));
}

// --- Operands that are read in place ----------------------------------------------------------------

bool has_fp32_operands(const gemm_product& gemm) {
  return gemm.a.type_index == 0 && gemm.b.type_index == 0 && gemm.c.type_index == 0 &&
         (!gemm.bias.data || (gemm.bias.type_index == 0 && gemm.bias.stride[0] == 1));
}

const float* fp32_ptr(const matrix& m) { return reinterpret_cast<const float*>(m.data); }

gemm_block make_unpacked_block(const gemm_product& gemm) {
  const auto ldb = static_cast<size_t>(gemm.b.stride[1]), ldc = static_cast<size_t>(gemm.c.stride[1]);
  gemm_output output = gemm_output::partial_sums(reinterpret_cast<float*>(gemm.c.data), ldc, gemm.beta != 0);
  output.beta = gemm.beta, output.bias = fp32_ptr(gemm.bias);
  return {.m = gemm.m, .n = gemm.n, .k = gemm.k, .b = fp32_ptr(gemm.b), .ldb = ldb, .output = output};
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

// Whether A stays in L1 while it is multiplied by all columns. If `multiply_small_k` also supports the product, there
// have to be enough full groups of 8 rows, too, since the remaining rows are multiplied one by one.
bool is_fast_without_packing(const gemm_product& gemm) {
  constexpr size_t max_l1_elements = 1 << 12;
  const bool has_full_groups = gemm.m >= 8 &&
                               (gemm.k >= std::max<size_t>(gemm.m % 8 * 4, 5) || (gemm.m == 16 && gemm.n >= 8));
  // whether the columns of B map to the same cache sets
  const bool has_cache_conflicts = gemm.n > 8 && gemm.b.stride[1] % 1024 == 0;
  return static_cast<size_t>(gemm.a.stride[1]) * gemm.k <= max_l1_elements && !has_cache_conflicts &&
         (has_full_groups || !is_small_k(gemm));
}

void multiply_without_packing(const gemm_product& gemm) {
  const auto a_k_stride = static_cast<size_t>(gemm.a.stride[1]);
  select_kernels_for_cpu(gemm_table)
      .multiply_panels({{make_unpacked_block(gemm), fp32_ptr(gemm.a), micropanel_rows, a_k_stride},
                        {gemm.batch_count, gemm.batch_stride}});
}

// --- Any k, in blocks -------------------------------------------------------------------------------

constexpr size_t max_packed_rows = 1024, max_packed_columns = 2048;  // maximum size of a tile of C
constexpr size_t max_unpacked_rows = 4096;           // maximum rows of a tile if A is read in place
constexpr size_t max_l1_sums = 1 << 13;              // maximum sums that fit into L1 together with the operands

// Buffers of a thread for packed operands and partial sums. Memory pages that no product writes are never allocated.
// Strides aren't powers of two, since these would map all columns to the same cache sets.
struct gemm_scratch {
  static constexpr size_t ldb = k_block_size + 16;

  alignas(64) float a[gemm_panel_rows / micropanel_rows * micropanel_stride];
  alignas(64) float a_tail[8 * k_block_size];
  alignas(64) float b[max_packed_columns * ldb];
  alignas(64) float bias[max_unpacked_rows];
  alignas(64) float c[(max_packed_rows + 16) * max_packed_columns];  // partial sums, or C as fp32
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

  // Computes the product. Reads the first `unpacked_rows` rows of A in place, and packs the other rows. unpacked_rows
  // has to be a multiple of 8.
  void compute_product(size_t unpacked_rows) {
    choose_output_buffers();
    if (gemm_.bias.data) read_column(gemm_.bias, 0, 0, gemm_.m, scratch_.bias);
    if (unpacked_rows > 0) multiply_rows({0, unpacked_rows}, true);
    if (unpacked_rows < gemm_.m) multiply_rows({unpacked_rows, gemm_.m}, false);
    convert_output();
  }

 private:
  // --- C as fp32 ------------------------------------------------------------------------------------

  // Chooses where to store sums. If C is fp32, they are stored in C itself. But if the columns of C map to the same
  // cache sets or straddle cache lines, and k has several blocks, partial sums are stored in a scratch buffer until the
  // last block is added.
  void choose_output_buffers() {
    const matrix& c = gemm_.c;
    const bool has_slow_column_stride = c.stride[1] % 256 == 0 || c.stride[1] % 8 != 0;
    partial_output_ = {.c = scratch_.c, .ldc = round_up(gemm_.m, 32) + 16};
    final_output_ = partial_output_;
    if (c.type_index == 0) {
      final_output_ = {.c = reinterpret_cast<float*>(c.data), .ldc = static_cast<size_t>(c.stride[1])};
      if (!has_slow_column_stride || gemm_.k <= 2 * k_block_size || gemm_.n < 8) partial_output_ = final_output_;
    } else {
      fp32_c_packing_ = make_fp32_packing(c, gemm_.m, gemm_.n, scratch_.c, partial_output_.ldc);
      partial_output_.ldc = final_output_.ldc = fp32_c_packing_.out_stride;
      if (gemm_.beta != 0) pack_matrix(c, fp32_c_packing_);
    }
  }

  void convert_output() const {
    for (size_t j = 0; j < fp32_c_packing_.columns; ++j)
      write_column(gemm_.c, 0, j, fp32_c_packing_.rows, fp32_c_packing_.out + j * fp32_c_packing_.out_stride);
  }

  // Returns where to store the product of a block of k, from row `first_row` on. The first block multiplies the old
  // values of C by beta, and the last block adds the bias.
  gemm_output output_for_block(size_t first_row, range k_range) const {
    gemm_output output = k_range.end == gemm_.k ? final_output_ : partial_output_;
    const gemm_output& previous_output = k_range.begin == 0 ? final_output_ : partial_output_;
    output.c += first_row;
    if (k_range.begin > 0 || gemm_.beta != 0)
      output.old_c = previous_output.c + first_row, output.old_ldc = previous_output.ldc;
    if (k_range.begin == 0 && gemm_.k != 0) output.beta = gemm_.beta;
    if (gemm_.bias.data && k_range.end == gemm_.k) output.bias = scratch_.bias + first_row;
    return output;
  }

  // --- The product ----------------------------------------------------------------------------------

  // Multiplies some rows of A by all columns of B. If is_a_unpacked, A is read in place, the number of rows is a
  // multiple of 8, and B has fewer than 8 columns.
  void multiply_rows(range rows, bool is_a_unpacked) {
    const bool uses_dot_products = is_a_unpacked && gemm_.a.stride[0] != 1;
    // Limits how many rows of A are multiplied at a time, so that the data that is used repeatedly stays in the caches:
    // the sums of outer products and the packed rows in L1, and the few columns of B for dot products in L2.
    const size_t packed_rows = gemm_.n < 8 ? gemm_panel_rows : 64,
                 outer_product_rows = max_l1_sums / gemm_.n / micropanel_rows * micropanel_rows,
                 rows_at_once = uses_dot_products ? gemm_.m : is_a_unpacked ? outer_product_rows : packed_rows,
                 max_k = uses_dot_products ? 1 << 14 : k_block_size;
    range k_range;
    do {                                             // once for k = 0, too: clears C if beta is 0, and adds the bias
      k_range = {k_range.end, std::min(k_range.end + max_k, gemm_.k)};
      gemm_block block = read_or_pack_b(k_range);
      for (size_t i = rows.begin; i < rows.end; i += rows_at_once) {
        block.m = std::min(rows_at_once, rows.end - i);
        block.output = output_for_block(i, k_range);
        // The part of A that is needed next, which is prefetched: the next rows, or the first rows of the next block of
        // k.
        const matrix next_a = i + rows_at_once < rows.end ? gemm_.a.submatrix(i + rows_at_once, k_range.begin)
                                                          : gemm_.a.submatrix(rows.begin, k_range.end);
        if (is_a_unpacked) multiply_unpacked(gemm_.a.submatrix(i, k_range.begin), block);
        else multiply_packed(gemm_.a.submatrix(i, k_range.begin), block, next_a.data);
      }
    } while (k_range.end < gemm_.k);
  }

  // Returns the arguments for multiplying by a block of B, without those for A. Contiguous fp32 columns of B are read
  // in place if alpha is 1. Columns that map to the same cache sets are packed if they are multiplied by many rows.
  gemm_block read_or_pack_b(range k_range) const {
    const matrix& b = gemm_.b;
    const size_t k = k_range.end - k_range.begin,
                 ldb = round_up(k, k_block_size) + gemm_scratch::ldb - k_block_size;
    const bool has_cache_conflicts = b.stride[1] % 1024 == 0 && gemm_.m > 64;
    if (b.type_index == 0 && b.stride[0] == 1 && b.stride[1] > 0 && gemm_.alpha == 1 && !has_cache_conflicts)
      return {.n = gemm_.n, .k = k, .b = fp32_ptr(b.submatrix(k_range.begin, 0)),
              .ldb = static_cast<size_t>(b.stride[1]), .output = {}};
    gemm_packing packing = make_fp32_packing(b, k, gemm_.n, scratch_.b, ldb);
    packing.scale = gemm_.alpha;
    pack_matrix(b.submatrix(k_range.begin, 0), packing);
    return {.n = gemm_.n, .k = k, .b = scratch_.b, .ldb = packing.out_stride, .output = {}};
  }

  void multiply_packed(const matrix& a, const gemm_block& block, const void* next_a) const {
    const size_t rows_rounded_to_8 = block.m / 8 * 8;
    gemm_panel_batch panel{{block, scratch_.a}, {}, scratch_.a_tail};
    // If A is column-major and B has at least 8 columns, the kernel packs A while it multiplies the first of them.
    if (a.stride[0] == 1 && a.stride[1] > 0 && gemm_.n >= 8) {
      panel.packed_a = scratch_.a, panel.next_a = next_a;
      panel.unpacked_a = a.data, panel.unpacked_a_k_stride = a.stride[1], panel.unpacked_a_type = a.type_index;
    } else {
      pack_matrix(a, {.columns = panel.k, .rows = rows_rounded_to_8, .out = scratch_.a, .out_stride = micropanel_rows,
                      .out_micropanel_stride = micropanel_stride});
    }
    if (rows_rounded_to_8 < panel.m)
      pack_matrix(a.submatrix(rows_rounded_to_8, 0).transposed(), {.columns = panel.m - rows_rounded_to_8,
                                                                   .rows = panel.k,
                                                                   .out = scratch_.a_tail,
                                                                   .out_stride = k_block_size});
    kernels_.multiply_panels(panel);
  }

  void multiply_unpacked(const matrix& a, const gemm_block& block) const {
    constexpr size_t max_short_gemv_rows = 128;
    const gemm_element_kernels& kernels = kernels_.element_kernels[a.type_index];
    if (a.stride[0] != 1) return kernels.compute_dot_products({block, a.data, a.stride[0]});
    if (block.n == 1 && block.m <= max_short_gemv_rows) return kernels.compute_short_gemv({block, a.data, a.stride[1]});
    // Computes four partial sums for each element of C, one for each remainder of the column index in A modulo 4, and
    // then adds the last products one by one.
    const auto add_outer_products = [&](size_t first_k, size_t k, ptrdiff_t k_stride, float* sums,
                                        bool accumulate) {
      gemm_outer_products products{{block, a.element_ptr(0, first_k), a.stride[1] * k_stride}, k_stride};
      products.k = k, products.b += first_k, products.output = gemm_output::partial_sums(sums, 0, accumulate);
      kernels.add_outer_products(products);
    };
    const size_t products_per_sum = block.k / 4, sum_count = round_up(block.m, micropanel_rows) * block.n;
    for (size_t sum_index = 0; sum_index < 4; ++sum_index)
      add_outer_products(sum_index, products_per_sum, 4, scratch_.sums + sum_index * sum_count, false);
    kernels_.add_four_partial_sums(scratch_.sums, sum_count);
    add_outer_products(4 * products_per_sum, block.k % 4, 1, scratch_.sums, true);
    kernels_.store_outer_products(block.output, scratch_.sums, block.m, block.n);
  }

  const gemm_kernels& kernels_ = select_kernels_for_cpu(gemm_table);
  gemm_scratch& scratch_ = thread_scratch<gemm_scratch>();
  const gemm_product& gemm_;
  // Where to store sums before the last block of k is added, and where to store the final sums.
  gemm_output partial_output_, final_output_;
  gemm_packing fp32_c_packing_;                      // layout of C as fp32, if C has another type
};

template <bool unpacked> void multiply_blocked(const gemm_product& gemm) {
  for_each_batch_item(gemm, [](const gemm_product& batch_item) {
    blocked_product(batch_item).compute_product(unpacked ? batch_item.m / 8 * 8 : 0);
  });
}

// --- Small k ----------------------------------------------------------------------------------------

void multiply_small_k_fp32(const gemm_product& gemm) {
  select_kernels_for_cpu(gemm_table)
      .multiply_small_k({make_unpacked_block(gemm), {gemm.batch_count, gemm.batch_stride}, fp32_ptr(gemm.a),
                         gemm.a.stride[0], gemm.a.stride[1], gemm.b.stride[0]});
}

// Whether each matrix of a batch is contiguous, and the next one either follows without a gap or is the same matrix.
bool is_contiguous_batch(const matrix& first_matrix, size_t rows, size_t columns, size_t batch_count,
                         ptrdiff_t batch_stride) {
  const auto height = static_cast<ptrdiff_t>(rows), width = static_cast<ptrdiff_t>(columns);
  return (batch_count == 1 || batch_stride == 0 || batch_stride == height * width) &&
         ((first_matrix.stride[0] == 1 && first_matrix.stride[1] == height) ||
          (first_matrix.stride[1] == 1 && first_matrix.stride[0] == width));
}

// Converts the operands to fp32, as many products at a time as fit into the buffers, and rounds the results. Each
// operand has to be contiguous over the whole batch. For a single product, contiguous rows are enough. Other products
// are computed by multiply_blocked.
constexpr size_t max_converted_values = 1 << 11;
void multiply_small_k_converted(const gemm_product& gemm) {
  alignas(64) float fp32_values[3][max_converted_values], bias[max_converted_rows];
  gemm_product fp32_product = gemm;
  matrix* const fp32_operands[] = {&fp32_product.c, &fp32_product.a, &fp32_product.b};
  const size_t row_counts[] = {gemm.m, gemm.m, gemm.k}, column_counts[] = {gemm.n, gemm.k, gemm.n};
  size_t run_counts[3];
  for (size_t operand = 0; operand < 3; ++operand) {
    matrix& fp32_operand = *fp32_operands[operand];
    const bool is_contiguous = is_contiguous_batch(fp32_operand, row_counts[operand], column_counts[operand],
                                                   gemm.batch_count, gemm.batch_stride[operand]);
    if (!is_contiguous && (gemm.batch_count > 1 || fp32_operand.stride[1] != 1)) return multiply_blocked<false>(gemm);
    run_counts[operand] = is_contiguous ? 1 : row_counts[operand];
    fp32_operand = matrix(fp32_values[operand], VELTDataTypeFloat32,
                          is_contiguous ? fp32_operand.stride[0] : static_cast<ptrdiff_t>(column_counts[operand]),
                          fp32_operand.stride[1]);
  }
  if (gemm.bias.data) {
    read_column(gemm.bias, 0, 0, gemm.m, bias);
    fp32_product.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  const size_t products_at_once = max_converted_values / (std::max(gemm.m, gemm.k) * std::max(gemm.n, gemm.k));
  for (size_t first_product = 0; first_product < gemm.batch_count; first_product += fp32_product.batch_count) {
    fp32_product.batch_count = std::min(products_at_once, gemm.batch_count - first_product);
    const auto convert_operand = [&](auto read_or_write, const matrix& source, size_t operand_index) {
      const size_t run_length = row_counts[operand_index] * column_counts[operand_index] / run_counts[operand_index] *
                                (gemm.batch_stride[operand_index] == 0 ? 1 : fp32_product.batch_count);
      for (size_t run_index = 0; run_index < run_counts[operand_index]; ++run_index) {
        matrix contiguous_run =
            source.submatrix(run_index, 0)
                .offset_by(static_cast<ptrdiff_t>(first_product) * gemm.batch_stride[operand_index]);
        contiguous_run.stride[0] = 1;
        read_or_write(contiguous_run, 0, 0, run_length, fp32_values[operand_index] + run_index * run_length);
      }
    };
    if (gemm.beta != 0) convert_operand(read_column, gemm.c, 0);
    convert_operand(read_column, gemm.a, 1), convert_operand(read_column, gemm.b, 2);
    choose_gemm_algorithm(fp32_product).compute(fp32_product);
    convert_operand(write_column, gemm.c, 0);
  }
}

void multiply_small_k(const gemm_product& gemm) {
  if (has_fp32_operands(gemm)) return multiply_small_k_fp32(gemm);
  const size_t max_columns = max_converted_values / std::max(gemm.m, gemm.k) / 8 * 8;
  if (gemm.n <= max_columns) return multiply_small_k_converted(gemm);
  for_each_batch_item(gemm, [&](const gemm_product& batch_item) {
    for (size_t j = 0; j < gemm.n; j += max_columns)
      multiply_small_k_converted(batch_item.restrict_to_tile({{0, gemm.m}, {j, std::min(gemm.n, j + max_columns)}}));
  });
}

bool always_true(const gemm_product&) { return true; }

constexpr size_t unlimited = SIZE_MAX;

}  // namespace

constinit const std::array<gemm_algorithm, 4> gemm_algorithms = {{
    {"in place", can_multiply_without_packing, is_fast_without_packing, unlimited, unlimited, multiply_without_packing},
    {"shallow", is_small_k, always_true, unlimited, unlimited, multiply_small_k},
    {"few columns",
     [](const gemm_product& gemm) { return gemm.n < 8 && (gemm.a.stride[0] == 1 || gemm.a.stride[1] == 1); },
     [](const gemm_product& gemm) { return gemm.m >= 8 && gemm.k > (gemm.a.stride[0] == 1 ? 3 : 1); },
     max_unpacked_rows, unlimited, multiply_blocked<true>},
    {"packed", always_true, always_true, max_packed_rows, max_packed_columns, multiply_blocked<false>},
}};

const gemm_algorithm& choose_gemm_algorithm(const gemm_product& gemm) {
  return *std::find_if(gemm_algorithms.begin(), gemm_algorithms.end(), [&](const gemm_algorithm& algorithm) {
    return algorithm.supports(gemm) && algorithm.is_fast(gemm);
  });
}

}  // namespace velt
