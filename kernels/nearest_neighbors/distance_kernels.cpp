#include "kernels/nearest_neighbors/distances.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/row_sum.h"

#include <algorithm>
#include <bit>
#include <cmath>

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
        sums[q] = rounded<Sum>(sums[q] + value_barrier(difference * difference));
      }
    }
    for (size_t q = 0; q < compared_samples; ++q) rounded<E>(sqrt(sums[q])).store(to + q * n + i);
  }
}

// A NaN is no distance.
template <class V> V root(V square) { return sqrt(max(square, V(0.0f))); }

float distance(const float* x, const float* y, size_t n) {
  const auto square = [](auto a, auto b) { return (a - b) * (a - b); };
  float each[8];
  root(lanes(row_sum(n, square, contiguous<f32>{x}, contiguous<f32>{y}))).store(each);
  return each[0];
}

// The same for up to sixteen vectors y that follow each other and have a few elements.
template <size_t n> void short_distances(const float* x, const float* y, size_t count, float (&to)[16]) {
  for_each_sixteen_rows<n>(y, count, [&](size_t, sixteen_rows (&elements)[n], size_t) {
    for (size_t k = 0; k < n; ++k) {
      const sixteen_rows difference = sixteen_rows(x[k]) - elements[k];
      elements[k] = difference * difference;
    }
    root(add_rows_to(sixteen_rows(0.0f), elements)).store(to);
  });
}

void by_products(const compared_vectors& of, float* to) {
  for (size_t i = 0; i < of.count; i += 16) {
    const size_t n = std::min<size_t>(16, of.count - i);
    unsigned near = 0;
    // Rounding leaves nothing of the distances of vectors that lie close together, beside their lengths.
    const auto is_apart = [&](auto square, auto others) { return square * 256.0f > others + of.square; };
    size_t k = 0;
    for (; n - k >= 8; k += 8) {
      const lanes product = lanes::load(of.products + i + k), square = lanes::load(of.squares + i + k);
      const lanes difference = (lanes(of.square) - product) + (square - product);
      sqrt(difference).store(to + i + k);
      near |= (~static_cast<unsigned>(mask_bits(is_apart(difference, square))) & 0xff) << k;
    }
    for (; k < n; ++k) {
      const float product = of.products[i + k], square = of.squares[i + k];
      const float difference = (of.square - product) + (square - product);
      to[i + k] = std::sqrt(difference);
      near |= unsigned{!is_apart(difference, square)} << k;
    }
    if (near == 0) continue;
    const float* const others = of.others + i * of.length;
    float few[16];
    const bool are_short = of.length > 0 && of.length <= longest_short_row;
    if (are_short) with_static_length(of.length, [&](auto length) { short_distances<length>(of.x, others, n, few); });
    for (; near != 0; near &= near - 1) {
      const auto k = static_cast<size_t>(std::countr_zero(near));
      to[i + k] = are_short ? few[k] : distance(of.x, others + k * of.length, of.length);
    }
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

constinit const distance_kernels distance_table = {distances<f32>, distances<f16>, distances<f16, f32>,
                                                   by_products, below_each, below};

}  // namespace velt::VELT_ISA
