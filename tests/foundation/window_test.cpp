/*
 * Tests which taps of a sliding window land inside the input and how much padding is needed after
 * it, over a grid of small sizes, strides, dilations and paddings.
 */
#include "foundation/window.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Compares the results with a search through all taps of every window.
TEST(Window, ClipsToTheInput) {
  for (int64_t in : {0, 1, 2, 5, 9})
    for (int64_t window : {1, 2, 3, 6})
      for (int64_t stride : {1, 2, 3})
        for (int64_t dilation : {1, 2, 3})
          for (int64_t padding_before : {0, 1, 4, 20}) {
            const window_axis axis{in, 6, window, stride, dilation, padding_before};
            int64_t expected_padding_after = 0;
            for (int64_t o = 0; o < axis.out_size; ++o) {
              window_axis::taps expected;
              // Counting down leaves the lowest tap inside the input in `expected`. With in = 5,
              // window 3, dilation 2, padding 1 and o = 0, the positions are 3, 1 and -1, which
              // ends as first tap 1, two taps, position 1.
              for (int64_t k = window; k-- > 0;) {
                const int64_t position = o * stride - padding_before + k * dilation;
                expected_padding_after = std::max(expected_padding_after, position - in + 1);
                if (position >= 0 && position < in) expected = {k, expected.tap_count + 1, position};
              }
              const window_axis::taps taps = taps_in_input(axis, o);
              ASSERT_EQ(taps.tap_count, expected.tap_count);
              if (taps.tap_count == 0) continue;
              ASSERT_EQ(taps.first_tap, expected.first_tap);
              ASSERT_EQ(taps.first_input_position, expected.first_input_position);
            }
            ASSERT_EQ(padding_after(axis), expected_padding_after);
          }
}

}  // namespace
}  // namespace velt
