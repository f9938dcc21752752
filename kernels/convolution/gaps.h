// Convolutions over input with zeros between its elements, such as the input gradients of strided layers.
#pragma once

#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace velt {

constexpr bool has_gaps(const convolution& of) { return of.row_gap > 1 || of.column_gap > 1; }

// Whether zeros times these values are zeros.
inline bool are_finite(const float* values, size_t n) {
  constexpr uint32_t infinity = 0x7f800000;
  uint32_t largest = 0;                  // without its sign
  for (size_t i = 0; i < n; ++i) largest = std::max(largest, std::bit_cast<uint32_t>(values[i]) & 0x7fffffff);
  return largest < infinity;
}

// Elements that an axis has in memory.
constexpr int64_t elements_of(const window_axis& axis, int64_t gap) { return (axis.in - 1) / gap + 1; }

// Results that meet the same places of the kernel are a convolution of their own, over the elements without the zeros
// between them.
struct axis_part {
  window_axis axis;
  size_t first = 0, apart = 1;           // of the results
  size_t place = 0, place_step = 1;      // of the kernel

  size_t place_at(int64_t k) const { return place + static_cast<size_t>(k) * place_step; }
  // The first of them that is not in front of a result.
  size_t first_from(size_t result) const {
    return result <= first ? first : first + (result - first + apart - 1) / apart * apart;
  }
  size_t end() const { return first + static_cast<size_t>(axis.out) * apart; }
};

// Where elements lie `gap` apart, results that lie so far apart are a part. Those whose windows have only zeros under
// them are in none.
std::vector<axis_part> parts_of(const window_axis& axis, int64_t gap);
// Without gaps: neighbours whose windows have the same places of the kernel inside of the input; or, `by_place`, for
// each place in turn those that have it inside.
std::vector<axis_part> parts_inside(const window_axis& axis, bool by_place);

}  // namespace velt
