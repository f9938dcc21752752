#include "foundation/message.h"

#include "foundation/config.h"

#include <cstring>

namespace velt {

void log_with_errno(const char* message) {
  const int error_number = errno;
  // strerror(0) is "Success", which would be misleading in an error message.
  if (error_number == 0) return platform::log(text<256>("%s", message).c_str());
  platform::log(text<256>("%s: %s", std::strerror(error_number), message).c_str());
}

void log_verbose_message(const char* message) {
  if (get_global_config().verbose) platform::log(message);
}

}  // namespace velt
