#include "kernels/convolution/interleaved_kernels.h"

#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

using all_channels = twice<lanes>;

// As many results as the registers hold beside a weight.
#ifdef __AVX512F__
constexpr size_t results_together = 8;
#elif defined(__AVX__)
constexpr size_t results_together = 4;
#else
constexpr size_t results_together = 2;
#endif

// Calls f(first channel, first element) for blocks of 8 x 8; the last one of a line overlaps the one before.
template <class F> void for_each_block(size_t channels, size_t n, F&& f) {
  for (size_t i = 0; i < n; i += 8)
    for (size_t channel = 0; channel < channels; channel += 8) f(channel, std::min(i, n - 8));
}

// Element i of each channel goes to place(i). Channels that aren't there repeat the last one.
template <class F> void interleave(const float* from, ptrdiff_t apart, size_t channels, size_t n, float* to, F place) {
  const float* lines[interleaved_channels];
  for (size_t c = 0; c < interleaved_channels; ++c)
    lines[c] = from + static_cast<ptrdiff_t>(std::min(c, channels - 1)) * apart;
  if (n < 8) {
    for (size_t i = 0; i < n; ++i)
      for (size_t c = 0; c < interleaved_channels; ++c) to[place(i) + c] = lines[c][i];
    return;
  }
  for_each_block(interleaved_channels, n, [&](size_t channel, size_t first) {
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
  for_each_block(channels, n, [&](size_t channel, size_t first) {
    lanes x[8];
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i) x[i] = lanes::load(from + (first + i) * interleaved_channels + channel);
    transpose(x);
#pragma GCC unroll 8
    for (size_t c = 0; c < 8; ++c)
      if (channel + c < channels) x[c].store(to + static_cast<ptrdiff_t>(channel + c) * apart + first);
  });
}

template <size_t N> void add_results(const interleaved_sums& g, const float* weights, size_t first, float* to) {
  const float* windows[N];
  all_channels sums[N];
#pragma GCC unroll 8
  for (size_t n = 0; n < N; ++n) windows[n] = g.staged + g.windows[first + n], sums[n] = all_channels::load(g.start);
  for (const int32_t tap : g.taps) {
    const all_channels weight = all_channels::load(weights);
    weights += interleaved_channels;
#pragma GCC unroll 8
    for (size_t n = 0; n < N; ++n) sums[n] = sums[n] + together(all_channels::load(windows[n] + tap) * weight);
  }
  const all_channels last = all_channels::load(g.last), zero(0.0f), most(g.most);
#pragma GCC unroll 8
  for (size_t n = 0; n < N; ++n) {
    const all_channels sum = sums[n] + last;
    (g.is_rectified ? min(max(sum, zero), most) : sum).store(to + (first + n) * interleaved_channels);
  }
}

void add(const interleaved_sums& g) {
  const size_t taps = g.taps.size(), count = g.windows.size();
  float *const weights = g.memory, *const results = weights + taps * interleaved_channels;
  interleave(g.in, g.in_channel, g.channels, g.elements.size(), g.staged,
             [&](size_t i) { return static_cast<size_t>(g.elements[i]); });
  interleave(g.weights, static_cast<ptrdiff_t>(taps), g.channels, taps, weights,
             [&](size_t i) { return (g.are_turned ? taps - 1 - i : i) * interleaved_channels; });
  by_tiles<results_together>(count, [&](auto n, size_t first) { add_results<n>(g, weights, first, results); });
  separate(results, count, g.out, g.out_channel, g.channels);
}

}  // namespace

constinit const interleaved_kernels interleaved_table = {add};

}  // namespace velt::VELT_ISA
