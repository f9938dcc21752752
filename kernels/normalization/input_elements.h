// Sums rows or columns of a tensor with any element type. If there are no kernels for the type, elements are converted
// to fp32 in blocks.
#pragma once

#include "foundation/work_split.h"
#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/kernel_tables.h"

namespace velt {

class input_elements {
 public:
  explicit input_elements(const float_tensor& in)
      : in_(in), fp32_kernels_(select_kernels_for_cpu(normalizations).fp32),
        type_kernels_(find_normalization_kernels(in.type())) {}

  // These functions have the arguments and results of the functions in `element_kernels` with the same names. `offset`
  // is the offset of the first element.
  void sum_rows(float* sums, ptrdiff_t offset, size_t n, size_t rows, ptrdiff_t stride, const float* means) const {
    if (type_kernels_) return type_kernels_->sum_rows(sums, in_.element_ptr(offset), n, rows, stride, means);
    for (size_t row = 0; row < rows; ++row) {
      sums[row] += sum_converted_row(offset, n, means ? means + row : nullptr);
      offset += stride;
    }
  }
  void sum_columns(float* sums, ptrdiff_t offset, size_t columns, size_t rows, ptrdiff_t stride,
                   const float* means) const {
    if (type_kernels_) return type_kernels_->sum_columns(sums, in_.element_ptr(offset), columns, rows, stride, means);
    for (size_t row = 0; row < rows; ++row) {
      float_tensor::fp32_buffer buffer;
      const float* const elements = in_.read_as_fp32(offset, columns, buffer);
      fp32_kernels_.sum_columns(sums, elements, columns, single_row, unused_stride, means);
      offset += stride;
    }
  }

 private:
  static constexpr size_t single_row = 1;
  static constexpr ptrdiff_t unused_stride = 0;

  float sum_converted_row(ptrdiff_t offset, size_t n, const float* mean) const {
    float total = 0;
    for_each_subrange({0, n}, float_tensor::buffer_size, [&](range elements) {
      const size_t count = elements.size();
      float_tensor::fp32_buffer buffer;
      const float* const x = in_.read_as_fp32(offset + static_cast<ptrdiff_t>(elements.begin), count, buffer);
      fp32_kernels_.sum_rows(&total, x, count, single_row, unused_stride, mean);
    });
    return total;
  }

  const float_tensor& in_;
  const element_kernels& fp32_kernels_;
  const element_kernels* const type_kernels_;  // null: elements are converted to fp32 for the fp32 kernels
};

}  // namespace velt
