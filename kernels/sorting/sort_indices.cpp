#include "kernels/sorting/sort_indices.h"

#include "foundation/call_memory.h"
#include "kernels/sorting/order_key.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <utility>

namespace velt {
namespace {

// An element to sort: its key in the upper 32 bits, and its position in the lower 32 bits. Since positions differ, no
// two entries are equal, and the sort needn't be stable.
using entry = uint64_t;
constexpr entry make_entry(uint32_t key, size_t position) { return entry{key} << 32 | static_cast<uint32_t>(position); }
constexpr int32_t position_of(entry e) { return static_cast<int32_t>(static_cast<uint32_t>(e)); }

// `sort_short_row` supports at most 64 elements, because it has a mask with a bit for each.
constexpr size_t max_short_row = 64;
// Returns the length up to which rows are sorted faster by comparing all pairs than by digits (measured). Small types
// have few digits.
template <class T> constexpr size_t max_compared_row() {
  if (sizeof(T) == 1) return 32;
  if (sizeof(T) == 2) return 48;
  return max_short_row;
}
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

// Writes the positions of up to `max_short_row` entries to `out`, in the order of their keys. The rank of an entry is
// the number of smaller keys, which are counted for 16 entries at a time.
void sort_short_row(size_t n, const entry* entries, const index_row& out) {
  alignas(16) int32_t keys[max_short_row] = {}, ranks[max_short_row];
  // The processor compares signed integers, so the highest bit of each key is flipped.
  for (size_t i = 0; i < n; ++i) keys[i] = static_cast<int32_t>(static_cast<uint32_t>(entries[i] >> 32) ^ 1u << 31);
  for (size_t i = 0; i < n; i += 16) {
    const __m128i* const group = reinterpret_cast<const __m128i*>(keys + i);
    __m128i counts[4] = {};
    for (size_t j = 0; j < n; ++j) {
      const __m128i key = _mm_set1_epi32(keys[j]);
      for (int k = 0; k < 4; ++k) counts[k] = _mm_sub_epi32(counts[k], _mm_cmplt_epi32(key, group[k]));
    }
    std::copy_n(counts, 4, reinterpret_cast<__m128i*>(ranks + i));
  }
  // Equal keys have the same rank, so each entry gets the next free one.
  uint64_t used_ranks = 0;
  for (size_t i = 0; i < n; ++i) {
    const int rank = ranks[i] + std::countr_one(used_ranks >> ranks[i]);
    used_ranks |= uint64_t{1} << rank;
    out.write_position(static_cast<size_t>(rank), entries[i]);
  }
}

// Writes the positions of n elements to `out`, in the order of the elements. Sorts entries that consist of a key and a
// position. The key is an unsigned integer that sorts like the element. Returns false if an allocation fails.
template <class T>
bool sort_row_indices(size_t n, const T* values, ptrdiff_t stride, const index_row& out, bool ascending) {
  entry short_row_entries[max_short_row];
  call_buffer<entry> long_row_entries;           // n entries, and a buffer of the same size for the radix sort
  entry* entries = short_row_entries;
  const bool is_long_row = n > max_compared_row<T>();
  if (is_long_row) {
    long_row_entries = allocate_call_buffer<entry>(2 * n, std::nothrow);
    if (!long_row_entries) return false;
    entries = long_row_entries.get();
  }
  for (size_t i = 0; i < n; ++i)
    entries[i] = make_entry(order_key(values[static_cast<ptrdiff_t>(i) * stride], ascending), i);

  // This check takes little time, because it stops at the first pair that isn't in order.
  if (std::is_sorted(entries, entries + n)) {
    for (size_t i = 0; i < n; ++i) out.write_position(i, entries[i]);
  } else if (!is_long_row) {
    sort_short_row(n, entries, out);
  } else {
    entry* const buffer = entries + n;
    // The template arguments are the number of bits of a digit, and the number of digits of a key.
    if (sizeof(T) == 4 && n > max_length_for_small_digits) radix_sort<11, 3>(n, entries, buffer, out);
    else radix_sort<8, sizeof(T)>(n, entries, buffer, out);
  }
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
