// Encodings for fp16 weights with structured sparsity. The inputs are split into groups of 8 or 16. In each group,
// every output has the same small number of slots. A slot stores a weight, and a 4-bit code for the index of its input
// in the group. Unused slots store the weight +0 for the last input of the group.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

namespace velt {
namespace {

// How outputs are split into blocks. The weights of a block are interleaved, with one output per lane.
enum class lane_order {
  blocks_of_32,                                      // blocks of 32 outputs
  blocks_of_32_and_8,                                // blocks of 32 outputs, then blocks of 8; the last group of inputs
                                                     // may be shorter than the others
  tiles                                              // tiles of 2048 or 1024 outputs; smaller tiles follow for the
                                                     // remaining outputs
};

struct slot_format {
  uint32_t id;                                       // identifies the encoding; first word of the buffer
  size_t group_size, slots_per_group;
  lane_order order;
  uint8_t vxa_generation = 0;                        // see `sparse_encoding`
  uint64_t header_size = 16, second_section_alignment = 1;   // both in bytes
  const char* name;
  const char *log_name = "", *unit_name = "neon";    // used in a message with statistics
  uint64_t slots_per_operation = 8;                  // slots that a vector operation processes; only for statistics

  bool has_tiles() const { return order == lane_order::tiles; }
  bool supports_size(size_t input_count, size_t output_count) const {
    constexpr size_t max_size = std::numeric_limits<uint32_t>::max();
    const size_t min_input_count = has_tiles() ? 32 : 16;
    if (input_count > max_size || output_count > max_size || input_count < min_input_count) return false;
    if (order == lane_order::blocks_of_32_and_8) return true;
    if (has_tiles() && output_count == 0) return false;
    return input_count % group_size == 0 && output_count % 32 == 0;
  }
};

// Byte offsets of header fields. With tiles, the header has 64-bit fields, otherwise 32-bit ones.
constexpr size_t tiled_weights_field = 8, tiled_codes_field = 16, first_tile_width_field = 32;
constexpr size_t block_codes_field = 8, block_weights_field = 12;

constexpr size_t max_tile_width(size_t batch_size) { return batch_size < 2 ? 2048 : 1024; }

// Returns the number of lanes in the block that begins at output `first_output`. Each lane is for one output, but the
// last lanes may be unused. `previous_width` is the number of lanes in the previous block. Tiles are never wider than
// the tile before: 4640 outputs are split into tiles of 2048, 2048, 512 and 32.
size_t next_block_width(const slot_format& format, size_t first_output, size_t output_count, size_t previous_width) {
  const size_t remaining_outputs = output_count - first_output;
  if (format.has_tiles()) return std::min(previous_width, std::bit_floor(remaining_outputs));
  if (format.order == lane_order::blocks_of_32) return 32;
  return remaining_outputs >= 32 ? 32 : 8;
}

struct code_position { size_t byte; unsigned shift; };
// Returns the byte and the bit at which the 4-bit code of a slot is stored, relative to the codes of its group of
// inputs.
code_position locate_code(const slot_format& format, size_t block_width, size_t slot, size_t lane) {
  if (format.has_tiles()) return {slot * block_width / 2 + lane / 2, static_cast<unsigned>(lane % 2) * 4};
  if (block_width == 8) return {lane, static_cast<unsigned>(slot) * 4};
  return {slot * 16 + nibble_byte(lane), nibble_shift(lane)};
}

// Splits inputs into groups. If the last group is incomplete, there are two cases:
// - With three or more inputs left, the last group begins earlier, so that it has the full size. It overlaps the
//   previous group.
// - With one or two inputs left, these inputs are dense columns: their weights are stored for all outputs.
struct group_layout {
  size_t full_group_count = 0;
  size_t slot_group_count = 0;                       // all groups with slots, including an overlapping one
  size_t dense_column_count = 0;

