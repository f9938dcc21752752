// Encodings for fp16 weights with structured sparsity. The inputs are split into groups of 8 or 16. For each group,
// each output has the same small number of slots. A slot stores a weight, and a 4-bit code for the input in the group.
// Unused slots store the weight +0 for the last input of the group.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

namespace velt {
namespace {

// How many outputs are interleaved, with one output per lane.
enum class lane_order {
  blocks_of_32,                                      // blocks of 32 outputs
  blocks_of_32_and_8,                                // blocks of 32 outputs, then blocks of 8; the last group of inputs
                                                     // may be shorter than the others
  tiles                                              // tiles of 2048 or 1024 outputs; smaller tiles follow for the
                                                     // remaining outputs
};

struct slot_format {
  uint32_t id;
  size_t group_size, slots_per_group;
  lane_order order;
  uint64_t header_size, second_section_alignment;    // both in bytes
  uint64_t slots_per_operation;                      // only used for statistics
  const char *name, *log_name = "", *unit_name = "neon";

  bool has_tiles() const { return order == lane_order::tiles; }
  bool supports_size(size_t inputs, size_t outputs) const {
    constexpr size_t max_size = std::numeric_limits<uint32_t>::max();
    if (inputs > max_size || outputs > max_size || inputs < (has_tiles() ? 32 : 16)) return false;
    if (order == lane_order::blocks_of_32_and_8) return true;
    return inputs % group_size == 0 && outputs % 32 == 0 && (outputs > 0 || !has_tiles());
  }
};

constexpr size_t max_tile_width(size_t batch_size) { return batch_size < 2 ? 2048 : 1024; }

// Returns the number of outputs in the block that begins at output `first`, including unused lanes. `previous_width` is
// the size of the previous block.
size_t next_block_width(const slot_format& format, size_t first, size_t outputs, size_t previous_width) {
  const size_t remaining = outputs - first;
  if (format.has_tiles()) return std::min(previous_width, std::bit_floor(remaining));
  return remaining >= 32 || format.order == lane_order::blocks_of_32 ? 32 : 8;
}

struct code_position { size_t byte; unsigned shift; };
// Returns where the code of a slot is stored, relative to the codes of the group.
code_position locate_code(const slot_format& format, size_t lanes, size_t slot, size_t lane) {
  if (format.has_tiles()) return {slot * lanes / 2 + lane / 2, static_cast<unsigned>(lane % 2) * 4};
  if (lanes == 8) return {lane, static_cast<unsigned>(slot) * 4};
  return {slot * 16 + nibble_byte(lane), nibble_shift(lane)};
}

// Splits inputs into groups. If the last group is incomplete, there are two cases:
// - With three or more inputs left, the last group begins earlier, so that it has the full size. It overlaps the
//   previous group.
// - With one or two inputs left, these inputs are dense columns: their weights are stored for all outputs.
struct group_layout {
  size_t full_groups = 0, windows = 0, dense_columns = 0;

