// Weights for many rows of input. Outputs are taken in groups, and what an input gives to a group, a slice, is kept in
// the form that suits the number of its weights: whole, weight by weight, or in slots that it shares with others. Two
// formats do so, one for 16 outputs and fp32, one for 32 outputs and fp16.
#pragma once

#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {

inline constexpr uint64_t slice_header = 128;
inline constexpr size_t slice_bytes = 64;            // of a whole one

struct slice_format {
  size_t outputs, value_bytes;                       // of a group; of a weight
  size_t slot_bytes;                                 // what slices share: a slot of two halves, or of one
  size_t lane_bits;                                  // that tell the output of a single weight
  uint64_t room[4];                                  // bytes of workspace for each slice, by section
  constexpr size_t shared_inputs() const { return outputs == 16 ? 2 : 1; }
};
inline constexpr slice_format float_slices = {16, 4, 128, 4, {108, 38, 16, 12}},
                              half_slices = {32, 2, 32, 8, {86, 18, 32, 8}};

// What there is of each form for a group, and how many bits its numbers have.
struct slice_record {
  uint32_t singles = 0, shared = 0, whole = 0;
  uint8_t single_width = 0, shared_width = 0, whole_width = 0, reserved = 0;
};
static_assert(sizeof(slice_record) == 16);

// The sections of a block as encoders write them.
struct slice_sections {
  std::vector<slice_record> records;
  bit_writer fields;
  uint64_t bits = 0;                                 // of the fields
  std::vector<uint64_t> lanes;                       // outputs of single weights, in words of their own for each group
  std::vector<uint64_t> maps;                        // of shared slots: two for each entry
  std::vector<std::byte> areas[2];                   // slots

  void put(uint32_t value, unsigned width) {
    fields.put(width < 32 ? value & ((1u << width) - 1) : value, width);
    bits += width;
  }
  // The maps of each group begin at a multiple of 128 bytes.
  void end_maps() { maps.resize(align_up<size_t>(maps.size(), 16), ~uint64_t{0}); }

  // `nonzero` weights in all. False, after a message, for a block that is no smaller than the dense weights.
  bool write(const slice_format& f, uint32_t id, const dense_weights& from, size_t nonzero,
             const encode_request& request);
};

// What both encoders do alike: T is the type of weights in the block. The group that is being cut, and its sections.
template <class T, const slice_format& f> class slice_encoder {
 protected:
  explicit slice_encoder(const dense_weights& w) : w_(w), counts_(w.inputs) {}

  T weight(size_t output, size_t input) const { return rows_[output * w_.inputs + input]; }

  void read(range outputs) {
    height_ = outputs.end - outputs.begin;
    rows_.assign(f.outputs * w_.inputs, T{});
    w_.read(outputs, rows_.data());
    for (size_t input = 0; input < w_.inputs; ++input) {
      counts_[input] = 0;
      for (size_t o = 0; o < height_; ++o) counts_[input] += is_nonzero(weight(o, input));
      total_ += counts_[input];
    }
  }

  // Value `place` from a slot on.
  void store(size_t area, size_t slot, size_t place, T value) {
    std::vector<std::byte>& to = out_.areas[area];
    const size_t at = slot * f.slot_bytes + place * sizeof value;
    if (to.size() < at + sizeof value) to.resize(std::max(2 * to.size(), at + sizeof value));
    std::memcpy(&to[at], &value, sizeof value);
  }

  // The distance of the first slot, then those of the inputs. Answers their width; 0 for inputs too far apart.
  uint8_t put_steps(size_t first, size_t before, uint32_t most_step) {
    const uint32_t longest = *std::ranges::max_element(steps_), distance = static_cast<uint32_t>(first - before);
    if (longest > most_step) return 0;
    const auto width = static_cast<unsigned>(std::bit_width(std::max({1u, distance, longest})));
    out_.put(distance, width);
    for (const uint32_t step : steps_) out_.put(step, width);
    return static_cast<uint8_t>(width);
  }

  // With so many slots in each area.
  bool write_slots(uint32_t id, const encode_request& request, size_t first, size_t second) {
    out_.areas[0].resize(first * f.slot_bytes), out_.areas[1].resize(second * f.slot_bytes);
    return out_.write(f, id, w_, total_, request);
  }

  const dense_weights& w_;
  std::vector<size_t> counts_;                       // of weights in the slices of the group
  std::vector<T> rows_;
  size_t height_ = 0, total_ = 0;                    // outputs that the group really has; weights of all groups
  std::vector<uint32_t> steps_;                      // from input to input
  slice_sections out_;
};

// Whether a block is made of these weights. A message tells of a workspace that is too small.
bool suits_slices(const slice_format& f, const dense_weights& w, const encode_request& request);

// Encoder cuts the outputs, group by group, and writes the block.
template <const slice_format& f, class Encoder, class... Options>
bool encode_slices(uint32_t id, const dense_weights& w, const encode_request& request, Options... options) {
  if (!suits_slices(f, w, request)) return false;
  Encoder encoder(w, options...);
  for (size_t first = 0; first < w.outputs; first += f.outputs)
    if (!encoder.add({first, std::min(first + f.outputs, w.outputs)}))
      return refuse_when_dumping<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
  return encoder.write(id, request);
}

template <const slice_format& f>
std::unique_ptr<weights_reader> read_slices(const block_reader& block, size_t inputs, size_t outputs);

}  // namespace velt
