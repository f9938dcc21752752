// An encoding for fp16 weights without any structure. Outputs are processed in spans of up to 2048, and inputs in
// groups of 16. Two streams process different groups at the same time. Each step appends a row to a stream, which
// contains the next nonzero weight that each output has in the current group, or 0. After the last weight of a group,
// the stream continues with the first group that neither stream has processed.
#include "foundation/message.h"
#include "kernels/quantization/codes.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// The header has the offsets of three sections:
// - weights: one fp16 weight for each output in each row
// - codes: a 4-bit index for each of these weights, which selects its input from the group
// - group advances: one byte for each row, which tells by how many groups the stream moves before the row. The first
//   advance of a stream is counted from group 0. After its last row, a stream moves past the end of the inputs.
constexpr uint64_t header_size = 128, row_alignment = 128, advance_alignment = 16384;
constexpr size_t weights_field = 8, codes_field = 16, advances_field = 24;

constexpr size_t max_span_width = 2048, panel_width = 32, group_size = 16, max_advance = 255;
constexpr uint32_t encoding_id = 0xEDA2A0FD;

// Returns the number of outputs in the span that begins at `first_output`. `previous_width` is the number of outputs in
// the span before, or 0 if there is none.
constexpr size_t next_span_width(size_t first_output, size_t output_count, size_t previous_width) {
  const size_t max_width = previous_width == 0 ? max_span_width : previous_width;
  return std::min(max_width, std::bit_floor(output_count - first_output));
}

// --- Encoding ---------------------------------------------------------------------------------------

class encoder {
 public:
  encoder(const dense_weights& weights, uint64_t workspace_size)
      : dense_weights_(weights),
        max_steps_(workspace_size / (weight_bytes_per_step + code_bytes_per_step + 1) / 2 * 2) {}

  bool add_all_spans() {
    size_t width = 0;
    for (size_t first_output = 0; first_output < dense_weights_.output_count; first_output += width) {
      width = next_span_width(first_output, dense_weights_.output_count, width);
      if (!add_span({first_output, first_output + width}))
        return report_failure_if_verbose<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
    }
    return true;
  }

  bool write_buffer(const encode_request& request) {
    buffer_writer buffer(header_size);
    buffer.set_field(weights_field, buffer.add_section(weights_));
    buffer.set_field(codes_field, buffer.add_section(codes_, row_alignment));
    buffer.set_field(advances_field, buffer.add_section(group_advances_, advance_alignment));
    if (!write_encoded_weights(buffer, encoding_id, dense_weights_, request, dense_weights_.byte_size)) return false;
    log_statistics(buffer, request);
    return true;
  }

 private:
  // The workspace limits each section, as if each step took this many bytes of weights and codes, and an advance.
  static constexpr uint64_t weight_bytes_per_step = 64, code_bytes_per_step = 16;

  struct stream {
    size_t group_start;                              // first input of the current group
    size_t previous_group_start = 0;                 // the same for the previous row; the next advance is counted from
                                                     // this group
    std::vector<uint8_t> next_inputs;                // next_inputs[i]: input of the group at which the search for the
                                                     // next weight of output i continues
  };
  bool is_active(const stream& row_stream) const { return row_stream.group_start < dense_weights_.input_count; }

  // Encodes the weights of a span, which is a range of outputs. The inputs are split into groups of 16. Two streams
  // process different groups, and add rows by turns, until all groups are finished. A row has one weight of each
  // output. Returns false if the workspace is too small, or if the next group of a stream is so far away that the
  // distance doesn't fit into a byte.
  bool add_span(range outputs) {
    const size_t width = outputs.size();
    weight_rows_.resize(width * dense_weights_.input_count);
    dense_weights_.copy_weights(outputs, weight_rows_.data());
    stream streams[] = {{.group_start = 0, .next_inputs = std::vector<uint8_t>(width)},
                        {.group_start = group_size, .next_inputs = std::vector<uint8_t>(width)}};
    next_free_group_ = 2 * group_size;  // the first input of the group that comes next, after those of both streams
    while (is_active(streams[0]) || is_active(streams[1])) {
      for (stream& row_stream : streams) {
        if (!is_active(row_stream)) continue;
        if (!add_row(row_stream)) return false;
        const bool has_new_row = is_active(row_stream);
        if (has_new_row && is_workspace_full()) return false;
      }
    }
    codes_.resize(align_up<size_t>(codes_.size(), row_alignment));
    return true;
  }

