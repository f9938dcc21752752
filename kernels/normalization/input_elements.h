// What the groups of a normalization sum: floats as they are stored, other types as blocks of fp32.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/kernel_tables.h"

namespace velt {

class input_elements {
 public:
  explicit input_elements(const float_tensor& in)
      : in_(in), wide_(for_this_processor(normalizations).fp32), own_(find_element_kernels(in.type())) {}

  float sum(ptrdiff_t first, size_t n) const {
    return add_blocks(first, n, [](const element_kernels& k, const void* x, size_t some) { return k.sum(x, some); });
  }
  float squares(ptrdiff_t first, size_t n, float mean) const {
    return add_blocks(first, n, [=](const element_kernels& k, const void* x, size_t some) {
      return k.squares(x, some, mean);
    });
  }
  void add_lines(float* sums, ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride) const {
    if (own_) return own_->add_lines(sums, in_.at(first), columns, lines, stride);
    each_line(first, columns, lines, stride, [&](const float* x) { wide_.add_lines(sums, x, columns, 1, 0); });
  }
  void add_squares(float* sums, ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride,
                   const float* means) const {
    if (own_) return own_->add_squares(sums, in_.at(first), columns, lines, stride, means);
    each_line(first, columns, lines, stride, [&](const float* x) { wide_.add_squares(sums, x, columns, 1, 0, means); });
  }

 private:
  template <class F> float add_blocks(ptrdiff_t first, size_t n, F&& f) const {
    if (own_) return f(*own_, in_.at(first), n);
    float total = 0;
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(n - done, float_tensor::block);
      float_tensor::buffer copies;
      total += f(wide_, in_.read(first + static_cast<ptrdiff_t>(done), some, copies), some);
    }
    return total;
  }
  template <class F> void each_line(ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride, F&& f) const {
    for (; lines; --lines, first += stride) {
      float_tensor::buffer copies;
      f(in_.read(first, columns, copies));
    }
  }

  const float_tensor& in_;
  const element_kernels& wide_;
  const element_kernels* const own_;           // null where elements are converted first
};

}  // namespace velt
