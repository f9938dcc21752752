// Operands of any floating type and any strides, for kernels that read packed fp32.
#pragma once

#include "foundation/view.h"

#include <memory>

namespace velt {

// The values of a tensor as packed fp32, in a copy where they are anything else.
class packed_floats {
 public:
  // `precision`: a type of 16 bits that the values are rounded to, or 0. Throws std::bad_alloc.
  packed_floats(const view& from, VELTDataType precision, bool single_thread);
  float* data() const { return static_cast<float*>(tensor_.data); }
  const view& tensor() const { return tensor_; }

 private:
  view tensor_;
  std::unique_ptr<float[]> copy_;
};

}  // namespace velt