  group_layout(const slot_format& format, size_t input_count)
      : full_group_count(input_count / format.group_size), slot_group_count(full_group_count) {
    const size_t tail_size = input_count % format.group_size;
    if (tail_size >= 3) ++slot_group_count;
    else dense_column_count = tail_size;
  }
  // Returns the number of groups. The dense columns count as a group, too.
  size_t group_count() const { return dense_column_count > 0 ? slot_group_count + 1 : slot_group_count; }
  size_t first_input(const slot_format& format, size_t input_count, size_t group) const {
    return group < full_group_count ? group * format.group_size : input_count - format.group_size;
  }
};

// Returns the size in bytes of the section with the codes, if the outputs aren't split into tiles. `codes_size` is the
// size of the codes alone.
uint64_t code_section_size(const slot_format& format, const group_layout& groups, uint64_t lane_count,
                           uint64_t codes_size) {
  if (format.order != lane_order::blocks_of_32_and_8) return codes_size;
  // For each group, the codes of 8 outputs take 8 bytes. Dense columns have no codes, but are counted as a group first.
  // Because both sizes are rounded to 16 bytes, the section may have 16 bytes more than necessary.
  const uint64_t block_count = lane_count / 8;
  const uint64_t size_of_all_groups = align_up<uint64_t>(8 * groups.group_count() * block_count, 16);
  const uint64_t size_of_dense_group = groups.dense_column_count > 0 ? block_count / 2 * 16 : 0;
  return size_of_all_groups - size_of_dense_group;
}

// Byte offsets of the codes and the weights in the buffer, and the size of the buffer.
struct section_offsets { uint64_t codes = 0, weights = 0, size = 0; };

// Returns the byte offsets of both sections of a buffer, and the size of the buffer. Returns nullopt if the weights are
// too large for a buffer. One section has the weights, and the other one a 4-bit code for each of them, which tells its
// input.
//
// The inputs are split into groups of 8 or 16, and every output has a fixed number of slots in each group. A slot
// stores a weight and a code. If one or two inputs are left after the last group, their weights are stored for all
// outputs, without codes (dense columns). A lane is the memory for one output. The number of lanes is rounded up to a
// multiple of 8.
std::optional<section_offsets> plan_sections(const slot_format& format, size_t input_count, size_t output_count) {
  const group_layout groups(format, input_count);
  const uint64_t lane_count = align_up<uint64_t>(output_count, 8);
  const uint64_t weights_per_lane = groups.slot_group_count * format.slots_per_group + groups.dense_column_count;
  // Two codes take a byte.
  const auto codes_size = checked_mul<uint64_t>(lane_count * format.slots_per_group / 2, groups.slot_group_count);
  const auto weights_size = checked_mul<uint64_t>(lane_count * sizeof(half), weights_per_lane);
  if (!codes_size || !weights_size || *weights_size > std::numeric_limits<uint32_t>::max()) return std::nullopt;

  // Tiles are blocks of up to 2048 outputs. Formats with tiles have the weights first, and all others the codes.
  if (format.has_tiles()) {
    const uint64_t codes_offset =
        format.header_size + align_up<uint64_t>(*weights_size, format.second_section_alignment);
    return section_offsets{.codes = codes_offset, .weights = format.header_size, .size = codes_offset + *codes_size};
  }
  const uint64_t weights_offset = format.header_size + code_section_size(format, groups, lane_count, *codes_size);
  return section_offsets{
      .codes = format.header_size, .weights = weights_offset, .size = weights_offset + *weights_size};
}

// --- Encoding ---------------------------------------------------------------------------------------

// Writes the slots that the outputs of a block have for one group of inputs.
struct slot_writer {
  const slot_format& format;
  size_t block_width;
  uint8_t* codes;                                    // must be 0 before codes are stored
  uint16_t* weights;                                 // indexed as [slot][lane]

  // Stores a weight, and the index of its input in the group.
  void store(size_t slot, size_t lane, size_t input_index, uint16_t weight) const {
    const size_t code = input_index * (16 / format.group_size);      // groups of 8 inputs use even codes
    const code_position position = locate_code(format, block_width, slot, lane);
    codes[position.byte] |= static_cast<uint8_t>(code << position.shift);
    weights[slot * block_width + lane] = weight;
  }
};

class encoder {
 public:
  encoder(const slot_format& format, const dense_weights& dense)
      : format_(format), dense_weights_(dense), groups_(format, dense.input_count) {}

