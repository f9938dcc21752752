#include "kernels/contraction/contraction.h"

#include "foundation/config.h"
#include "kernels/contraction/contraction_kernels.h"
#include "kernels/contraction/contraction_tile.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace velt {
namespace {

// Computes a contraction as one or more matrix products, whose results are added up in `out`. `row_dim` and
// `column_dim` of the plan are the rows and columns of the output, and `inner_dim` is the dimension over which each
// product sums. There is a product for each position of the remaining summed dimensions (`sum_nest`), and of the output
// dimensions with stride 0 (`accumulation_nest`), whose results belong to the same elements. The first product replaces
// the output, unless `accumulate` is set.
int multiply_matrices(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const contraction_params& params = plan.params;
  const contraction_dimension &rows = plan.row_dim, &columns = plan.column_dim, &inner = plan.inner_dim;
  view a_matrix = matrix_view(a, params.a_type, rows.size, inner.size, rows.a_stride, inner.a_stride);
  view b_matrix = matrix_view(b, params.b_type, inner.size, columns.size, inner.b_stride, columns.b_stride);
  const view output_matrix =
      matrix_view(out, params.out_type, rows.size, columns.size, rows.out_stride, columns.out_stride);
  const bool is_single_product = params.sum_nest.run_count() == 1 && plan.accumulation_nest.run_count() == 1;
  if (params.matrix_dims && params.matrix_dims->is_fully_connected && is_single_product) {
    // Callers only set `is_fully_connected` if alpha is 1 and `accumulate` is false. Each row of a has the weights of a
    // neuron, and each column of b is a row of input.
    static constexpr view no_bias;
    const VELTActivation no_activation = {};
    return fully_connected_batch(b_matrix, transposed(a_matrix), no_bias, output_matrix, no_activation, plan.batch(),
                                 threads);
  }
  gemm_options options = {.alpha = params.alpha,
                          .beta = params.accumulate ? 1.0f : 0.0f,
                          .batch = &plan.batch(),
                          .in_order = !params.matrix_dims,
                          .threads = threads};
  int status = 0;
  for_each_run(plan.accumulation_nest, all_runs(plan.accumulation_nest), [&](const auto& outer, size_t) {
    for_each_run(params.sum_nest, all_runs(params.sum_nest), [&](const auto& inner_offset, size_t) {
      if (status != 0) return;
      a_matrix.data = element_ptr(a, params.a_type, outer[0] + inner_offset[0]);
      b_matrix.data = element_ptr(b, params.b_type, outer[1] + inner_offset[1]);
      status = gemm(a_matrix, b_matrix, output_matrix, options);
      options.beta = 1;                              // the other products are added
    });
  });
  return status;
}

// Fewer multiply-accumulates aren't worth several threads, since waking them takes longer than it saves.
constexpr size_t min_parallel_macs = 1 << 16;

// Returns the maximum number of rows in a tile.
size_t rows_per_tile(const contraction_plan& plan, size_t threads) {
  constexpr size_t rows_of_small_tile = 32;
  if (plan.contiguous_dimension > 0) return 1;
  // Results depend on this size: the last tile splits its sums after loops if it has few rows.
  if (plan.splits_few_sums_after_loops) return rows_of_small_tile;
  // Several threads share a single column of long sums, even if it only fills one large tile.
  const bool has_single_column = plan.column_dim.size == 1;
  const bool is_large_tile_worth_threads = max_tile_rows * plan.params.sum_nest.run_count() >= min_parallel_macs;
  if (threads != 1 && has_single_column && is_large_tile_worth_threads) return rows_of_small_tile;
  return max_tile_rows;
}

// Splits the output into chunks, which threads compute. A chunk is a tile of the output, for some batch items.
class output_partition {
 public:
  output_partition(const contraction_plan& plan, size_t threads)
      : rows_(plan.row_dim.size), columns_(plan.column_dim.size), batch_count_(plan.batch().run_count()),
        tile_rows_(std::min(rows_, rows_per_tile(plan, threads))),
        tile_columns_(std::min(columns_, threads == 1 ? max_tile_columns : max_tile_columns / 2)),
        tiles_per_column_(ceil_div(rows_, tile_rows_)),
        tiles_per_matrix_(tiles_per_column_ * ceil_div(columns_, tile_columns_)) {
    const size_t sums_per_item = rows_ * columns_ * plan.accumulation_nest.run_count();
    macs_per_item_ = std::max<size_t>(sums_per_item * plan.params.sum_nest.run_count(), 1);
    constexpr size_t min_chunk_macs = 1 << 13;       // minimum work of a thread, in multiply-accumulates
    items_per_chunk_ = std::clamp<size_t>(min_chunk_macs / macs_per_item_, 1, batch_count_);
  }

