#include "kernels/gemm/gemm_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// How much each build takes at a time, mostly what its registers hold:
//   - passing_columns meet A while it arrives from memory. With more of them, the processor sees less of what it needs
//     next, and both take their time one after the other;
//   - last_rows by most_last_columns have four sums each;
//   - most_thin_columns have their sums beside eight rows;
//   - lines_at_once have groups_at_once of 16 rows each.
#ifdef __AVX512F__
using last_rows = tile_rows;
constexpr size_t passing_columns = 8, most_last_columns = 3, most_thin_columns = 7, lines_at_once = 8,
                 groups_at_once = 2;
#elif defined(__AVX__)
using last_rows = lanes;
constexpr size_t passing_columns = 4, most_last_columns = 3, most_thin_columns = 2, lines_at_once = 4,
                 groups_at_once = 1;
#else
using last_rows = lanes;
constexpr size_t passing_columns = 4, most_last_columns = 1, most_thin_columns = 1, lines_at_once = 4,
                 groups_at_once = 1;
#endif

// --- What becomes of the sums -----------------------------------------------------------------------

template <class Rows> void update(const gemm_target& to, size_t i, size_t j, Rows sums) {
  const Rows old = to.old ? Rows::load(to.old + i + j * to.old_column) * Rows(to.beta) : Rows(0.0f);
  (old + sums + (to.bias ? Rows::load(to.bias + i) : Rows(0.0f))).store(to.c + i + j * to.column);
}

void update(const gemm_target& to, size_t i, size_t j, float sum) {
  const float old = to.old ? to.old[i + j * to.old_column] * to.beta : 0.0f;
  to.c[i + j * to.column] = old + sum + (to.bias ? to.bias[i] : 0.0f);
}

// --- Full groups of rows ----------------------------------------------------------------------------

const float* rows_of(const gemm_panel& g, size_t i) {
  return g.a + i / gemm_sliver * g.a_group + i % gemm_sliver;
}

template <class Rows, class Element = f32> struct factors {
  const typename Element::type* a;
  const float* b;
  size_t step, group, column;

  Rows rows() const {
    if constexpr (lanes_of<Rows> <= gemm_sliver) return sliver<Rows>(a);
    else return {sliver<typename Rows::part>(a), sliver<typename Rows::part>(a + group)};
  }
  float one(size_t n) const { return b[n * column]; }
  void next() { a += step, ++b; }

 private:
  template <class Part> Part sliver(const typename Element::type* from) const {
    __builtin_prefetch(from + 16 * step);            // panels of A wait in the second cache
    return load_blocks<Part>(run<Element>{from}, 0);
  }
};

// Rows as they lie, which are packed in passing, while those `ahead` of them are fetched.
template <class Rows, class Element> struct unpacked_factors : factors<Rows, Element> {
  ptrdiff_t ahead;
  float* packed;                                     // null if no other columns need them

  Rows rows() const {
    for (size_t i = 0; i < lanes_of<Rows>; i += 64 / sizeof(*this->a)) __builtin_prefetch(this->a + ahead + i, 0, 2);
    const Rows rows = load_blocks<Rows>(run<Element>{this->a}, 0);
    if (!packed) return rows;
    if constexpr (lanes_of<Rows> <= gemm_sliver) rows.store(packed);
    else rows.lower().store(packed), rows.upper().store(packed + this->group);
    return rows;
  }
  void next() { factors<Rows, Element>::next(), packed += packed ? gemm_sliver : 0; }
};

