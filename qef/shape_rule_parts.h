// Shape rules: functions that infer the shapes of an operator's results and check those of its operands. Operators with
// the same rule share a function. The parser, the compiler and the runtime all call these functions.
//
// Their parameters are the shapes of the operands, and then the values that determine the results, in the order of the
// operator's parameters in docs/model-format.md. On success, they write the results and return an empty text. On
// failure, they return an error text and leave the results unchanged. Unknown sizes are compatible with all sizes, and
// sizes that depend on unknown ones are unknown. Where a comment says "declared", the result contains the declared
// shape at first, which is checked.
#pragma once

#include <velt/qef/shape.h>

#include <algorithm>
#include <bitset>
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace QEF {

// Stands for an integer that isn't known before the execution.
inline constexpr int64_t unknown_value = std::numeric_limits<int64_t>::min();

// A view of a list of integers of any type. The list can be known, have unknown values, or be missing.
class ints {
 public:
  constexpr ints() = default;
  template <std::integral T> constexpr ints(const T* values, size_t count)
      : data_(values), size_(count), read_([](const void* data, size_t i) -> int64_t {
          return static_cast<int64_t>(static_cast<const T*>(data)[i]);
        }) {}
  template <class List> requires std::integral<typename List::value_type>
  constexpr ints(const List& values) : ints(values.data(), values.size()) {}
  static constexpr ints unknown_values(size_t count) {
    ints list;
    list.size_ = count;
    list.read_ = [](const void*, size_t) { return unknown_value; };
    return list;
  }

  constexpr bool is_given() const { return read_ != nullptr; }
  constexpr size_t size() const { return size_; }
  constexpr int64_t operator[](size_t i) const { return read_(data_, i); }

 private:
  const void* data_ = nullptr;
  size_t size_ = 0;
  int64_t (*read_)(const void*, size_t) = nullptr;
};

namespace shape_rules {

// An error text. It converts to false if it is empty, which means success.
struct problem : std::string {
  using std::string::string;
  problem(std::string text) : std::string(std::move(text)) {}
  explicit operator bool() const { return !empty(); }
};
using shapes = std::span<const shape>;
using text = std::string_view;

// Returns the index of an axis that may be negative, counted from the end. Returns nullopt if it is out of range.
constexpr std::optional<size_t> normalize_axis(int64_t axis, size_t rank) {
  const int64_t dim = axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
  return dim >= 0 && dim < static_cast<int64_t>(rank) ? std::optional<size_t>(dim) : std::nullopt;
}

// Returns the number of elements, a negative value if it is unknown, or `too_large` if it overflows.
int64_t count_elements(std::span<const int64_t> sizes);

inline constexpr int64_t too_large = std::numeric_limits<int64_t>::max();
inline constexpr text too_many_dimensions = "the result would have more than 8 dimensions";

// Return a size or shape for messages, with "?" for unknown sizes.
std::string describe(int64_t size);
std::string describe(const shape& x);

constexpr bool may_equal(int64_t a, int64_t b) { return a < 0 || b < 0 || a == b; }
// Returns the common value of two sizes that must be equal. If one of them is unknown, the result is unknown, too, so
// that the sizes are compared at run time.
constexpr int64_t common_size(int64_t a, int64_t b) { return a < 0 || b < 0 ? shape::unknown : a; }

// For exact arithmetic with sizes. `saturate` converts a result back to 64 bits.
using int128 = __int128;
constexpr int64_t saturate(int128 n) { return n > too_large ? too_large : static_cast<int64_t>(n); }

inline std::string axis_out_of_range(text name, int64_t axis, size_t rank) {
  return std::string(name) + " " + std::to_string(axis) + " lies outside the " + std::to_string(rank) + " dimensions";
}

inline std::string wrong_shape(text name, const shape& actual, text expected) {
  return std::string(name) + " is " + describe(actual) + ", not " + std::string(expected);
}

// Sets the bits of all axes in a list, or of all dimensions if the list is missing. Fails if an axis occurs twice.
problem mark_axes(text name, ints axes, size_t rank, std::bitset<shape::capacity>& marked);

}  // namespace shape_rules
}  // namespace QEF
