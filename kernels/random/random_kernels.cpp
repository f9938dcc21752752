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
  for (size_t group = 0; group < group_count; ++group, words += 16)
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
    const lanes upper_half = to_lanes(shift_right_logical(words, 16));
    const lanes lower_half = to_lanes(words & int_lanes(0xffff));
    return upper_half * lanes(0x1p16f) + lower_half;
  }
};
struct raw_word {
  using type = uint32_t;
  static int_lanes load(const uint32_t* p) { return int_lanes::load(reinterpret_cast<const int32_t*>(p)); }
};

void fill_uniform(const uint32_t* random_words, size_t n, float low, float scale, float* out) {
  const auto to_uniform = [&](lanes random_word) { return random_word * lanes(scale) + lanes(low); };
  transform_blocks<f32>(out, n, to_uniform, contiguous_reader<word_to_float>{random_words});
}

void fill_bernoulli(const uint32_t* random_words, size_t n, float probability, float* out) {
  const auto to_bernoulli = [&](lanes random_word) {
    const lanes is_one = random_word * lanes(0x1p-32f) < lanes(probability);
    return is_one & lanes(1.0f);
  };
  transform_blocks<f32>(out, n, to_bernoulli, contiguous_reader<word_to_float>{random_words});
}

void apply_dropout(const uint32_t* random_words, size_t n, uint32_t threshold, float scale, float* x) {
  // With flipped sign bits, a signed comparison has the result of an unsigned one.
  const int_lanes sign_bit(std::numeric_limits<int32_t>::min());
  const int_lanes signed_threshold(static_cast<int32_t>(threshold ^ 0x80000000u));
  const auto scale_or_drop = [&](int_lanes random_word, lanes v) {
    const lanes is_dropped = from_bits((random_word ^ sign_bit) < signed_threshold);
    return and_not(is_dropped, v * lanes(scale));
  };
  transform_blocks<f32>(x, n, scale_or_drop, contiguous_reader<raw_word>{random_words}, contiguous_reader<f32>{x});
}

