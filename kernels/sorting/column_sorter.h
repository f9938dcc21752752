// Sorts adjacent columns of a matrix, several at a time.
#pragma once

#include "foundation/element.h"

#include <algorithm>

namespace velt {

// Copies the elements at n positions to `out`. Elements have 1, 2 or 4 bytes.
void gather_elements(size_t element_size, size_t n, const void* elements, const uint32_t* positions, void* out);

// Sorts adjacent columns of a row-major matrix, like `sort_indices`. The columns are copied first, so that each of them
// is contiguous, and the results are transposed in the end. Otherwise, each cache line would be loaded again for each
// column. If the row stride is a power of two, all elements of a column even belong to the same few cache sets, and
// evict each other.
//
// The columns are in the scratch buffer of the calling thread: it must not be used for anything else meanwhile.
class column_sorter {
 public:
  static constexpr size_t max_length = 16000;    // of longer columns, too few fit into the buffer
  static constexpr size_t max_columns = 16;

  // Prepares to sort columns of n elements, up to `max_length`, and to write the first `result_count` elements of each.
  // `can_sort_indices` must return true for the type. Throws std::bad_alloc.
  column_sorter(VELTDataType type, size_t n, size_t result_count, bool ascending);

  // Returns how many columns can be loaded at once.
  size_t columns_per_load() const { return std::min(buffers::capacity / column_stride_, max_columns); }
  // Copies some columns. The stride between rows is in elements.
  void load_columns(const void* first_element, size_t row_stride, size_t column_count);
  const void* column(size_t c) const { return buffers_.columns + c * column_stride_ * element_size_; }
  // Sorts loaded column c. Returns false if an allocation fails.
  bool sort_column(size_t c);
  // Write the results of each column, or their positions. All loaded columns must be sorted.
  void write_elements(void* out, size_t row_stride);
  void write_positions(void* out, size_t row_stride) const;

 private:
  struct buffers {
    static constexpr size_t capacity = size_t{1} << 16;                // in elements
    alignas(64) std::byte columns[capacity * 4], sorted_columns[capacity * 4];
    int32_t positions[capacity];                 // of the sorted elements
  };
  int32_t* positions(size_t c) const { return buffers_.positions + c * column_stride_; }

  const VELTDataType type_;
  const size_t n_, result_count_, element_size_, column_stride_;
  const bool ascending_;
  size_t column_count_ = 0;
  buffers& buffers_;
};

}  // namespace velt
