#include "foundation/message.h"

#include <velt/matmul.h>

namespace velt {
namespace {

int refuse_gemv(const char* name, size_t n, size_t capacity, bool has_operands) {
  const bool is_padded = capacity / 256 >= n / 64 + (n % 64 != 0);
  const char* reason = !has_operands ? "Expected input pointers to be non-null"
                       : !is_padded  ? "Expected y buffer to be padded at least 256Bytes multiple"
                                     : "Not supported on this device";
  return report_failure("%s SPI: %s", name, reason);
}

}  // namespace
}  // namespace velt

int VELTSGemvDiscontiguousDWS(size_t n, size_t, const void* a, const void* x, void* y, size_t capacity) {
  return velt::refuse_gemv("VELTSGemvDiscontiguousDWS", n, capacity, a && x && y);
}

int VELTSGemvDWS(size_t n, size_t, const void* a, size_t, const void* x, void* y, size_t capacity) {
  return velt::refuse_gemv("VELTSGemvDWS", n, capacity, a && x && y);
}
