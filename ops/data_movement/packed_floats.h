// Converts strided floating-point tensors to contiguous fp32 values, for kernels that only read these or add to them.
#pragma once

#include "foundation/call_memory.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <vector>

namespace velt {

// Provides the values of a floating-point tensor as contiguous fp32 values. They are only copied if the tensor isn't
// contiguous fp32 already, or if the values have to be rounded.
class packed_floats {
 public:
  // Converts the tensor `source` to contiguous fp32 values. If `rounding_type` is fp16 or bf16, the values are also
  // rounded to this type. Throws std::bad_alloc.
  packed_floats(const view& source, bool single_thread, VELTDataType rounding_type = no_data_type);
  float* data() const { return static_cast<float*>(packed_view_.data); }
  const view& packed_view() const { return packed_view_; }

 private:
  view packed_view_;
  float_buffer packed_copy_;
};

// Calls accumulate(fp32_view), which may add to the values of `tensor` in an fp32 view. The sums are then rounded to
// the type of `tensor` and stored there. Rounding each sum to fp16 or bf16 in between would lose small terms.
//
// The fp32 copy is packed, and its elements have the same order in memory as those of `tensor`. So the dimensions are
// sorted by stride for the copy, and get back their old order for `accumulate`.
template <class F> void accumulate_in_fp32(const view& tensor, F&& accumulate) {
  if (tensor.data_type == VELTDataTypeFloat32) return accumulate(tensor);
  call_vector<uint64_t> axis_order(tensor.rank);   // dimensions by descending stride
  std::iota(axis_order.begin(), axis_order.end(), uint64_t{0});
  std::ranges::sort(axis_order, std::greater(), [&](uint64_t k) { return tensor.stride[k]; });
  view sorted_view = tensor;
  for (size_t k = 0; k < tensor.rank; ++k) {
    sorted_view.size[k] = tensor.size[axis_order[k]];
    sorted_view.stride[k] = tensor.stride[axis_order[k]];
  }
  constexpr bool single_thread = true;
  const packed_floats sums(sorted_view, single_thread);
  view fp32_view = sums.packed_view();
  permute_view_axes(fp32_view, axis_order);        // restores the order of dimensions of `tensor`
  accumulate(fp32_view);
  run_copy(*plan_copy(sorted_view, sums.packed_view()), thread_limit(single_thread), tensor.data, tensor.data_type,
           sums.data(), VELTDataTypeFloat32);
}

}  // namespace velt
