#include "kernels/random/pcg32.h"
#include "kernels/random/stream.h"
#include "kernels/random/random_kernels.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

#include <algorithm>
#include <bit>

namespace velt::VELT_ISA {
namespace {

void draw_pcg32(uint64_t* states, uint32_t* words, size_t group_count) {
  constexpr uint64_t multiplier_of_16_steps = 0x8d5e2ddc895abe41, increment_of_16_steps = 0x329cb23ce0f7aa50;
  uint64_t current_states[16];
  std::copy_n(states, 16, current_states);
  for (; group_count-- > 0; words += 16)
    for (int i = 0; i < 16; ++i) {
      words[i] = pcg32::output_word(current_states[i]);
      current_states[i] = current_states[i] * multiplier_of_16_steps + increment_of_16_steps;
    }
  std::copy_n(current_states, 16, states);
}

// Converts 32-bit words to fp32. There is only one rounding, because the conversions of both 16-bit halves are exact.
struct word_to_float {
  using type = uint32_t;
  static lanes load(const uint32_t* p) {
    const int_lanes words = int_lanes::load(reinterpret_cast<const int32_t*>(p));
    return to_lanes(shift_right_logical(words, 16)) * lanes(65536.0f) + to_lanes(words & int_lanes(0xffff));
  }
};
struct raw_word {
  using type = uint32_t;
  static int_lanes load(const uint32_t* p) { return int_lanes::load(reinterpret_cast<const int32_t*>(p)); }
};

void fill_uniform(const uint32_t* random_words, size_t n, float low, float scale, float* out) {
  transform_blocks<f32>(
      out, n, [&](lanes random_word) { return random_word * lanes(scale) + lanes(low); },
      contiguous_reader<word_to_float>{random_words});
}

void fill_bernoulli(const uint32_t* random_words, size_t n, float probability, float* out) {
  transform_blocks<f32>(
      out, n, [&](lanes random_word) { return (random_word * lanes(0x1p-32f) < lanes(probability)) & lanes(1.0f); },
      contiguous_reader<word_to_float>{random_words});
}

void apply_dropout(const uint32_t* random_words, size_t n, uint32_t threshold, float scale, float* x) {
  // With flipped sign bits, a signed comparison has the result of an unsigned one.
  const int_lanes sign_bit(std::numeric_limits<int32_t>::min()),
      signed_threshold(static_cast<int32_t>(threshold ^ 0x80000000u));
  transform_blocks<f32>(
      x, n,
      [&](int_lanes random_word, lanes v) {
        return and_not(from_bits((random_word ^ sign_bit) < signed_threshold), v * lanes(scale));
      },
      contiguous_reader<raw_word>{random_words}, contiguous_reader<f32>{x});
}

// Box-Muller transform. Converts up to sixteen pairs of words to pairs of normally distributed values.
template <class Logarithm>
void box_muller(const uint32_t* random_words, size_t pair_count, float mean, float deviation, float* out,
                Logarithm logarithm) {
  alignas(64) uint32_t radius_words[16] = {}, angle_words[16] = {};
  alignas(64) float cosine_values[16], sine_values[16];
  for (size_t i = 0; i < pair_count; ++i)
    radius_words[i] = random_words[2 * i], angle_words[i] = random_words[2 * i + 1];
  for (size_t i = 0; i < pair_count; i += 8) {
    const lanes uniform = word_to_float::load(radius_words + i) * lanes(0x1p-32f),
                half_turns = word_to_float::load(angle_words + i) * lanes(0x1p-31f);
    // log(0) is replaced by log(2^-127)
    const lanes radius = sqrt(select(uniform == lanes(0.0f), lanes(-88.0296936f), logarithm(uniform)) * lanes(-2.0f));
    // 0, 1 or 2
    const lanes nearest_half_turn = round_to_nearest(half_turns), remainder = half_turns - nearest_half_turn;
    const lanes sign_mask = (nearest_half_turn == lanes(1.0f)) & lanes(-0.0f);
    const auto to_normal = [&](lanes sine) { return radius * (sine ^ sign_mask) * lanes(deviation) + lanes(mean); };
    to_normal(sin_pi(lanes(0.5f) - abs(remainder))).store(cosine_values + i);
    to_normal(sin_pi(remainder)).store(sine_values + i);
  }
  for (size_t i = 0; i < pair_count; ++i) out[2 * i] = cosine_values[i], out[2 * i + 1] = sine_values[i];
}

// Writes normally distributed values. The logarithm for complete blocks of 32 values is faster than that for the
// remaining values.
void fill_normal(const uint32_t* random_words, size_t n, float mean, float deviation, float* out) {
  for (; n >= 32; n -= 32, random_words += 32, out += 32)
    box_muller(random_words, 16, mean, deviation, out, [](lanes a) { return log_of_normal(a); });
  float tail[32];
  box_muller(random_words, (n + 1) / 2, mean, deviation, tail, [](lanes a) { return log_ieee(a); });
  std::copy_n(tail, n, out);
}

// Returns a logarithm that is defined for all values. The logarithm of 0 is -88.03. The sign bit of a negative x counts
// as a part of the exponent, which reduces the result by log(2^256).
lanes gumbel_log(lanes x) { return log_of_normal(x) - (has_sign_bit(x) & lanes(256 * 0.6931472f)); }

// Writes Gumbel noise. Each random word is converted to an fp32 value from 0 to 1. Words that would be rounded to 1 get
// the largest value below 1 instead, because their noise of 88 would exceed all logits.
void fill_gumbel(const uint32_t* random_words, size_t n, float alpha, float beta, float* out) {
  constexpr float max_below_1 = 0x1.fffffep30f;
  transform_blocks<f32>(out, n, [&](int_lanes random_word) {
    const lanes value = min(to_lanes(random_word & int_lanes(0x7fffffff)), lanes(max_below_1)),
                u = value * lanes(0x1p-31f) * lanes(alpha) + lanes(beta);
    return -gumbel_log(lanes(beta) - gumbel_log(u));
  }, contiguous_reader<raw_word>{random_words});
}

// Sums each block of weights with eight interleaved partial sums.
void sum_weight_blocks(const float* weights, size_t n, double* sums) {
  for (;; n -= weight_block_size, weights += weight_block_size, ++sums) {
    double partial_sums[8] = {};
    const size_t block_size = std::min(n, weight_block_size);
    for (size_t i = 0; i + 8 <= block_size; i += 8)
      for (size_t k = 0; k < 8; ++k) partial_sums[k] += weights[i + k];
    for (size_t i = block_size / 8 * 8; i < block_size; ++i) partial_sums[i % 8] += weights[i];
    *sums = ((partial_sums[0] + partial_sums[4]) + (partial_sums[2] + partial_sums[6])) +
            ((partial_sums[1] + partial_sums[5]) + (partial_sums[3] + partial_sums[7]));
    if (n <= weight_block_size) return;
  }
}

// --- Integers ------------------------------------------------------------------------------------------------------
// Rejection sampling. Each integer takes as many random bits as the largest allowed value has. If the bits exceed the
// range, the next bits are taken, so that all values have the same probability.

// Draws `group_count` groups of `group_size` integers from `min_value` to `min_value + max_offset`. The integers of a
// group are drawn in parallel, each from its own random words. While one of them is out of range, all integers of the
// group take further random bits. Those that are in range already may get another valid value.
template <class Word, size_t group_size, class Integer>
void draw_bounded_integers(random_stream& stream, size_t group_count, Integer min_value, Integer max_offset,
                           Integer* out) {
  constexpr int bits = sizeof(Word) * 8;
  constexpr size_t max_buffered_groups = 4096 / sizeof(Word[group_size]);
  const int candidate_bits = std::bit_width(max_offset);
  const Word mask = static_cast<Word>(candidate_bits == 0 ? 0 : ~uint64_t{0} >> (64 - candidate_bits));
  alignas(64) Word words[max_buffered_groups][group_size];
  size_t used_groups = 0, buffered_groups = 0;
  for (; group_count > 0; --group_count, out += group_size) {
    Word bit_buffer[group_size], accepted_values[group_size] = {}, is_pending[group_size];
    std::fill_n(is_pending, group_size, Word{1});
    for (int remaining_bits = -1;; remaining_bits -= candidate_bits) {
      if (remaining_bits < candidate_bits) {
        if (used_groups == buffered_groups) {  // each remaining group needs at least one word per integer
          used_groups = 0, buffered_groups = std::min(max_buffered_groups, group_count);
          stream.draw_words(reinterpret_cast<uint32_t*>(words),
                            buffered_groups * sizeof(Word[group_size]) / sizeof(uint32_t));
        }
        std::copy_n(words[used_groups++], group_size, bit_buffer);
        // 64-bit words are drawn with the upper half first
        if constexpr (group_size == 1 && bits == 64) bit_buffer[0] = std::rotl(bit_buffer[0], 32);
        remaining_bits = bits;
      }
      Word any_pending = 0;
#pragma GCC unroll 1                           // without this, GCC unrolls the loop into scalar code
      for (size_t i = 0; i < group_size; ++i) {
        const Word candidate = bit_buffer[i] & mask;
        const bool is_in_range = candidate <= max_offset;
        accepted_values[i] = is_in_range ? candidate : accepted_values[i];
        is_pending[i] = is_in_range ? Word{0} : is_pending[i];
        any_pending |= is_pending[i];
        bit_buffer[i] = static_cast<Word>(bit_buffer[i] >> candidate_bits % bits);
      }
      if (!any_pending) break;
    }
    for (size_t i = 0; i < group_size; ++i) out[i] = static_cast<Integer>(min_value + accepted_values[i]);
  }
}

// Draws n integers, in groups of 64 bytes. Integers after the last complete group are drawn one by one, from words of
// at least 32 bits.
template <class Integer>
void draw_integers(random_stream& stream, size_t n, uint64_t low, uint64_t value_count, void* out) {
  constexpr size_t group_size = 64 / sizeof(Integer);
  const Integer min_value = static_cast<Integer>(low), max_offset = static_cast<Integer>(value_count - 1);
  Integer* const typed_out = static_cast<Integer*>(out);
  draw_bounded_integers<Integer, group_size>(stream, n / group_size, min_value, max_offset, typed_out);
  draw_bounded_integers<std::common_type_t<Integer, uint32_t>, 1>(stream, n % group_size, min_value, max_offset,
                                                                  typed_out + n / group_size * group_size);
}

}  // namespace

constinit const random_kernels random_table = {
    draw_pcg32, fill_uniform, fill_bernoulli, apply_dropout, fill_normal, fill_gumbel, sum_weight_blocks,
    {draw_integers<uint8_t>, draw_integers<uint16_t>, draw_integers<uint32_t>, draw_integers<uint64_t>}};

}  // namespace velt::VELT_ISA
