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
  uint32_t id;
  size_t group_size, slots_per_group;
  lane_order order;
  uint64_t header_size, second_section_alignment;    // both in bytes
  uint64_t slots_per_operation;                      // only used for statistics
  const char *name, *log_name = "", *unit_name = "neon";

  bool has_tiles() const { return order == lane_order::tiles; }
  bool supports_size(size_t input_count, size_t output_count) const {
    constexpr size_t max_size = std::numeric_limits<uint32_t>::max();
    if (input_count > max_size || output_count > max_size || input_count < (has_tiles() ? 32 : 16)) return false;
    if (order == lane_order::blocks_of_32_and_8) return true;
    return input_count % group_size == 0 && output_count % 32 == 0 && (output_count > 0 || !has_tiles());
  }
};

constexpr size_t max_tile_width(size_t batch_size) { return batch_size < 2 ? 2048 : 1024; }

// Returns the number of lanes in the block that begins at output `first_output`. Each lane is for one output, but the
// last lanes may be unused. `previous_width` is the number of lanes in the previous block.
size_t next_block_width(const slot_format& format, size_t first_output, size_t output_count, size_t previous_width) {
  const size_t remaining = output_count - first_output;
  if (format.has_tiles()) return std::min(previous_width, std::bit_floor(remaining));
  return remaining >= 32 || format.order == lane_order::blocks_of_32 ? 32 : 8;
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
  size_t full_group_count = 0, slot_group_count = 0, dense_column_count = 0;

  group_layout(const slot_format& format, size_t input_count)
      : full_group_count(input_count / format.group_size), slot_group_count(full_group_count) {
    const size_t tail_size = input_count % format.group_size;
    if (tail_size >= 3) ++slot_group_count;
    else dense_column_count = tail_size;
  }
  size_t group_count() const { return slot_group_count + (dense_column_count > 0); }
  size_t first_input(const slot_format& format, size_t input_count, size_t group) const {
    return group < full_group_count ? group * format.group_size : input_count - format.group_size;
  }
};

// Byte offsets of the codes and the weights in the buffer, and the size of the buffer.
struct section_offsets { uint64_t codes = 0, weights = 0, size = 0; };

