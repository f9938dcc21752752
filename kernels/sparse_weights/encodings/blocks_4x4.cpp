// An encoding for fp16 weights that were pruned in blocks of 4 outputs x 4 inputs. A panel consists of 8 outputs, whose
// lower and upper half have separate blocks. Each step stores one block for each half, or zeros for a half whose next
// block begins at a later input.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint64_t header_size = 32;
constexpr size_t lane_count = 8, block_size = 4, step_bytes = lane_count * block_size * sizeof(uint16_t);
constexpr size_t max_delta = 255;
constexpr uint32_t encoding_id = 0x84B56FC1;

// Iterates over the nonzero blocks of four outputs.
class block_iterator {
 public:
  block_iterator(const uint16_t* rows, size_t input_count, bool has_outputs)
      : weight_rows_(rows), input_count_(input_count), has_outputs_(has_outputs) {
    if (has_outputs) find_next_block(0);
  }

  bool has_next_block() const { return has_outputs_ && next_block_start_ < input_count_; }
  bool is_at_block() const { return position_ == next_block_start_; }

  // Moves towards the next nonzero block by at most `max_delta` inputs, and returns by how many inputs it moved. If
  // there is no next block, moves towards the end of the inputs. On the way, it doesn't stop where fewer than
  // `block_size` inputs are left, but at the last position that has room for a block.
  uint32_t move_towards_next_block() {
    size_t delta = std::min(next_block_start_ - position_, max_delta);
    if (const size_t next_position = position_ + delta;
        has_outputs_ && !has_next_block() && next_position + block_size >= input_count_ && next_position < input_count_)
      delta = input_count_ - block_size - position_;
    position_ += delta;
    return static_cast<uint32_t>(delta);
  }

  // Stores the weights of the next block, and searches for the block after it. `step_weights` has four columns of eight
  // outputs, of which the block fills the lower or the upper four.
  void store_block(uint16_t* step_weights) {
    for (size_t column = 0; column < block_size; ++column)
      for (size_t row = 0; row < block_size; ++row)
        if (next_block_start_ + column >= first_unstored_column_)
          step_weights[column * lane_count + row] = weight_rows_[row * input_count_ + next_block_start_ + column];
    find_next_block(next_block_start_ + block_size);
  }

 private:
  void find_next_block(size_t first_column) {
    first_unstored_column_ = first_column;
    while (first_column < input_count_ && !has_nonzero_weight(first_column)) ++first_column;
    next_block_start_ = first_column < input_count_ ? std::min(first_column, input_count_ - block_size) : input_count_;
  }
  bool has_nonzero_weight(size_t column) const {
    for (size_t row = 0; row < block_size; ++row)
      if (is_nonzero(weight_rows_[row * input_count_ + column])) return true;
    return false;
  }

  const uint16_t* weight_rows_;
  size_t input_count_;
  bool has_outputs_;
  size_t position_ = 0, next_block_start_ = 0;
  size_t first_unstored_column_ = 0;                 // columns before this one are in the blocks that were already
                                                     // stored
};

class encoder {
 public:
  explicit encoder(const dense_weights& weights) : dense_weights_(weights) {}

  void add_panel(range outputs) {
    std::vector<uint16_t> rows(lane_count * dense_weights_.input_count);
    dense_weights_.copy_weights(outputs, rows.data());
    block_iterator iterators[] = {{rows.data(), dense_weights_.input_count, true},
                                  {rows.data() + block_size * dense_weights_.input_count, dense_weights_.input_count,
                                   outputs.size() == lane_count}};
    std::vector<uint32_t> deltas;
    const auto advance_iterators = [&] {
      for (block_iterator& iterator : iterators) deltas.push_back(iterator.move_towards_next_block());
    };
    const auto are_at_blocks = [&] { return iterators[0].is_at_block() && iterators[1].is_at_block(); };
    while (iterators[0].has_next_block() || iterators[1].has_next_block()) {
      advance_iterators();
      uint16_t* const step_weights = add_step();
      ++step_count_;
      for (size_t i = 0; i < 2; ++i) {
        if (!iterators[i].has_next_block()) continue;
        weight_count_ += block_size * block_size;
        if (iterators[i].is_at_block()) iterators[i].store_block(step_weights + i * block_size);
      }
    }
    while (!are_at_blocks()) {
      advance_iterators();
      if (!are_at_blocks()) add_step();
    }
    const auto delta_width = static_cast<unsigned>(std::bit_width(std::max(1u, *std::ranges::max_element(deltas))));
    delta_widths_.push_back(static_cast<uint8_t>(delta_width));
    for (const uint32_t delta : deltas) deltas_.write_bits(delta, delta_width);
  }

  bool write_buffer(const encode_request& request) {
    delta_widths_.resize(align_up<size_t>(delta_widths_.size(), 4));
    buffer_writer buffer(header_size);
    const uint64_t offsets[] = {buffer.add_section(delta_widths_), buffer.add_section(deltas_.finish()),
                                buffer.add_section(weights_, 16)};
    buffer.set_field(8, offsets);
    if (!write_encoded_weights(buffer, encoding_id, dense_weights_, request)) return false;
    log_encoding_statistics("fp16 batch single 4x4", weight_count_, 4 * step_count_, dense_weights_, request);
    return true;
  }

