#include "kernels/pooling/pooling_kernels.h"

#include "foundation/loop_nest.h"
#include "kernels/simd/bounded.h"
#include "kernels/simd/parted.h"
#include "kernels/simd/row_sum.h"

#include <limits>

namespace velt::VELT_ISA {
namespace {

// --- What the functions do with the elements of a window -----------------------------------------------------------

// The first of the largest elements; a NaN is never larger. In small windows, whose elements are joined in order, one
// of the two that meet at a NaN goes, and the later one stays: so the last element's NaN shows.
struct maximum {
  static constexpr float start = -std::numeric_limits<float>::infinity();
  static constexpr bool adds = false, scales = false;
  template <class V> static V element(V x) { return x; }
  template <class V> static V join(V so_far, V x) { return max(x, so_far); }
  template <class V> static V follow(V so_far, V x) { return max(so_far, x); }
  template <class V> static V scaled(V x, V) { return x; }
  template <class V> static V end(V x) { return x; }
};
struct average {
  static constexpr float start = 0;
  static constexpr bool adds = true, scales = true;
  template <class V> static V element(V x) { return x; }
  template <class V> static V join(V so_far, V x) { return so_far + x; }
  template <class V> static V follow(V so_far, V x) { return so_far + x; }
  template <class V> static V scaled(V x, V factor) { return x * factor; }
  template <class V> static V end(V x) { return x; }
};
struct l2 : average {
  static constexpr bool scales = false;
  template <class V> static V element(V x) { return x * x; }
  template <class V> static V scaled(V x, V) { return x; }
  template <class V> static V end(V x) { return sqrt(x); }
};

// K of them in order: sums of four as (0 + 1) + (2 + 3). What lies behind the input, where it may end among them, joins
// no maximum.
template <class Pool, bool may_end, int K, class V> V join_all(const V (&x)[K]) {
  if constexpr (Pool::adds && K == 4) return (x[0] + x[1]) + (x[2] + x[3]);
  V result = x[0];
  for (int k = 1; k < K; ++k) {
    const V joined = Pool::follow(result, x[k]);
    result = !Pool::adds && may_end ? select(x[k] == V(Pool::start), result, joined) : joined;
  }
  return result;
}

// --- Any window ----------------------------------------------------------------------------------------------------

using block = twice<lanes>;

// The elements at places at, at + step, ... of a line.
template <class V, class Row> V load_apart(const Row& row, int64_t at, int64_t step) {
  if (step == 1) return row.template load<V>(at);
  V even, odd;
  part(row.template load<V>(at), row.template load<V>(at + int64_t{lanes_of<V>}), even, odd);
  return even;
}
inline float first_lane(block x) {
  float all[lanes_of<block>];
  x.store(all);
  return all[0];
}

// The windows of neighbouring outputs; load(line, tap) answers an element of each.
template <class Pool, class T, class Load> block scan_windows(const pool_line& p, range taps, const Load& load) {
  const auto element = [&](int64_t depth, int64_t line, size_t tap) {
    return Pool::element(load(static_cast<const T*>(p.in) + depth * p.depth.distance + line * p.lines.distance,
                              static_cast<int64_t>(tap)));
  };
  block result(Pool::start);
  const auto join = [&](int64_t line, size_t tap) {
    for (int64_t depth = 0; depth < p.depth.count; ++depth) result = Pool::join(result, element(depth, line, tap));
  };
  if (p.order == pool_order::lines) {
    for (int64_t line = 0; line < p.lines.count; ++line)
      for (size_t tap = taps.begin; tap < taps.end; ++tap) join(line, tap);
  } else {
    for (size_t tap = taps.begin; tap < taps.end; ++tap)
      for (int64_t line = 0; line < p.lines.count; ++line) join(line, tap);
  }
  return result;
}

// Those of as many outputs as a block has, from `first` on. Taps that reach nothing under any of them are left out.
template <class Pool, class In> block scan_block(const pool_line& p, int64_t first) {
  using T = typename In::type;
  const window_axis& columns = p.columns;
  const int64_t n = std::min<int64_t>(lanes_of<block>, columns.out - first),
                begin = first * columns.step - columns.before;
  const auto taps_in = [&](int64_t places) { return columns.dilation == 1 ? places : places / columns.dilation; };
  const int64_t end = std::max<int64_t>(0, std::min(columns.window, taps_in(columns.in - begin - 1) + 1));
  const int64_t before_last = std::max<int64_t>(0, -begin - (n - 1) * columns.step);
  const range taps{static_cast<size_t>(taps_in(before_last + columns.dilation - 1)), static_cast<size_t>(end)};
  const auto scan_rows = [&]<class Row>(Row row) {
    return scan_windows<Pool, T>(p, taps, [&](const T* line, int64_t tap) {
      row.data = line;
      return load_apart<block>(row, begin + tap * columns.dilation, columns.step);
    });
  };
  if (begin >= 0 && begin + reach(columns) - 1 + columns.step * int64_t{lanes_of<block>} <= columns.in)
    return scan_rows(endless_row<In>{});
  return scan_rows(bounded_row<In>{nullptr, columns.in, Pool::start, begin});
}

// The same, one by one, for elements that lie too far from each other.
template <class Pool, class In> block scan_singly(const pool_line& p, int64_t first) {
  using T = typename In::type;
  float results[lanes_of<block>] = {};
  for (int64_t i = 0; i < std::min<int64_t>(lanes_of<block>, p.columns.out - first); ++i) {
    const window_axis::taps taps = taps_inside(p.columns, first + i);
    const auto load = [&](const T* line, int64_t tap) {
      const int64_t place = taps.place + tap * p.columns.dilation;
      return block(tap < taps.count ? to_float(line[place * p.in_column]) : Pool::start);
    };
    results[i] = first_lane(scan_windows<Pool, T>(p, {0, static_cast<size_t>(taps.count)}, load));
  }
  return block::load(results);
}

// What averages are multiplied by and divided by: by one number for all, and one for each if there are any.
struct block_scale { float factor, divisor; const float* divisors; };

// Writes the results of the first n windows of a block.
template <class Pool, class Out>
void finish(block x, const block_scale& scale, typename Out::type* out, ptrdiff_t distance, int64_t n) {
  n = std::min<int64_t>(n, lanes_of<block>);
  if constexpr (Pool::scales) x = x * block(scale.factor);
  if (Pool::scales && scale.divisors)
    x = x / (bounded_row<f32>{scale.divisors, n, 1}.template load<block>(0) * block(scale.divisor));
  if (distance == 1) return store_first<Out>(out, Pool::end(x), n);
  typename Out::type raw[lanes_of<block>];
  store_blocks<Out>(raw, Pool::end(x));
  for (int64_t k = 0; k < n; ++k) out[k * distance] = raw[k];
}

template <class Pool, class In, class Out> void scan(const pool_line& p) {
  auto* const out = static_cast<typename Out::type*>(p.out);
  const bool singly = p.in_column != 1 || p.columns.step > 2;
  for (int64_t i = 0; i < p.columns.out; i += lanes_of<block>) {
    const block x = singly ? scan_singly<Pool, In>(p, i) : scan_block<Pool, In>(p, i);
    finish<Pool, Out>(x, {p.factor, p.divisor, p.column_divisors ? p.column_divisors + i : nullptr},
                      out + i * p.out_column, p.out_column, p.columns.out - i);
  }
}

// --- Windows whose elements are laid out first ---------------------------------------------------------------------

// A line of the image, parted by phase.
template <class Pool, class In> void lay_out_line(const pool_windows& p, const bounded_row<In>& row, float* to) {
  constexpr int64_t width = lanes_of<block>;
  const int64_t step = p.columns.step, places = places_of(p.columns), phases = phases_of(p.columns),
                before = p.columns.before;
  const auto load = [&](int64_t at) { return Pool::element(row.template load<block>(at - before)); };
  if (p.in_strides.column == 1 && step == 1) {
    for (int64_t i = 0; i < places; i += width) load(i).store(to + i);
    return;
  }
  if (p.in_strides.column == 1 && (step == 2 || step == 4)) {
    for (int64_t i = 0; i < places; i += width) {
      block x[4];
      part(load(i * step), load(i * step + width), x[0], x[1]);
      if (step == 4) {
        block even, odd;
        part(load(i * step + 2 * width), load(i * step + 3 * width), even, odd);
        part(x[1], odd, x[1], x[3]);
        part(x[0], even, x[0], x[2]);
      }
      for (int64_t phase = 0; phase < phases; ++phase) x[phase].store(to + phase * p.distances.column_phase + i);
    }
    return;
  }
  for (int64_t phase = 0; phase < phases; ++phase, to += p.distances.column_phase) {
    const int64_t first = phase - before;
    const int64_t begin = std::min(places, first < 0 ? (-first - 1) / step + 1 : 0),
                  end = std::clamp(first < row.size ? (row.size - first - 1) / step + 1 : 0, begin, places);
    std::fill(to, to + begin, Pool::start);
    const auto* from = row.data + (first + begin * step) * p.in_strides.column;
    for (int64_t i = begin; i < end; ++i, from += step * p.in_strides.column) to[i] = Pool::element(to_float(*from));
    std::fill(to + end, to + places, Pool::start);
  }
}

// Calls f(place in the image, distance in the room) along an axis, in the order of the room.
template <class F> void each_place(const window_axis& axis, int64_t distance, int64_t phase_distance, F&& f) {
  for (int64_t phase = 0; phase < phases_of(axis); ++phase)
    for (int64_t i = 0; i < places_of(axis); ++i)
      f(i * axis.step + phase - axis.before, phase * phase_distance + i * distance);
}

// What is written behind a line belongs to the next one, which follows.
template <class Pool, class In> void lay_out(const pool_windows& p) {
  bounded_row<In> row{nullptr, p.columns.in, Pool::start, -p.columns.before};
  const bounded_row<In> padding{static_cast<const typename In::type*>(p.in), 0, Pool::start, -p.columns.before};
  each_place(p.depth, p.distances.plane, p.distances.depth_phase, [&](int64_t depth, int64_t plane) {
    each_place(p.rows, p.distances.line, p.distances.row_phase, [&](int64_t line, int64_t to) {
      const bool is_inside = depth >= 0 && depth < p.depth.in && line >= 0 && line < p.rows.in;
      if (is_inside)
        row.data = static_cast<const typename In::type*>(p.in) + depth * p.in_strides.depth + line * p.in_strides.line;
      lay_out_line<Pool, In>(p, is_inside ? row : padding, p.room + plane + to);
    });
  });
}

template <class Pool, int first, int end>
const int32_t* join_run(const float* from, const int32_t* taps, int32_t count, block (&x)[4]) {
  for (const int32_t* const last = taps + count; taps != last; ++taps) {
    const block element = block::load(from + *taps);
#pragma GCC unroll 4
    for (int i = first; i < end; ++i) x[i] = Pool::join(x[i], element);
  }
  return taps;
}

// The windows of four blocks.
template <class Pool> void join_blocks(const pool_windows& p, const float* from, block (&results)[4]) {
  const int32_t* taps = p.taps;
  if (p.in_pairs) {
    const auto load = [&](int tap) { return block::load(from + taps[tap]); };
    for (int i = 0; i < 4; ++i, taps += 4) results[i] = (load(0) + load(1)) + (load(2) + load(3));
    return;
  }
  block x[4] = {block(Pool::start), block(Pool::start), block(Pool::start), block(Pool::start)};
  for (const pool_windows::run& run : p.runs) {
    switch (run.first * 4 + run.end) {
      case 1: taps = join_run<Pool, 0, 1>(from, taps, run.count, x); break;
      case 2: taps = join_run<Pool, 0, 2>(from, taps, run.count, x); break;
      case 3: taps = join_run<Pool, 0, 3>(from, taps, run.count, x); break;
      case 4: taps = join_run<Pool, 0, 4>(from, taps, run.count, x); break;
      case 6: taps = join_run<Pool, 1, 2>(from, taps, run.count, x); break;
      case 7: taps = join_run<Pool, 1, 3>(from, taps, run.count, x); break;
      case 8: taps = join_run<Pool, 1, 4>(from, taps, run.count, x); break;
      case 11: taps = join_run<Pool, 2, 3>(from, taps, run.count, x); break;
      case 12: taps = join_run<Pool, 2, 4>(from, taps, run.count, x); break;
      default: taps = join_run<Pool, 3, 4>(from, taps, run.count, x);
    }
  }
  for (int i = 0; i < 4; ++i) results[i] = x[i];
}

template <class Pool, class In, class Out> void join_taps(const pool_windows& p) {
  constexpr int64_t width = lanes_of<block>;
  lay_out<Pool, In>(p);
  const int64_t down = p.goes_down ? 1 : 0, right = p.goes_down ? 0 : width;
  for (int64_t depth = 0; depth < p.depth.out; ++depth)
    for (int64_t row = 0; row < p.rows.out; row += 1 + 3 * down)
      for (int64_t column = 0; column < p.columns.out; column += width + 3 * right) {
        block results[4];
        join_blocks<Pool>(p, p.room + depth * p.distances.plane + row * p.distances.line + column, results);
        for (int64_t i = 0, y = row, x = column; i < 4 && y < p.rows.out && x < p.columns.out;
             ++i, y += down, x += right) {
          const float divisor = p.column_divisors ? p.depth_divisors[depth] * p.row_divisors[y] : 1;
          auto* const out = static_cast<typename Out::type*>(p.out) + depth * p.out_strides.depth +
                            y * p.out_strides.line + x * p.out_strides.column;
          finish<Pool, Out>(results[i], {p.factor, divisor, p.column_divisors ? p.column_divisors + x : nullptr}, out,
                            p.out_strides.column, p.columns.out - x);
        }
      }
}

// --- Small windows: each line of the input is reduced once, and the last results stay in registers -------------------

#ifdef __AVX512F__
// The first n lanes of a row's elements from `at` on, where they are read at once; the others mean nothing.
template <int n> lane_pair load_first(const endless_row<f32>& row, int64_t at) {
  return _mm512_maskz_loadu_ps((1 << n) - 1, row.data + at);
}
// Lanes k, k + 1... of a, then the first ones of b.
template <int k> lane_pair moved(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), k));
}
#endif

