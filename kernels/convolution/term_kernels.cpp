#include "kernels/convolution/term_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/register_tile.h"

#include <utility>

namespace velt::VELT_ISA {
namespace {

template <class Rows, size_t Columns> struct listed_factors {
  const float* wide;
  const float* columns[Columns];
  const term* at;

  Rows rows() const {
    for (size_t line = 0; line < lanes_of<Rows>; line += 16)
      __builtin_prefetch(wide + at[terms_read_ahead].wide + line);     // panels wait in the second cache
    return Rows::load(wide + at->wide);
  }
  float one(size_t n) const { return columns[n][at->one]; }
  void next() { ++at; }
};

template <size_t Columns> void add_tile(const term_sums& g, size_t lane, size_t first) {
  float* const out = g.sums + first * panel_width + lane;
  tile_rows sums[Columns];
  listed_factors<tile_rows, Columns> factors;
  factors.wide = g.wide + lane;
  factors.at = g.terms;
  for (size_t n = 0; n < Columns; ++n) {
    factors.columns[n] = g.one[first + n];
    sums[n] = g.keep ? tile_rows::load(out + n * panel_width) : tile_rows(0.0f);
  }
  add_products(sums, g.count, factors);
  for (size_t n = 0; n < Columns; ++n) sums[n].store(out + n * panel_width);
}

template <size_t... N> void add_tiles(const term_sums& g, size_t lane, std::index_sequence<N...>) {
  for (size_t i = 0, count; i < g.columns; i += count) {
    const size_t rest = g.columns - i;
    count = rest >= 2 * tile_columns ? tile_columns : rest > tile_columns ? (rest + 1) / 2 : rest;
    ((count == N + 1 && (add_tile<N + 1>(g, lane, i), true)) || ...);
  }
}

void add_terms(const term_sums& g) {
  for (size_t lane = 0; lane < panel_width; lane += lanes_of<tile_rows>)
    add_tiles(g, lane, std::make_index_sequence<tile_columns>{});
}

}  // namespace

constinit const convolution_kernels convolution_table = {add_terms};

}  // namespace velt::VELT_ISA
