// Arithmetic that detects overflows. Sizes from callers and files must only be added and multiplied with these
// functions.
#pragma once

#include <concepts>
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

}  // namespace velt
