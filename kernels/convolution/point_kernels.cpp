#include "kernels/convolution/point_kernels.h"

#include "kernels/convolution/term_kernels.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/register_tile.h"

namespace velt::VELT_ISA {
namespace {

// Planes lie too far apart for the processor to foresee them. What few of them bring for the next neighbours stays in
// the first cache; of many it would be gone by then.
template <bool AreFew> struct factors_in_steps {
  const float *wide, *columns;
  ptrdiff_t wide_step, column_step;

  tile_rows rows() const {
    fetch_rows<tile_rows>(wide + (AreFew ? static_cast<ptrdiff_t>(panel_width) : 8 * wide_step));
    return tile_rows::load(wide);
  }
  float one(size_t n) const { return columns[n]; }
  void next() { wide += wide_step, columns += column_step; }
};

template <bool AreFew, size_t Columns> void add_tile(const point_sums& g, size_t lane, size_t first) {
  tile_rows sums[Columns];
  for (tile_rows& sum : sums) sum = tile_rows(0.0f);
  add_products(sums, g.count,
               factors_in_steps<AreFew>{g.wide.data + lane, g.one.data + first, g.wide.step, g.one.step});
  const tile_rows wide = tile_rows::load(g.wide.last + lane), zero(0.0f), six(6.0f);
  const float* const one = g.one.last + first;
  float* const out = g.sums + first * g.column + lane;
  const auto store = [&](auto function) {
#pragma GCC unroll 12
    for (size_t n = 0; n < Columns; ++n) function(sums[n] + wide * tile_rows(one[n])).store(out + n * g.column);
  };
  switch (g.function) {
    case VELTActivationFunctionReLU: return store([&](tile_rows x) { return max(x, zero); });
    case VELTActivationFunctionReLU6: return store([&](tile_rows x) { return min(max(x, zero), six); });
    default: return store([](tile_rows x) { return x; });
  }
}

template <bool AreFew> void add_all(const point_sums& g) {
  for (size_t lane = 0; lane < panel_width; lane += lanes_of<tile_rows>)
    by_tiles(g.columns, [&](auto count, size_t first) { add_tile<AreFew, count>(g, lane, first); });
}
void add(const point_sums& g) { g.count < 128 ? add_all<true>(g) : add_all<false>(g); }

}  // namespace

constinit const point_kernel add_points = add;

}  // namespace velt::VELT_ISA
