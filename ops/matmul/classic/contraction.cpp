#include "ops/matmul/classic/contraction.h"

#include "foundation/config.h"
#include "kernels/contraction/contraction.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/internal_gemm.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>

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

// The largest result index that only x has.
size_t find_own_index(const contraction_indices& kept, operand x, operand y) {
  size_t best = none;
  for (size_t d = 0; d < kept.size(); ++d) {
    const contraction_index& index = kept[d];
    if (index.out == 0 || (index.*x).stride == 0 || !(index.*y).lacks_index()) continue;
    if (best == none || index.size > kept[best].size) best = d;
  }
  return best;
}

view matrix_view(const void* data, size_t rows, size_t columns, ptrdiff_t row_stride, ptrdiff_t column_stride) {
  view v;
  v.rank = 2;
  v.size[0] = rows;
  v.size[1] = columns;
  v.stride[0] = row_stride;
  v.stride[1] = column_stride;
  v.data = const_cast<void*>(data);
  v.data_type = VELTDataTypeFloat32;
  return v;
}

// --- Matrix products --------------------------------------------------------------------------------

int run_products(const contraction& c, const matmul_route& route, void* out, const void* a, const void* b,
                 size_t threads) {
  const operand first = route.a_is_first ? &contraction_index::a : &contraction_index::b;
  const operand second = route.a_is_first ? &contraction_index::b : &contraction_index::a;
  loop_nest<3> batch;                                // results of their own
  loop_nest<2> repeated;                             // products that add to the same results
  for (size_t k = 0; k < c.summed.size(); ++k)
    if (k != route.k) repeated.add(c.summed[k].size, {(c.summed[k].*first).stride, (c.summed[k].*second).stride});
  for (size_t d = 0; d < c.kept.size(); ++d) {
    const contraction_index& index = c.kept[d];
    if (d == route.i || d == route.j) continue;
    if (index.out == 0) repeated.add(index.size, {(index.*first).stride, (index.*second).stride});
    else batch.add(index.size, {index.out, (index.*first).stride, (index.*second).stride});
  }
  const contraction_index &i = c.kept[route.i], &j = c.kept[route.j], &k = c.summed[route.k];
  const auto at = [](const void* data, ptrdiff_t offset) { return static_cast<const float*>(data) + offset; };
  const void *x = route.a_is_first ? a : b, *y = route.a_is_first ? b : a;

  if (route.is_layer && repeated.rows() == 1) {
    std::atomic<int> status = 0;
    const size_t count = batch.rows();
    const auto apply = [&](size_t item, size_t layer_threads) {
      for_each_run(batch, {item, item + 1}, [&](const auto& offset, size_t) {
        if (fully_connected(matrix_view(at(y, offset[2]), route.depth, 1, (k.*second).stride, 0),
                            matrix_view(at(x, offset[1]), route.depth, route.m, (k.*first).stride, (i.*first).stride),
                            {}, matrix_view(at(out, offset[0]), route.m, 1, i.out, 0), {}, layer_threads) != 0)
          status = -1;
      });
    };
    if (count == 1) apply(0, threads);
    else parallel_apply(count, threads, [&](size_t item, size_t) { apply(item, 1); });
    return status;
  }
  int status = 0;
  bool accumulate = c.accumulate;
  for_each_run(repeated, all_rows(repeated), [&](const auto& offset, size_t) {
    if (status != 0) return;
    status =
        gemm_batch(matrix_view(at(x, offset[0]), route.m, route.depth, (i.*first).stride, (k.*first).stride),
                   matrix_view(at(y, offset[1]), route.depth, route.n, (k.*second).stride, (j.*second).stride),
                   matrix_view(out, route.m, route.n, i.out, j.out), {}, c.alpha, accumulate ? 1 : 0, batch, threads);
    accumulate = true;
  });
  return status;
}

// --- Nothing to add up --------------------------------------------------------------------------------

bool has_no_results(const contraction& c) {
  return std::ranges::any_of(c.kept, [](const contraction_index& index) { return index.out != 0 && index.size == 0; });
}

// An empty input can have any number of positions in its other dimensions. Nobody walks them.
bool has_no_terms(const contraction& c) {
  const auto is_empty = [](const contraction_index& index) { return index.size == 0; };
  return std::ranges::any_of(c.summed, is_empty) || std::ranges::any_of(c.kept, is_empty);
}
contraction without_terms(const contraction& c) {
  contraction results = c;
  results.kept.clear();
  for (const contraction_index& index : c.kept)
    if (index.out != 0) results.kept.push_back(index);
  results.summed = contraction_indices(1, {0, 0, {}, {}});
  return results;
}

