// A column is read once. Nearly all of its elements lose to the last of the best so far: neighbours are compared with
// that one together, and only those that may enter are looked at singly.
#include "kernels/sorting/top_k_kernels.h"

#include "kernels/simd/element_lanes.h"
#include "kernels/sorting/order_key.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

// So many results at most are kept in order while a column is read. For more, candidates are collected first, and the
// best of them found now and then.
constexpr size_t most_listed = 50;

template <class T> auto comparable(T x) {
  if constexpr (std::integral<T>) return static_cast<int32_t>(x);
  else return to_float(x);
}

// Whether a new element stays behind one of the best so far. A NaN never does.
template <bool ascending, class V> bool stays_behind(V next, V ahead) {
  return ascending ? next >= ahead : ahead >= next;
}

template <class T> using sixteen_bits_of = std::conditional_t<std::is_same_v<T, half>, f16, b16>;
template <class T> using element_of = std::conditional_t<std::is_same_v<T, float>, f32, sixteen_bits_of<T>>;

constexpr size_t group = 32;

template <bool ascending, class T, class V> bool all_stay_behind(const T* p, V last) {
  if constexpr (std::integral<T>) {
    int entering = 0;
    for (size_t i = 0; i < group; ++i) entering |= ascending ? p[i] < last : p[i] > last;
    return !entering;
  } else {
    using element = element_of<T>;
    const lanes limit(last);
    lanes behind = ascending ? element::load(p) >= limit : limit >= element::load(p);
    for (size_t i = 8; i < group; i += 8)
      behind = behind & (ascending ? element::load(p + i) >= limit : limit >= element::load(p + i));
    return mask_bits(behind) == 0xff;
  }
}

// Calls enter(r, x) for the elements from `begin` on that don't stay behind last(), in order, until it answers false.
template <bool ascending, class T, class Last, class Enter>
bool for_each_entering(const top_k_column& of, size_t begin, Last&& last, Enter&& enter) {
  const T* const column = static_cast<const T*>(of.first);
  for (size_t r = begin; r < of.n;) {
    if (of.stride == 1 && of.n - r >= group && all_stay_behind<ascending>(column + r, last())) {
      r += group;
      continue;
    }
    for (const size_t end = std::min(of.n, r + group); r < end; ++r) {
      const auto x = comparable(column[static_cast<ptrdiff_t>(r) * of.stride]);
      if (!stays_behind<ascending>(x, last()) && !enter(r, x)) return false;
    }
  }
  return true;
}

// Keeps the best in order: a new one moves up until it stays behind another.
template <class T, bool ascending> void list_best(const top_k_column& of) {
  using value = decltype(comparable(T{}));
  struct slot { value x; uint32_t position; };
  slot* const list = static_cast<slot*>(of.memory);
  const auto insert = [&](size_t place, size_t r, value x) {
    for (; place > 0 && !stays_behind<ascending>(x, list[place - 1].x); --place) list[place] = list[place - 1];
    list[place] = {x, static_cast<uint32_t>(r)};
    return true;
  };
  for (size_t r = 0; r < of.wanted; ++r)
    insert(r, r, comparable(static_cast<const T*>(of.first)[static_cast<ptrdiff_t>(r) * of.stride]));
  for_each_entering<ascending, T>(
      of, of.wanted, [&] { return list[of.wanted - 1].x; }, [&](size_t r, value x) { return insert(of.wanted, r, x); });
  for (size_t i = 0; i < of.wanted; ++i) of.best[i] = list[i].position;
}

// What may be among the best of a column. The worse half is dropped when there are twice as many as wanted.
template <class T, bool ascending> class candidate_list {
 public:
  explicit candidate_list(const top_k_column& of, size_t column = 0)
      : first_(static_cast<const T*>(of.first) + column), stride_(of.stride), wanted_(of.wanted),
        list_(static_cast<uint64_t*>(of.memory) + 2 * of.wanted * column) {}

  auto last() const { return last_; }            // of the best, once there was one to drop
  // False for a NaN, whose place depends on what came before it.
  bool add(size_t r) {
    const T x = at(r);
    if constexpr (!std::integral<T>)
      if (comparable(x) != comparable(x)) return false;
    list_[count_++] = uint64_t{order_key(x, ascending)} << 32 | static_cast<uint32_t>(r);
    if (count_ < 2 * wanted_) return true;
    std::nth_element(list_, list_ + wanted_ - 1, list_ + count_);
    count_ = wanted_;
    last_ = comparable(at(static_cast<uint32_t>(list_[wanted_ - 1])));
    return true;
  }
  void write_best(uint32_t* best, size_t step) {
    if (count_ > wanted_) std::nth_element(list_, list_ + wanted_, list_ + count_);
    std::sort(list_, list_ + wanted_);
    for (size_t i = 0; i < wanted_; ++i) best[i * step] = static_cast<uint32_t>(list_[i]);
  }

 private:
  T at(size_t r) const { return first_[static_cast<ptrdiff_t>(r) * stride_]; }

  const T* first_;
  ptrdiff_t stride_;
  size_t wanted_, count_ = 0;
  uint64_t* list_;
  decltype(comparable(T{})) last_{};
};