template <int K, int S, class V, class Row> void load_taps(const Row& row, int64_t at, V (&x)[K]) {
#ifdef __AVX512F__
  // Loads that cross lines of memory cost more than moving lanes: a tap is an earlier one, and a lane from behind.
  if constexpr (K > S && std::is_same_v<V, lane_pair> && requires { load_first<1>(row, at); }) {
    constexpr int64_t n = lanes_of<V>;
    const V behind = load_first<K - S>(row, at + n * S);
    if constexpr (S == 1) {
      x[0] = row.template load<V>(at);
      x[1] = moved<1>(x[0], behind);
      if constexpr (K > 2) x[2] = moved<2>(x[0], behind);
      if constexpr (K > 3) x[3] = moved<3>(x[0], behind);
    } else {
      V next[2] = {behind};
      part(row.template load<V>(at), row.template load<V>(at + n), x[0], x[1]);
      if constexpr (K > 3) part(behind, behind, next[0], next[1]);
      x[2] = moved<1>(x[0], next[0]);
      if constexpr (K > 3) x[3] = moved<1>(x[1], next[1]);
    }
    return;
  }
#endif
  if constexpr (S == 1) {
#pragma GCC unroll 4
    for (int k = 0; k < K; ++k) x[k] = row.template load<V>(at + k);
  } else {
    constexpr int64_t n = lanes_of<V>;
    part(row.template load<V>(at), row.template load<V>(at + n), x[0], x[1]);
    V more[2];
    if constexpr (K > 2) part(row.template load<V>(at + 2), row.template load<V>(at + 2 + n), more[0], more[1]);
    for (int k = 2; k < K; ++k) x[k] = more[k - 2];
  }
}

