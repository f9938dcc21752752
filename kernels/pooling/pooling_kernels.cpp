#include "kernels/pooling/pooling_kernels.h"

#include "foundation/loop_nest.h"
#include "kernels/simd/bounded.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/math.h"
#include "kernels/simd/row_sum.h"
#include "kernels/simd/short_rows.h"

#include <cmath>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// --- What the functions do with the elements of a window -----------------------------------------------------------

inline float max(float a, float b) { return a > b ? a : b; }
inline float sqrt(float x) { return std::sqrt(x); }

// An element as windows of any size take it: no NaN is the maximum.
template <class V> V prepared(pool_function function, V x) {
  if (!function.adds) return max(x, V(-infinity));
  return function.squares ? x * x : x;
}

using block = twice<lanes>;
static_assert(lane_count<block> == pool_block);
constexpr float lane_numbers[pool_block] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// What the windows of small pools are reduced by.
struct maximum {
  static constexpr float start = -infinity;              // what lines above the image give
  static constexpr bool adds = false, scales = false, in_order = false;
  // Of two that meet at a NaN the later one stays.
  template <class V> static V join(V so_far, V x) { return max(so_far, x); }
  static block of_element(block x) { return x; }
  static block of_window(block x, block) { return x; }
  static block below(block last) { return last; }        // what lines below the image give: the last one once more
};
struct maximum_number : maximum {                        // a NaN only where nothing else is there
  template <class V> static V join(V so_far, V x) { return select(x == x, max(so_far, x), so_far); }
#ifdef __AVX512F__
  static lane_pair join(lane_pair so_far, lane_pair x) {
    return _mm512_mask_max_ps(so_far.v, _mm512_cmp_ps_mask(x.v, x.v, _CMP_ORD_Q), so_far.v, x.v);
  }
#endif
};
struct sum : maximum {
  static constexpr float start = 0;
  static constexpr bool adds = true, scales = true;
  template <class V> static V join(V so_far, V x) { return so_far + x; }
  static block of_window(block x, block factor) { return x * factor; }
  static block below(block) { return block(start); }
};
struct root_of_squares : sum {
  static constexpr bool scales = false;
  static block of_element(block x) { return x * x; }
  static block of_window(block x, block) { return sqrt(x); }
};
struct sum_in_order : sum {                              // element after element, and scaled at the end
  static constexpr bool in_order = true;
  static block below(block so_far) { return so_far; }
};

// K of them in order: sums of four as (0 + 1) + (2 + 3). Maxima take only those that `inside` has, if it is there.
template <class Pool, int K, class V> V join_all(const V (&x)[K], const V* inside = nullptr) {
  if constexpr (Pool::adds && K == 4) return (x[0] + x[1]) + (x[2] + x[3]);
  V result = x[0];
  for (int k = 1; k < K; ++k) {
    const V joined = Pool::join(result, x[k]);
    result = !Pool::adds && inside ? select(inside[k], joined, result) : joined;
  }
  return result;
}

// --- Small windows: each line of the input is reduced once, and meets what the lines above it gave -----------------

#ifdef __AVX512F__
// Lanes k, k + 1... of a, then the first ones of b.
template <int k> lane_pair moved(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), k));
}
// The first n lanes of a row's elements from `at` on; the others mean nothing.
template <int n, class E> lane_pair load_first(const unbounded_row<E>& row, int64_t at) {
  if constexpr (std::is_same_v<E, f32>) return _mm512_maskz_loadu_ps((1 << n) - 1, row.data + at);
  else return _mm512_castps256_ps512(E::widen({_mm_maskz_loadu_epi16((1 << n) - 1, row.data + at)}).v);
}
template <int n, class E> lane_pair load_first(const bounded_row<E>& row, int64_t at) {
  return at >= row.end ? lane_pair(row.outside) : row.template load<lane_pair>(at);
}

// How many elements `load_taps` reads.
template <int K, int S> constexpr int64_t taps_reach = S * pool_block + K - S;

