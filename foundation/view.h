// A strided view of a tensor. All tensor descriptors and tensors of graphs are converted to views before kernels are
// called.
#pragma once

#include "foundation/checked.h"

#include <velt/types.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace velt {

inline constexpr size_t max_rank = 8;

// A strided view of a tensor. Dimension k has size[k] elements, which are stride[k] elements apart. The first or the
// last dimension can be the innermost one: `ndarray_to_canonical` keeps the order of the descriptor. A view doesn't own
// its memory. The arrays have one more element than `max_rank`, for a batch dimension.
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

// Returns the number of elements.
constexpr size_t element_count(const view& v) {
  size_t n = 1;
  for (size_t k = 0; k < v.rank; ++k) n *= v.size[k];
  return n;
}

// Returns the number of elements, or nullopt after an overflow.
constexpr std::optional<size_t> checked_element_count(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_mul(n, v.size[k]);
  return n;
}

// Which dimension is the innermost one of a packed tensor: the last one in row-major order, or the first one in
// column-major order.
enum class innermost_axis : uint8_t { first, last };

// Whether the tensor is packed, with the given innermost dimension. The strides of dimensions of size 1 don't matter.
constexpr bool is_packed(const view& v, innermost_axis innermost = innermost_axis::last) {
  size_t packed_stride = 1;
  for (size_t i = 0; i < v.rank; ++i) {
    const size_t k = innermost == innermost_axis::first ? i : v.rank - 1 - i;
    if (v.size[k] != 1 && v.stride[k] != static_cast<ptrdiff_t>(packed_stride)) return false;
    packed_stride *= v.size[k];
  }
  return true;
}

constexpr view matrix_view(const void* data, VELTDataType type, size_t rows, size_t columns, ptrdiff_t row_stride,
                           ptrdiff_t column_stride) {
  view m;
  m.rank = 2;
  m.size[0] = rows;
  m.size[1] = columns;
  m.stride[0] = row_stride;
  m.stride[1] = column_stride;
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
constexpr view with_reversed_dimensions(view v) {
  std::reverse(v.size, v.size + v.rank);
  std::reverse(v.stride, v.stride + v.rank);
  return v;
}

constexpr bool have_same_sizes(const view& a, const view& b) {
  return a.rank == b.rank && std::equal(a.size, a.size + a.rank, b.size);
}

// Returns the number of elements between the first and the last element in memory, both included, or nullopt after an
// overflow. The view must not be empty, and strides must not be negative.
constexpr std::optional<size_t> spanned_elements(const view& v) {
  std::optional<size_t> n = 1;
  for (size_t k = 0; k < v.rank; ++k) n = checked_add(n, checked_mul(v.size[k] - 1, static_cast<size_t>(v.stride[k])));
  return n;
}

// Whether the memory from the first to the last element is large enough for all elements. It isn't if elements overlap,
// for example in broadcast dimensions (stride 0), which allow any number of elements in a few bytes. Strides must not
// be negative.
constexpr bool has_memory_for_all_elements(const view& v) {
  const auto count = checked_element_count(v);
  if (!count) return false;
  if (*count == 0) return true;
  const auto spanned_count = spanned_elements(v);
  return spanned_count && *count <= *spanned_count;
}

// Returns the view with an additional last dimension for the batch.
constexpr view add_batch_dimension(view v, size_t batch_size, size_t stride) {
  v.size[v.rank] = batch_size;
  v.stride[v.rank] = static_cast<ptrdiff_t>(stride);
  ++v.rank;
  return v;
}

// Whether both views have the same type, sizes and strides. Their data pointers may differ.
constexpr bool views_equal(const view& a, const view& b) {
  return a.rank == b.rank && a.data_type == b.data_type && std::equal(a.size, a.size + a.rank, b.size) &&
         std::equal(a.stride, a.stride + a.rank, b.stride);
}

// Returns the rank that a layout contains in bits 16 to 19. It can be up to 15, so callers must reject ranks above
// `max_rank`.
constexpr size_t layout_rank(VELTDataLayout layout) { return layout >> 16 & 0xf; }

// `is_first_major_layout` returns whether a layout is one of VELTDataLayout1DFirstMajor to VELTDataLayout8DFirstMajor,
// in which the last dimension is the innermost one. `is_last_major_layout` returns the same for
// VELTDataLayout1DLastMajor to VELTDataLayout8DLastMajor, in which the first dimension is the innermost one.
inline constexpr VELTDataLayout layout_kind_bits = 0xffff;
constexpr bool is_first_major_layout(VELTDataLayout layout) {
  return (layout & layout_kind_bits) == (VELTDataLayout1DFirstMajor & layout_kind_bits);
}
constexpr bool is_last_major_layout(VELTDataLayout layout) {
  return (layout & layout_kind_bits) == (VELTDataLayout1DLastMajor & layout_kind_bits);
}

// Returns the rank of a layout, limited to 8, so that a descriptor's sizes can be read safely.
constexpr size_t clamped_layout_rank(VELTDataLayout layout) {
  const size_t rank = layout_rank(layout);
  return rank > max_rank ? max_rank : rank;
}
// Returns how many sizes to read from a descriptor: all 8 for layout 0, which has no rank, otherwise the rank.
constexpr size_t descriptor_size_count(VELTDataLayout layout) {
  return layout == 0 ? max_rank : clamped_layout_rank(layout);
}

}  // namespace velt
