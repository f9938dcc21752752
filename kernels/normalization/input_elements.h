// Sums rows or columns of a tensor with any element type. If there are no kernels for the type, elements are converted
// to fp32 in blocks.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/kernel_tables.h"

namespace velt {

class input_elements {
 public:
  explicit input_elements(const float_tensor& in)
      : in_(in), fp32_kernels_(select_kernels_for_cpu(normalizations).fp32),
        type_kernels_(find_normalization_kernels(in.type())) {}

  void sum_rows(float* sums, ptrdiff_t offset, size_t n, size_t rows, ptrdiff_t stride, const float* means) const {
    if (type_kernels_) return type_kernels_->sum_rows(sums, in_.element_ptr(offset), n, rows, stride, means);
    for (size_t row = 0; row < rows; ++row, offset += stride) {
      float total = 0;
      for (size_t first_element = 0, count; first_element < n; first_element += count) {
        count = std::min(n - first_element, float_tensor::buffer_size);
        float_tensor::fp32_buffer buffer;
        fp32_kernels_.sum_rows(&total, in_.read_as_fp32(offset + static_cast<ptrdiff_t>(first_element), count, buffer),
                               count, 1, 0, means ? means + row : nullptr);
      }
      sums[row] += total;
    }
  }
  void sum_columns(float* sums, ptrdiff_t offset, size_t columns, size_t rows, ptrdiff_t stride,
                   const float* means) const {
    if (type_kernels_) return type_kernels_->sum_columns(sums, in_.element_ptr(offset), columns, rows, stride, means);
    for (; rows; --rows, offset += stride) {
      float_tensor::fp32_buffer buffer;
      fp32_kernels_.sum_columns(sums, in_.read_as_fp32(offset, columns, buffer), columns, 1, 0, means);
    }
  }

 private:
  const float_tensor& in_;
  const element_kernels& fp32_kernels_;
  const element_kernels* const type_kernels_;  // null: elements are converted to fp32 for the fp32 kernels
};

}  // namespace velt