// As many rows as Rows holds by Columns columns, every sum in the order of p. Sums go on from the old ones, or begin.
// Rows with an Element lie as such, and are packed in passing.
template <size_t Columns, class Rows, class Element, class Block>
void tile(const Block& g, size_t i, size_t j, bool go_on) {
  const gemm_target to = g.to;                       // a copy, which no result can overwrite: it stays in registers
  float* const c = to.c + i + j * to.column;
  const float* const old = to.old ? to.old + i + j * to.old_column : nullptr;
  for (size_t n = 0; n < Columns; ++n)
    for (size_t line = 0; line < lanes_of<Rows>; line += 16) {
      __builtin_prefetch(c + line + n * to.column, 1);
      if (old && old != c) __builtin_prefetch(old + line + n * to.old_column);
    }
  Rows sums[Columns];
  // Else the compiler clears memory first, which takes longer than some steps.
#pragma GCC unroll 12
  for (size_t n = 0; n < Columns; ++n) sums[n] = Rows(0.0f);
  if (go_on) [[unlikely]]                            // keeps small products, which only begin, free of jumps
    for (size_t n = 0; n < Columns; ++n) sums[n] = Rows::load(old + n * to.old_column);
  const float *a = rows_of(g, i), *b = g.b + j * g.b_column;
  if constexpr (!std::is_void_v<Element>) {
    float* const packed = g.n == Columns ? nullptr : g.packed + (a - g.a);
    const auto* const unpacked = static_cast<const typename Element::type*>(g.unpacked) + i;
    const factors<Rows, Element> at{unpacked, b, static_cast<size_t>(g.unpacked_step), g.a_group, g.b_column};
    const ptrdiff_t ahead = static_cast<const typename Element::type*>(g.ahead) + i - unpacked;
    add_products(sums, g.depth, unpacked_factors<Rows, Element>{at, ahead, packed});
  } else {
    add_products(sums, g.depth, factors<Rows>{a, b, g.a_step, g.a_group, g.b_column});
  }
  // Mostly nothing is left to say about C.
  if (go_on || (!old && !to.bias))
    for (size_t n = 0; n < Columns; ++n) sums[n].store(c + n * to.column);
  else if (to.beta == 1 && !to.bias)
    for (size_t n = 0; n < Columns; ++n) (Rows::load(old + n * to.old_column) + sums[n]).store(c + n * to.column);
  else
    for (size_t n = 0; n < Columns; ++n) update(to, i, j + n, sums[n]);
}

// Calls f(Rows, i) for all full groups of 8 rows, as many at a time as Most and its halves hold.
template <class Most, class F> [[gnu::always_inline]] inline void by_rows(size_t m, F f) {
  size_t i = 0;
  for (; m - i >= lanes_of<Most>; i += lanes_of<Most>) f(std::type_identity<Most>{}, i);
  if constexpr (lanes_of<Most> > 16)
    for (; m - i >= 16; i += 16) f(std::type_identity<twice<lanes>>{}, i);
  if constexpr (lanes_of<Most> > 8)
    if (m - i >= 8) f(std::type_identity<lanes>{}, i);
}

// By some columns, which stay in the first cache meanwhile.
template <size_t Columns, class Element = void, class Block = gemm_panel>
void column_of_tiles(const Block& g, size_t j, bool go_on = false) {
  by_rows<tile_rows>(g.m, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
    tile<Columns, Rows, Element>(g, i, j, go_on);
  });
}

template <class Element> void pack_in_passing(const gemm_products& g) {
  column_of_tiles<passing_columns, Element>(g, 0);
}
constexpr void (*pack_type_in_passing[])(const gemm_products&) = {pack_in_passing<f32>, pack_in_passing<f16>,
                                                                  pack_in_passing<b16>};

void all_tiles(const gemm_products& g, size_t columns) {
  const size_t first = g.packed ? passing_columns : 0;
  if (first > 0) pack_type_in_passing[g.unpacked_type](g);
  by_tiles(columns - first, [&](auto count, size_t j) { column_of_tiles<count, void, gemm_panel>(g, first + j); });
}

// Some rows by a few of the last n % 8 columns.
template <size_t Columns, class Rows, class Element>
void last_columns(const gemm_block& g, factors<Rows, Element> at, size_t i, size_t j) {
  Rows sums[Columns][4];
  for (auto& s : sums)
    for (Rows& x : s) x = Rows(0.0f);
  size_t p = 0;
  for (; g.depth - p >= 4; p += 4)
    for (size_t r = 0; r < 4; ++r, at.next()) {
      const Rows rows = at.rows();
      for (size_t n = 0; n < Columns; ++n) sums[n][r] = sums[n][r] + rows * Rows(at.one(n));
    }
  for (auto& s : sums) s[0] = (s[3] + s[2]) + (s[1] + s[0]);
  for (; p < g.depth; ++p, at.next())
    for (size_t n = 0; n < Columns; ++n) sums[n][0] = sums[n][0] + at.rows() * Rows(at.one(n));
  for (size_t n = 0; n < Columns; ++n) update(g.to, i, j + n, sums[n][0]);
}

// --- The last m % 8 rows ----------------------------------------------------------------------------

