// Tensors of palette indices with less than 8 bits, converted to fp32 values. Layers process the fp32 tensor instead.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"

#include <optional>

namespace velt {

class depalettized_tensor {
 public:
  // Looks up the values of all indices in `data`. `descriptor` describes `data` and needs no strides. `data` may be
  // null.
  depalettized_tensor(const filter_parameters& parameters, const VELTNDArrayDescriptor& descriptor, const void* data,
                      size_t batch_size, size_t batch_stride);

  explicit operator bool() const { return is_valid_; }    // false if memory is exhausted or the layout isn't supported
  const VELTNDArrayDescriptor& descriptor() const { return descriptor_; }
  const void* data() const { return data_; }
  size_t batch_stride() const { return batch_stride_; }

 private:
  VELTNDArrayDescriptor descriptor_{};
  std::optional<call_scratch> memory_;
  const void* data_;
  size_t batch_stride_;
  bool is_valid_ = true;
};

}  // namespace velt
