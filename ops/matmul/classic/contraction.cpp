#include "ops/matmul/classic/contraction.h"

#include "foundation/config.h"
#include "kernels/gemm/internal_gemm.h"
#include "ops/matmul/product.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t none = ~size_t{0};
using operand = operand_step contraction_index::*;

template <class F> size_t find(const contraction_indices& indices, F&& serves) {
  const auto at = std::ranges::find_if(indices, serves);
  return at == indices.end() ? none : static_cast<size_t>(at - indices.begin());
}

size_t find_neighbours(const contraction_indices& indices, operand x) {
  return find(indices, [=](const contraction_index& index) { return (index.*x).stride == 1; });
}

template <class F> size_t find_largest(const contraction_indices& indices, F&& serves) {
  size_t best = none;
  for (size_t d = 0; d < indices.size(); ++d)
    if (serves(indices[d]) && (best == none || indices[d].size > indices[best].size)) best = d;
  return best;
}

contraction_terms terms_of(const contraction& c) {
  contraction_terms terms;
  for (const contraction_index& index : c.kept) terms.kept.add(index.size, {index.out, index.a.stride, index.b.stride});
  for (const contraction_index& index : c.summed) terms.summed.add(index.size, {index.a.stride, index.b.stride});
  terms.out_type = c.out_type;
  terms.a_type = c.a_type;
  terms.b_type = c.b_type;
  terms.alpha = c.alpha;
  terms.accumulate = c.accumulate;
  terms.half_sums = c.half_sums;
  return terms;
}

// --- The workspace that is asked for ------------------------------------------------------------------

struct tiling { size_t m, n, count; };

constexpr size_t part(size_t size, size_t parts) { return size / parts + (size % parts != 0); }

// Tiles below a limit of results, or enough of them for all threads.
tiling cut_into_tiles(size_t m, size_t n, size_t outer, size_t threads) {
  tiling tiles{m, n, 1};
  const size_t limit = m < 256 || n < 256 ? 8192 : 18432;
  for (size_t in_m = 1, in_n = 1; tiles.m * tiles.n >= limit;)
    if (tiles.m > tiles.n) tiles.m = part(m, in_m *= 2);
    else tiles.n = part(n, in_n *= 2);
  tiles.count = part(m, tiles.m) * part(n, tiles.n);
  if (outer * tiles.count >= threads) return tiles;

  size_t in_m = 1, in_n = 1;
  tiles = {m, n, 1};
  const auto split = [&](size_t size, size_t& parts, size_t others, size_t& tile) {
    if (size / (parts + 1) < 32 || (parts + 1) * others > threads) return false;
    const size_t next = part(size, parts + 1);
    if (next * (parts + 1) >= next + size) return false;       // the last tile would be empty
    tile = next;
    ++parts;
    return true;
  };
  // A side below 32 counts as the longer one.
  while ((tiles.n - 32 >= tiles.m - 32 && split(n, in_n, in_m, tiles.n)) || split(m, in_m, in_n, tiles.m) ||
         split(n, in_n, in_m, tiles.n)) {}
  if (tiles.m * in_m < m || tiles.n * in_n < n) return {m, n, 1};
  tiles.count = in_m * in_n;
  return tiles;
}

}  // namespace