// The taps of neighbouring windows, the first of which begins the row. Loads that cross lines of memory cost more than
// moving lanes: a tap is an earlier one, and a lane from beside it.
template <int K, int S, class Row> void load_taps(const Row& row, block (&x)[K]) {
  constexpr int64_t n = pool_block;
  const auto load = [&](int64_t at) { return value_barrier(row.template load<block>(at)); };
  if constexpr (S == 1) {
    const block behind = load_first<K - S>(row, n);
    x[0] = load(0);
    x[1] = moved<1>(x[0], behind);
    if constexpr (K > 2) x[2] = moved<2>(x[0], behind);
    if constexpr (K > 3) x[3] = moved<3>(x[0], behind);
  } else if (K == 3 && reinterpret_cast<uintptr_t>(row.data) & sizeof(*row.data)) {
    // One element of padding puts the first tap at an odd place. The others are loaded from even ones.
    deinterleave(load(1), load(1 + n), x[1], x[K - 1]);
    x[0] = moved<n - 1>(_mm512_broadcastss_ps(_mm512_castps512_ps128(load_first<1>(row, 0).v)), x[K - 1]);
  } else {
    deinterleave(load(0), load(n), x[0], x[1]);
    if constexpr (K == 3) x[2] = moved<1>(x[0], load_first<1>(row, 2 * n));
    if constexpr (K == 4) {
      block even, odd;
      deinterleave(load_first<2>(row, 2 * n), block(0.0f), even, odd);
      x[2] = moved<1>(x[0], even), x[3] = moved<1>(x[1], odd);
    }
  }
}
#else
template <int K, int S> constexpr int64_t taps_reach = S * pool_block + (K == 3 ? 2 : K - S);
// The taps of neighbouring windows, the first of which begins the row.
template <int K, int S, class Row> void load_taps(const Row& row, block (&x)[K]) {
  const auto load = [&](int64_t at) { return row.template load<block>(at); };
  if constexpr (S == 1)
    for (int k = 0; k < K; ++k) x[k] = load(k);
  else
    for (int k = 0; k < K; k += 2) {
      block odd;
      deinterleave(load(k), load(k + pool_block), x[k], odd);
      if (k + 1 < K) x[k + 1] = odd;
    }
}
#endif

// Planes are read about in the order of their memory, which the processor doesn't foresee in time.
constexpr int64_t bytes_ahead = 8192;
template <size_t bytes> void fetch_ahead(const void* p) {
  for (size_t i = 0; i < bytes; i += 64) __builtin_prefetch(static_cast<const char*>(p) + bytes_ahead + i);
}

// What is pooled at a time: blocks of neighbouring outputs in some rows of some planes. No block begins more than
// `last` outputs behind the first one.
struct pool_part { int64_t column, blocks, last; range planes, rows; };

// What a line gives the windows over it. Sums in order go on from `so_far`.
template <class Pool, int K, int S, class Row>
block reduce_line(const Row& row, const block& so_far, const block* inside) {
  fetch_ahead<S * pool_block * sizeof(*row.data)>(row.data);
  block x[K];
  load_taps<K, S>(row, x);
  for (block& element : x) element = Pool::of_element(element);
  if (!Pool::in_order) return join_all<Pool>(x, inside);
  block sum = so_far;
  for (const block& element : x) sum = sum + element;
  return sum;
}

// What the lines above gave, for a block of outputs.
struct kept_lines {
  block of[4];
};

