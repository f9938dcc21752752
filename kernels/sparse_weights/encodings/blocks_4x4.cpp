// fp16 weights that were pruned in blocks of 4 outputs by 4 inputs. Eight outputs are taken together, in two halves:
// each half moves from block to block, and in every step both have one, or zeros while the other still moves.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint64_t header = 32;
constexpr size_t together = 8, side = 4, unit_bytes = together * side * sizeof(uint16_t);
constexpr size_t longest_move = 255;
constexpr uint32_t id = 0x84B56FC1;

// One half of eight outputs on its way over the inputs.
class half_walk {
 public:
  half_walk(const uint16_t* rows, size_t inputs, bool exists) : rows_(rows), inputs_(inputs), exists_(exists) {
    if (exists) find_block(0);
  }

  bool has_blocks() const { return exists_ && target_ < inputs_; }
  bool has_arrived() const { return position_ == target_; }

  // Answers the distance. A half without blocks left must not stop where a block would reach past the last input.
  uint32_t move() {
    size_t by = std::min(target_ - position_, longest_move);
    if (const size_t to = position_ + by; exists_ && !has_blocks() && to + side >= inputs_ && to < inputs_)
      by = inputs_ - side - position_;
    position_ += by;
    return static_cast<uint32_t>(by);
  }

  // The block at the target, into its half of four vectors of eight outputs. Then on to the next one.
  void take_block(uint16_t* unit) {
    for (size_t column = 0; column < side; ++column)
      for (size_t row = 0; row < side; ++row)
        if (target_ + column >= stored_) unit[column * together + row] = rows_[row * inputs_ + target_ + column];
    find_block(target_ + side);
  }

 private:
  void find_block(size_t from) {
    stored_ = from;
    while (from < inputs_ && !has_weight(from)) ++from;
    target_ = from < inputs_ ? std::min(from, inputs_ - side) : inputs_;
  }
  bool has_weight(size_t column) const {
    for (size_t row = 0; row < side; ++row)
      if (is_nonzero(rows_[row * inputs_ + column])) return true;
    return false;
  }

  const uint16_t* rows_;
  size_t inputs_;
  bool exists_;
  size_t position_ = 0, target_ = 0;
  size_t stored_ = 0;                                // columns before it are in earlier blocks
};

class encoder {
 public:
  explicit encoder(const dense_weights& w) : w_(w) {}

  void add(range outputs) {
    std::vector<uint16_t> rows(together * w_.inputs);
    w_.read(outputs, rows.data());
    half_walk halves[] = {{rows.data(), w_.inputs, true},
                          {rows.data() + side * w_.inputs, w_.inputs, outputs.end - outputs.begin == together}};
    std::vector<uint32_t> moves;
    const auto move = [&] {
      for (half_walk& half : halves) moves.push_back(half.move());
    };
    const auto have_arrived = [&] { return halves[0].has_arrived() && halves[1].has_arrived(); };
    while (halves[0].has_blocks() || halves[1].has_blocks()) {
      move();
      uint16_t* const unit = add_unit();
      ++steps_;
      for (size_t h = 0; h < 2; ++h) {
        if (!halves[h].has_blocks()) continue;
        weights_count_ += side * side;
        if (halves[h].has_arrived()) halves[h].take_block(unit + h * side);
      }
    }
    while (!have_arrived()) {
      move();
      if (!have_arrived()) add_unit();
    }
    const auto width = static_cast<unsigned>(std::bit_width(std::max(1u, *std::ranges::max_element(moves))));
    widths_.push_back(static_cast<uint8_t>(width));
    for (const uint32_t by : moves) moves_.put(by, width);
  }

  bool write(const encode_request& request) {
    widths_.resize(align_up<size_t>(widths_.size(), 4));
    block_sections block(header);
    const uint64_t offsets[] = {block.add(widths_), block.add(moves_.finish()), block.add(units_, 16)};
    block.set(8, offsets);
    if (!write_block(block, id, w_, request)) return false;
    log_weights("fp16 batch single 4x4", weights_count_, 4 * steps_, w_, request);
    return true;
  }

 private:
  uint16_t* add_unit() {
    units_.resize(units_.size() + unit_bytes / sizeof(uint16_t));
    return &units_.back() + 1 - unit_bytes / sizeof(uint16_t);
  }

