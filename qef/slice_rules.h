// One resolver for every way to cut a slice: which elements of an axis it takes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace QEF::slice_rules {

// Elements first, first + step, ... in ascending order, `count` of them; `reversed` when the slice delivers them
// from the last to the first.
struct elements {
  int64_t first = 0, count = 0, step = 1;
  bool reversed = false;
  friend bool operator==(const elements&, const elements&) = default;
};

using bound = std::optional<int64_t>;      // without a value: masked, the slice reaches the end of the axis

constexpr int64_t wrapped(int64_t position, int64_t size) { return position < 0 ? position + size : position; }

// x[begin:end:step] on an axis of `size` elements: bounds outside are clamped, an end at or before the begin gives an
// empty slice. None for a step of 0.
constexpr std::optional<elements> by_index(int64_t size, bound begin, bound end, int64_t step = 1) {
  if (step == 0) return std::nullopt;
  const int64_t low = step > 0 ? 0 : -1, high = step > 0 ? size : size - 1;
  const auto inside = [&](int64_t position) { return std::clamp(wrapped(position, size), low, high); };
  const int64_t from = begin ? inside(*begin) : step > 0 ? low : high;
  const int64_t to = end ? inside(*end) : step > 0 ? high : low;
  if (step > 0) return elements{from, to > from ? (to - from - 1) / step + 1 : 0, step, false};
  if (from <= to) return elements{0, 0, 1, false};
  const int64_t count = (to - from + 1) / step + 1;         // both negative: truncation rounds as above
  const int64_t first = from + (count - 1) * step;
  return elements{first, count, count == 1 ? 1 : -step, count > 1};
}

// `count` elements from begin on, -1 for all that are left. None when the axis does not hold them.
constexpr std::optional<elements> by_size(int64_t size, int64_t begin, int64_t count) {
  const int64_t from = wrapped(begin, size);
  if (from < 0 || from > size || count < -1 || count > size - from) return std::nullopt;
  return elements{from, count == -1 ? size - from : count, 1, false};
}

// x[begin:end:step] whose bounds must lie inside: begin in [0, size), end in (0, size] after wrapping. None otherwise
// and for steps below 1.
constexpr std::optional<elements> inside(int64_t size, bound begin, bound end, int64_t step = 1) {
  const int64_t from = begin ? wrapped(*begin, size) : 0, to = end ? wrapped(*end, size) : size;
  if (step < 1 || from < 0 || from >= size || to <= 0 || to > size) return std::nullopt;
  return elements{from, to > from ? (to - from - 1) / step + 1 : 0, step, false};
}

// The one element of an axis that vanishes. None when it lies outside.
constexpr std::optional<elements> single(int64_t size, int64_t index) {
  const int64_t at = wrapped(index, size);
  if (at < 0 || at >= size) return std::nullopt;
  return elements{at, 1, 1, false};
}

}  // namespace QEF::slice_rules