  // Encodes the weights of all outputs. Returns false if an output has more nonzero weights in a group of inputs than
  // there are slots for them.
  bool try_encode_all_blocks(size_t batch_size) {
    const size_t output_count = dense_weights_.output_count;
    size_t block_width = max_tile_width(batch_size);
    for (size_t first_output = 0; first_output < output_count; first_output += block_width) {
      block_width = next_block_width(format_, first_output, output_count, block_width);
      if (!try_encode_block({first_output, std::min(first_output + block_width, output_count)}, block_width))
        return false;
    }
    return true;
  }

  // Writes the encoded weights to a buffer. Returns false if this fails. Also returns false if outputs have at most one
  // nonzero weight per group of inputs on average, because other encodings are smaller then.
  bool write_buffer(const encode_request& request) {
    if (nonzero_count_ <= dense_weights_.output_count * groups_.group_count())
      return report_failure_if_verbose<false>(
          "VELT Fully Connected Sparsify: tried structured %s but number of non zeros is vey low %zu", format_.name,
          nonzero_count_);
    const auto offsets = plan_sections(format_, dense_weights_.input_count, dense_weights_.output_count);
    if (!offsets) return false;
    buffer_writer buffer(format_.header_size);
    // Formats with tiles store the outputs in large blocks, and have another header.
    if (format_.has_tiles()) add_tiled_sections(buffer, *offsets, request.batch_size);
    else add_block_sections(buffer, *offsets);
    if (!write_encoded_weights(buffer, format_.id, dense_weights_, request)) return false;
    log_statistics(buffer, request);
    return true;
  }

 private:
  // Encodes the weights of a block, which is a range of outputs. The inputs are split into groups of 8 or 16. Returns
  // false if an output has more nonzero weights in a group than the encoding can store, which are two to four. If one
  // or two inputs are left after the last group, their weights are stored for all outputs (dense columns).
  //
  // `block_width` is the number of lanes in the block. Each lane stores the weights of one output, but the last lanes
  // may be unused.
  bool try_encode_block(range outputs, size_t block_width) {
    const size_t output_count = outputs.size();
    weight_rows_.resize(output_count * dense_weights_.input_count);
    dense_weights_.copy_weights(outputs, weight_rows_.data());
    for (size_t group = 0; group < groups_.slot_group_count; ++group)
      if (!try_encode_group(group, output_count, block_width)) return false;
    append_dense_columns(output_count, block_width);

    // Vector operations that multiply an input row by the block, for a message with statistics. A dense column takes
    // one for 8 lanes, and four for 32 lanes, where two columns are counted even if there is only one.
    const size_t slot_count = groups_.slot_group_count * block_width * format_.slots_per_group;
    operation_count_ += slot_count / format_.slots_per_operation;
    if (groups_.dense_column_count > 0) operation_count_ += block_width == 32 ? 8 : groups_.dense_column_count;
    return true;
  }

