#include "kernels/sorting/sort_indices.h"

#include "kernels/sorting/order_key.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>
#include <utility>

namespace velt {
namespace {

// An element to sort: its key in the upper 32 bits, and its position in the lower 32 bits. Since positions differ, no
// two entries are equal, and the sort needn't be stable.
using entry = uint64_t;
constexpr entry make_entry(uint32_t key, size_t position) { return entry{key} << 32 | static_cast<uint32_t>(position); }
constexpr int32_t position_of(entry e) { return static_cast<int32_t>(static_cast<uint32_t>(e)); }

// Rows up to this length are sorted faster by comparisons than by digits.
constexpr size_t max_short_row = 32;
// Up to this length, 32-bit keys are sorted faster by four digits of 8 bits than by three digits of 11 bits. Larger
// digits need fewer passes, but more counters.
constexpr size_t max_length_for_small_digits = 1024;

struct index_row {
  int32_t* indices;
  ptrdiff_t stride;
  void write_position(size_t i, entry e) const { indices[static_cast<ptrdiff_t>(i) * stride] = position_of(e); }
};

// Radix sort: sorts the entries by each digit of the keys, from the lowest digit to the highest. A digit has `Bits`
// bits, and a key has `Passes` digits. The key is in the upper 32 bits of an entry. `offsets` first counts how often
// each digit occurs, and then has the position of the next entry with this digit. The last pass writes the positions to
// `out`.
//
// The function is aligned to a cache line. Otherwise, its short loops may take up to 50 % longer while another thread
// uses the same core.
template <unsigned Bits, unsigned Passes>
[[gnu::aligned(64)]] void radix_sort(size_t n, entry* entries, entry* buffer, const index_row& out) {
  constexpr size_t bucket_count = size_t{1} << Bits;
  std::array<std::array<uint32_t, bucket_count>, Passes> offsets{};
  const auto digit_of = [](entry e, unsigned pass) { return e >> (32 + pass * Bits) & (bucket_count - 1); };
  for (size_t i = 0; i < n; ++i)
    for (unsigned pass = 0; pass < Passes; ++pass) ++offsets[pass][digit_of(entries[i], pass)];
  for (unsigned pass = 0; pass < Passes; ++pass) {
    auto& pass_offsets = offsets[pass];
    uint32_t sum = 0;
    for (uint32_t& offset : pass_offsets) sum += std::exchange(offset, sum);
    if (pass + 1 == Passes) {
      for (size_t i = 0; i < n; ++i) out.write_position(pass_offsets[digit_of(entries[i], pass)]++, entries[i]);
    } else {
      for (size_t i = 0; i < n; ++i) buffer[pass_offsets[digit_of(entries[i], pass)]++] = entries[i];
      std::swap(entries, buffer);
    }
  }
}

// Writes the positions of n elements to `out`, in the order of the elements. Sorts entries that consist of a key and a
// position. The key is an unsigned integer that sorts like the element. Returns false if an allocation fails.
template <class T>
bool sort_row_indices(size_t n, const T* values, ptrdiff_t stride, const index_row& out, bool ascending) {
  entry short_row_entries[max_short_row];
  std::unique_ptr<entry[]> long_row_entries;     // n entries, and a buffer of the same size for the radix sort
  entry* entries = short_row_entries;
  const bool is_long_row = n > max_short_row;
  if (is_long_row) {
    long_row_entries.reset(new (std::nothrow) entry[2 * n]);
    if (!long_row_entries) return false;
    entries = long_row_entries.get();
  }
  for (size_t i = 0; i < n; ++i)
    entries[i] = make_entry(order_key(values[static_cast<ptrdiff_t>(i) * stride], ascending), i);

  // This check takes little time, because it stops at the first pair that isn't in order.
  const bool is_presorted = std::is_sorted(entries, entries + n);
  if (is_long_row && !is_presorted) {
    entry* const buffer = entries + n;
    // The template arguments are the number of bits of a digit, and the number of digits of a key.
    if (sizeof(T) == 4 && n > max_length_for_small_digits) radix_sort<11, 3>(n, entries, buffer, out);
    else radix_sort<8, sizeof(T)>(n, entries, buffer, out);
    return true;
  }
  if (!is_presorted) std::sort(entries, entries + n);
  for (size_t i = 0; i < n; ++i) out.write_position(i, entries[i]);
  return true;
}

}  // namespace

bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending) {
  if (!can_sort_indices(type)) return false;
  const index_row out = {.indices = indices, .stride = index_stride};
  bool succeeded = false;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (sizeof(T) <= 4 && !std::is_same_v<T, boolean>)
      succeeded = sort_row_indices(n, static_cast<const T*>(values), stride, out, ascending);
  });
  return succeeded;
}

}  // namespace velt
