// Tensors of any floating type and any strides, for kernels that read packed fp32 or sum in fp32.
#pragma once

#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <numeric>
#include <vector>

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

// Calls f with a view whose fp32 elements start as those of `tensor` and may be added to. A tensor of 16 bits gets them
// at the end, rounded once: sums in 16 bits soon stop growing. They lie in the order of the tensor's memory.
template <class F> void sum_in_floats(const view& tensor, F&& f) {
  if (tensor.data_type == VELTDataTypeFloat32) return f(tensor);
  std::vector<uint64_t> outer(tensor.rank);        // the dimensions, outermost first
  std::iota(outer.begin(), outer.end(), uint64_t{0});
  std::ranges::sort(outer, std::greater(), [&](uint64_t k) { return tensor.stride[k]; });
  view outermost_first = tensor;
  for (size_t k = 0; k < tensor.rank; ++k)
    outermost_first.size[k] = tensor.size[outer[k]], outermost_first.stride[k] = tensor.stride[outer[k]];
  const packed_floats sums(outermost_first, 0, true);
  view result = sums.tensor();
  permute(result, outer);
  f(result);
  run_copy(*plan_copy(outermost_first, sums.tensor()), true, tensor.data, tensor.data_type, sums.data(),
           VELTDataTypeFloat32);
}

}  // namespace velt