// As many columns of outputs as V has lanes, from `first` on.
template <class Pool, int K, int S, class V, class In, class Out, class Row>
void strip(const pool_plane& p, int64_t first, Row row) {
  const int64_t begin = first * S - p.columns.before, width = p.columns.out - first;
  const V column_factors =
      Pool::scales ? bounded_row<f32>{p.column_factors + first, width, 1}.template load<V>(0) : V(1.0f);
  constexpr bool may_end = !std::is_same_v<Row, endless_row<In>>;
  // Behind the last line, maxima see it once more.
  const auto reduce_line = [&](int64_t line, const V& before) {
    if (line >= p.rows.in && !Pool::adds) return before;
    if (line < 0 || line >= p.rows.in) return V(Pool::start);
    row.data = static_cast<const typename In::type*>(p.in) + line * p.in_line;
    V x[K];
    load_taps<K, S>(row, begin, x);
    for (V& element : x) element = Pool::element(element);
    return Pool::scaled(join_all<Pool, may_end>(x), column_factors);
  };

  V kept[K] = {};
#pragma GCC unroll 4
  for (int k = S; k < K; ++k) kept[k] = reduce_line(k - S - p.rows.before, kept[k - 1]);
  auto* out = static_cast<typename Out::type*>(p.out) + first;
  // Strips read and write a line here and there, which the processor doesn't foresee. Most often the next plane lies
  // right behind this one: it is fetched in the meantime, a part with every strip.
  const int64_t part = first / int64_t{lanes_of<V>} * p.rows.out;
  const auto* next_in =
      static_cast<const typename In::type*>(p.in) + p.rows.in * p.in_line + part * lanes_of<V> * S * S;
  const auto* next_out = static_cast<const typename Out::type*>(p.out) + p.rows.out * p.out_line + part * lanes_of<V>;
  for (int64_t o = 0; o < p.rows.out; ++o, out += p.out_line) {
    for (int i = 0; i < S * S; ++i, next_in += lanes_of<V>) __builtin_prefetch(next_in, 0, 2);
    __builtin_prefetch(next_out, 1, 2);
    next_out += lanes_of<V>;
#pragma GCC unroll 4
    for (int k = 0; k < K - S; ++k) kept[k] = kept[k + S];
#pragma GCC unroll 4
    for (int k = K - S; k < K; ++k) kept[k] = reduce_line(o * S - p.rows.before + k, kept[k == 0 ? 0 : k - 1]);
    const V x = Pool::scaled(join_all<Pool, false>(kept), V(Pool::scales ? p.row_factors[o] : 1.0f));
    store_first<Out>(out, Pool::end(x), width);
  }
}

