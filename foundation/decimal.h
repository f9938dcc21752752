// Numbers in texts that are the same bytes in any program. The C library writes them in the program's language, and as
// the program rounds.
#pragma once

#include <charconv>
#include <iterator>
#include <string>

namespace velt {

// "0.250000"
inline std::string decimal(float number) {
  char text[64];                               // FLT_MAX has 39 digits before the point
  return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed, 6).ptr};
}

}  // namespace velt
