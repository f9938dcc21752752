// An encoding for fp16 weights without any structure. Outputs are processed in spans of up to 2048, and inputs in
// groups of 16. Two streams process different groups at the same time. Each step appends a row to a stream, which
// contains the next nonzero weight that each output has in the current group, or 0. After the last weight of a group,
// the stream continues with the first group that neither stream has processed.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint64_t header_size = 128, row_alignment = 128, advance_alignment = 16384;
constexpr size_t max_span_width = 2048, group_size = 16, max_advance = 255;
constexpr uint32_t encoding_id = 0xEDA2A0FD;

constexpr size_t next_span_width(size_t first_output, size_t output_count, size_t previous_width) {
  return std::min(previous_width == 0 ? max_span_width : previous_width, std::bit_floor(output_count - first_output));
}

class encoder {
 public:
  encoder(const dense_weights& weights, uint64_t workspace)
      : dense_weights_(weights), max_steps_(workspace / 81 / 2 * 2) {}

  bool add_all_spans() {
    for (size_t first_output = 0, width = 0; first_output < dense_weights_.output_count; first_output += width) {
      width = next_span_width(first_output, dense_weights_.output_count, width);
      if (!add_span({first_output, first_output + width}))
        return report_failure_if_verbose<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
    }
    return true;
  }

  bool write_buffer(const encode_request& request) {
    buffer_writer buffer(header_size);
    const uint64_t offsets[] = {buffer.add_section(weights_), buffer.add_section(codes_, row_alignment),
                                buffer.add_section(group_advances_, advance_alignment)};
    buffer.set_field(8, offsets);
    if (!write_encoded_weights(buffer, encoding_id, dense_weights_, request, dense_weights_.byte_size)) return false;
    size_t nonzero_count = 0, empty_rows = 0;
    for (size_t i = 0; i < weights_.size(); i += 32) {
      size_t row_nonzeros = 0;
      for (size_t k = i; k < i + 32; ++k) row_nonzeros += is_nonzero(weights_[k]);
      nonzero_count += row_nonzeros;
      empty_rows += row_nonzeros == 0;
    }
    log_verbose_message(
        text<256>("VELT Fully Connected Sparse Info: fp16 batch single %zu * %zu * %zu, num nonzero %zu, "
                  "number of vxa vecfp %zu, number of nop vecfp %zu, sparsify size in bytes: %zu",
                  request.batch_size, dense_weights_.input_count, dense_weights_.output_count,
                  nonzero_count, weights_.size() / 32,
                  empty_rows, static_cast<size_t>(buffer.size()))
            .c_str());
    return true;
  }

 private:
  struct stream {
    size_t group_start;                              // first input of the current group
    std::vector<uint8_t> next_inputs;                // next_inputs[i]: input of the group at which the search for the
                                                     // next weight of output i continues
  };

  // Encodes the weights of a range of outputs. Returns false if the workspace is too small, or if the next group of a
  // stream is so far away that the distance doesn't fit into a byte.
  bool add_span(range outputs) {
    const size_t width = outputs.size();
    weight_rows_.resize(width * dense_weights_.input_count);
    dense_weights_.copy_weights(outputs, weight_rows_.data());
    stream streams[2] = {{0, std::vector<uint8_t>(width)}, {group_size, std::vector<uint8_t>(width)}};
    next_free_group_ = 2 * group_size;
    group_advances_.insert(group_advances_.end(), {0, 1});
    for (size_t advance_index = group_advances_.size() - 2;
         streams[0].group_start < dense_weights_.input_count || streams[1].group_start < dense_weights_.input_count;)
      for (size_t stream_index = 0; stream_index < 2; ++stream_index) {
        if (streams[stream_index].group_start >= dense_weights_.input_count) continue;
        const bool has_entry = advance_index < group_advances_.size();
        if (!has_entry) group_advances_.push_back(0);
        const size_t old_size = weights_.size();
        if (!add_row(streams[stream_index], group_advances_[advance_index++], has_entry && stream_index == 1))
          return false;
        const bool is_full =
            weights_.size() * 2 >= 64 * max_steps_ || codes_.size() >= 16 * max_steps_ || advance_index >= max_steps_;
        if (weights_.size() > old_size && is_full) return false;
      }
    codes_.resize(align_up<size_t>(codes_.size(), row_alignment));
    return true;
  }

  // Appends a row to a stream, with the next nonzero weight that each output has in the current group of inputs. If
  // this group has no weights left, the stream first moves to another group, and `advance` is set to the distance in
  // groups. If `from_first_input` is true, the distance is counted from the first group, although the stream began with
  // the second one.
  bool add_row(stream& current_stream, uint8_t& advance, bool from_first_input) {
    const size_t old_start = current_stream.group_start, width = current_stream.next_inputs.size(),
                 weights_size = weights_.size(), codes_size = codes_.size();
    weights_.resize(weights_size + width);
    codes_.resize(codes_size + width / 2);
    while (current_stream.group_start < dense_weights_.input_count &&
           !store_next_weights(current_stream, &weights_[weights_size], &codes_[codes_size]) &&
           advance != max_advance) {
      const size_t group_distance = (next_free_group_ - old_start) / group_size + from_first_input;
      if (group_distance > max_advance) return false;
      advance = static_cast<uint8_t>(group_distance);
      current_stream.group_start = next_free_group_;
      next_free_group_ += group_size;
      std::ranges::fill(current_stream.next_inputs, 0);
    }
    if (current_stream.group_start < dense_weights_.input_count) return true;
    weights_.resize(weights_size);                   // All groups are finished, so the new row is removed again.
    codes_.resize(codes_size);
    return true;
  }

