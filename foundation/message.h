// Messages of the library: formatted into a buffer of fixed size, truncated to that size, and logged as one string.
#pragma once

#include "platform/log.h"

#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <string_view>
#include <type_traits>

namespace velt {

// A text that is formatted as by printf, and truncated to N - 1 characters.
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

// Whether printf accepts a T for a conversion, such as "zu" or "s".
template <class T> constexpr bool is_written_by(std::string_view conversion) {
  if (std::is_convertible_v<T, const char*> || conversion.empty()) return conversion == "s";
  const std::string_view letters = std::is_floating_point_v<T> ? "fge" : std::is_pointer_v<T> ? "p" : "diuxXc";
  const bool is_long = conversion.size() > 1;
  return letters.find(conversion.back()) != letters.npos && is_long == (std::is_integral_v<T> && sizeof(T) == 8);
}

// Removes everything up to the next conversion from the front of a format. Returns the conversion without flags and
// width, or an empty text at the end of the format.
constexpr std::string_view take_conversion(std::string_view& format) {
  for (size_t sign; (sign = format.find('%')) != format.npos;) {
    format.remove_prefix(sign + 1);
    const size_t begin = format.find_first_not_of("-+ #.0123456789"), end = format.find_first_of("%diuxXcsfgep") + 1;
    const std::string_view conversion = format.substr(begin, end - begin);
    format.remove_prefix(end);
    if (conversion != "%") return conversion;
  }
  return {};
}

// A format for values of the types T, which the compiler checks. Messages are truncated to 255 characters. A null text
// among the values is printed as an empty one.
template <class... T> class message_format {
 public:
  consteval message_format(const char* format) : format_(format) {
    std::string_view rest = format;
    if (!(is_written_by<T>(take_conversion(rest)) && ...) || !take_conversion(rest).empty())
      throw "the format asks for other values";
  }
  text<256> with(T... values) const { return text<256>(format_, shown(values)...); }

 private:
  template <class V> static V shown(V value) {
    if constexpr (std::is_same_v<V, const char*>) return value ? value : "";
    else return value;
  }
  const char* format_;
};
// A message without values may be any text, and is logged unchanged.
template <> class message_format<> {
 public:
  constexpr message_format(const char* text) : text_(text) {}
  message_format with() const { return *this; }
  const char* c_str() const { return text_; }

 private:
  const char* text_;
};
// The type of a parameter for a format, if its values follow as further parameters.
template <class... T> using format_for = message_format<std::type_identity_t<T>...>;

// The return value for an index outside of a tensor. Most other failures return -1.
inline constexpr int index_out_of_range = -1005;

// Logs a message and returns `failure`: refuse<false>("no %s", name) returns false. The message goes to the default
// log, at the level `info`.
template <auto failure = -1, class... T> auto refuse(format_for<T...> format, T... values) {
  platform::log(format.with(values...).c_str());
  return failure;
}

// Logs a message after the text of the calling thread's errno, if that is set: "%s: ". The whole is truncated to 255
// characters.
void log_with_errno(const char* message);
template <auto failure = -1, class... T> auto refuse_with_errno(format_for<T...> format, T... values) {
  log_with_errno(format.with(values...).c_str());
  return failure;
}
// Logs a message with errno, as `refuse_with_errno`, and returns false.
template <class... T> bool log_error(format_for<T...> format, T... values) {
  return refuse_with_errno<false>(format, values...);
}

// Logs a message only if parameter dumps are on (global_config::parameter_dumps).
void log_when_dumping(const char* message);
template <auto failure = -1, class... T> auto refuse_when_dumping(format_for<T...> format, T... values) {
  log_when_dumping(format.with(values...).c_str());
  return failure;
}

}  // namespace velt
