// Convolutions with dilated input, which has zeros between its elements. The input gradient of a strided convolution is
// such a convolution.
#pragma once

#include "foundation/call_memory.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <bit>

namespace velt {

// Returns value modulo divisor, from 0 to divisor - 1 even if the value is negative.
constexpr int64_t positive_modulo(int64_t value, int64_t divisor) { return (value % divisor + divisor) % divisor; }

constexpr bool has_input_dilation(const convolution& conv) {
  return conv.input_row_dilation > 1 || conv.input_column_dilation > 1;
}

// Whether all values are finite, so that 0 * value is 0 for all of them. Compares the bits of the absolute values,
// which have the same order as the values. NaN has higher bits than infinity.
inline bool are_finite(const float* values, size_t n) {
  constexpr uint32_t infinity_bits = 0x7f800000;
  constexpr uint32_t bits_without_sign = 0x7fffffff;
  uint32_t max_bits = 0;
  for (size_t i = 0; i < n; ++i) max_bits = std::max(max_bits, std::bit_cast<uint32_t>(values[i]) & bits_without_sign);
  return max_bits < infinity_bits;
}

// Returns the number of elements of an input axis without the zeros between them.
constexpr int64_t undilated_length(const window_axis& axis, int64_t input_dilation) {
  return (axis.in_size - 1) / input_dilation + 1;
}

// Outputs of an axis whose windows use the same taps. `axis` describes these outputs as an axis without input dilation.
struct output_subset {
  window_axis axis;
  size_t first_output = 0, output_stride = 1;  // positions of the outputs in the original axis
  size_t first_tap = 0, tap_stride = 1;  // positions of the taps in the original kernel

  size_t tap_index(int64_t k) const { return first_tap + static_cast<size_t>(k) * tap_stride; }
  // Returns the first output of the subset at or after `output`, as an index in the original axis.
  size_t first_output_at_or_after(size_t output) const {
    if (output <= first_output) return first_output;
    const size_t preceding_outputs = (output - first_output + output_stride - 1) / output_stride;
    return first_output + preceding_outputs * output_stride;
  }
  size_t end_output() const { return first_output + static_cast<size_t>(axis.out_size) * output_stride; }
};

// Splits the outputs of an axis with dilated input into phases: with a dilation of n, each phase has every n-th output.
// Omits phases whose windows contain no input elements.
call_vector<output_subset> split_into_phases(const window_axis& axis, int64_t input_dilation);
// Splits the outputs of an axis without input dilation into ranges whose windows have the same taps inside the input.
call_vector<output_subset> group_outputs_by_valid_taps(const window_axis& axis);
// Returns a range of outputs for each tap of an axis without input dilation: those for which the tap is inside the
// input.
call_vector<output_subset> group_outputs_for_each_tap(const window_axis& axis);

}  // namespace velt
