#include "kernels/gemm/gemm.h"

#include "foundation/config.h"
#include "kernels/gemm/product_algorithms.h"
#include "platform/parallel.h"

#include <algorithm>
#include <numeric>

namespace velt {

namespace {

// Splits a batch of products into tasks. A task computes either several whole products, or one tile of a product. All
// tiles have about the same size.
class work_partition {
 public:
  // Splits a batch of `product_count` products into tasks. A task computes the same tile of C for `products_per_task_`
  // products. So it computes several small products, or a part of one large product. `row_splits_` and `column_splits_`
  // are the numbers of tiles along the rows and the columns of C. They start with the smallest numbers whose tiles the
  // algorithm supports.
  work_partition(const gemm_product& gemm, const gemm_algorithm& algorithm, size_t product_count, size_t threads)
      : product_count_(product_count), rows_(gemm.m), columns_(gemm.n),
        row_splits_(ceil_div(gemm.m, algorithm.max_rows)), column_splits_(ceil_div(gemm.n, algorithm.max_columns)) {
    if (threads == 1) {
      products_per_task_ = product_count;
      return;
    }
    // `estimate_tile_macs` and `tile_count` use the members that are initialized above.
    const size_t tile_macs = estimate_tile_macs(gemm);
    const size_t target_task_count = 6 * threads;    // many small tasks let all threads finish at about the same time
    const bool are_products_small = tile_count() == 1 && tile_macs < 2 * min_task_macs;
    if (are_products_small) {
      const size_t max_products_per_task = ceil_div(product_count, target_task_count);
      products_per_task_ = std::clamp<size_t>(min_task_macs / tile_macs, 1, max_products_per_task);
      return;
    }
    // More tiles would have less than `min_task_macs` each. With `balanced_tile_count`, all threads get the same number
    // of tasks.
    const size_t max_tile_count = tile_count() * tile_macs / min_task_macs;
    const size_t target_tile_count = std::min(balanced_tile_count(target_task_count, threads), max_tile_count);
    if (target_tile_count > tile_count()) split_tiles(gemm, target_tile_count, threads);
  }

  size_t task_count() const { return tile_count() * ceil_div(product_count_, products_per_task_); }
  // Returns the products of the batch that a task computes.
  range products(size_t task) const {
    const size_t begin = task / tile_count() * products_per_task_;
    return {begin, std::min(product_count_, begin + products_per_task_)};
  }
  // Returns the tile of C that a task computes for each of its products.
  matrix_tile tile(size_t task) const {
    const size_t tile_index = task % tile_count();
    return {.rows = split_evenly(rows_, row_alignment, tile_index % row_splits_, row_splits_),
            .columns = split_evenly(columns_, column_alignment, tile_index / row_splits_, column_splits_)};
  }

 private:
  static constexpr size_t min_task_macs = 1 << 19;   // multiply-accumulates that take about 5 microseconds
  // Tiles begin at multiples of these numbers. Multiples of 8 are required: see `gemm_product::restrict_to_tile`.
  static constexpr size_t row_alignment = 32, column_alignment = 8;

  size_t tile_count() const { return row_splits_ * column_splits_; }

  // Returns how long a tile takes, as a number of multiply-accumulates. This is at least 1, even if k is 0.
  size_t estimate_tile_macs(const gemm_product& gemm) const {
    constexpr size_t min_cost_columns = 32;          // with fewer columns, reading A takes longer than multiplying
    const size_t cost_per_column = gemm.has_separate_columns ? 3 : 1;          // measured
    const size_t cost_columns = std::max(round_up(columns_, 8) * cost_per_column, min_cost_columns);
    return round_up(rows_, 16) / row_splits_ * cost_columns / column_splits_ * std::max<size_t>(gemm.k, 1);
  }

  // Returns the smallest number of tiles of each product with which all threads get the same number of tasks.
  size_t tiles_for_even_load(size_t threads) const { return threads / std::gcd(threads, product_count_); }
  // Returns how many tiles each product needs for about `target_task_count` tasks, of which all threads get the same
  // number.
  size_t balanced_tile_count(size_t target_task_count, size_t threads) const {
    const size_t min_tile_count = tiles_for_even_load(threads);
    return std::max<size_t>(1, target_task_count / (product_count_ * min_tile_count)) * min_tile_count;
  }