  // Appends a row of weights to a stream. Each output of the current span gets its next nonzero weight in the stream's
  // current group of 16 inputs, or 0. If the group has no weights left, the stream first moves to the next group that
  // has some. If there is none, the stream ends without a new row. There are two streams, which never process the same
  // group.
  //
  // Each row has an advance, which is the number of groups since the stream's previous row. It must fit into a byte. If
  // the group at an advance of 255 has no weights either, an empty row is stored for it, and the next advance is
  // counted from there. But a stream skips groups that the other stream has processed, so its advance can also jump
  // from less than 255 to more than 255. `add_row` then returns false.
  bool add_row(stream& row_stream) {
    const size_t width = row_stream.next_inputs.size(), old_weights_size = weights_.size(),
                 old_codes_size = codes_.size();
    weights_.resize(old_weights_size + width);
    codes_.resize(old_codes_size + width / 2);       // 4 bits for each output
    size_t advance = (row_stream.group_start - row_stream.previous_group_start) / group_size;
    while (is_active(row_stream)) {
      if (store_next_weights(row_stream, &weights_[old_weights_size], &codes_[old_codes_size])) break;
      if (advance == max_advance) break;             // the row stays empty
      // The current group has no weights left, so the stream moves to the next one.
      advance = (next_free_group_ - row_stream.previous_group_start) / group_size;
      if (advance > max_advance) return false;
      row_stream.group_start = next_free_group_;
      next_free_group_ += group_size;                // the first input that no stream has reached
      std::ranges::fill(row_stream.next_inputs, 0);
    }
    group_advances_.push_back(static_cast<uint8_t>(advance));
    row_stream.previous_group_start = row_stream.group_start;
    if (is_active(row_stream)) return true;
    weights_.resize(old_weights_size);               // all groups are finished, so the new row is removed again
    codes_.resize(old_codes_size);
    return true;
  }

  // Stores the next nonzero weight that each output has in the stream's current group of 16 inputs in `weights`, and
  // the index of its input in the group as a 4-bit code in `codes`. `next_inputs` has the index at which the search
  // continues for each output. Outputs without a further weight in the group are skipped, so their weight stays 0.
  // Returns false if no output has a weight left.
  bool store_next_weights(stream& row_stream, uint16_t* weights, uint8_t* codes) const {
    bool has_weights = false;
    const size_t group_length = std::min(group_size, dense_weights_.input_count - row_stream.group_start);
    for (size_t output = 0; output < row_stream.next_inputs.size(); ++output) {
      const uint16_t* const group_weights =
          &weight_rows_[output * dense_weights_.input_count + row_stream.group_start];
      uint8_t& next_input = row_stream.next_inputs[output];
      size_t input = next_input;
      while (input < group_length && !is_nonzero(group_weights[input])) ++input;
      if (input >= group_length) {
        next_input = group_size;
        continue;
      }
      next_input = static_cast<uint8_t>(input + 1);
      weights[output] = group_weights[input];
      write_nibble(codes, output, static_cast<unsigned>(input));
      has_weights = true;
    }
    return has_weights;
  }

  bool is_workspace_full() const {
    return weights_.size() * sizeof(uint16_t) >= weight_bytes_per_step * max_steps_ ||
           codes_.size() >= code_bytes_per_step * max_steps_ || group_advances_.size() >= max_steps_;
  }