  // Encodes the weights that a block of outputs has for a group of 8 or 16 inputs. Every output has the same small
  // number of slots. A slot stores a nonzero weight, and a 4-bit code for the index of its input in the group. Returns
  // false if an output has more nonzero weights than slots. `block_width` is the number of lanes. Each lane has the
  // slots of one output, but the last lanes may be unused.
  bool try_encode_group(size_t group, size_t output_count, size_t block_width) {
    const size_t old_codes_size = codes_.size(), old_weights_size = weights_.size();
    codes_.resize(old_codes_size + block_width * format_.slots_per_group / 2);
    weights_.resize(old_weights_size + block_width * format_.slots_per_group);
    const slot_writer slots = {.format = format_,
                               .block_width = block_width,
                               .codes = &codes_[old_codes_size],
                               .weights = &weights_[old_weights_size]};
    // If the last group overlaps the previous one, it doesn't repeat the weights of that group.
    const size_t first_input = groups_.first_input(format_, dense_weights_.input_count, group),
                 first_unencoded_index = group * format_.group_size - first_input;
    for (size_t lane = 0; lane < output_count; ++lane) {
      const uint16_t* const group_weights = weight_row(lane) + first_input;
      size_t slot = 0;
      for (size_t i = first_unencoded_index; i < format_.group_size; ++i) {
        if (!is_nonzero(group_weights[i])) continue;
        if (slot == format_.slots_per_group) return false;
        slots.store(slot, lane, i, group_weights[i]);
        ++slot;
      }
      nonzero_count_ += slot;
      // Unused slots store a zero for the last input of the group.
      for (; slot < format_.slots_per_group; ++slot) slots.store(slot, lane, format_.group_size - 1, 0);
    }
    return true;
  }

  void append_dense_columns(size_t output_count, size_t block_width) {
    const size_t input_count = dense_weights_.input_count;
    for (size_t column = input_count - groups_.dense_column_count; column < input_count; ++column) {
      for (size_t lane = 0; lane < output_count; ++lane) {
        const uint16_t weight = weight_row(lane)[column];
        weights_.push_back(weight);
        if (is_nonzero(weight)) ++nonzero_count_;
      }
      const size_t unused_lanes = block_width - output_count;
      weights_.resize(weights_.size() + unused_lanes);
    }
  }
  const uint16_t* weight_row(size_t lane) const { return &weight_rows_[lane * dense_weights_.input_count]; }

  void add_tiled_sections(buffer_writer& buffer, const section_offsets& offsets, size_t batch_size) const {
    buffer.add_section(weights_);
    buffer.add_section(codes_, format_.second_section_alignment);
    buffer.set_field(tiled_weights_field, offsets.weights);
    buffer.set_field(tiled_codes_field, offsets.codes);
    buffer.set_field<uint64_t>(first_tile_width_field, max_tile_width(batch_size));
  }
  void add_block_sections(buffer_writer& buffer, const section_offsets& offsets) {
    codes_.resize(offsets.weights - offsets.codes);
    buffer.add_section(codes_);
    buffer.add_section(weights_);
    buffer.set_field(block_codes_field, static_cast<uint32_t>(offsets.codes));
    buffer.set_field(block_weights_field, static_cast<uint32_t>(offsets.weights));
  }

  void log_statistics(const buffer_writer& buffer, const encode_request& request) const {
    if (format_.order == lane_order::blocks_of_32_and_8)
      return log_encoding_statistics("fp16 batch single", nonzero_count_, operation_count_, dense_weights_, request);
    const char* const line_end = format_.has_tiles() ? "\n" : "";
    log_verbose_message(
        text<256>("VELT Fully Connected Sparse Info: fp16 batch single%s %zu * %zu, num non-zero %zu, "
                  "number of %s fma %zu, sparsify size in bytes %zu%s",
                  format_.log_name, dense_weights_.input_count, dense_weights_.output_count, nonzero_count_,
                  format_.unit_name, operation_count_, static_cast<size_t>(buffer.size()), line_end)
            .c_str());
  }