// Windows share K - S lines with those below them, unless they are summed in order. Where planes are pooled in parts,
// `kept` takes along what these lines gave. Where the image may end within a block, the part has only this one.
template <class Pool, int K, int S, class In, bool may_end>
[[gnu::flatten]] void pool_blocks(const pool_call& call, const pool_part& part, kept_lines* kept) {
  constexpr int shared = Pool::in_order ? 0 : K - S;
  constexpr bool is_one = may_end || S == 1, scales_lines = Pool::scales && !Pool::in_order;
  const pool_strides in_strides = call.strides;           // copies, which no store can change
  const auto [results, out_strides, axes, scale, narrows] = call.results;
  const auto& [depth, rows, columns] = axes;
  const int64_t begin = part.column * S - columns.before, blocks = is_one ? 1 : part.blocks, last = part.last,
                n = may_end ? columns.out - part.column : pool_block, lines = rows.in;
  auto row = [&] {
    if constexpr (may_end) return bounded_row<In>{nullptr, -begin, columns.in - begin, Pool::start};
    else return unbounded_row<In>{};
  }();
  block inside[K];
  for (int k = 1; k < K && may_end && !Pool::adds; ++k)
    inside[k] = block::load(lane_numbers) < block(static_cast<float>((columns.in - begin - k + S - 1) / S));
  const float* const factors = scales_lines ? scale.columns + part.column : nullptr;
  const block own_factors = scales_lines ? block::load(factors) : block(1.0f);
  kept_lines own = kept[0];                              // where the compiler finds registers
  kept_lines* const above = is_one ? &own : kept;

  const auto column_of = [&](int64_t i) { return is_one ? 0 : std::min(i * pool_block, last); };
  // What lines `first` to `end` of some windows give. `from` is the windows' first line, with the number `top`.
  const auto reduce_lines = [&]<int first, int end>(const auto* from, int64_t top, int64_t column, block (&x)[K]) {
#pragma GCC unroll 4
    for (int k = first; k < end; ++k) {
      const block before = x[std::max(0, k - 1)];
      x[k] = top + k < 0 ? block(Pool::start) : Pool::below(before);
      if (top + k < 0 || top + k >= lines) continue;
      row.data = from + k * in_strides.line + column * S;
      x[k] = reduce_line<Pool, K, S>(row, before, may_end ? inside : nullptr);
      if (scales_lines) x[k] = x[k] * (is_one ? own_factors : block::load(factors + column));
    }
  };

  const auto first = static_cast<int64_t>(part.rows.begin), end = static_cast<int64_t>(part.rows.end);
  for (size_t plane = part.planes.begin; plane < part.planes.end; ++plane) {
    int64_t top = first * S - rows.before;
    const auto* in = static_cast<const typename In::type*>(call.in) +
                     static_cast<ptrdiff_t>(plane) * in_strides.image + top * in_strides.line + begin;
    ptrdiff_t out = static_cast<ptrdiff_t>(plane) * out_strides.image + first * out_strides.line + part.column;
    for (int64_t i = 0; i < blocks && shared > 0 && first == 0; ++i) {
      block x[K] = {};
      reduce_lines.template operator()<0, shared>(in, top, column_of(i), x);
#pragma GCC unroll 4
      for (int k = 0; k < shared; ++k) above[i].of[k] = x[k];
    }
    for (int64_t o = first; o < end; ++o, top += S, in += S * in_strides.line, out += out_strides.line) {
      const block factor(scales_lines ? scale.rows[o] : scale.factor);
      for (int64_t i = 0; i < blocks; ++i) {
        const int64_t column = column_of(i);
        block x[K] = {};
#pragma GCC unroll 4
        for (int k = 0; k < shared; ++k) x[k] = above[i].of[k];
        reduce_lines.template operator()<shared, K>(in, top, column, x);
#pragma GCC unroll 4
        for (int k = 0; k < shared; ++k) above[i].of[k] = x[S + k];
        const block result = Pool::of_window(Pool::in_order ? x[K - 1] : join_all<Pool>(x), factor);
        if (std::is_same_v<In, f16> && narrows) store_first<f16>(static_cast<half*>(results) + out + column, result, n);
        else store_first<f32>(static_cast<float*>(results) + out + column, result, n);
      }
    }
  }
  if (is_one) kept[0] = own;
}

// What a window size and a step have code of their own for.
struct small_pool {
  int64_t reach = 0;                                     // of the elements that a block reads
  void (*inside)(const pool_call&, const pool_part&, kept_lines*) = nullptr;
  void (*at_ends)(const pool_call&, const pool_part&, kept_lines*) = nullptr;
};
template <class Pool, int K, int S, class In>
constexpr small_pool small = {taps_reach<K, S>, pool_blocks<Pool, K, S, In, false>, pool_blocks<Pool, K, S, In, true>};
template <class Pool, class In>
constexpr small_pool small_pools[3][2] = {{small<Pool, 2, 1, In>, small<Pool, 2, 2, In>},
                                          {small<Pool, 3, 1, In>, small<Pool, 3, 2, In>},
                                          {small<Pool, 4, 1, In>, small<Pool, 4, 2, In>}};
template <class In>
constexpr small_pool pools_in_order[3] = {small<sum_in_order, 2, 2, In>, small<sum_in_order, 3, 2, In>,
                                          small<sum_in_order, 4, 2, In>};

template <class In> const small_pool& find_small_pool(const pool_call& call) {
  const window_axis& columns = call.results.axes.columns;
  const int64_t window = columns.window - 2, step = columns.step - 1;
  if (call.function.squares) return small_pools<root_of_squares, In>[window][step];
  if (call.function.adds)
    return call.results.scale.columns ? small_pools<sum, In>[window][step] : pools_in_order<In>[window];
  return (call.leaves_out_nans ? small_pools<maximum_number, In> : small_pools<maximum, In>)[window][step];
}

