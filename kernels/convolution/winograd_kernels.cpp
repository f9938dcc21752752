#include "kernels/convolution/winograd_kernels.h"

#include "kernels/simd/elementwise.h"

#include <algorithm>
#include <utility>

namespace velt::VELT_ISA {
namespace {

using block = twice<lanes>;
constexpr size_t width = lane_count<block>;

// The lines of the matrices stand in pairs. Those of the last three differ only in the sign of what the odd elements
// give.
[[gnu::always_inline]] inline void transform_line(const block (&d)[8], block (&to)[8]) {
  const auto pair = [&](size_t i, block even, block odd) { to[i] = even + odd, to[i + 1] = even - odd; };
  to[0] = block(180.0f) * (d[0] - d[6]) + block(945.0f) * (d[4] - d[2]);
  to[1] = block(180.0f) * (d[7] - d[1]) + block(945.0f) * (d[3] - d[5]);
  pair(2, block(4.25f) * d[4] - (d[2] + d[6]), block(4.25f) * d[3] - (d[1] + d[5]));
  pair(4, block(0.25f) * d[2] - block(1.25f) * d[4] + d[6],
       block(0.5f) * d[1] - block(2.5f) * d[3] + block(2.0f) * d[5]);
  pair(6, block(4.0f) * d[2] - block(5.0f) * d[4] + d[6], block(2.0f) * d[1] - block(2.5f) * d[3] + block(0.5f) * d[5]);
}

void transform_input(const float* window, size_t row, size_t pixel, size_t channels, float* places, size_t step) {
  for (size_t c = 0; c < channels; c += width) {
    block rows[8][8], line[8], to[8];
#pragma GCC unroll 8
    for (size_t y = 0; y < 8; ++y) {
      for (size_t x = 0; x < 8; ++x) line[x] = block::load(window + y * row + x * pixel + c);
      transform_line(line, rows[y]);
    }
#pragma GCC unroll 8
    for (size_t x = 0; x < 8; ++x) {
      for (size_t y = 0; y < 8; ++y) line[y] = rows[y][x];
      transform_line(line, to);
      for (size_t y = 0; y < 8; ++y) to[y].store(places + (8 * x + y) * step + c);
    }
  }
}

template <size_t Pair> [[gnu::always_inline]] inline void transform_taps(const block (&g)[3], block* to) {
  const block one(1 / 180.0f), two(2 / 9.0f);
  const auto pair = [&](block even, block odd, block scale) {
    to[0] = (even + odd) * scale, to[1] = (even - odd) * scale;
  };
  if constexpr (Pair == 0) to[0] = g[0] * one, to[1] = g[2] * one;
  if constexpr (Pair == 1) pair(g[0] + g[2], g[1], two);
  if constexpr (Pair == 2) pair(block(2.0f) * g[0] + block(8.0f) * g[2], block(4.0f) * g[1], one);
  if constexpr (Pair == 3) pair(block(4.0f) * g[0] + g[2], block(2.0f) * g[1], one);
}

template <size_t Pair> void transform_weights(const float* taps, size_t channels, float* places, size_t step) {
  for (size_t c = 0; c < channels * 32; c += width) {
    const float* const from = taps + c / 32 * 9 * 32 + c % 32;
    block rows[3][2], line[3], to[8];
    for (size_t y = 0; y < 3; ++y) {
      for (size_t x = 0; x < 3; ++x) line[x] = block::load(from + (3 * y + x) * 32);
      transform_taps<Pair>(line, rows[y]);
    }
    for (size_t x = 0; x < 2; ++x) {
      for (size_t y = 0; y < 3; ++y) line[y] = rows[y][x];
      transform_taps<0>(line, to);
      transform_taps<1>(line, to + 2);
      transform_taps<2>(line, to + 4);
      transform_taps<3>(line, to + 6);
      for (size_t y = 0; y < 8; ++y) to[y].store(places + (8 * x + y) * step + c);
    }
  }
}

void transform_weights(const float* taps, size_t channels, size_t pair, float* places, size_t step) {
  constexpr decltype(&transform_weights<0>) of_pair[] = {transform_weights<0>, transform_weights<1>,
                                                         transform_weights<2>, transform_weights<3>};
  of_pair[pair](taps, channels, places, step);
}

[[gnu::always_inline]] inline void transform_products(const block (&m)[8], block (&to)[winograd_tile]) {
  const block s1 = m[2] + m[3], t1 = m[2] - m[3], s2 = m[4] + m[5], t2 = m[4] - m[5], s3 = m[6] + m[7],
              t3 = m[6] - m[7];
  to[0] = m[0] + s1 + s2 + block(32.0f) * s3;
  to[1] = t1 + block(2.0f) * t2 + block(16.0f) * t3;
  to[2] = s1 + block(4.0f) * s2 + block(8.0f) * s3;
  to[3] = t1 + block(8.0f) * t2 + block(4.0f) * t3;
  to[4] = s1 + block(16.0f) * s2 + block(2.0f) * s3;
  to[5] = t1 + block(32.0f) * t2 + t3 + m[1];
}

void transform_output(const float* places, size_t step, float* results, size_t row, size_t height, size_t columns) {
  for (size_t c = 0; c < 32; c += width) {
    block rows[8][winograd_tile], line[8], to[winograd_tile];
#pragma GCC unroll 8
    for (size_t y = 0; y < 8; ++y) {
      for (size_t x = 0; x < 8; ++x) line[x] = block::load(places + (8 * x + y) * step + c);
      transform_products(line, rows[y]);
    }
    for (size_t x = 0; x < columns; ++x) {
      for (size_t y = 0; y < 8; ++y) line[y] = rows[y][x];
      transform_products(line, to);
      for (size_t y = 0; y < height; ++y) to[y].store(results + (y * row + x) * 32 + c);
    }
  }
}

}  // namespace

constinit const winograd_kernels winograd_table = {transform_input, transform_weights, transform_output};

}  // namespace velt::VELT_ISA