  const slot_format& format_;
  const dense_weights& dense_weights_;
  const group_layout groups_;
  std::vector<uint16_t> weight_rows_;                // dense weights of the current block, one output after another
  std::vector<uint8_t> codes_;
  std::vector<uint16_t> weights_;
  size_t nonzero_count_ = 0, operation_count_ = 0;   // for statistics
};

template <const slot_format& format> bool encode(const dense_weights& weights, const encode_request& request) {
  constexpr size_t max_batch_size_of_tiles = 16;
  if (!format.supports_size(weights.input_count, weights.output_count)) return false;
  if (format.has_tiles() && request.batch_size > max_batch_size_of_tiles) return false;
  encoder encoder(format, weights);
  return encoder.try_encode_all_blocks(request.batch_size) && encoder.write_buffer(request);
}

// --- Reading ----------------------------------------------------------------------------------------

// `make_slot_reader` checks the size of the buffer, so this class doesn't check where it reads.
class reader : public weights_reader {
 public:
  reader(const slot_format& format, const buffer_reader& buffer, size_t input_count, size_t output_count,
         const section_offsets& offsets)
      : format_(format), input_count_(input_count), output_count_(output_count), groups_(format, input_count),
        codes_(buffer.section_ptr(offsets.codes, 0)), weights_(buffer.section_ptr(offsets.weights, 0)),
        first_tile_width_(format.has_tiles() ? buffer.read_uint64(first_tile_width_field) : 0) {
    for (size_t group = 0; group < groups_.slot_group_count; ++group) {
      group_starts_.push_back(static_cast<uint32_t>(groups_.first_input(format, input_count, group)));
      slot_starts_.insert(slot_starts_.end(), format.slots_per_group, group_starts_.back());
    }
    has_few_rows_kernel = !format.has_tiles() && groups_.dense_column_count == 0;
  }

  // Moves `position` to the next panel, which is a range of up to 32 outputs. The weights are stored in blocks of 8 to
  // 2048 outputs. A block with more than 32 outputs is split into several panels: a block of 2048 outputs has 64
  // panels.
  //
  // `position.end` describes the block that contains the panel: its first output, and its number of lanes. Each lane
  // stores the weights of one output, but the last lanes may be unused. This class doesn't read `position.begin`.
  bool find_next_panel(panel_position& position) const override {
    const size_t first_output = position.outputs.end;
    position.begin = position.end;
    uint64_t &block_begin = position.end[block_first_output], &lane_count = position.end[block_width];
    const bool is_block_complete = first_output == block_begin + lane_count;
    if (is_block_complete) {                         // the panel is the first one of the next block
      const size_t previous_width = lane_count == 0 ? first_tile_width_ : lane_count;
      block_begin = first_output;
      lane_count = next_block_width(format_, first_output, output_count_, previous_width);
    }
    const size_t panel_width = std::min<size_t>(lane_count, 32);
    position.outputs = {first_output, std::min(first_output + panel_width, output_count_)};
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    const output_block block = locate_block(position);
    if (has_few_rows_kernel) describe_lanes(block, panel);
    else read_taps(block, position.outputs, panel, offset_scale);
    return true;
  }

 private:
  enum position_field { block_first_output, block_width };  // first output and number of lanes of the current block

  struct output_block {
    size_t first_output, width;                      // `width` is the number of lanes
    const std::byte *codes, *weights;
  };
  // Returns the block that contains a panel.
  output_block locate_block(const panel_position& position) const {
    const size_t first_output = position.end[block_first_output];
    const size_t slots_per_lane = format_.slots_per_group * groups_.slot_group_count,
                 weights_per_lane = slots_per_lane + groups_.dense_column_count;
    return {.first_output = first_output,
            .width = position.end[block_width],
            .codes = codes_ + first_output * slots_per_lane / 2,
            .weights = weights_ + first_output * weights_per_lane * sizeof(half)};
  }

  // Describes a block of 8 or 32 outputs for the kernels, which read its weights from the buffer. The inputs are split
  // into groups of 8 or 16. In each group, an output has two or three slots, which store a weight and a 4-bit code that
  // selects its input from the group. A step of the kernels multiplies one weight per lane.
  void describe_lanes(const output_block& block, weight_panel& panel) const {
    // With 32 lanes, each step processes one slot of a group. With 8 lanes, a group always has two slots. A step
    // processes both of them, as if the second slots belonged to 8 more outputs.
    const bool has_step_per_slot = block.width == 32;
    const call_vector<uint32_t>& window_starts = has_step_per_slot ? slot_starts_ : group_starts_;
    panel.format = weight_panel::as_lanes;
    panel.partial_sums_per_output = has_step_per_slot ? 1 : format_.slots_per_group;
    const size_t lane_count = block.width * panel.partial_sums_per_output;
    panel.interleaved_matrix = {.codes_format = format_.group_size == 8 ? interleaved_weights::fp16_nibbles_8
                                                                        : interleaved_weights::fp16_nibbles_16,
                                .lane_count = lane_count,
                                .step_count = window_starts.size(),
                                .window_starts = window_starts.data(),
                                .codes = block.codes,
                                .weights = block.weights,
                                .code_stride = lane_count / 2,
                                .weight_stride = lane_count * sizeof(half)};
  }

