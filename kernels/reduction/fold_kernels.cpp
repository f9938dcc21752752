#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/steps.h"
#include "kernels/simd/row_sum.h"

#include <bit>

namespace velt::VELT_ISA {
namespace {

using namespace steps;

// --- States --------------------------------------------------------------------------------------------------------

template <class V> struct scalar_of;
template <> struct scalar_of<lanes> { using type = float; };
template <> struct scalar_of<double_lanes> { using type = double; };
template <> struct scalar_of<int_lanes> { using type = int32_t; };
template <class V> using scalar = typename scalar_of<V>::type;

inline void store(float* to, lanes x) { x.store(to); }
inline void store(int32_t* to, int_lanes x) { x.store(to); }

// Eight rows as columns.
inline void turn_lanes(lanes (&x)[8]) { transpose(x); }
template <class V> void turn_lanes(V (&x)[8]) {
  scalar<V> from[8][8], to[8][8];
  for (size_t r = 0; r < 8; ++r) store(from[r], x[r]);
  for (size_t k = 0; k < 8; ++k)
    for (size_t r = 0; r < 8; ++r) to[k][r] = from[r][k];
  for (size_t k = 0; k < 8; ++k) x[k] = V::load(to[k]);
}

struct bytes : integers<uint8_t> {};
template <class E> using loaded = decltype(E::load(nullptr));
template <class Step, class E> using state_lanes = decltype(Step::of(loaded<E>(), lanes()));

// The first n elements, the others being 0. Inlined, its branches would have the compiler write each loop many times.
template <class E> [[gnu::noinline]] loaded<E> load_first(const typename E::type* x, size_t n) {
  return E::load(partial(x, n).raw);
}

// Calls fold(column, count, load) for blocks of eight columns and four lines, memory being read in its own order;
// load(k) gives line k. Up to eight columns take all lines at once. Lines that follow are fetched early, eight of them
// or 8 KB if that is more: they may lie too far apart for the processor to guess them.
template <class E, class F>
void each_strip(const void* in, size_t columns, size_t lines, ptrdiff_t line_step, F fold) {
  constexpr size_t cached_together = 64 / sizeof(typename E::type);
  constexpr std::integral_constant<size_t, 4> several;
  const auto* from = static_cast<const typename E::type*>(in);
  const size_t rest = columns % 8, whole = columns - rest;
  const size_t line_bytes = static_cast<size_t>(std::abs(line_step)) * sizeof(typename E::type),
               ahead = std::max<size_t>(2 * several, 0x2000 / std::max<size_t>(line_bytes, 64));
  // The lines that follow make it safe to read a block where only its beginning counts.
  const size_t covered = rest == 0 ? 0 : line_step <= 0 ? lines : (7 - rest + size_t(line_step)) / size_t(line_step);
  for (size_t count; lines != 0; lines -= count, from += static_cast<ptrdiff_t>(count) * line_step) {
    const auto at = [=](size_t column, size_t k) { return from + column + static_cast<ptrdiff_t>(k) * line_step; };
    const auto load_at = [=](size_t column) { return [=](size_t k) { return E::load(at(column, k)); }; };
    const bool is_strip = columns > 8 && lines >= several;
    count = is_strip ? several : lines;
    const size_t safe = lines - std::min(lines, covered), readable = count <= safe ? columns : whole;
    for (size_t c = 0; is_strip && c < readable; c += 8) {
      for (size_t k = 0; c % cached_together == 0 && k < several; ++k) __builtin_prefetch(at(c, k + ahead));
      fold(c, several, load_at(c));
    }
    for (size_t c = 0; !is_strip && c < readable; c += 8) fold(c, count, load_at(c));
    if (readable < columns)
      fold(whole, count, [=](size_t k) {
        return k < safe ? E::load(at(whole, k)) : load_first<E>(at(whole, k), rest);
      });
  }
}

// The same for columns that others follow, so that whole blocks can be read: fold(column, line, count, load).
template <class E, class F>
void each_few_lines(const typename E::type* from, size_t columns, size_t lines, ptrdiff_t line_step, F fold) {
  constexpr size_t several = 4, ahead = 0x2000 / sizeof(*from), cached_together = 64 / sizeof(*from);
  for (size_t line = 0; line < lines; line += several, from += several * line_step) {
    const size_t count = std::min(several, lines - line);
    for (size_t c = 0; c < columns; c += 8) {
      for (size_t k = 0; k < count && c % cached_together == 0; ++k)
        __builtin_prefetch(from + c + static_cast<ptrdiff_t>(k) * line_step + ahead);
      fold(c, line, count, [=](size_t k) { return E::load(from + c + static_cast<ptrdiff_t>(k) * line_step); });
    }
  }
}

template <class Step, class E>
void fold_columns(void* states, const void* in, size_t columns, size_t lines, ptrdiff_t line_step,
                  const fold_details& details);

// Columns of several items. Whatever lies behind those of one is overwritten by the next ones.
template <class Step, class E>
[[gnu::noinline]] void fold_items_of_columns(void* states, const void* in, size_t columns, size_t lines,
                                             ptrdiff_t line_step, const fold_details& details) {
  using V = state_lanes<Step, E>;
  auto* state = static_cast<scalar<V>*>(states);
  const V start = V::load(state);
  const auto* item = static_cast<const typename E::type*>(in);
  const auto parameter = [&](size_t i, size_t column) -> lanes {
    return details.shifts ? lanes::load(details.shifts + i * columns + column) : details.epsilon;
  };
  size_t i = 0;
  const auto fold_items = [&](auto several) {
    V folded[several];
    std::fill_n(folded, several, start);
    for (size_t k = 0; k < lines; ++k)
      for (size_t j = 0; j < several; ++j) {
        const ptrdiff_t at = static_cast<ptrdiff_t>(j) * details.item_step + static_cast<ptrdiff_t>(k) * line_step;
        folded[j] = Step::join(folded[j], Step::of(E::load(item + at), parameter(i + j, 0)));
      }
    for (size_t j = 0; j < several; ++j, state += columns) store(state, folded[j]);
    i += several, item += static_cast<ptrdiff_t>(several) * details.item_step;
  };
  const size_t readable = details.readable_items();
  // Side by side no sum waits for the step before; short ones overlap anyway.
  while (columns <= 8 && lines > 32 && readable - i >= 4) fold_items(std::integral_constant<size_t, 4>{});
  while (columns <= 8 && i < readable) fold_items(std::integral_constant<size_t, 1>{});
  for (; i < readable; ++i, item += details.item_step, state += columns)
    each_few_lines<E>(item, columns, lines, line_step, [&](size_t column, size_t first, size_t count, auto load) {
      V folded = first == 0 ? start : V::load(state + column);
      for (size_t k = 0; k < count; ++k) folded = Step::join(folded, Step::of(load(k), parameter(i, column)));
      store(state + column, folded);
    });
  for (; i < details.items; ++i, item += details.item_step, state += columns) {
    store(state, start);
    fold_details last = details.from(i * columns);
    last.items = 1;
    fold_columns<Step, E>(state, item, columns, lines, line_step, last);
  }
}

template <class Step, class E>
void fold_columns(void* states, const void* in, size_t columns, size_t lines, ptrdiff_t line_step,
                  const fold_details& details) {
  using V = state_lanes<Step, E>;
  auto* state = static_cast<scalar<V>*>(states);
  if (details.items > 1) return fold_items_of_columns<Step, E>(states, in, columns, lines, line_step, details);
  each_strip<E>(in, columns, lines, line_step, [=, &details](size_t column, auto count, auto load) {
    const lanes parameter = details.shifts ? lanes::load(details.shifts + column) : lanes(details.epsilon);
    V folded = V::load(state + column);
    for (size_t k = 0; k < count; ++k) folded = Step::join(folded, Step::of(load(k), parameter));
    store(state + column, folded);
  });
}

// Eight parts of a row, whose length is a multiple of 8.
template <class Step, class E, class V = state_lanes<Step, E>>
V parts_of_row(const typename E::type* x, size_t length, V start, lanes parameter) {
  constexpr size_t several = std::is_same_v<V, lanes> && !std::is_base_of_v<free_order, Step> ? 1 : 4;
  const auto at = [=](size_t i) { return Step::of(E::load(x + i), parameter); };
  V parts[several];
  for (V& p : parts) p = start;
  size_t i = 0;
  for (; length - i >= 8 * several; i += 8 * several)
    for (size_t k = 0; k < several; ++k) parts[k] = Step::join(parts[k], at(i + 8 * k));
  for (size_t k = 1; k < several; ++k) parts[0] = Step::join(parts[0], parts[k]);
  for (; i < length; i += 8) parts[0] = Step::join(parts[0], at(i));
  return parts[0];
}

// One product after another, in a range that few leave.
template <class E> float running_product(const typename E::type* x, size_t length) {
  double product = 1;
  for (size_t i = 0; i < length; i += 8) {
    const size_t count = std::min<size_t>(8, length - i);
    float factors[8];
    load_first<E>(x + i, count).store(factors);
    for (size_t k = 0; k < count; ++k) product *= static_cast<double>(factors[k]);
  }
  return static_cast<float>(product);
}

// Eight rows are turned, once each of them has no more than its parts and its last elements: then they are lanes.
template <class Step, class E>
void fold_rows(void* states, const void* in, size_t length, size_t rows, ptrdiff_t row_step,
               const fold_details& details) {
  using V = state_lanes<Step, E>;
  const size_t rest = length % 8, whole = length - rest;
  auto* state = static_cast<scalar<V>*>(states);
  const float* shifts = details.shifts;
  const auto* from = static_cast<const typename E::type*>(in);
  for (size_t n; rows != 0; rows -= n, state += n, from += static_cast<ptrdiff_t>(n) * row_step) {
    n = std::min<size_t>(8, rows);
    const auto row = [=](size_t r) { return from + static_cast<ptrdiff_t>(r) * row_step; };
    V part[8], last[8];
    for (size_t r = 0; r < 8; ++r) {
      const lanes parameter = shifts && r < n ? shifts[r] : details.epsilon;
      part[r] = r < n ? parts_of_row<Step, E>(row(r), whole, Step::start(V(state[r])), parameter) : part[0];
      if (rest) last[r] = r < n ? Step::of(E::load(partial(row(r) + whole, rest).raw), parameter) : last[0];
    }
    if (shifts) shifts += n;
    turn_lanes(part);
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k) part[k] = Step::join(part[k], part[k + half]);
    V result = part[0];
    if (rest) turn_lanes(last);
    for (size_t k = 0; k < rest; ++k) result = Step::join(result, last[k]);
    // Parts that are too large and parts that are too small make no number, which the whole product may be.
    if constexpr (std::is_same_v<Step, product> && std::is_same_v<V, lanes>) {
      float products[8];
      result.store(products);
      for (size_t r = 0; r < n; ++r)
        if (products[r] != products[r]) products[r] = running_product<E>(row(r), length);
      result = V::load(products);
    }
    store(state, Step::join(V::load(state), result));
  }
}

// --- Positions of the largest and the smallest ---------------------------------------------------------------------

// Up to `most_columns` of them.
template <class Step, class E>
void find_in_columns(void* states, const void* in, size_t columns, size_t lines, ptrdiff_t line_step,
                     const fold_details& details) {
  using V = loaded<E>;
  auto* const best = static_cast<scalar<V>*>(states);
  uint64_t first = details.first;
  scalar<V> places[most_columns + 8];
  const auto search = [](V& value, V& place, size_t line, size_t count, auto load) {
    for (size_t k = 0; k < count; ++k) {
      const V x = load(k);
      place = select(Step::better(x, value), V(static_cast<scalar<V>>(line + k)), place);
      value = Step::join(value, x);
    }
  };
  if (details.items > 1) {                   // see `fold_columns`; here the places become the states
    const auto* item = static_cast<const typename E::type*>(in);
    const V start = V::load(best);
    scalar<V>* state = best;
    const size_t readable = details.readable_items();
    size_t i = 0;
    for (; i < readable; ++i, item += details.item_step, state += columns)
      each_few_lines<E>(item, columns, lines, line_step, [&](size_t column, size_t line, size_t count, auto load) {
        V value = line == 0 ? start : V::load(places + column), place = line == 0 ? V(0) : V::load(state + column);
        search(value, place, line, count, load);
        value.store(places + column);
        place.store(state + column);
      });
    for (; i < details.items; ++i, item += details.item_step, state += columns) {
      start.store(state);
      std::fill_n(details.positions, columns, 0);
      find_in_columns<Step, E>(state, item, columns, lines, line_step, {0, details.positions, 0});
      std::transform(details.positions, details.positions + columns, state,
                     [](uint64_t place) { return static_cast<scalar<V>>(place); });
    }
    return;
  }
  constexpr size_t countable = 1 << 20;      // in fp32 too
  for (; lines != 0;) {
    const size_t some = std::min(lines, countable);
    std::fill_n(places, columns + 8, scalar<V>(-1));
    size_t line = 0;
    each_strip<E>(in, columns, some, line_step, [&](size_t column, auto count, auto load) {
      V value = V::load(best + column), place = V::load(places + column);
      search(value, place, line, count, load);
      value.store(best + column);
      place.store(places + column);
      if (column + 8 >= columns) line += count;
    });
    uint64_t* const positions = details.positions;
    for (size_t i = 0; i < columns; ++i) {               // as vector code
      const auto place = static_cast<int32_t>(places[i]);
      positions[i] = place >= 0 ? first + static_cast<uint64_t>(place) : positions[i];
    }
    in = static_cast<const typename E::type*>(in) + static_cast<ptrdiff_t>(some) * line_step;
    first += some;
    lines -= some;
  }
}

inline lanes as_lanes(lanes x) { return x; }
inline lanes as_lanes(int_lanes x) { return from_bits(x); }

// Where the first of a row's elements stands that equal x; there is one, and there are eight at least. Where a search
// ends is hard to foresee, which long rows alone make up for: others are compared from the end on, all of them.
template <class E> size_t find_first(const typename E::type* row, size_t length, loaded<E> x) {
  const auto equal = [=](size_t i) { return as_lanes(E::load(row + i) == x); };
  constexpr size_t long_row = 256;
  if (length < long_row) {
    constexpr float numbers[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    lanes places(long_row);
    const auto compare = [&](size_t i) {
      places = select(equal(i), lanes::load(numbers) + lanes(static_cast<float>(i)), places);
    };
    compare(length - 8);
    for (size_t i = length / 8 * 8; i != 0;) compare(i -= 8);
    float first[8];
    places.store(first);
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k) first[k] = std::min(first[k], first[k + half]);
    return static_cast<size_t>(first[0]);
  }
  size_t i = 0;
  while (length - i >= 32 && mask_bits((equal(i) | equal(i + 8)) | (equal(i + 16) | equal(i + 24))) == 0) i += 32;
  for (i = std::min(i, length - 8);; i = std::min(i + 8, length - 8))
    if (const int found = mask_bits(equal(i))) return i + static_cast<size_t>(std::countr_zero(unsigned(found)));
}

// The best element is found first, where no order shows, and then its place.
template <class Step, class E>
void find_in_rows(void* states, const void* in, size_t length, size_t rows, ptrdiff_t row_step,
                  const fold_details& details) {
  using V = loaded<E>;
  auto* best = static_cast<scalar<V>*>(states);
  const auto* from = static_cast<const typename E::type*>(in);
  for (size_t row = 0; row < rows; ++row, ++best, from += row_step) {
    if (length < 8) {
      find_in_columns<Step, E>(best, from, 1, length, 1, {0, details.positions + row, details.first});
      continue;
    }
    // The last block may overlap the one before.
    const V parts = parts_of_row<Step, E>(from, length / 8 * 8, V(*best), 0.0f);
    scalar<V> part[8];
    store(part, Step::join(parts, E::load(from + length - 8)));
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k) part[k] = Step::beyond(part[k + half], part[k]) ? part[k + half] : part[k];
    if (!Step::beyond(part[0], *best)) continue;
    *best = part[0];
    details.positions[row] = details.first + find_first<E>(from, length, V(part[0]));
  }
}

