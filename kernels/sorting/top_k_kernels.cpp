// Top-k kernels. The threshold is the worst of the k best elements so far, and few of the remaining elements are
// better. So 32 elements at a time are compared with the threshold, and only examined one by one if any of them is
// better.
#include "kernels/sorting/top_k_kernels.h"

#include "kernels/simd/element_lanes.h"
#include "kernels/sorting/order_key.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

// For k below this limit, the best elements are kept in a sorted list, into which better ones are inserted. From this
// limit on, candidates are collected in a buffer, which is partitioned when it is full.
constexpr size_t max_insertion_results = 50;

template <class T> auto to_comparable(T x) {
  if constexpr (std::integral<T>) return static_cast<int32_t>(x);
  else return to_float(x);
}

// Whether the candidate isn't better than a selected element. Always false if one of them is a NaN. For vectors, the
// result is a mask.
template <bool ascending, class V> auto ranks_behind(V candidate, V selected) {
  return ascending ? candidate >= selected : selected >= candidate;
}

template <class T> using simd_half = std::conditional_t<std::is_same_v<T, half>, f16, b16>;
template <class T> using simd_element = std::conditional_t<std::is_same_v<T, float>, f32, simd_half<T>>;

constexpr size_t block_size = 32;
constexpr int all_lanes = 0xff;                  // result of `mask_bits` if a condition holds in all eight lanes

// Whether none of the next `block_size` elements is better than the threshold, which is the worst of the k best
// elements so far. False if one of them is a NaN.
template <bool ascending, class T, class V> bool all_rank_behind_threshold(const T* elements, V threshold) {
  if constexpr (std::integral<T>) {
    int has_candidate = 0;
    for (size_t i = 0; i < block_size; ++i)
      has_candidate |= ascending ? elements[i] < threshold : elements[i] > threshold;
    return !has_candidate;
  } else {
    using element = simd_element<T>;
    const lanes limit(threshold);
    lanes are_behind = ranks_behind<ascending>(element::load(elements), limit);
    for (size_t i = 8; i < block_size; i += 8)
      are_behind = are_behind & ranks_behind<ascending>(element::load(elements + i), limit);
    return mask_bits(are_behind) == all_lanes;
  }
}

// Calls visit(position, x) for each element x from `begin` on that is better than threshold(), the worst of the k best
// elements so far, or is a NaN. Contiguous elements are compared in blocks of 32, since few of them are better. If
// `visit` returns false, the loop ends, and the function returns false.
template <bool ascending, class T, class Threshold, class Visit>
bool for_each_candidate(const top_k_column& args, size_t begin, Threshold&& threshold, Visit&& visit) {
  const T* const column = static_cast<const T*>(args.first_element);
  for (size_t position = begin; position < args.n;) {
    const bool is_contiguous_block = args.stride == 1 && args.n - position >= block_size;
    if (is_contiguous_block && all_rank_behind_threshold<ascending>(column + position, threshold())) {
      position += block_size;
      continue;
    }
    const size_t end = std::min(args.n, position + block_size);
    for (; position < end; ++position) {
      const auto x = to_comparable(column[static_cast<ptrdiff_t>(position) * args.stride]);
      if (!ranks_behind<ascending>(x, threshold()) && !visit(position, x)) return false;
    }
  }
  return true;
}

// Finds the k best elements of a column: the smallest if `ascending` is true, and else the largest. Keeps the best
// elements so far in a sorted list, and inserts each better one. The scratch memory has room for k + 1 entries, of
// which the last one drops out.
template <class T, bool ascending> void select_by_insertion(const top_k_column& args) {
  using comparable = decltype(to_comparable(T{}));
  struct entry { comparable x; uint32_t position; };
  entry* const entries = static_cast<entry*>(args.scratch);
  // Inserts an element before `end`, where the list ended so far.
  const auto insert = [&](size_t end, size_t position, comparable x) {
    size_t i = end;
    for (; i > 0 && !ranks_behind<ascending>(x, entries[i - 1].x); --i) entries[i] = entries[i - 1];
    entries[i] = {.x = x, .position = static_cast<uint32_t>(position)};
  };
  const T* const column = static_cast<const T*>(args.first_element);
  for (size_t position = 0; position < args.k; ++position)
    insert(position, position, to_comparable(column[static_cast<ptrdiff_t>(position) * args.stride]));
  const auto worst_selected = [&] { return entries[args.k - 1].x; };
  for_each_candidate<ascending, T>(args, args.k, worst_selected, [&](size_t position, comparable x) {
    insert(args.k, position, x);
    return true;
  });
  for (size_t i = 0; i < args.k; ++i) args.positions[i] = entries[i].position;
}