  size_t chunk_count() const { return tiles_per_matrix_ * ceil_div(batch_count_, items_per_chunk_); }
  matrix_tile tile(size_t chunk) const {
    const size_t first_row = chunk % tiles_per_column_ * tile_rows_;
    const size_t first_column = chunk % tiles_per_matrix_ / tiles_per_column_ * tile_columns_;
    return {.rows = {first_row, std::min(first_row + tile_rows_, rows_)},
            .columns = {first_column, std::min(first_column + tile_columns_, columns_)}};
  }
  range batch_items(size_t chunk) const {
    const size_t first_item = chunk / tiles_per_matrix_ * items_per_chunk_;
    return {first_item, std::min(first_item + items_per_chunk_, batch_count_)};
  }

  bool is_worth_several_threads() const { return macs_per_item_ * batch_count_ >= min_parallel_macs; }

 private:
  size_t rows_, columns_, batch_count_;              // size of the output
  size_t tile_rows_, tile_columns_;
  size_t tiles_per_column_, tiles_per_matrix_;
  size_t macs_per_item_, items_per_chunk_;           // multiply-accumulates, and batch items
};

// Computes all tiles of the output for all batch items.
void compute_tiles(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const output_partition partition(plan, threads);
  const auto compute_chunk = [&](size_t chunk, size_t) {
    compute_contraction_tile(plan, out, a, b, partition.tile(chunk), partition.batch_items(chunk));
  };
  const size_t max_threads = partition.is_worth_several_threads() ? resolve_thread_count(threads) : 1;
  parallel_apply(partition.chunk_count(), max_threads, compute_chunk);
}

}  // namespace

int contract(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  if (!plan.is_supported) return -1;
  if (!plan.has_results) return 0;
  if (plan.has_swapped_operands) std::swap(a, b);
  if (plan.uses_gemm) return multiply_matrices(plan, out, a, b, threads);
  compute_tiles(plan, out, a, b, threads);
  return 0;
}

// Returns the dot product of two contiguous vectors with n elements, or NaN if their types aren't supported. Vectors
// with more than 2^20 elements are split, and their partial results are added.
float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b) {
  const size_t a_type_index = gemm_type_index(a_type), b_type_index = gemm_type_index(b_type);
  if (!is_gemm_float(a_type_index) || !is_gemm_float(b_type_index)) return std::numeric_limits<float>::quiet_NaN();
  constexpr size_t max_terms_per_sum = 1 << 20;      // a longer fp32 sum would stop growing
  const dot_product_kernel kernel =
      select_kernels_for_cpu(contraction_table).for_types[a_type_index][b_type_index].dot_product;
  float sum = 0;
  for (; n > max_terms_per_sum; n -= max_terms_per_sum) {
    sum += kernel(a, b, max_terms_per_sum);
    a = static_cast<const char*>(a) + max_terms_per_sum * element_bytes(a_type);
    b = static_cast<const char*>(b) + max_terms_per_sum * element_bytes(b_type);
  }
  return sum + kernel(a, b, n);
}

}  // namespace velt