template <class Pool, int K, int S, class In, class Out> void by_lines(const pool_plane& p) {
  constexpr int64_t n = lanes_of<block>, span = S == 1 ? n + K - 1 : 2 * n + (K > 2 ? 2 : 0);
  const window_axis& columns = p.columns;
  for (int64_t first = 0; first < columns.out; first += n) {
    const int64_t begin = first * S - columns.before;
    if (begin >= 0 && begin + span <= columns.in) strip<Pool, K, S, block, In, Out>(p, first, endless_row<In>{});
    else strip<Pool, K, S, block, In, Out>(p, first, bounded_row<In>{nullptr, columns.in, Pool::start, begin});
  }
}

// --- Narrow planes: sums as `scan` takes them, with all windows of a line side by side -------------------------------

// A line whose windows see no more than a block: it is loaded once.
template <int K, int S, class In> void load_line(const bounded_row<In>& row, int64_t at, block (&x)[K]) {
#ifdef __AVX512F__
  const block behind(0.0f), line = row.template load<block>(at);
  x[0] = line, x[1] = moved<1>(line, behind);
  if constexpr (S == 2) part(line, behind, x[0], x[1]);
  if constexpr (K > 2) x[2] = S == 1 ? moved<2>(line, behind) : moved<1>(x[0], behind);
  if constexpr (K > 3) x[3] = S == 1 ? moved<3>(line, behind) : moved<1>(x[1], behind);
#else
  load_taps<K, S>(row, at, x);
#endif
}

