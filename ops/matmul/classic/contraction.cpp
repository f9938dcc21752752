#include "ops/matmul/classic/contraction.h"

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

// --- Workspace size -----------------------------------------------------------------------------------

struct tiling { size_t tile_m, tile_n, tile_count; };

constexpr size_t divide_rounding_up(size_t size, size_t divisor) { return size / divisor + (size % divisor != 0); }

// Splits an m x n result into tiles with a limited size. If there are fewer tiles than threads, makes the tiles
// smaller, so that more threads have work.
tiling choose_tiles(size_t m, size_t n, size_t batch_count, size_t threads) {
  tiling tiles{m, n, 1};
  const size_t max_tile_area = m < 256 || n < 256 ? 8192 : 18432;
  for (size_t m_tile_count = 1, n_tile_count = 1; tiles.tile_m * tiles.tile_n >= max_tile_area;)
    if (tiles.tile_m > tiles.tile_n) tiles.tile_m = divide_rounding_up(m, m_tile_count *= 2);
    else tiles.tile_n = divide_rounding_up(n, n_tile_count *= 2);
  tiles.tile_count = divide_rounding_up(m, tiles.tile_m) * divide_rounding_up(n, tiles.tile_n);
  if (batch_count * tiles.tile_count >= threads) return tiles;

  size_t m_tile_count = 1, n_tile_count = 1;
  tiles = {m, n, 1};
  const auto try_split = [&](size_t size, size_t& split_tile_count, size_t other_tile_count, size_t& tile_size) {
    if (size / (split_tile_count + 1) < 32 || (split_tile_count + 1) * other_tile_count > threads) return false;
    const size_t next_tile_size = divide_rounding_up(size, split_tile_count + 1);
    if (next_tile_size * (split_tile_count + 1) >= next_tile_size + size) return false;  // the last tile would be empty
    tile_size = next_tile_size;
    ++split_tile_count;
    return true;
  };
  // The differences are unsigned: for a side below 32, they wrap around, and this side counts as the longer one.
  while ((tiles.tile_n - 32 >= tiles.tile_m - 32 && try_split(n, n_tile_count, m_tile_count, tiles.tile_n)) ||
         try_split(m, m_tile_count, n_tile_count, tiles.tile_m) ||
         try_split(n, n_tile_count, m_tile_count, tiles.tile_n)) {}
  if (tiles.tile_m * m_tile_count < m || tiles.tile_n * n_tile_count < n) return {m, n, 1};
  tiles.tile_count = m_tile_count * n_tile_count;
  return tiles;
}

}  // namespace

std::optional<matmul_plan> plan_matmul(const contraction& definition) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (definition.a_type != fp32 || definition.b_type != fp32 || definition.out_type != fp32) return std::nullopt;
  constexpr operand_axis_member a = &contraction_index::a, b = &contraction_index::b;
  const auto operand_has_index = [&](operand_axis_member operand, size_t d) {
    return !(definition.output_indices[d].*operand).lacks_index();
  };
  const size_t row_index =
      find_index(definition.output_indices, [](const contraction_index& index) { return index.out_stride == 1; });
  if (row_index == no_index || operand_has_index(a, row_index) == operand_has_index(b, row_index)) return std::nullopt;

  // `row_operand` is the operand with the row index. It must be contiguous along this index or along a summed one.
  const operand_axis_member row_operand = operand_has_index(a, row_index) ? a : b,
                            column_operand = operand_has_index(a, row_index) ? b : a;
  const size_t row_operand_contiguous_sum = find_contiguous_index(definition.summed_indices, row_operand),
               column_operand_contiguous_sum = find_contiguous_index(definition.summed_indices, column_operand);
  if (row_operand_contiguous_sum == no_index
          ? find_contiguous_index(definition.output_indices, row_operand) != row_index
          : (definition.output_indices[row_index].*row_operand).stride == 0)
    return std::nullopt;
  if (row_operand_contiguous_sum != no_index && column_operand_contiguous_sum != no_index &&
      row_operand_contiguous_sum != column_operand_contiguous_sum)
    return std::nullopt;
  const auto is_column = [&](const contraction_index& index) {
    return index.out_stride != 0 && (index.*column_operand).stride != 0 && (index.*row_operand).lacks_index();
  };
  const auto is_read_by_both_operands = [](const contraction_index& index) {
    return index.a.stride != 0 && index.b.stride != 0;
  };
  const size_t column_index = column_operand_contiguous_sum == no_index
                                  ? find_contiguous_index(definition.output_indices, column_operand)
                                  : find_largest_index(definition.output_indices, is_column);
  const size_t inner_index = row_operand_contiguous_sum != no_index ? row_operand_contiguous_sum
                             : column_operand_contiguous_sum != no_index
                                 ? column_operand_contiguous_sum
                                 : find_largest_index(definition.summed_indices, is_read_by_both_operands);
  if (column_index == no_index || inner_index == no_index || operand_has_index(row_operand, column_index) ||
      !operand_has_index(column_operand, column_index))
    return std::nullopt;
  // all columns would be written to the same elements
  if (definition.output_indices[column_index].out_stride == 0) return std::nullopt;

  const size_t n = definition.output_indices[column_index].size;
  return matmul_plan{
      {row_index, column_index, inner_index,
       n == 1 && column_operand_contiguous_sum != no_index && definition.alpha == 1 && !definition.accumulate},
      row_operand == a,
      definition.output_indices[row_index].size,
      n,
      definition.summed_indices[inner_index].size,
      row_operand_contiguous_sum != no_index,
      column_operand_contiguous_sum == no_index};
}

