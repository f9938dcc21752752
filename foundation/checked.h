// Arithmetic for sizes: sums and products that detect overflows, and functions that round up. Sizes from callers and
// files must only be added and multiplied with the functions named `checked_...`.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <type_traits>

namespace velt {

// These functions return the exact result, or nullopt after an overflow. If an argument is nullopt, the result is
// nullopt, so that calls can be nested.
template <std::integral T> constexpr std::optional<T> checked_mul(T a, T b) {
  T result;
  if (__builtin_mul_overflow(a, b, &result)) return std::nullopt;
  return result;
}

template <std::integral T>
constexpr std::optional<T> checked_mul(std::optional<T> a, std::optional<std::type_identity_t<T>> b) {
  return a && b ? checked_mul(*a, *b) : std::nullopt;
}

template <std::integral T> constexpr std::optional<T> checked_add(T a, T b) {
  T result;
  if (__builtin_add_overflow(a, b, &result)) return std::nullopt;
  return result;
}
template <std::integral T>
constexpr std::optional<T> checked_add(std::optional<T> a, std::optional<std::type_identity_t<T>> b) {
  return a && b ? checked_add(*a, *b) : std::nullopt;
}

// Rounds x up to a multiple of `alignment`, which is a power of two.
template <std::unsigned_integral T> constexpr T align_up(T x, T alignment) {
  return (x + alignment - 1) & ~(alignment - 1);
}
// Rounds x up to a multiple of any `alignment`, where 0 counts as 1. Returns nullopt after an overflow.
constexpr std::optional<uint64_t> checked_align_up(uint64_t x, uint64_t alignment) {
  alignment = std::max<uint64_t>(alignment, 1);
  const std::optional<uint64_t> end = checked_add(x, alignment - 1);
  if (!end) return std::nullopt;
  return *end / alignment * alignment;
}
// Rounds x up to a multiple of any number. The result must not overflow.
template <std::integral T> constexpr T round_up(T x, std::type_identity_t<T> multiple) {
  return (x + multiple - 1) / multiple * multiple;
}

// Returns n / divisor, rounded up, for n > 0.
constexpr size_t ceil_div(size_t n, size_t divisor) { return n <= divisor ? 1 : (n + divisor - 1) / divisor; }
// Returns the same for signed numbers, of which n may also be 0 or negative. This can't overflow.
template <std::signed_integral T> constexpr T ceil_div(T n, std::type_identity_t<T> divisor) {
  const bool is_rounded_down = n % divisor > 0;
  return is_rounded_down ? n / divisor + 1 : n / divisor;
}

}  // namespace velt
