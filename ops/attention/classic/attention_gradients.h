// The gradients that the backward pass of the multi-head attention layer writes, as described by the caller.
#pragma once

#include "ops/attention/classic/attention_pass.h"

#include <algorithm>
#include <optional>

namespace velt {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;       // the type in which gradients are summed

// Returns the distance of a gradient's batch items, in elements. The descriptor has it in stride[2]; 0 means that items
// are contiguous.
inline size_t item_stride_of(const VELTNDArrayDescriptor& descriptor, const view& item_view) {
  const auto extent = [&](size_t k) { return item_view.size[k] * static_cast<size_t>(item_view.stride[k]); };
  return descriptor.stride[2] ? descriptor.stride[2] : std::max(extent(0), extent(1));
}

struct projection_gradients { view input, weights, bias; };  // `bias` may have no data
struct all_gradients { projection_gradients query, key, value, output; view extra_key, extra_value; };

// Logs an error and returns false if a gradient is missing, or has another shape than its tensor.
bool load_gradients(const multihead_attention_filter& f, const attention_gradients& descriptors,
                    all_gradients& gradients);

// Clears a gradient that no batch item contributes to, unless the caller accumulates gradients.
void clear_gradient(const view& gradient, const VELTNDArrayDescriptor* descriptor);
// Clears the gradients that are sums over the batch: of weights, biases, and additional keys and values.
void zero_gradients(const attention_gradients& descriptors, const all_gradients& gradients);

// Returns the size of the workspace in bytes that callers have to provide, or nullopt if it overflows. It includes
// intermediate gradients, with 16 bits if the layer has fp16 or bf16 sums, and fp32 sums for input gradients of other
// types.
std::optional<size_t> backward_workspace_size(const multihead_attention_filter& f, const all_gradients& gradients,
                                              size_t batch_size);

// Accumulates a gradient from several matrix products. This happens in place if the gradient is fp32 with contiguous
// rows or columns, and `is_read_later` is false: its memory isn't read any more. Otherwise the products are accumulated
// in a buffer, and converted by `store_result`.
class gradient_sum {
 public:
  gradient_sum(const char* name, const VELTNDArrayDescriptor& descriptor, const view& tensor, size_t batch_size,
               size_t item_stride, const filter_parameters& parameters, bool is_read_later = false);

  bool has_memory() const { return tensor_.data; }
  bool is_gradient_of(const view& tensor) const { return descriptor_.data == tensor.data; }
  const view& tensor() const { return tensor_; }
  ptrdiff_t item_stride() const { return static_cast<ptrdiff_t>(item_stride_); }
  // Returns whether the next product has to be added to the present values.
  bool begin_product() { return std::exchange(has_partial_sum_, true); }
  int store_result() const;                              // Returns 0, or the error of the copy.

 private:
  const char* name_;
  const VELTNDArrayDescriptor& descriptor_;
  const size_t batch_size_, descriptor_stride_;
  const bool is_in_place_;
  bool has_partial_sum_;
  const size_t item_stride_;
  const call_scratch memory_;
  view tensor_;
};

}  // namespace velt
