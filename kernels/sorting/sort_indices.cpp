#include "kernels/sorting/sort_indices.h"

#include "foundation/call_memory.h"
#include "kernels/sorting/key_ranks.h"
#include "kernels/sorting/order_key.h"

#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <utility>

namespace velt {
namespace {

// An element to sort: its key in the upper 32 bits, and its position in the lower 32 bits. Entries are sorted by key.
// Equal keys keep their order, so unsorted entries have to be in the order of their positions.
using entry = uint64_t;
constexpr entry make_entry(uint32_t key, size_t position) { return entry{key} << 32 | static_cast<uint32_t>(position); }
constexpr uint32_t key_of(entry e) { return static_cast<uint32_t>(e >> 32); }
constexpr int32_t position_of(entry e) { return static_cast<int32_t>(static_cast<uint32_t>(e)); }

// Returns the length up to which rows are sorted faster by comparing all pairs than by digits (measured). Small types
// have few digits.
template <class T> constexpr size_t max_compared_row() {
  if (sizeof(T) == 1) return 32;
  if (sizeof(T) == 2) return 64;
  return max_ranked_keys;
}
// Up to this length, 32-bit keys are sorted faster by four digits of 8 bits than by three digits of 11 bits. Larger
// digits need fewer passes, but more counters.
constexpr size_t max_length_for_small_digits = 1024;

struct index_row {
  int32_t* indices;
  ptrdiff_t stride;
  void write_position(size_t i, int32_t position) const { indices[static_cast<ptrdiff_t>(i) * stride] = position; }
};

// The entries of all elements, which are created from their keys, and entries in memory.
struct created_entries {
  const uint32_t* keys;
  entry operator[](size_t i) const { return make_entry(keys[i], i); }
};
using stored_entries = const entry*;

// Radix sort: sorts the elements by each digit of their keys, from the lowest digit to the highest. A digit has `Bits`
// bits, and a key has `Passes` digits. `offsets` first counts how often each digit occurs, and then has the position of
// the next element with this digit. The first pass reads `unsorted`, which may be in `buffer`, and the last one writes
// the positions of the entries to `out`. Between them, `entries` and `buffer` take turns; both have space for n
// entries.
//
// The function is aligned to a cache line, and not inlined. Otherwise, its short loops may take up to 50 % longer while
// another thread uses the same core.
template <unsigned Bits, unsigned Passes, class Entries>
[[gnu::noinline, gnu::aligned(64)]] void radix_sort(size_t n, Entries unsorted, entry* entries, entry* buffer,
                                                    const index_row& out) {
  constexpr size_t bucket_count = size_t{1} << Bits;
  std::array<std::array<uint32_t, bucket_count>, Passes> offsets{};
  const auto digit_of = [](uint32_t key, unsigned pass) { return key >> pass * Bits & (bucket_count - 1); };
  for (size_t i = 0; i < n; ++i)
    for (unsigned pass = 0; pass < Passes; ++pass) ++offsets[pass][digit_of(key_of(unsorted[i]), pass)];
  // Each sum waits for the previous one, so the sums of all passes are interleaved.
  uint32_t sums[Passes] = {};
  for (size_t bucket = 0; bucket < bucket_count; ++bucket)
    for (unsigned pass = 0; pass < Passes; ++pass) sums[pass] += std::exchange(offsets[pass][bucket], sums[pass]);

  const auto distribute = [&](unsigned pass, auto source, auto store_entry) {
    uint32_t* const pass_offsets = offsets[pass].data();
    for (size_t i = 0; i < n; ++i) {
      const entry e = source[i];
      store_entry(pass_offsets[digit_of(key_of(e), pass)]++, e);
    }
  };
  const auto store_to = [](entry* destination) { return [=](size_t i, entry e) { destination[i] = e; }; };
  const auto write_position = [=](size_t i, entry e) { out.write_position(i, position_of(e)); };
  if constexpr (Passes == 1) return distribute(0, unsorted, write_position);
  distribute(0, unsorted, store_to(entries));
  for (unsigned pass = 1; pass + 1 < Passes; ++pass) {
    distribute(pass, stored_entries(entries), store_to(buffer));
    std::swap(entries, buffer);
  }
  distribute(Passes - 1, stored_entries(entries), write_position);
}

// Stores the keys of n elements. `Stride` is a number, or an integral_constant if the stride is known at compile time.
template <class T, class Stride>
void compute_keys(size_t n, const T* values, Stride stride, bool ascending, uint32_t* keys) {
  for (size_t i = 0; i < n; ++i) keys[i] = order_key(values[static_cast<ptrdiff_t>(i) * stride], ascending);
}

// Sorts n entries with keys of `KeyBytes` bytes: see radix_sort.
template <size_t KeyBytes, class Entries>
void sort_entries(size_t n, Entries unsorted, entry* entries, entry* buffer, const index_row& out) {
  // The template arguments are the number of bits of a digit, and the number of digits of a key.
  if (KeyBytes == 4 && n > max_length_for_small_digits) radix_sort<11, 3>(n, unsorted, entries, buffer, out);
  else radix_sort<8, KeyBytes>(n, unsorted, entries, buffer, out);
}

// Selects elements that include the first `result_count` in sorted order, and stores their entries. Returns their
// number, or 0 if this takes longer than it saves.
//
// Sorts a sample of the elements, and selects all elements up to one of them. The first results are expected to end at
// a lower rank of the sample. If there are more of them after all, which is rare, returns 0, too.
size_t select_first_entries(size_t n, size_t result_count, const uint32_t* keys, entry* selected) {
  constexpr size_t sample_size = max_ranked_keys, safety_margin = 8;
  constexpr size_t min_length = 384, max_limit_rank = sample_size / 2;         // measured
  if (n < min_length) return 0;

  const size_t limit_rank = result_count * sample_size / n + safety_margin;
  if (limit_rank > max_limit_rank) return 0;
  const auto sample_position = [=](size_t i) { return i * n / sample_size; };
  uint32_t sample[sample_size];
  int32_t ranks[sample_size + 7];
  for (size_t i = 0; i < sample_size; ++i) sample[i] = keys[sample_position(i)];
  select_kernels_for_cpu(key_rank_table).compute_ranks(sample_size, sample, ranks);
  const auto limit_index =
      static_cast<size_t>(std::find(ranks, ranks + sample_size, static_cast<int32_t>(limit_rank)) - ranks);
  // The limit includes the position: if many keys are equal, such as zeros after a ReLU, only the first ones are
  // selected.
  const entry limit = make_entry(sample[limit_index], sample_position(limit_index));

  // Branches would be hard to predict. So each entry is stored, and the next one overwrites it if it isn't selected.
  size_t count = 0;
  for (size_t i = 0; i < n; ++i) {
    const entry e = make_entry(keys[i], i);
    selected[count] = e;
    count += e <= limit ? 1 : 0;
  }
  return count >= result_count ? count : 0;
}

// Writes the positions of n elements to `out`, in the order of the elements. Sorts their keys, which are unsigned
// integers in the same order. Only the first `result_count` positions are valid. Returns false if an allocation fails.
template <class T>
bool sort_row_indices(size_t n, size_t result_count, const T* values, ptrdiff_t stride, const index_row& out,
                      bool ascending) {
  uint32_t short_row_keys[max_ranked_keys];
  call_buffer<entry> buffers;                    // for long rows: n entries twice, and n keys
  uint32_t* keys = short_row_keys;
  const bool is_long_row = n > max_compared_row<T>();
  if (is_long_row) {
    buffers = allocate_call_buffer<entry>(2 * n + (n + 1) / 2, std::nothrow);
    if (!buffers) return false;
    keys = reinterpret_cast<uint32_t*>(buffers.get() + 2 * n);
  }
  if (stride == 1) compute_keys(n, values, std::integral_constant<ptrdiff_t, 1>(), ascending, keys);
  else compute_keys(n, values, stride, ascending, keys);

  // This check takes little time, because it stops at the first pair that isn't in order.
  if (std::is_sorted(keys, keys + n)) {
    for (size_t i = 0; i < result_count; ++i) out.write_position(i, static_cast<int32_t>(i));
  } else if (!is_long_row) {
    int32_t ranks[max_ranked_keys + 7];
    select_kernels_for_cpu(key_rank_table).compute_ranks(n, keys, ranks);
    for (size_t i = 0; i < n; ++i) out.write_position(static_cast<size_t>(ranks[i]), static_cast<int32_t>(i));
  } else {
    entry *const entries = buffers.get(), *const buffer = entries + n;
    // Keys of a single digit are sorted as fast as they are selected.
    const size_t selected_count = sizeof(T) > 1 ? select_first_entries(n, result_count, keys, buffer) : 0;
    if (selected_count > 0) sort_entries<sizeof(T)>(selected_count, stored_entries(buffer), entries, buffer, out);
    else sort_entries<sizeof(T)>(n, created_entries{keys}, entries, buffer, out);
  }
  return true;
}

}  // namespace

static bool sort_row(VELTDataType type, size_t n, size_t result_count, const void* values, ptrdiff_t stride,
                     const index_row& out, bool ascending) {
  if (!can_sort_indices(type)) return false;
  bool succeeded = false;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (sizeof(T) <= 4 && !std::is_same_v<T, boolean>)
      succeeded = sort_row_indices(n, result_count, static_cast<const T*>(values), stride, out, ascending);
  });
  return succeeded;
}

bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending) {
  return sort_row(type, n, n, values, stride, {.indices = indices, .stride = index_stride}, ascending);
}

bool sort_first_indices(VELTDataType type, size_t n, size_t result_count, const void* values, ptrdiff_t stride,
                        int32_t* indices, bool ascending) {
  return sort_row(type, n, result_count, values, stride, {.indices = indices, .stride = 1}, ascending);
}

}  // namespace velt
