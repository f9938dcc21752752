// An encoding for fp16 weights that were pruned in blocks of 4 outputs x 4 inputs. A panel consists of 8 outputs, whose
// lower and upper half have separate blocks. Each step stores one block for each half, or zeros for a half whose next
// block begins at a later input.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// The header has the offsets of three sections: the widths of the deltas of each panel in bits, the deltas, and the
// weights. In each step, both halves of a panel have a position, which is the first input of their block. The deltas
// are the distances by which the positions of the lower and the upper half move before the step. After the last step,
// both positions move to the end of the inputs.
constexpr uint64_t header_size = 32;
constexpr size_t widths_field = 8, deltas_field = 16, weights_field = 24;

constexpr size_t lane_count = 8, block_size = 4, weights_per_step = lane_count * block_size,
                 step_bytes = weights_per_step * sizeof(uint16_t);
constexpr size_t max_delta = 255;
constexpr uint32_t encoding_id = 0x84B56FC1;

bool supports_size(size_t input_count, size_t output_count) {
  return input_count >= block_size && input_count % block_size == 0 && output_count % block_size == 0;
}

// --- Encoding ---------------------------------------------------------------------------------------

// Iterates over the nonzero blocks of half a panel, which are four outputs.
class block_iterator {
 public:
  // `rows` has the weights of four outputs, one output after another. It is null for the upper half of a panel with
  // only four outputs. Such a half has no blocks, and its position stays 0.
  block_iterator(const uint16_t* rows, size_t input_count) : weight_rows_(rows), input_count_(input_count) {
    if (rows) find_next_block(0);
  }

  bool has_next_block() const { return weight_rows_ && next_block_start_ < input_count_; }
  // Whether the position is at the next block, or at the end of the inputs if there is no next block.
  bool is_at_target() const { return position_ == next_block_start_; }

  // Moves towards the next block by at most `max_delta` inputs, and returns by how many inputs it moved. If there is no
  // next block, moves towards the end of the inputs.
  uint32_t move_towards_target() {
    size_t new_position = std::min(next_block_start_, position_ + max_delta);
    // Kernels read `block_size` inputs in each step, even if the weights are 0. So the position must not stop where
    // fewer inputs are left.
    const size_t last_block_start = input_count_ - block_size;
    const bool moves_to_end = weight_rows_ && !has_next_block();
    if (moves_to_end && new_position < input_count_) new_position = std::min(new_position, last_block_start);
    const size_t delta = new_position - position_;
    position_ = new_position;
    return static_cast<uint32_t>(delta);
  }

  // Stores the weights of the next block, and searches for the block after it. `step_weights` has four columns of eight
  // outputs, of which the block fills the lower or the upper four.
  void store_block(uint16_t* step_weights) {
    for (size_t column = 0; column < block_size; ++column) {
      const size_t input = next_block_start_ + column;
      if (input < first_unstored_input_) continue;
      for (size_t row = 0; row < block_size; ++row)
        step_weights[column * lane_count + row] = weight_rows_[row * input_count_ + input];
    }
    find_next_block(next_block_start_ + block_size);
  }

 private:
  // Searches for the first nonzero weight from `first_input` on. The next block begins there, or earlier if fewer than
  // `block_size` inputs are left.
  void find_next_block(size_t first_input) {
    first_unstored_input_ = first_input;
    size_t input = first_input;
    while (input < input_count_ && !has_nonzero_weight(input)) ++input;
    next_block_start_ = input < input_count_ ? std::min(input, input_count_ - block_size) : input_count_;
  }
  bool has_nonzero_weight(size_t input) const {
    for (size_t row = 0; row < block_size; ++row)
      if (is_nonzero(weight_rows_[row * input_count_ + input])) return true;
    return false;
  }

  const uint16_t* weight_rows_;
  size_t input_count_;
  size_t position_ = 0, next_block_start_ = 0;
  size_t first_unstored_input_ = 0;                  // the weights of inputs before this one are already stored
};

class encoder {
 public:
  explicit encoder(const dense_weights& weights) : dense_weights_(weights) {}