// The first four of eight elements of four rows, and the last four. Those of 16 bits find their places before they are
// widened: half as many registers take fewer steps.
struct quarters {
  twice<lanes> first, last;
};
template <class Element, class T> quarters load_quarters(const T* a, const T* b, const T* c, const T* d) {
#ifdef __AVX512F__
  if constexpr (sizeof(T) == 2) {
    const auto two = [](const T* lower, const T* upper) {
      return _mm256_inserti128_si256(_mm256_castsi128_si256(Element::load_raw(lower).v), Element::load_raw(upper).v, 1);
    };
    const __m256i x = two(a, c), y = two(b, d);
    return {Element::widen_pair(_mm256_unpacklo_epi64(x, y)), Element::widen_pair(_mm256_unpackhi_epi64(x, y))};
  }
#endif
  const twice<lanes> x(Element::load(a), Element::load(b)), y(Element::load(c), Element::load(d));
  return {even_quarters(x, y), odd_quarters(x, y)};
}

// Products p to end of eight rows by some columns, in both of which values of p are neighbours: four sums by p % 4.
// A pair of registers holds those of rows r, r + 4, r + 2 and r + 6. What lies `ahead` in the rows is fetched.
template <class Element, size_t Columns>
void dot_products(const typename Element::type* a, ptrdiff_t a_step, ptrdiff_t ahead, const float* b, size_t b_column,
                  size_t p, size_t end, lanes (&totals)[Columns]) {
  using type = typename Element::type;
  twice<lanes> sums[Columns][2];
  for (auto& s : sums) s[0] = s[1] = twice<lanes>(0.0f);
  const auto add = [&](size_t r, twice<lanes> rows, size_t at) {
    for (size_t n = 0; n < Columns; ++n) sums[n][r] = sums[n][r] + rows * load_four_times(b + n * b_column + at);
  };
  const auto row = [&](size_t r) { return a + static_cast<ptrdiff_t>(r) * a_step + p; };
  for (; end - p >= 8; p += 8) {
    for (size_t r = 0; r < 8 && ahead && p % 16 == 0; ++r) __builtin_prefetch(row(r) + ahead);
    for (size_t r = 0; r < 2; ++r) {
      const auto [first, last] = load_quarters<Element>(row(r), row(r + 4), row(r + 2), row(r + 6));
      add(r, first, p);
      add(r, last, p + 4);
    }
  }
  if (end - p >= 4) {
    const auto four = [&](size_t r) { return Element::load(partial<type>(row(r), 4).raw); };
    for (size_t r = 0; r < 2; ++r) add(r, even_quarters({four(r), four(r + 4)}, {four(r + 2), four(r + 6)}), p);
    p += 4;
  }
  for (size_t n = 0; n < Columns; ++n) {
    const auto& [even, odd] = sums[n];
    totals[n] = add_neighbours(add_neighbours(even.lower(), odd.lower()), add_neighbours(even.upper(), odd.upper()));
  }
  for (; p < end; ++p) {
    type column[8];
    for (size_t r = 0; r < 8; ++r) column[r] = *row(r);
    for (size_t n = 0; n < Columns; ++n)
      totals[n] = totals[n] + Element::load(column) * lanes(b[n * b_column + p]);
  }
}

// Some of them, which lie at a_rows, by 8 columns.
template <size_t Rows> void bottom_rows(const gemm_block& g, const float* a_rows, size_t i, size_t j) {
  lanes totals[Rows];
  dot_products<f32>(g.b + j * g.b_column, static_cast<ptrdiff_t>(g.b_column), 0, a_rows, gemm_depth, 0,
                    g.depth, totals);
  for (size_t r = 0; r < Rows; ++r) {
    float total[8];
    totals[r].store(total);
    for (size_t n = 0; n < 8; ++n) update(g.to, i + r, j + n, total[n]);
  }
}

// All ones from lane 8 - n on, when read from element n.
constexpr uint32_t all = ~0u;
constexpr uint32_t last_lanes[16] = {0, 0, 0, 0, 0, 0, 0, 0, all, all, all, all, all, all, all, all};
lanes from_end(size_t n) { return lanes::load(reinterpret_cast<const float*>(last_lanes) + n); }

float sum_across(lanes x) {
  float v[8];
  (x + upper_halves(x, x)).store(v);
  return (v[0] + v[2]) + (v[1] + v[3]);
}

