#include "kernels/sorting/column_sorter.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sorting/order_key.h"
#include "kernels/sorting/sort_indices.h"

#include <new>

namespace velt {

// The stride of the copied columns is longer than they are. With a power of two, all columns would begin in the same
// cache set.
column_sorter::column_sorter(VELTDataType type, size_t n, bool ascending)
    : type_(type), n_(n), element_size_(element_bytes(type)), column_stride_(round_up(n, 16) + 16),
      ascending_(ascending) {
  try {
    buffers_ = &thread_scratch<buffers>();
  } catch (const std::bad_alloc&) {              // the object converts to false
  }
}

void column_sorter::load_columns(const void* first_element, size_t row_stride, size_t column_count) {
  column_count_ = column_count;
  transpose_2d(element_size_, {.width = column_count, .height = n_}, {first_element, row_stride},
               {buffers_->columns, column_stride_});
}

bool column_sorter::sort_column(size_t c) {
  constexpr ptrdiff_t packed_stride = 1;
  return sort_indices(type_, n_, column(c), packed_stride, positions(c), packed_stride, ascending_);
}

bool column_sorter::has_equal_elements(size_t c) const {
  int is_found = 0;
  dispatch_by_type(type_, [&]<class T>(std::type_identity<T>) {
    if constexpr (sizeof(T) <= 4 && !std::is_same_v<T, boolean>) {
      const auto* const elements = static_cast<const T*>(column(c));
      const int32_t* const sorted_positions = positions(c);
      const auto sorted_key = [&](size_t i) { return order_key(elements[sorted_positions[i]], ascending_); };
      for (size_t i = 1; i < n_; ++i) is_found |= sorted_key(i) == sorted_key(i - 1);
    }
  });
  return is_found != 0;
}

// Copies the elements of each column to `sorted_columns`, in their order. `Word` has the size of an element.
template <class Word> void column_sorter::gather_elements(size_t result_count) {
  for (size_t c = 0; c < column_count_; ++c) {
    const auto* const elements = static_cast<const Word*>(column(c));
    const int32_t* const sorted_positions = positions(c);
    Word* const sorted_elements = reinterpret_cast<Word*>(buffers_->sorted_columns) + c * column_stride_;
    for (size_t i = 0; i < result_count; ++i) sorted_elements[i] = elements[sorted_positions[i]];
  }
}

void column_sorter::write_elements(size_t result_count, void* out, size_t row_stride) {
  if (element_size_ == 4) gather_elements<uint32_t>(result_count);
  else if (element_size_ == 2) gather_elements<uint16_t>(result_count);
  else gather_elements<uint8_t>(result_count);
  transpose_2d(element_size_, {.width = result_count, .height = column_count_},
               {buffers_->sorted_columns, column_stride_}, {out, row_stride});
}

void column_sorter::write_positions(size_t result_count, void* out, size_t row_stride) const {
  transpose_2d(sizeof(int32_t), {.width = result_count, .height = column_count_},
               {positions(0), column_stride_}, {out, row_stride});
}

}  // namespace velt
