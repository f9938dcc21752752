// Reads and writes tensors of any element type as fp32, in blocks of up to 1024 elements. fp32 tensors are accessed in
// place.
#pragma once

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "kernels/conversion/descriptor_conversion.h"

#include <algorithm>

namespace velt {

class float_tensor {
 public:
  static constexpr size_t buffer_size = 1024;  // in elements
  using fp32_buffer = float[buffer_size];

  // The elements are at `data`, and have the type, the scale and the bias of `values`. A tensor without data must not
  // be read or written.
  float_tensor() = default;
  float_tensor(const VELTNDArrayDescriptor& values, const void* data) : descriptor_(values) {
    descriptor_.data = const_cast<void*>(data);
  }
  explicit float_tensor(const VELTNDArrayDescriptor& tensor) : float_tensor(tensor, tensor.data) {}

  explicit operator bool() const { return descriptor_.data != nullptr; }
  VELTDataType type() const { return descriptor_.data_type; }
  bool is_fp32() const { return descriptor_.data_type == VELTDataTypeFloat32; }
  std::byte* element_ptr(ptrdiff_t index) const {
    return static_cast<std::byte*>(descriptor_.data) + index * static_cast<ptrdiff_t>(element_size());
  }
  float* fp32_ptr(ptrdiff_t index) const { return static_cast<float*>(descriptor_.data) + index; }

  // Returns n elements from `index` on. They are converted to `buffer`, unless the tensor is fp32.
  const float* read_as_fp32(ptrdiff_t index, size_t n, fp32_buffer& buffer) const {
    if (is_fp32()) return fp32_ptr(index);
    const bool has_whole_bytes = element_size() != 0;
    if (has_whole_bytes) {
      convert_descriptor_elements(buffer, type_descriptor(VELTDataTypeFloat32), element_ptr(index), descriptor_, n);
    } else {
      for (size_t i = 0; i < n; ++i) buffer[i] = ndarray_get_float(descriptor_, static_cast<size_t>(index) + i);
    }
    return buffer;
  }
  float read_as_fp32(ptrdiff_t index) const {
    fp32_buffer buffer;
    return *read_as_fp32(index, 1, buffer);
  }
  // Returns a buffer for results that will be passed to `write_fp32`: the tensor itself if it is fp32, otherwise
  // `buffer`.
  float* result_buffer(ptrdiff_t index, fp32_buffer& buffer) const { return is_fp32() ? fp32_ptr(index) : buffer; }
  void write_fp32(ptrdiff_t index, size_t n, const float* values) const {
    const bool has_whole_bytes = element_size() != 0;
    if (is_fp32()) {
      const bool are_in_place = values == fp32_ptr(index);
      if (!are_in_place) std::copy_n(values, n, fp32_ptr(index));
    } else if (has_whole_bytes) {
      convert_descriptor_elements(element_ptr(index), descriptor_, values, type_descriptor(VELTDataTypeFloat32), n);
    } else {
      for (size_t i = 0; i < n; ++i) ndarray_set_float(descriptor_, static_cast<size_t>(index) + i, values[i]);
    }
  }

 private:
  // Returns the size in bytes, or 0 if elements are smaller than a byte.
  size_t element_size() const { return element_bytes(descriptor_.data_type); }
  VELTNDArrayDescriptor descriptor_{};
};

}  // namespace velt
