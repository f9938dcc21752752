#include "foundation/message.h"

#include "foundation/config.h"

#include <cstring>

namespace velt {

void log_with_errno(const char* message) {
  const int number = errno;
  platform::log(text<256>("%s: %s", std::strerror(number), message).c_str());
}

void log_when_dumping(const char* message) {
  if (get_global_config().parameter_dumps) platform::log(message);
}

}  // namespace velt