  // Splits each C into about `target_tile_count` tiles. If there are few columns, much of the time is spent on reading
  // A. Then the columns aren't split, so that each row of A is read by a single task.
  void split_tiles(const gemm_product& gemm, size_t target_tile_count, size_t threads) {
    const bool is_a_column_major = gemm.a.stride[0] == 1;
    const size_t max_unsplit_columns = is_a_column_major ? 128 : 32;             // measured, like the next limits
    const size_t min_column_major_rows = columns_ < 8 ? 8 : 128;
    const size_t min_unsplit_rows = is_a_column_major ? min_column_major_rows : threads * row_alignment;
    const bool reads_rows_once = columns_ <= max_unsplit_columns && rows_ >= min_unsplit_rows;
    if (!reads_rows_once) split_columns(target_tile_count);
    const bool reads_columns_in_runs = reads_rows_once && is_a_column_major;
    split_rows(target_tile_count, reads_columns_in_runs ? min_contiguous_rows(threads) : row_alignment, threads);
  }

  // Returns the minimum number of rows of a tile for which the columns of A are read in long contiguous runs. With more
  // columns of B, tasks take longer. Smaller tasks then keep a task from being delayed for long while it waits for a
  // core.
  size_t min_contiguous_rows(size_t threads) const {
    return min_rows_per_task(rows_, std::clamp<size_t>(columns_ / 8, 1, 4) * threads);
  }

  void split_columns(size_t target_tile_count) {
    const size_t max_row_splits = ceil_div(rows_, row_alignment);
    const size_t max_column_splits = ceil_div(columns_, column_alignment);
    while (column_splits_ < target_tile_count && 2 * column_splits_ <= max_column_splits) {
      const bool are_row_splits_enough = column_splits_ * max_row_splits >= target_tile_count;
      if (are_row_splits_enough && !are_tiles_too_wide(target_tile_count)) return;
      column_splits_ *= 2;
    }
  }

  // Whether the columns of C should be split into more tiles. For each column of tiles, A is packed again, and for each
  // row of tiles, B is read again. So tiles should be about square, but have at least 128 columns.
  bool are_tiles_too_wide(size_t target_tile_count) const {
    constexpr size_t min_width = 128;
    const size_t width = columns_ / column_splits_;
    return width >= 2 * min_width && width > 2 * rows_ * column_splits_ / target_tile_count;
  }

  void split_rows(size_t target_tile_count, size_t min_rows, size_t threads) {
    const size_t max_row_splits = ceil_div(rows_, min_rows);
    size_t row_splits = std::min(target_tile_count / column_splits_, max_row_splits);
    // With 12 tiles for 8 threads, half of the threads would wait for the other half. Several columns of tiles have so
    // many tiles that this hardly matters.
    const size_t even_row_splits = row_splits - row_splits % tiles_for_even_load(threads);
    if (column_splits_ == 1 && even_row_splits >= row_splits_) row_splits = even_row_splits;
    row_splits_ = std::max(row_splits_, row_splits);
  }

  static constexpr range split_evenly(size_t size, size_t alignment, size_t part, size_t part_count) {
    const range units = even_chunk(ceil_div(size, alignment), part, part_count);
    return {units.begin * alignment, std::min(size, units.end * alignment)};
  }

