// Messages of the library proper: built in place, cut at a stated length, sent as one string.
#pragma once

#include "platform/log.h"

#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdio>

namespace velt {

// printf into a buffer of N bytes; what does not fit is cut.
template <size_t N> class text {
 public:
  text() { buffer_[0] = 0; }
  [[gnu::format(printf, 2, 3)]] explicit text(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    length_ = clip(std::vsnprintf(buffer_, N, format, arguments));
    va_end(arguments);
  }
  [[gnu::format(printf, 2, 3)]] text& append(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    length_ += clip(std::vsnprintf(buffer_ + length_, N - length_, format, arguments));
    va_end(arguments);
    return *this;
  }
  const char* c_str() const { return buffer_; }
  size_t size() const { return length_; }

 private:
  size_t clip(int written) const {
    const size_t room = N - 1 - length_;
    return written < 0 ? 0 : static_cast<size_t>(written) < room ? static_cast<size_t>(written) : room;
  }
  size_t length_ = 0;
  char buffer_[N];
};

// Sends one message to the default log at the informational level and answers `failure`.
template <class T = int> T refuse(const char* message, T failure = T(-1)) {
  platform::log(message);
  return failure;
}

// The same behind the text of the calling thread's errno, if it has one: "%s: ", the whole cut to 255 characters.
void log_with_errno(const char* message);
template <class T = int> T refuse_with_errno(const char* message, T failure = T(-1)) {
  log_with_errno(message);
  return failure;
}

// The same from a format; answers false.
template <class... T> bool complain(const char* format, T... values) {
  return refuse_with_errno(text<256>(format, values...).c_str(), false);
}

// A message that is sent only with the dump switch on (global_config::parameter_dumps).
void log_when_dumping(const char* message);
template <class T = int> T refuse_when_dumping(const char* message, T failure = T(-1)) {
  log_when_dumping(message);
  return failure;
}

}  // namespace velt