// As much is pooled at a time as the nearest cache has memory for: some rows of a large plane, or several small planes.
void pool_lines(const pool_call& call, const small_pool& pool, size_t element_bytes) {
  constexpr int64_t n = pool_block, most_blocks = 16;
  const auto& [depth, lines, columns] = call.results.axes;
  const int64_t last = columns.out - n, most_together = columns.step == 1 ? 1 : most_blocks;
  const auto is_inside = [&](int64_t column) {
    const int64_t begin = column * columns.step - columns.before;
    return begin >= 0 && begin + pool.reach <= columns.in;
  };
  const auto height = static_cast<size_t>(lines.out),
             row_bytes = static_cast<size_t>(std::max<int64_t>(1, columns.in) * columns.step) * element_bytes,
             rows = std::min(height, std::max<size_t>(4, bytes_ahead / row_bytes)),
             planes = rows < height ? 1 : std::max<size_t>(1, bytes_ahead / (row_bytes * height));
  kept_lines kept[most_blocks] = {};
  for (int64_t strip = 0; strip < columns.out; strip += most_blocks * n)
    for (size_t plane = 0; plane < call.images; plane += planes)
      for (size_t row = 0; row < height; row += rows) {
        const range some_planes{plane, std::min(call.images, plane + planes)},
            some_rows{row, std::min(height, row + rows)};
        const int64_t end = std::min(columns.out, strip + most_blocks * n);
        for (int64_t column = strip, blocks = 0; column < end; column += blocks * n) {
          // The last block reaches back if it then reads nothing behind the image.
          for (blocks = 0; blocks < most_together && column + blocks * n < end;) {
            if (!is_inside(std::min(column + blocks * n, last))) break;
            ++blocks;
          }
          const int64_t first = blocks ? std::min(column, last) : column;
          const pool_part part{first, std::max<int64_t>(1, blocks), blocks ? last - first : 0, some_planes, some_rows};
          (blocks ? pool.inside : pool.at_ends)(call, part, kept + (column - strip) / n);
          blocks = part.blocks;
        }
      }
}
template <class In> void by_lines(const pool_call& call) {
  pool_lines(call, find_small_pool<In>(call), sizeof(typename In::type));
}

// --- Windows that are laid out -------------------------------------------------------------------------------------

// Lines of neighbouring planes, and those below them.
template <class T> struct plane_lines {
  int64_t rows, planes;
  const T* in;
  ptrdiff_t in_row, in_plane;
  float* to;
  int64_t to_row, to_plane;
  pool_function function;
  float outside;                         // what lies outside of the image
};

// Calls f(row, plane, element) for all blocks of lines. The last block of a line reaches back, so that it ends there.
// What is known of one block of a narrow line holds for all lines: it comes first in each of them. Whatever is written
// behind a line of less than a block is the beginning of the next one, and written later.
template <class F> void each_block_of(int64_t rows, int64_t planes, int64_t width, F&& f) {
  const int64_t last = std::max<int64_t>(0, width - pool_block);
  const auto each_line = [&](auto&& g) {
    for (int64_t row = 0; row < rows; ++row)
      for (int64_t plane = 0; plane < planes; ++plane) g(row, plane);
  };
  if (width > 2 * pool_block)
    return each_line([&](int64_t row, int64_t plane) {
      for (int64_t i = 0; i < width; i += pool_block) f(row, plane, std::min(i, last));
    });
  if (last > 0) each_line([&](int64_t row, int64_t plane) { f(row, plane, last); });
  each_line([&](int64_t row, int64_t plane) { f(row, plane, 0); });
}

// Every n-th float of n blocks: from the first, the second and so on.
template <size_t n> void deinterleave(block (&x)[n]) {
  if constexpr (n % 2 == 0) {
    block even[n / 2], odd[n / 2];
    for (size_t k = 0; k < n / 2; ++k) deinterleave(x[2 * k], x[2 * k + 1], even[k], odd[k]);
    deinterleave(even), deinterleave(odd);
    for (size_t k = 0; k < n / 2; ++k) x[2 * k] = even[k], x[2 * k + 1] = odd[k];
  } else if constexpr (n > 1) {
    float all[n * pool_block];
    for (size_t k = 0; k < n; ++k) x[k].store(all + k * pool_block);
    transpose_rows(x, all);
  }
}

