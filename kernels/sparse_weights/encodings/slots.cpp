// Structured fp16 weights. For every group of 8 or 16 inputs, each output keeps the same small number of slots: a
// weight, and a nibble that tells its place in the group. Slots without a weight hold +0 for the last input of the
// group.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

namespace velt {
namespace {

// Which outputs stand side by side, and where their nibbles are.
enum class slot_order {
  blocks,                                            // of 32 outputs
  shrinking_blocks,                                  // of 32, then of 8 outputs; the last group may be short
  tiles                                              // of 2048 or 1024 outputs, then halves of that
};

struct slot_format {
  uint32_t id;
  size_t group, slots;
  slot_order order;
  uint64_t header, alignment;                        // of the second section
  uint64_t slots_per_operation;                      // which the statistics count
  const char *name, *long_name = "", *unit = "neon";

  bool has_tiles() const { return order == slot_order::tiles; }
  bool fits(size_t inputs, size_t outputs) const {
    constexpr size_t most = std::numeric_limits<uint32_t>::max();
    if (inputs > most || outputs > most || inputs < (has_tiles() ? 32 : 16)) return false;
    if (order == slot_order::shrinking_blocks) return true;
    return inputs % group == 0 && outputs % 32 == 0 && (outputs > 0 || !has_tiles());
  }
};

constexpr size_t widest_tile(size_t batch_size) { return batch_size < 2 ? 2048 : 1024; }

// How many outputs stand side by side from `first` on; there may be fewer. `before`: the same of the block before.
size_t next_lanes(const slot_format& f, size_t first, size_t outputs, size_t before) {
  const size_t rest = outputs - first;
  if (f.has_tiles()) return std::min(before, std::bit_floor(rest));
  return rest >= 32 || f.order == slot_order::blocks ? 32 : 8;
}

struct nibble { size_t byte; unsigned shift; };
// Of a slot among those of a group.
nibble find_nibble(const slot_format& f, size_t lanes, size_t slot, size_t lane) {
  if (f.has_tiles()) return {slot * lanes / 2 + lane / 2, static_cast<unsigned>(lane % 2) * 4};
  if (lanes == 8) return {lane, static_cast<unsigned>(slot) * 4};
  return {slot * 16 + nibble_byte(lane), nibble_shift(lane)};
}

// The groups of an output. A short one at the end has a window that begins earlier, and lasts as long as any other; one
// or two inputs are kept as they are instead, for all outputs.
struct groups {
  size_t whole = 0, windows = 0, columns = 0;

