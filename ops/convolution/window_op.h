// What the operations of a graph that slide windows over N dimensions have in common.
#pragma once

#include "graph/compiler/operation.h"
#include "graph/ir/messages.h"
#include "ops/convolution/records.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace velt::graph_compiler::op {

std::string list_numbers(std::span<const int64_t> numbers);      // "[1,2]"

// Whether only a run tells some size from dimension `first` on.
inline bool has_unknown_sizes(const Tensor* tensor, ptrdiff_t first) {
  return std::any_of(tensor->shape.begin() + first, tensor->shape.end(), [](int64_t size) { return size < 0; });
}

inline constexpr const char* unknown_layer = "convolutions need known channels and kernel sizes";

template <size_t N> class window_op : public Operation {
 public:
  static constexpr size_t dimensions = N;                // the outermost first
  std::array<int64_t, N> strides = all_ones(), dilations = all_ones(), window = all_ones();
  std::array<int64_t, 2 * N> pads{};                     // before and behind each dimension
  int64_t groups = 1;
  window_padding pad_type = pads_given;                  // anything else: the run works the pads out

  bool can_partition() const override { return false; }

 protected:
  static constexpr std::array<int64_t, N> all_ones() {
    std::array<int64_t, N> result;
    result.fill(1);
    return result;
  }

  // Runs may bring images of any size, but not other channels than those of `images`. 0; 1 after a message.
  int check_channels(std::initializer_list<const Tensor*> images) const {
    return std::ranges::any_of(images, [](const Tensor* image) { return image->shape[1] < 0; })
               ? invalid(*this, unsupported, unknown_layer)
               : 0;
  }

  std::string list_windows() const {
    return "strides=" + list_numbers(strides) + ", pad=" + list_numbers(pads) +
           ", dilation=" + list_numbers(dilations) + ", groups=" + std::to_string(groups);
  }
  std::string describe_convolution() const {
    const Tensor* bias = find_input("bias");
    return output("output")->name() + " = conv(x=" + input("input")->name() + ", weights=" + input("weights")->name() +
           ", bias=" + (bias ? bias->name() : "<none>") + ", " + list_windows() + ")";
  }
};

}  // namespace velt::graph_compiler::op
