// What the shape rules share.
#pragma once

#include "qef/shape_rules.h"

#include <algorithm>
#include <bitset>

namespace QEF::shape_rules {

inline constexpr int64_t too_large = std::numeric_limits<int64_t>::max();
inline constexpr text too_many_dimensions = "the result would have more than 8 dimensions";

// "5", "?"
std::string print(int64_t size);
std::string print(const shape& x);

constexpr bool may_equal(int64_t a, int64_t b) { return a < 0 || b < 0 || a == b; }
// Of two sizes that must be equal: known only when both are, so that whoever works with them at run time compares.
constexpr int64_t common(int64_t a, int64_t b) { return a < 0 || b < 0 ? shape::unknown : a; }

// A size from exact arithmetic, back in 64 bits.
using wide = __int128;
constexpr int64_t narrow(wide n) { return n > too_large ? too_large : static_cast<int64_t>(n); }

inline std::string outside(text name, int64_t axis, size_t rank) {
  return std::string(name) + " " + std::to_string(axis) + " lies outside the " + std::to_string(rank) + " dimensions";
}

inline std::string wrong_rank(text name, const shape& found, text wanted) {
  return std::string(name) + " is " + print(found) + ", not " + std::string(wanted);
}

// Marks the axes of a list, or all of them without one. They must differ.
problem mark_axes(text name, ints axes, size_t rank, std::bitset<shape::capacity>& marked);

}  // namespace QEF::shape_rules
