#include "kernels/convolution/interleaved_kernels.h"

#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <limits>

namespace velt::VELT_ISA {
namespace {

using all_channels = twice<lanes>;

// As many results as the registers hold beside a weight.
#ifdef __AVX512F__
constexpr size_t results_together = 8;
constexpr float slower = 1;
#elif defined(__AVX__)
constexpr size_t results_together = 4;
constexpr float slower = 1;
#else
constexpr size_t results_together = 2;
constexpr float slower = 1.8f;
#endif

// Calls f(first channel, first element) for blocks of 8 x 8; the last one of a line overlaps the one before.
template <class F> void for_each_block(size_t channels, size_t n, F&& f) {
  for (size_t i = 0; i < n; i += 8)
    for (size_t channel = 0; channel < channels; channel += 8) f(channel, std::min(i, n - 8));
}

// Element i of each channel goes to place(i).
template <class F> void interleave(const float* const* lines, size_t n, float* to, F place) {
  if (n < 8) {
    for (size_t i = 0; i < n; ++i)
      for (size_t c = 0; c < interleaved_channels; ++c) to[place(i) + c] = lines[c][i];
    return;
  }
  for_each_block(interleaved_channels, n, [=](size_t channel, size_t first) {
    lanes x[8];
#pragma GCC unroll 8
    for (size_t c = 0; c < 8; ++c) x[c] = lanes::load(lines[channel + c] + first);
    transpose(x);
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i) x[i].store(to + place(first + i) + channel);
  });
}

void separate(const float* from, size_t n, float* to, ptrdiff_t apart, size_t channels) {
  if (n < 8) {
    for (size_t c = 0; c < channels; ++c, to += apart)
      for (size_t i = 0; i < n; ++i) to[i] = from[i * interleaved_channels + c];
    return;
  }
  for_each_block(channels, n, [=](size_t channel, size_t first) {
    lanes x[8];
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i) x[i] = lanes::load(from + (first + i) * interleaved_channels + channel);
    transpose(x);
#pragma GCC unroll 8
    for (size_t c = 0; c < 8; ++c)
      if (channel + c < channels) x[c].store(to + static_cast<ptrdiff_t>(channel + c) * apart + first);
  });
}

// Those of a window that are summed.
struct kernel_rows {
  int64_t begin, end;
};

bool are_finite(const float* weights, size_t taps) {
  const all_channels infinity(std::numeric_limits<float>::infinity());
  all_channels others(0.0f);
  for (size_t i = 0; i < taps; ++i)
    others = others | ((all_channels::load(weights + i * interleaved_channels) & infinity) == infinity);
  float found[interleaved_channels];
  others.store(found);
  return std::ranges::all_of(found, [](float x) { return x == 0; });
}

// `are_neighbours`: each result sees the elements of the one before, a place further on.
template <size_t N, bool are_neighbours>
void add_results(const interleaved_sums& g, const float* weights, kernel_rows rows, size_t first, float* to) {
  constexpr size_t all = interleaved_channels;
  const float* windows[N];
  all_channels sums[N];
#pragma GCC unroll 8
  for (size_t n = 0; n < N; ++n) {
    windows[n] = g.staged + g.windows[first + n].place;
    sums[n] = all_channels::load(g.start);
  }
  const int64_t width = g.columns.window;
  const ptrdiff_t apart = g.columns.dilation * static_cast<ptrdiff_t>(all);
  weights += rows.begin * width * static_cast<ptrdiff_t>(all);
  for (int64_t row = rows.begin; row < rows.end; ++row) {
    ptrdiff_t at = row * g.rows.dilation * g.line;
    int64_t column = 0;
    for (; are_neighbours && column + 2 <= width; column += 2, at += 2 * apart, weights += 2 * all) {
      const all_channels weight = all_channels::load(weights), next = all_channels::load(weights + all);
      all_channels x = value_barrier(all_channels::load(windows[0] + at));      // else it would be read twice
#pragma GCC unroll 8
      for (size_t n = 0; n < N; ++n) {
        sums[n] = sums[n] + value_barrier(x * weight);
        x = value_barrier(all_channels::load(windows[n] + at + apart));
        sums[n] = sums[n] + value_barrier(x * next);
      }
    }
    for (; column < width; ++column, at += apart, weights += all) {
      const all_channels weight = all_channels::load(weights);
#pragma GCC unroll 8
      for (size_t n = 0; n < N; ++n) sums[n] = sums[n] + value_barrier(all_channels::load(windows[n] + at) * weight);
    }
  }
  const all_channels last = all_channels::load(g.last), zero(0.0f), most(g.most);
#pragma GCC unroll 8
  for (size_t n = 0; n < N; ++n) {
    const all_channels sum = sums[n] + last;
    (g.is_rectified ? min(max(sum, zero), most) : sum).store(to + (first + n) * all);
  }
}

void add(const interleaved_sums& g) {
  const auto taps = static_cast<size_t>(g.rows.window * g.columns.window);
  const size_t count = g.windows.size(), width = static_cast<size_t>(g.columns.out);
  float *const weights = g.memory, *const results = weights + taps * interleaved_channels;
  const int32_t* const places = g.elements.data();
  interleave(g.in, g.elements.size(), g.staged, [=](size_t i) { return static_cast<size_t>(places[i]); });
  const float* lines[interleaved_channels];
  for (size_t c = 0; c < interleaved_channels; ++c) lines[c] = g.weights + std::min(c, g.channels - 1) * taps;
  interleave(lines, taps, weights, [last = taps - 1, are_turned = g.are_turned](size_t i) {
    return (are_turned ? last - i : i) * interleaved_channels;
  });
  const bool skips = g.skips_outside && are_finite(weights, taps);
  const auto seen = [&](size_t first, size_t n) -> kernel_rows {
    if (!skips) return {0, g.rows.window};
    return {g.windows[first + n - 1].first_row, g.windows[first].end_row};
  };
  if (g.columns.step == g.columns.dilation && width >= 4)
    for (size_t row = 0; row < count; row += width)
      for_each_tile<results_together>(width, [&](auto n, size_t first) {
        add_results<n, true>(g, weights, seen(row, 1), row + first, results);
      });
  else
    for_each_tile<results_together>(count, [&](auto n, size_t first) {
      add_results<n, false>(g, weights, seen(first, n), first, results);
    });
  separate(results, count, g.out, g.out_channel, g.channels);
}

}  // namespace

constinit const interleaved_kernels interleaved_table = {add, slower};

}  // namespace velt::VELT_ISA
