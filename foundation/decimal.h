// Formats numbers in the same way in any program. The functions of the C library follow the program's locale and
// rounding mode.
#pragma once

#include <charconv>
#include <iterator>
#include <string>

namespace velt {

// Returns the number with six decimals, such as "0.250000".
inline std::string decimal(float number) {
  char text[64];                               // FLT_MAX has 39 digits before the point
  return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed, 6).ptr};
}

}  // namespace velt
