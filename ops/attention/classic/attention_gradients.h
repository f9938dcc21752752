// The gradients that the backward pass of the multi-head attention layer computes, and the buffers in which it
// accumulates them.
#pragma once

#include "ops/attention/classic/attention_pass.h"

#include <algorithm>
#include <optional>

namespace velt {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;       // type in which gradients are accumulated

// Returns the distance between the batch items of a gradient in elements. The descriptor states it in stride[2]; 0
// means that batch items are contiguous.
inline size_t item_stride_of(const VELTNDArrayDescriptor& descriptor, const view& item_view) {
  const auto extent = [&](size_t k) { return item_view.size[k] * static_cast<size_t>(item_view.stride[k]); };
  return descriptor.stride[2] ? descriptor.stride[2] : std::max(extent(0), extent(1));
}

struct projection_gradients { view input, weights, bias; };  // `bias` has no data if it isn't needed
struct all_gradients { projection_gradients query, key, value, output; view extra_key, extra_value; };

// Loads the descriptors of all gradients. Returns false after logging an error if a gradient is missing, or has another
// shape than its tensor.
bool load_gradients(const multihead_attention_filter& filter, const attention_gradients& descriptors,
                    all_gradients& gradients);

// Sets a gradient to 0, unless the caller wants to accumulate gradients in it.
void zero_unless_accumulating(const view& gradient, const VELTNDArrayDescriptor* descriptor);
// Sets the gradients that are sums over the batch to 0: those of weights, biases, and additional keys and values. This
// is the result for an empty batch.
void zero_gradients(const attention_gradients& descriptors, const all_gradients& gradients);

// Returns the size in bytes of the workspace that callers have to provide, or nullopt if it overflows. The workspace
// has
// - the gradients of intermediate results, which have 16 bits if the layer has fp16 or bf16 sums;
// - fp32 sums for gradients of inputs that aren't fp32.
std::optional<size_t> backward_workspace_size(const multihead_attention_filter& filter, const all_gradients& gradients,
                                              size_t batch_size);

// A gradient that is the sum of several matrix products. The products are accumulated in place if the gradient is fp32
// with contiguous rows or columns. Otherwise, or if `is_read_later`, they are accumulated in a separate buffer, and
// `store_result` converts the sum. `is_read_later` means that the gradient overwrites data that is still needed.
class gradient_sum {
 public:
  struct batch_options {
    size_t batch_size = 1, item_stride = 0;
    bool is_read_later = false;
  };
  gradient_sum(const char* name, const VELTNDArrayDescriptor& descriptor, const view& tensor,
               const filter_parameters& parameters, const batch_options& batch);

  bool has_memory() const { return tensor_.data; }
  bool is_gradient_of(const view& tensor) const { return descriptor_.data == tensor.data; }
  const view& tensor() const { return tensor_; }
  ptrdiff_t item_stride() const { return static_cast<ptrdiff_t>(item_stride_); }
  // Call this before each product. Returns whether the product must be added to the current values or overwrites them.
  bool begin_accumulation() { return std::exchange(has_partial_sum_, true); }
  int store_result() const;                              // Returns 0, or the error of the conversion.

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
