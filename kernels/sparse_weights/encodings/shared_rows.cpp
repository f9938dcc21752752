// Convolution encodings for groups of 16 or 32 output channels. All kernel positions (input channel, row, column) are
// processed in order.
// - The nonzero weights that a group has at a position are stored in a row of 16 values. Successive positions share a
//   row until it is full.
// - A 64-bit index word has a 4-bit index for each of 16 channels, which selects the channel's weight from the row.
// - Even and odd positions have separate streams of rows.
// - For each position, a row advance tells how many values after the previous row of the stream its row begins.
#include "foundation/call_memory.h"
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/quantization/codes.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

constexpr size_t row_size = 16, unused_index = 15;   // the last value of a row is 0, and is used by channels without a
                                                     // weight
constexpr uint64_t unused_index_word = ~uint64_t{0};
constexpr size_t index_bits = 4;

// Byte offsets of fields in the header: the offsets of the two value streams, of the row advances, of the index words,
// and of four tables.
constexpr size_t values_offset = 24, row_advances_offset = 48, index_words_offset = 64, tables_offset = 88;

// The tables have a 32-bit entry for each group: the numbers of values in both streams, the number of index words, and
// the end of the group's row advances.
enum group_table { even_values, odd_values, index_word_counts, row_advance_ends, table_count };

struct shared_row_format {
  size_t channels_per_group;                         // 16 or 32
  bool starts_row_early = false;                     // whether to start a new row if the weights would exactly fill the
                                                     // current row
  bool has_full_rows = false;                        // if all 16 channels have a weight, these weights get a row of
                                                     // their own, without an unused value
  size_t alignment;
  bool has_padded_tables = false;                    // tables are aligned, and have eight bytes per group

