// Convolution encodings for groups of 16 or 32 output channels. All kernel positions (input channel, row, column) are
// processed in order.
// - The nonzero weights that a group has at a position are stored in a row of 16 values. Successive positions share a
//   row until it is full.
// - A 64-bit index word has a 4-bit index for each of 16 channels, which selects the channel's weight from the row.
// - Even and odd positions have separate streams of rows.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <algorithm>
#include <array>
#include <utility>

namespace velt {
namespace {

constexpr size_t row_size = 16, unused_index = 15;   // the last value of a row is 0, and is used by channels without a
                                                     // weight
constexpr uint64_t unused_index_word = ~uint64_t{0};

// Byte offsets of fields in the header: the offsets of the two value streams, of the row advances, of the index words,
// and of four tables.
constexpr size_t values_offset = 24, row_advances_offset = 48, index_words_offset = 64, tables_offset = 88;

struct shared_row_format {
  size_t channels_per_group;                         // 16 or 32
  bool starts_row_early = false;                     // whether to start a new row if the weights would exactly fill the
                                                     // current row
  bool has_full_rows = false;                        // if all 16 channels have a weight, these weights get a row of
                                                     // their own, without an unused value
  size_t alignment;
  bool has_padded_tables = false;                    // tables are aligned, and have eight bytes per group

