// Captures the messages of the library's log during a test.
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
  // Returns all messages since the last call, concatenated.
  std::string take() { return std::exchange(text_, {}); }

 private:
  static void sink(void* self, const platform::log_handle&, platform::log_level, const char* text) {
    static_cast<LogCapture*>(self)->text_ += text;
  }
  std::string text_;
};

}  // namespace velt::test