  // Encodes the weights of a panel, which consists of eight outputs. Only blocks of 4 outputs x 4 inputs that have
  // nonzero weights are stored. The lower and the upper four outputs (the halves of the panel) have separate blocks.
  //
  // In each step, both halves move towards their next block, by at most `max_delta` inputs, and those that reach it
  // store it. `deltas` has these distances, in inputs. After its last block, a half moves to the end of the inputs.
  // With 12 inputs, blocks at inputs 0, 4 and 8 in the lower half, and a single block at 4 in the upper half, the
  // deltas are (0, 4), (4, 8), (4, 0) and (4, 0).
  //
  // The last panel may have only four outputs. Its upper half then has no blocks, and doesn't move.
  void add_panel(range outputs) {
    const size_t input_count = dense_weights_.input_count;
    std::vector<uint16_t> rows(lane_count * input_count);
    dense_weights_.copy_weights(outputs, rows.data());
    const bool has_upper_half = outputs.size() == lane_count;
    block_iterator lower_half(rows.data(), input_count),
        upper_half(has_upper_half ? &rows[block_size * input_count] : nullptr, input_count);

    std::vector<uint32_t> deltas;
    const auto move_halves = [&] {
      deltas.push_back(lower_half.move_towards_target());
      deltas.push_back(upper_half.move_towards_target());
    };
    while (lower_half.has_next_block() || upper_half.has_next_block()) {
      move_halves();
      uint16_t* const step_weights = append_step();
      store_block_if_reached(lower_half, step_weights);
      store_block_if_reached(upper_half, step_weights + block_size);
      ++step_count_;
    }
    // Steps with zero weights follow until both halves are at the end of the inputs. The last pair of deltas has no
    // step. The statistics don't count these steps.
    while (!lower_half.is_at_target() || !upper_half.is_at_target()) {
      move_halves();
      if (!lower_half.is_at_target() || !upper_half.is_at_target()) append_step();
    }
    add_deltas(deltas);
  }

  bool write_buffer(const encode_request& request) {
    delta_widths_.resize(align_up<size_t>(delta_widths_.size(), 4));
    buffer_writer buffer(header_size);
    buffer.set_field(widths_field, buffer.add_section(delta_widths_));
    buffer.set_field(deltas_field, buffer.add_section(deltas_.finish()));
    buffer.set_field(weights_field, buffer.add_section(weights_, 16));
    if (!write_encoded_weights(buffer, encoding_id, dense_weights_, request)) return false;
    log_encoding_statistics("fp16 batch single 4x4", weight_count_, 4 * step_count_, dense_weights_, request);
    return true;
  }

 private:
  // Appends a step with zero weights, and returns a pointer to these weights.
  uint16_t* append_step() {
    const size_t old_size = weights_.size();
    weights_.resize(old_size + weights_per_step);
    return &weights_[old_size];
  }

  void store_block_if_reached(block_iterator& half, uint16_t* step_weights) {
    if (!half.has_next_block()) return;
    weight_count_ += block_size * block_size;
    if (half.is_at_target()) half.store_block(step_weights);
  }

  // Appends the deltas of a panel, all with the smallest width that they fit into.
  void add_deltas(const std::vector<uint32_t>& deltas) {
    const uint32_t largest_delta = std::max(1u, *std::ranges::max_element(deltas));
    const auto width = static_cast<unsigned>(std::bit_width(largest_delta));
    delta_widths_.push_back(static_cast<uint8_t>(width));
    for (const uint32_t delta : deltas) deltas_.write_bits(delta, width);
  }

  const dense_weights& dense_weights_;
  std::vector<uint8_t> delta_widths_;
  bit_writer deltas_;
  std::vector<uint16_t> weights_;
  // For statistics. `weight_count_` counts 16 weights for each half and step until the last block of the half, even if
  // the half has no block in the step.
  size_t step_count_ = 0, weight_count_ = 0;
};

// Returns the workspace size in bytes that callers must provide.
uint64_t required_workspace(const dense_weights& weights) {
  const uint64_t input_count = weights.input_count, panel_count = (weights.output_count + lane_count - 1) / lane_count;
  const uint64_t widths_size = align_up<uint64_t>(panel_count, 4),
                 deltas_size = panel_count * lane_count * ((input_count + 15) / 16),
                 weights_size = panel_count * lane_count * sizeof(uint16_t) * input_count,
                 deltas_of_one_panel = 2 * ((input_count + block_size - 1) / block_size);
  return align_up<uint64_t>(widths_size + deltas_size, 16) + weights_size + deltas_of_one_panel;
}

bool encode(const dense_weights& weights, const encode_request& request) {
  constexpr uint32_t pruned_in_blocks = 2;
  if (!supports_size(weights.input_count, weights.output_count)) return false;
  if (!request.options || request.options->structure != pruned_in_blocks) return false;
  if (request.workspace && required_workspace(weights) > request.workspace_size)
    return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  encoder encoder(weights);
  for (size_t output = 0; output < weights.output_count; output += lane_count)
    encoder.add_panel({output, std::min(output + lane_count, weights.output_count)});
  return encoder.write_buffer(request);
}

// --- Reading ----------------------------------------------------------------------------------------

