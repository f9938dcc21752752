#include "foundation/message.h"

#include <velt/matmul.h>

namespace velt {
namespace {

// These functions only exist for other hardware. Logs why a call would fail there, or that it fails here, and returns
// -1. Each block of 64 results takes 256 bytes of the buffer y.
int report_gemv_failure(const char* name, size_t n, size_t y_bytes, bool has_operands) {
  const size_t block_count = n / 64 + (n % 64 != 0 ? 1 : 0);
  const bool is_padded = y_bytes / 256 >= block_count;
  const char* reason = "Not supported on this device";
  if (!has_operands) reason = "Expected input pointers to be non-null";
  else if (!is_padded) reason = "Expected y buffer to be padded at least 256Bytes multiple";
  return report_failure("%s SPI: %s", name, reason);
}

}  // namespace
}  // namespace velt

int VELTSGemvDiscontiguousDWS(size_t n, size_t, const void* a, const void* x, void* y, size_t capacity) {
  return velt::report_gemv_failure("VELTSGemvDiscontiguousDWS", n, capacity, a && x && y);
}

int VELTSGemvDWS(size_t n, size_t, const void* a, size_t, const void* x, void* y, size_t capacity) {
  return velt::report_gemv_failure("VELTSGemvDWS", n, capacity, a && x && y);
}
