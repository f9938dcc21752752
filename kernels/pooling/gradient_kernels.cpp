#include "kernels/pooling/pooling_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

using block = twice<lanes>;
static_assert(lane_count<block> == pool_block);

// The elements at places at, at + step, ... of a line.
template <class V, class Row> V load_apart(const Row& row, int64_t at, int64_t step) {
  if (step == 1) return row.template load<V>(at);
  V even, odd;
  deinterleave(row.template load<V>(at), row.template load<V>(at + int64_t{lane_count<V>}), even, odd);
  return even;
}

// For a single window.
template <class In> void find_tap(const pool_taps& p, const window_axis::taps& lines, int64_t window) {
  const window_axis::taps places = taps_inside(p.columns, window);
  float most = -infinity;
  int64_t found = -1;
  for (int64_t i = 0; i < lines.count; ++i) {
    const auto* const line = static_cast<const typename In::type*>(p.in) +
                             (lines.position + i * p.rows.dilation) * p.in_line + places.position * p.in_column;
    for (int64_t k = 0; k < places.count; ++k)
      if (const float x = to_float(line[k * p.columns.dilation * p.in_column]); x > most)
        most = x, found = (lines.position + i * p.rows.dilation) * p.line +
                          (places.position + k * p.columns.dilation) * p.column;
  }
  p.most[window] = most, p.places[window] = found;
}

template <class In> void find_taps(const pool_taps& p) {
  using T = typename In::type;
  const window_axis columns = p.columns;                 // a copy, which no store can change
  const window_axis::taps lines = taps_inside(p.rows, p.row);
  // Blocks count distances in floats.
  const int64_t down = p.rows.dilation * p.line;
  const auto right = static_cast<float>(columns.dilation * p.column);
  const bool counts_exactly = static_cast<double>(lines.count) * static_cast<double>(down) +
                                  static_cast<double>(columns.window) * right <= 1 << 24;
  const bool in_blocks = counts_exactly && p.in_column == 1 && columns.step <= 2;
  for (int64_t first = 0; first < columns.out; first += lane_count<block>) {
    const int64_t n = std::min<int64_t>(lane_count<block>, columns.out - first),
                  begin = first * columns.step - columns.before;
    const bool is_inside =
        begin >= 0 && begin + window_span(columns) - 1 + columns.step * int64_t{lane_count<block>} <= columns.in;
    // Few windows leave the lanes idle; in large ones, a new maximum is rare.
    if (!in_blocks && (!counts_exactly || n < 4 || columns.window * lines.count > 32)) {
      for (int64_t i = 0; i < n; ++i) find_tap<In>(p, lines, first + i);
      continue;
    }
    block most(-infinity), found(-1.0f);
    const auto search = [&](const auto& load) {
      for (int64_t i = 0; i < lines.count; ++i) {
        const T* const line = static_cast<const T*>(p.in) + (lines.position + i * p.rows.dilation) * p.in_line;
        auto distance = static_cast<float>(i * down);
        for (int64_t k = 0; k < columns.window; ++k, distance += right) {
          const block x = load(line, begin + k * columns.dilation), better = x > most;
          most = max(x, most);
          found = select(better, block(distance), found);
        }
      }
    };
    if (in_blocks && is_inside) {
      search([&](const T* line, int64_t at) { return load_apart<block>(unbounded_row<In>{line}, at, columns.step); });
    } else if (in_blocks) {
      bounded_row<In> row{nullptr, -begin, columns.in - begin, -infinity};
      search([&](const T* line, int64_t at) {
        row.data = line + begin;
        return load_apart<block>(row, at - begin, columns.step);
      });
    } else {
      search([&](const T* line, int64_t at) {
        float x[lane_count<block>];
        std::fill_n(x, lane_count<block>, -infinity);
        for (int64_t i = 0; i < n; ++i, at += columns.step)
          if (at >= 0 && at < columns.in) x[i] = to_float(line[at * p.in_column]);
        return block::load(x);
      });
    }
    store_first<f32>(p.most + first, most, n);
    float taps[lane_count<block>];
    found.store(taps);
    const int64_t place = lines.position * p.line + begin * p.column, step = columns.step * p.column;
    for (int64_t i = 0; i < n; ++i)
      p.places[first + i] = taps[i] < 0 ? -1 : place + i * step + static_cast<int64_t>(taps[i]);
  }
}

// A row with what is added to it.
struct shared_row {
  const float *row, *from;
  int64_t taps;
  template <class Load> lanes add(size_t i, const Load& load) const {
    lanes sum = load(row + i);
    for (int64_t k = 0; k < taps; ++k) sum = sum + load(from + i + k);
    return sum;
  }
  lanes load(size_t i) const { return add(i, lanes::load); }
  lanes load(size_t i, size_t n) const {
    return add(i, [n](const float* from) { return lanes::load(partial(from, n).raw); });
  }
};
void add_shares(float* row, const float* from, size_t n, int64_t taps) {
  transform_blocks<f32>(row, n, [](lanes sum) { return sum; }, shared_row{row, from, taps});
}

// What the windows of a line give to a block of elements.
block spread(const float* of_windows, const block_windows& of) {
#ifdef __AVX512F__
  return _mm512_maskz_permutexvar_ps(static_cast<__mmask16>(of.seen), _mm512_loadu_epi32(of.further),
                                     _mm512_loadu_ps(of_windows + of.first));
#else
  float x[pool_block];
  for (int k = 0; k < pool_block; ++k) x[k] = of_windows[of.first + of.further[k]];
  for (int k = 0; of.seen != 0xffff && k < pool_block; ++k)
    if (!(of.seen >> k & 1)) x[k] = 0;
  return block::load(x);
#endif
}

void repeat(const pool_repeats& p) {
  const int64_t width = p.columns.in, height = p.rows.in, line = p.line;
  const bool adds = p.adds;
  const block factor(p.factor);
  int64_t row = 0;
  const auto fill_up_to = [&](int64_t end, const float* of_windows) {
    if (row >= end) return;
    const auto fill = [=, rows = end - row, windows = p.blocks, plane = p.plane + row * line](int64_t i, auto n) {
      const block share = of_windows ? spread(of_windows, windows[i / pool_block]) * factor : block(0.0f);
      float* to = plane + i;
      for (int64_t y = 0; y < rows; ++y, to += line) {
        __builtin_prefetch(to + 2048, 1);                // the planes that follow are asked for in time
        const block old = adds ? bounded_row<f32>{to, 0, n, 0}.template load<block>(0) : block(0.0f);
        store_first<f32>(to, old + share, n);
      }
    };
    int64_t i = 0;
    for (; width - i >= pool_block; i += pool_block) fill(i, std::integral_constant<int64_t, pool_block>{});
    if (i < width) fill(i, width - i);
    row = end;
  };
  for (int64_t o = 0; o < p.rows.out; ++o) {
    const int64_t begin = o * p.rows.step - p.rows.before;
    fill_up_to(std::min(begin, height), nullptr);
    fill_up_to(std::min(begin + p.rows.window, height), p.of_windows + o * p.columns.out);
  }
  fill_up_to(height, nullptr);
}

}  // namespace

const pool_gradient_table pool_gradients_of = {{find_taps<f32>, find_taps<f16>, find_taps<b16>}, add_shares, repeat};

}  // namespace velt::VELT_ISA
