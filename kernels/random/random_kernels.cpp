#include "kernels/random/pcg32.h"
#include "kernels/random/stream.h"
#include "kernels/random/values.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

#include <algorithm>
#include <bit>

namespace velt::VELT_ISA {
namespace {

void draw_pcg32(uint64_t* states, uint32_t* words, size_t groups) {
  constexpr uint64_t sixteen_steps = 0x8d5e2ddc895abe41, sixteen_increments = 0x329cb23ce0f7aa50;
  uint64_t now[16];
  std::copy_n(states, 16, now);
  for (; groups-- > 0; words += 16)
    for (int i = 0; i < 16; ++i) {
      words[i] = pcg32::word_of(now[i]);
      now[i] = now[i] * sixteen_steps + sixteen_increments;
    }
  std::copy_n(now, 16, states);
}

// Words as floats, rounded once: both halves are exact.
struct word_floats {
  using type = uint32_t;
  static lanes load(const uint32_t* p) {
    const int_lanes words = int_lanes::load(reinterpret_cast<const int32_t*>(p));
    return to_lanes(shift_right_logical(words, 16)) * lanes(65536.0f) + to_lanes(words & int_lanes(0xffff));
  }
};
struct word_bits {
  using type = uint32_t;
  static int_lanes load(const uint32_t* p) { return int_lanes::load(reinterpret_cast<const int32_t*>(p)); }
};

void uniform(const uint32_t* words, size_t n, float low, float scale, float* out) {
  transform_blocks<f32>(out, n, [&](lanes w) { return w * lanes(scale) + lanes(low); }, contiguous<word_floats>{words});
}

void bernoulli(const uint32_t* words, size_t n, float probability, float* out) {
  transform_blocks<f32>(out, n, [&](lanes w) { return (w * lanes(0x1p-32f) < lanes(probability)) & lanes(1.0f); },
                  contiguous<word_floats>{words});
}

void drop(const uint32_t* words, size_t n, uint32_t threshold, float scale, float* x) {
  // Signed comparison, with the highest bits turned.
  const int_lanes top(std::numeric_limits<int32_t>::min()), limit(static_cast<int32_t>(threshold ^ 0x80000000u));
  transform_blocks<f32>(x, n,
                        [&](int_lanes w, lanes v) { return and_not(from_bits((w ^ top) < limit), v * lanes(scale)); },
                  contiguous<word_bits>{words}, contiguous<f32>{x});
}

// Up to sixteen pairs.
template <class Logarithm>
void transform_pairs(const uint32_t* words, size_t pairs, float mean, float deviation, float* out,
                     Logarithm logarithm) {
  alignas(64) uint32_t radii[16] = {}, angles[16] = {};
  alignas(64) float first[16], second[16];
  for (size_t i = 0; i < pairs; ++i) radii[i] = words[2 * i], angles[i] = words[2 * i + 1];
  for (size_t i = 0; i < pairs; i += 8) {
    const lanes a = word_floats::load(radii + i) * lanes(0x1p-32f),
                turns = word_floats::load(angles + i) * lanes(0x1p-31f);
    // The smallest logarithm stands for that of 0.
    const lanes radius = sqrt(select(a == lanes(0.0f), lanes(-88.0296936f), logarithm(a)) * lanes(-2.0f));
    const lanes whole = nearest(turns), rest = turns - whole;              // whole: 0, 1 or 2 half turns
    const lanes sign = (whole == lanes(1.0f)) & lanes(-0.0f);
    const auto value = [&](lanes of_angle) { return radius * (of_angle ^ sign) * lanes(deviation) + lanes(mean); };
    value(sin_pi(lanes(0.5f) - abs(rest))).store(first + i);
    value(sin_pi(rest)).store(second + i);
  }
  for (size_t i = 0; i < pairs; ++i) out[2 * i] = first[i], out[2 * i + 1] = second[i];
}

// Blocks of 32 have a logarithm of their own.
void normal(const uint32_t* words, size_t n, float mean, float deviation, float* out) {
  for (; n >= 32; n -= 32, words += 32, out += 32)
    transform_pairs(words, 16, mean, deviation, out, [](lanes a) { return log_core(a); });
  float last[32];
  transform_pairs(words, (n + 1) / 2, mean, deviation, last, [](lanes a) { return log_ieee(a); });
  std::copy_n(last, n, out);
}

// A logarithm of anything: 0 gives -88.03, and a sign counts as an exponent that is 256 lower.
lanes gumbel_log(lanes x) { return log_core(x) - (has_sign(x) & lanes(256 * 0.6931472f)); }

// The last words would round up to 1, whose noise of 88 outdoes any value.
void gumbel(const uint32_t* words, size_t n, float alpha, float beta, float* out) {
  constexpr float below_1 = 0x1.fffffep30f;
  transform_blocks<f32>(out, n, [&](int_lanes w) {
    const lanes number = min(to_lanes(w & int_lanes(0x7fffffff)), lanes(below_1)),
                u = number * lanes(0x1p-31f) * lanes(alpha) + lanes(beta);
    return -gumbel_log(lanes(beta) - gumbel_log(u));
  }, contiguous<word_bits>{words});
}

// Eight sums run side by side.
void sum_blocks(const float* weights, size_t n, double* sums) {
  for (;; n -= weight_block, weights += weight_block, ++sums) {
    double parts[8] = {};
    const size_t some = std::min(n, weight_block);
    for (size_t i = 0; i + 8 <= some; i += 8)
      for (size_t k = 0; k < 8; ++k) parts[k] += weights[i + k];
    for (size_t i = some / 8 * 8; i < some; ++i) parts[i % 8] += weights[i];
    *sums = ((parts[0] + parts[4]) + (parts[2] + parts[6])) + ((parts[1] + parts[5]) + (parts[3] + parts[7]));
    if (n <= weight_block) return;
  }
}

// --- Integers ------------------------------------------------------------------------------------------------------
// Bits of random words, as many as the largest value needs. What lies above the range is thrown away, and the next bits
// are tried: so every value is as likely as the others.

// Lines of n values, for each of which there is a random word. All go on until each has a value; one that has may take
// another.
template <class word, size_t n, class W>
void draw_lines(random_stream& stream, size_t lines, W first, W last, W* to) {
  constexpr int bits = sizeof(word) * 8;
  constexpr size_t most = 4096 / sizeof(word[n]);
  const int width = std::bit_width(last);
  const word mask = static_cast<word>(width == 0 ? 0 : ~uint64_t{0} >> (64 - width));
  alignas(64) word drawn[most][n];
  size_t used = 0, there = 0;
  for (; lines > 0; --lines, to += n) {
    word rest[n], values[n] = {}, waiting[n];
    std::fill_n(waiting, n, word{1});
    for (int left = -1;; left -= width) {
      if (left < width) {
        if (used == there) {                   // each line that is still to come takes words once at least
          used = 0, there = std::min(most, lines);
          stream.draw(reinterpret_cast<uint32_t*>(drawn), there * sizeof(word[n]) / sizeof(uint32_t));
        }
        std::copy_n(drawn[used++], n, rest);
        if constexpr (n == 1 && bits == 64) rest[0] = std::rotl(rest[0], 32);      // its first half is the upper one
        left = bits;
      }
      word any = 0;
#pragma GCC unroll 1                           // eight lanes would be written out, one by one
      for (size_t i = 0; i < n; ++i) {
        const word candidate = rest[i] & mask;
        const bool fits = candidate <= last;
        values[i] = fits ? candidate : values[i];
        waiting[i] = fits ? word{0} : waiting[i];
        any |= waiting[i];
        rest[i] = static_cast<word>(rest[i] >> width % bits);
      }
      if (!any) break;
    }
    for (size_t i = 0; i < n; ++i) to[i] = static_cast<W>(first + values[i]);
  }
}

// The last values, which fill no line, have words of 32 bits at least.
template <class W> void draw_integers(random_stream& stream, size_t n, uint64_t low, uint64_t count, void* out) {
  constexpr size_t group = 64 / sizeof(W);
  const W first = static_cast<W>(low), last = static_cast<W>(count - 1);
  W* const to = static_cast<W*>(out);
  draw_lines<W, group>(stream, n / group, first, last, to);
  draw_lines<std::common_type_t<W, uint32_t>, 1>(stream, n % group, first, last, to + n / group * group);
}

}  // namespace

constinit const random_kernels random_table = {
    draw_pcg32, uniform, bernoulli, drop, normal, gumbel, sum_blocks,
    {draw_integers<uint8_t>, draw_integers<uint16_t>, draw_integers<uint32_t>, draw_integers<uint64_t>}};

}  // namespace velt::VELT_ISA
