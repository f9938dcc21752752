// What the shape of an operator's result is, one function per operator (or per group of operators that share it).
// Parser, op classes and run-time shape routines all ask here.
//
// Every function takes the operands' shapes, then the numbers that shape the result, in the order in which
// docs/model-format.md lists the operator's parameters. It answers with an empty text and writes the result, or says
// what does not fit and leaves the result as it was. Unknown sizes fit everywhere; a size that depends on one is
// unknown. Where a comment says "declared", the result holds the wanted shape on entry and is checked.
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

// Stands for a number that is known only at run time.
inline constexpr int64_t at_run_time = std::numeric_limits<int64_t>::min();

// Whole numbers of any integer type as a caller holds them: known, known only at run time, or not given.
class ints {
 public:
  constexpr ints() = default;
  template <std::integral T> constexpr ints(const T* values, size_t count)
      : data_(values), size_(count), read_([](const void* data, size_t i) -> int64_t {
          return static_cast<int64_t>(static_cast<const T*>(data)[i]);
        }) {}
  template <class List> requires std::integral<typename List::value_type>
  constexpr ints(const List& values) : ints(values.data(), values.size()) {}
  static constexpr ints only_count(size_t count) {
    ints list;
    list.size_ = count;
    list.read_ = [](const void*, size_t) { return at_run_time; };
    return list;
  }

  constexpr bool given() const { return read_ != nullptr; }
  constexpr size_t size() const { return size_; }
  constexpr int64_t operator[](size_t i) const { return read_(data_, i); }

 private:
  const void* data_ = nullptr;
  size_t size_ = 0;
  int64_t (*read_)(const void*, size_t) = nullptr;
};

namespace shape_rules {

// What does not fit; empty, and false, when all is good.
struct problem : std::string {
  using std::string::string;
  problem(std::string text) : std::string(std::move(text)) {}
  explicit operator bool() const { return !empty(); }
};
using shapes = std::span<const shape>;
using text = std::string_view;

// The place of an axis that may count from the end; none when it lies outside the rank.
constexpr std::optional<size_t> find_axis(int64_t axis, size_t rank) {
  const int64_t at = axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
  return at >= 0 && at < static_cast<int64_t>(rank) ? std::optional<size_t>(at) : std::nullopt;
}

// The number of elements; negative when unknown, the largest number when it does not fit.
int64_t count(std::span<const int64_t> sizes);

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

}  // namespace shape_rules
}  // namespace QEF
