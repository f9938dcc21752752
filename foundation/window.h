// One dimension over which a window slides, for convolutions, pooling and their gradients.
#pragma once

#include <algorithm>
#include <cstdint>

namespace velt {

struct window_axis {
  int64_t in = 1, out = 1;        // elements of the input and of the output
  int64_t window = 1;             // taps of the window, `dilation` elements apart
  int64_t step = 1, dilation = 1;
  int64_t before = 0;             // padding before the input

  // The taps of a window that are inside the input, and not in the padding: `count` of them from tap `first` on. Tap
  // `first` is at element `position` of the input.
  struct taps { int64_t first = 0, count = 0, position = 0; };
};

// Returns how many elements of the input a window spans, including the gaps of a dilated one.
constexpr int64_t window_span(const window_axis& axis) { return (axis.window - 1) * axis.dilation + 1; }

// Returns the padding after the input that the last window covers.
constexpr int64_t padding_after(const window_axis& axis) {
  return std::max<int64_t>(0, (axis.out - 1) * axis.step + window_span(axis) - axis.before - axis.in);
}

// How a model specifies the padding: by numbers, or as "same", which gives ceil(in / step) outputs. If the total
// padding is odd, the extra element is after the input, or before it for "same_lower". Stored records contain these
// values.
enum window_padding : uint8_t { pads_given, pads_same, pads_same_lower };
constexpr int64_t same_outputs(int64_t in, int64_t step) { return in / step + (in % step != 0); }

// Returns the padding with which the windows of all outputs just fit.
struct window_pads { int64_t before, after; };
constexpr window_pads same_pads(const window_axis& axis, window_padding how) {
  const int64_t all = std::max<int64_t>(0, (axis.out - 1) * axis.step - axis.in + window_span(axis)), less = all / 2;
  return how == pads_same_lower ? window_pads{all - less, less} : window_pads{less, all - less};
}

// Returns the taps of output o that are inside the input. If there are none, `count` is 0 and the rest has no meaning.
constexpr window_axis::taps taps_inside(const window_axis& axis, int64_t o) {
  const int64_t begin = o * axis.step - axis.before;
  const int64_t first = begin < 0 ? (-begin - 1) / axis.dilation + 1 : 0;
  const int64_t end = begin < axis.in ? std::min(axis.window, (axis.in - begin - 1) / axis.dilation + 1) : 0;
  return {first, std::max<int64_t>(0, end - first), begin + first * axis.dilation};
}

}  // namespace velt
