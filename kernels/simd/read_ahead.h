// Fetching what long dot products read next. The processor's own guesses end with each page, and several rows side by
// side wear them out.
#pragma once

#include "kernels/simd/lanes.h"

namespace velt::VELT_ISA {

// For rows of `length` elements that are read side by side, `rows` at a time and `step` elements apart: the rest of the
// row first, then the row that takes its place.
class read_ahead {
 public:
  read_ahead(size_t length, size_t rows, ptrdiff_t step)
      : length_(length), distance_(length < 2048 ? length : 2048),
        next_row_(static_cast<ptrdiff_t>(rows) * step - static_cast<ptrdiff_t>(length)) {}

  // While element k of the row is read: far enough ahead for memory, near enough to stay in the second cache.
  template <class T> void fetch(const T* row, size_t k) const {
    const size_t later = k + distance_;
    __builtin_prefetch(row + static_cast<ptrdiff_t>(later) + (later < length_ ? 0 : next_row_), 0, 2);
  }

 private:
  size_t length_, distance_;
  ptrdiff_t next_row_;
};

}  // namespace velt::VELT_ISA