  size_t product_count_, rows_, columns_, row_splits_, column_splits_, products_per_task_ = 1;
};

// Computes a tile of some products of the batch.
void compute_tile(const gemm_algorithm& algorithm, const gemm_product& gemm, const matrix_tile& tile,
                  const loop_nest<3>& batch, range products) {
  for_each_inner_loop(batch, products, [&](const auto& operand_offsets, size_t batch_count) {
    gemm_product tile_product = gemm.restrict_to_tile(tile);
    tile_product.offset_operands(operand_offsets);
    tile_product.batch_count = batch_count;
    algorithm.compute(tile_product);
  });
}

// If a batch multiplies the same matrix by many vectors, such as points that are rotated, merges the products along its
// innermost dimension into one. The vectors become the columns of B. Each of them still counts as a product of its own
// (`has_separate_columns`), so the order of additions stays the same.
void merge_vectors(gemm_product& gemm, loop_nest<3>& batch) {
  constexpr size_t min_vectors = 4;                    // for fewer, merging can take longer than it saves
  if (batch.rank == 0 || batch.size[0] < min_vectors) return;
  const auto [c_stride, a_stride, b_stride] = std::array{batch.stride[0][0], batch.stride[1][0], batch.stride[2][0]};
  const bool are_vectors_in_b = gemm.n == 1 && a_stride == 0;
  const bool are_vectors_in_a = gemm.can_transpose_row() && !gemm.bias.data && b_stride == 0;
  if (!are_vectors_in_b && !are_vectors_in_a) return;
  const ptrdiff_t vector_stride = are_vectors_in_b ? b_stride : a_stride;
  const bool are_column_strides = c_stride > 0 && vector_stride > 0;             // kernels have unsigned strides
  if (!are_column_strides) return;
  if (!are_vectors_in_b) {
    gemm = gemm.transposed();
    std::swap(batch.stride[1], batch.stride[2]);
  }
  gemm.c.stride[1] = c_stride;
  gemm.b.stride[1] = vector_stride;
  gemm.n = batch.size[0];
  gemm.has_separate_columns = true;
  batch.remove_dimension(0);
}

matrix to_matrix(const view& v) { return matrix(v, v.stride[0], v.stride[1]); }

bool are_types_supported(const gemm_product& gemm) {
  return is_gemm_float(gemm.a.type_index) && is_gemm_float(gemm.b.type_index) && is_gemm_float(gemm.c.type_index) &&
         (!gemm.bias.data || is_gemm_float(gemm.bias.type_index));
}

// Whether the order of additions that gemm_kernels.h defines is that of k for all elements of C.
// - Full groups of 8 rows and 8 columns: always, within a block of k.
// - The last m % 8 rows or n % 8 columns: up to 3 products. More of them have four partial sums.
// - Both: up to 2 products, whose sum is the same in any order. Even 3 products have four partial sums here.
bool always_adds_in_order(size_t m, size_t n, size_t k) {
  const bool has_full_row_groups = m % 8 == 0, has_full_column_groups = n % 8 == 0;
  if (has_full_row_groups && has_full_column_groups) return k <= k_block_size;
  const size_t max_products = has_full_row_groups || has_full_column_groups ? 3 : 2;
  return k <= max_products;
}

}  // namespace

bool can_add_in_order(size_t m, size_t n, size_t k, bool has_fp32_operands) {
  return always_adds_in_order(m, n, k) || (has_fp32_operands && k > 0 && k <= max_small_k);
}

// Splits the products into tasks, and computes each with the algorithm that is fastest for the sizes and layouts.
// `options.batch` has a position for each product, with the offsets of its matrices.
int gemm(const view& a, const view& b, const view& c, const gemm_options& options) {
  static constexpr loop_nest<3> single_product;
  const loop_nest<3>& batch = options.batch ? *options.batch : single_product;
  if (c.size[0] == 0 || c.size[1] == 0 || batch.run_count() == 0) return 0;
  gemm_product gemm{.a = to_matrix(a),
                    .b = to_matrix(b),
                    .c = to_matrix(c),
                    .bias = options.bias ? to_matrix(*options.bias) : matrix(),
                    .m = c.size[0],
                    .n = c.size[1],
                    .k = a.size[1],
                    .alpha = options.alpha,
                    .beta = options.beta,
                    // `merge_vectors` changes the sizes, but not the order of additions.
                    .in_order = options.in_order && !always_adds_in_order(c.size[0], c.size[1], a.size[1])};
  if (!are_types_supported(gemm) || c.stride[0] != 1) return -1;
  if (gemm.m == 1) gemm.a.stride[0] = 1;               // not used, but with 1, A counts as contiguous
  loop_nest<3> nest = batch;
  if (nest.rank > 1) {
    remove_unit_dimensions(nest);
    merge_dimensions(nest);
  }
  merge_vectors(gemm, nest);
  // An algorithm computes the products along the innermost dimension of the batch in one call.
  for (size_t i = 0; i < 3; ++i) gemm.batch_stride[i] = nest.stride[i][0];

  const size_t threads = resolve_thread_count(options.threads);
  const gemm_algorithm& algorithm = choose_gemm_algorithm(gemm);
  const work_partition partition(gemm, algorithm, nest.run_count(), threads);
  // Selecting a tile and the products of a task would take up to a sixth of the time of tiny products.
  const bool computes_all_at_once = partition.task_count() == 1 && nest.rank <= 1;
  if (computes_all_at_once) {
    gemm.batch_count = nest.run_count();
    algorithm.compute(gemm);
    return 0;
  }
  parallel_apply(partition.task_count(), threads, [&](size_t task, size_t) {
    compute_tile(algorithm, gemm, partition.tile(task), nest, partition.products(task));
  });
  return 0;
}

float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment) {
  if (n <= 0) return 0;
  ptrdiff_t x_stride = x_increment, y_stride = y_increment;
  // Reversing both vectors doesn't change which elements are multiplied.
  if (y_stride < 0) {
    x_stride = -x_stride;
    y_stride = -y_stride;
  }
  if (x_stride < 0) x -= (n - 1) * x_stride;
  return select_kernels_for_cpu(gemm_table).sdot(static_cast<size_t>(n), x, x_stride, y, y_stride);
}

}  // namespace velt
