#include "kernels/convolution/pixel_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/register_tile.h"

namespace velt::VELT_ISA {
namespace {

template <bool ByLanes> struct pixel_factors {
  const float *wide, *ones;
  const term* at;
  size_t apart;

  tile_rows rows() const {
    const term& ahead = at[pixels_read_ahead];
    fetch_rows<tile_rows>(wide + ahead.wide);
    __builtin_prefetch(ones + ahead.one);
    return tile_rows::load(wide + at->wide);
  }
  tile_rows one(size_t n) const {
    if constexpr (ByLanes) return tile_rows::load(ones + at->one + n * apart);
    else return tile_rows(ones[at->one + static_cast<ptrdiff_t>(n)]);
  }
  void next() { ++at; }
};

// Columns are numbered at compile time throughout: so no sum leaves its register, however short the chain is.
template <bool ByLanes, size_t... N>
void add_tile(const pixel_sums& g, size_t lane, size_t first, std::index_sequence<N...>) {
  const auto tile = static_cast<ptrdiff_t>(g.tile ? g.tile : g.columns * panel_width);
  float* const all = g.sums + first * panel_width + lane;
  const auto load = [](const float* from, size_t n) { return tile_rows::load(from + n * panel_width); };
  for (const pixel_chain* chain = g.chains; chain != g.chains + g.count; ++chain) {
    const float* const start = all + chain->start * tile;
    tile_rows sums[] = {chain->start == no_tile ? tile_rows(0.0f) : load(start, N)...};
    pixel_factors<ByLanes> at{g.wide + chain->wide + lane,
                              g.one + chain->one + (ByLanes ? lane + first * g.apart : first),
                              g.terms + chain->first, g.apart};
#pragma GCC unroll 2
    for (size_t p = 0; p < chain->count; ++p, at.next()) {
      const tile_rows rows = at.rows();
      ((sums[N] = sums[N] + together(rows * at.one(N))), ...);
    }
    float* to = all + chain->place * tile;
    for (size_t i = 0; i < chain->joined; ++i) {
      to -= tile;
      ((sums[N] = load(to, N) + sums[N]), ...);
    }
    (sums[N].store(to + N * panel_width), ...);
  }
}

template <bool ByLanes> void add(const pixel_sums& g) {
  for (size_t lane = 0; lane < panel_width; lane += lanes_of<tile_rows>)
    by_tiles(g.columns, [&](auto count, size_t first) {
      add_tile<ByLanes>(g, lane, first, std::make_index_sequence<count>{});
    });
}

}  // namespace

constinit const pixel_kernels pixel_table = {add<false>, add<true>};

}  // namespace velt::VELT_ISA
