#include "kernels/sparse_weights/encodings.h"

#include "foundation/element.h"

namespace velt {
namespace {

// Adds the taps of all steps. `place` tells which input of the window a lane takes, most_window for none.
template <class T, class Place>
void add_steps(const lane_steps& s, size_t outputs, tap_lists& taps, Place place) {
  const std::byte *codes = s.codes, *weights = s.weights;
  for (size_t i = 0; i < s.count; ++i, codes += s.code_step, weights += s.weight_step)
    for (size_t lane = 0; lane < outputs; ++lane) {
      T weight;
      std::memcpy(&weight, weights + lane * sizeof(T), sizeof(T));
      const size_t input = place(codes, lane);
      taps.add_if(lane, s.starts[i] + input, to_float(weight), input < most_window);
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
    case lane_steps::floats: return add_steps<float>(s, outputs, part.taps, place_of_byte<2>);
    case lane_steps::halves: return add_steps<half>(s, outputs, part.taps, place_of_byte<1>);
    case lane_steps::nibbles_of_8: return add_steps<half>(s, outputs, part.taps, place_of_nibble<1>);
    case lane_steps::nibbles_of_16: return add_steps<half>(s, outputs, part.taps, place_of_nibble<0>);
    case lane_steps::nibble_pairs: return add_steps<half>(s, outputs, part.taps, place_of_pair);
  }
}

}  // namespace velt