  size_t index_words_per_position() const { return channels_per_group / row_size; }
  size_t table_size(size_t group_count) const {
    return has_padded_tables ? align_up(8 * group_count, alignment) / 4 : group_count;
  }
};
constexpr shared_row_format select_row_format(const convolution_encoding& encoding) {
  switch (encoding.id) {
    case 5: return {.channels_per_group = 32, .alignment = 128, .has_padded_tables = true};
    case 7: return {.channels_per_group = 32, .starts_row_early = true, .alignment = 256, .has_padded_tables = true};
    default: return {.channels_per_group = 16, .starts_row_early = true, .has_full_rows = true, .alignment = 128};
  }
}

// Returns the number of kernel positions: rows x columns x input channels.
size_t count_kernel_positions(const sparse_convolution_traits& layer) {
  return layer.input_channels * static_cast<size_t>(layer.rows.window_size * layer.columns.window_size);
}

// Returns the workspace size in bytes that callers must provide, or nullopt if the size overflows.
std::optional<uint64_t> required_workspace(const shared_row_format& format, const sparse_convolution_traits& layer,
                                           size_t group_count, size_t value_size) {
  const uint64_t position_count = count_kernel_positions(layer), max_rows_per_position = format.has_full_rows ? 4 : 2;
  const auto count_blocks = [](auto n) { return static_cast<uint64_t>(n) / 16 + 1; };
  const auto values_size =
      checked_mul(group_count * format.channels_per_group * max_rows_per_position * value_size, position_count);
  const auto index_words_size =
      checked_mul(count_blocks(layer.columns.window_size) * count_blocks(layer.rows.window_size) *
                      count_blocks(layer.input_channels),
                  group_count * 32768 * format.index_words_per_position());
  const uint64_t advances_size = align_up(group_count * position_count, uint64_t{format.alignment});
  const auto values_and_indices_size =
      values_size && index_words_size
          ? checked_add(align_up(*values_size, uint64_t{format.alignment}), *index_words_size)
          : std::nullopt;
  return checked_add(values_and_indices_size, advances_size + 16 * format.table_size(group_count));
}

// --- Encoding ---------------------------------------------------------------------------------------

// The rows of weights for all even or all odd kernel positions.
template <class T> struct row_stream {
  std::vector<T> values;
  size_t row_offset = 0, value_count = 0, previous_row_offset = 0;  // offsets are in elements, from the start of the
                                                                    // group

  void start_group() {
    group_offset_ = values.size();
    row_offset = value_count = previous_row_offset = 0;
    values.resize(group_offset_ + row_size);
  }
  void start_row() {
    row_offset += row_size;
    value_count = 0;
    values.resize(group_offset_ + row_offset + row_size);
  }
  size_t append_value(T value) {
    values[group_offset_ + row_offset + value_count] = value;
    return value_count++;
  }
  // Returns the distance from the row that was used at the previous call to the current row, in elements.
  uint8_t consume_row_advance() {
    return static_cast<uint8_t>(row_offset - std::exchange(previous_row_offset, row_offset));
  }
  uint32_t group_size() const { return static_cast<uint32_t>(values.size() - group_offset_); }

 private:
  size_t group_offset_ = 0;
};

template <class T> class row_encoder {
 public:
  row_encoder(const shared_row_format& format, const sparse_convolution_traits& layer, const weight_lists& weights)
      : format_(format), layer_(layer), weights_(weights),
        dense_group_weights_(count_kernel_positions(layer) * format.channels_per_group) {}

  // Encodes the weights of a group of output channels. Returns false if too many of these channels have a weight at the
  // same kernel position, because a single row must hold these weights.
  bool add_group(size_t first_channel) {
    unpack_group(first_channel);
    for (row_stream<T>& stream : streams_) stream.start_group();
    const size_t position_count = count_kernel_positions(layer_), old_word_count = index_words_.size();
    for (size_t position = 0; position < position_count; ++position)
      if (!add_position(&dense_group_weights_[position * format_.channels_per_group], streams_[position % 2]))
        return false;
    index_words_.resize(old_word_count + (position_count * format_.index_words_per_position() / 16 + 1) * 16);
    const uint32_t sizes[] = {streams_[0].group_size(), streams_[1].group_size(),
                              static_cast<uint32_t>(index_words_.size() - old_word_count),
                              static_cast<uint32_t>(row_advances_.size())};
    for (size_t table = 0; table < group_tables_.size(); ++table) group_tables_[table].push_back(sizes[table]);
    return true;
  }

  bool write_buffer(const convolution_encoding& encoding, const convolution_encode_request& request) {
    buffer_writer buffer(convolution_header_size);
    for (size_t stream = 0; stream < 2; ++stream)
      buffer.set_field(values_offset + 8 * stream, buffer.add_section(streams_[stream].values, format_.alignment));
    buffer.set_field(row_advances_offset, buffer.add_section(row_advances_, format_.alignment));
    buffer.set_field(index_words_offset, buffer.add_section(index_words_, format_.alignment));
    if (format_.has_padded_tables) buffer.add_padding(format_.alignment);
    for (size_t table = 0; table < group_tables_.size(); ++table) {
      group_tables_[table].resize(format_.table_size(group_tables_[table].size()));
      buffer.set_field(tables_offset + 8 * table, buffer.add_section(group_tables_[table]));
    }
    return write_encoded_convolution(buffer, encoding, layer_, weights_.entries.size(), 16384, request);
  }

 private:
  // Copies the weights of a group of output channels to `dense_group_weights_`. In this array, the weights of all
  // channels at a kernel position are contiguous.
  void unpack_group(size_t first_channel) {
    std::ranges::fill(dense_group_weights_, 0.0f);
    const size_t end = std::min(first_channel + format_.channels_per_group, layer_.output_channels);
    for (size_t output_channel = first_channel,
                weight_index = first_channel == 0 ? 0 : weights_.output_ends[first_channel - 1];
         output_channel < end; ++output_channel)
      for (; weight_index < weights_.output_ends[output_channel]; ++weight_index) {
        const sparse_weight& weight = weights_.entries[weight_index];
        const size_t row = weight.input_channel * static_cast<size_t>(layer_.rows.window_size) + weight.row;
        dense_group_weights_[(row * static_cast<size_t>(layer_.columns.window_size) + weight.column) *
                                 format_.channels_per_group +
                             output_channel - first_channel] = weight.value;
      }
  }

  bool add_position(const float* weights, row_stream<T>& stream) {
    size_t weight_count = 0;
    for (size_t channel = 0; channel < format_.channels_per_group; ++channel)
      weight_count += is_nonzero(weights[channel]);
    const bool is_full = format_.has_full_rows && weight_count == row_size;
    if (weight_count > unused_index && !is_full) return false;
    const size_t free_values = unused_index - stream.value_count;
    if (is_full || weight_count > free_values || (format_.starts_row_early && weight_count == free_values))
      stream.start_row();
    row_advances_.push_back(stream.consume_row_advance());
    for (size_t channel = 0; channel < format_.channels_per_group; ++channel) {
      if (channel % row_size == 0) index_words_.push_back(unused_index_word);
      if (!is_nonzero(weights[channel])) continue;
      const uint64_t index = stream.append_value(from_float<T>(weights[channel])), index_shift = channel % row_size * 4;
      index_words_.back() = (index_words_.back() & ~(uint64_t{15} << index_shift)) | index << index_shift;
    }
    if (is_full) stream.start_row();
    return true;
  }

  const shared_row_format format_;
  const sparse_convolution_traits& layer_;
  const weight_lists& weights_;
  std::vector<float> dense_group_weights_;
  row_stream<T> streams_[2];
  std::vector<uint8_t> row_advances_;
  std::vector<uint64_t> index_words_;
  std::array<std::vector<uint32_t>, 4> group_tables_;  // for each group: sizes of the two value streams, number of
                                                       // index words, and the end of the row advances
};

template <class T>
bool encode(const convolution_encoding& encoding, const sparse_convolution_traits& layer, const weight_lists& weights,
            const convolution_encode_request& request) {
  const shared_row_format format = select_row_format(encoding);
  const size_t group_count = (layer.output_channels + format.channels_per_group - 1) / format.channels_per_group;
  if (!check_workspace(request, required_workspace(format, layer, group_count, sizeof(T)), format.alignment))
    return false;
  row_encoder<T> encoder(format, layer, weights);
  for (size_t group = 0; group < group_count; ++group)
    if (!encoder.add_group(group * format.channels_per_group)) return false;
  return encoder.write_buffer(encoding, request);
}

// --- Decoding ---------------------------------------------------------------------------------------

// Decodes a buffer group by group. The tables contain the size of each group, which determines where the next group
// begins.
class row_decoder {
 public:
  row_decoder(const shared_row_format& format, const sparse_convolution_traits& layer, const buffer_reader& buffer,
              VELTDataType type)
      : format_(format), layer_(layer), buffer_(buffer), value_type_(type) {}