std::optional<section_offsets> plan_sections(const slot_format& format, size_t input_count, size_t output_count) {
  const group_layout groups(format, input_count);
  const uint64_t lane_count = align_up<uint64_t>(output_count, 8);
  const auto codes_size = checked_mul<uint64_t>(lane_count * format.slots_per_group / 2, groups.slot_group_count);
  const auto weights_size = checked_mul<uint64_t>(
      lane_count * 2, groups.slot_group_count * format.slots_per_group + groups.dense_column_count);
  if (!codes_size || !weights_size || *weights_size > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  if (format.has_tiles()) {
    const uint64_t codes_offset =
        format.header_size + align_up<uint64_t>(*weights_size, format.second_section_alignment);
    return section_offsets{codes_offset, format.header_size, codes_offset + *codes_size};
  }
  // For each group, the codes of 8 outputs take 8 bytes. The total is rounded up to 16 bytes. With dense columns, the
  // section may have 16 bytes more than necessary.
  const uint64_t block_count = lane_count / 8;
  const uint64_t code_section_size =
      format.order != lane_order::blocks_of_32_and_8
          ? *codes_size
          : 16 * ((groups.group_count() * block_count + 1) / 2 - (groups.dense_column_count > 0 ? block_count / 2 : 0));
  return section_offsets{format.header_size, format.header_size + code_section_size,
                         format.header_size + code_section_size + *weights_size};
}

class encoder {
 public:
  encoder(const slot_format& format, const dense_weights& dense)
      : format_(format), dense_weights_(dense), groups_(format, dense.input_count) {}

  // Encodes the weights of all outputs. Returns false if an output has more nonzero weights in a group of inputs than
  // there are slots for them.
  bool try_encode_all_blocks(size_t batch_size) {
    for (size_t first_output = 0, block_width = max_tile_width(batch_size); first_output < dense_weights_.output_count;
         first_output += block_width) {
      block_width = next_block_width(format_, first_output, dense_weights_.output_count, block_width);
      if (!try_encode_block({first_output, std::min(first_output + block_width, dense_weights_.output_count)},
                            block_width))
        return false;
    }
    return true;
  }

  bool write_buffer(const encode_request& request) {
    if (nonzero_count_ <= dense_weights_.output_count * groups_.group_count())
      return report_failure_if_verbose<false>(
          "VELT Fully Connected Sparsify: tried structured %s but number of non zeros is vey low %zu", format_.name,
          nonzero_count_);
    const auto offsets = plan_sections(format_, dense_weights_.input_count, dense_weights_.output_count);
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
    if (!write_encoded_weights(buffer, format_.id, dense_weights_, request)) return false;
    if (format_.order == lane_order::blocks_of_32_and_8)
      log_encoding_statistics("fp16 batch single", nonzero_count_, operation_count_, dense_weights_, request);
    else
      log_verbose_message(
          text<256>("VELT Fully Connected Sparse Info: fp16 batch single%s %zu * %zu, num non-zero %zu, "
                    "number of %s fma %zu, sparsify size in bytes %zu%s",
                    format_.log_name, dense_weights_.input_count, dense_weights_.output_count,
                    nonzero_count_, format_.unit_name,
                    operation_count_,
                    static_cast<size_t>(buffer.size()), format_.has_tiles() ? "\n" : "")
              .c_str());
    return true;
  }

 private:
  bool try_encode_block(range outputs, size_t block_width) {
    const size_t output_count = outputs.size();
    weight_rows_.resize(output_count * dense_weights_.input_count);
    dense_weights_.copy_weights(outputs, weight_rows_.data());
    for (size_t group = 0; group < groups_.slot_group_count; ++group) {
      const size_t codes_size = codes_.size(), weights_size = weights_.size();
      codes_.resize(codes_size + block_width * format_.slots_per_group / 2);
      weights_.resize(weights_size + block_width * format_.slots_per_group);
      for (size_t lane = 0; lane < output_count; ++lane)
        if (!try_encode_group(&weight_rows_[lane * dense_weights_.input_count], group, block_width, lane,
                              &codes_[codes_size], &weights_[weights_size]))
          return false;
    }
    for (size_t column = dense_weights_.input_count - groups_.dense_column_count; column < dense_weights_.input_count;
         ++column) {
      for (size_t lane = 0; lane < output_count; ++lane) {
        weights_.push_back(weight_rows_[lane * dense_weights_.input_count + column]);
        nonzero_count_ += is_nonzero(weights_.back());
      }
      weights_.resize(weights_.size() + block_width - output_count);
    }
    operation_count_ += groups_.slot_group_count * block_width * format_.slots_per_group / format_.slots_per_operation;
    if (groups_.dense_column_count > 0) operation_count_ += block_width == 32 ? 8 : groups_.dense_column_count;
    return true;
  }

  bool try_encode_group(const uint16_t* row, size_t group, size_t block_width, size_t lane, uint8_t* codes,
                        uint16_t* weights) {
    const size_t first_input = groups_.first_input(format_, dense_weights_.input_count, group),
                 first_unencoded_index = group * format_.group_size - first_input,
                 code_stride = 16 / format_.group_size;
    size_t slot = 0;
    for (size_t i = first_unencoded_index; i < format_.group_size; ++i) {
      if (!is_nonzero(row[first_input + i])) continue;
      if (slot == format_.slots_per_group) return false;
      store_code(codes, block_width, slot, lane, i * code_stride);
      weights[slot++ * block_width + lane] = row[first_input + i];
    }
    nonzero_count_ += slot;
    for (; slot < format_.slots_per_group; ++slot)
      store_code(codes, block_width, slot, lane, (format_.group_size - 1) * code_stride);
    return true;
  }
  void store_code(uint8_t* codes, size_t block_width, size_t slot, size_t lane, size_t code) const {
    const code_position position = locate_code(format_, block_width, slot, lane);
    codes[position.byte] |= static_cast<uint8_t>(code << position.shift);
  }

  const slot_format& format_;
  const dense_weights& dense_weights_;
  const group_layout groups_;
  std::vector<uint16_t> weight_rows_;
  std::vector<uint8_t> codes_;
  std::vector<uint16_t> weights_;
  size_t nonzero_count_ = 0, operation_count_ = 0;
};

class reader : public weights_reader {
 public:
  reader(const slot_format& format, const buffer_reader& buffer, size_t input_count, size_t output_count,
         const section_offsets& offsets)
      : format_(format), input_count_(input_count), output_count_(output_count), groups_(format, input_count),
        codes_(buffer.section_ptr(offsets.codes, 0)), weights_(buffer.section_ptr(offsets.weights, 0)),
        first_tile_width_(format.has_tiles() ? buffer.read_uint64(32) : 0) {
    for (size_t group = 0; group < groups_.slot_group_count; ++group) {
      group_starts_.push_back(static_cast<uint32_t>(groups_.first_input(format, input_count, group)));
      slot_starts_.insert(slot_starts_.end(), format.slots_per_group, group_starts_.back());
    }
    has_few_rows_kernel = !format.has_tiles() && groups_.dense_column_count == 0;
  }

  // A block with more than 32 outputs is split into several panels.
  bool find_next_panel(panel_position& position) const override {
    const size_t output = position.outputs.end;
    position.begin = position.end;
    uint64_t &block_begin = position.end[block_first_output], &lane_count = position.end[block_width];
    if (output == block_begin + lane_count) {        // the previous block is complete
      block_begin = output;
      lane_count = next_block_width(format_, output, output_count_, lane_count == 0 ? first_tile_width_ : lane_count);
    }
    position.outputs = {output, std::min(output + std::min<size_t>(lane_count, 32), output_count_)};
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    const size_t block_begin = position.end[block_first_output], lane_count = position.end[block_width];
    const std::byte* const codes = codes_ + block_begin * format_.slots_per_group / 2 * groups_.slot_group_count;
    const std::byte* const weights =
        weights_ +
        block_begin * sizeof(half) * (format_.slots_per_group * groups_.slot_group_count + groups_.dense_column_count);
    if (!has_few_rows_kernel) {
      write_taps({position.outputs.begin - block_begin, position.outputs.end - block_begin}, lane_count, codes, weights,
                 panel, offset_scale);
      return true;
    }
    // In blocks of 8 outputs, a single step processes both slots of a group.
    const size_t partial_sums_per_output = lane_count < 32 ? format_.slots_per_group : 1;
    const std::vector<uint32_t>& window_starts = lane_count < 32 ? group_starts_ : slot_starts_;
    panel.format = weight_panel::as_lanes;
    panel.partial_sums_per_output = partial_sums_per_output;
    panel.interleaved_matrix = {.codes_format = format_.group_size == 8 ? interleaved_weights::fp16_nibbles_8
                                                                        : interleaved_weights::fp16_nibbles_16,
                                .lane_count = lane_count * partial_sums_per_output,
                                .step_count = window_starts.size(),
                                .window_starts = window_starts.data(),
                                .codes = codes,
                                .weights = weights,
                                .code_stride = lane_count * partial_sums_per_output / 2,
                                .weight_stride = lane_count * partial_sums_per_output * sizeof(half)};
    return true;
  }

 private:
  enum position_field { block_first_output, block_width };  // first output and number of outputs of the current block

  // Converts some lanes of a block of outputs to taps, which are weights with the offsets of their inputs. Each output
  // gets a list of taps. In blocks of 8 outputs, it gets two lists, one for each slot of a group of inputs. The first
  // list also has the weights of dense columns.
  void write_taps(range lane_range, size_t block_width, const std::byte* codes, const std::byte* weights,
                  weight_panel& panel, size_t offset_scale) const {
    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = block_width == 8 ? 2 : 1;
    panel.taps.reset(lane_range.size() * panel.partial_sums_per_output,
                     slot_starts_.size() + groups_.dense_column_count, offset_scale);
    const auto add_tap = [&](size_t lane, size_t slot, size_t input) {
      panel.taps.add_tap(
          (lane - lane_range.begin) * panel.partial_sums_per_output + slot % panel.partial_sums_per_output, input,
          load_weight(weights, slot * block_width + lane));
    };
    for (size_t group = 0; group < groups_.slot_group_count; ++group) {
      for (size_t slot = 0; slot < format_.slots_per_group; ++slot)
        for (size_t lane = lane_range.begin; lane < lane_range.end; ++lane) {
          const code_position code_location = locate_code(format_, block_width, slot, lane);
          add_tap(lane, slot,
                  group_starts_[group] + (static_cast<size_t>(codes[code_location.byte]) >> code_location.shift & 15));
        }
      codes += block_width * format_.slots_per_group / 2;
      weights += block_width * format_.slots_per_group * sizeof(half);
    }
    for (size_t column = input_count_ - groups_.dense_column_count; column < input_count_;
         ++column, weights += block_width * sizeof(half))
      for (size_t lane = lane_range.begin; lane < lane_range.end; ++lane) add_tap(lane, 0, column);
  }

  const slot_format& format_;
  const size_t input_count_, output_count_;
  const group_layout groups_;
  std::vector<uint32_t> group_starts_, slot_starts_;  // first input of each group; in `slot_starts_`, repeated for each
                                                      // slot
  const std::byte *codes_, *weights_;
  const size_t first_tile_width_;                    // number of outputs in the first tile; 0 without tiles
};

template <const slot_format& format> bool encode(const dense_weights& weights, const encode_request& request) {
  constexpr size_t max_batch_size = 16;
  if (!format.supports_size(weights.input_count, weights.output_count) ||
      (format.has_tiles() && request.batch_size > max_batch_size))
    return false;
  encoder encoder(format, weights);
  return encoder.try_encode_all_blocks(request.batch_size) && encoder.write_buffer(request);
}

template <const slot_format& format>
std::unique_ptr<weights_reader> make_slot_reader(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  const auto offsets =
      format.supports_size(input_count, output_count) ? plan_sections(format, input_count, output_count) : std::nullopt;
  if (!offsets || buffer.size() != offsets->size) return nullptr;
  if (format.has_tiles() ? buffer.read_uint64(8) != offsets->weights || buffer.read_uint64(16) != offsets->codes
                         : buffer.read_uint32(8) != offsets->codes || buffer.read_uint32(12) != offsets->weights)
    return nullptr;
  if (const uint64_t tile_width = buffer.read_uint64(32);
      format.has_tiles() && (tile_width < 32 || !std::has_single_bit(tile_width)))
    return nullptr;
  return std::make_unique<reader>(format, buffer, input_count, output_count, *offsets);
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

template <const slot_format& format>
constexpr sparse_encoding make_encoding(accumulation_mode accumulation, uint8_t vxa_generation = 0) {
  return {format.id, accumulation, vxa_generation, encode<format>, make_slot_reader<format>};
}

}  // namespace

const sparse_encoding structured_14_16 = make_encoding<blocks_14_16>(accumulation_mode::fp16);
const sparse_encoding structured_13_16 = make_encoding<blocks_13_16>(accumulation_mode::fp16);
const sparse_encoding structured_6_8 = make_encoding<blocks_6_8>(accumulation_mode::fp16);
const sparse_encoding structured_5_8 = make_encoding<blocks_5_8>(accumulation_mode::fp16);
const sparse_encoding vxa3_14_16 = make_encoding<tiles_14_16_vxa3>(accumulation_mode::bias_first_pairs, 3);
const sparse_encoding vxa3_12_16 = make_encoding<tiles_12_16_vxa3>(accumulation_mode::bias_first_quads, 3);
const sparse_encoding vxa2_14_16 = make_encoding<tiles_14_16_vxa2>(accumulation_mode::bias_first_pairs, 2);
const sparse_encoding vxa2_12_16 = make_encoding<tiles_12_16_vxa2>(accumulation_mode::bias_first_quads, 2);

}  // namespace velt
