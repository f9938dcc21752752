// What the backward pass of the multi-head attention layer writes: gradients as callers give their places.
#pragma once

#include "ops/attention/classic/attention_pass.h"

#include <algorithm>
#include <optional>

namespace velt {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;       // in which gradients are summed

// The distance of a gradient's items stands behind its sizes. With 0 they follow each other as their rows do.
inline size_t item_stride_of(const VELTNDArrayDescriptor& delta, const view& item) {
  const auto extent = [&](size_t k) { return item.size[k] * static_cast<size_t>(item.stride[k]); };
  return delta.stride[2] ? delta.stride[2] : std::max(extent(0), extent(1));
}

struct side_gradients { view input, weights, bias; };    // the bias may have no data
struct all_gradients { side_gradients query, key, value, output; view key_extra, value_extra; };

// False, after a message, when one is missing or is not shaped like its tensor.
bool load_gradients(const multihead_attention_filter& f, const attention_gradients& g, all_gradients& all);

// What no item adds to: 0, unless it accumulates.
void clear_sum(const view& sum, const VELTNDArrayDescriptor* delta);
// All sums over the batch: gradients of weights, biases and further positions.
void zero_gradients(const attention_gradients& g, const all_gradients& all);

// What callers are asked for: gradients between the steps, 16 bits wide where the layer keeps such sums, and sums of
// inputs' gradients that are not fp32. Nothing when it cannot be counted.
std::optional<size_t> backward_workspace_size(const multihead_attention_filter& f, const all_gradients& g,
                                              size_t batch_size);

// A gradient to which products are added where it lies, if that is fp32 with neighbours side by side. Else they add up
// in memory of its own and are converted once, at the end. So they do where `is_still_read` says that of its place.
class gradient_sum {
 public:
  gradient_sum(const char* name, const VELTNDArrayDescriptor& delta, const view& tensor, size_t batch_size,
               size_t item_stride, const filter_parameters& parameters, bool is_still_read = false);

  bool has_memory() const { return tensor_.data; }
  bool is_for(const view& tensor) const { return delta_.data == tensor.data; }
  const view& tensor() const { return tensor_; }
  ptrdiff_t item_stride() const { return static_cast<ptrdiff_t>(item_stride_); }
  // Whether the next product adds to what is there.
  bool keeps() { return std::exchange(has_begun_, true); }
  int finish() const;                                    // 0, or what the copy answers

 private:
  const char* name_;
  const VELTNDArrayDescriptor& delta_;
  const size_t batch_size_, delta_stride_;
  const bool is_direct_;
  bool has_begun_;
  const size_t item_stride_;
  const call_memory memory_;
  view tensor_;
};

}  // namespace velt
