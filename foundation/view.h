// A tensor as the kernels' callers see it: any descriptor or graph tensor in one canonical form.
#pragma once

#include "foundation/checked.h"

#include <velt/types.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace velt {

inline constexpr size_t max_rank = 8;

// Dimension k has size[k] elements, stride[k] elements apart. Which dimension is the slowest depends on
// who made the view; `ndarray_to_canonical` keeps the descriptor's own order. A plain value; nothing is
// owned. The ninth entry serves callers that append a batch dimension.
struct view {
  uint32_t flags = 0;
  size_t rank = 0;
  size_t size[max_rank + 1] = {};
  ptrdiff_t stride[max_rank + 1] = {};
  void* data = nullptr;
  VELTDataType data_type = 0;
  void* table_data = nullptr;
  VELTDataType table_data_type = 0;
  float data_scale = 1;
  float data_bias = 0;
};

// Number of elements; 0 when any size is 0.
constexpr size_t element_count(const view& v) {
  size_t n = 1;
  for (size_t k = 0; k < v.rank; ++k) n *= v.size[k];
  return n;
}

// The same; nothing when it cannot be counted.
constexpr std::optional<size_t> checked_element_count(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_mul(n, v.size[k]);
  return n;
}

// Which dimension's elements are neighbours.
enum class fastest : uint8_t { first, last };

// Whether elements follow each other without gaps. Dimensions of one element may have any stride.
constexpr bool is_packed(const view& v, fastest innermost = fastest::last) {
  size_t packed = 1;
  for (size_t i = 0; i < v.rank; ++i) {
    const size_t k = innermost == fastest::first ? i : v.rank - 1 - i;
    if (v.size[k] != 1 && v.stride[k] != static_cast<ptrdiff_t>(packed)) return false;
    packed *= v.size[k];
  }
  return true;
}

constexpr view matrix_view(const void* data, VELTDataType type, size_t rows, size_t columns, ptrdiff_t row_stride,
                         ptrdiff_t column_stride) {
  view m;
  m.rank = 2;
  m.size[0] = rows, m.size[1] = columns;
  m.stride[0] = row_stride, m.stride[1] = column_stride;
  m.data = const_cast<void*>(data);
  m.data_type = type;
  return m;
}

// The same elements with two dimensions exchanged.
constexpr view transposed(view v, size_t a = 0, size_t b = 1) {
  std::swap(v.size[a], v.size[b]);
  std::swap(v.stride[a], v.stride[b]);
  return v;
}

// The same elements with the dimensions in the opposite order.
constexpr view reversed(view v) {
  std::reverse(v.size, v.size + v.rank);
  std::reverse(v.stride, v.stride + v.rank);
  return v;
}

constexpr bool same_sizes(const view& a, const view& b) {
  return a.rank == b.rank && std::equal(a.size, a.size + a.rank, b.size);
}

// Elements from the first to the last of a view that is not empty and whose strides are not negative.
constexpr std::optional<size_t> spanned_elements(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_add(n, checked_mul(v.size[k] - 1, static_cast<size_t>(v.stride[k])));
  return n;
}

// Whether there is memory for every element of a view without negative strides. Strides of 0 and other overlaps let a
// few bytes stand for any number of them.
constexpr bool holds_its_elements(const view& v) {
  const auto count = checked_element_count(v), held = spanned_elements(v);
  return count && (*count == 0 || (held && *count <= *held));
}

// The view with a further dimension for the items of a batch.
constexpr view with_batch(view v, size_t batch_size, size_t stride) {
  v.size[v.rank] = batch_size;
  v.stride[v.rank++] = static_cast<ptrdiff_t>(stride);
  return v;
}

// Whether both see elements of one type in the same places.
constexpr bool views_equal(const view& a, const view& b) {
  return a.rank == b.rank && a.data_type == b.data_type && std::equal(a.size, a.size + a.rank, b.size) &&
         std::equal(a.stride, a.stride + a.rank, b.stride);
}

// The rank in bits 16 to 19 of a layout as it stands: up to 15. Refuse what exceeds `max_rank`.
constexpr size_t layout_rank(VELTDataLayout layout) { return layout >> 16 & 0xf; }

// The number of size entries that may be read: the layout's rank, but never more than 8.
constexpr size_t descriptor_rank(VELTDataLayout layout) {
  const size_t rank = layout_rank(layout);
  return rank > max_rank ? max_rank : rank;
}
// The sizes that a descriptor lists: all of them for layout 0, which has no rank.
constexpr size_t listed_rank(VELTDataLayout layout) { return layout == 0 ? max_rank : descriptor_rank(layout); }

}  // namespace velt
