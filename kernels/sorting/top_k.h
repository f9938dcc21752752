// The best elements of columns: the largest, or the smallest.
#pragma once

#include "foundation/index_types.h"
#include "foundation/view.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace velt {

bool has_top_k(VELTDataType type);      // fp32, fp16, bf16, int8, int16, int32, uint8, uint16
// Whether results can tell where elements stood.
constexpr bool holds_places(VELTDataType type) { return type == VELTDataTypeInt32 || type == VELTDataTypeUInt16; }

// Whether columns of n elements can be searched for results of this type, or for none (0).
constexpr bool can_search(int64_t n, VELTDataType places) {
  return can_hold_indices(VELTDataTypeUInt32, n) && can_hold_indices(places, n);
}

// Finds the positions of the best `wanted` of n elements, the best first. Of equal elements the first one comes first.
// A NaN beats all that came before it and loses to all behind it.
class top_k_search {
 public:
  // For a type that has top-k and 1 <= wanted <= n. False afterwards without memory.
  top_k_search(VELTDataType type, bool ascending, size_t n, size_t wanted);
  explicit operator bool() const { return memory_ != nullptr; }

  // The positions stand in `best` until the next call.
  void column(const void* first, ptrdiff_t stride);
  // The same for eight neighbouring columns: result i of column c is best()[8 * i + c]. Where the smallest are sought,
  // the order of equal elements may depend on the neighbours.
  void eight_columns(const void* first, ptrdiff_t stride);
  const uint32_t* best() const;
  // Whether so many are wanted that sorting all takes less time.
  bool sorts() const { return can_sort_ && wanted_ >= n_ / 32 + 32; }

 private:
  const struct top_k_kernels* kernels_;
  const size_t n_, wanted_;
  const VELTDataType type_;
  const bool ascending_, can_sort_;
  std::unique_ptr<std::byte[]> memory_;
};

// Writes the best elements of every column of `input` along `axis` to `values`, and their positions to `indices`
// (int32 or uint16) unless that has no data; results beyond the column's length are 0. The views have one type of value
// and agree in all sizes but that of the axis. No result depends on the number of threads. False without memory.
bool top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
           bool single_thread = true);

}  // namespace velt