template <class Pool, int K, int S, class In, class Out> void narrow(const pool_plane& p) {
  const window_axis &rows = p.rows, &columns = p.columns;
  bounded_row<In> row{nullptr, columns.in, Pool::start, -columns.before};
  const block counts = p.column_factors ? bounded_row<f32>{p.column_factors, columns.out, 1}.template load<block>(0)
                                        : block(1.0f);
  auto* out = static_cast<typename Out::type*>(p.out);
  for (int64_t o = 0; o < rows.out; ++o, out += p.out_line) {
    const int64_t begin = o * S - rows.before, first = std::max<int64_t>(0, -begin),
                  end = std::min<int64_t>(K, rows.in - begin);
    block x[K][K], sum(Pool::start);
    for (int64_t k = first; k < end; ++k) {
      row.data = static_cast<const typename In::type*>(p.in) + (begin + k) * p.in_line;
      load_line<K, S>(row, -columns.before, x[k]);
    }
    if (p.order == pool_order::lines) {
      for (int64_t k = first; k < end; ++k)
        for (const block& element : x[k]) sum = Pool::join(sum, Pool::element(element));
    } else {
      for (int t = 0; t < K; ++t)
        for (int64_t k = first; k < end; ++k) sum = Pool::join(sum, Pool::element(x[k][t]));
    }
    if constexpr (Pool::scales) sum = sum * block(p.factor);
    if (Pool::scales && p.column_factors) sum = sum / (counts * block(p.row_factors[o]));
    store_first<Out>(out, Pool::end(sum), columns.out);
  }
}