 private:
  uint16_t* add_step() {
    weights_.resize(weights_.size() + step_bytes / sizeof(uint16_t));
    return &weights_.back() + 1 - step_bytes / sizeof(uint16_t);
  }

  const dense_weights& dense_weights_;
  std::vector<uint8_t> delta_widths_;
  bit_writer deltas_;
  std::vector<uint16_t> weights_;
  size_t step_count_ = 0, weight_count_ = 0;
};

bool supports_size(size_t input_count, size_t output_count) {
  return input_count >= block_size && input_count % block_size == 0 && output_count % block_size == 0;
}

bool encode(const dense_weights& weights, const encode_request& request) {
  constexpr uint32_t pruned_in_blocks = 2;
  if (!supports_size(weights.input_count, weights.output_count) || !request.options ||
      request.options->structure != pruned_in_blocks)
    return false;
  const uint64_t panel_count = (weights.output_count + lane_count - 1) / lane_count,
                 delta_bytes = panel_count * lane_count * ((weights.input_count + 15) / 16);
  const uint64_t required_size = align_up<uint64_t>(align_up<uint64_t>(panel_count, 4) + delta_bytes, 16) +
                                 panel_count * 16 * weights.input_count + 2 * ((weights.input_count + 3) / 4);
  if (request.workspace && required_size > request.workspace_size)
    return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  encoder encoder(weights);
  for (size_t output = 0; output < weights.output_count; output += lane_count)
    encoder.add_panel({output, std::min(output + lane_count, weights.output_count)});
  return encoder.write_buffer(request);
}

class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        delta_widths_(buffer.section_ptr(buffer.read_uint64(8), (output_count + lane_count - 1) / lane_count)),
        deltas_(buffer.section_between(buffer.read_uint64(16), buffer.read_uint64(24))),
        weights_(buffer.section_from(buffer.read_uint64(24))) {
    has_few_rows_kernel = true;
    is_valid = delta_widths_ && supports_size(input_count, output_count);
  }

  bool find_next_panel(panel_position& position) const override {
    position.outputs = {position.outputs.end, std::min(position.outputs.end + lane_count, output_count_)};
    position.begin = position.end;
    size_t step_count = 0;
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    if (!for_each_step(position, deltas, [&](size_t, size_t) { ++step_count; })) return false;
    position.end = {deltas.position(), position.begin[step_index] + step_count};
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t) const override {
    panel.window_starts.resize(
        std::max(panel.window_starts.size(), 2 * (position.end[step_index] - position.begin[step_index])));
    uint32_t* next_start = panel.window_starts.data();
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    for_each_step(position, deltas, [&](size_t lower_input, size_t upper_input) {
      *next_start++ = static_cast<uint32_t>(lower_input);
      *next_start++ = static_cast<uint32_t>(upper_input);
    });
    panel.format = weight_panel::as_blocks;
    panel.interleaved_matrix = {.lane_count = lane_count,
                                .step_count = position.end[step_index] - position.begin[step_index],
                                .window_starts = panel.window_starts.data(),
                                .weights = weights_.data() + position.begin[step_index] * step_bytes,
                                .weight_stride = step_bytes};
    return true;
  }

 private:
  enum position_field { delta_bit, step_index };

  // Calls process_step(lower_input, upper_input) for each step. A step has a block for the lower four outputs of the
  // panel, and one for the upper four. The arguments are the first inputs of these two blocks. Returns false if the
  // buffer is invalid.
  template <class F> bool for_each_step(const panel_position& position, bit_reader& deltas, F process_step) const {
    const auto delta_width = static_cast<unsigned>(delta_widths_[position.outputs.begin / lane_count]);
    size_t remaining_steps = weights_.size() / step_bytes - position.begin[step_index];
    uint64_t block_inputs[2] = {};                   // first inputs of the current blocks for the lower and the upper
                                                     // four outputs
    const auto read_deltas = [&] {
      for (uint64_t& input : block_inputs) input += deltas.read_bits(delta_width);
    };
    const auto visit_step = [&](uint64_t lower_input, uint64_t upper_input) {
      if (remaining_steps-- == 0 || lower_input + block_size > input_count_ || upper_input + block_size > input_count_)
        return false;
      process_step(lower_input, upper_input);
      return true;
    };
    if (delta_width > 32) return false;
    for (read_deltas(); block_inputs[0] != input_count_ && block_inputs[1] != input_count_; read_deltas())
      if (!visit_step(block_inputs[0], block_inputs[1])) return false;
    // If only the lower or only the upper four outputs have blocks left, the other four get zero weights for the same
    // inputs.
    const size_t unfinished_half = block_inputs[0] < input_count_ ? 0 : 1;
    const bool has_unfinished_half =
        unfinished_half == 0 || position.outputs.size() == lane_count;
    for (; has_unfinished_half && block_inputs[unfinished_half] < input_count_; read_deltas())
      if (!visit_step(block_inputs[unfinished_half], block_inputs[unfinished_half])) return false;
    return true;
  }

  const size_t input_count_, output_count_;
  const std::byte* delta_widths_;
  std::span<const std::byte> deltas_, weights_;
};

}  // namespace

const sparse_encoding blocks_4x4 = {encoding_id, accumulation_mode::fp16, 0, encode, make_reader<reader>};

}  // namespace velt