template <class E> void turn(void* lines, const void* const* rows, size_t length) {
  auto* out = static_cast<float*>(lines);      // or the bits of whole numbers
  for (size_t i = 0; i < length; i += 8) {
    const size_t count = std::min<size_t>(8, length - i);
    lanes block[8];
    for (size_t k = 0; k < 8; ++k) {
      const auto* row = static_cast<const typename E::type*>(rows[k]) + i;
      block[k] = as_lanes(count == 8 ? E::load(row) : load_first<E>(row, count));
    }
    transpose(block);
    for (size_t k = 0; k < count; ++k) block[k].store(out + (i + k) * 8);
  }
}

// --- Rows in the order of `row_sum` --------------------------------------------------------------------------------

template <class E> void add_rows(float* sums, const void* in, size_t length, size_t rows, ptrdiff_t row_step) {
  add_row_sums<E>(sums, static_cast<const typename E::type*>(in), length, rows, row_step, sums,
                  [](auto x, auto) { return x; });
}

// --- The table -----------------------------------------------------------------------------------------------------

// For some types, in the order of `reduced_element`.
template <class Step, class... E> constexpr void add_folds(fold_table& table, reduction_step step) {
  size_t element = 0;
  ((table.columns[static_cast<size_t>(step)][element] = fold_columns<Step, E>,
    table.rows[static_cast<size_t>(step)][element++] = fold_rows<Step, E>),
   ...);
}
template <class Step> constexpr void add_numbers(fold_table& table, reduction_step step) {
  add_folds<Step, f32, f16, b16, integers<int32_t>>(table, step);
}
template <class Step> constexpr void add_sums(fold_table& table, reduction_step step) {
  constexpr auto element = static_cast<size_t>(reduced_element::fp32_in_fp64);
  add_numbers<Step>(table, step);
  table.columns[static_cast<size_t>(step)][element] = fold_columns<exact<Step>, f32>;
  table.rows[static_cast<size_t>(step)][element] = fold_rows<exact<Step>, f32>;
}
template <class Step, class... E> constexpr void add_positions(fold_table& table, reduction_step step) {
  size_t element = 0;
  ((table.columns[static_cast<size_t>(step)][element] = find_in_columns<Step, E>,
    table.rows[static_cast<size_t>(step)][element++] = find_in_rows<Step, E>), ...);
}

