// Formats and logs messages. A message is truncated to the size of a fixed buffer and logged as one string.
#pragma once

#include "platform/log.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <string_view>
#include <type_traits>

namespace velt {

// A string of at most N - 1 characters, formatted as with printf. Longer strings are truncated.
template <size_t N> class text {
 public:
  text() { buffer_[0] = 0; }
  [[gnu::format(printf, 2, 3)]] explicit text(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    length_ = truncated_length(std::vsnprintf(buffer_, N, format, arguments));
    va_end(arguments);
  }
  [[gnu::format(printf, 2, 3)]] text& append(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    length_ += truncated_length(std::vsnprintf(buffer_ + length_, N - length_, format, arguments));
    va_end(arguments);
    return *this;
  }
  const char* c_str() const { return buffer_; }
  size_t size() const { return length_; }

 private:
  // Returns how many characters vsnprintf has stored. It returns the length of the text without truncation, or a
  // negative number after an error.
  size_t truncated_length(int vsnprintf_result) const {
    if (vsnprintf_result < 0) return 0;
    const size_t free_length = N - 1 - length_;
    return std::min(static_cast<size_t>(vsnprintf_result), free_length);
  }
  size_t length_ = 0;
  char buffer_[N];
};

// Whether printf accepts an argument of type T for a conversion such as "zu" or "s".
template <class T> constexpr bool matches_printf_conversion(std::string_view conversion) {
  if (std::is_convertible_v<T, const char*>) return conversion == "s";
  if (conversion.empty()) return false;
  std::string_view accepted_letters = "diuxXc";
  if (std::is_floating_point_v<T>) accepted_letters = "fge";
  if (std::is_pointer_v<T>) accepted_letters = "p";
  if (accepted_letters.find(conversion.back()) == accepted_letters.npos) return false;
  const bool has_length_modifier = conversion.size() > 1;                          // such as the "z" of "zu"
  const bool needs_length_modifier = std::is_integral_v<T> && sizeof(T) == 8;
  return has_length_modifier == needs_length_modifier;
}

// Removes the next conversion of a printf format, with all text before it. Returns the conversion without flags and
// width, such as "zu", or an empty string if there is none.
constexpr std::string_view pop_printf_conversion(std::string_view& format) {
  while (true) {
    const size_t percent_position = format.find('%');
    if (percent_position == format.npos) return {};
    format.remove_prefix(percent_position + 1);
    const size_t conversion_begin = format.find_first_not_of("-+ #.0123456789");    // after flags and width
    const size_t conversion_end = format.find_first_of("%diuxXcsfgep") + 1;
    const std::string_view conversion = format.substr(conversion_begin, conversion_end - conversion_begin);
    format.remove_prefix(conversion_end);
    const bool prints_percent_sign = conversion == "%";
    if (!prints_percent_sign) return conversion;
  }
}

// A printf format whose conversions the compiler checks against the argument types T. Messages are truncated to 255
// characters. Null strings are printed as empty strings.
template <class... T> class message_format {
 public:
  consteval message_format(const char* format) : format_(format) {
    std::string_view remaining_format = format;
    if (!(matches_printf_conversion<T>(pop_printf_conversion(remaining_format)) && ...) ||
        !pop_printf_conversion(remaining_format).empty())
      throw "the format asks for other values";
  }
  text<256> to_text(T... values) const { return text<256>(format_, replace_null(values)...); }

 private:
  template <class V> static V replace_null(V value) {
    if constexpr (std::is_same_v<V, const char*>) return value ? value : "";
    else return value;
  }
  const char* format_;
};
// A message without arguments. It is logged unchanged, even if it contains '%'.
template <> class message_format<> {
 public:
  constexpr message_format(const char* text) : text_(text) {}
  message_format to_text() const { return *this; }
  const char* c_str() const { return text_; }

 private:
  const char* text_;
};
// The type of a function's format parameter, if the following parameters are the arguments of the format. It keeps the
// compiler from deducing T from the format.
template <class... T> using format_for = message_format<std::type_identity_t<T>...>;

// The result of functions whose index argument is outside of the tensor. Most other errors return -1.
inline constexpr int index_out_of_range = -1005;

// Logs a message and returns `failure`. For example, report_failure<false>("no %s", name) returns false. The message
// goes to the default log, with level `info`.
template <auto failure = -1, class... T> auto report_failure(format_for<T...> format, T... values) {
  platform::log(format.to_text(values...).c_str());
  return failure;
}

// Logs a message. If errno is set, the error's description comes first: "No such file or directory: message". Longer
// messages are truncated to 255 characters.
void log_with_errno(const char* message);
template <auto failure = -1, class... T> auto report_failure_with_errno(format_for<T...> format, T... values) {
  log_with_errno(format.to_text(values...).c_str());
  return failure;
}
// Logs a message, after the description of errno if that is set, and returns false.
template <class... T> bool log_error(format_for<T...> format, T... values) {
  return report_failure_with_errno<false>(format, values...);
}

// Logs a message if `global_config::verbose` is set.
void log_verbose_message(const char* message);
template <auto failure = -1, class... T> auto report_failure_if_verbose(format_for<T...> format, T... values) {
  log_verbose_message(format.to_text(values...).c_str());
  return failure;
}

}  // namespace velt