  bool store_next_weights(stream& current_stream, uint16_t* weights, uint8_t* codes) const {
    bool has_weights = false;
    const size_t group_length = std::min(group_size, dense_weights_.input_count - current_stream.group_start);
    for (size_t output = 0; output < current_stream.next_inputs.size(); ++output) {
      const uint16_t* const row = &weight_rows_[output * dense_weights_.input_count + current_stream.group_start];
      size_t input = current_stream.next_inputs[output];
      while (input < group_length && !is_nonzero(row[input])) ++input;
      current_stream.next_inputs[output] = static_cast<uint8_t>(input < group_length ? input + 1 : group_size);
      if (input >= group_length) continue;
      has_weights = true;
      weights[output] = row[input];
      codes[output / 2] |= static_cast<uint8_t>(input << output % 2 * 4);
    }
    return has_weights;
  }

  const dense_weights& dense_weights_;
  const uint64_t max_steps_;
  std::vector<uint16_t> weight_rows_, weights_;
  std::vector<uint8_t> codes_, group_advances_;
  size_t next_free_group_ = 0;                       // first group that neither stream has processed
};

bool encode(const dense_weights& weights, const encode_request& request) {
  if (request.batch_size > 16 || weights.input_count < 32 || weights.output_count < 32 ||
      weights.output_count % 32 != 0)
    return false;
  const uint64_t padding = -reinterpret_cast<uintptr_t>(request.workspace) % row_alignment;
  const uint64_t usable_size = request.workspace_size > padding ? request.workspace_size - padding : 0;
  encoder encoder(weights, request.workspace ? usable_size : weights.byte_size);
  return encoder.add_all_spans() && encoder.write_buffer(request);
}

class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        weights_(buffer.section_between(buffer.read_uint64(8), buffer.read_uint64(16))),
        codes_(buffer.section_between(buffer.read_uint64(16), buffer.read_uint64(24))),
        group_advances_(buffer.section_from(buffer.read_uint64(24))) {
    is_valid = output_count % 32 == 0;
  }

  // Each span of outputs is split into panels of 32 outputs.
  bool find_next_panel(panel_position& position) const override {
    const size_t output = position.outputs.end;
    std::array<uint64_t, 5>& cursor = position.end;
    if (output == cursor[span_begin] + cursor[span_width]) {
      if (cursor[span_width] > 0 && !for_each_row(cursor, [](size_t) {})) return false;
      cursor[code_offset] = align_up<uint64_t>(cursor[code_offset], row_alignment);
      cursor[span_begin] = output;
      cursor[span_width] = next_span_width(output, output_count_, cursor[span_width]);
      std::array<uint64_t, 5> span_end = cursor;
      if (!for_each_row(span_end, [](size_t) {})) return false;
    }
    position.begin = cursor;
    position.outputs = {output, output + 32};
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    std::array<uint64_t, 5> cursor = position.begin;
    size_t row_count = 0;
    for_each_row(cursor, [&](size_t) { ++row_count; });
    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = 1;
    panel.taps.reset(32, row_count, offset_scale);
    const size_t lane = position.outputs.begin - position.begin[span_begin], row_width = position.begin[span_width];
    const std::byte *row_weights = weights_.data() + position.begin[weight_offset] + lane * sizeof(half),
                    *codes = codes_.data() + position.begin[code_offset] + lane / 2;
    cursor = position.begin;
    for_each_row(cursor, [&](size_t group_start) {
      for (size_t output = 0; output < 32; ++output)
        if (const float value = load_weight(row_weights, output); is_nonzero(value))
          panel.taps.add_tap(output, group_start + (static_cast<size_t>(codes[output / 2]) >> output % 2 * 4 & 15),
                             value);
      row_weights += row_width * sizeof(half);
      codes += row_width / 2;
    });
    return true;
  }

 private:
  // Fields of a cursor: the current span of outputs, and the positions at which it begins in the sections of the
  // buffer.
  enum cursor_field { span_begin, span_width, weight_offset, code_offset, advance_index };

  // Calls process_row(group_start) for each row of weights in a span of outputs. `group_start` is the first input of
  // the group to which the row belongs. Moves `cursor` to the end of the span.
  template <class F> bool for_each_row(std::array<uint64_t, 5>& cursor, F process_row) const {
    size_t group_starts[2];
    const auto read_advance = [&](size_t& group_start) {
      if (cursor[advance_index] >= group_advances_.size()) return false;
      group_start += static_cast<size_t>(group_advances_[cursor[advance_index]++]) * group_size;
      return true;
    };
    for (size_t& group_start : group_starts)
      if (group_start = 0; !read_advance(group_start)) return false;
    while (group_starts[0] < input_count_ || group_starts[1] < input_count_)
      for (size_t stream_index = 0; stream_index < 2; ++stream_index) {
        if (group_starts[stream_index] >= input_count_) continue;
        cursor[weight_offset] += cursor[span_width] * sizeof(half);
        cursor[code_offset] += cursor[span_width] / 2;
        if (cursor[weight_offset] > weights_.size() || cursor[code_offset] > codes_.size()) return false;
        process_row(group_starts[stream_index]);
        if (!read_advance(group_starts[stream_index])) return false;
      }
    return true;
  }

  const size_t input_count_, output_count_;
  std::span<const std::byte> weights_, codes_, group_advances_;
};

}  // namespace

const sparse_encoding vxa2_streams = {encoding_id, accumulation_mode::bias_first, 2, encode, make_reader<reader>};

}  // namespace velt