// The candidates for the k best elements of a column. When the buffer contains 2 * k candidates, the worse half is
// removed.
template <class T, bool ascending> class candidate_buffer {
 public:
  explicit candidate_buffer(const top_k_column& args, size_t column = 0)
      : first_(static_cast<const T*>(args.first_element) + column), stride_(args.stride), k_(args.k),
        candidates_(static_cast<uint64_t*>(args.scratch) + 2 * args.k * column) {}

  // Returns the worst of the k best elements so far. Only valid after the buffer has been full once.
  auto threshold() const { return threshold_; }
  // Adds the element at `position`. Returns false if it is a NaN, whose rank would depend on the elements before it.
  bool add_candidate(size_t position) {
    const T x = load_element(position);
    if constexpr (!std::integral<T>)
      if (to_comparable(x) != to_comparable(x)) return false;
    candidates_[count_++] = uint64_t{order_key(x, ascending)} << 32 | static_cast<uint32_t>(position);
    if (count_ == 2 * k_) remove_worse_half();
    return true;
  }
  void write_best_positions(uint32_t* positions, size_t stride) {
    if (count_ > k_) std::nth_element(candidates_, candidates_ + k_, candidates_ + count_);
    std::sort(candidates_, candidates_ + k_);
    for (size_t i = 0; i < k_; ++i) positions[i * stride] = static_cast<uint32_t>(candidates_[i]);
  }
  // Returns whether any of the k best elements is 0 or -0. Only valid after `write_best_positions`.
  bool has_selected_zero() const {
    const uint64_t zero_key = order_key(T{}, ascending);
    const uint64_t* const first_zero = std::lower_bound(candidates_, candidates_ + k_, zero_key << 32);
    return first_zero != candidates_ + k_ && *first_zero >> 32 == zero_key;
  }

 private:
  T load_element(size_t position) const { return first_[static_cast<ptrdiff_t>(position) * stride_]; }
  void remove_worse_half() {
    std::nth_element(candidates_, candidates_ + k_ - 1, candidates_ + count_);
    count_ = k_;
    const auto position_of_worst = static_cast<uint32_t>(candidates_[k_ - 1]);
    threshold_ = to_comparable(load_element(position_of_worst));
  }

  const T* first_;
  ptrdiff_t stride_;
  size_t k_, count_ = 0;
  uint64_t* candidates_;         // the key of each element in the upper 32 bits, and its position in the lower 32 bits
  decltype(to_comparable(T{})) threshold_{};
};

// Finds the k largest elements of a column, or the k smallest if `ascending` is true, with a buffer of candidates.
// Returns false if the column contains a NaN.
template <class T, bool ascending> bool select_by_partition(const top_k_column& args) {
  candidate_buffer<T, ascending> candidates(args);
  const size_t initial_count = std::min(args.n, 2 * args.k);
  for (size_t position = 0; position < initial_count; ++position)
    if (!candidates.add_candidate(position)) return false;
  const auto threshold = [&] { return candidates.threshold(); };
  const auto add_candidate = [&](size_t position, auto) { return candidates.add_candidate(position); };
  if (!for_each_candidate<ascending, T>(args, initial_count, threshold, add_candidate)) return false;
  constexpr size_t packed_stride = 1;
  candidates.write_best_positions(args.positions, packed_stride);
  return true;
}

