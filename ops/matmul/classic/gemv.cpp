#include "foundation/message.h"

#include <velt/matmul.h>

namespace velt {
namespace {

int report_gemv_failure(const char* name, size_t n, size_t y_bytes, bool has_operands) {
  const bool is_padded = y_bytes / 256 >= n / 64 + (n % 64 != 0);
  const char* reason = !has_operands ? "Expected input pointers to be non-null"
                       : !is_padded  ? "Expected y buffer to be padded at least 256Bytes multiple"
                                     : "Not supported on this device";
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
