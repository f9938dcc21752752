// Top-k search: finds the k largest or smallest elements of columns.
#pragma once

#include "foundation/index_types.h"
#include "foundation/view.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace velt {

bool has_top_k(VELTDataType type);      // fp32, fp16, bf16, int8, int16, int32, uint8, uint16
// Whether a type is supported for the positions of the results.
constexpr bool is_top_k_index_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeUInt16;
}

// Whether columns of n elements can be searched if the positions have this type, or aren't stored (0).
constexpr bool can_search_top_k(int64_t n, VELTDataType index_type) {
  return can_hold_indices(VELTDataTypeUInt32, n) && can_hold_indices(index_type, n);
}

// Finds the positions of the k best of n elements, in descending order of rank. Equal elements keep their order. A NaN
// ranks before all elements that precede it, and after all that follow it.
class top_k_search {
 public:
  // `has_top_k(type)` must be true, and 1 <= k <= n. Converts to false if there was no memory.
  top_k_search(VELTDataType type, bool ascending, size_t n, size_t k);
  explicit operator bool() const { return buffer_ != nullptr; }

  // Searches one column. `positions` returns the result until the next call.
  void search_column(const void* first, ptrdiff_t stride);
  // Searches eight adjacent columns. Result i of column c is positions()[8 * i + c]. In ascending order, the order of
  // equal elements may depend on the other columns.
  void search_eight_columns(const void* first, ptrdiff_t stride);
  const uint32_t* positions() const;
  // Whether sorting the whole column is faster than searching it, because k is large.
  bool is_sort_faster() const { return can_sort_ && k_ >= n_ / 32 + 32; }

 private:
  const struct top_k_kernels* kernels_;
  const size_t n_, k_;
  const VELTDataType type_;
  const bool ascending_, can_sort_;
  std::unique_ptr<std::byte[]> buffer_;
};

// Writes the k best elements of each column of `input` along `axis` to `values`, and their positions to `indices`,
// unless that has no data. k is the size of `values` along the axis. If columns are shorter, the remaining results are
// 0. `input` and `values` have the same type, and all sizes are equal except for that of the axis. Results don't depend
// on the number of threads. Returns false if there is no memory.
bool top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
           bool single_thread = true);

}  // namespace velt
