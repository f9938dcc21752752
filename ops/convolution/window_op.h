// Base class of the compiler's operations with 1D, 2D or 3D windows.
#pragma once

#include "graph/compiler/operation.h"
#include "graph/ir/messages.h"
#include "ops/convolution/records.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace velt::graph_compiler::op {

std::string format_numbers(std::span<const int64_t> numbers);    // Returns a list such as "[1,2]".

// Dimensions of images. Dimension 0 is the batch.
inline constexpr ptrdiff_t channel_dimension = 1, first_spatial_dimension = 2;

// Whether the size of dimension `first_dimension` or a later one is dynamic.
inline bool has_dynamic_sizes(const Tensor* tensor, ptrdiff_t first_dimension) {
  return std::any_of(tensor->shape.begin() + first_dimension, tensor->shape.end(),
                     [](int64_t size) { return size < 0; });
}

inline constexpr const char* dynamic_layer_error = "convolutions need known channels and kernel sizes";

template <size_t N> class window_op : public Operation {
 public:
  static constexpr size_t dimensions = N;                // each array below has N values, for (depth,) height and width
  std::array<int64_t, N> strides = all_ones(), dilations = all_ones(), window = all_ones();
  std::array<int64_t, 2 * N> pads{};                     // padding before and after each dimension
  int64_t groups = 1;
  window_padding pad_type = explicit_padding;            // `pads` is only used with `explicit_padding`

  bool can_partition() const override { return false; }

 protected:
  static constexpr std::array<int64_t, N> all_ones() {
    std::array<int64_t, N> result;
    result.fill(1);
    return result;
  }

  // Returns 0 if the numbers of channels are static. Otherwise reports an error and returns 1.
  int check_static_channels(std::initializer_list<const Tensor*> images) const {
    return std::ranges::any_of(images, [](const Tensor* image) { return image->shape[1] < 0; })
               ? reject(*this, unsupported, dynamic_layer_error)
               : 0;
  }

  std::string format_windows() const {
    return "strides=" + format_numbers(strides) + ", pad=" + format_numbers(pads) +
           ", dilation=" + format_numbers(dilations) + ", groups=" + std::to_string(groups);
  }
  std::string format_convolution_call() const {
    const Tensor* bias = find_input("bias");
    return output("output")->name() + " = conv(x=" + input("input")->name() + ", weights=" + input("weights")->name() +
           ", bias=" + (bias ? bias->name() : "<none>") + ", " + format_windows() + ")";
  }
};

}  // namespace velt::graph_compiler::op
