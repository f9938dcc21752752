#include "ops/matmul/classic/contraction.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "kernels/gemm/internal_gemm.h"
#include "ops/matmul/product.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t no_index = ~size_t{0};
using operand_axis_member = operand_axis contraction_index::*;

template <class F> size_t find_index(const contraction_indices& indices, F&& is_match) {
  const auto match = std::ranges::find_if(indices, is_match);
  return match == indices.end() ? no_index : static_cast<size_t>(match - indices.begin());
}

size_t find_contiguous_index(const contraction_indices& indices, operand_axis_member operand) {
  return find_index(indices, [=](const contraction_index& index) { return (index.*operand).stride == 1; });
}

template <class F> size_t find_largest_index(const contraction_indices& indices, F&& is_match) {
  size_t largest = no_index;
  for (size_t d = 0; d < indices.size(); ++d)
    if (is_match(indices[d]) && (largest == no_index || indices[d].size > indices[largest].size)) largest = d;
  return largest;
}

// Converts the indices of a contraction to the loop nests that `contract` executes: one over the output, with strides
// of the output and both inputs, and one over the summed indices, with those of the inputs.
contraction_params make_contraction_params(const contraction& definition) {
  contraction_params params;
  for (const contraction_index& index : definition.output_indices)
    params.output_nest.add_dimension(index.size, {index.out_stride, index.a.stride, index.b.stride});
  for (const contraction_index& index : definition.summed_indices)
    params.sum_nest.add_dimension(index.size, {index.a.stride, index.b.stride});
  params.out_type = definition.out_type;
  params.a_type = definition.a_type;
  params.b_type = definition.b_type;
  params.alpha = definition.alpha;
  params.accumulate = definition.accumulate;
  params.fp16_sums = definition.fp16_sums;
  return params;
}

// --- Matrix products ----------------------------------------------------------------------------------

// An operand of a matrix product. `contiguous_sum` is the summed index along which it is contiguous, or `no_index`.
struct product_operand {
  operand_axis_member member;
  size_t contiguous_sum;
  bool is_contiguous_along_sum() const { return contiguous_sum != no_index; }
};

// Whether a matrix product supports the strides of both operands. The row operand must be contiguous along a summed
// index or along the rows. If both operands are contiguous along a summed index, it must be the same one.
bool has_supported_strides(const contraction_indices& output_indices, size_t row, const product_operand& row_operand,
                           const product_operand& column_operand) {
  if (!row_operand.is_contiguous_along_sum())
    return find_contiguous_index(output_indices, row_operand.member) == row;
  if ((output_indices[row].*row_operand.member).stride == 0) return false;
  return !column_operand.is_contiguous_along_sum() || column_operand.contiguous_sum == row_operand.contiguous_sum;
}

// Returns the index of the output that becomes the columns, or `no_index`. Only the column operand has this index. It
// must be contiguous along a summed index or along the columns.
size_t find_column_index(const contraction_indices& output_indices, operand_axis_member row_operand,
                         const product_operand& column_operand) {
  const auto is_column = [&](const contraction_index& index) {
    return index.out_stride != 0 && (index.*column_operand.member).stride != 0 && (index.*row_operand).lacks_index();
  };
  if (column_operand.is_contiguous_along_sum()) return find_largest_index(output_indices, is_column);
  const size_t column = find_contiguous_index(output_indices, column_operand.member);
  return column != no_index && is_column(output_indices[column]) ? column : no_index;
}

// Returns the index that becomes the inner dimension of the matrices, or `no_index`.
size_t find_inner_index(const contraction_indices& summed_indices, const product_operand& row_operand,
                        const product_operand& column_operand) {
  if (row_operand.is_contiguous_along_sum()) return row_operand.contiguous_sum;
  if (column_operand.is_contiguous_along_sum()) return column_operand.contiguous_sum;
  return find_largest_index(summed_indices, [](const contraction_index& index) {
    return index.a.stride != 0 && index.b.stride != 0;
  });
}

}  // namespace