constexpr fold_table make_table() {
  fold_table table{.columns = {},
                   .rows = {},
                   .add_rows = {add_rows<f32>, add_rows<f16>, add_rows<b16>},
                   .turn = {turn<f32>, turn<f16>, turn<b16>, turn<integers<int32_t>>, turn<bytes>, turn<f32>}};
  add_sums<sum>(table, reduction_step::sum);
  add_sums<squares>(table, reduction_step::squares);
  add_folds<squares_in_bf16, f32, f16, b16>(table, reduction_step::squares_in_bf16);
  add_sums<logarithms>(table, reduction_step::logarithms);
  add_sums<magnitudes>(table, reduction_step::magnitudes);
  add_sums<exponentials>(table, reduction_step::exponentials);
  add_numbers<product>(table, reduction_step::product);
  add_numbers<maximum>(table, reduction_step::maximum);
  add_numbers<minimum>(table, reduction_step::minimum);
  add_folds<any, f32, f16, b16, integers<int32_t>, bytes>(table, reduction_step::any);
  add_folds<all, f32, f16, b16, integers<int32_t>, bytes>(table, reduction_step::all);
  add_positions<maximum, f32, f16, b16, integers<int32_t>>(table, reduction_step::argmax);
  add_positions<minimum, f32, f16, b16, integers<int32_t>>(table, reduction_step::argmin);
  return table;
}

}  // namespace

constinit const fold_table reductions = make_table();

}  // namespace velt::VELT_ISA