// --- Maxima of large windows ---------------------------------------------------------------------------------------

// x[i] = the larger one of x[i] and x[i + distance], for the first n elements of each line. More of them may change
// where lines have room behind.
void join_ahead(float* x, int64_t lines, int64_t line, int64_t n, int64_t distance) {
  constexpr int64_t width = lanes_of<block>;
  if ((n + width - 1) / width * width > line) n = (lines - 1) * line + n, lines = 1;
  for (; lines > 0; --lines, x += line)
    for (int64_t i = 0; i < n; i += width) max(block::load(x + i + distance), block::load(x + i)).store(x + i);
}

// Elements of windows along an axis, `distance` apart: f(distance, wanted) joins them in twos, fours...; behind it, the
// first `wanted` places along the axis still count.
template <class F> void join_window(const window_axis& axis, F&& f) {
  int64_t joined = 1, wanted = span(axis);
  while (joined < axis.window) {
    const int64_t more = std::min(joined, axis.window - joined);
    wanted -= more * axis.dilation;
    f(more * axis.dilation, wanted);
    joined += more;
  }
}

// What is written behind a line belongs to the next one, which follows.
template <class In> void lay_out_plane(const pool_maxima& p, int64_t depth, float* to) {
  const int64_t line = span(p.columns), first = -p.columns.before;
  for (int64_t i = 0; i < span(p.rows); ++i, to += line) {
    const int64_t place = i - p.rows.before;
    const bool is_inside = place >= 0 && place < p.rows.in && depth >= 0 && depth < p.depth.in;
    const ptrdiff_t from = is_inside ? depth * p.in_strides.depth + place * p.in_strides.line : 0;
    const bounded_row<In> row{static_cast<const typename In::type*>(p.in) + from, is_inside ? p.columns.in : 0,
                              maximum::start, first};
    for (int64_t k = 0; k < line; k += lanes_of<block>)
      max(row.template load<block>(first + k), block(maximum::start)).store(to + k);
  }
}

template <class In, class Out> void maxima(const pool_maxima& p) {
  const window_axis &rows = p.rows, &columns = p.columns;
  const int64_t lines = span(rows), line = span(columns), plane = maxima_plane(rows, columns);
  for (int64_t i = 0; i < span(p.depth); ++i) lay_out_plane<In>(p, i - p.depth.before, p.room + i * plane);
  join_window(p.depth, [&](int64_t distance, int64_t n) { join_ahead(p.room, 1, plane, n * plane, distance * plane); });

  for (int64_t depth = 0; depth < p.depth.out; ++depth) {
    float* const room = p.room + depth * p.depth.step * plane;
    const auto join_columns = [&] {
      join_window(columns, [&](int64_t distance, int64_t n) { join_ahead(room, lines, line, n, distance); });
    };
    const auto join_rows = [&](int64_t wanted) {
      join_window(rows, [&](int64_t distance, int64_t n) { join_ahead(room, n, line, wanted, distance * line); });
    };
    if (p.lines_first) join_columns(), join_rows((columns.out - 1) * columns.step + 1);
    else join_rows(line), join_columns();

    for (int64_t o = 0; o < rows.out; ++o) {
      const float* const from = room + o * rows.step * line;
      auto* const to =
          static_cast<typename Out::type*>(p.out) + depth * p.out_strides.depth + o * p.out_strides.line;
      if (columns.step == 1 && p.out_strides.column == 1)
        for (int64_t i = 0; i < columns.out; i += lanes_of<block>)
          store_first<Out>(to + i, block::load(from + i), columns.out - i);
      else
        for (int64_t i = 0; i < columns.out; ++i)
          to[i * p.out_strides.column] = from_float<typename Out::type>(from[i * columns.step]);
    }
  }
}

// --- Gradients -----------------------------------------------------------------------------------------------------

