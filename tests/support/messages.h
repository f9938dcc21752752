// Catches what the library writes to its log while a test looks.
#pragma once

#include "platform/log.h"

#include <string>
#include <utility>

namespace velt::test {

class LogCapture {
 public:
  LogCapture() { platform::set_log_sink(sink, this); }
  ~LogCapture() { platform::set_log_sink(nullptr, nullptr); }
  LogCapture(const LogCapture&) = delete;
  // Everything since the last call, one message after the other.
  std::string take() { return std::exchange(text_, {}); }

 private:
  static void sink(void* self, const platform::log_handle&, platform::log_level, const char* text) {
    static_cast<LogCapture*>(self)->text_ += text;
  }
  std::string text_;
};

}  // namespace velt::test
