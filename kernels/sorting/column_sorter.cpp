/*
 * Sorts a batch of matrix columns by position: the batch is transposed into scratch buffers,
 * sorting fills an array of positions for each column, and the results are transposed back into
 * rows. Load a batch, sort each of its columns, then write elements, positions or both before the
 * next load.
 */
#include "kernels/sorting/column_sorter.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sorting/sort_indices.h"

namespace velt {

// `out` must not overlap `elements`, since a later position may refer to an element that is
// already overwritten.
template <class Word>
static void gather_words(size_t n, const void* elements, const uint32_t* positions, void* out) {
  const auto* const words = static_cast<const Word*>(elements);
  for (size_t i = 0; i < n; ++i) static_cast<Word*>(out)[i] = words[positions[i]];
}

void gather_elements(size_t element_size, size_t n, const void* elements, const uint32_t* positions, void* out) {
  if (element_size == 4) gather_words<uint32_t>(n, elements, positions, out);
  else if (element_size == 2) gather_words<uint16_t>(n, elements, positions, out);
  else gather_words<uint8_t>(n, elements, positions, out);
}

// The stride of the copied columns is longer than they are. With a power of two, all columns would begin in the same
// cache set.
column_sorter::column_sorter(VELTDataType type, size_t n, size_t result_count, bool ascending)
    : type_(type), n_(n), result_count_(result_count), element_size_(element_bytes(type)),
      column_stride_(round_up(n, 16) + 16), ascending_(ascending), buffers_(thread_scratch<buffers>()) {}

// `column_count` must be at most columns_per_load(), or the copies don't fit into the buffers.
void column_sorter::load_columns(const void* first_element, size_t row_stride, size_t column_count) {
  column_count_ = column_count;
  transpose_2d(element_size_, {.width = column_count, .height = n_}, {first_element, row_stride},
               {buffers_.columns, column_stride_});
}

bool column_sorter::sort_column(size_t c) {
  constexpr ptrdiff_t packed_stride = 1;
  return sort_first_indices(type_, n_, result_count_, column(c), packed_stride, positions(c), ascending_);
}

void column_sorter::write_elements(void* out, size_t row_stride) {
  for (size_t c = 0; c < column_count_; ++c)
    gather_elements(element_size_, result_count_, column(c), reinterpret_cast<const uint32_t*>(positions(c)),
                    buffers_.sorted_columns + c * column_stride_ * element_size_);
  // With 3 columns and 5 results, 3 rows of 5 elements become 5 rows of 3.
  transpose_2d(element_size_, {.width = result_count_, .height = column_count_},
               {buffers_.sorted_columns, column_stride_}, {out, row_stride});
}

// Positions are 32-bit for each element type, so the element size doesn't matter here.
void column_sorter::write_positions(void* out, size_t row_stride) const {
  transpose_2d(sizeof(int32_t), {.width = result_count_, .height = column_count_},
               {positions(0), column_stride_}, {out, row_stride});
}

}  // namespace velt