std::optional<matmul_route> find_matmul_route(const contraction& c) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (c.a_type != fp32 || c.b_type != fp32 || c.out_type != fp32) return std::nullopt;
  constexpr operand a = &contraction_index::a, b = &contraction_index::b;
  const auto has = [&](operand x, size_t d) { return !(c.kept[d].*x).lacks_index(); };
  const size_t row = find(c.kept, [](const contraction_index& index) { return index.out == 1; });
  if (row == none || has(a, row) == has(b, row)) return std::nullopt;

  // The first matrix has the rows, and neighbours either there or where both are summed.
  const operand first = has(a, row) ? a : b, second = has(a, row) ? b : a;
  const size_t k = find_neighbours(c.summed, first), l = find_neighbours(c.summed, second);
  if (k == none ? find_neighbours(c.kept, first) != row : (c.kept[row].*first).stride == 0) return std::nullopt;
  if (k != none && l != none && k != l) return std::nullopt;
  const auto is_column = [&](const contraction_index& index) {
    return index.out != 0 && (index.*second).stride != 0 && (index.*first).lacks_index();
  };
  const auto moves_both = [](const contraction_index& index) { return index.a.stride != 0 && index.b.stride != 0; };
  const size_t column = l == none ? find_neighbours(c.kept, second) : find_largest(c.kept, is_column);
  const size_t inner = k != none ? k : l != none ? l : find_largest(c.summed, moves_both);
  if (column == none || inner == none || has(first, column) || !has(second, column)) return std::nullopt;
  if (c.kept[column].out == 0) return std::nullopt;            // results would overwrite each other

  const size_t n = c.kept[column].size;
  return matmul_route{{row, column, inner, n == 1 && l != none && c.alpha == 1 && !c.accumulate},
                      first == a, c.kept[row].size, n, c.summed[inner].size, k != none, l == none};
}

bool can_contract(VELTDataType a, VELTDataType b, VELTDataType out) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  const auto is_float = [](VELTDataType type) { return type == fp16 || type == fp32 || type == bf16; };
  if (!is_float(a) || !is_float(b) || !is_float(out)) return false;
  const VELTDataType narrow = a == fp32 ? b : a;                // fp32 only when both are
  return (a == b || a == fp32 || b == fp32) && (out == fp32 || narrow == fp32 || out == narrow);
}

int run_contraction(const contraction& c, const std::optional<matmul_route>& route, void* out, const void* a,
                    const void* b, size_t threads) {
  contraction_terms terms = terms_of(c);
  terms.matrices = route;
  return multiply_and_sum(terms, out, a, b, threads);
}

uint64_t contraction_workspace(const contraction& c, const std::optional<matmul_route>& route, size_t threads) {
  const auto is_empty = [](const contraction_index& index) { return index.size == 0; };
  if (!route || route->is_layer || std::ranges::any_of(c.summed, is_empty) || std::ranges::any_of(c.kept, is_empty))
    return 0;
  threads = thread_count_for(threads);
  const size_t m = route->m, n = route->n, depth = route->depth;
  size_t outer = 1;
  for (size_t d = 0; d < c.kept.size(); ++d)
    if (d != route->row && d != route->column) outer *= c.kept[d].size;
  const bool is_whole = threads == 1 || m * n * outer * depth <= 32767;
  const tiling tiles = is_whole ? tiling{m, n, 1} : cut_into_tiles(m, n, outer, threads);
  size_t tasks = 1, results = tiles.m * tiles.n;
  for (size_t d = 0; d < c.kept.size() && !is_whole; ++d) {
    if (d == route->row || d == route->column) continue;
    const contraction_index& index = c.kept[d];
    results *= index.size;
    if (index.out == 0) continue;
    if (tiles.count >= 2) tasks *= index.size;
    else if (results >= 8192) tasks *= part(index.size, part(results, 4096));
  }
  uint64_t most = 0;
  for (const size_t rows : {tiles.m, m % tiles.m})
    for (const size_t columns : {tiles.n, n % tiles.n}) {
      const gemm_operand fp32{VELTDataTypeFloat32, 4, 4, 1};
      uint64_t size = 0;
      if (rows != 0 && columns != 0)
        internal_gemm({.m = rows,
                       .n = columns,
                       .k = depth,
                       .a = fp32,
                       .b = fp32,
                       .c_type = VELTDataTypeFloat32,
                       .workspace_size = &size});
      most = std::max(most, size);
    }
  return most * std::min(tiles.count * tasks, threads);
}

}  // namespace velt
