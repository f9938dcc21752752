/*
 * Checks which fault the matrix-vector calls report first (null pointers, then padding, then the
 * device) and that y keeps its value.
 */
#include "tests/support/messages.h"

#include <velt/matmul.h>

#include <gtest/gtest.h>

namespace velt {
namespace {

TEST(Gemv, NamesTheFirstFault) {
  test::LogCapture log;
  float a, x, y = 3;
  const char* pointers = "VELTSGemvDWS SPI: Expected input pointers to be non-null";
  const char* padding = "VELTSGemvDWS SPI: Expected y buffer to be padded at least 256Bytes multiple";
  const char* device = "VELTSGemvDWS SPI: Not supported on this device";
  // 64 floats fill 256 bytes exactly, but 65 take 260 and so need 512. With the largest n, the
  // size in bytes wraps around in 64 bits, yet 4096 bytes must not pass as enough.
  const struct { size_t n; void* y; size_t capacity; const char* message; } cases[] = {
      {64, nullptr, 0, pointers}, {64, &y, 255, padding}, {64, &y, 256, device}, {65, &y, 511, padding},
      {65, &y, 512, device}, {~size_t{0}, &y, 4096, padding}};
  for (const auto& c : cases) {
    EXPECT_EQ(VELTSGemvDWS(c.n, 0, &a, 0, &x, c.y, c.capacity), -1);
    EXPECT_EQ(log.take(), c.message);
  }
  EXPECT_EQ(VELTSGemvDiscontiguousDWS(64, 0, nullptr, &x, &y, 256), -1);
  EXPECT_EQ(log.take(), "VELTSGemvDiscontiguousDWS SPI: Expected input pointers to be non-null");
  EXPECT_EQ(y, 3);
}

}  // namespace
}  // namespace velt