// False as soon as there is a NaN.
template <class T, bool ascending> bool collect_best(const top_k_column& of) {
  candidate_list<T, ascending> list(of);
  const size_t first = std::min(of.n, 2 * of.wanted);
  for (size_t r = 0; r < first; ++r)
    if (!list.add(r)) return false;
  const auto last = [&] { return list.last(); };
  if (!for_each_entering<ascending, T>(of, first, last, [&](size_t r, auto) { return list.add(r); })) return false;
  list.write_best(of.best, 1);
  return true;
}

// Those of eight neighbours that don't stay behind `last`, as bits.
template <class T, class V> unsigned find_entering(const T* row, const V* last) {
  if constexpr (std::integral<T>) {
    unsigned entering = 0;
    for (unsigned c = 0; c < 8; ++c) entering |= unsigned{row[c] > last[c]} << c;
    return entering;
  } else {
    return 0xff & ~static_cast<unsigned>(mask_bits(lanes::load(last) >= element_of<T>::load(row)));
  }
}

// The same for the largest of eight columns side by side.
template <class T> bool collect_eight_columns(const top_k_column& of) {
  using list = candidate_list<T, false>;
  list lists[8] = {list(of, 0), list(of, 1), list(of, 2), list(of, 3),
                   list(of, 4), list(of, 5), list(of, 6), list(of, 7)};
  decltype(comparable(T{})) last[8];
  const auto add = [&](size_t c, size_t r) {
    const bool is_number = lists[c].add(r);
    last[c] = lists[c].last();
    return is_number;
  };
  const size_t first = std::min(of.n, 2 * of.wanted);
  for (size_t r = 0; r < first; ++r)
    for (size_t c = 0; c < 8; ++c)
      if (!add(c, r)) return false;
  const T* row = static_cast<const T*>(of.first) + static_cast<ptrdiff_t>(first) * of.stride;
  for (size_t r = first; r < of.n; ++r, row += of.stride)
    for (unsigned entering = find_entering(row, last); entering != 0; entering &= entering - 1)
      if (!add(static_cast<size_t>(std::countr_zero(entering)), r)) return false;
  for (size_t c = 0; c < 8; ++c) lists[c].write_best(of.best + c, 8);
  return true;
}

template <class T, bool ascending> void find_column(const top_k_column& of) {
  if (of.wanted < most_listed || !collect_best<T, ascending>(of)) list_best<T, ascending>(of);
}

int_lanes bits_of_mask(lanes mask) { return bits_of(mask); }
int_lanes bits_of_mask(int_lanes mask) { return mask; }

template <class T> auto load_eight(const T* row) {
  if constexpr (std::integral<T>) {
    int32_t wide[8];
    std::copy_n(row, 8, wide);
    return int_lanes::load(wide);
  } else {
    return element_of<T>::load(row);
  }
}

// Eight columns side by side: a new row moves up while any of its elements is out of order.
template <class T, bool ascending> void find_eight_columns(const top_k_column& of) {
  if constexpr (!ascending)
    if (of.wanted >= most_listed && collect_eight_columns<T>(of)) return;
  using eight = decltype(load_eight<T>(nullptr));
  using value = std::conditional_t<std::integral<T>, int32_t, float>;
  struct row { value x[8]; };
  struct places { int32_t at[8]; };
  row* const list = static_cast<row*>(of.memory);
  places* const positions = reinterpret_cast<places*>(list + of.wanted + 1);
  const T* next = static_cast<const T*>(of.first);
  for (size_t r = 0; r < of.n; ++r, next += of.stride) {
    size_t place = std::min(r, of.wanted);
    eight x = load_eight(next);
    int_lanes at(static_cast<int32_t>(r));
    for (; place > 0; --place) {
      const eight ahead = eight::load(list[place - 1].x);
      const eight in_order = ascending ? x >= ahead : ahead >= x;
      if (mask_bits(from_bits(bits_of_mask(in_order))) == 0xff) break;
      const eight stays = ascending ? ahead < x : in_order;
      const int_lanes ahead_at = int_lanes::load(positions[place - 1].at), stays_at = bits_of_mask(stays);
      select(stays, x, ahead).store(list[place].x);
      select(stays_at, at, ahead_at).store(positions[place].at);
      x = select(stays, ahead, x), at = select(stays_at, ahead_at, at);
    }
    x.store(list[place].x);
    at.store(positions[place].at);
  }
  std::memcpy(of.best, positions, of.wanted * sizeof(places));
}

template <class T> constexpr top_k_kernels kernels_of[2] = {{find_column<T, false>, find_eight_columns<T, false>},
                                                            {find_column<T, true>, find_eight_columns<T, true>}};

template <class... T> constexpr top_k_table make_table(type_list<T...>) {
  return {{{kernels_of<T>[0], kernels_of<T>[1]}...}};
}

}  // namespace

constinit const top_k_table top_k_kernels_of = make_table(top_k_types{});

}  // namespace velt::VELT_ISA
