// Elements below 8 bits that are indices into a table. Layers see what stands there, in a tensor of fp32 of its own.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"

#include <optional>

namespace velt {

class looked_up_tensor {
 public:
  // `descriptor` may leave out its strides; its data is `data`, which may be null.
  looked_up_tensor(const filter_parameters& parameters, const VELTNDArrayDescriptor& descriptor, const void* data,
                   size_t batch_size, size_t batch_stride);

  explicit operator bool() const { return is_good_; }     // false without memory, and for a layout without a view
  const VELTNDArrayDescriptor& descriptor() const { return values_; }
  const void* data() const { return data_; }
  size_t batch_stride() const { return batch_stride_; }

 private:
  VELTNDArrayDescriptor values_{};
  std::optional<call_memory> memory_;
  const void* data_;
  size_t batch_stride_;
  bool is_good_ = true;
};

}  // namespace velt
