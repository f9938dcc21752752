// Computes which elements of an axis a slice selects.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace QEF::slice_rules {

// The elements that a slice selects: `count` elements from index `first` on, `step` elements apart. If `reversed`, the
// slice returns them in descending order.
struct selected_elements {
  int64_t first = 0, count = 0, step = 1;
  bool reversed = false;
  friend bool operator==(const selected_elements&, const selected_elements&) = default;
};

using bound = std::optional<int64_t>;      // nullopt if the slice isn't limited on this side

constexpr int64_t wrap_index(int64_t index, int64_t size) { return index < 0 ? index + size : index; }

// Selects x[begin:end:step] on an axis of `size` elements. Bounds outside of the axis are clamped. The slice is empty
// if `end` doesn't come after `begin` in the direction of `step`. Returns nullopt if `step` is 0.
constexpr std::optional<selected_elements> select_by_index(int64_t size, bound begin, bound end, int64_t step = 1) {
  if (step == 0) return std::nullopt;
  const int64_t min_index = step > 0 ? 0 : -1, max_index = step > 0 ? size : size - 1;
  const auto clamp_index = [&](int64_t index) {
    return std::clamp(wrap_index(index, size), min_index, max_index);
  };
  const int64_t begin_index = begin ? clamp_index(*begin) : step > 0 ? min_index : max_index;
  const int64_t end_index = end ? clamp_index(*end) : step > 0 ? max_index : min_index;
  if (step > 0)
    return selected_elements{begin_index, end_index > begin_index ? (end_index - begin_index - 1) / step + 1 : 0, step,
                             false};
  if (begin_index <= end_index) return selected_elements{0, 0, 1, false};
  // Both operands of the division are negative, so the quotient is rounded down, as for positive steps.
  const int64_t count = (end_index - begin_index + 1) / step + 1;
  const int64_t first = begin_index + (count - 1) * step;
  return selected_elements{first, count, count == 1 ? 1 : -step, count > 1};
}

// Selects `count` elements from `begin` on, or all remaining elements if `count` is -1. Returns nullopt if the slice
// exceeds the axis.
constexpr std::optional<selected_elements> select_by_size(int64_t size, int64_t begin, int64_t count) {
  const int64_t begin_index = wrap_index(begin, size);
  if (begin_index < 0 || begin_index > size || count < -1 || count > size - begin_index) return std::nullopt;
  return selected_elements{begin_index, count == -1 ? size - begin_index : count, 1, false};
}

// Selects x[begin:end:step], but returns nullopt if a bound is out of range or `step` is less than 1. `begin` must be
// in [0, size), and `end` in (0, size]. Before this check, `size` is added to negative bounds.
constexpr std::optional<selected_elements> select_in_range(int64_t size, bound begin, bound end, int64_t step = 1) {
  const int64_t begin_index = begin ? wrap_index(*begin, size) : 0, end_index = end ? wrap_index(*end, size) : size;
  if (step < 1 || begin_index < 0 || begin_index >= size || end_index <= 0 || end_index > size) return std::nullopt;
  return selected_elements{begin_index, end_index > begin_index ? (end_index - begin_index - 1) / step + 1 : 0, step,
                           false};
}

// Selects the element with this index on an axis of `size` elements. Returns nullopt if the index is out of range.
constexpr std::optional<selected_elements> select_single(int64_t size, int64_t index) {
  const int64_t position = wrap_index(index, size);
  if (position < 0 || position >= size) return std::nullopt;
  return selected_elements{position, 1, 1, false};
}

}  // namespace QEF::slice_rules