int run_terms(const contraction& c, void* out, const void* a, const void* b, size_t threads) {
  contraction_terms terms;
  for (const contraction_index& index : c.kept) terms.kept.add(index.size, {index.out, index.a.stride, index.b.stride});
  for (const contraction_index& index : c.summed) terms.summed.add(index.size, {index.a.stride, index.b.stride});
  terms.out_type = c.out_type;
  terms.a_type = c.a_type;
  terms.b_type = c.b_type;
  terms.alpha = c.alpha;
  terms.accumulate = c.accumulate;
  terms.half_sums = c.half_sums;
  return contract(terms, out, a, b, threads);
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
  const size_t i = find(c.kept, [](const contraction_index& index) { return index.out == 1; });
  if (i == none) return std::nullopt;
  const size_t ka = find_neighbours(c.summed, a), kb = find_neighbours(c.summed, b);
  const size_t ua = find_neighbours(c.kept, a), ub = find_neighbours(c.kept, b);
  const auto moves = [&](operand x) { return (c.kept[i].*x).stride != 0; };

  matmul_route route{.j = none, .k = none};
  const auto choose = [&](bool a_is_first, bool first_transposed, bool second_transposed, size_t j, size_t k) {
    route = {.a_is_first = a_is_first, .i = i, .j = j, .k = k,
             .first_transposed = first_transposed, .second_transposed = second_transposed};
  };
  if (kb != none && ka == none) {
    if (ua == i) choose(true, false, false, find_own_index(c.kept, b, a), kb);
    else if (ua != none && moves(b)) choose(false, true, true, ua, kb);
  } else if (ka != none && kb == none) {
    if (ub == i) choose(false, false, false, find_own_index(c.kept, a, b), ka);
    else if (ub != none && moves(a)) choose(true, true, true, ub, ka);
  } else if (ka != none && ka == kb) {
    if (!moves(a) && moves(b)) choose(false, true, false, find_own_index(c.kept, a, b), kb);
    else if (moves(a) && !moves(b)) choose(true, true, false, find_own_index(c.kept, b, a), kb);
  } else if (ka == none && ua != none && ub != none && ua != ub && (ua == i || ub == i)) {
    size_t longest = none;
    for (size_t k = 0; k < c.summed.size(); ++k) {
      const contraction_index& index = c.summed[k];
      if (index.a.stride != 0 && index.b.stride != 0 && (longest == none || index.size > c.summed[longest].size))
        longest = k;
    }
    choose(ua == i, false, true, ua == i ? ub : ua, longest);
  }
  const size_t j = route.j, k = route.k;
  if (j == none || k == none) return std::nullopt;
  const auto has = [&](operand x, size_t d) { return !(c.kept[d].*x).lacks_index(); };
  if (has(a, i) == has(b, i) || has(a, j) == has(b, j) || has(a, i) == has(a, j)) return std::nullopt;
  route.m = c.kept[i].size;
  route.n = c.kept[j].size;
  route.depth = c.summed[k].size;
  route.is_layer = route.n == 1 && !route.second_transposed && c.alpha == 1 && !c.accumulate;
  return route;
}

bool can_contract(VELTDataType a, VELTDataType b, VELTDataType out) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  const auto is_float = [](VELTDataType type) { return type == fp16 || type == fp32 || type == bf16; };
  if (!is_float(a) || !is_float(b) || !is_float(out)) return false;
  const VELTDataType narrow = a == fp32 ? b : a;                // fp32 only when both are
  return (a == b || a == fp32 || b == fp32) && (out == fp32 || narrow == fp32 || out == narrow);
}

int run_contraction(const contraction& c, const matmul_route* route, void* out, const void* a, const void* b,
                    size_t threads) {
  if (has_no_results(c)) return 0;
  if (has_no_terms(c)) return run_terms(without_terms(c), out, a, b, threads);
  return route ? run_products(c, *route, out, a, b, threads) : run_terms(c, out, a, b, threads);
}

uint64_t contraction_workspace(const contraction& c, const matmul_route* route, size_t threads) {
  if (!route || route->is_layer || has_no_terms(c)) return 0;
  threads = thread_count_for(threads);
  const size_t m = route->m, n = route->n, depth = route->depth;
  size_t outer = 1;
  for (size_t d = 0; d < c.kept.size(); ++d)
    if (d != route->i && d != route->j) outer *= c.kept[d].size;
  const bool is_whole = threads == 1 || m * n * outer * depth <= 32767;
  const tiling tiles = is_whole ? tiling{m, n, 1} : cut_into_tiles(m, n, outer, threads);
  size_t tasks = 1, results = tiles.m * tiles.n;
  for (size_t d = 0; d < c.kept.size() && !is_whole; ++d) {
    if (d == route->i || d == route->j) continue;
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
