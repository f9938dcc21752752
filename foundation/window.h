// The window of a convolution or pool along one dimension.
#pragma once

#include <algorithm>
#include <cstdint>

namespace velt {

struct window_axis {
  int64_t in_size = 1, out_size = 1;  // numbers of input and output elements along the dimension
  int64_t window_size = 1;            // number of taps, which are `dilation` input elements apart
  int64_t step = 1, dilation = 1;
  int64_t padding_before = 0;         // number of padding elements before the first input element

  // The taps of one window that are inside the input, not in the padding: `tap_count` taps, beginning with tap number
  // `first_tap`, which reads the input element `first_input_position`.
  struct taps { int64_t first_tap = 0, tap_count = 0, first_input_position = 0; };
};

// Returns the number of input elements from the first to the last tap of a window, both included.
constexpr int64_t window_span(const window_axis& axis) { return (axis.window_size - 1) * axis.dilation + 1; }

// Returns the number of padding elements after the input that the last window needs.
constexpr int64_t padding_after(const window_axis& axis) {
  return std::max<int64_t>(0, (axis.out_size - 1) * axis.step + window_span(axis) - axis.padding_before - axis.in_size);
}

// How a model specifies padding: explicitly, or as "same", which gives ceil(input size / step) outputs. If the total
// padding for "same" is odd, the larger half is after the input; for "same_lower", it is before the input. Compiled
// graphs contain these values.
enum window_padding : uint8_t { explicit_padding, same_padding, same_lower_padding };
constexpr int64_t same_padding_output_size(int64_t input_size, int64_t step) {
  return input_size / step + (input_size % step != 0);
}

// The padding for "same" is the smallest with which all windows fit.
struct window_pads { int64_t before, after; };
constexpr window_pads compute_same_padding(const window_axis& axis, window_padding padding) {
  const int64_t total_padding =
                    std::max<int64_t>(0, (axis.out_size - 1) * axis.step - axis.in_size + window_span(axis)),
                smaller_side = total_padding / 2;
  return padding == same_lower_padding ? window_pads{total_padding - smaller_side, smaller_side}
                                       : window_pads{smaller_side, total_padding - smaller_side};
}

// Returns the taps of output element `output_position` that read input elements instead of padding. If `tap_count` is
// 0, the other members are meaningless.
constexpr window_axis::taps taps_in_input(const window_axis& axis, int64_t output_position) {
  const int64_t window_begin = output_position * axis.step - axis.padding_before;
  const int64_t first_tap = window_begin < 0 ? (-window_begin - 1) / axis.dilation + 1 : 0;
  const int64_t end_tap = window_begin < axis.in_size
                              ? std::min(axis.window_size, (axis.in_size - window_begin - 1) / axis.dilation + 1)
                              : 0;
  return {first_tap, std::max<int64_t>(0, end_tap - first_tap), window_begin + first_tap * axis.dilation};
}

}  // namespace velt
