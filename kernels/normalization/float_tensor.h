// A tensor of any type, read and written as fp32 a block of elements at a time. Elements of fp32 stay where they are.
#pragma once

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "kernels/conversion/descriptor_conversion.h"

#include <algorithm>

namespace velt {

class float_tensor {
 public:
  static constexpr size_t block = 1024;        // elements that a buffer holds
  using buffer = float[block];

  // Without data nothing may be read or written. `values` tells what the elements mean.
  float_tensor() = default;
  float_tensor(const VELTNDArrayDescriptor& values, const void* data) : values_(values) {
    values_.data = const_cast<void*>(data);
  }
  explicit float_tensor(const VELTNDArrayDescriptor& tensor) : float_tensor(tensor, tensor.data) {}

  explicit operator bool() const { return values_.data != nullptr; }
  VELTDataType type() const { return values_.data_type; }
  bool is_fp32() const { return values_.data_type == VELTDataTypeFloat32; }
  std::byte* at(ptrdiff_t first) const {
    return static_cast<std::byte*>(values_.data) + first * static_cast<ptrdiff_t>(size());
  }
  float* floats(ptrdiff_t first) const { return static_cast<float*>(values_.data) + first; }

  const float* read(ptrdiff_t first, size_t n, buffer& copies) const {
    if (is_fp32()) return floats(first);
    if (size() != 0) convert_descriptor_elements(copies, elements_of_type(VELTDataTypeFloat32), at(first), values_, n);
    else for (size_t i = 0; i < n; ++i) copies[i] = ndarray_get_float(values_, static_cast<size_t>(first) + i);
    return copies;
  }
  float read(ptrdiff_t place) const {
    buffer copy;
    return *read(place, 1, copy);
  }
  // Where to form a result that `write` then puts into its place.
  float* place(ptrdiff_t first, buffer& copies) const { return is_fp32() ? floats(first) : copies; }
  void write(ptrdiff_t first, size_t n, const float* from) const {
    if (is_fp32()) {
      if (from != floats(first)) std::copy_n(from, n, floats(first));
    } else if (size() != 0) {
      convert_descriptor_elements(at(first), values_, from, elements_of_type(VELTDataTypeFloat32), n);
    } else {
      for (size_t i = 0; i < n; ++i) ndarray_set_float(values_, static_cast<size_t>(first) + i, from[i]);
    }
  }

 private:
  size_t size() const { return element_bytes(values_.data_type); }     // 0 for elements below 8 bits
  VELTNDArrayDescriptor values_{};
};

}  // namespace velt
