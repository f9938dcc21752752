#include "kernels/convolution/point_kernels.h"

#include "kernels/convolution/term_kernels.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"

namespace velt::VELT_ISA {
namespace {

// Where neighbours lie. Planes are too far apart for the processor to foresee them, also where columns are positions:
// what few of them bring for the next neighbours stays in the first cache; of many it would be gone by then. While all
// columns meet a panel of weights, the next one comes from memory.
enum class source { few_planes, planes, panel };

template <source From, class Rows, size_t Columns> struct factors_in_steps {
  const float *wide, *columns, *next_panel;
  ptrdiff_t wide_step, column_step, next_step;

  factors_in_steps(const point_sums& g, size_t lane, size_t first)
      : wide(g.wide.data + lane), columns(g.one.data + first),
        next_panel(From == source::panel ? g.next + panel_width * g.count * first / g.columns : nullptr),
        wide_step(g.wide.step), column_step(g.one.step),
        next_step(static_cast<ptrdiff_t>((panel_width * Columns + g.columns - 1) / g.columns)) {}

  Rows rows() const {
    prefetch_rows<Rows>(wide + (From == source::few_planes ? static_cast<ptrdiff_t>(panel_width) : 8 * wide_step));
    if (From == source::panel) __builtin_prefetch(next_panel, 0, 2);
    else __builtin_prefetch(columns + 3 * Columns);        // the tile after the next
    return Rows::load(wide);
  }
  float one(size_t n) const { return columns[n]; }
  void next() {
    wide += wide_step, columns += column_step;
    if (From == source::panel) next_panel += next_step;
  }
};

template <source From, class Rows, size_t Columns> void add_tile(const point_sums& g, size_t lane, size_t first) {
  Rows sums[Columns];                                    // unrolled, since a loop would clear memory first
#pragma GCC unroll 12
  for (Rows& sum : sums) sum = Rows(0.0f);
  multiply_accumulate(sums, g.count, factors_in_steps<From, Rows, Columns>(g, lane, first));
  const Rows wide = Rows::load(g.wide.last + lane), zero(0.0f), six(6.0f);
  const float* const one = g.one.last + first;
  float* const out = g.sums + first * g.column + lane;
  const auto store = [&](auto function) {
#pragma GCC unroll 12
    for (size_t n = 0; n < Columns; ++n) function(sums[n] + wide * Rows(one[n])).store(out + n * g.column);
  };
  switch (g.function) {
    case VELTActivationFunctionReLU: return store([&](Rows x) { return max(x, zero); });
    case VELTActivationFunctionReLU6: return store([&](Rows x) { return min(max(x, zero), six); });
    default: return store([](Rows x) { return x; });
  }
}

template <source From, class Rows> void add_lanes(const point_sums& g) {
  for (size_t lane = 0; lane < g.lanes; lane += lane_count<Rows>)
    for_each_tile(g.columns, [&](auto count, size_t first) { add_tile<From, Rows, count>(g, lane, first); });
}
template <source From> void add_all(const point_sums& g) {
  g.lanes <= panel_width / 2 ? add_lanes<From, half_rows>(g) : add_lanes<From, tile_rows>(g);
}
void add(const point_sums& g) {
  if (g.next) add_all<source::panel>(g);
  else g.count < 128 ? add_all<source::few_planes>(g) : add_all<source::planes>(g);
}

}  // namespace

constinit const point_kernel add_points = add;

}  // namespace velt::VELT_ISA