// Lines whose elements are parted in blocks.
template <class In, size_t step>
[[gnu::flatten]] void lay_out_blocks(const pool_room::axis& columns, const plane_lines<typename In::type>& lines) {
  constexpr auto n = static_cast<int64_t>(step);
  const int64_t phases = columns.phases(), distance = columns.phase, before = columns.before;
  const pool_function function = lines.function;
  bounded_row<In> row{nullptr, before, before + columns.in, lines.outside};
  each_block_of(lines.rows, lines.planes, columns.places(), [&](int64_t y, int64_t z, int64_t i) {
    row.data = lines.in + y * lines.in_row + z * lines.in_plane - before;
    block x[step];
    const auto load = [&](const auto& from) {
      for (int64_t k = 0; k < n; ++k) x[k] = from.template load<block>(i * n + k * pool_block);
    };
    if (i * n >= row.first && (i + pool_block) * n <= row.end) load(unbounded_row<In>{row.data});
    else load(row);
    if (!function.adds || function.squares)
      for (block& element : x) element = prepared(function, element);
    deinterleave(x);
    float* const to = lines.to + y * lines.to_row + z * lines.to_plane + i;
    for (int64_t phase = 0; phase < n; ++phase)
      if (phase < phases) x[phase].store(to + phase * distance);
  });
}

template <class In>
void lay_out_lines(const pool_room::axis& columns, ptrdiff_t stride, const plane_lines<typename In::type>& lines) {
  if (stride == 1 && columns.step <= int64_t{longest_short_row})
    return with_static_length(static_cast<size_t>(columns.step),
                       [&](auto step) { lay_out_blocks<In, step>(columns, lines); });
  const int64_t phases = columns.phases(), places = columns.places();
  for (int64_t y = 0; y < lines.rows; ++y)
    for (int64_t z = 0; z < lines.planes; ++z)
      for (int64_t phase = 0; phase < phases; ++phase)
        for (int64_t i = 0; i < places; ++i) {
          const int64_t x = i * columns.step + phase - columns.before;
          const bool is_inside = x >= 0 && x < columns.in;
          lines.to[y * lines.to_row + z * lines.to_plane + phase * columns.phase + i] =
              is_inside ? prepared(lines.function,
                                   to_float(lines.in[y * lines.in_row + z * lines.in_plane + x * stride]))
                        : lines.outside;
        }
}

template <class In>
void lay_out(const pool_room& room, const void* in, const pool_strides& strides, pool_function function) {
  const auto& [depth, rows, columns, data] = room;
  const float outside = function.adds ? 0 : -infinity;
  // The places of a phase that lie inside of the image.
  struct places { int64_t begin, end; };
  const auto find_inside = [](const pool_room::axis& axis, int64_t phase) {
    const int64_t first = phase - axis.before, all = axis.places();
    const auto below = [&](int64_t i) { return i <= first ? 0 : std::min(all, (i - first - 1) / axis.step + 1); };
    return places{below(0), below(axis.in)};
  };
  for (int64_t deep = 0; deep < depth.phases(); ++deep)
    for (int64_t phase = 0; phase < rows.phases(); ++phase) {
      const places planes = find_inside(depth, deep), lines = find_inside(rows, phase);
      float* const to = data + deep * depth.phase + phase * rows.phase;
      lay_out_lines<In>(
          columns, strides.column,
          {lines.end - lines.begin, planes.end - planes.begin,
           static_cast<const typename In::type*>(in) +
               (lines.begin * rows.step + phase - rows.before) * strides.line +
               (planes.begin * depth.step + deep - depth.before) * strides.depth,
           rows.step * strides.line, depth.step * strides.depth,
           to + lines.begin * rows.distance + planes.begin * depth.distance, rows.distance, depth.distance,
           function, outside});
      const auto fill = [&](int64_t line, int64_t begin, int64_t end) {
        for (int64_t k = 0; k < columns.phases() && begin < end; ++k)
          std::fill_n(to + line * rows.distance + begin * depth.distance + k * columns.phase,
                      (end - begin) * depth.distance, outside);
      };
      for (int64_t line = 0; line < rows.places(); ++line) {
        const bool is_inside = line >= lines.begin && line < lines.end;
        fill(line, 0, is_inside ? planes.begin : depth.places());
        if (is_inside) fill(line, planes.end, depth.places());
      }
    }
}

// From the first result to the last one, with what lies between.
int64_t count_places(const pool_room& room, int64_t rows, int64_t columns) {
  return (rows - 1) * room.rows.distance + (room.depth.out - 1) * room.depth.distance + columns;
}

template <int first, int end>
const int32_t* add_run(const float* from, const int32_t* places, int32_t count, block (&x)[4]) {
  for (const int32_t* const last = places + count; places != last; ++places) {
    const block element = block::load(from + *places);
#pragma GCC unroll 4
    for (int i = first; i < end; ++i) x[i] = x[i] + element;
  }
  return places;
}

