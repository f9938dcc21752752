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
  const int64_t padded_size = (axis.out_size - 1) * axis.step + window_span(axis);
  return std::max<int64_t>(0, padded_size - axis.padding_before - axis.in_size);
}

// How a model specifies padding: explicitly, or as "same", which gives ceil(input size / step) outputs. If the total
// padding for "same" is odd, the larger half is after the input; for "same_lower", it is before the input. Compiled
// graphs contain these values.
enum window_padding : uint8_t { explicit_padding, same_padding, same_lower_padding };
constexpr int64_t same_padding_output_size(int64_t input_size, int64_t step) {
  const int64_t whole_steps = input_size / step;
  return input_size % step == 0 ? whole_steps : whole_steps + 1;
}

struct window_pads { int64_t before, after; };
// Returns the padding for "same" or "same_lower": the smallest with which all windows fit.
constexpr window_pads compute_same_padding(const window_axis& axis, window_padding padding) {
  // `in_size` is subtracted first, since the sum could overflow for a huge input.
  const int64_t last_window_begin = (axis.out_size - 1) * axis.step;
  const int64_t total_padding = std::max<int64_t>(0, last_window_begin - axis.in_size + window_span(axis));
  const int64_t smaller_side = total_padding / 2;
  const int64_t larger_side = total_padding - smaller_side;
  if (padding == same_lower_padding) return {.before = larger_side, .after = smaller_side};
  return {.before = smaller_side, .after = larger_side};
}

// Returns the taps of output element `output_position` that read input elements instead of padding. If `tap_count` is
// 0, the other members are meaningless.
constexpr window_axis::taps taps_in_input(const window_axis& axis, int64_t output_position) {
  const int64_t window_begin = output_position * axis.step - axis.padding_before;
  // Number of taps before the input, and number of taps that don't lie after it.
  const int64_t first_tap = window_begin < 0 ? (-window_begin - 1) / axis.dilation + 1 : 0;
  int64_t end_tap = 0;
  if (window_begin < axis.in_size)
    end_tap = std::min(axis.window_size, (axis.in_size - window_begin - 1) / axis.dilation + 1);
  return {.first_tap = first_tap,
          .tap_count = std::max<int64_t>(0, end_tap - first_tap),
          .first_input_position = window_begin + first_tap * axis.dilation};
}

}  // namespace velt
