// A column is read once. Nearly all of its elements lose to the last of the best so far: neighbours are compared with
// that one together, and only those that may enter are looked at singly.
#include "kernels/sorting/top_k_kernels.h"

#include "kernels/simd/element_lanes.h"
#include "kernels/sorting/order_key.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

template <class T> auto comparable(T x) {
  if constexpr (std::integral<T>) return static_cast<int32_t>(x);
  else return to_float(x);
}

// Whether a new element stays behind one of the best so far. A NaN never does.
template <bool ascending, class V> bool stays_behind(V next, V ahead) {
  return ascending ? next >= ahead : ahead >= next;
}

constexpr size_t group = 32;

template <bool ascending, class T, class V> bool all_stay_behind(const T* p, V last) {
  if constexpr (std::integral<T>) {
    int entering = 0;
    for (size_t i = 0; i < group; ++i) entering |= ascending ? p[i] < last : p[i] > last;
    return !entering;
  } else {
    using sixteen_bits = std::conditional_t<std::is_same_v<T, half>, f16, b16>;
    using element = std::conditional_t<std::is_same_v<T, float>, f32, sixteen_bits>;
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

// Collects what may be among the best, and drops the worse half when there are twice as many as wanted. False as soon
// as there is a NaN, whose place depends on what came before it.
template <class T, bool ascending> bool collect_best(const top_k_column& of) {
  uint64_t* const candidates = static_cast<uint64_t*>(of.memory);
  const T* const column = static_cast<const T*>(of.first);
  const auto at = [&](size_t r) { return column[static_cast<ptrdiff_t>(r) * of.stride]; };
  size_t count = 0;
  decltype(comparable(T{})) last{};
  const auto add = [&](size_t r) {
    const T x = at(r);
    if constexpr (!std::integral<T>)
      if (comparable(x) != comparable(x)) return false;
    candidates[count++] = uint64_t{order_key(x, ascending)} << 32 | static_cast<uint32_t>(r);
    if (count < 2 * of.wanted) return true;
    std::nth_element(candidates, candidates + of.wanted - 1, candidates + count);
    count = of.wanted;
    last = comparable(at(static_cast<uint32_t>(candidates[of.wanted - 1])));
    return true;
  };
  const size_t first = std::min(of.n, 2 * of.wanted);
  for (size_t r = 0; r < first; ++r)
    if (!add(r)) return false;
  if (!for_each_entering<ascending, T>(of, first, [&] { return last; }, [&](size_t r, auto) { return add(r); }))
    return false;
  std::partial_sort(candidates, candidates + of.wanted, candidates + count);
  for (size_t i = 0; i < of.wanted; ++i) of.best[i] = static_cast<uint32_t>(candidates[i]);
  return true;
}

template <class T, bool ascending> void find_column(const top_k_column& of) {
  if (of.wanted < most_listed || !collect_best<T, ascending>(of)) list_best<T, ascending>(of);
}

// Eight columns side by side: a pass goes on while any of them is out of order.
template <class T, bool ascending> void find_eight_columns(const top_k_column& of) {
  using value = decltype(comparable(T{}));
  struct row { value x[8]; };
  struct places { uint32_t at[8]; };
  row* const list = static_cast<row*>(of.memory);
  places* const positions = reinterpret_cast<places*>(list + of.wanted + 1);
  const T* next = static_cast<const T*>(of.first);
  for (size_t r = 0; r < of.n; ++r, next += of.stride) {
    size_t place = std::min(r, of.wanted);
    for (size_t c = 0; c < 8; ++c) list[place].x[c] = comparable(next[c]);
    for (uint32_t& p : positions[place].at) p = static_cast<uint32_t>(r);
    for (; place > 0; --place) {
      row &ahead = list[place - 1], &behind = list[place];
      int in_order = 1;
      for (size_t c = 0; c < 8; ++c) in_order &= stays_behind<ascending>(behind.x[c], ahead.x[c]);
      if (in_order) break;
      places &ahead_at = positions[place - 1], &behind_at = positions[place];
      for (size_t c = 0; c < 8; ++c) {
        const bool turn = ascending ? !(ahead.x[c] < behind.x[c]) : !(ahead.x[c] >= behind.x[c]);
        const value a = ahead.x[c], b = behind.x[c];
        const uint32_t p = ahead_at.at[c], q = behind_at.at[c];
        ahead.x[c] = turn ? b : a;
        behind.x[c] = turn ? a : b;
        ahead_at.at[c] = turn ? q : p;
        behind_at.at[c] = turn ? p : q;
      }
    }
  }
  std::copy_n(positions[0].at, 8 * of.wanted, of.best);
}

template <class T> constexpr top_k_kernels kernels_of[2] = {{find_column<T, false>, find_eight_columns<T, false>},
                                                            {find_column<T, true>, find_eight_columns<T, true>}};

template <class... T> constexpr top_k_table make_table(type_list<T...>) {
  return {{{kernels_of<T>[0], kernels_of<T>[1]}...}};
}

}  // namespace

constinit const top_k_table top_k_kernels_of = make_table(top_k_types{});

}  // namespace velt::VELT_ISA