void sum_blocks(const float* from, const pool_sums& sums, block (&results)[4]) {
  const int32_t* places = sums.places.data();
  if (sums.in_pairs) {
    const auto load = [&](int i) { return block::load(from + places[i]); };
    for (int i = 0; i < 4; ++i, from += sums.apart) results[i] = (load(0) + load(1)) + (load(2) + load(3));
    return;
  }
  block x[4] = {block(0.0f), block(0.0f), block(0.0f), block(0.0f)};
  if (sums.apart)
    for (const int32_t place : sums.places)
      for (int i = 0; i < 4; ++i) x[i] = x[i] + block::load(from + place + i * sums.apart);
  for (const pool_sums::run& run : sums.runs) {
    switch (run.first * 4 + run.end) {
      case 1: places = add_run<0, 1>(from, places, run.count, x); break;
      case 2: places = add_run<0, 2>(from, places, run.count, x); break;
      case 3: places = add_run<0, 3>(from, places, run.count, x); break;
      case 4: places = add_run<0, 4>(from, places, run.count, x); break;
      case 6: places = add_run<1, 2>(from, places, run.count, x); break;
      case 7: places = add_run<1, 3>(from, places, run.count, x); break;
      case 8: places = add_run<1, 4>(from, places, run.count, x); break;
      case 11: places = add_run<2, 3>(from, places, run.count, x); break;
      case 12: places = add_run<2, 4>(from, places, run.count, x); break;
      default: places = add_run<3, 4>(from, places, run.count, x);
    }
  }
  for (int i = 0; i < 4; ++i) results[i] = x[i];
}

void join_sums(const pool_room& room, const pool_sums& sums, const pool_scale& scale) {
  const auto& [depth, rows, columns, data] = room;
  float* const divisors = data + sums.divisors;
  if (scale.columns)
    for (int64_t z = 0; z < depth.out; ++z)
      for (int64_t x = 0; x < columns.out; ++x)
        divisors[z * depth.distance + x] = (scale.depth ? scale.depth[z] : 1) * scale.columns[x];
  const int64_t n = count_places(room, 1, columns.out), down = sums.goes_down ? 1 : 0, right = pool_block * (1 - down);
  for (int64_t row = 0; row < rows.out; row += 1 + 3 * down)
    for (int64_t i = 0; i < n; i += pool_block + 3 * right) {
      block x[4];
      sum_blocks(data + row * rows.distance + i, sums, x);
      for (int64_t k = 0, y = row, at = i; k < 4 && y < rows.out && at < n; ++k, y += down, at += right) {
        block result = x[k] * block(scale.factor);
        if (scale.columns) result = result / (block::load(divisors + at) * block(scale.rows[y]));
        if (scale.roots) result = sqrt(result);
        result.store(data + y * rows.distance + at);
      }
    }
}

// x[i] = the largest element that the window from there on has along an axis, for n windows.
void join_along(const pool_room::axis& axis, float* x, int64_t n) {
  if (axis.step > 1) {
    for (int64_t i = 0; i < n; i += pool_block) {
      block most(-infinity);
      const float* from = x + i;
      for (int64_t left = axis.window; left > 0; left -= axis.step, from += axis.distance)
        for (int64_t phase = 0; phase < std::min(axis.step, left); ++phase)
          most = max(block::load(from + phase * axis.phase), most);
      most.store(x + i);
    }
    return;
  }
  // Neighbours are joined in twos, fours...
  for (int64_t joined = 1, more = 1; joined < axis.window; joined += more) {
    more = std::min(joined, axis.window - joined);
    const int64_t distance = axis.dilation * axis.distance, ahead = more * distance,
                  wanted = n + (axis.window - joined - more) * distance;
    for (int64_t i = 0; i < wanted; i += pool_block) max(block::load(x + i + ahead), block::load(x + i)).store(x + i);
  }
}

// Of equal elements, the first one in this order is the maximum.
void join_maxima(const pool_room& room, pool_order order) {
  const auto& [depth, rows, columns, data] = room;
  const auto join = [&](const pool_room::axis& axis, int64_t row_phases, int64_t column_phases, int64_t n) {
    for (int64_t y = 0; y < row_phases; ++y)
      for (int64_t x = 0; x < column_phases; ++x) join_along(axis, data + y * rows.phase + x * columns.phase, n);
  };
  join(depth, rows.phases(), columns.phases(), count_places(room, rows.places(), columns.places()));
  if (order == pool_order::lines) join(columns, rows.phases(), 1, count_places(room, rows.places(), columns.out));
  else join(rows, 1, columns.phases(), count_places(room, rows.out, columns.places()));
  join(order == pool_order::lines ? rows : columns, 1, 1, count_places(room, rows.out, columns.out));
}