  group_layout(const slot_format& format, size_t inputs)
      : full_groups(inputs / format.group_size), windows(full_groups) {
    const size_t tail_size = inputs % format.group_size;
    if (tail_size >= 3) ++windows;
    else dense_columns = tail_size;
  }
  size_t group_count() const { return windows + (dense_columns > 0); }
  size_t first_input(const slot_format& format, size_t inputs, size_t g) const {
    return g < full_groups ? g * format.group_size : inputs - format.group_size;
  }
};

// Byte offsets of two sections in the buffer, and the size of the buffer.
struct section_offsets { uint64_t codes = 0, weights = 0, size = 0; };

std::optional<section_offsets> plan_sections(const slot_format& format, size_t inputs, size_t outputs) {
  const group_layout groups(format, inputs);
  const uint64_t lanes = align_up<uint64_t>(outputs, 8);
  const auto codes_size = checked_mul<uint64_t>(lanes * format.slots_per_group / 2, groups.windows);
  const auto weights_size =
      checked_mul<uint64_t>(lanes * 2, groups.windows * format.slots_per_group + groups.dense_columns);
  if (!codes_size || !weights_size || *weights_size > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  if (format.has_tiles()) {
    const uint64_t codes_offset =
        format.header_size + align_up<uint64_t>(*weights_size, format.second_section_alignment);
    return section_offsets{codes_offset, format.header_size, codes_offset + *codes_size};
  }
  // For each group, the codes of 8 outputs take 8 bytes. The total is rounded up to 16 bytes. With dense columns, the
  // section may have 16 bytes more than necessary.
  const uint64_t blocks = lanes / 8;
  const uint64_t code_section_size =
      format.order != lane_order::blocks_of_32_and_8
          ? *codes_size
          : 16 * ((groups.group_count() * blocks + 1) / 2 - (groups.dense_columns > 0 ? blocks / 2 : 0));
  return section_offsets{format.header_size, format.header_size + code_section_size,
                         format.header_size + code_section_size + *weights_size};
}

class encoder {
 public:
  encoder(const slot_format& format, const dense_weights& dense)
      : format_(format), dense_(dense), groups_(format, dense.inputs) {}

  // Encodes all outputs. Returns false if a group has more nonzero weights than slots.
  bool add_all_blocks(size_t batch_size) {
    for (size_t first = 0, lanes = max_tile_width(batch_size); first < dense_.outputs; first += lanes) {
      lanes = next_block_width(format_, first, dense_.outputs, lanes);
      if (!add_block({first, std::min(first + lanes, dense_.outputs)}, lanes)) return false;
    }
    return true;
  }

  bool write_buffer(const encode_request& request) {
    if (nonzero_count_ <= dense_.outputs * groups_.group_count())
      return report_failure_when_dumping<false>(
          "VELT Fully Connected Sparsify: tried structured %s but number of non zeros is vey low %zu", format_.name,
          nonzero_count_);
    const auto offsets = plan_sections(format_, dense_.inputs, dense_.outputs);
    if (!offsets) return false;
    buffer_writer buffer(format_.header_size);
    if (format_.has_tiles()) {
      buffer.add_section(weights_);
      buffer.add_section(codes_, format_.second_section_alignment);
      buffer.set_field(8, offsets->weights);
      buffer.set_field(16, offsets->codes);
      buffer.set_field<uint64_t>(32, max_tile_width(request.batch_size));
    } else {
      codes_.resize(offsets->weights - offsets->codes);
      buffer.add_section(codes_);
      buffer.add_section(weights_);
      buffer.set_field(8, static_cast<uint32_t>(offsets->codes));
      buffer.set_field(12, static_cast<uint32_t>(offsets->weights));
    }
    if (!write_encoded_weights(buffer, format_.id, dense_, request)) return false;
    if (format_.order == lane_order::blocks_of_32_and_8)
      log_encoding_statistics("fp16 batch single", nonzero_count_, operation_count_, dense_, request);
    else
      log_when_dumping(text<256>("VELT Fully Connected Sparse Info: fp16 batch single%s %zu * %zu, num non-zero %zu, "
                                 "number of %s fma %zu, sparsify size in bytes %zu%s",
                                 format_.log_name, dense_.inputs, dense_.outputs, nonzero_count_, format_.unit_name,
                                 operation_count_, static_cast<size_t>(buffer.size()), format_.has_tiles() ? "\n" : "")
                           .c_str());
    return true;
  }

 private:
  bool add_block(range outputs, size_t lanes) {
    const size_t count = outputs.end - outputs.begin;
    rows_.resize(count * dense_.inputs);
    dense_.copy_weights(outputs, rows_.data());
    for (size_t g = 0; g < groups_.windows; ++g) {
      const size_t codes_size = codes_.size(), weights_size = weights_.size();
      codes_.resize(codes_size + lanes * format_.slots_per_group / 2);
      weights_.resize(weights_size + lanes * format_.slots_per_group);
      for (size_t lane = 0; lane < count; ++lane)
        if (!add_group(&rows_[lane * dense_.inputs], g, lanes, lane, &codes_[codes_size], &weights_[weights_size]))
          return false;
    }
    for (size_t column = dense_.inputs - groups_.dense_columns; column < dense_.inputs; ++column) {
      for (size_t lane = 0; lane < count; ++lane) {
        weights_.push_back(rows_[lane * dense_.inputs + column]);
        nonzero_count_ += is_nonzero(weights_.back());
      }
      weights_.resize(weights_.size() + lanes - count);
    }
    operation_count_ += groups_.windows * lanes * format_.slots_per_group / format_.slots_per_operation;
    if (groups_.dense_columns > 0) operation_count_ += lanes == 32 ? 8 : groups_.dense_columns;
    return true;
  }

  bool add_group(const uint16_t* row, size_t g, size_t lanes, size_t lane, uint8_t* codes, uint16_t* weights) {
    const size_t start = groups_.first_input(format_, dense_.inputs, g), first_index = g * format_.group_size - start,
                 code_scale = 16 / format_.group_size;
    size_t slot = 0;
    for (size_t i = first_index; i < format_.group_size; ++i) {
      if (!is_nonzero(row[start + i])) continue;
      if (slot == format_.slots_per_group) return false;
      store_code(codes, lanes, slot, lane, i * code_scale);
      weights[slot++ * lanes + lane] = row[start + i];
    }
    nonzero_count_ += slot;
    for (; slot < format_.slots_per_group; ++slot)
      store_code(codes, lanes, slot, lane, (format_.group_size - 1) * code_scale);
    return true;
  }
  void store_code(uint8_t* codes, size_t lanes, size_t slot, size_t lane, size_t code) const {
    const code_position position = locate_code(format_, lanes, slot, lane);
    codes[position.byte] |= static_cast<uint8_t>(code << position.shift);
  }

  const slot_format& format_;
  const dense_weights& dense_;
  const group_layout groups_;
  std::vector<uint16_t> rows_;
  std::vector<uint8_t> codes_;
  std::vector<uint16_t> weights_;
  size_t nonzero_count_ = 0, operation_count_ = 0;
};

class reader : public weights_reader {
 public:
  reader(const slot_format& format, const buffer_reader& buffer, size_t inputs, size_t outputs,
         const section_offsets& offsets)
      : format_(format), inputs_(inputs), outputs_(outputs), groups_(format, inputs),
        codes_(buffer.section_ptr(offsets.codes, 0)), weights_(buffer.section_ptr(offsets.weights, 0)),
        first_tile_width_(format.has_tiles() ? buffer.read_uint64(32) : 0) {
    for (size_t g = 0; g < groups_.windows; ++g) {
      group_starts_.push_back(static_cast<uint32_t>(groups_.first_input(format, inputs, g)));
      slot_starts_.insert(slot_starts_.end(), format.slots_per_group, group_starts_.back());
    }
    supports_few_rows = !format.has_tiles() && groups_.dense_columns == 0;
  }

  // A block with more than 32 outputs is split into several panels.
  bool find_next_panel(panel_position& position) const override {
    const size_t output = position.outputs.end;
    position.begin = position.end;
    uint64_t &block_begin = position.end[block_first_output], &lanes = position.end[block_width];
    if (output == block_begin + lanes) {             // the previous block is complete
      block_begin = output;
      lanes = next_block_width(format_, output, outputs_, lanes == 0 ? first_tile_width_ : lanes);
    }
    position.outputs = {output, std::min(output + std::min<size_t>(lanes, 32), outputs_)};
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    const size_t block_begin = position.end[block_first_output], lanes = position.end[block_width];
    const std::byte* const codes = codes_ + block_begin * format_.slots_per_group / 2 * groups_.windows;
    const std::byte* const weights =
        weights_ + block_begin * sizeof(half) * (format_.slots_per_group * groups_.windows + groups_.dense_columns);
    if (!supports_few_rows) {
      write_taps({position.outputs.begin - block_begin, position.outputs.end - block_begin}, lanes, codes, weights,
                 panel, offset_scale);
      return true;
    }
    // In blocks of 8 outputs, a single step processes both slots of a group.
    const size_t lists_per_output = lanes < 32 ? format_.slots_per_group : 1;
    const std::vector<uint32_t>& starts = lanes < 32 ? group_starts_ : slot_starts_;
    panel.format = weight_panel::as_lanes;
    panel.lists_per_output = lists_per_output;
    panel.interleaved = {.codes_format = format_.group_size == 8 ? interleaved_weights::fp16_nibbles_8
                                                                 : interleaved_weights::fp16_nibbles_16,
                         .lane_count = lanes * lists_per_output,
                         .step_count = starts.size(),
                         .window_starts = starts.data(),
                         .codes = codes,
                         .weights = weights,
                         .code_stride = lanes * lists_per_output / 2,
                         .weight_stride = lanes * lists_per_output * sizeof(half)};
    return true;
  }

 private:
  enum position_field { block_first_output, block_width };  // first output and number of outputs of the current block

  // Converts some lanes of a block to taps. Each output has one list, or two lists in blocks of 8 outputs: one for each
  // slot. The first list also has the dense columns.
  void write_taps(range lane_range, size_t lanes, const std::byte* codes, const std::byte* weights, weight_panel& panel,
                  size_t offset_scale) const {
    panel.format = weight_panel::as_taps;
    panel.lists_per_output = lanes == 8 ? 2 : 1;
    panel.taps.reset((lane_range.end - lane_range.begin) * panel.lists_per_output,
                     slot_starts_.size() + groups_.dense_columns, offset_scale);
    const auto add_tap = [&](size_t lane, size_t slot, size_t input) {
      panel.taps.add_tap((lane - lane_range.begin) * panel.lists_per_output + slot % panel.lists_per_output, input,
                         load_weight(weights, slot * lanes + lane));
    };
    for (size_t g = 0; g < groups_.windows; ++g) {
      for (size_t slot = 0; slot < format_.slots_per_group; ++slot)
        for (size_t lane = lane_range.begin; lane < lane_range.end; ++lane) {
          const code_position code_at = locate_code(format_, lanes, slot, lane);
          add_tap(lane, slot, group_starts_[g] + (static_cast<size_t>(codes[code_at.byte]) >> code_at.shift & 15));
        }
      codes += lanes * format_.slots_per_group / 2;
      weights += lanes * format_.slots_per_group * sizeof(half);
    }
    for (size_t column = inputs_ - groups_.dense_columns; column < inputs_; ++column, weights += lanes * sizeof(half))
      for (size_t lane = lane_range.begin; lane < lane_range.end; ++lane) add_tap(lane, 0, column);
  }

  const slot_format& format_;
  const size_t inputs_, outputs_;
  const group_layout groups_;
  std::vector<uint32_t> group_starts_, slot_starts_;  // first input of each group, and the same value repeated for each
                                                      // slot
  const std::byte *codes_, *weights_;
  const size_t first_tile_width_;                    // number of outputs in the first tile; 0 without tiles
};

template <const slot_format& f> bool encode(const dense_weights& w, const encode_request& request) {
  constexpr size_t max_batch_size = 16;
  if (!f.supports_size(w.inputs, w.outputs) || (f.has_tiles() && request.batch_size > max_batch_size)) return false;
  encoder encoder(f, w);
  return encoder.add_all_blocks(request.batch_size) && encoder.write_buffer(request);
}

template <const slot_format& f>
std::unique_ptr<weights_reader> make_slot_reader(const buffer_reader& buffer, size_t inputs, size_t outputs) {
  const auto offsets = f.supports_size(inputs, outputs) ? plan_sections(f, inputs, outputs) : std::nullopt;
  if (!offsets || buffer.size() != offsets->size) return nullptr;
  if (f.has_tiles() ? buffer.read_uint64(8) != offsets->weights || buffer.read_uint64(16) != offsets->codes
                    : buffer.read_uint32(8) != offsets->codes || buffer.read_uint32(12) != offsets->weights)
    return nullptr;
  if (const uint64_t tile_width = buffer.read_uint64(32);
      f.has_tiles() && (tile_width < 32 || !std::has_single_bit(tile_width)))
    return nullptr;
  return std::make_unique<reader>(f, buffer, inputs, outputs, *offsets);
}

constexpr slot_format blocks_14_16 = {0xBEB79BBA, 16, 2, lane_order::blocks_of_32_and_8, 16, 1, 8, "14:16"},
                      blocks_13_16 = {0x788872FE, 16, 3, lane_order::blocks_of_32, 16, 1, 8, "13:16"},
                      blocks_6_8 = {0x20275BAA, 8, 2, lane_order::blocks_of_32, 16, 1, 8, "6:8", " structured 6_8"},
                      blocks_5_8 = {0x348EA970, 8, 3, lane_order::blocks_of_32, 16, 1, 12, "5:8", " structured 5_8"};
constexpr slot_format tiles_14_16_vxa3 = {0x66DFF2E5, 16, 2, lane_order::tiles, 256, 256, 32, "14:16",
                                          " structured 14_16 vxa3", "vxa3"},
                      tiles_12_16_vxa3 = {0x9F7728B9, 16, 4, lane_order::tiles, 256, 1, 32, "12:16",
                                          " structured 12_16 vxa3", "vxa3"},
                      tiles_14_16_vxa2 = {0x74E57760, 16, 2, lane_order::tiles, 128, 1, 32, "14:16",
                                          " structured 14_16 vxa2", "vxa2"},
                      tiles_12_16_vxa2 = {0x0B30D0C8, 16, 4, lane_order::tiles, 128, 1, 32, "12:16",
                                          " structured 12_16 vxa2", "vxa2"};

template <const slot_format& f> constexpr sparse_encoding make_encoding(sum_order order, uint8_t vxa_generation = 0) {
  return {f.id, order, vxa_generation, encode<f>, make_slot_reader<f>};
}

}  // namespace

const sparse_encoding structured_14_16 = make_encoding<blocks_14_16>(sum_order::fp16);
const sparse_encoding structured_13_16 = make_encoding<blocks_13_16>(sum_order::fp16);
const sparse_encoding structured_6_8 = make_encoding<blocks_6_8>(sum_order::fp16);
const sparse_encoding structured_5_8 = make_encoding<blocks_5_8>(sum_order::fp16);
const sparse_encoding vxa3_14_16 = make_encoding<tiles_14_16_vxa3>(sum_order::bias_first_pairs, 3);
const sparse_encoding vxa3_12_16 = make_encoding<tiles_12_16_vxa3>(sum_order::bias_first_quads, 3);
const sparse_encoding vxa2_14_16 = make_encoding<tiles_14_16_vxa2>(sum_order::bias_first_pairs, 2);
const sparse_encoding vxa2_12_16 = make_encoding<tiles_12_16_vxa2>(sum_order::bias_first_quads, 2);

}  // namespace velt