  // Logs how many weights are nonzero, and how many vectors of 32 weights the matrix accelerator (VXA) would have to
  // multiply. Vectors with only zeros are counted as "nop".
  void log_statistics(const buffer_writer& buffer, const encode_request& request) const {
    constexpr size_t vector_size = 32;               // weights that the accelerator multiplies at a time
    size_t nonzero_count = 0, empty_vectors = 0;
    for (size_t i = 0; i < weights_.size(); i += vector_size) {
      const auto vector_weights = std::span(weights_).subspan(i, vector_size);
      const auto count = std::ranges::count_if(vector_weights, [](uint16_t weight) { return is_nonzero(weight); });
      nonzero_count += static_cast<size_t>(count);
      if (count == 0) ++empty_vectors;
    }
    log_verbose_message(
        text<256>("VELT Fully Connected Sparse Info: fp16 batch single %zu * %zu * %zu, num nonzero %zu, "
                  "number of vxa vecfp %zu, number of nop vecfp %zu, sparsify size in bytes: %zu",
                  request.batch_size, dense_weights_.input_count, dense_weights_.output_count, nonzero_count,
                  weights_.size() / vector_size, empty_vectors, static_cast<size_t>(buffer.size()))
            .c_str());
  }

  const dense_weights& dense_weights_;
  const uint64_t max_steps_;
  std::vector<uint16_t> weight_rows_;                // dense weights of the current span, one output after another
  size_t next_free_group_ = 0;                       // first input of the first group that neither stream has processed

  // The sections of the buffer.
  std::vector<uint16_t> weights_;
  std::vector<uint8_t> codes_, group_advances_;
};

bool encode(const dense_weights& weights, const encode_request& request) {
  constexpr size_t max_batch_size = 16;
  if (request.batch_size > max_batch_size || weights.input_count < 2 * group_size) return false;
  if (weights.output_count == 0 || weights.output_count % panel_width != 0) return false;
  uint64_t usable_size = weights.byte_size;
  if (request.workspace) {
    const uint64_t padding = -reinterpret_cast<uintptr_t>(request.workspace) % row_alignment;
    usable_size = request.workspace_size > padding ? request.workspace_size - padding : 0;
  }
  encoder encoder(weights, usable_size);
  return encoder.add_all_spans() && encoder.write_buffer(request);
}

// --- Reading ----------------------------------------------------------------------------------------

