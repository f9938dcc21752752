#include "kernels/nearest_neighbors/distances.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/row_sum.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace velt::VELT_ISA {
namespace {

// Implements the kernels `fp32`, `fp16` and `fp16_fp32_sums`. Distances are rounded to type E, and differences and sums
// of squares to type Sum.
//
// Computes the distances between n samples, a multiple of `samples_per_tile`, and `queries_per_pass` queries. Feature f
// of sample i is samples[f * stride + i], and that of query q is queries[f * queries_per_pass + q]. Their distance is
// written to out[q * n + i].
template <class E, class Sum = E>
void compute_distances(const float* samples, size_t stride, size_t features, const float* queries, size_t n,
                       float* out) {
  constexpr size_t samples_per_tile = sizeof(tile_rows) / sizeof(float);
  static_assert(samples_per_block % samples_per_tile == 0);
  for (size_t i = 0; i < n; i += samples_per_tile) {
    tile_rows sums[queries_per_pass];
    std::fill_n(sums, queries_per_pass, tile_rows(0.0f));
    for (size_t f = 0; f < features; ++f) {
      const tile_rows x = tile_rows::load(samples + f * stride + i);
      for (size_t q = 0; q < queries_per_pass; ++q) {
        const tile_rows difference = rounded<Sum>(tile_rows(queries[f * queries_per_pass + q]) - x);
        // The barrier makes the compiler interleave the instructions for several queries.
        sums[q] = rounded<Sum>(sums[q] + value_barrier(difference * difference));
      }
    }
    for (size_t q = 0; q < queries_per_pass; ++q) rounded<E>(sqrt(sums[q])).store(out + q * n + i);
  }
}

// Returns the square root, or 0 for negative numbers and NaN, so that no distance is a NaN.
template <class V> V clamped_sqrt(V squared_difference) { return sqrt(max(squared_difference, V(0.0f))); }

float compute_single_distance(const float* x, const float* y, size_t n) {
  const auto squared_difference = [](auto a, auto b) { return (a - b) * (a - b); };
  const lanes sum(row_sum(n, squared_difference, contiguous_reader<f32>{x}, contiguous_reader<f32>{y}));
  float distance_lanes[8];
  clamped_sqrt(sum).store(distance_lanes);
  return distance_lanes[0];
}

// Computes the distances between x and up to sixteen short vectors, which are stored contiguously in y.
template <size_t n> void compute_short_distances(const float* x, const float* y, size_t count, float (&out)[16]) {
  for_each_sixteen_rows<n>(y, count, [&](size_t, sixteen_lanes (&elements)[n], size_t) {
    for (size_t k = 0; k < n; ++k) {
      const sixteen_lanes differences = sixteen_lanes(x[k]) - elements[k];
      elements[k] = differences * differences;
    }
    clamped_sqrt(add_elements_per_row(sixteen_lanes(0.0f), elements)).store(out);
  });
}

// The number of distances that `compute_from_products` computes at once.
constexpr size_t distances_per_block = 16;

// Computes the distances between x and n vectors y, from vector `first` on, without reading the vectors: the squared
// distance is x * x - 2 * x * y + y * y, and `args` has all three dot products. n is at most `distances_per_block`.
// Returns a bit mask of the distances that are inaccurate.
unsigned compute_block_from_products(const product_distance_args& args, size_t first, size_t n, float* out) {
  // If two vectors are close to each other, their squared distance is a small difference of large numbers, and most of
  // its bits are lost. So it is only accurate if it isn't much smaller than the squared lengths of the vectors.
  const auto is_accurate = [&](auto squared_distance, auto y_square) {
    return squared_distance * 256.0f > y_square + args.x_square;
  };
  unsigned inaccurate_mask = 0;
  size_t k = 0;
  for (; n - k >= 8; k += 8) {
    const lanes product = lanes::load(args.products + first + k);
    const lanes y_square = lanes::load(args.y_squares + first + k);
    const lanes squared_distance = (lanes(args.x_square) - product) + (y_square - product);
    sqrt(squared_distance).store(out + k);
    const auto accurate_lanes = static_cast<unsigned>(mask_bits(is_accurate(squared_distance, y_square)));
    inaccurate_mask |= (~accurate_lanes & 0xff) << k;
  }
  for (; k < n; ++k) {
    const float product = args.products[first + k], y_square = args.y_squares[first + k];
    const float squared_distance = (args.x_square - product) + (y_square - product);
    out[k] = std::sqrt(squared_distance);
    if (!is_accurate(squared_distance, y_square)) inaccurate_mask |= 1u << k;
  }
  return inaccurate_mask;
}

// Computes those distances between x and n vectors whose bits are set in `mask`, from the elements of the vectors. `y`
// is the first of the vectors. For short vectors, computes all n distances, and copies the selected ones.
void compute_marked_distances(const product_distance_args& args, const float* y, size_t n, unsigned mask, float* out) {
  const bool has_short_vectors = args.length > 0 && args.length <= max_short_row_length;
  float short_distances[distances_per_block];
  if (has_short_vectors)
    with_static_length(args.length,
                       [&](auto length) { compute_short_distances<length>(args.x, y, n, short_distances); });
  while (mask != 0) {
    const auto k = static_cast<size_t>(std::countr_zero(mask));
    out[k] = has_short_vectors ? short_distances[k]
                               : compute_single_distance(args.x, y + k * args.length, args.length);
    mask &= mask - 1;                            // clears the lowest bit
  }
}

void compute_from_products(const product_distance_args& args, float* out) {
  for (size_t first = 0; first < args.count; first += distances_per_block) {
    const size_t n = std::min(distances_per_block, args.count - first);
    const unsigned inaccurate_mask = compute_block_from_products(args, first, n, out + first);
    if (inaccurate_mask != 0)
      compute_marked_distances(args, args.y + first * args.length, n, inaccurate_mask, out + first);
  }
}

// Writes the indices of all distances below their limits, and returns their number. `limits` is a `sample_limits`, with
// a limit for each distance, or a `common_limit`. limits(i) returns eight limits from index i on.
template <class Limits> size_t find_below_limits(const float* distances, Limits limits, size_t n, uint32_t* indices) {
  size_t found_count = 0;
  size_t i = 0;
  for (; i + 8 <= n; i += 8) {
    auto below_limit = static_cast<unsigned>(mask_bits(limits(i) > lanes::load(distances + i)));
    while (below_limit != 0) {
      indices[found_count] = static_cast<uint32_t>(i + static_cast<size_t>(std::countr_zero(below_limit)));
      ++found_count;
      below_limit &= below_limit - 1;            // clears the lowest bit
    }
  }
  for (; i < n; ++i) {
    if (!(limits.scalar_limit(i) > distances[i])) continue;
    indices[found_count] = static_cast<uint32_t>(i);
    ++found_count;
  }
  return found_count;
}

struct sample_limits {
  const float* limits;
  lanes operator()(size_t i) const { return lanes::load(limits + i); }
  float scalar_limit(size_t i) const { return limits[i]; }
};
struct common_limit {
  float limit;
  lanes operator()(size_t) const { return lanes(limit); }
  float scalar_limit(size_t) const { return limit; }
};

size_t find_below_each(const float* distances, const float* limits, size_t n, uint32_t* indices) {
  return find_below_limits(distances, sample_limits{limits}, n, indices);
}
size_t find_below(const float* distances, float limit, size_t n, uint32_t* indices) {
  return find_below_limits(distances, common_limit{limit}, n, indices);
}

}  // namespace

constinit const distance_kernels distance_table = {
    .fp32 = compute_distances<f32>,
    .fp16 = compute_distances<f16>,
    .fp16_fp32_sums = compute_distances<f16, f32>,
    .compute_from_products = compute_from_products,
    .find_below_each = find_below_each,
    .find_below = find_below};

}  // namespace velt::VELT_ISA
