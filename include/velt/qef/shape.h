// Sizes of a tensor in row-major order: size[0] is the outermost, slowest dimension. All shape inference uses this
// type.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <stdexcept>

namespace QEF {

struct shape {
  static constexpr size_t capacity = 8;
  static constexpr int64_t unknown = -1;      // any negative size counts as unknown

  uint8_t rank = 0;
  std::array<int64_t, capacity> size{};

  constexpr shape() = default;
  // Throws std::invalid_argument for more than 8 sizes.
  constexpr shape(std::initializer_list<int64_t> sizes) : shape(of(sizes)) {}
  static constexpr shape of(const auto& sizes) {
    shape made;
    for (const auto n : sizes)
      if (!made.add(static_cast<int64_t>(n))) throw std::invalid_argument("a tensor has at most 8 dimensions");
    return made;
  }

  // Appends a dimension. Returns false if there are 8 already.
  constexpr bool add(int64_t n) {
    if (rank == capacity) return false;
    size[rank++] = n < 0 ? unknown : n;
    return true;
  }

  constexpr int64_t& operator[](size_t i) { return size[i]; }
  constexpr int64_t operator[](size_t i) const { return size[i]; }
  constexpr std::span<const int64_t> sizes() const { return {size.data(), rank}; }
  constexpr bool known() const {
    for (int64_t n : sizes())
      if (n < 0) return false;
    return true;
  }

  friend constexpr bool operator==(const shape& a, const shape& b) {
    if (a.rank != b.rank) return false;
    for (size_t i = 0; i < a.rank; ++i)
      if (a.size[i] != b.size[i] && (a.size[i] >= 0 || b.size[i] >= 0)) return false;
    return true;
  }
};

}  // namespace QEF