  groups(const slot_format& f, size_t inputs) : whole(inputs / f.group), windows(whole) {
    const size_t rest = inputs % f.group;
    if (rest >= 3) ++windows;
    else columns = rest;
  }
  size_t count() const { return windows + (columns > 0); }
  size_t start(const slot_format& f, size_t inputs, size_t g) const {
    return g < whole ? g * f.group : inputs - f.group;
  }
};

// Where the sections begin.
struct sections { uint64_t places = 0, weights = 0, size = 0; };

std::optional<sections> sections_of(const slot_format& f, size_t inputs, size_t outputs) {
  const groups all(f, inputs);
  const uint64_t lanes = align_up<uint64_t>(outputs, 8);
  const auto nibbles = checked_mul<uint64_t>(lanes * f.slots / 2, all.windows);
  const auto kept = checked_mul<uint64_t>(lanes * 2, all.windows * f.slots + all.columns);
  if (!nibbles || !kept || *kept > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  if (f.has_tiles()) {
    const uint64_t places = f.header + align_up<uint64_t>(*kept, f.alignment);
    return sections{places, f.header, places + *nibbles};
  }
  // Blocks of 8 outputs, and half of one for every group but a group of columns.
  const uint64_t blocks = lanes / 8;
  const uint64_t room = f.order != slot_order::shrinking_blocks
                            ? *nibbles
                            : 16 * ((all.count() * blocks + 1) / 2 - (all.columns > 0 ? blocks / 2 : 0));
  return sections{f.header, f.header + room, f.header + room + *kept};
}

class encoder {
 public:
  encoder(const slot_format& f, const dense_weights& w) : f_(f), w_(w), groups_(f, w.inputs) {}

  // False for a group with more weights than it has slots.
  bool add_all(size_t batch_size) {
    for (size_t first = 0, lanes = widest_tile(batch_size); first < w_.outputs; first += lanes) {
      lanes = next_lanes(f_, first, w_.outputs, lanes);
      if (!add({first, std::min(first + lanes, w_.outputs)}, lanes)) return false;
    }
    return true;
  }

  bool write(const encode_request& request) {
    if (count_ <= w_.outputs * groups_.count())
      return refuse_when_dumping<false>(
          "VELT Fully Connected Sparsify: tried structured %s but number of non zeros is vey low %zu", f_.name, count_);
    const auto at = sections_of(f_, w_.inputs, w_.outputs);
    if (!at) return false;
    block_sections block(f_.header);
    if (f_.has_tiles()) {
      block.add(weights_);
      block.add(places_, f_.alignment);
      block.set(8, at->weights);
      block.set(16, at->places);
      block.set<uint64_t>(32, widest_tile(request.batch_size));
    } else {
      places_.resize(at->weights - at->places);
      block.add(places_);
      block.add(weights_);
      block.set(8, static_cast<uint32_t>(at->places));
      block.set(12, static_cast<uint32_t>(at->weights));
    }
    if (!write_block(block, f_.id, w_, request)) return false;
    if (f_.order == slot_order::shrinking_blocks)
      log_weights("fp16 batch single", count_, operations_, w_, request);
    else
      log_when_dumping(text<256>("VELT Fully Connected Sparse Info: fp16 batch single%s %zu * %zu, num non-zero %zu, "
                                 "number of %s fma %zu, sparsify size in bytes %zu%s", f_.long_name, w_.inputs,
                                 w_.outputs, count_, f_.unit, operations_, static_cast<size_t>(block.size()),
                                 f_.has_tiles() ? "\n" : "").c_str());
    return true;
  }

 private:
  bool add(range outputs, size_t lanes) {
    const size_t count = outputs.end - outputs.begin;
    rows_.resize(count * w_.inputs);
    w_.read(outputs, rows_.data());
    for (size_t g = 0; g < groups_.windows; ++g) {
      const size_t places = places_.size(), weights = weights_.size();
      places_.resize(places + lanes * f_.slots / 2);
      weights_.resize(weights + lanes * f_.slots);
      for (size_t lane = 0; lane < count; ++lane)
        if (!add_group(&rows_[lane * w_.inputs], g, lanes, lane, &places_[places], &weights_[weights])) return false;
    }
    for (size_t column = w_.inputs - groups_.columns; column < w_.inputs; ++column) {
      for (size_t lane = 0; lane < count; ++lane) {
        weights_.push_back(rows_[lane * w_.inputs + column]);
        count_ += is_nonzero(weights_.back());
      }
      weights_.resize(weights_.size() + lanes - count);
    }
    operations_ += groups_.windows * lanes * f_.slots / f_.slots_per_operation;
    if (groups_.columns > 0) operations_ += lanes == 32 ? 8 : groups_.columns;
    return true;
  }

  bool add_group(const uint16_t* row, size_t g, size_t lanes, size_t lane, uint8_t* places, uint16_t* weights) {
    const size_t start = groups_.start(f_, w_.inputs, g), first = g * f_.group - start, scale = 16 / f_.group;
    size_t slot = 0;
    for (size_t i = first; i < f_.group; ++i) {
      if (!is_nonzero(row[start + i])) continue;
      if (slot == f_.slots) return false;
      put(places, lanes, slot, lane, i * scale);
      weights[slot++ * lanes + lane] = row[start + i];
    }
    count_ += slot;
    for (; slot < f_.slots; ++slot) put(places, lanes, slot, lane, (f_.group - 1) * scale);
    return true;
  }
  void put(uint8_t* places, size_t lanes, size_t slot, size_t lane, size_t code) const {
    const nibble n = find_nibble(f_, lanes, slot, lane);
    places[n.byte] |= static_cast<uint8_t>(code << n.shift);
  }

  const slot_format& f_;
  const dense_weights& w_;
  const groups groups_;
  std::vector<uint16_t> rows_;
  std::vector<uint8_t> places_;
  std::vector<uint16_t> weights_;
  size_t count_ = 0, operations_ = 0;
};

class reader : public weights_reader {
 public:
  reader(const slot_format& f, const block_reader& block, size_t inputs, size_t outputs, const sections& at)
      : f_(f), inputs_(inputs), outputs_(outputs), groups_(f, inputs), places_(block.section(at.places, 0)),
        weights_(block.section(at.weights, 0)), widest_(f.has_tiles() ? block.long_word(32) : 0) {
    for (size_t g = 0; g < groups_.windows; ++g) {
      starts_.push_back(static_cast<uint32_t>(groups_.start(f, inputs, g)));
      starts_of_slots_.insert(starts_of_slots_.end(), f.slots, starts_.back());
    }
    suits_few_rows = !f.has_tiles() && groups_.columns == 0;
  }

  // Blocks of more than 32 outputs have several parts.
  bool find_next(part_place& place) const override {
    const size_t output = place.outputs.end;
    place.begin = place.end;
    uint64_t &first = place.end[block], &lanes = place.end[width];
    if (output == first + lanes) {                   // the next block begins
      first = output;
      lanes = next_lanes(f_, output, outputs_, lanes == 0 ? widest_ : lanes);
    }
    place.outputs = {output, std::min(output + std::min<size_t>(lanes, 32), outputs_)};
    return true;
  }

  bool read(const part_place& place, weights_part& part, size_t scale) const override {
    const size_t first = place.end[block], lanes = place.end[width];
    const std::byte* const places = places_ + first * f_.slots / 2 * groups_.windows;
    const std::byte* const weights =
        weights_ + first * sizeof(half) * (f_.slots * groups_.windows + groups_.columns);
    if (!suits_few_rows) {
      write_taps({place.outputs.begin - first, place.outputs.end - first}, lanes, places, weights, part, scale);
      return true;
    }
    // The two slots of 8 outputs are taken in one step.
    const size_t together = lanes < 32 ? f_.slots : 1;
    const std::vector<uint32_t>& starts = lanes < 32 ? starts_ : starts_of_slots_;
    part.content = weights_part::in_lanes;
    part.lists = together;
    part.steps = {.codes_as = f_.group == 8 ? lane_steps::nibbles_of_8 : lane_steps::nibbles_of_16,
                  .lanes = lanes * together,
                  .count = starts.size(),
                  .starts = starts.data(),
                  .codes = places,
                  .weights = weights,
                  .code_step = lanes * together / 2,
                  .weight_step = lanes * together * sizeof(half)};
    return true;
  }

 private:
  enum cursor { block, width };                      // the first output of a block, and how many there are

  // For some lanes of a block. Blocks of 8 outputs have a list for each of the two slots, and columns go to the first.
  void write_taps(range some, size_t lanes, const std::byte* places, const std::byte* weights, weights_part& part,
                  size_t scale) const {
    part.content = weights_part::in_taps;
    part.lists = lanes == 8 ? 2 : 1;
    part.taps.begin((some.end - some.begin) * part.lists, starts_of_slots_.size() + groups_.columns, scale);
    const auto add = [&](size_t lane, size_t slot, size_t input) {
      part.taps.add((lane - some.begin) * part.lists + slot % part.lists, input,
                    weight_at(weights, slot * lanes + lane));
    };
    for (size_t g = 0; g < groups_.windows; ++g) {
      for (size_t slot = 0; slot < f_.slots; ++slot)
        for (size_t lane = some.begin; lane < some.end; ++lane) {
          const nibble n = find_nibble(f_, lanes, slot, lane);
          add(lane, slot, starts_[g] + (static_cast<size_t>(places[n.byte]) >> n.shift & 15));
        }
      places += lanes * f_.slots / 2;
      weights += lanes * f_.slots * sizeof(half);
    }
    for (size_t column = inputs_ - groups_.columns; column < inputs_; ++column, weights += lanes * sizeof(half))
      for (size_t lane = some.begin; lane < some.end; ++lane) add(lane, 0, column);
  }

  const slot_format& f_;
  const size_t inputs_, outputs_;
  const groups groups_;
  std::vector<uint32_t> starts_, starts_of_slots_;   // of each group; of its slots, one after the other
  const std::byte *places_, *weights_;
  const size_t widest_;                              // the outputs of the first tile, if there are tiles
};

template <const slot_format& f> bool encode(const dense_weights& w, const encode_request& request) {
  constexpr size_t most_batch = 16;
  if (!f.fits(w.inputs, w.outputs) || (f.has_tiles() && request.batch_size > most_batch)) return false;
  encoder encoder(f, w);
  return encoder.add_all(request.batch_size) && encoder.write(request);
}

template <const slot_format& f>
std::unique_ptr<weights_reader> read(const block_reader& block, size_t inputs, size_t outputs) {
  const auto at = f.fits(inputs, outputs) ? sections_of(f, inputs, outputs) : std::nullopt;
  if (!at || block.size() != at->size) return nullptr;
  if (f.has_tiles() ? block.long_word(8) != at->weights || block.long_word(16) != at->places
                    : block.word(8) != at->places || block.word(12) != at->weights)
    return nullptr;
  if (const uint64_t tile = block.long_word(32); f.has_tiles() && (tile < 32 || !std::has_single_bit(tile)))
    return nullptr;
  return std::make_unique<reader>(f, block, inputs, outputs, *at);
}

constexpr slot_format of_14_16 = {0xBEB79BBA, 16, 2, slot_order::shrinking_blocks, 16, 1, 8, "14:16"},
                      of_13_16 = {0x788872FE, 16, 3, slot_order::blocks, 16, 1, 8, "13:16"},
                      of_6_8 = {0x20275BAA, 8, 2, slot_order::blocks, 16, 1, 8, "6:8", " structured 6_8"},
                      of_5_8 = {0x348EA970, 8, 3, slot_order::blocks, 16, 1, 12, "5:8", " structured 5_8"};
constexpr slot_format tiles_14_16_unit3 = {0x66DFF2E5, 16, 2, slot_order::tiles, 256, 256, 32, "14:16",
                                           " structured 14_16 vxa3", "vxa3"},
                      tiles_12_16_unit3 = {0x9F7728B9, 16, 4, slot_order::tiles, 256, 1, 32, "12:16",
                                           " structured 12_16 vxa3", "vxa3"},
                      tiles_14_16_unit2 = {0x74E57760, 16, 2, slot_order::tiles, 128, 1, 32, "14:16",
                                           " structured 14_16 vxa2", "vxa2"},
                      tiles_12_16_unit2 = {0x0B30D0C8, 16, 4, slot_order::tiles, 128, 1, 32, "12:16",
                                           " structured 12_16 vxa2", "vxa2"};

template <const slot_format& f> constexpr sparse_encoding encoding(sum_order order, uint8_t vxa_generation = 0) {
  return {f.id, order, vxa_generation, encode<f>, read<f>};
}

}  // namespace

const sparse_encoding structured_14_16 = encoding<of_14_16>(sum_order::halves);
const sparse_encoding structured_13_16 = encoding<of_13_16>(sum_order::halves);
const sparse_encoding structured_6_8 = encoding<of_6_8>(sum_order::halves);
const sparse_encoding structured_5_8 = encoding<of_5_8>(sum_order::halves);
const sparse_encoding unit3_14_16 = encoding<tiles_14_16_unit3>(sum_order::pairs_from_bias, 3);
const sparse_encoding unit3_12_16 = encoding<tiles_12_16_unit3>(sum_order::fours_from_bias, 3);
const sparse_encoding unit2_14_16 = encoding<tiles_14_16_unit2>(sum_order::pairs_from_bias, 2);
const sparse_encoding unit2_12_16 = encoding<tiles_12_16_unit2>(sum_order::fours_from_bias, 2);

}  // namespace velt
