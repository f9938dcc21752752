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

// An element to sort: its key in the upper 32 bits, and its position in the lower 32 bits. Since positions differ, no
// two entries are equal, and the sort needn't be stable.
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

// Radix sort: sorts the elements by each digit of their keys, from the lowest digit to the highest. A digit has `Bits`
// bits, and a key has `Passes` digits. `offsets` first counts how often each digit occurs, and then has the position of
// the next element with this digit. The first pass creates the entries, and the last one writes their positions to
// `out`. Between them, `entries` and `buffer` take turns; both have space for n entries.
//
// The function is aligned to a cache line. Otherwise, its short loops may take up to 50 % longer while another thread
// uses the same core.
template <unsigned Bits, unsigned Passes>
[[gnu::aligned(64)]] void radix_sort(size_t n, const uint32_t* keys, entry* entries, entry* buffer,
                                     const index_row& out) {
  constexpr size_t bucket_count = size_t{1} << Bits;
  std::array<std::array<uint32_t, bucket_count>, Passes> offsets{};
  const auto digit_of = [](uint32_t key, unsigned pass) { return key >> pass * Bits & (bucket_count - 1); };
  for (size_t i = 0; i < n; ++i)
    for (unsigned pass = 0; pass < Passes; ++pass) ++offsets[pass][digit_of(keys[i], pass)];
  // Each sum waits for the previous one, so the sums of all passes are interleaved.
  uint32_t sums[Passes] = {};
  for (size_t bucket = 0; bucket < bucket_count; ++bucket)
    for (unsigned pass = 0; pass < Passes; ++pass) sums[pass] += std::exchange(offsets[pass][bucket], sums[pass]);

  const auto distribute = [&](unsigned pass, auto load_entry, auto store_entry) {
    uint32_t* const pass_offsets = offsets[pass].data();
    for (size_t i = 0; i < n; ++i) {
      const entry e = load_entry(i);
      store_entry(pass_offsets[digit_of(key_of(e), pass)]++, e);
    }
  };
  const auto create_entry = [=](size_t i) { return make_entry(keys[i], i); };
  const auto load_from = [](const entry* source) { return [=](size_t i) { return source[i]; }; };
  const auto store_to = [](entry* destination) { return [=](size_t i, entry e) { destination[i] = e; }; };
  const auto write_position = [=](size_t i, entry e) { out.write_position(i, position_of(e)); };
  if constexpr (Passes == 1) return distribute(0, create_entry, write_position);
  distribute(0, create_entry, store_to(entries));
  for (unsigned pass = 1; pass + 1 < Passes; ++pass) {
    distribute(pass, load_from(entries), store_to(buffer));
    std::swap(entries, buffer);
  }
  distribute(Passes - 1, load_from(entries), write_position);
}

// Stores the keys of n elements. `Stride` is a number, or an integral_constant if the stride is known at compile time.
template <class T, class Stride>
void compute_keys(size_t n, const T* values, Stride stride, bool ascending, uint32_t* keys) {
  for (size_t i = 0; i < n; ++i) keys[i] = order_key(values[static_cast<ptrdiff_t>(i) * stride], ascending);
}

// Writes the positions of n elements to `out`, in the order of the elements. Sorts their keys, which are unsigned
// integers in the same order. Returns false if an allocation fails.
template <class T>
bool sort_row_indices(size_t n, const T* values, ptrdiff_t stride, const index_row& out, bool ascending) {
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
    for (size_t i = 0; i < n; ++i) out.write_position(i, static_cast<int32_t>(i));
  } else if (!is_long_row) {
    int32_t ranks[max_ranked_keys + 7];
    select_kernels_for_cpu(key_rank_table).compute_ranks(n, keys, ranks);
    for (size_t i = 0; i < n; ++i) out.write_position(static_cast<size_t>(ranks[i]), static_cast<int32_t>(i));
  } else {
    entry *const entries = buffers.get(), *const buffer = entries + n;
    // The template arguments are the number of bits of a digit, and the number of digits of a key.
    if (sizeof(T) == 4 && n > max_length_for_small_digits) radix_sort<11, 3>(n, keys, entries, buffer, out);
    else radix_sort<8, sizeof(T)>(n, keys, entries, buffer, out);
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
