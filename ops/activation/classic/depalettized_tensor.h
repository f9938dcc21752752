// Converts tensors of palette indices with fewer than 8 bits to fp32, so that layers can process them.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"

#include <optional>

namespace velt {

class depalettized_tensor {
 public:
  // Converts `data`, whose layout is `descriptor`. `data` may be null, and strides may be 0 for the default strides.
  depalettized_tensor(const filter_parameters& parameters, const VELTNDArrayDescriptor& descriptor, const void* data,
                      size_t batch_size, size_t batch_stride);

  // Returns false if memory is exhausted or the layout isn't supported.
  explicit operator bool() const { return is_valid_; }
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