class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        weights_(buffer.section_between(buffer.read_uint64(weights_field), buffer.read_uint64(codes_field))),
        codes_(buffer.section_between(buffer.read_uint64(codes_field), buffer.read_uint64(advances_field))),
        group_advances_(buffer.section_from(buffer.read_uint64(advances_field))) {
    is_valid = output_count % panel_width == 0;
  }

  // Each span of outputs is split into panels of 32 outputs. All panels of a span have the same rows, so their position
  // is the start of the span.
  bool find_next_panel(panel_position& position) const override {
    const size_t first_output = position.outputs.end;
    span_cursor& cursor = position.end;
    const bool is_span_complete = first_output == cursor[span_begin] + cursor[span_width];
    if (is_span_complete && !find_next_span(first_output, cursor)) return false;
    position.begin = cursor;
    position.outputs = {first_output, first_output + panel_width};
    return true;
  }

  // Decodes the weights of a panel, which consists of 32 adjacent outputs, to taps. A tap is a weight with the offset
  // of its input: the index of the input, multiplied by `offset_scale`.
  //
  // The weights are stored in rows. A row has a weight for each output of a larger range, the span, and belongs to a
  // group of 16 inputs. A 4-bit code for each weight tells which input of the group it is multiplied by. Outputs
  // without a weight in the row have the weight 0. `position.begin` describes the span: its first output, its number of
  // outputs, and where its rows begin.
  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    call_vector<size_t> group_starts;                // first input of the group of each row
    span_cursor cursor = position.begin;
    for_each_row(cursor, [&](size_t group_start) { group_starts.push_back(group_start); });
    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = 1;
    panel.taps.reset(panel_width, group_starts.size(), offset_scale);

    const size_t first_lane = position.outputs.begin - position.begin[span_begin],
                 row_width = position.begin[span_width];
    const std::byte* weights = weights_.data() + position.begin[weight_offset] + first_lane * sizeof(half);
    const std::byte* codes = codes_.data() + position.begin[code_offset] + first_lane / 2;
    // Each iteration reads the part of a row that belongs to the panel.
    for (const size_t group_start : group_starts) {
      for (size_t lane = 0; lane < panel_width; ++lane) {
        const float weight = load_weight(weights, lane);
        if (!is_nonzero(weight)) continue;
        const size_t input_index = static_cast<size_t>(codes[lane / 2]) >> lane % 2 * 4 & 15;
        panel.taps.add_tap(lane, group_start + input_index, weight);
      }
      weights += row_width * sizeof(half);
      codes += row_width / 2;
    }
    return true;
  }

 private:
  // The current span of outputs, and the offsets in the sections of the buffer at which it begins.
  using span_cursor = std::array<uint64_t, 5>;
  enum cursor_field { span_begin, span_width, weight_offset, code_offset, advance_index };

  // Moves `cursor` to the span that begins at `first_output`. Returns false if the buffer is invalid.
  bool find_next_span(size_t first_output, span_cursor& cursor) const {
    const auto skip_row = [](size_t) {};
    const bool is_first_span = cursor[span_width] == 0;
    if (!is_first_span && !for_each_row(cursor, skip_row)) return false;
    cursor[code_offset] = align_up<uint64_t>(cursor[code_offset], row_alignment);
    cursor[span_begin] = first_output;
    cursor[span_width] = next_span_width(first_output, output_count_, cursor[span_width]);
    span_cursor span_end = cursor;
    return for_each_row(span_end, skip_row);         // checks the rows
  }

  // Calls process_row(group_start) for each row of weights in a span, which is a range of outputs. A row has an fp16
  // weight and a 4-bit code for each output of the span. It belongs to a group of 16 inputs, and `group_start` is the
  // first of them. There are two streams of rows, which process different groups. Their rows alternate until one of the
  // streams reaches the end of the inputs. Then only the rows of the other one follow.
  //
  // `cursor` has the number of outputs in the span, and the offsets of its weights and codes in the buffer. Moves these
  // offsets to the end of the span. Returns false if the buffer is invalid.
  template <class F> bool for_each_row(span_cursor& cursor, F process_row) const {
    size_t group_starts[2] = {};                     // first input of the current group of each stream
    if (!advance_stream(cursor, group_starts[0]) || !advance_stream(cursor, group_starts[1])) return false;
    while (group_starts[0] < input_count_ || group_starts[1] < input_count_) {
      for (size_t& group_start : group_starts) {
        const bool is_active = group_start < input_count_;
        if (!is_active) continue;
        cursor[weight_offset] += cursor[span_width] * sizeof(half);
        cursor[code_offset] += cursor[span_width] / 2;
        if (cursor[weight_offset] > weights_.size() || cursor[code_offset] > codes_.size()) return false;
        process_row(group_start);
        if (!advance_stream(cursor, group_start)) return false;
      }
    }
    return true;
  }
  // Moves a stream to the group of its next row. Returns false if the buffer is invalid.
  bool advance_stream(span_cursor& cursor, size_t& group_start) const {
    if (cursor[advance_index] >= group_advances_.size()) return false;
    const auto advance = static_cast<size_t>(group_advances_[cursor[advance_index]]);
    group_start += advance * group_size;
    ++cursor[advance_index];
    return true;
  }

  const size_t input_count_, output_count_;
  std::span<const std::byte> weights_, codes_, group_advances_;
};

}  // namespace

const sparse_encoding vxa2_streams = {.id = encoding_id,
                                      .accumulation = accumulation_mode::bias_first,
                                      .vxa_generation = 2,
                                      .encode = encode,
                                      .read = make_reader<reader>};

}  // namespace velt