template <class In> void join_lines(const void* first, int64_t lines, ptrdiff_t apart, float* to, int64_t n) {
  const auto* const in = static_cast<const typename In::type*>(first);
  const auto join = [&](int64_t i, auto line) {
    block most(-infinity);
    for (int64_t k = 0; k < lines; ++k) {
      line.data = in + k * apart;
      most = max(line.template load<block>(i), most);
    }
    return most;
  };
  if (n < pool_block) return store_first<f32>(to, join(0, bounded_row<In>{nullptr, 0, n, -infinity}), n);
  for (int64_t i = 0; i < n; i += pool_block) {
    const int64_t at = std::min(i, n - pool_block);
    join(at, unbounded_row<In>{}).store(to + at);
  }
}

void join_columns(const window_axis& columns, float* x, int64_t n) {
  if (columns.step == 1) return join_along({columns}, x, n);
  for (int64_t i = 0; i < n && columns.step > int64_t{longest_short_row}; ++i) {
    float most = -infinity;
    for (int64_t k = 0; k < columns.window; ++k) most = max(x[i * columns.step + k], most);
    x[i] = most;
  }
  with_static_length(static_cast<size_t>(columns.step), [&](auto length) {
    constexpr int64_t step = length;
    for (int64_t i = 0; i < n; i += pool_block) {
      block most(-infinity);
      for (int64_t k = 0; k < columns.window; k += step) {
        block elements[length];
        for (int64_t j = 0; j < step; ++j) elements[j] = block::load(x + i * step + k + j * pool_block);
        deinterleave(elements);
        for (int64_t j = 0; j < step && k + j < columns.window; ++j) most = max(elements[j], most);
      }
      most.store(x + i);
    }
  });
}

template <class Out> void write_as(const pool_room& room, const pool_results& r) {
  const auto [depth, rows, columns] = r.axes;
  const pool_strides strides = r.strides;
  const int64_t line = rows.step / room.rows.step * room.rows.distance,
                plane = depth.step / room.depth.step * room.depth.distance, column = columns.step / room.columns.step;
  auto* const to = static_cast<typename Out::type*>(r.out);
  if (column == 1 && strides.column == 1)
    return each_block_of(rows.out, depth.out, columns.out, [&, width = columns.out](int64_t y, int64_t z, int64_t i) {
      store_first<Out>(to + y * strides.line + z * strides.depth + i,
                       block::load(room.data + y * line + z * plane + i), width - i);
    });
  for (int64_t y = 0; y < rows.out; ++y)
    for (int64_t z = 0; z < depth.out; ++z)
      for (int64_t i = 0; i < columns.out; ++i)
        to[y * strides.line + z * strides.depth + i * strides.column] =
            from_float<typename Out::type>(room.data[y * line + z * plane + i * column]);
}

void write(const pool_room& room, const pool_results& r) {
  if (r.narrows) write_as<f16>(room, r);
  else write_as<f32>(room, r);
}

// --- Windows of any size -------------------------------------------------------------------------------------------

// Each sum waits for its last addition. So windows that see equally many elements take turns.
template <class In> class windows_in_turns {
 public:
  using T = typename In::type;
  struct window {
    const T* first;                                      // of the elements inside of the image
    ptrdiff_t result;
    float divisor;
  };
  struct counts {
    int64_t deep, high, wide;
    bool operator==(const counts&) const = default;
  };

  explicit windows_in_turns(const pool_call& call) : call_(call) {}
  void add(const window& next, const counts& seen) {
    if (count_ == together || seen != seen_) finish();
    windows_[count_++] = next, seen_ = seen;
  }
  void finish() {
    const auto& [out, strides, axes, scale, narrows] = call_.results;
    float results[together];
    if (count_ == 1) {
      results[0] = reduce(0.0f, [first = windows_[0].first](ptrdiff_t at) { return to_float(first[at]); });
    } else if (count_ > 1) {
      const T* first[together];
      for (size_t n = 0; n < together; ++n) first[n] = windows_[n < count_ ? n : 0].first;
      const auto load = [&first](ptrdiff_t at) { return gather_eight<In>([&](int n) { return first[n][at]; }); };
      reduce(lanes(0.0f), load).store(results);
    }
    for (size_t n = 0; n < count_; ++n) {
      float result = results[n] * scale.factor;
      if (scale.columns) result /= windows_[n].divisor;
      if (scale.roots) result = sqrt(result);
      if (narrows) static_cast<half*>(out)[windows_[n].result] = to_half(result);
      else static_cast<float*>(out)[windows_[n].result] = result;
    }
    count_ = 0;
  }

 private:
  static constexpr size_t together = lane_count<lanes>;

  template <class V, class Load> V reduce(V result, const Load& load) const {
    const pool_function function = call_.function;
    const auto& [depth, rows, columns] = call_.results.axes;
    const pool_strides& in = call_.strides;
    ptrdiff_t down = rows.dilation * in.line, right = columns.dilation * in.column, behind = depth.dilation * in.depth;
    auto [deep, high, wide] = seen_;
    if (call_.order == pool_order::columns) std::swap(high, wide), std::swap(down, right);  // the loops change places
    if (deep == 1) std::swap(deep, wide), behind = right;
    if (!function.adds) result = V(-infinity);
    const auto each = [&, high = high, wide = wide, deep = deep](auto&& take) {
      for (int64_t i = 0; i < high; ++i)
        for (int64_t k = 0; k < wide; ++k)
          for (int64_t z = 0; z < deep; ++z) take(prepared(function, load(i * down + k * right + z * behind)));
    };
    constexpr int64_t longest = 1 << 16;                 // running sum: it would stop growing
    if (!function.adds || high * wide * deep <= longest) {
      each([&](V element) { result = function.adds ? element + result : max(element, result); });
      return result;
    }
    V total(0.0f);
    int64_t taken = 0;
    each([&](V element) {
      result = element + result;
      if (++taken % longest == 0) total = total + std::exchange(result, V(0.0f));
    });
    return total + result;
  }

  const pool_call& call_;
  window windows_[together];
  counts seen_{};
  size_t count_ = 0;
};