// Sum of x[i] * y[i] for n >= 8 neighbours. Four sums of 8 lanes take turns; the last block ends with the last
// element. What two blocks have counts once: of two blocks in the last one, else in the one before.
float sdot_neighbours(size_t n, const float* x, const float* y) {
  const auto product = [&](size_t i) { return lanes::load(x + i) * lanes::load(y + i); };
  if (n == 8) return sum_across(product(0));
  if (n < 16) return sum_across(and_not(from_end(16 - n), product(0)) + product(n - 8));
  lanes sums[4] = {product(0), product(n - 8) & from_end((n - 1) % 8 + 1), 0.0f, 0.0f};
  size_t i = 8;
  for (; n - i > 32; i += 32)
    for (size_t k = 0; k < 4; ++k) sums[k] = sums[k] + product(i + 8 * k);
  if (n - i > 16) {
    for (size_t k = 0; k < 2; ++k) sums[k] = sums[k] + product(i + 8 * k);
    i += 16;
  }
  if (n - i > 8) sums[0] = sums[0] + product(i);
  return sum_across((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

float sdot(size_t n, const float* x, ptrdiff_t x_step, const float* y, ptrdiff_t y_step) {
  if (x_step == 1 && y_step == 1 && n >= 8) return sdot_neighbours(n, x, y);
  float sums[4] = {};
  for (size_t i = 0; i < n; ++i, x += x_step, y += y_step) sums[i % 4] += *x * *y;
  return (sums[3] + sums[1]) + (sums[0] + sums[2]);
}

// --- One block --------------------------------------------------------------------------------------

// C without any product.
void add_nothing(const gemm_target& to, size_t m, size_t n) {
  for (size_t j = 0; j < n; ++j) {
    size_t i = 0;
    for (; m - i >= 8; i += 8) update(to, i, j, lanes(0.0f));
    for (; i < m; ++i) update(to, i, j, 0.0f);
  }
}

void multiply_one(const gemm_products& g) {
  if (g.depth == 0) return add_nothing(g.to, g.m, g.n);
  const size_t whole = g.m / 8 * 8, columns = g.n / 8 * 8;
  float last[7 * gemm_depth];
  const float* const a_rows = g.a_rows ? g.a_rows : last;
  if (!g.a_rows)
    for (size_t i = whole; i < g.m; ++i)
      for (size_t p = 0; p < g.depth; ++p) last[(i - whole) * gemm_depth + p] = g.a[i + p * g.a_step];
  all_tiles(g, columns);
  by_tiles<most_last_columns>(g.n - columns, [&](auto count, size_t j) {
    by_rows<last_rows>(whole, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
      const float* const b = g.b + (columns + j) * g.b_column;
      last_columns<count>(g, factors<Rows>{rows_of(g, i), b, g.a_step, g.a_group, g.b_column}, i, columns + j);
    });
  });
  by_tiles<most_thin_columns>(g.m - whole, [&](auto count, size_t first) {
    for (size_t j = 0; j < columns; j += 8) bottom_rows<count>(g, a_rows + first * gemm_depth, whole + first, j);
  });
  for (size_t i = whole; i < g.m; ++i)
    for (size_t j = columns; j < g.n; ++j)
      update(g.to, i, j, sdot(g.depth, a_rows + (i - whole) * gemm_depth, 1, g.b + j * g.b_column, 1));
}

// f(g) for one product after the other.
template <class Products, class F> [[gnu::always_inline]] inline void each_product(Products& g, F f) {
  for (size_t left = g.count; left > 0; --left) {
    f(std::as_const(g));
    g.to.c += g.next[0], g.a += g.next[1], g.b += g.next[2];
    if (g.to.old) g.to.old += g.next[0];
  }
}

void multiply(gemm_products g) { each_product(g, multiply_one); }

void accumulate(const gemm_panel& g) {
  if (g.depth > 0) by_tiles(g.n, [&](auto count, size_t j) { column_of_tiles<count>(g, j, g.to.old); });
  else if (!g.to.old) add_nothing(g.to, g.m, g.n);
}

// --- Few values of p --------------------------------------------------------------------------------

// Eight rows, or the last few; a register of factors for each p. Depth is 0 where the compiler doesn't know it.
template <size_t Depth> class shallow_rows {
 public:
  shallow_rows(const gemm_shallow& of, size_t i) : g(of), first(i), rows(std::min<size_t>(of.m - i, 8)) {
    const float* from = g.a + static_cast<ptrdiff_t>(i) * g.a_row;
    for (size_t p = 0; p < depth; ++p, from += g.a_step) {
      if (g.a_row == 1) a[p] = partial(from, rows);
      else for (size_t r = 0; r < rows; ++r) a[p].raw[r] = from[static_cast<ptrdiff_t>(r) * g.a_row];
    }
  }

  void compute() const {
    const size_t whole = g.n / 8 * 8;
    if (rows == 8) {
      columns(0, whole, [&](const float* b) { return in_order(b); });
      return columns(whole, g.n, [&](const float* b) { return in_turns(b); });
    }
    if (whole > 0) {
      const size_t turned = whole < 16 ? 0 : sixteen_columns(whole);     // a call costs as much as a pair of 3 x 3
      if (depth < 4) {                                 // points of two or three dimensions
        // By a copy of the factors, which no result can overwrite: they stay in registers.
        const auto sum = [own = *this](const float* b) { return own.in_order(b); };
        columns(turned ? turned : whole_registers(whole, sum), whole, sum);
      } else {
        columns(turned, whole, [&](const float* b) { return in_turns(b); });
      }
    }
    columns(whole, g.n, [&](const float* b) { return like_sdot(b); });
  }

 private:
  lanes product(const float* b, size_t p) const {
    return lanes::load(a[p].raw) * lanes(b[static_cast<ptrdiff_t>(p) * b_row]);
  }
  lanes in_order(const float* b) const {
    lanes sum(0.0f);
#pragma GCC unroll 8
    for (size_t p = 0; p < depth; ++p) sum = sum + product(b, p);
    return sum;
  }
  // Four sums take turns. Only one begins with 0: the compiler leaves out additions to -0, which change nothing.
  lanes in_turns(const float* b) const {
    lanes s[4] = {0.0f, -0.0f, -0.0f, -0.0f};
    const size_t end = depth / 4 * 4;
#pragma GCC unroll 2
    for (size_t p = 0; p < end; p += 4)
      for (size_t r = 0; r < 4; ++r) s[r] = s[r] + product(b, p + r);
    lanes total = (s[3] + s[2]) + (s[1] + s[0]);
    for (size_t p = end; p < depth; ++p) total = total + product(b, p);
    return total;
  }
  lanes like_sdot(const float* b) const {
    if (depth < 8) {
      lanes s[4] = {0.0f, -0.0f, -0.0f, -0.0f};
#pragma GCC unroll 8
      for (size_t p = 0; p < depth; ++p) s[p % 4] = s[p % 4] + product(b, p);
      return (s[3] + s[1]) + (s[0] + s[2]);
    }
    lanes s[8];
    for (lanes& x : s) x = lanes(0.0f);
    for (size_t p = 0; p + 8 < depth; ++p) s[p] = product(b, p);
    for (size_t p = 0; p < 8; ++p) s[p] = s[p] + product(b, depth - 8 + p);
    return ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
  }

  // A few rows beside columns that follow each other: sixteen are turned, so that each is a lane. Answers how many are
  // done.
  [[gnu::noinline]] size_t sixteen_columns([[maybe_unused]] size_t end) const {
    size_t j = 0;
#ifdef __AVX512F__
    if constexpr (Depth != 0)
      if (!g.to.old && g.to.column == rows && g.b_column == Depth && b_row == 1)
        with_length(rows, [&, a = a, b = g.b, c = g.to.c, bias = g.to.bias](auto count) {
          if constexpr (count <= 4)
            for (; end - j >= 16; j += 16) {
              sixteen_rows in[Depth], sums[count];
              turn_rows(in, b + j * Depth);
              for (size_t r = 0; r < count; ++r) {
                const auto product = [&](size_t p) { return sixteen_rows(a[p].raw[r]) * in[p]; };
                sums[r] = sixteen_rows(0.0f) + product(0);
                if constexpr (Depth == 4) sums[r] = (product(3) + product(2)) + (product(1) + sums[r]);
                else for (size_t p = 1; p < Depth; ++p) sums[r] = sums[r] + product(p);
                if (bias) sums[r] = sums[r] + sixteen_rows(bias[r]);
              }
              store_rows(c + j * count, sums);
            }
        });
#endif
    return j;
  }

  // Columns that follow each other are written in whole registers: what is too much belongs to the next ones. Answers
  // how many are done: not the last few of `end`, whose registers would reach beyond it.
  template <class F> size_t whole_registers(size_t end, F sum) const {
    if (g.to.old || g.to.bias || g.to.column != rows) return 0;
    const size_t count = end - 7 / rows, next = rows;
    const auto column = static_cast<ptrdiff_t>(g.b_column);
    const float* b = g.b;
    float* c = g.to.c;
    for (size_t j = 0; j < count; ++j, b += column, c += next) sum(b).store(c);
    return count;
  }

  template <class F> void columns(size_t begin, size_t end, F sum) const {
    const auto column = static_cast<ptrdiff_t>(g.b_column);
    const float* b = g.b + static_cast<ptrdiff_t>(begin) * column;
    const gemm_target to = g.to;                       // a copy, which no result can overwrite: it stays in registers
    const auto some = [&](const float* from) { return lanes::load(partial(from, rows).raw); };
    for (size_t j = begin; j < end; ++j, b += column) {
      lanes result = sum(b);
      if (to.old) result = some(to.old + first + j * to.old_column) * lanes(to.beta) + result;
      if (to.bias) result = result + some(to.bias + first);
      float* const c = to.c + first + j * to.column;
      if (rows == 8) {
        result.store(c);
      } else {
        partial<float> last;
        result.store(last.raw);
        last.copy_to(c, rows);
      }
    }
  }

  const gemm_shallow& g;
  const size_t first, rows, depth = Depth ? Depth : g.depth;
  const ptrdiff_t b_row = g.b_row;
  partial<float> a[Depth ? Depth : gemm_most_shallow];
};

void shallow(gemm_shallow g) {
  const auto compute = [&]<size_t Depth>(std::integral_constant<size_t, Depth>) {
    each_product(g, [](const gemm_shallow& one) {
      for (size_t i = 0; i < one.m; i += 8) shallow_rows<Depth>(one, i).compute();
    });
  };
  switch (g.depth) {
    case 2: return compute(std::integral_constant<size_t, 2>{});
    case 3: return compute(std::integral_constant<size_t, 3>{});
    case 4: return compute(std::integral_constant<size_t, 4>{});
    default: return compute(std::integral_constant<size_t, 0>{});
  }
}

// --- Fewer than 8 columns ---------------------------------------------------------------------------

gemm_target target_of_block(const gemm_block& g, size_t first) {
  gemm_target to = g.to;
  if (first > 0) to = {.c = to.c, .column = to.column, .old = to.c, .old_column = to.column, .bias = to.bias};
  if (first + gemm_depth < g.depth) to.bias = nullptr;
  return to;
}

// Eight dot products at a time, by some columns.
template <class Element> void dots(const gemm_unpacked& g) {
  using type = typename Element::type;
  // The processor itself reads ahead only up to the end of a page. What comes a little later in each row is fetched,
  // and at its end the beginning of the eighth one from there.
  const size_t near = std::min(2048 / sizeof(type), g.depth);
  const ptrdiff_t next_row = 8 * g.a_step - static_cast<ptrdiff_t>(g.depth);
  const auto ahead = [&](size_t p) { return static_cast<ptrdiff_t>(near) + (p + near < g.depth ? 0 : next_row); };
  for (size_t i = 0; i < g.m; i += 8)
    for (size_t first = 0; first == 0 || first < g.depth; first += gemm_depth)
      by_tiles<most_thin_columns>(g.n, [&](auto count, size_t j) {
        lanes totals[count];
        dot_products<Element>(static_cast<const type*>(g.a) + static_cast<ptrdiff_t>(i) * g.a_step, g.a_step,
                              ahead(first), g.b + j * g.b_column, g.b_column, first,
                              std::min(g.depth, first + gemm_depth), totals);
        for (size_t n = 0; n < count; ++n) update(target_of_block(g, first), i, j + n, totals[n]);
      });
}

// --- Some dozens of columns -------------------------------------------------------------------------

// The products of a few lines: some groups of 16 rows by n columns.
using line_rows = std::conditional_t<(lanes_of<tile_rows> < gemm_sliver), tile_rows, twice<lanes>>;

template <class Element, size_t Groups, size_t Lines>
void add_lines(const typename Element::type* const (&lines)[Lines], const float (*factors)[Lines], size_t n,
               float* sums, bool keep) {
  for (size_t half = 0; half < gemm_sliver; half += lanes_of<line_rows>) {
    line_rows rows[Groups][Lines];
    for (size_t g = 0; g < Groups; ++g)
      for (size_t q = 0; q < Lines; ++q)
        rows[g][q] = load_blocks<line_rows>(run<Element>{lines[q]}, g * gemm_sliver + half);
    float* place = sums + half;
    for (size_t j = 0; j < n; ++j, place += gemm_sliver) {
      line_rows sum[Groups];
      for (size_t g = 0; g < Groups; ++g)
        sum[g] = keep ? line_rows::load(place + g * gemm_sliver * n) : line_rows(0.0f);
      for (size_t q = 0; q < Lines; ++q) {
        const line_rows factor(factors[j][q]);
        for (size_t g = 0; g < Groups; ++g) sum[g] = sum[g] + together(rows[g][q] * factor);
      }
      for (size_t g = 0; g < Groups; ++g) sum[g].store(place + g * gemm_sliver * n);
    }
  }
}

// Lines from p on, along all rows.
template <class Element, size_t Lines> void add_lines(const gemm_lines& g, size_t p, bool keep) {
  using type = typename Element::type;
  float factors[gemm_line_columns][Lines];           // side by side, because there is little room in the first cache
  const float* b = g.b + static_cast<ptrdiff_t>(p) * g.b_row;
  for (size_t j = 0; j < g.n; ++j, b += g.b_column)
    for (size_t q = 0; q < Lines; ++q) factors[j][q] = b[static_cast<ptrdiff_t>(q) * g.b_row];
  const type* lines[Lines];
  for (size_t q = 0; q < Lines; ++q)
    lines[q] = static_cast<const type*>(g.a) + static_cast<ptrdiff_t>(p + q) * g.a_step;
  // A little ahead in each line, then in the next ones; after the last ones, probably in the first ones again, where
  // these rows end.
  constexpr auto near = static_cast<ptrdiff_t>(1024 / sizeof(type));
  const bool is_last = g.depth - p < 2 * Lines;
  const ptrdiff_t ahead = is_last ? static_cast<ptrdiff_t>(g.m) - static_cast<ptrdiff_t>(p) * g.a_step
                                  : static_cast<ptrdiff_t>(Lines) * g.a_step;
  float* sums = g.to.c;
  size_t i = 0;
  const auto take = [&](auto groups) {
    constexpr size_t height = groups * gemm_sliver;
    for (; g.m - i >= height; i += height, sums += height * g.n) {
      const auto rest = static_cast<ptrdiff_t>(g.m - i);
      const ptrdiff_t distance = rest > near ? near : ahead + near - static_cast<ptrdiff_t>(g.m);
      for (const type* line : lines)
        for (size_t part = 0; part < height; part += gemm_sliver) __builtin_prefetch(line + distance + part);
      add_lines<Element, groups>(lines, factors, g.n, sums, keep);
      for (const type*& line : lines) line += height;
    }
  };
  take(std::integral_constant<size_t, groups_at_once>{});
  if constexpr (groups_at_once > 1) take(std::integral_constant<size_t, 1>{});
  if (i == g.m) return;
  type rest[Lines][gemm_sliver];
  for (size_t q = 0; q < Lines; ++q) {
    const size_t first = std::min<size_t>(g.m - i, 8);
    std::copy_n(partial<type>(lines[q], first).raw, 8, rest[q]);
    std::copy_n(partial<type>(lines[q] + first, g.m - i - first).raw, 8, rest[q] + 8);
    lines[q] = rest[q];
  }
  add_lines<Element, 1>(lines, factors, g.n, sums, keep);
}

template <class Element> void lines(const gemm_lines& g) {
  const bool keep = g.to.old;
  size_t p = 0;
  for (; g.depth - p >= lines_at_once; p += lines_at_once) add_lines<Element, lines_at_once>(g, p, keep || p > 0);
  for (; g.depth - p >= 3; p += 3) add_lines<Element, 3>(g, p, keep || p > 0);
  for (; p < g.depth; ++p) add_lines<Element, 1>(g, p, keep || p > 0);
  if (g.depth == 0 && !keep) std::fill_n(g.to.c, (g.m + gemm_sliver - 1) / gemm_sliver * gemm_sliver * g.n, 0.0f);
}

// Short lines: the four sums of a row stay in registers for all of them.
template <class Element> void column(const gemm_unpacked& g) {
  using most_rows = std::conditional_t<(lanes_of<tile_rows> > gemm_sliver), twice<tile_rows>, tile_rows>;
  by_rows<most_rows>(g.m, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
    const auto* const rows = static_cast<const typename Element::type*>(g.a) + i;
    last_columns<1>(g, factors<Rows, Element>{rows, g.b, static_cast<size_t>(g.a_step), lanes_of<Rows> / 2, 0}, i, 0);
  });
}

void add_quarters(float* sums, size_t n) {
  for (size_t i = 0; i < n; i += 8) {
    const auto sum = [&](size_t part) { return lanes::load(sums + i + part * n); };
    ((sum(3) + sum(2)) + (sum(1) + sum(0))).store(sums + i);
  }
}

void take_lines(const gemm_target& to, const float* sums, size_t m, size_t n) {
  for (size_t first = 0; first < m; first += gemm_sliver)
    for (size_t j = 0; j < n; ++j, sums += gemm_sliver)
      for (size_t i = first; i < std::min(m, first + gemm_sliver); i += 8)
        update(to, i, j, lanes::load(sums + i - first));
}

// --- Packing ----------------------------------------------------------------------------------------

float* out_of(const gemm_packing& p, size_t u, size_t v) {
  return p.out + u / 8 * p.out_block + u % 8 * p.out_step + v / gemm_sliver * p.out_group + v % gemm_sliver;
}

// Columns v to v + 7 of all rows from u on, element by element; only the first n of them exist.
template <class Element> void pack_slowly(const gemm_packing& p, size_t u, size_t v, size_t n) {
  using type = typename Element::type;
  for (; u < p.u; ++u) {
    const type* in = static_cast<const type*>(p.in) + static_cast<ptrdiff_t>(u) * p.u_step;
    const bool are_neighbours = p.v_step == 1;
    partial<type> raw(in + (are_neighbours ? v : 0), are_neighbours ? n : 0);
    for (size_t k = 0; k < n && !are_neighbours; ++k) raw.raw[k] = in[static_cast<ptrdiff_t>(v + k) * p.v_step];
    (Element::load(raw.raw) * lanes(p.scale)).store(out_of(p, u, v));
  }
}

template <class Element> void pack(const gemm_packing& p) {
  const auto* in = static_cast<const typename Element::type*>(p.in);
  const lanes scale(p.scale);
  const size_t whole = p.v / 8 * 8;
  if (p.v_step == 1) {
    const ptrdiff_t step = p.u > 1 ? p.u_step : 0;      // a single line may say any
    // Eight lines side by side, a little of each at a time: so many the processor reads ahead by itself.
    constexpr size_t lines = 8, length = 64;
    for (size_t first = 0; first < p.u; first += lines, in += lines * step)
      for (size_t begin = 0; begin < whole; begin += length) {
        const size_t end = whole - begin < length ? whole : begin + length;
        const auto* line = in;
        for (size_t u = first; u < p.u && u < first + lines; ++u, line += step) {
          float* out = out_of(p, u, begin);
          size_t v = begin;
          for (; end - v >= 16; v += 16, out += p.out_group) {
            __builtin_prefetch(line + v + 2 * lines * step, 0, 2);
            (load_blocks<twice<lanes>>(run<Element>{line}, v) * twice<lanes>(p.scale)).store(out);
          }
          if (v < end) (Element::load(line + v) * scale).store(out);
        }
      }
    if (whole < p.v) pack_slowly<Element>(p, 0, whole, p.v - whole);
  } else if (p.u_step == 1) {
    for (size_t v = 0; v < p.v; v += 8, in += 8 * p.v_step) {
      float* out = out_of(p, 0, v);
      const size_t height = std::min<size_t>(8, p.v - v);
      const auto take = [&](size_t u, auto n) {
        lanes rows[8];
        for (size_t k = 0; k < 8; ++k) {
          const auto* const line = in + static_cast<ptrdiff_t>(k) * p.v_step + u;
          __builtin_prefetch(line + 8 * p.v_step, 0, 2);
          rows[k] = k < height ? Element::load(n == 8 ? line : partial(line, n).raw) * scale : lanes(0.0f);
        }
        transpose(rows);
        for (size_t k = 0; k < n; ++k) rows[k].store(out + k * p.out_step);
      };
      size_t u = 0;
      for (; p.u - u >= 8; u += 8, out += p.out_block) take(u, std::integral_constant<size_t, 8>{});
      if (u < p.u) take(u, p.u - u);
    }
  } else {
    for (size_t v = 0; v < p.v; v += 8) pack_slowly<Element>(p, 0, v, std::min<size_t>(8, p.v - v));
  }
}

template <class Element> void narrow(void* out, const float* in, size_t n) {
  each_block<Element>(static_cast<typename Element::type*>(out), n, [](lanes x) { return x; }, run<f32>{in});
}

template <class Element>
constexpr gemm_element_kernels floats = {pack<Element>, dots<Element>, lines<Element>, column<Element>,
                                         narrow<Element>};
template <class T>
constexpr gemm_element_kernels whole_numbers = {pack<integers_as_lanes<T>>, nullptr, lines<integers_as_lanes<T>>,
                                                nullptr, nullptr};

}  // namespace

constinit const gemm_kernels gemm_table = {
    multiply,
    accumulate,
    shallow,
    take_lines,
    add_quarters,
    sdot,
    {floats<f32>, floats<f16>, floats<b16>, whole_numbers<int8_t>, whole_numbers<int16_t>}};

}  // namespace velt::VELT_ISA