  // Converts the weights of some outputs of a block to taps, which are weights with the offsets of their inputs.
  // `offset_scale` is the distance of successive inputs in elements. Each output gets a list of taps. In blocks of 8
  // outputs, it gets two lists, one for each slot of a group of inputs.
  //
  // The inputs are split into groups of 16. In each group, every output has a few slots, which store a weight and a
  // 4-bit code for the index of its input in the group. If one or two inputs are left after the last group, their
  // weights are stored without codes, as dense columns. They are added to the first list. Unused slots get taps, too,
  // because `sum_tap_pairs` and `sum_tap_quads` add the products of all slots of a group first.
  void read_taps(const output_block& block, range outputs, weight_panel& panel, size_t offset_scale) const {
    const size_t lists_per_output = block.width == 8 ? 2 : 1;
    const range lanes = {outputs.begin - block.first_output, outputs.end - block.first_output};
    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = lists_per_output;
    // `slot_starts_` has an element for each slot of an output, so no list gets more taps than this.
    panel.taps.reset(lanes.size() * lists_per_output, slot_starts_.size() + groups_.dense_column_count,
                     offset_scale);
    const std::byte *codes = block.codes, *weights = block.weights;
    for (const uint32_t group_start : group_starts_) {
      for (size_t slot = 0; slot < format_.slots_per_group; ++slot) {
        for (size_t lane = lanes.begin; lane < lanes.end; ++lane) {
          const code_position position = locate_code(format_, block.width, slot, lane);
          const size_t input_index = static_cast<size_t>(codes[position.byte]) >> position.shift & 15;
          const size_t list = (lane - lanes.begin) * lists_per_output + slot % lists_per_output;
          panel.taps.add_tap(list, group_start + input_index, load_weight(weights, lane));
        }
        weights += block.width * sizeof(half);
      }
      codes += block.width * format_.slots_per_group / 2;
    }
    for (size_t column = input_count_ - groups_.dense_column_count; column < input_count_; ++column) {
      for (size_t lane = lanes.begin; lane < lanes.end; ++lane)
        panel.taps.add_tap((lane - lanes.begin) * lists_per_output, column, load_weight(weights, lane));
      weights += block.width * sizeof(half);
    }
  }