class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        delta_widths_(
            buffer.section_ptr(buffer.read_uint64(widths_field), (output_count + lane_count - 1) / lane_count)),
        deltas_(buffer.section_between(buffer.read_uint64(deltas_field), buffer.read_uint64(weights_field))),
        weights_(buffer.section_from(buffer.read_uint64(weights_field))) {
    has_few_rows_kernel = true;
    is_valid = delta_widths_ && supports_size(input_count, output_count);
  }

  // Moves `position` to the next panel, which consists of eight outputs, or of the last four. A panel is stored in
  // steps, each of which has one block of weights for the lower half of the outputs, and one for the upper half.
  // `position.begin` and `position.end` tell where the panel begins and ends: a bit in `deltas_`, and the index of a
  // step. The end is only found by reading all steps. Returns false if the buffer is invalid.
  bool find_next_panel(panel_position& position) const override {
    position.outputs = {position.outputs.end, std::min(position.outputs.end + lane_count, output_count_)};
    position.begin = position.end;
    const size_t max_step_count = weights_.size() / step_bytes - position.begin[step_index];
    size_t step_count = 0;
    const auto check_step = [&](uint64_t lower_input, uint64_t upper_input) {
      if (step_count == max_step_count) return false;
      ++step_count;
      return lower_input + block_size <= input_count_ && upper_input + block_size <= input_count_;
    };
    // The width is the number of bits of each delta. It comes from the buffer, which may be invalid.
    if (delta_width(position) > 32) return false;
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    if (!for_each_step(position, deltas, check_step)) return false;
    position.end = {deltas.position(), position.begin[step_index] + step_count};
    return true;
  }

  // Describes the weights of a panel for the kernels, which read them from the buffer. A panel has eight outputs, and
  // is stored in steps. Each step has two blocks of weights for 4 outputs x 4 inputs: one for the lower half of the
  // outputs, and one for the upper half. `window_starts` gets the first inputs of both blocks of each step, which are
  // the only data that must be decoded: the buffer stores their distances, from bit `position.begin[delta_bit]` on.
  // `offset_scale` is only for panels with taps.
  bool read_panel(const panel_position& position, weight_panel& panel, size_t /*offset_scale*/) const override {
    const size_t first_step = position.begin[step_index], step_count = position.end[step_index] - first_step;
    panel.window_starts.resize(std::max(panel.window_starts.size(), 2 * step_count));
    uint32_t* next_start = panel.window_starts.data();
    const auto store_step = [&](uint64_t lower_input, uint64_t upper_input) {
      *next_start++ = static_cast<uint32_t>(lower_input);
      *next_start++ = static_cast<uint32_t>(upper_input);
      return true;
    };
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    for_each_step(position, deltas, store_step);
    panel.format = weight_panel::as_blocks;
    panel.interleaved_matrix = {.lane_count = lane_count,
                                .step_count = step_count,
                                .window_starts = panel.window_starts.data(),
                                .weights = weights_.data() + first_step * step_bytes,
                                .weight_stride = step_bytes};
    return true;
  }

 private:
  enum position_field { delta_bit, step_index };     // position in the deltas, in bits; index of a step

  unsigned delta_width(const panel_position& position) const {
    return static_cast<unsigned>(delta_widths_[position.outputs.begin / lane_count]);
  }

  // Calls process_step(lower_input, upper_input) for each step of a panel. A panel has eight outputs, and a step has
  // two blocks of weights for 4 outputs x 4 inputs: one for the lower half of the outputs, and one for the upper half.
  // The arguments are the first inputs of these blocks. Returns false as soon as `process_step` returns false.
  //
  // `deltas` contains the distances by which the positions of both halves move before each step. Each position ends at
  // the number of inputs. With 12 inputs, a lower half with blocks at 0, 4 and 8, and an upper half with a single block
  // at 4:
  //
  //   deltas (lower, upper)      0, 4    4, 8    4, 0    4, 0
  //   positions                  0, 4    4, 12   8, 12   12, 12
  //   calls of process_step      0, 4    4, 4    8, 8    none
  template <class F> bool for_each_step(const panel_position& position, bit_reader& deltas, F process_step) const {
    const unsigned width = delta_width(position);
    uint64_t lower_input = deltas.read_bits(width), upper_input = deltas.read_bits(width);
    while (lower_input != input_count_ && upper_input != input_count_) {
      if (!process_step(lower_input, upper_input)) return false;
      lower_input += deltas.read_bits(width);
      upper_input += deltas.read_bits(width);
    }
    // One half is at the end of the inputs. If the other one isn't, it has more steps. In these, the finished half has
    // zero weights, so it can use the inputs of the other half. Its deltas are 0.
    const bool is_lower_unfinished = lower_input < input_count_, has_upper_half = position.outputs.size() == lane_count;
    if (!is_lower_unfinished && !has_upper_half) return true;          // the position of a missing half stays 0
    uint64_t unfinished_input = is_lower_unfinished ? lower_input : upper_input;
    while (unfinished_input < input_count_) {
      if (!process_step(unfinished_input, unfinished_input)) return false;
      const uint32_t lower_delta = deltas.read_bits(width), upper_delta = deltas.read_bits(width);
      unfinished_input += is_lower_unfinished ? lower_delta : upper_delta;
    }
    return true;
  }

  const size_t input_count_, output_count_;
  const std::byte* delta_widths_;
  std::span<const std::byte> deltas_, weights_;
};

}  // namespace

const sparse_encoding blocks_4x4 = {
    .id = encoding_id, .accumulation = accumulation_mode::fp16, .encode = encode, .read = make_reader<reader>};

}  // namespace velt
