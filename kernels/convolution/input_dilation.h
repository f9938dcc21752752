// Convolutions with dilated input, which has zeros between its elements, such as the input gradients of strided layers.
#pragma once

#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace velt {

constexpr bool has_input_dilation(const convolution& conv) {
  return conv.input_row_dilation > 1 || conv.input_column_dilation > 1;
}

// Whether all values are finite, so that their products with 0 are 0.
inline bool are_finite(const float* values, size_t n) {
  constexpr uint32_t infinity = 0x7f800000;
  uint32_t max_bits = 0;                 // of the absolute values
  for (size_t i = 0; i < n; ++i) max_bits = std::max(max_bits, std::bit_cast<uint32_t>(values[i]) & 0x7fffffff);
  return max_bits < infinity;
}

// Returns how many elements of an axis are stored.
constexpr int64_t stored_elements(const window_axis& axis, int64_t input_dilation) {
  return (axis.in - 1) / input_dilation + 1;
}

// Outputs of an axis whose windows use the same taps. They are an axis themselves, whose input has no zeros between its
// elements.
struct output_subset {
  window_axis axis;
  size_t first_output = 0, output_stride = 1;  // in the original axis
  size_t first_tap = 0, tap_stride = 1;  // in the original kernel

  size_t tap(int64_t k) const { return first_tap + static_cast<size_t>(k) * tap_stride; }
  // Returns the first output of the subset that isn't before `output`.
  size_t first_output_from(size_t output) const {
    return output <= first_output
               ? first_output
               : first_output + (output - first_output + output_stride - 1) / output_stride * output_stride;
  }
  size_t end_output() const { return first_output + static_cast<size_t>(axis.out) * output_stride; }
};

// Splits the outputs of a dilated input into phases: if the dilation is n, each phase has every n-th output. Omits
// phases whose windows only cover zeros.
std::vector<output_subset> split_into_phases(const window_axis& axis, int64_t input_dilation);
// Splits the outputs of an input without dilation into adjacent ones with the same taps inside the input. With
// `per_tap`, returns for each tap the outputs that have it inside.
std::vector<output_subset> split_by_taps_inside(const window_axis& axis, bool per_tap);

}  // namespace velt
