/*
 * Turns a caught exception into one log message and a generic failure value.
 */
#include "foundation/report_exception.h"

#include "foundation/message.h"

#include <new>

namespace velt {

const char* describe_exception(const std::exception& exception, const char* out_of_memory) {
  // Also matches derived types; a failed pointer cast gives null instead of throwing.
  const bool is_out_of_memory = dynamic_cast<const std::bad_alloc*>(&exception) != nullptr;
  return is_out_of_memory ? out_of_memory : exception.what();
}

failure_result report_exception(const std::exception& exception) {
  report_failure("VELT: %s", describe_exception(exception));
  // Converts to -1 for int, false for bool.
  return {};
}

}  // namespace velt