// Describes a contraction as a batch of matrix products, if possible. Looks for three indices: `row` and `column`,
// which only one of the operands has, and `inner`, which is summed over. For example, "bik, bkj -> bij" has these
// indices in i, j and k, and b iterates over the batch. Kernels for matrices need operands whose elements are adjacent
// along one of these indices. For each operand, `contiguous_sum` is the summed index for which this is true, if there
// is one. Only fp32 contractions have a plan, since the sums of other types are added in the order of the indices.
std::optional<matmul_plan> plan_matmul(const contraction& definition) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (definition.a_type != fp32 || definition.b_type != fp32 || definition.out_type != fp32) return std::nullopt;
  const contraction_indices &output_indices = definition.output_indices, &summed_indices = definition.summed_indices;

  // The output is contiguous along the rows. Only one operand has this index: the row operand.
  const size_t row = find_index(output_indices, [](const contraction_index& index) { return index.out_stride == 1; });
  if (row == no_index) return std::nullopt;
  const bool a_has_rows = !output_indices[row].a.lacks_index(), b_has_rows = !output_indices[row].b.lacks_index();
  if (a_has_rows == b_has_rows) return std::nullopt;
  const auto make_operand = [&](operand_axis_member member) {
    return product_operand{.member = member, .contiguous_sum = find_contiguous_index(summed_indices, member)};
  };
  const product_operand row_operand = make_operand(a_has_rows ? &contraction_index::a : &contraction_index::b);
  const product_operand column_operand = make_operand(a_has_rows ? &contraction_index::b : &contraction_index::a);
  if (!has_supported_strides(output_indices, row, row_operand, column_operand)) return std::nullopt;

  const size_t column = find_column_index(output_indices, row_operand.member, column_operand);
  const size_t inner = find_inner_index(summed_indices, row_operand, column_operand);
  if (column == no_index || inner == no_index) return std::nullopt;
  const bool is_plain_product = definition.alpha == 1 && !definition.accumulate;
  // The first matrix is [row, inner] and the second one [inner, column]. They aren't transposed if they are contiguous
  // along `row` and along `inner`.
  matmul_plan plan;
  plan.row = row;
  plan.column = column;
  plan.inner = inner;
  plan.m = output_indices[row].size;
  plan.n = output_indices[column].size;
  plan.depth = summed_indices[inner].size;
  // `fully_connected` can compute a product with a single column, but ignores alpha and `accumulate`.
  plan.is_fully_connected = plan.n == 1 && column_operand.is_contiguous_along_sum() && is_plain_product;
  plan.a_is_first = a_has_rows;
  plan.first_transposed = row_operand.is_contiguous_along_sum();
  plan.second_transposed = !column_operand.is_contiguous_along_sum();
  return plan;
}

bool supports_contraction_types(VELTDataType a, VELTDataType b, VELTDataType out) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  const auto is_float = [](VELTDataType type) { return type == fp16 || type == fp32 || type == bf16; };
  if (!is_float(a) || !is_float(b) || !is_float(out)) return false;
  const bool has_supported_inputs = a == b || a == fp32 || b == fp32;
  const VELTDataType narrow_type = a == fp32 ? b : a;           // the 16-bit type, if an input has one
  const bool has_supported_output = out == fp32 || out == narrow_type || narrow_type == fp32;
  return has_supported_inputs && has_supported_output;
}

int run_contraction(const contraction& definition, const std::optional<matmul_plan>& matmul, void* out, const void* a,
                    const void* b, size_t threads) {
  contraction_params params = make_contraction_params(definition);
  params.matrix_dims = matmul;
  return planned_contraction(params, threads == 1).compute(out, a, b, threads);
}

// --- Workspace size -----------------------------------------------------------------------------------
//
// The library doesn't use the workspace, but callers rely on its size. So the way in which a product is split into
// tiles must not change.

namespace {

struct tiling { size_t tile_m, tile_n, tile_count; };

// Splits an m x n result into tiles with a limited size, by halving their longer side.
tiling choose_limited_tiles(size_t m, size_t n) {
  // These limits only determine the size of the workspace, so no measurement can improve them.
  const bool has_short_side = m < 256 || n < 256;
  const size_t max_tile_area = has_short_side ? 8192 : 18432;      // in elements
  size_t tile_m = m, tile_n = n, m_divisor = 1, n_divisor = 1;
  while (tile_m * tile_n >= max_tile_area) {
    if (tile_m > tile_n) {
      m_divisor *= 2;
      tile_m = ceil_div(m, m_divisor);
    } else {
      n_divisor *= 2;
      tile_n = ceil_div(n, n_divisor);
    }
  }
  const size_t tile_count = ceil_div(m, tile_m) * ceil_div(n, tile_n);
  return {.tile_m = tile_m, .tile_n = tile_n, .tile_count = tile_count};
}

// A side of the result, which is split into `tile_count` tiles.
struct split_side {
  static constexpr size_t min_tile_size = 32;

  size_t size, tile_size = size, tile_count = 1;