// The windows of some images at one place follow each other, and then their neighbours.
template <class In> void one_by_one(const pool_call& call) {
  const pool_strides &in = call.strides, &out = call.results.strides;
  const pool_scale& scale = call.results.scale;
  const auto& [depth, rows, columns] = call.results.axes;
  windows_in_turns<In> windows(call);
  constexpr size_t together = lane_count<lanes>;
  for (size_t some = 0; some < call.images; some += together)
    for (int64_t z = 0; z < depth.out; ++z)
      for (int64_t y = 0; y < rows.out; ++y)
        for (int64_t x = 0; x < columns.out; ++x) {
          const window_axis::taps deep = taps_inside(depth, z), high = taps_inside(rows, y),
                                  wide = taps_inside(columns, x);
          const auto* const first = static_cast<const typename In::type*>(call.in) + deep.position * in.depth +
                                    high.position * in.line + wide.position * in.column;
          const ptrdiff_t result = z * out.depth + y * out.line + x * out.column;
          const float divisor =
              scale.columns ? scale.columns[x] * ((scale.depth ? scale.depth[z] : 1) * scale.rows[y]) : 1;
          for (size_t k = some; k < std::min(call.images, some + together); ++k) {
            const auto image = static_cast<ptrdiff_t>(k);
            windows.add({first + image * in.image, result + image * out.image, divisor},
                        {deep.count, high.count, wide.count});
          }
        }
  windows.finish();
}

template <class In> float sum_elements(const void* elements, size_t n) {
  return row_sum(n, [](auto x) { return x; }, contiguous<In>{static_cast<const typename In::type*>(elements)});
}

// Zeros are equal, and the first one tells the sign.
template <class In> float largest_element(const void* elements, size_t n) {
  constexpr size_t several = 2 * pool_block;
  const auto* const x = static_cast<const typename In::type*>(elements);
  twice<block> most(-infinity);
  size_t i = 0;
  for (; n - i >= several; i += several) most = max(load_blocks<twice<block>>(contiguous<In>{x}, i), most);
  block last = max(most.upper(), most.lower());
  for (; i < n; i += pool_block)
    last = max(bounded_row<In>{x + i, 0, static_cast<int64_t>(n - i), -infinity}.template load<block>(0), last);
  float each[pool_block];
  last.store(each);
  for (size_t k = pool_block / 2; k > 0; k /= 2)
    for (size_t j = 0; j < k; ++j) each[j] = max(each[j + k], each[j]);
  if (each[0] != 0) return each[0];
  return to_float(*std::find_if(x, x + n, [](auto element) { return to_float(element) == 0; }));
}

template <class In>
constexpr pool_functions functions = {by_lines<In>, one_by_one<In>, lay_out<In>,
                                      join_lines<In>, sum_elements<In>, largest_element<In>};

}  // namespace

const pool_table pool_kernels_of = {
    {functions<f32>, functions<f16>, functions<b16>}, write, join_maxima, join_columns, join_sums};

}  // namespace velt::VELT_ISA