template <class In> void find_taps(const pool_taps& p) {
  using T = typename In::type;
  const window_axis& columns = p.columns;
  const window_axis::taps lines = taps_inside(p.rows, p.row);
  const bool in_blocks = p.in_column == 1 && columns.step <= 2;
  for (int64_t first = 0; first < columns.out; first += lanes_of<block>) {
    const int64_t n = std::min<int64_t>(lanes_of<block>, columns.out - first),
                  begin = first * columns.step - columns.before;
    const bool is_inside =
        begin >= 0 && begin + reach(columns) - 1 + columns.step * int64_t{lanes_of<block>} <= columns.in;
    block most(maximum::start), found(-1.0f);
    const auto search = [&](const auto& load) {
      for (int64_t i = 0; i < lines.count; ++i) {
        const T* const line = static_cast<const T*>(p.in) + (lines.place + i * p.rows.dilation) * p.in_line;
        for (int64_t k = 0; k < columns.window; ++k) {
          const block x = load(line, begin + k * columns.dilation), better = x > most;
          most = select(better, x, most);
          found = select(better, block(static_cast<float>((lines.first + i) * columns.window + k)), found);
        }
      }
    };
    if (in_blocks && is_inside) {
      search([&](const T* line, int64_t at) { return load_apart<block>(endless_row<In>{line}, at, columns.step); });
    } else if (in_blocks) {
      bounded_row<In> row{nullptr, columns.in, maximum::start, begin};
      search([&](const T* line, int64_t at) {
        row.data = line;
        return load_apart<block>(row, at, columns.step);
      });
    } else {
      search([&](const T* line, int64_t at) {
        float x[lanes_of<block>];
        std::fill_n(x, lanes_of<block>, maximum::start);
        for (int64_t i = 0; i < n; ++i, at += columns.step)
          if (at >= 0 && at < columns.in) x[i] = to_float(line[at * p.in_column]);
        return block::load(x);
      });
    }
    store_first<f32>(p.most + first, most, n);
    store_first<f32>(p.taps + first, found, n);
  }
}

// A row with what is added to it.
template <class Sum> struct shared_row {
  const pool_shares& p;
  template <class Load> lanes add(size_t i, const Load& load) const {
    lanes sum = load(p.row + i);
    for (int64_t k = 0; k < p.taps; ++k) sum = Sum::round(sum + load(p.from + i + k * p.distance));
    return sum;
  }
  lanes load(size_t i) const { return add(i, lanes::load); }
  lanes load(size_t i, size_t n) const {
    return add(i, [n](const float* from) { return lanes::load(partial(from, n).raw); });
  }
};
template <class Sum> void add_shares(const pool_shares& p) {
  each_block<f32>(p.row, p.n, [](lanes sum) { return sum; }, shared_row<Sum>{p});
}

template <class In> float sum_elements(const void* elements, size_t n) {
  return row_sum(n, [](lanes x) { return x; }, run<In>{static_cast<const typename In::type*>(elements)});
}

template <class Pool, class In, class Out>
constexpr pool_kernels kernels = {scan<Pool, In, Out>, join_taps<Pool, In, Out>,
                                  {{by_lines<Pool, 2, 1, In, Out>, by_lines<Pool, 2, 2, In, Out>},
                                   {by_lines<Pool, 3, 1, In, Out>, by_lines<Pool, 3, 2, In, Out>},
                                   {by_lines<Pool, 4, 1, In, Out>, by_lines<Pool, 4, 2, In, Out>}},
                                  {{narrow<Pool, 2, 1, In, Out>, narrow<Pool, 2, 2, In, Out>},
                                   {narrow<Pool, 3, 1, In, Out>, narrow<Pool, 3, 2, In, Out>},
                                   {narrow<Pool, 4, 1, In, Out>, narrow<Pool, 4, 2, In, Out>}}};
template <class In, class Out>
constexpr pool_functions functions = {{kernels<maximum, In, Out>, kernels<average, In, Out>, kernels<l2, In, Out>},
                                      maxima<In, Out>, find_taps<In>, sum_elements<In>};

}  // namespace

extern const pool_table pool_kernels_of;
const pool_table pool_kernels_of = {
    {functions<f32, f32>, functions<f16, f16>, functions<f16, f32>, functions<b16, f32>},
    add_shares<f32>,
    add_shares<b16>};

}  // namespace velt::VELT_ISA