// Returns a bit mask of the columns in which the element of this row is better than the column's threshold, or is a
// NaN.
template <bool ascending, class T, class V> unsigned find_candidate_columns(const T* row, const V* thresholds) {
  if constexpr (std::integral<T>) {
    unsigned candidates = 0;
    for (unsigned c = 0; c < 8; ++c)
      candidates |= unsigned{ascending ? row[c] < thresholds[c] : row[c] > thresholds[c]} << c;
    return candidates;
  } else {
    const lanes are_behind = ranks_behind<ascending>(simd_element<T>::load(row), lanes::load(thresholds));
    return all_lanes & ~static_cast<unsigned>(mask_bits(are_behind));
  }
}

// Returns whether one of eight adjacent columns contains -0.
template <class T> bool contain_negative_zero(const top_k_column& args) {
  using word = uint_of_size<sizeof(T)>;
  constexpr word negative_zero = word{1} << (8 * sizeof(T) - 1);
  const word* row = static_cast<const word*>(args.first_element);
  word is_found[8] = {};                          // one for each column, so that the compiler vectorizes the loop
  for (size_t r = 0; r < args.n; ++r, row += args.stride)
    for (size_t column = 0; column < 8; ++column) is_found[column] |= row[column] == negative_zero;
  return std::ranges::any_of(is_found, [](word found) { return found != 0; });
}

// Finds the k best elements of eight adjacent columns, with a buffer of candidates for each column. A buffer holds
// 2 * k candidates. When it is full, the worse half is removed, and the worst of the others becomes the threshold: only
// better elements are added from then on. Returns false if a column contains a NaN.
//
// Equal elements keep their order. If `ascending` is true, `select_eight_by_insertion` may exchange them. This makes no
// difference if only the values are needed, except for the signs of zeros. So if some results are 0, and a column
// contains -0, returns false, too.
template <class T, bool ascending> bool select_eight_by_partition(const top_k_column& args) {
  using column_buffer = candidate_buffer<T, ascending>;
  column_buffer column_buffers[8] = {column_buffer(args, 0), column_buffer(args, 1), column_buffer(args, 2),
                                     column_buffer(args, 3), column_buffer(args, 4), column_buffer(args, 5),
                                     column_buffer(args, 6), column_buffer(args, 7)};
  decltype(to_comparable(T{})) thresholds[8];
  const auto add_to_column = [&](size_t column, size_t position) {
    const bool is_number = column_buffers[column].add_candidate(position);
    thresholds[column] = column_buffers[column].threshold();
    return is_number;
  };
  // There is no threshold until the buffers have been full once, with 2 * k candidates.
  const size_t initial_count = std::min(args.n, 2 * args.k);
  for (size_t position = 0; position < initial_count; ++position)
    for (size_t column = 0; column < 8; ++column)
      if (!add_to_column(column, position)) return false;
  const T* row = static_cast<const T*>(args.first_element) + static_cast<ptrdiff_t>(initial_count) * args.stride;
  for (size_t position = initial_count; position < args.n; ++position, row += args.stride) {
    unsigned candidate_columns = find_candidate_columns<ascending>(row, thresholds);
    while (candidate_columns != 0) {
      const auto column = static_cast<size_t>(std::countr_zero(candidate_columns));
      if (!add_to_column(column, position)) return false;
      candidate_columns &= candidate_columns - 1;   // clears the bit of this column
    }
  }
  for (size_t column = 0; column < 8; ++column) column_buffers[column].write_best_positions(args.positions + column, 8);
  if constexpr (ascending && !std::integral<T>) {
    const bool has_zero = std::ranges::any_of(column_buffers, &column_buffer::has_selected_zero);
    return !has_zero || !contain_negative_zero<T>(args);
  }
  return true;
}

template <class T, bool ascending> void search_column(const top_k_column& args) {
  if (args.k >= max_insertion_results && select_by_partition<T, ascending>(args)) return;
  select_by_insertion<T, ascending>(args);
}

int_lanes to_int_mask(lanes mask) { return bits_of(mask); }
int_lanes to_int_mask(int_lanes mask) { return mask; }

