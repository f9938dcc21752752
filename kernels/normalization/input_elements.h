// What the groups of a normalization sum: floats as they are stored, other types as blocks of fp32.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/kernel_tables.h"

namespace velt {

class input_elements {
 public:
  explicit input_elements(const float_tensor& in)
      : in_(in), wide_(for_this_processor(normalizations).fp32), own_(find_element_kernels(in.type())) {}

  void add_rows(float* sums, ptrdiff_t first, size_t n, size_t rows, ptrdiff_t stride, const float* means) const {
    if (own_) return own_->add_rows(sums, in_.at(first), n, rows, stride, means);
    for (size_t row = 0; row < rows; ++row, first += stride) {
      float total = 0;
      for (size_t done = 0, some; done < n; done += some) {
        some = std::min(n - done, float_tensor::block);
        float_tensor::buffer copies;
        wide_.add_rows(&total, in_.read(first + static_cast<ptrdiff_t>(done), some, copies), some, 1, 0,
                       means ? means + row : nullptr);
      }
      sums[row] += total;
    }
  }
  void add_lines(float* sums, ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride,
                 const float* means) const {
    if (own_) return own_->add_lines(sums, in_.at(first), columns, lines, stride, means);
    for (; lines; --lines, first += stride) {
      float_tensor::buffer copies;
      wide_.add_lines(sums, in_.read(first, columns, copies), columns, 1, 0, means);
    }
  }

 private:
  const float_tensor& in_;
  const element_kernels& wide_;
  const element_kernels* const own_;           // null where elements are converted first
};

}  // namespace velt