  const dense_weights& w_;
  std::vector<uint8_t> widths_;
  bit_writer moves_;
  std::vector<uint16_t> units_;
  size_t steps_ = 0, weights_count_ = 0;
};

bool fits(size_t inputs, size_t outputs) { return inputs >= side && inputs % side == 0 && outputs % side == 0; }

bool encode(const dense_weights& w, const encode_request& request) {
  constexpr uint32_t pruned_in_blocks = 2;
  if (!fits(w.inputs, w.outputs) || !request.options || request.options->structure != pruned_in_blocks) return false;
  const uint64_t parts = (w.outputs + together - 1) / together, moves = parts * together * ((w.inputs + 15) / 16);
  const uint64_t room = align_up<uint64_t>(align_up<uint64_t>(parts, 4) + moves, 16) + parts * 16 * w.inputs +
                        2 * ((w.inputs + 3) / 4);
  if (request.workspace && room > request.workspace_size)
    return refuse<false>("VELT Fully Connected Sparsify: workspace size is too small");
  encoder encoder(w);
  for (size_t output = 0; output < w.outputs; output += together)
    encoder.add({output, std::min(output + together, w.outputs)});
  return encoder.write(request);
}

class reader : public weights_reader {
 public:
  reader(const block_reader& block, size_t inputs, size_t outputs)
      : inputs_(inputs), outputs_(outputs),
        widths_(block.section(block.long_word(8), (outputs + together - 1) / together)),
        moves_(block.section_between(block.long_word(16), block.long_word(24))),
        units_(block.section_from(block.long_word(24))) {
    suits_few_rows = true;
    is_sound = widths_ && fits(inputs, outputs);
  }

  bool find_next(part_place& place) const override {
    place.outputs = {place.outputs.end, std::min(place.outputs.end + together, outputs_)};
    place.begin = place.end;
    size_t steps = 0;
    bit_reader moves(moves_, place.begin[bit]);
    if (!walk(place, moves, [&](size_t, size_t) { ++steps; })) return false;
    place.end = {moves.position(), place.begin[unit] + steps};
    return true;
  }

  bool read(const part_place& place, weights_part& part, size_t) const override {
    part.starts.resize(std::max(part.starts.size(), 2 * (place.end[unit] - place.begin[unit])));
    uint32_t* start = part.starts.data();
    bit_reader moves(moves_, place.begin[bit]);
    walk(place, moves, [&](size_t first, size_t second) {
      *start++ = static_cast<uint32_t>(first);
      *start++ = static_cast<uint32_t>(second);
    });
    part.content = weights_part::in_blocks;
    part.steps = {.lanes = together,
                  .count = place.end[unit] - place.begin[unit],
                  .starts = part.starts.data(),
                  .weights = units_.data() + place.begin[unit] * unit_bytes,
                  .weight_step = unit_bytes};
    return true;
  }

 private:
  enum cursor { bit, unit };

  // f(first, second) for each step that has weights: they belong to the inputs from these places on. False for a block
  // that isn't sound.
  template <class F> bool walk(const part_place& place, bit_reader& moves, F f) const {
    const auto width = static_cast<unsigned>(widths_[place.outputs.begin / together]);
    size_t rest = units_.size() / unit_bytes - place.begin[unit];
    uint64_t at[2] = {};                             // where the halves are
    const auto move = [&] {
      for (uint64_t& position : at) position += moves.take(width);
    };
    const auto step = [&](uint64_t first, uint64_t second) {
      if (rest-- == 0 || first + side > inputs_ || second + side > inputs_) return false;
      f(first, second);
      return true;
    };
    if (width > 32) return false;
    for (move(); at[0] != inputs_ && at[1] != inputs_; move())
      if (!step(at[0], at[1])) return false;
    // The half that goes on alone lends its inputs to the other one, whose weights are zero.
    const size_t last = at[0] < inputs_ ? 0 : 1;
    const bool goes_on = last == 0 || place.outputs.end - place.outputs.begin == together;
    for (; goes_on && at[last] < inputs_; move())
      if (!step(at[last], at[last])) return false;
    return true;
  }

  const size_t inputs_, outputs_;
  const std::byte* widths_;
  std::span<const std::byte> moves_, units_;
};

}  // namespace

const sparse_encoding blocks_4x4 = {id, sum_order::halves, 0, encode, make_reader<reader>};

}  // namespace velt