// Box-Muller transform. Converts up to sixteen pairs of words to pairs of normally distributed values. If u and v are
// the words of a pair, as numbers from 0 to 1, the values are sqrt(-2 * log(u)) times the cosine and the sine of
// 2 * pi * v. They are multiplied by `deviation`, and `mean` is added.
template <class Logarithm>
void box_muller(const uint32_t* random_words, size_t pair_count, float mean, float deviation, float* out,
                Logarithm logarithm) {
  alignas(64) uint32_t radius_words[16] = {}, angle_words[16] = {};
  alignas(64) float cosine_values[16], sine_values[16];
  for (size_t i = 0; i < pair_count; ++i) {
    radius_words[i] = random_words[2 * i];
    angle_words[i] = random_words[2 * i + 1];
  }
  for (size_t i = 0; i < pair_count; i += 8) {
    constexpr float log_of_zero = -88.0296936f;  // log(2^-127), used instead of -infinity
    const lanes uniform = word_to_float::load(radius_words + i) * lanes(0x1p-32f);
    // The angle is a number of half turns from 0 to 2. It is loaded here, since the function takes up to 8 % longer if
    // the processor only gets to it after the logarithm.
    const lanes half_turns = word_to_float::load(angle_words + i) * lanes(0x1p-31f);
    const lanes log_of_uniform = select(uniform == lanes(0.0f), lanes(log_of_zero), logarithm(uniform));
    const lanes radius = sqrt(log_of_uniform * lanes(-2.0f));
    // The sine and the cosine change their sign with each half turn.
    const lanes nearest_half_turn = round_to_nearest(half_turns);
    const lanes remainder = half_turns - nearest_half_turn;
    const lanes sign_mask = (nearest_half_turn == lanes(1.0f)) & lanes(-0.0f);
    const auto to_normal = [&](lanes sine) { return radius * (sine ^ sign_mask) * lanes(deviation) + lanes(mean); };
    to_normal(sin_pi(lanes(0.5f) - abs(remainder))).store(cosine_values + i);
    to_normal(sin_pi(remainder)).store(sine_values + i);
  }
  for (size_t i = 0; i < pair_count; ++i) {
    out[2 * i] = cosine_values[i];
    out[2 * i + 1] = sine_values[i];
  }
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
lanes gumbel_log(lanes x) {
  constexpr float log_of_2 = 0.6931472f;
  return log_of_normal(x) - (has_sign_bit(x) & lanes(256 * log_of_2));
}

// Writes Gumbel noise. Each random word is converted to an fp32 value from 0 to 1. Words that would be rounded to 1 get
// the largest value below 1 instead, because their noise of 88 would exceed all logits.
void fill_gumbel(const uint32_t* random_words, size_t n, float alpha, float beta, float* out) {
  constexpr float max_value = 0x1.fffffep30f;    // the largest float below 2^31
  const auto to_gumbel = [&](int_lanes random_word) {
    const lanes value = min(to_lanes(random_word & int_lanes(0x7fffffff)), lanes(max_value));
    const lanes u = value * lanes(0x1p-31f) * lanes(alpha) + lanes(beta);
    return -gumbel_log(lanes(beta) - gumbel_log(u));
  };
  transform_blocks<f32>(out, n, to_gumbel, contiguous_reader<raw_word>{random_words});
}

// Sums up to `weight_block_size` weights, with eight interleaved partial sums.
double sum_weights(const float* weights, size_t n) {
  double partial_sums[8] = {};
  for (size_t i = 0; i + 8 <= n; i += 8)
    for (size_t k = 0; k < 8; ++k) partial_sums[k] += weights[i + k];
  for (size_t i = n / 8 * 8; i < n; ++i) partial_sums[i % 8] += weights[i];
  return ((partial_sums[0] + partial_sums[4]) + (partial_sums[2] + partial_sums[6])) +
         ((partial_sums[1] + partial_sums[5]) + (partial_sums[3] + partial_sums[7]));
}

void sum_weight_blocks(const float* weights, size_t n, double* sums) {
  size_t begin = 0;
  do {                                           // once without weights, too: writes a single 0
    *sums = sum_weights(weights + begin, std::min(n - begin, weight_block_size));
    ++sums;
    begin += weight_block_size;
  } while (begin < n);
}

// --- Integers ------------------------------------------------------------------------------------------------------
// Rejection sampling. Each integer takes as many random bits as the largest allowed value has. If the bits exceed the
// range, the next bits are taken, so that all values have the same probability.

// Reads groups of random words from a stream, through a buffer of 4096 bytes.
template <class Word, size_t group_size> class word_group_reader {
 public:
  explicit word_group_reader(random_stream& stream) : stream_(stream) {}

  // Reads the next group. The caller has to read at least `min_remaining_groups` more, including this one. No further
  // words are drawn from the stream, so that later calls find it at the right position.
  void read_group(size_t min_remaining_groups, Word* group) {
    if (next_group_ == buffered_groups_) {
      next_group_ = 0;
      buffered_groups_ = std::min(max_buffered_groups, min_remaining_groups);
      stream_.draw_words(reinterpret_cast<uint32_t*>(groups_), buffered_groups_ * group_bytes / sizeof(uint32_t));
    }
    std::copy_n(groups_[next_group_], group_size, group);
    ++next_group_;
    // Single 64-bit words are drawn with the upper half first.
    if constexpr (group_size == 1 && sizeof(Word) == 8) group[0] = std::rotl(group[0], 32);
  }

 private:
  static constexpr size_t group_bytes = sizeof(Word[group_size]);
  static constexpr size_t max_buffered_groups = 4096 / group_bytes;

  random_stream& stream_;
  size_t next_group_ = 0, buffered_groups_ = 0;
  alignas(64) Word groups_[max_buffered_groups][group_size];
};

// Draws `group_count` groups of `group_size` integers from `min_value` to `min_value + max_offset`. Each integer has
// its own random words, from which it takes candidates for its offset. With a `max_offset` of 5, candidates have 3
// bits: the word 0b...010'111 has the candidate 7, which is out of range, and then 2, which is accepted.
//
// The integers of a group are drawn in parallel. While one of them is out of range, all integers of the group take
// further candidates. Those that are in range already may get another valid value. The order in which random words are
// used determines the results, and must not change.
template <class Word, size_t group_size, class Integer>
void draw_bounded_integers(random_stream& stream, size_t group_count, Integer min_value, Integer max_offset,
                           Integer* out) {
  constexpr int bits_per_word = sizeof(Word) * 8;
  const int candidate_bits = std::bit_width(max_offset);
  const Word candidate_mask = static_cast<Word>(candidate_bits == 0 ? 0 : ~uint64_t{0} >> (64 - candidate_bits));
  // If a candidate has all bits of a word, the next one comes from a new word. Shifting out all bits would be
  // undefined.
  const int shift_to_next_candidate = candidate_bits % bits_per_word;
  word_group_reader<Word, group_size> reader(stream);
  for (; group_count > 0; --group_count, out += group_size) {
    Word random_bits[group_size], accepted_offsets[group_size] = {}, is_pending[group_size];
    std::fill_n(is_pending, group_size, Word{1});
    // The remaining groups need at least `group_count` reads, so the reader may draw the words for them at once.
    reader.read_group(group_count, random_bits);
    int remaining_bits = bits_per_word;
    while (true) {
      Word any_pending = 0;
#pragma GCC unroll 1                           // without this, GCC unrolls the loop into scalar code
      for (size_t i = 0; i < group_size; ++i) {
        const Word candidate = random_bits[i] & candidate_mask;
        const bool is_in_range = candidate <= max_offset;
        accepted_offsets[i] = is_in_range ? candidate : accepted_offsets[i];
        is_pending[i] = is_in_range ? Word{0} : is_pending[i];
        any_pending |= is_pending[i];
        random_bits[i] = static_cast<Word>(random_bits[i] >> shift_to_next_candidate);
      }
      if (!any_pending) break;
      remaining_bits -= candidate_bits;
      const bool needs_new_words = remaining_bits < candidate_bits;
      if (needs_new_words) {
        reader.read_group(group_count, random_bits);
        remaining_bits = bits_per_word;
      }
    }
    for (size_t i = 0; i < group_size; ++i) out[i] = static_cast<Integer>(min_value + accepted_offsets[i]);
  }
}

// Draws n integers, in groups of 64 bytes. Integers after the last complete group are drawn one by one, from words of
// at least 32 bits.
template <class Integer>
void draw_integers(random_stream& stream, size_t n, uint64_t low, uint64_t value_count, void* out) {
  constexpr size_t group_size = 64 / sizeof(Integer);
  using single_word = std::common_type_t<Integer, uint32_t>;
  const Integer min_value = static_cast<Integer>(low);
  const Integer max_offset = static_cast<Integer>(value_count - 1);
  const size_t group_count = n / group_size, tail_count = n % group_size;
  Integer* const integers = static_cast<Integer*>(out);
  Integer* const tail = integers + group_count * group_size;
  draw_bounded_integers<Integer, group_size>(stream, group_count, min_value, max_offset, integers);
  draw_bounded_integers<single_word, 1>(stream, tail_count, min_value, max_offset, tail);
}

}  // namespace

constinit const random_kernels random_table = {
    .draw_pcg32 = draw_pcg32,
    .fill_uniform = fill_uniform,
    .fill_bernoulli = fill_bernoulli,
    .apply_dropout = apply_dropout,
    .fill_normal = fill_normal,
    .fill_gumbel = fill_gumbel,
    .sum_weight_blocks = sum_weight_blocks,
    .fill_integers = {draw_integers<uint8_t>, draw_integers<uint16_t>, draw_integers<uint32_t>,
                      draw_integers<uint64_t>}};

}  // namespace velt::VELT_ISA
