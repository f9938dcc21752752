// A view of a tensor: the form to which all descriptors and graph tensors are converted before kernels are called.
#pragma once

#include "foundation/checked.h"

#include <velt/types.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace velt {

inline constexpr size_t max_rank = 8;

// Dimension k has size[k] elements; its stride is counted in elements. Which dimension is the outermost depends on who
// made the view: `ndarray_to_canonical` keeps the order of the descriptor. A view doesn't own its memory. The ninth
// entry is for callers that append a batch dimension.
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

// Returns the number of elements: 0 if any size is 0.
constexpr size_t element_count(const view& v) {
  size_t n = 1;
  for (size_t k = 0; k < v.rank; ++k) n *= v.size[k];
  return n;
}

// Returns the number of elements, or nullopt if it overflows size_t.
constexpr std::optional<size_t> checked_element_count(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_mul(n, v.size[k]);
  return n;
}

// Which dimension is contiguous in a packed tensor: the last one in row-major order, the first one in column-major
// order.
enum class fastest : uint8_t { first, last };

// Whether the tensor is packed, that is, contiguous in this order. Dimensions of size 1 may have any stride.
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

// Returns the view with dimensions a and b exchanged.
constexpr view transposed(view v, size_t a = 0, size_t b = 1) {
  std::swap(v.size[a], v.size[b]);
  std::swap(v.stride[a], v.stride[b]);
  return v;
}

// Returns the view with its dimensions in reverse order.
constexpr view reversed(view v) {
  std::reverse(v.size, v.size + v.rank);
  std::reverse(v.stride, v.stride + v.rank);
  return v;
}

constexpr bool same_sizes(const view& a, const view& b) {
  return a.rank == b.rank && std::equal(a.size, a.size + a.rank, b.size);
}

// Returns how many elements lie between the first and the last one, both included, or nullopt after an overflow. The
// view must not be empty, and no stride may be negative.
constexpr std::optional<size_t> spanned_elements(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_add(n, checked_mul(v.size[k] - 1, static_cast<size_t>(v.stride[k])));
  return n;
}

// Whether the memory that a view spans has room for all its elements. Broadcast dimensions (stride 0) and other
// overlaps can give a view any number of elements in a few bytes. No stride may be negative.
constexpr bool holds_its_elements(const view& v) {
  const auto count = checked_element_count(v), held = spanned_elements(v);
  return count && (*count == 0 || (held && *count <= *held));
}

// Returns the view with a further dimension for the batch items.
constexpr view with_batch(view v, size_t batch_size, size_t stride) {
  v.size[v.rank] = batch_size;
  v.stride[v.rank++] = static_cast<ptrdiff_t>(stride);
  return v;
}

// Whether both views have the same type, sizes and strides. Their data may be in different places.
constexpr bool views_equal(const view& a, const view& b) {
  return a.rank == b.rank && a.data_type == b.data_type && std::equal(a.size, a.size + a.rank, b.size) &&
         std::equal(a.stride, a.stride + a.rank, b.stride);
}

// Returns the rank that bits 16 to 19 of a layout contain, which may be up to 15. Callers have to reject ranks above
// `max_rank`.
constexpr size_t layout_rank(VELTDataLayout layout) { return layout >> 16 & 0xf; }

// Returns how many of a descriptor's sizes may be read: the rank of its layout, but at most 8.
constexpr size_t descriptor_rank(VELTDataLayout layout) {
  const size_t rank = layout_rank(layout);
  return rank > max_rank ? max_rank : rank;
}
// Returns how many sizes a descriptor lists: the rank of its layout, or all 8 for layout 0, which has no rank.
constexpr size_t listed_rank(VELTDataLayout layout) { return layout == 0 ? max_rank : descriptor_rank(layout); }

}  // namespace velt
