#include "foundation/window.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Against asking every element of every window where it lies.
TEST(Window, ClipsToTheInput) {
  for (int64_t in : {0, 1, 2, 5, 9})
    for (int64_t window : {1, 2, 3, 6})
      for (int64_t step : {1, 2, 3})
        for (int64_t dilation : {1, 2, 3})
          for (int64_t before : {0, 1, 4, 20}) {
            const window_axis axis{in, 6, window, step, dilation, before};
            int64_t after = 0;
            for (int64_t o = 0; o < axis.out; ++o) {
              window_axis::taps expected;
              for (int64_t k = window; k-- > 0;) {
                const int64_t place = o * step - before + k * dilation;
                after = std::max(after, place - in + 1);
                if (place >= 0 && place < in) expected = {k, expected.count + 1, place};
              }
              const window_axis::taps taps = taps_inside(axis, o);
              ASSERT_EQ(taps.count, expected.count);
              if (taps.count == 0) continue;
              ASSERT_EQ(taps.first, expected.first);
              ASSERT_EQ(taps.position, expected.position);
            }
            ASSERT_EQ(padding_after(axis), after);
          }
}

}  // namespace
}  // namespace velt