bool supports_contraction_types(VELTDataType a, VELTDataType b, VELTDataType out) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  const auto is_float = [](VELTDataType type) { return type == fp16 || type == fp32 || type == bf16; };
  if (!is_float(a) || !is_float(b) || !is_float(out)) return false;
  const VELTDataType narrow_type = a == fp32 ? b : a;           // the 16-bit type, if an input has one
  return (a == b || a == fp32 || b == fp32) && (out == fp32 || narrow_type == fp32 || out == narrow_type);
}

int run_contraction(const contraction& definition, const std::optional<matmul_plan>& matmul, void* out, const void* a,
                    const void* b, size_t threads) {
  contraction_params params = make_contraction_params(definition);
  params.matrix_dims = matmul;
  return contract_or_multiply(params, out, a, b, threads);
}

uint64_t contraction_workspace_size(const contraction& definition, const std::optional<matmul_plan>& matmul,
                                    size_t threads) {
  const auto is_empty = [](const contraction_index& index) { return index.size == 0; };
  if (!matmul || matmul->is_fully_connected || std::ranges::any_of(definition.summed_indices, is_empty) ||
      std::ranges::any_of(definition.output_indices, is_empty))
    return 0;
  threads = resolve_thread_count(threads);
  const size_t m = matmul->m, n = matmul->n, depth = matmul->depth;
  size_t batch_count = 1;
  for (size_t d = 0; d < definition.output_indices.size(); ++d)
    if (d != matmul->row && d != matmul->column) batch_count *= definition.output_indices[d].size;
  const bool is_single_tile = threads == 1 || m * n * batch_count * depth <= 32767;
  const tiling tiles = is_single_tile ? tiling{m, n, 1} : choose_tiles(m, n, batch_count, threads);
  size_t task_count = 1, results_per_task = tiles.tile_m * tiles.tile_n;
  for (size_t d = 0; d < definition.output_indices.size() && !is_single_tile; ++d) {
    if (d == matmul->row || d == matmul->column) continue;
    const contraction_index& index = definition.output_indices[d];
    results_per_task *= index.size;
    if (index.out_stride == 0) continue;
    if (tiles.tile_count >= 2) task_count *= index.size;
    else if (results_per_task >= 8192)
      task_count *= divide_rounding_up(index.size, divide_rounding_up(results_per_task, 4096));
  }
  uint64_t max_gemm_bytes = 0;
  for (const size_t rows : {tiles.tile_m, m % tiles.tile_m})
    for (const size_t columns : {tiles.tile_n, n % tiles.tile_n}) {
      const gemm_operand fp32_operand{VELTDataTypeFloat32, 4, 4, 1};
      uint64_t gemm_bytes = 0;
      if (rows != 0 && columns != 0)
        internal_gemm({.m = rows,
                       .n = columns,
                       .k = depth,
                       .a = fp32_operand,
                       .b = fp32_operand,
                       .c_type = VELTDataTypeFloat32,
                       .workspace_size = &gemm_bytes});
      max_gemm_bytes = std::max(max_gemm_bytes, gemm_bytes);
    }
  return max_gemm_bytes * std::min(tiles.tile_count * task_count, threads);
}

}  // namespace velt
