#include "kernels/sorting/sort_indices.h"

#include "kernels/sorting/order_key.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>
#include <utility>

namespace velt {
namespace {

// A key above the position that it came from: distinct, so that no sort has to be stable.
using entry = uint64_t;
constexpr entry make_entry(uint32_t key, size_t position) { return entry{key} << 32 | static_cast<uint32_t>(position); }
constexpr int32_t position_of(entry e) { return static_cast<int32_t>(static_cast<uint32_t>(e)); }

constexpr size_t short_row = 32;       // that many are sorted by comparisons in less time

struct sorted_row {
  int32_t* indices;
  ptrdiff_t stride;
  void write(size_t i, entry e) const { indices[static_cast<ptrdiff_t>(i) * stride] = position_of(e); }
};

// Digits of the keys from the lowest on; each pass keeps the order of equal ones. The code begins at a line of the
// cache: elsewhere its short loops may take half as long again while another thread shares the core.
template <unsigned Bits, unsigned Passes>
[[gnu::aligned(64)]] bool sort_by_digits(size_t n, entry* from, entry* to, const sorted_row& out) {
  constexpr size_t digits = size_t{1} << Bits;
  std::array<std::array<uint32_t, digits>, Passes> places{};
  const auto digit = [](entry e, unsigned pass) { return e >> (32 + pass * Bits) & (digits - 1); };
  for (size_t i = 0; i < n; ++i)
    for (unsigned pass = 0; pass < Passes; ++pass) ++places[pass][digit(from[i], pass)];
  for (unsigned pass = 0; pass < Passes; ++pass) {
    auto& place = places[pass];
    uint32_t sum = 0;
    for (uint32_t& p : place) sum += std::exchange(p, sum);
    if (pass + 1 == Passes) {
      for (size_t i = 0; i < n; ++i) out.write(place[digit(from[i], pass)]++, from[i]);
    } else {
      for (size_t i = 0; i < n; ++i) to[place[digit(from[i], pass)]++] = from[i];
      std::swap(from, to);
    }
  }
  return true;
}

template <class T>
bool sort_row(size_t n, const T* values, ptrdiff_t stride, const sorted_row& out, bool ascending) {
  entry few[short_row];
  std::unique_ptr<entry[]> many;
  if (n > short_row && !(many = std::unique_ptr<entry[]>(new (std::nothrow) entry[2 * n]))) return false;
  entry* const entries = many ? many.get() : few;
  for (size_t i = 0; i < n; ++i)
    entries[i] = make_entry(order_key(values[static_cast<ptrdiff_t>(i) * stride], ascending), i);
  const bool are_sorted = std::is_sorted(entries, entries + n);      // which any other row tells at once
  if (many && !are_sorted) {
    // Larger digits are fewer, but their places take longer to count.
    if (sizeof(T) == 4 && n > 1024) return sort_by_digits<11, 3>(n, entries, entries + n, out);
    return sort_by_digits<8, sizeof(T)>(n, entries, entries + n, out);
  }
  if (!are_sorted) std::sort(entries, entries + n);
  for (size_t i = 0; i < n; ++i) out.write(i, entries[i]);
  return true;
}

}  // namespace

bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending) {
  bool are_sorted = false;
  if (can_sort_indices(type))
    with_type(type, [&]<class T>(std::type_identity<T>) {
      if constexpr (sizeof(T) <= 4 && !std::is_same_v<T, boolean>)
        are_sorted = sort_row(n, static_cast<const T*>(values), stride, {indices, index_stride}, ascending);
    });
  return are_sorted;
}

}  // namespace velt
