// Formats numbers independently of the program's locale and rounding mode, which the C library's functions depend on.
#pragma once

#include <charconv>
#include <iterator>
#include <string>

namespace velt {

// Returns the number with six digits after the point, such as "0.250000".
inline std::string format_decimal(float number) {
  char text[64];                               // FLT_MAX has 39 digits before the point.
  return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed, 6).ptr};
}

}  // namespace velt
