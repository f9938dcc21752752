// Common parts of the shape rules. A shape rule is a function that checks the shapes of an operator's arguments, and
// infers those of its results. Operators with the same rule share a function. The parser, the compiler and the runtime
// all call these functions.
//
// The parameters of a rule are the shapes of the arguments, and the values that affect the result shapes, in the order
// of docs/operators.md. On success, a rule writes the result shapes and returns an empty text. On failure, it
// returns an error text, and leaves the result shapes unchanged. Unknown sizes are compatible with all sizes. If a
// result's size depends on an unknown size, it is unknown, too. Some rules check a declared shape, which the caller
// passes in the result; a comment "declared" marks them.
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

// Represents an integer that is only known at run time.
inline constexpr int64_t unknown_value = std::numeric_limits<int64_t>::min();

// A view of a list of integers of any type. A list can also be omitted, or have values that are only known at run time.
class int_span {
 public:
  constexpr int_span() = default;
  template <std::integral T> constexpr int_span(const T* values, size_t count)
      : data_(values), size_(count), read_([](const void* data, size_t i) -> int64_t {
          return static_cast<int64_t>(static_cast<const T*>(data)[i]);
        }) {}
  template <class List> requires std::integral<typename List::value_type>
  constexpr int_span(const List& values) : int_span(values.data(), values.size()) {}
  static constexpr int_span unknown_values(size_t count) {
    int_span list;
    list.size_ = count;
    list.read_ = [](const void*, size_t) { return unknown_value; };
    return list;
  }

  constexpr bool is_given() const { return read_ != nullptr; }
  constexpr size_t size() const { return size_; }
  constexpr int64_t operator[](size_t i) const { return read_(data_, i); }
  constexpr bool has_unknown_values() const {
    for (size_t i = 0; i < size_; ++i)
      if ((*this)[i] == unknown_value) return true;
    return false;
  }

 private:
  const void* data_ = nullptr;
  size_t size_ = 0;
  int64_t (*read_)(const void*, size_t) = nullptr;
};

namespace shape_rules {

// An error text, or an empty text on success. Converts to true if there is an error.
struct shape_error : std::string {
  using std::string::string;
  shape_error(std::string text) : std::string(std::move(text)) {}
  explicit operator bool() const { return !empty(); }
};
using shapes = std::span<const shape>;
using text = std::string_view;

// Converts an axis to an index; negative axes count from the end. Returns nullopt if the axis is out of range.
constexpr std::optional<size_t> normalize_axis(int64_t axis, size_t rank) {
  const int64_t dim = axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
  return dim >= 0 && dim < static_cast<int64_t>(rank) ? std::optional<size_t>(dim) : std::nullopt;
}

// Returns the product of the sizes, a negative value if a size is unknown, or `saturated_size` after an overflow.
int64_t count_elements(std::span<const int64_t> sizes);

// Convolutions, pools and similar operators have an input [N, C, ...]. All dimensions from this one on are spatial.
inline constexpr size_t first_spatial_dim = 2;

inline constexpr int64_t saturated_size = std::numeric_limits<int64_t>::max();
inline constexpr text too_many_dimensions = "the result would have more than 8 dimensions";

// These functions convert a size or a shape to text, for error messages. Unknown sizes are printed as "?".
std::string describe(int64_t size);
std::string describe(const shape& x);

constexpr bool are_compatible_sizes(int64_t a, int64_t b) { return a < 0 || b < 0 || a == b; }
// Whether two shapes have the same rank and compatible sizes.
constexpr bool are_compatible_shapes(const shape& a, const shape& b) {
  return std::ranges::equal(a.sizes(), b.sizes(), are_compatible_sizes);
}
// Returns the size of a dimension that has size a in one operand and size b in another. If one of them is unknown, the
// result is unknown, so that both are compared at run time.
constexpr int64_t merge_sizes(int64_t a, int64_t b) { return a < 0 || b < 0 ? shape::unknown : a; }

// Returns a shape that describes tensors of either shape: sizes that differ are unknown. Both shapes must have the same
// rank.
constexpr shape find_common_shape(const shape& a, const shape& b) {
  shape common = a;
  for (size_t i = 0; i < a.rank; ++i)
    if (a[i] != b[i]) common[i] = shape::unknown;
  return common;
}

// Used for arithmetic with sizes, which can't overflow in 128 bits. `saturate` converts the result to 64 bits.
using int128 = __int128;
constexpr int64_t saturate(int128 n) { return n > saturated_size ? saturated_size : static_cast<int64_t>(n); }

// Arithmetic with sizes that may be unknown. The result is unknown if an operand is.
constexpr int64_t add_sizes(int64_t a, int64_t b) { return a < 0 || b < 0 ? shape::unknown : saturate(int128{a} + b); }
constexpr int64_t multiply_sizes(int64_t a, int64_t b) {
  return a < 0 || b < 0 ? shape::unknown : saturate(int128{a} * b);
}

// Appends sizes to a shape, which must have at most 8 dimensions afterwards.
constexpr void append_sizes(shape& x, std::span<const int64_t> sizes) {
  for (int64_t n : sizes) x.add(n);
}

inline std::string axis_out_of_range_error(text name, int64_t axis, size_t rank) {
  return std::string(name) + " " + std::to_string(axis) + " lies outside the " + std::to_string(rank) + " dimensions";
}

inline std::string wrong_shape_error(text name, const shape& actual, text expected) {
  return std::string(name) + " is " + describe(actual) + ", not " + std::string(expected);
}

// Sets the bits in `marked_axes` of all axes in a list, or of all dimensions if the list is omitted. Returns an error
// if an axis is out of range or occurs twice. `name` is the name of the list in error messages.
shape_error check_and_mark_axes(text name, int_span axes, size_t rank, std::bitset<shape::capacity>& marked_axes);

}  // namespace shape_rules
}  // namespace QEF