  bool decode_group(size_t group, weight_lists& decoded_weights) {
    const size_t position_count = count_kernel_positions(layer_);
    const std::byte* const index_words =
        buffer_.section_ptr(buffer_.read_uint64(index_words_offset) + index_word_offset_ * 8,
                            position_count * format_.index_words_per_position() * 8);
    const std::byte* const row_advances =
        buffer_.section_ptr(buffer_.read_uint64(row_advances_offset) + row_advance_offset_, position_count);
    if (!index_words || !row_advances || !locate_rows(row_advances, position_count)) return false;
    const size_t first_channel = group * format_.channels_per_group,
                 last_channel = std::min(first_channel + format_.channels_per_group, layer_.output_channels);
    for (size_t channel = 0; channel < last_channel - first_channel; ++channel) {
      decode_channel(index_words + channel / row_size * 8, channel % row_size * 4, position_count,
                     decoded_weights.entries);
      decoded_weights.output_ends.push_back(decoded_weights.entries.size());
    }
    for (size_t stream = 0; stream < 2; ++stream) value_offsets_[stream] += read_group_table(stream, group);
    index_word_offset_ += read_group_table(2, group);
    row_advance_offset_ = read_group_table(3, group);
    // The table must not claim fewer index words than the group has. Otherwise, groups could share index words, and a
    // small buffer could decode to any number of weights.
    return read_group_table(2, group) >= position_count * format_.index_words_per_position();
  }

 private:
  uint32_t read_group_table(size_t table, size_t group) const {
    return buffer_.read_uint32(buffer_.read_uint64(tables_offset + 8 * table) + 4 * group);
  }

  bool locate_rows(const std::byte* row_advances, size_t position_count) {
    rows_.resize(position_count);
    uint64_t row_offsets[] = {value_offsets_[0], value_offsets_[1]};
    for (size_t position = 0; position < position_count; ++position) {
      const size_t stream = position % 2, value_size = element_bytes(value_type_);
      row_offsets[stream] += static_cast<uint8_t>(row_advances[position]);
      rows_[position] = buffer_.section_ptr(
          buffer_.read_uint64(values_offset + 8 * stream) + row_offsets[stream] * value_size, row_size * value_size);
      if (!rows_[position]) return false;
    }
    return true;
  }

  void decode_channel(const std::byte* index_words, size_t index_shift, size_t position_count,
                      std::vector<sparse_weight>& weights) const {
    const auto width = static_cast<size_t>(layer_.columns.window_size),
               height = static_cast<size_t>(layer_.rows.window_size);
    for (size_t position = 0; position < position_count; ++position) {
      const size_t index =
          load_unaligned<uint64_t>(index_words, position * format_.index_words_per_position()) >> index_shift & 15;
      const float value = load_weight(rows_[position], index, element_bytes(value_type_));
      if (index == unused_index && value == 0) continue;
      weights.push_back({static_cast<uint32_t>(position / width / height),
                         static_cast<uint32_t>(position / width % height), static_cast<uint32_t>(position % width),
                         value});
    }
  }

  const shared_row_format format_;
  const sparse_convolution_traits& layer_;
  const buffer_reader& buffer_;
  const VELTDataType value_type_;
  uint64_t value_offsets_[2] = {}, index_word_offset_ = 0, row_advance_offset_ = 0;
  std::vector<const std::byte*> rows_;               // rows_[i]: the row that has the weights of kernel position i
};

}  // namespace

bool encode_shared_rows(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const weight_lists& weights, const convolution_encode_request& request) {
  return encoding.is_fp16 ? encode<half>(encoding, layer, weights, request)
                          : encode<float>(encoding, layer, weights, request);
}

bool decode_shared_rows(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const buffer_reader& buffer, weight_lists& decoded_weights) {
  const shared_row_format format = select_row_format(encoding);
  row_decoder decoder(format, layer, buffer, encoding.is_fp16 ? VELTDataTypeFloat16 : VELTDataTypeFloat32);
  for (size_t group = 0; group * format.channels_per_group < layer.output_channels; ++group)
    if (!decoder.decode_group(group, decoded_weights)) return false;
  return true;
}

}  // namespace velt