  // Splits the side into one more tile. Returns false if this isn't possible: if tiles would become too small, if the
  // last tile would be empty, or if there would be more than `max_tile_count` tiles.
  bool add_tile(size_t max_tile_count) {
    const size_t next_tile_count = tile_count + 1;
    if (size / next_tile_count < min_tile_size || next_tile_count > max_tile_count) return false;
    const size_t next_tile_size = ceil_div(size, next_tile_count);
    const bool is_last_tile_empty = next_tile_size * (next_tile_count - 1) >= size;
    if (is_last_tile_empty) return false;
    tile_size = next_tile_size;
    tile_count = next_tile_count;
    return true;
  }
};

// Splits an m x n result into at most one tile for each thread. Adds rows or columns of tiles one by one, if possible
// along the side whose tiles are longer. `add_tile` splits a side into one more tile, and returns false if tiles would
// become too small or too many.
tiling choose_tiles_for_threads(size_t m, size_t n, size_t threads) {
  split_side m_side{.size = m}, n_side{.size = n};
  bool has_new_tile = true;
  while (has_new_tile) {
    // The differences are unsigned: for a tile size below 32, they wrap around, and this side counts as the longer one.
    // This must stay, because the size of the workspace depends on it.
    constexpr size_t min_size = split_side::min_tile_size;
    const bool is_n_longer = n_side.tile_size - min_size >= m_side.tile_size - min_size;
    split_side& longer_side = is_n_longer ? n_side : m_side;
    split_side& shorter_side = is_n_longer ? m_side : n_side;
    has_new_tile = longer_side.add_tile(threads / shorter_side.tile_count) ||
                   shorter_side.add_tile(threads / longer_side.tile_count);
  }
  return {.tile_m = m_side.tile_size,
          .tile_n = n_side.tile_size,
          .tile_count = m_side.tile_count * n_side.tile_count};
}

// Splits an m x n result into tiles with a limited size. If there are fewer tiles than threads, chooses other tiles, so
// that more threads have work.
tiling choose_tiles(size_t m, size_t n, size_t batch_count, size_t threads) {
  const tiling tiles = choose_limited_tiles(m, n);
  if (batch_count * tiles.tile_count >= threads) return tiles;
  return choose_tiles_for_threads(m, n, threads);
}

// Returns the size in bytes of the workspace for a product of fp32 matrices.
uint64_t gemm_workspace_bytes(size_t m, size_t n, size_t k) {
  if (m == 0 || n == 0) return 0;
  // The size of the workspace doesn't depend on `row_bytes`.
  const gemm_operand fp32_operand{.data_type = VELTDataTypeFloat32, .row_bytes = 4, .alignment = 4};
  uint64_t bytes = 0;
  internal_gemm({.m = m,
                 .n = n,
                 .k = k,
                 .a = fp32_operand,
                 .b = fp32_operand,
                 .c_type = VELTDataTypeFloat32,
                 .workspace_size = &bytes});
  return bytes;
}

// Returns the size for the largest tile. The last tile of each side may be smaller.
uint64_t tile_workspace_bytes(const matmul_plan& matmul, const tiling& tiles) {
  uint64_t max_bytes = 0;
  for (const size_t rows : {tiles.tile_m, matmul.m % tiles.tile_m})
    for (const size_t columns : {tiles.tile_n, matmul.n % tiles.tile_n})
      max_bytes = std::max(max_bytes, gemm_workspace_bytes(rows, columns, matmul.depth));
  return max_bytes;
}

// Returns into how many tasks the batch is split. If the result has a single tile, small batch items are computed
// together.
size_t count_batch_tasks(const contraction_indices& batch_indices, const tiling& tiles) {
  constexpr size_t min_split_results = 8192, results_per_task = 4096;
  size_t task_count = 1, result_count = tiles.tile_m * tiles.tile_n;
  for (const contraction_index& index : batch_indices) {
    result_count *= index.size;
    if (index.out_stride == 0) continue;
    if (tiles.tile_count >= 2) task_count *= index.size;
    else if (result_count >= min_split_results)
      task_count *= ceil_div(index.size, ceil_div(result_count, results_per_task));
  }
  return task_count;
}

}  // namespace

// Returns the size in bytes of the workspace that callers have to provide. This is what all threads together would need
// for a tile of the result each, if the product were computed in tiles. The actual computation neither reads this
// workspace nor shares any of the limits here.
uint64_t contraction_workspace_size(const contraction& definition, const std::optional<matmul_plan>& matmul,
                                    size_t threads) {
  const auto is_empty = [](const contraction_index& index) { return index.size == 0; };
  if (!matmul || matmul->is_fully_connected) return 0;
  if (std::ranges::any_of(definition.summed_indices, is_empty)) return 0;
  if (std::ranges::any_of(definition.output_indices, is_empty)) return 0;

  contraction_indices batch_indices;
  size_t batch_count = 1;
  for (size_t d = 0; d < definition.output_indices.size(); ++d) {
    if (d == matmul->row || d == matmul->column) continue;
    batch_indices.push_back(definition.output_indices[d]);
    batch_count *= definition.output_indices[d].size;
  }
  constexpr size_t max_single_thread_products = 32767;   // multiply-accumulates that count as work for one thread
  const size_t m = matmul->m, n = matmul->n;
  const size_t max_threads = resolve_thread_count(threads);
  const bool is_single_tile = max_threads == 1 || m * n * batch_count * matmul->depth <= max_single_thread_products;
  if (is_single_tile) return tile_workspace_bytes(*matmul, {.tile_m = m, .tile_n = n, .tile_count = 1});
  const tiling tiles = choose_tiles(m, n, batch_count, max_threads);
  const size_t task_count = tiles.tile_count * count_batch_tasks(batch_indices, tiles);
  return tile_workspace_bytes(*matmul, tiles) * std::min(task_count, max_threads);
}

}  // namespace velt