  const slot_format& format_;
  const size_t input_count_, output_count_;
  const group_layout groups_;
  call_vector<uint32_t> group_starts_, slot_starts_;  // first input of each group; in `slot_starts_`, repeated for each
                                                      // slot
  const std::byte *codes_, *weights_;
  const size_t first_tile_width_;                    // number of outputs in the first tile, which is the first block; 0
                                                     // without tiles
};

// Whether the header of a buffer has the offsets that follow from the size of the layer.
bool has_valid_header(const slot_format& format, const buffer_reader& buffer, const section_offsets& offsets) {
  if (!format.has_tiles())
    return buffer.read_uint32(block_codes_field) == offsets.codes &&
           buffer.read_uint32(block_weights_field) == offsets.weights;
  const uint64_t first_tile_width = buffer.read_uint64(first_tile_width_field);
  return buffer.read_uint64(tiled_weights_field) == offsets.weights &&
         buffer.read_uint64(tiled_codes_field) == offsets.codes && first_tile_width >= 32 &&
         std::has_single_bit(first_tile_width);
}

template <const slot_format& format>
std::unique_ptr<weights_reader> make_slot_reader(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  if (!format.supports_size(input_count, output_count)) return nullptr;
  const auto offsets = plan_sections(format, input_count, output_count);
  if (!offsets || buffer.size() != offsets->size || !has_valid_header(format, buffer, *offsets)) return nullptr;
  return std::make_unique<reader>(format, buffer, input_count, output_count, *offsets);
}

// --- All encodings ----------------------------------------------------------------------------------

constexpr slot_format blocks_14_16 = {
    .id = 0xBEB79BBA, .group_size = 16, .slots_per_group = 2, .order = lane_order::blocks_of_32_and_8, .name = "14:16"};
constexpr slot_format blocks_13_16 = {
    .id = 0x788872FE, .group_size = 16, .slots_per_group = 3, .order = lane_order::blocks_of_32, .name = "13:16"};
constexpr slot_format blocks_6_8 = {
    .id = 0x20275BAA, .group_size = 8, .slots_per_group = 2, .order = lane_order::blocks_of_32,
    .name = "6:8", .log_name = " structured 6_8"};
constexpr slot_format blocks_5_8 = {
    .id = 0x348EA970, .group_size = 8, .slots_per_group = 3, .order = lane_order::blocks_of_32,
    .name = "5:8", .log_name = " structured 5_8", .slots_per_operation = 12};
constexpr slot_format tiles_14_16_vxa3 = {
    .id = 0x66DFF2E5, .group_size = 16, .slots_per_group = 2, .order = lane_order::tiles, .vxa_generation = 3,
    .header_size = 256, .second_section_alignment = 256,
    .name = "14:16", .log_name = " structured 14_16 vxa3", .unit_name = "vxa3", .slots_per_operation = 32};
constexpr slot_format tiles_12_16_vxa3 = {
    .id = 0x9F7728B9, .group_size = 16, .slots_per_group = 4, .order = lane_order::tiles, .vxa_generation = 3,
    .header_size = 256,
    .name = "12:16", .log_name = " structured 12_16 vxa3", .unit_name = "vxa3", .slots_per_operation = 32};
constexpr slot_format tiles_14_16_vxa2 = {
    .id = 0x74E57760, .group_size = 16, .slots_per_group = 2, .order = lane_order::tiles, .vxa_generation = 2,
    .header_size = 128,
    .name = "14:16", .log_name = " structured 14_16 vxa2", .unit_name = "vxa2", .slots_per_operation = 32};
constexpr slot_format tiles_12_16_vxa2 = {
    .id = 0x0B30D0C8, .group_size = 16, .slots_per_group = 4, .order = lane_order::tiles, .vxa_generation = 2,
    .header_size = 128,
    .name = "12:16", .log_name = " structured 12_16 vxa2", .unit_name = "vxa2", .slots_per_operation = 32};

template <const slot_format& format>
constexpr sparse_encoding make_encoding(accumulation_mode accumulation) {
  return {.id = format.id,
          .accumulation = accumulation,
          .vxa_generation = format.vxa_generation,
          .encode = encode<format>,
          .read = make_slot_reader<format>};
}

}  // namespace

const sparse_encoding structured_14_16 = make_encoding<blocks_14_16>(accumulation_mode::fp16);
const sparse_encoding structured_13_16 = make_encoding<blocks_13_16>(accumulation_mode::fp16);
const sparse_encoding structured_6_8 = make_encoding<blocks_6_8>(accumulation_mode::fp16);
const sparse_encoding structured_5_8 = make_encoding<blocks_5_8>(accumulation_mode::fp16);
const sparse_encoding vxa3_14_16 = make_encoding<tiles_14_16_vxa3>(accumulation_mode::bias_first_pairs);
const sparse_encoding vxa3_12_16 = make_encoding<tiles_12_16_vxa3>(accumulation_mode::bias_first_quads);
const sparse_encoding vxa2_14_16 = make_encoding<tiles_14_16_vxa2>(accumulation_mode::bias_first_pairs);
const sparse_encoding vxa2_12_16 = make_encoding<tiles_12_16_vxa2>(accumulation_mode::bias_first_quads);

}  // namespace velt
