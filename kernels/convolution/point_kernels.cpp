#include "kernels/convolution/point_kernels.h"

#include "kernels/convolution/term_kernels.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"

namespace velt::VELT_ISA {
namespace {

// Where the kernel for 1 x 1 convolutions reads its vectors from. This determines what to prefetch, since the hardware
// prefetcher doesn't recognize the accesses:
// - few_input_planes: from few enough input planes that L1 holds a part of each. Prefetches the next positions of each
//   plane, which stay in L1 until they are used.
// - input_planes: from more input planes. Prefetches the same position in later planes.
// - weight_panel: from a weight panel. Also prefetches the next weight panel from memory, while all columns are
//   multiplied by the current one.
enum class vector_source { few_input_planes, input_planes, weight_panel };

template <vector_source Source, class Vector, size_t Columns> struct strided_operands {
  const float *vectors, *scalars;
  ptrdiff_t vector_stride, scalar_stride;
  // The next weight panel, if Source is weight_panel. Each tile of columns prefetches a part of it, in steps of
  // prefetch_stride floats.
  const float* prefetched_panel = nullptr;
  ptrdiff_t prefetch_stride = 0;

  strided_operands(const pointwise_args& args, size_t lane, size_t first_column)
      : vectors(args.vectors.data + lane), scalars(args.scalars.data + first_column),
        vector_stride(args.vectors.channel_stride), scalar_stride(args.scalars.channel_stride) {
    if constexpr (Source == vector_source::weight_panel) {
      const size_t panel_floats = panel_width * args.input_channels;
      prefetched_panel = args.prefetched_panel + panel_floats * first_column / args.column_count;
      prefetch_stride = static_cast<ptrdiff_t>((panel_width * Columns + args.column_count - 1) / args.column_count);
    }
  }

  Vector load_row_vector() const {
    const ptrdiff_t prefetch_distance =
        Source == vector_source::few_input_planes ? static_cast<ptrdiff_t>(panel_width) : 8 * vector_stride;
    prefetch_vector<Vector>(vectors + prefetch_distance);
    if (Source == vector_source::weight_panel) __builtin_prefetch(prefetched_panel, 0, 2);
    else __builtin_prefetch(scalars + 3 * Columns);        // scalars of the third tile after this one
    return Vector::load(vectors);
  }
  float load_column_value(size_t n) const { return scalars[n]; }
  void advance() {
    vectors += vector_stride;
    scalars += scalar_stride;
    if (Source == vector_source::weight_panel) prefetched_panel += prefetch_stride;
  }
};

// Computes `Columns` columns for the lanes of a `Vector`: sums the products of all input channels in registers, adds
// the biases, applies the activation and stores the results. The lanes have output channels and the columns have
// positions, or the other way round. So a bias is the product of a factor for the lane and a factor for the column: one
// of them is the bias, and the other is 1.
template <vector_source Source, class Vector, size_t Columns>
void compute_tile(const pointwise_args& args, size_t lane, size_t first_column) {
  Vector sums[Columns];                                   // unrolled, since a loop would first clear the sums in memory
#pragma GCC unroll 12
  for (Vector& sum : sums) sum = Vector(0.0f);
  multiply_accumulate(sums, args.input_channels, strided_operands<Source, Vector, Columns>(args, lane, first_column));

  const Vector vector_bias_factor = Vector::load(args.vectors.bias_factors + lane);
  const float* const scalar_bias_factors = args.scalars.bias_factors + first_column;
  float* const out = args.sums + first_column * args.column_stride + lane;
  const auto store_activated = [&](auto activate) {
#pragma GCC unroll 12
    for (size_t column = 0; column < Columns; ++column) {
      const Vector bias = vector_bias_factor * Vector(scalar_bias_factors[column]);
      activate(sums[column] + bias).store(out + column * args.column_stride);
    }
  };
  const Vector zero(0.0f), six(6.0f);
  switch (args.function) {
    case VELTActivationFunctionReLU: return store_activated([&](Vector x) { return max(x, zero); });
    case VELTActivationFunctionReLU6: return store_activated([&](Vector x) { return min(max(x, zero), six); });
    default: return store_activated([](Vector x) { return x; });
  }
}

template <vector_source Source, class Vector> void compute_tiles(const pointwise_args& args) {
  for (size_t lane = 0; lane < args.active_lanes; lane += lane_count<Vector>)
    for_each_tile(args.column_count, [&](auto column_count, size_t first_column) {
      compute_tile<Source, Vector, column_count>(args, lane, first_column);
    });
}

template <vector_source Source> void compute_sums(const pointwise_args& args) {
  if (args.active_lanes <= panel_width / 2) compute_tiles<Source, half_rows>(args);
  else compute_tiles<Source, tile_rows>(args);
}

void compute_pointwise_sums(const pointwise_args& args) {
  constexpr size_t min_uncached_planes = 128;          // minimum number of planes of which L1 can't hold a part each
  if (args.prefetched_panel) compute_sums<vector_source::weight_panel>(args);
  else if (args.input_channels < min_uncached_planes) compute_sums<vector_source::few_input_planes>(args);
  else compute_sums<vector_source::input_planes>(args);
}

}  // namespace

constinit const pointwise_kernel multiply_pointwise = compute_pointwise_sums;

}  // namespace velt::VELT_ISA