template <class T> auto load_eight_elements(const T* row) {
  if constexpr (std::integral<T>) {
    int32_t values[8];
    std::copy_n(row, 8, values);
    return int_lanes::load(values);
  } else {
    return simd_element<T>::load(row);
  }
}

// Finds the k best elements of eight adjacent columns: the smallest if `ascending` is true, and else the largest. Keeps
// a sorted list for each column, with one column per lane: values[i] has entry i of all lists, and positions[i] the
// rows from which these elements come. The lists have k + 1 entries, of which the last one drops out.
//
// Inserts each row of eight elements from the end of the lists: exchanges them with the previous entries where they are
// better, until this applies to none of the columns.
//
// If `ascending` is true, equal elements aren't always in the order of their positions: while another column still
// needs exchanges, an element also passes entries that are equal to it. This order is part of the results.
template <class T, bool ascending> void select_eight_by_insertion(const top_k_column& args) {
  using row_lanes = decltype(load_eight_elements<T>(nullptr));
  using value = std::conditional_t<std::integral<T>, int32_t, float>;
  struct value_row { value x[8]; };
  struct position_row { int32_t x[8]; };
  value_row* const values = static_cast<value_row*>(args.scratch);
  position_row* const positions = reinterpret_cast<position_row*>(values + args.k + 1);
  const T* in_row = static_cast<const T*>(args.first_element);
  for (size_t r = 0; r < args.n; ++r, in_row += args.stride) {
    size_t i = std::min(r, args.k);
    row_lanes x = load_eight_elements(in_row);
    int_lanes position(static_cast<int32_t>(r));
    for (; i > 0; --i) {
      const row_lanes previous = row_lanes::load(values[i - 1].x);
      const row_lanes is_ordered = ranks_behind<ascending>(x, previous);
      if (mask_bits(from_bits(to_int_mask(is_ordered))) == all_lanes) break;
      // The element that comes last is stored in entry i. The other one becomes x, and goes on to entry i - 1. In a
      // column whose new element has found its place, x is the previous entry from then on, and is stored where it was.
      const row_lanes keeps_previous = ascending ? previous < x : is_ordered;
      const int_lanes previous_position = int_lanes::load(positions[i - 1].x);
      const int_lanes keeps_position = to_int_mask(keeps_previous);
      select(keeps_previous, x, previous).store(values[i].x);
      select(keeps_position, position, previous_position).store(positions[i].x);
      x = select(keeps_previous, previous, x);
      position = select(keeps_position, previous_position, position);
    }
    x.store(values[i].x);
    position.store(positions[i].x);
  }
  std::memcpy(args.positions, positions, args.k * sizeof(position_row));
}

// Whether `select_eight_by_partition` has the required results, and is faster than `select_eight_by_insertion`. In
// ascending order, the partition only finds the same values, not the same positions. If it returns false because of
// zeros, both functions run, so the limits are higher. All limits are measured.
template <bool ascending> bool should_partition_eight(const top_k_column& args) {
  if (!ascending) return args.k >= max_insertion_results;
  constexpr size_t min_results = 128, min_length = 512;
  return !args.are_indices_needed && args.k >= min_results && args.n >= min_length;
}

template <class T, bool ascending> void search_eight_columns(const top_k_column& args) {
  // The attribute keeps the code for many results apart from the short loop for few results, which took up to 12 %
  // longer without it.
  if (should_partition_eight<ascending>(args)) [[unlikely]]
    if (select_eight_by_partition<T, ascending>(args)) return;
  select_eight_by_insertion<T, ascending>(args);
}

template <class T>
constexpr top_k_kernels kernels_for_type[2] = {
    {.search_column = search_column<T, false>, .search_eight_columns = search_eight_columns<T, false>},
    {.search_column = search_column<T, true>, .search_eight_columns = search_eight_columns<T, true>}};

template <class... T> constexpr top_k_table make_table(type_list<T...>) {
  return {{{kernels_for_type<T>[0], kernels_for_type<T>[1]}...}};
}

}  // namespace

constinit const top_k_table top_k_kernel_table = make_table(top_k_types{});

}  // namespace velt::VELT_ISA
