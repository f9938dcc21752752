#include "kernels/nearest_neighbors/distances.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/rounded.h"

#include <algorithm>
#include <bit>

namespace velt::VELT_ISA {
namespace {

// Distances of type E, from sums of type Sum.
template <class E, class Sum = E>
void distances(const float* samples, size_t stride, size_t features, const float* compared, size_t n, float* to) {
  constexpr size_t step = sizeof(tile_rows) / sizeof(float);
  static_assert(samples_read % step == 0);
  for (size_t i = 0; i < n; i += step) {
    tile_rows sums[compared_samples];
    std::fill_n(sums, compared_samples, tile_rows(0.0f));
    for (size_t f = 0; f < features; ++f) {
      const tile_rows x = tile_rows::load(samples + f * stride + i);
      for (size_t q = 0; q < compared_samples; ++q) {
        const tile_rows difference = rounded<Sum>(tile_rows(compared[f * compared_samples + q]) - x);
        sums[q] = rounded<Sum>(sums[q] + together(difference * difference));
      }
    }
    for (size_t q = 0; q < compared_samples; ++q) rounded<E>(sqrt(sums[q])).store(to + q * n + i);
  }
}

template <class Limits> size_t places_below(const float* distances, Limits limits, size_t n, uint32_t* places) {
  size_t found = 0;
  const auto add = [&](size_t from, lanes x, lanes limit) {
    for (unsigned bits = static_cast<unsigned>(mask_bits(limit > x)); bits; bits &= bits - 1)
      places[found++] = static_cast<uint32_t>(from + static_cast<size_t>(std::countr_zero(bits)));
  };
  size_t i = 0;
  for (; i + 8 <= n; i += 8) add(i, lanes::load(distances + i), limits(i));
  for (; i < n; ++i)
    if (limits.one(i) > distances[i]) places[found++] = static_cast<uint32_t>(i);
  return found;
}

struct limit_each {
  const float* of;
  lanes operator()(size_t i) const { return lanes::load(of + i); }
  float one(size_t i) const { return of[i]; }
};
struct limit_all {
  float of;
  lanes operator()(size_t) const { return of; }
  float one(size_t) const { return of; }
};

size_t below_each(const float* distances, const float* limits, size_t n, uint32_t* places) {
  return places_below(distances, limit_each{limits}, n, places);
}
size_t below(const float* distances, float limit, size_t n, uint32_t* places) {
  return places_below(distances, limit_all{limit}, n, places);
}

}  // namespace

constinit const distance_kernels distance_table = {distances<f32>, distances<f16>, distances<f16, f32>, below_each, below};

}  // namespace velt::VELT_ISA
