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

// Returns the number of elements in x[begin:end:step], for indices that are in range, and a positive `step`.
constexpr int64_t count_selected(int64_t begin, int64_t end, int64_t step) {
  return end > begin ? (end - begin - 1) / step + 1 : 0;
}

// Selects x[begin:end:step] for a positive `step`.
constexpr selected_elements select_ascending(int64_t size, bound begin, bound end, int64_t step) {
  const auto clamp_index = [&](int64_t index) { return std::clamp(wrap_index(index, size), int64_t{0}, size); };
  const int64_t begin_index = begin ? clamp_index(*begin) : 0;
  const int64_t end_index = end ? clamp_index(*end) : size;
  return {.first = begin_index, .count = count_selected(begin_index, end_index, step), .step = step};
}

// Selects x[begin:end:step] for a negative `step`.
constexpr selected_elements select_descending(int64_t size, bound begin, bound end, int64_t step) {
  // The end is excluded, so an end of -1 selects all elements down to the first one.
  const auto clamp_index = [&](int64_t index) { return std::clamp(wrap_index(index, size), int64_t{-1}, size - 1); };
  const int64_t begin_index = begin ? clamp_index(*begin) : size - 1;
  const int64_t end_index = end ? clamp_index(*end) : -1;
  if (begin_index <= end_index) return {};
  // Both operands of the division are negative, so the quotient is rounded down, as for positive steps.
  const int64_t count = (end_index - begin_index + 1) / step + 1;
  const int64_t last_selected = begin_index + (count - 1) * step;
  if (count == 1) return {.first = last_selected, .count = 1};
  return {.first = last_selected, .count = count, .step = -step, .reversed = true};
}

// Selects x[begin:end:step] on an axis of `size` elements. Bounds outside of the axis are clamped. The slice is empty
// if `end` doesn't come after `begin` in the direction of `step`. Returns nullopt if `step` is 0.
constexpr std::optional<selected_elements> select_by_index(int64_t size, bound begin, bound end, int64_t step = 1) {
  if (step == 0) return std::nullopt;
  return step > 0 ? select_ascending(size, begin, end, step) : select_descending(size, begin, end, step);
}

// Selects `count` elements from `begin` on, or all remaining elements if `count` is -1. Returns nullopt if the slice
// exceeds the axis.
constexpr std::optional<selected_elements> select_by_size(int64_t size, int64_t begin, int64_t count) {
  const int64_t begin_index = wrap_index(begin, size);
  if (begin_index < 0 || begin_index > size) return std::nullopt;
  const int64_t remaining_count = size - begin_index;
  if (count < -1 || count > remaining_count) return std::nullopt;
  return selected_elements{.first = begin_index, .count = count == -1 ? remaining_count : count};
}

// Selects x[begin:end:step], but returns nullopt if a bound is out of range or `step` is less than 1. `begin` must be
// in [0, size), and `end` in (0, size]. Before this check, `size` is added to negative bounds.
constexpr std::optional<selected_elements> select_in_range(int64_t size, bound begin, bound end, int64_t step = 1) {
  const int64_t begin_index = begin ? wrap_index(*begin, size) : 0;
  const int64_t end_index = end ? wrap_index(*end, size) : size;
  const bool is_begin_in_range = begin_index >= 0 && begin_index < size;
  const bool is_end_in_range = end_index > 0 && end_index <= size;
  if (step < 1 || !is_begin_in_range || !is_end_in_range) return std::nullopt;
  return selected_elements{
      .first = begin_index, .count = count_selected(begin_index, end_index, step), .step = step};
}

// Selects the element with this index on an axis of `size` elements. Returns nullopt if the index is out of range.
constexpr std::optional<selected_elements> select_single(int64_t size, int64_t index) {
  const int64_t position = wrap_index(index, size);
  if (position < 0 || position >= size) return std::nullopt;
  return selected_elements{.first = position, .count = 1};
}

}  // namespace QEF::slice_rules
