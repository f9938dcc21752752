#include "foundation/message.h"

#include <cstring>

namespace velt {

void log_with_errno(const char* message) {
  const int number = errno;
  platform::log(text<256>("%s: %s", std::strerror(number), message).c_str());
}

}  // namespace velt
