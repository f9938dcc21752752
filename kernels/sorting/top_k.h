// Finds the k largest or smallest elements of columns ("top-k").
#pragma once

#include "foundation/call_memory.h"
#include "foundation/index_types.h"
#include "foundation/view.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Returns whether elements of this type can be searched: fp32, fp16, bf16, int8, int16, int32, uint8, or uint16.
bool supports_top_k(VELTDataType type);
// Returns whether the positions of the results can be stored with this type.
constexpr bool is_top_k_index_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeUInt16;
}

// Returns whether `index_type` can represent all positions in a column of n elements. `index_type` is 0 if positions
// aren't stored.
constexpr bool can_hold_top_k_positions(int64_t n, VELTDataType index_type) {
  return can_hold_indices(VELTDataTypeUInt32, n) && can_hold_indices(index_type, n);
}

// Finds the positions of the k best of n elements: the largest or, with `ascending`, the smallest ones. The best
// element comes first, and equal elements keep their order. A NaN counts as better than all elements before it in the
// column, and worse than all elements after it.
class top_k_search {
 public:
  // Prepares a search for the k best of n elements. The type must be supported by `supports_top_k`, and k must be from
  // 1 to n. If an allocation fails, the object converts to false. Without `are_indices_needed`, only the values at the
  // resulting positions are the right ones: equal elements may have changed their order.
  top_k_search(VELTDataType type, bool ascending, size_t n, size_t k, bool are_indices_needed = true);
  explicit operator bool() const { return buffer_ != nullptr; }

  // Searches one column. The result is available in `positions()` until the next search.
  void search_column(const void* first_element, ptrdiff_t stride);
  // Searches eight adjacent columns. Result i of column c is positions()[8 * i + c]. In ascending order, equal elements
  // may change their order, depending on the other columns.
  void search_eight_columns(const void* first_element, ptrdiff_t stride);
  // Searches eight adjacent columns for the k largest elements, even if the search is for the smallest ones. Equal
  // elements keep their order.
  void search_eight_columns_for_largest(const void* first_element, ptrdiff_t stride);
  const uint32_t* positions() const;
  // Returns whether k is so large that sorting the whole column is faster than searching it.
  bool is_sort_faster() const { return can_sort_ && k_ >= n_ / 32 + 32; }

 private:
  struct top_k_column make_kernel_arguments(const void* first_element, ptrdiff_t stride) const;
  bool sort_column(const void* first_element, ptrdiff_t stride);

  const struct top_k_kernels (&kernels_)[2];     // for the largest elements, and for the smallest ones
  const size_t n_, k_;
  const VELTDataType type_;
  const bool ascending_, are_indices_needed_, can_sort_;
  call_buffer<std::byte> buffer_;
};

// Writes the k best elements of each column of `input` along `axis` to `values`, and their positions to `indices`. k is
// the size of `values` along the axis. If a column has fewer elements, the remaining results are 0.
//
// `input` and `values` must have the same type, and the same sizes except along the axis. `indices` must be int32 or
// uint16, or a view without data. Results don't depend on the number of threads. Returns false or throws
// std::bad_alloc if an allocation fails.
bool find_top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
                bool single_thread = true);

}  // namespace velt