  size_t index_words_per_position() const { return channels_per_group / row_size; }
  // Returns the number of entries in a table, including padding.
  size_t table_size(size_t group_count) const {
    return has_padded_tables ? align_up(8 * group_count, alignment) / sizeof(uint32_t) : group_count;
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

// Returns the workspace size in bytes that callers must provide to encode the weights of a convolution, or nullopt if
// the size overflows. `group_count` is the number of groups of 16 or 32 output channels, and `value_size` the size of a
// weight in bytes.
//
// The buffer contains the nonzero weights, 64-bit index words that assign them to 16 channels each, one byte for each
// group and kernel position (the row advances), and tables with an entry for each group. The sizes of the weights and
// the index words are only known after encoding, so generous upper bounds are used for them.
std::optional<uint64_t> required_workspace(const shared_row_format& format, const sparse_convolution_traits& layer,
                                           size_t group_count, size_t value_size) {
  // For each kernel position, a group counts 64 values: 4 for each of 16 channels, or 2 for each of 32 channels. Its
  // rows never take more, since a position starts at most two rows of 16 values.
  const uint64_t position_count = count_kernel_positions(layer), values_per_channel = format.has_full_rows ? 4 : 2,
                 channel_count = group_count * format.channels_per_group;
  const auto values_size = checked_mul(channel_count * values_per_channel * value_size, position_count);

  // Index words are counted for blocks of 16 rows, 16 columns and 16 input channels. Each size is rounded up to the
  // next larger multiple of 16, which leaves space for the padding after the index words of a group.
  constexpr uint64_t index_bytes_per_block = 16 * 16 * 16 * sizeof(uint64_t);
  const auto count_blocks = [](auto n) { return static_cast<uint64_t>(n) / 16 + 1; };
  const uint64_t block_count = count_blocks(layer.columns.window_size) * count_blocks(layer.rows.window_size) *
                               count_blocks(layer.input_channels);
  const auto index_words_size =
      checked_mul(block_count, group_count * index_bytes_per_block * format.index_words_per_position());
  if (!values_size || !index_words_size) return std::nullopt;

  const uint64_t alignment = format.alignment, advances_size = align_up(group_count * position_count, alignment),
                 tables_size = table_count * sizeof(uint32_t) * format.table_size(group_count);
  return checked_add(checked_add(align_up(*values_size, alignment), *index_words_size), advances_size + tables_size);
}

// --- Encoding ---------------------------------------------------------------------------------------

// The rows of weights for all even or all odd kernel positions.
template <class T> class row_stream {
 public:
  const std::vector<T>& values() const { return values_; }
  // Returns the number of values in all rows of the current group.
  uint32_t group_size() const { return static_cast<uint32_t>(values_.size() - group_begin_); }
  // Returns how many weights fit into the current row. The last value of a row stays 0.
  size_t free_value_count() const { return unused_index - value_count_; }

  void start_group() {
    group_begin_ = values_.size();
    row_offset_ = previous_row_offset_ = value_count_ = 0;
    values_.resize(group_begin_ + row_size);
  }
  void start_row() {
    row_offset_ += row_size;
    value_count_ = 0;
    values_.resize(group_begin_ + row_offset_ + row_size);
  }
  // Appends a value to the current row, and returns its index in the row.
  size_t append_value(T value) {
    values_[group_begin_ + row_offset_ + value_count_] = value;
    return value_count_++;
  }
  // Returns the distance from the row that was current at the previous call to the current row, in values.
  uint8_t consume_row_advance() {
    const size_t advance = row_offset_ - previous_row_offset_;
    previous_row_offset_ = row_offset_;
    return static_cast<uint8_t>(advance);
  }

 private:
  std::vector<T> values_;
  size_t group_begin_ = 0;                           // index of the first value of the current group
  size_t row_offset_ = 0, previous_row_offset_ = 0;  // in values, from the start of the group
  size_t value_count_ = 0;                           // weights in the current row
};

template <class T> class row_encoder {
 public:
  row_encoder(const shared_row_format& format, const sparse_convolution_traits& layer, const weight_lists& weights)
      : format_(format), layer_(layer), weights_(weights),
        dense_group_weights_(count_kernel_positions(layer) * format.channels_per_group) {}

  // Encodes the weights of a group of 16 or 32 output channels, from `first_channel` on. A kernel position is a
  // combination of input channel, row and column. The nonzero weights that the group has at a position are stored in a
  // row of 16 values. Successive even positions share rows, and so do odd ones, so there are two streams of rows. Index
  // words tell which weight of a row belongs to which channel. Returns false if too many channels have a weight at the
  // same position, because a single row must hold these weights.
  bool add_group(size_t first_channel) {
    unpack_group(first_channel);
    for (row_stream<T>& stream : streams_) stream.start_group();
    const size_t position_count = count_kernel_positions(layer_), old_word_count = index_words_.size();
    for (size_t position = 0; position < position_count; ++position) {
      const float* const weights = &dense_group_weights_[position * format_.channels_per_group];
      if (!add_position(weights, streams_[position % 2])) return false;
    }
    // The index words of a group are padded to a multiple of 16 words, with at least one word of padding.
    const size_t used_words = position_count * format_.index_words_per_position(),
                 word_count = (used_words / 16 + 1) * 16;
    index_words_.resize(old_word_count + word_count);

    // Readers need the sizes to find the next group.
    group_tables_[even_values].push_back(streams_[0].group_size());
    group_tables_[odd_values].push_back(streams_[1].group_size());
    group_tables_[index_word_counts].push_back(static_cast<uint32_t>(word_count));
    group_tables_[row_advance_ends].push_back(static_cast<uint32_t>(row_advances_.size()));
    return true;
  }

  // Writes the encoded weights to a buffer. The header gets the byte offset of each section: two streams with the
  // nonzero weights, for even and odd kernel positions; the row advances, which locate the weights of each position in
  // a stream; the index words, which assign these weights to output channels; and tables with the sizes of each group
  // of output channels. Returns false if the buffer isn't smaller than the dense weights, or can't be allocated.
  bool write_buffer(const convolution_encoding& encoding, const convolution_encode_request& request) {
    constexpr size_t buffer_alignment = 16384;
    buffer_writer buffer(convolution_header_size);
    for (size_t stream = 0; stream < 2; ++stream)
      buffer.set_field(values_offset + 8 * stream, buffer.add_section(streams_[stream].values(), format_.alignment));
    buffer.set_field(row_advances_offset, buffer.add_section(row_advances_, format_.alignment));
    buffer.set_field(index_words_offset, buffer.add_section(index_words_, format_.alignment));
    // Some formats align the tables, and have eight bytes per group in them. `table_size` includes this padding.
    if (format_.has_padded_tables) buffer.add_padding(format_.alignment);
    for (size_t table = 0; table < table_count; ++table) {
      std::vector<uint32_t>& entries = group_tables_[table];
      entries.resize(format_.table_size(entries.size()));
      buffer.set_field(tables_offset + 8 * table, buffer.add_section(entries));
    }
    return write_encoded_convolution(buffer, encoding, layer_, weights_.entries.size(), buffer_alignment, request);
  }

 private:
  // Copies the weights of a group of output channels to `dense_group_weights_`. In this array, the weights of all
  // channels at a kernel position are contiguous.
  void unpack_group(size_t first_channel) {
    const auto height = static_cast<size_t>(layer_.rows.window_size),
               width = static_cast<size_t>(layer_.columns.window_size);
    std::ranges::fill(dense_group_weights_, 0.0f);
    const size_t end = std::min(first_channel + format_.channels_per_group, layer_.output_channels);
    for (size_t channel = first_channel; channel < end; ++channel)
      for (const sparse_weight& weight : weights_.weights_of(channel)) {
        const size_t position = (weight.input_channel * height + weight.row) * width + weight.column;
        dense_group_weights_[position * format_.channels_per_group + channel - first_channel] = weight.value;
      }
  }

  // Appends the nonzero weights that a group of output channels has at a kernel position (input channel, row and
  // column) to a stream of rows. Also appends a 4-bit index for each channel, which selects its weight from the row.
  // Returns false if the weights don't fit into a single row.
  //
  // Successive positions of a stream share a row of 16 values, of which the last one stays 0. If three channels have a
  // weight at a position, and two at the next one, the weights have the indices 0 to 2 and 3 to 4 in the row. Channels
  // without a weight have index 15. The row advance of a position is the distance in values from the row of the
  // previous position in the stream.
  bool add_position(const float* weights, row_stream<T>& stream) {
    size_t weight_count = 0;
    for (size_t channel = 0; channel < format_.channels_per_group; ++channel)
      if (is_nonzero(weights[channel])) ++weight_count;
    const bool needs_full_row = format_.has_full_rows && weight_count == row_size;
    constexpr size_t max_shared_weights = row_size - 1;      // all values but the last one
    if (weight_count > max_shared_weights && !needs_full_row) return false;

    // A full row has no space for other positions, so the positions before and after it have rows of their own. Some
    // formats also start a new row if the weights would take exactly the free values of the current one.
    const size_t free_values = stream.free_value_count();
    const bool fits = weight_count < free_values || (weight_count == free_values && !format_.starts_row_early);
    if (needs_full_row || !fits) stream.start_row();
    row_advances_.push_back(stream.consume_row_advance());
    for (size_t channel = 0; channel < format_.channels_per_group; ++channel) {
      const size_t channel_in_word = channel % row_size;
      if (channel_in_word == 0) index_words_.push_back(unused_index_word);
      if (!is_nonzero(weights[channel])) continue;
      const size_t index = stream.append_value(from_float<T>(weights[channel]));
      write_nibble(&index_words_.back(), channel_in_word, static_cast<unsigned>(index));
    }
    if (needs_full_row) stream.start_row();
    return true;
  }

  const shared_row_format format_;
  const sparse_convolution_traits& layer_;
  const weight_lists& weights_;
  std::vector<float> dense_group_weights_;
  row_stream<T> streams_[2];                         // for even and odd kernel positions
  std::vector<uint8_t> row_advances_;
  std::vector<uint64_t> index_words_;
  std::vector<uint32_t> group_tables_[table_count];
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
      : format_(format), layer_(layer), buffer_(buffer), value_size_(element_bytes(type)),
        position_count_(count_kernel_positions(layer)) {}

  // Appends the weights of a group of 16 or 32 output channels to `decoded_weights`. The buffer has tables with the
  // size of each group in all sections. Groups must be decoded in order, because each one begins where the group before
  // ends: at `value_offsets_`, `index_word_offset_` and `row_advance_offset_`. Returns false if the buffer is invalid.
  //
  // The weights that a group has at a kernel position (input channel, row and column) are stored in a row. Row advances
  // locate the rows, and index words tell which weight of a row belongs to which channel.
  bool decode_group(size_t group, weight_lists& decoded_weights) {
    const uint64_t index_words = buffer_.read_uint64(index_words_offset) + index_word_offset_ * sizeof(uint64_t),
                   row_advances = buffer_.read_uint64(row_advances_offset) + row_advance_offset_,
                   index_word_count = position_count_ * format_.index_words_per_position();
    const std::byte* const indices = buffer_.section_ptr(index_words, index_word_count * sizeof(uint64_t));
    const std::byte* const advances = buffer_.section_ptr(row_advances, position_count_);
    if (!indices || !advances || !locate_rows(advances)) return false;

    const size_t first_channel = group * format_.channels_per_group,
                 channel_count = std::min(format_.channels_per_group, layer_.output_channels - first_channel);
    for (size_t channel = 0; channel < channel_count; ++channel) {
      decode_channel(channel, indices, decoded_weights.entries);
      decoded_weights.output_ends.push_back(decoded_weights.entries.size());
    }
    value_offsets_[0] += read_group_table(even_values, group);
    value_offsets_[1] += read_group_table(odd_values, group);
    index_word_offset_ += read_group_table(index_word_counts, group);
    row_advance_offset_ = read_group_table(row_advance_ends, group);
    // The table must not claim fewer index words than the group has. Otherwise, groups could share index words, and a
    // small buffer could decode to any number of weights.
    return read_group_table(index_word_counts, group) >= index_word_count;
  }

 private:
  uint32_t read_group_table(group_table table, size_t group) const {
    const uint64_t table_begin = buffer_.read_uint64(tables_offset + 8 * static_cast<size_t>(table));
    return buffer_.read_uint32(table_begin + sizeof(uint32_t) * group);
  }

  // Finds the row of each kernel position by adding up the row advances. Returns false if the buffer is invalid.
  bool locate_rows(const std::byte* row_advances) {
    rows_.resize(position_count_);
    uint64_t row_offsets[] = {value_offsets_[0], value_offsets_[1]};
    for (size_t position = 0; position < position_count_; ++position) {
      const size_t stream = position % 2;
      row_offsets[stream] += static_cast<uint8_t>(row_advances[position]);
      const uint64_t stream_begin = buffer_.read_uint64(values_offset + 8 * stream);
      rows_[position] = buffer_.section_ptr(stream_begin + row_offsets[stream] * value_size_, row_size * value_size_);
      if (!rows_[position]) return false;
    }
    return true;
  }

  // Appends the weights of an output channel, which is channel number `channel` of the current group. A kernel position
  // is a combination of input channel, row and column. rows_[position] points to a row of 16 values, which contains the
  // weights that the group has at this position. `indices` has a 4-bit index for each position and channel, which
  // selects the channel's weight from the row. Channels without a weight have index 15, which selects a 0.
  void decode_channel(size_t channel, const std::byte* indices, call_vector<sparse_weight>& weights) const {
    const auto width = static_cast<size_t>(layer_.columns.window_size),
               height = static_cast<size_t>(layer_.rows.window_size);
    const size_t words_per_position = format_.index_words_per_position(), word = channel / row_size,
                 shift = channel % row_size * index_bits;
    const size_t position_count = position_count_, value_size = value_size_;   // the loop would reload members
    for (size_t position = 0; position < position_count; ++position) {
      const auto index_word = load_unaligned<uint64_t>(indices, position * words_per_position + word);
      const size_t index = index_word >> shift & 15;
      const float value = load_weight(rows_[position], index, value_size);
      if (index == unused_index && value == 0) continue;        // in a full row, this index has a weight
      weights.push_back({.input_channel = static_cast<uint32_t>(position / width / height),
                         .row = static_cast<uint32_t>(position / width % height),
                         .column = static_cast<uint32_t>(position % width),
                         .value = value});
    }
  }

  const shared_row_format format_;
  const sparse_convolution_traits& layer_;
  const buffer_reader& buffer_;
  const size_t value_size_, position_count_;         // bytes per value; number of kernel positions
  // The start of the next group: values in both streams, index words and row advances.
  uint64_t value_offsets_[2] = {}, index_word_offset_ = 0, row_advance_offset_ = 0;
  call_vector<const std::byte*> rows_;               // rows_[i]: the row that has the weights of kernel position i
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
