#include "kernels/sparse_weights/encodings.h"

#include "foundation/element.h"

#include <algorithm>

namespace velt {
namespace {

// Adds the taps of all steps, a few outputs at a time: enough to use what is read, and few enough to stay in registers.
// `place` tells which input of the window a lane takes, most_window for none.
template <class T, class Place>
void add_steps(const lane_steps& s, size_t outputs, size_t scale, tap_lists& taps, Place place) {
  constexpr size_t side_by_side = 4;
  for (size_t first = 0; first < outputs; first += side_by_side) {
    const size_t count = std::min(side_by_side, outputs - first);
    tap* to[side_by_side];
    for (size_t i = 0; i < count; ++i) to[i] = taps.end(first + i);
    const std::byte *codes = s.codes, *weights = s.weights + first * sizeof(T);
    const auto add_step = [&](size_t start, size_t lanes) {
      for (size_t i = 0; i < lanes; ++i) {
        T weight;
        std::memcpy(&weight, weights + i * sizeof(T), sizeof(T));
        const size_t input = place(codes, first + i);
        *to[i] = {static_cast<uint32_t>((start + input) * scale), to_float(weight)};
        to[i] += input < most_window;
      }
      codes += s.code_step;
      weights += s.weight_step;
    };
    if (count == side_by_side)
      for (size_t i = 0; i < s.count; ++i) add_step(s.starts[i], side_by_side);
    else
      for (size_t i = 0; i < s.count; ++i) add_step(s.starts[i], count);
    for (size_t i = 0; i < count; ++i) taps.end_at(first + i, to[i]);
  }
}

template <unsigned shift> size_t place_of_byte(const std::byte* codes, size_t lane) {
  const auto code = static_cast<size_t>(codes[lane]);
  return code < 32 ? code >> shift : most_window;
}
template <unsigned shift> size_t place_of_nibble(const std::byte* codes, size_t lane) {
  return (static_cast<size_t>(codes[nibble_byte(lane)]) >> nibble_shift(lane) & 15) >> shift;
}
size_t place_of_pair(const std::byte* codes, size_t lane) {
  return static_cast<size_t>(codes[lane / 2]) >> lane % 2 * 4 & 15;
}

// Four lists for each output: one for each column of the blocks.
void add_blocks(weights_part& part, size_t outputs, size_t scale) {
  const lane_steps& s = part.steps;
  part.lists = 4;
  part.taps.begin(outputs * 4, s.count, scale);
  const std::byte* weights = s.weights;
  for (size_t i = 0; i < s.count; ++i)
    for (size_t column = 0; column < 4; ++column, weights += 8 * sizeof(half))
      for (size_t lane = 0; lane < outputs; ++lane) {
        half weight;
        std::memcpy(&weight, weights + lane * sizeof weight, sizeof weight);
        part.taps.add(lane * 4 + column, s.starts[2 * i + lane / 4] + column, to_float(weight));
      }
}

}  // namespace

void tap_lists::begin(size_t lists, size_t most, size_t scale) {
  most_ = most + 1;
  scale_ = scale;
  if (taps_.size() < lists * most_) taps_.resize(lists * most_);
  counts_.assign(lists, 0);
}

void spell_out(weights_part& part, size_t scale) {
  const lane_steps& s = part.steps;
  const size_t outputs = part.outputs.end - part.outputs.begin;
  if (part.content == weights_part::in_blocks) return add_blocks(part, outputs, scale);
  part.lists = 1;
  part.taps.begin(outputs, s.count, scale);
  switch (s.codes_as) {
    case lane_steps::floats: return add_steps<float>(s, outputs, scale, part.taps, place_of_byte<2>);
    case lane_steps::halves: return add_steps<half>(s, outputs, scale, part.taps, place_of_byte<1>);
    case lane_steps::nibbles_of_8: return add_steps<half>(s, outputs, scale, part.taps, place_of_nibble<1>);
    case lane_steps::nibbles_of_16: return add_steps<half>(s, outputs, scale, part.taps, place_of_nibble<0>);
    case lane_steps::nibble_pairs: return add_steps<half>(s, outputs, scale, part.taps, place_of_pair);
  }
}

}  // namespace velt
