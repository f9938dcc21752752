// The window of a convolution or pool along one dimension.
#pragma once

#include <algorithm>
#include <cstdint>

namespace velt {

struct window_axis {
  int64_t in = 1, out = 1;        // numbers of input elements and output elements
  int64_t window = 1;             // number of taps, which are `dilation` input elements apart
  int64_t step = 1, dilation = 1;
  int64_t padding_before = 0;     // padding before the first input element

  // The taps of one window that are inside the input, not in the padding: taps [first, first + count). Tap `first`
  // reads the input element `position`.
  struct taps { int64_t first = 0, count = 0, position = 0; };
};

// Returns the number of input elements from the first to the last tap of a window, both included.
constexpr int64_t window_span(const window_axis& axis) { return (axis.window - 1) * axis.dilation + 1; }

// Returns how far the last window extends beyond the input.
constexpr int64_t padding_after(const window_axis& axis) {
  return std::max<int64_t>(0, (axis.out - 1) * axis.step + window_span(axis) - axis.padding_before - axis.in);
}

// How a model specifies padding: explicitly, or as "same", which gives ceil(in / step) outputs. If the total padding
// for "same" is odd, the larger half is after the input; for "same_lower", it is before the input. Stored records
// contain these values.
enum window_padding : uint8_t { explicit_padding, same_padding, same_lower_padding };
constexpr int64_t same_padding_output_size(int64_t in, int64_t step) { return in / step + (in % step != 0); }

// Returns the padding for "same": the smallest one with which all windows fit.
struct window_pads { int64_t before, after; };
constexpr window_pads compute_same_padding(const window_axis& axis, window_padding padding) {
  const int64_t total = std::max<int64_t>(0, (axis.out - 1) * axis.step - axis.in + window_span(axis)),
                smaller_half = total / 2;
  return padding == same_lower_padding ? window_pads{total - smaller_half, smaller_half}
                                       : window_pads{smaller_half, total - smaller_half};
}

// Returns the taps of output element `o` that are inside the input. If `count` is 0, the other members are meaningless.
constexpr window_axis::taps taps_in_input(const window_axis& axis, int64_t o) {
  const int64_t begin = o * axis.step - axis.padding_before;
  const int64_t first = begin < 0 ? (-begin - 1) / axis.dilation + 1 : 0;
  const int64_t end = begin < axis.in ? std::min(axis.window, (axis.in - begin - 1) / axis.dilation + 1) : 0;
  return {first, std::max<int64_t>(0, end - first), begin + first * axis.dilation};
}

}  // namespace velt
