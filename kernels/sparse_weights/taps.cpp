/*
 * Unpacks encoded sparse weights into lists of taps, each an input index and its weight as a
 * float. `spell_some` takes a run of steps from the front of `part.steps`, empties the lists with
 * `tap_lists::begin`, and lets `add_blocks` or `add_lanes` fill them. It then moves `part.steps`
 * past that run, so repeated calls walk through the whole part until one returns false. Each call
 * overwrites the lists of the previous one.
 */
#include "kernels/sparse_weights/encodings.h"

#include "foundation/element.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// Bits for those of up to 64 codes that name an input.
uint64_t used_codes(const std::byte* codes, size_t count) {
  // The loop below reads 64 bytes, so a shorter tail is copied and padded with 32, the smallest
  // code that names no input.
  std::byte last[64];
  if (count < 64) {
    std::memset(last, 32, sizeof last);
    codes = static_cast<const std::byte*>(std::memcpy(last, codes, count));
  }
  uint64_t empty = 0;
  for (int i = 0; i < 4; ++i) {
    const __m128i some = _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes) + i);
    // The maximum equals the code just when the code is at least 32, which gives an unsigned
    // comparison.
    const __m128i none = _mm_cmpeq_epi8(_mm_max_epu8(some, _mm_set1_epi8(32)), some);
    empty |= static_cast<uint64_t>(static_cast<unsigned>(_mm_movemask_epi8(none))) << 16 * i;
  }
  return ~empty;
}

// Taps of windows, in which many outputs take no input. Steps follow each other without a gap, and have a power of two of
// lanes.
template <class T> void add_windows(const lane_steps& s, tap_lists& taps) {
  const int shift = std::countr_zero(s.lanes);
  const size_t entries = s.count * s.lanes;
  for (size_t first = 0; first < entries; first += 64)
    for (uint64_t used = used_codes(s.codes + first, std::min<size_t>(entries - first, 64)); used != 0; used &= used - 1) {
      // With 8 lanes, entry 19 is lane 3 of step 2. Codes are byte offsets: for fp32 weights, code
      // 12 means input `starts[2] + 3`.
      const size_t entry = first + static_cast<size_t>(std::countr_zero(used));
      T weight;
      std::memcpy(&weight, s.weights + entry * sizeof(T), sizeof(T));
      taps.add(entry & (s.lanes - 1), s.starts[entry >> shift] + static_cast<size_t>(s.codes[entry]) / sizeof(T),
               to_float(weight));
    }
}

// Taps of slots. `place` tells which input of the group an output takes.
template <class Place> void add_slots(const lane_steps& s, size_t outputs, tap_lists& taps, Place place) {
  const std::byte *codes = s.codes, *weights = s.weights;
  for (size_t i = 0; i < s.count; ++i, codes += s.code_step, weights += s.weight_step)
    for (size_t lane = 0; lane < outputs; ++lane) {
      half weight;
      std::memcpy(&weight, weights + lane * sizeof weight, sizeof weight);
      taps.add(lane, s.starts[i] + place(codes, lane), to_float(weight));
    }
}

// A shift of 1 drops the lowest bit of the nibble, so 13 gives place 6 of 8.
template <unsigned shift> size_t place_of_nibble(const std::byte* codes, size_t lane) {
  return (static_cast<size_t>(codes[nibble_byte(lane)]) >> nibble_shift(lane) & 15) >> shift;
}
// Even lanes use the low nibble: lane 5 reads the high nibble of byte 2.
size_t place_of_pair(const std::byte* codes, size_t lane) {
  return static_cast<size_t>(codes[lane / 2]) >> lane % 2 * 4 & 15;
}

void add_lanes(const lane_steps& s, size_t outputs, tap_lists& taps) {
  switch (s.codes_as) {
    case lane_steps::floats: return add_windows<float>(s, taps);
    case lane_steps::halves: return add_windows<half>(s, taps);
    case lane_steps::nibbles_of_8: return add_slots(s, outputs, taps, place_of_nibble<1>);
    case lane_steps::nibbles_of_16: return add_slots(s, outputs, taps, place_of_nibble<0>);
    case lane_steps::nibble_pairs: return add_slots(s, outputs, taps, place_of_pair);
  }
}

// Four lists for each output: one for each column of the blocks.
void add_blocks(const lane_steps& s, size_t outputs, tap_lists& taps) {
  const std::byte* weights = s.weights;
  for (size_t i = 0; i < s.count; ++i)
    for (size_t column = 0; column < 4; ++column, weights += 8 * sizeof(half))
      for (size_t lane = 0; lane < outputs; ++lane) {
        half weight;
        std::memcpy(&weight, weights + lane * sizeof weight, sizeof weight);
        // Each step has two starts, one for each four lanes. Lane 5, column 2 goes to list 22 and
        // reads input `starts[2 * i + 1] + 2`.
        taps.add(lane * 4 + column, s.starts[2 * i + lane / 4] + column, to_float(weight));
      }
}

}  // namespace

// Each list gets room for `most` taps. The ends are set after the resize, which may move the
// storage.
void tap_lists::begin(size_t lists, size_t most, size_t scale) {
  most_ = most;
  scale_ = scale;
  if (taps_.size() < lists * most + 1) taps_.resize(lists * most + 1);
  ends_.resize(lists);
  for (size_t i = 0; i < lists; ++i) ends_[i] = taps_.data() + i * most;
}

bool spell_some(weights_part& part, size_t scale) {
  constexpr size_t near = 1 << 14;                   // floats
  lane_steps& rest = part.steps;
  if (rest.count == 0) return false;
  const bool are_blocks = part.content == weights_part::in_blocks;
  const size_t outputs = part.outputs.end - part.outputs.begin, starts = are_blocks ? 2 : 1;
  // The run stops at the first step that starts `near / scale` inputs or more after the first one:
  // 256 for a scale of 64. It has at least one step, so each call makes progress.
  const size_t end = rest.starts[0] + std::max<size_t>(near / scale, 1);
  lane_steps some = rest;
  for (some.count = 1; some.count < rest.count && rest.starts[some.count * starts] < end;) ++some.count;
  part.lists = are_blocks ? 4 : 1;
  // A step adds at most one tap to a list, so `some.count` is enough room. Windows may have more
  // lanes than the part has outputs, hence the maximum.
  part.taps.begin(std::max(rest.lanes, outputs) * part.lists, some.count, scale);
  if (are_blocks) add_blocks(some, outputs, part.taps);
  else add_lanes(some, outputs, part.taps);
  rest.starts += some.count * starts;
  rest.codes += some.count * rest.code_step;
  rest.weights += some.count * rest.weight_step;
  rest.count -= some.count;
  return true;
}

}  // namespace velt
