#include "kernels/convolution/point_kernels.h"

#include "kernels/convolution/term_kernels.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"

namespace velt::VELT_ISA {
namespace {

// Where the vectors are read from. This determines what to prefetch, since the hardware prefetcher doesn't recognize
// the accesses:
// - few_planes: image planes. Prefetches the next positions of each plane, which stay in L1 until they are used.
// - planes: too many image planes for that, since L1 can't hold a part of each plane. Prefetches the same position in
//   later planes.
// - panel: a weight panel. Also prefetches the next weight panel from memory, while all columns are multiplied by the
//   current one.
enum class vector_source { few_planes, planes, panel };

template <vector_source Source, class Rows, size_t Columns> struct strided_operands {
  const float *vectors, *scalars, *next_panel;
  ptrdiff_t vector_stride, scalar_stride, next_panel_stride;

  strided_operands(const pointwise_args& args, size_t lane, size_t first)
      : vectors(args.vectors.data + lane), scalars(args.scalars.data + first),
        next_panel(Source == vector_source::panel
                       ? args.next_panel + panel_width * args.input_channels * first / args.columns
                       : nullptr),
        vector_stride(args.vectors.channel_stride), scalar_stride(args.scalars.channel_stride),
        next_panel_stride(static_cast<ptrdiff_t>((panel_width * Columns + args.columns - 1) / args.columns)) {}

  Rows rows() const {
    prefetch_rows<Rows>(
        vectors + (Source == vector_source::few_planes ? static_cast<ptrdiff_t>(panel_width) : 8 * vector_stride));
    if (Source == vector_source::panel) __builtin_prefetch(next_panel, 0, 2);
    else __builtin_prefetch(scalars + 3 * Columns);        // scalars of the tile after the next one
    return Rows::load(vectors);
  }
  float column_value(size_t n) const { return scalars[n]; }
  void advance() {
    vectors += vector_stride, scalars += scalar_stride;
    if (Source == vector_source::panel) next_panel += next_panel_stride;
  }
};

template <vector_source Source, class Rows, size_t Columns>
void compute_tile(const pointwise_args& args, size_t lane, size_t first) {
  Rows sums[Columns];                                    // unrolled, since a loop would first clear the sums in memory
#pragma GCC unroll 12
  for (Rows& sum : sums) sum = Rows(0.0f);
  multiply_accumulate(sums, args.input_channels, strided_operands<Source, Rows, Columns>(args, lane, first));
  const Rows vector_term = Rows::load(args.vectors.bias_term + lane), zero(0.0f), six(6.0f);
  const float* const scalar_terms = args.scalars.bias_term + first;
  float* const out = args.sums + first * args.column_stride + lane;
  const auto store_activated = [&](auto activate) {
#pragma GCC unroll 12
    for (size_t n = 0; n < Columns; ++n)
      activate(sums[n] + vector_term * Rows(scalar_terms[n])).store(out + n * args.column_stride);
  };
  switch (args.function) {
    case VELTActivationFunctionReLU: return store_activated([&](Rows x) { return max(x, zero); });
    case VELTActivationFunctionReLU6: return store_activated([&](Rows x) { return min(max(x, zero), six); });
    default: return store_activated([](Rows x) { return x; });
  }
}

template <vector_source Source, class Rows> void compute_lanes(const pointwise_args& args) {
  for (size_t lane = 0; lane < args.lanes; lane += lane_count<Rows>)
    for_each_tile(args.columns,
                  [&](auto count, size_t first) { compute_tile<Source, Rows, count>(args, lane, first); });
}
template <vector_source Source> void compute_sums(const pointwise_args& args) {
  args.lanes <= panel_width / 2 ? compute_lanes<Source, half_rows>(args) : compute_lanes<Source, tile_rows>(args);
}
void compute_pointwise_sums(const pointwise_args& args) {
  if (args.next_panel) compute_sums<vector_source::panel>(args);
  else
    args.input_channels < 128 ? compute_sums<vector_source::few_planes>(args)
                              : compute_sums<vector_source::planes>(args);
}

}  // namespace

constinit const pointwise_kernel multiply_pointwise = compute_pointwise_sums;

}  // namespace velt::VELT_ISA
