// Computes which elements of an axis a slice selects, for all kinds of slices.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace QEF::slice_rules {

// The selected elements: `count` elements in ascending order, from index `first` on, with distance `step`. If
// `reversed` is set, the slice returns them in descending order.
struct elements {
  int64_t first = 0, count = 0, step = 1;
  bool reversed = false;
  friend bool operator==(const elements&, const elements&) = default;
};

using bound = std::optional<int64_t>;      // nullopt: masked, so the slice extends to the end of the axis

constexpr int64_t wrap_index(int64_t position, int64_t size) { return position < 0 ? position + size : position; }

// Returns the elements of x[begin:end:step] on an axis of `size` elements. Bounds outside the axis are clamped, and the
// slice is empty if `end` isn't after `begin`. Returns nullopt if `step` is 0.
constexpr std::optional<elements> by_index(int64_t size, bound begin, bound end, int64_t step = 1) {
  if (step == 0) return std::nullopt;
  const int64_t low = step > 0 ? 0 : -1, high = step > 0 ? size : size - 1;
  const auto clamp_index = [&](int64_t position) { return std::clamp(wrap_index(position, size), low, high); };
  const int64_t begin_index = begin ? clamp_index(*begin) : step > 0 ? low : high;
  const int64_t end_index = end ? clamp_index(*end) : step > 0 ? high : low;
  if (step > 0)
    return elements{begin_index, end_index > begin_index ? (end_index - begin_index - 1) / step + 1 : 0, step, false};
  if (begin_index <= end_index) return elements{0, 0, 1, false};
  const int64_t count = (end_index - begin_index + 1) / step + 1;  // numerator and divisor are negative, so truncation
                                                                   // rounds as above
  const int64_t first = begin_index + (count - 1) * step;
  return elements{first, count, count == 1 ? 1 : -step, count > 1};
}

// Returns `count` elements from `begin` on, or all remaining ones if `count` is -1. Returns nullopt if they exceed the
// axis.
constexpr std::optional<elements> by_size(int64_t size, int64_t begin, int64_t count) {
  const int64_t begin_index = wrap_index(begin, size);
  if (begin_index < 0 || begin_index > size || count < -1 || count > size - begin_index) return std::nullopt;
  return elements{begin_index, count == -1 ? size - begin_index : count, 1, false};
}

// Returns the elements of x[begin:end:step], whose bounds must be in range: `begin` in [0, size) and `end` in (0,
// size], after adding `size` to negative bounds. Returns nullopt otherwise, and if `step` is below 1.
constexpr std::optional<elements> by_index_in_range(int64_t size, bound begin, bound end, int64_t step = 1) {
  const int64_t begin_index = begin ? wrap_index(*begin, size) : 0, end_index = end ? wrap_index(*end, size) : size;
  if (step < 1 || begin_index < 0 || begin_index >= size || end_index <= 0 || end_index > size) return std::nullopt;
  return elements{begin_index, end_index > begin_index ? (end_index - begin_index - 1) / step + 1 : 0, step, false};
}

// Returns the element with this index, for a dimension that is removed. Returns nullopt if the index is out of range.
constexpr std::optional<elements> single_element(int64_t size, int64_t index) {
  const int64_t position = wrap_index(index, size);
  if (position < 0 || position >= size) return std::nullopt;
  return elements{position, 1, 1, false};
}

}  // namespace QEF::slice_rules
