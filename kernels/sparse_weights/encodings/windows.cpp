// Encodings for weights without any structure. Outputs are processed in panels. In each step, all outputs of a panel
// share a window of adjacent inputs. Each output multiplies one input of the window by its next nonzero weight, or no
// input if this weight belongs to a later one. Any matrix can be encoded.
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// The header has the offsets of four sections: the widths of the deltas of each panel in bits, the deltas, the codes
// and the weights. The deltas of a panel are the distances between the starts of its windows, and the distance from the
// last start to the end of the inputs. So their sum is the number of inputs.
constexpr uint64_t header_size = 40;
constexpr size_t widths_field = 8, deltas_field = 16, codes_field = 24, weights_field = 32;

// The parameters that differ between fp32 and fp16 weights. Sizes are in bytes. At least `min_entries_size` bytes of
// the workspace must be left for entries. `reserved_size` of these bytes stay unused.
template <class T> struct window_traits;
template <> struct window_traits<float> {
  static constexpr interleaved_weights::code_format format = interleaved_weights::fp32;
  static constexpr size_t window_size = 8, max_lanes = 32, min_lanes = 4;
  static constexpr size_t max_batch_size = ~size_t{0};
  static constexpr uint64_t min_entries_size = 160, reserved_size = 12;
  // Returns the size that the weights have as fp32.
  static uint64_t default_workspace_size(const dense_weights& weights) {
    const unsigned bits = element_bits(weights.matrix.data_type);
    if (bits >= 32) return weights.byte_size;
    const unsigned elements_per_float = bits == 0 ? 4 : 32 / bits;
    return weights.byte_size * elements_per_float;
  }
  static constexpr const char* name = "fp32 batch single";
};
template <> struct window_traits<uint16_t> {
  static constexpr interleaved_weights::code_format format = interleaved_weights::fp16;
  static constexpr size_t window_size = 16, max_lanes = 128, min_lanes = 8;
  static constexpr size_t max_batch_size = 16;
  static constexpr uint64_t min_entries_size = 32, reserved_size = 8;
  static uint64_t default_workspace_size(const dense_weights& weights) {
    return weights.input_count * weights.output_count * sizeof(uint16_t);
  }
  static constexpr const char* name = "fp16 batch single";
};

constexpr uint8_t unused_code = 32;                  // code of an output that uses no input of the window

// Outputs are split into panels of `max_lanes` outputs. The remaining outputs are split into panels of `min_lanes`, of
// which the last may have unused lanes.
template <class T> constexpr size_t panel_count(size_t output_count) {
  constexpr size_t max_lanes = window_traits<T>::max_lanes, min_lanes = window_traits<T>::min_lanes;
  return output_count / max_lanes + (output_count % max_lanes + min_lanes - 1) / min_lanes;
}
template <class T> constexpr range next_panel(size_t first_output, size_t output_count) {
  constexpr size_t max_lanes = window_traits<T>::max_lanes, min_lanes = window_traits<T>::min_lanes;
  const size_t remaining_outputs = output_count - first_output;
  if (remaining_outputs >= max_lanes) return {first_output, first_output + max_lanes};
  return {first_output, first_output + std::min(remaining_outputs, min_lanes)};
}
template <class T> constexpr size_t lanes_in_panel(range panel) {
  return std::max(panel.size(), window_traits<T>::min_lanes);
}

// Returns how many bytes of the workspace are counted for each delta.
constexpr uint64_t counted_delta_size(size_t input_count) {
  if (input_count <= 255) return 1;
  return input_count <= 16383 ? 2 : 4;
}

// Returns how many entries the buffer may have. An entry consists of a weight and a code, which selects its input from
// a window of adjacent inputs. Outputs are split into panels, which have their own windows. Deltas are the distances
// between the windows of a panel.
//
// The caller limits the encoded size by the size of the workspace, although the encoder allocates its own memory. So
// this function counts what the workspace would have to hold: the deltas of all panels and their widths, a list with
// the deltas of the current panel, a few reserved bytes, and the entries. If 172 bytes are left for fp32 entries, for
// example, 12 are reserved, and the others hold 8 windows of 4 entries with 5 bytes each, which are 32 entries.
//
// Without a workspace, a default size is assumed. Returns nullopt if the workspace is too small, so that less than
// `min_entries_size` bytes are left for the entries and the reserved bytes.
template <class T>
std::optional<uint64_t> max_entry_count(const dense_weights& weights, const encode_request& request) {
  using traits = window_traits<T>;
  const uint64_t delta_size = counted_delta_size(weights.input_count), panels = panel_count<T>(weights.output_count);
  // Counts a delta for each input, although panels usually have fewer windows. Numbers of widths and deltas are rounded
  // up to multiples of 4, and their total size to a multiple of 16 bytes.
  const uint64_t widths_size = align_up<uint64_t>(panels, 4),
                 deltas_size = align_up<uint64_t>(weights.input_count, 4) * panels * delta_size,
                 deltas_of_one_panel = (weights.input_count + 1) * delta_size;
  const uint64_t size_without_entries = deltas_of_one_panel + align_up<uint64_t>(deltas_size + widths_size, 16);
  const uint64_t workspace_size = request.workspace ? request.workspace_size : traits::default_workspace_size(weights);
  if (workspace_size < size_without_entries) return std::nullopt;
  const uint64_t remaining_size = workspace_size - size_without_entries;       // includes the reserved bytes
  if (remaining_size < traits::min_entries_size) return std::nullopt;
  // A window has an entry for each lane of its panel, and so at least `min_lanes` entries.
  constexpr size_t entry_size = sizeof(T) + sizeof(uint8_t), bytes_per_smallest_window = traits::min_lanes * entry_size;
  const uint64_t max_smallest_windows = (remaining_size - traits::reserved_size) / bytes_per_smallest_window;
  return max_smallest_windows * traits::min_lanes;
}

// --- Encoding ---------------------------------------------------------------------------------------

template <class T> class encoder {
 public:
  encoder(const dense_weights& weights, uint64_t max_entries) : dense_weights_(weights), max_entries_(max_entries) {}

  // Encodes the weights of all outputs. Returns false if they need more than `max_entries` entries.
  bool add_all_panels() {
    range panel{};
    while (panel.end < dense_weights_.output_count) {
      panel = next_panel<T>(panel.end, dense_weights_.output_count);
      if (!add_panel(panel))
        return report_failure_if_verbose<false>(
            "VELT Fully Connected Sparsify: not enough memory in scratch memory to encode sparsity");
    }
    return true;
  }

  // Writes the encoded weights to a buffer. Returns false if this fails. The header gets the byte offsets of four
  // sections. `weights_` has a weight of each output for each window of adjacent inputs, and `codes_` selects its input
  // from the window. `deltas_` has the distances between successive windows as packed integers, and `widths_` the
  // number of bits of these integers for each panel of outputs.
  bool write_buffer(uint32_t id, const encode_request& request) {
    // The format defines where sections begin: the deltas, which are packed in 32-bit words, at a multiple of 4, and
    // the codes and weights at multiples of 16. `reader` finds them by the offsets in the header.
    widths_.resize(align_up<size_t>(widths_.size(), 4));
    buffer_writer buffer(header_size);
    buffer.set_field(widths_field, buffer.add_section(widths_));
    buffer.set_field(deltas_field, buffer.add_section(deltas_.finish()));
    buffer.set_field(codes_field, buffer.add_section(codes_, 16));
    buffer.set_field(weights_field, buffer.add_section(weights_, 16));
    if (!write_encoded_weights(buffer, id, dense_weights_, request)) return false;
    const auto nonzero_count = std::ranges::count_if(weights_, [](T weight) { return is_nonzero(weight); });
    // The message counts each window as if it had 128 lanes, which take 16 vectors of 8 lanes.
    constexpr size_t operations_per_window = 16;
    log_encoding_statistics(window_traits<T>::name, static_cast<size_t>(nonzero_count),
                            operations_per_window * window_count_, dense_weights_, request);
    return true;
  }

 private:
  // Encodes the weights of a panel, which is a range of outputs. Adds windows of 8 or 16 adjacent inputs. In each
  // window, every output stores its next nonzero weight if the input of this weight is in the window. The next window
  // begins at the first input with a weight that isn't stored yet. Returns false if there are more than `max_entries_`
  // entries, which are weights with their codes.
  //
  // `deltas` has the distances between the starts of the windows, and the distance from the last start to the end of
  // the inputs. So the sum of the deltas is the number of inputs.
  bool add_panel(range panel) {
    const size_t input_count = dense_weights_.input_count, lane_count = lanes_in_panel<T>(panel);
    output_count_ = panel.size();
    weight_rows_.resize(output_count_ * input_count);
    dense_weights_.copy_weights(panel, weight_rows_.data());
    for (size_t output = 0; output < output_count_; ++output) next_inputs_[output] = find_next_weight(output, 0);

    std::vector<uint32_t> deltas;
    size_t previous_start = 0, window_start = find_next_window();
    while (window_start < input_count) {
      if (codes_.size() + lane_count > max_entries_) return false;
      add_window(window_start, lane_count);          // also updates `next_inputs_`, which determine the next window
      deltas.push_back(static_cast<uint32_t>(window_start - previous_start));
      previous_start = window_start;
      window_start = find_next_window();
    }
    deltas.push_back(static_cast<uint32_t>(input_count - previous_start));
    add_deltas(deltas);
    return true;
  }

  // Returns the first input of the next window. This is the first input with a weight that isn't encoded yet. If the
  // window would extend past the last input, it begins earlier. Returns the number of inputs if all weights are
  // encoded.
  size_t find_next_window() const {
    constexpr size_t window_size = window_traits<T>::window_size;
    const size_t first_input = *std::min_element(next_inputs_, next_inputs_ + output_count_),
                 input_count = dense_weights_.input_count;
    if (first_input == input_count || input_count < window_size) return first_input;
    return std::min(first_input, input_count - window_size);
  }

  // Adds a window of adjacent inputs, which begins at `window_start`. Appends an entry for each output of the current
  // panel: its next weight if the input of this weight is in the window, and no weight otherwise. An entry consists of
  // a weight, and of a code that selects its input from the window. `next_inputs_` has the input of the next weight of
  // each output. There may be more lanes than outputs. The additional lanes get the code 0 and the weight 0. Their sums
  // aren't used.
  void add_window(size_t window_start, size_t lane_count) {
    const size_t window_end = std::min(window_start + window_traits<T>::window_size, dense_weights_.input_count);
    for (size_t output = 0; output < output_count_; ++output) {
      const size_t input = next_inputs_[output];
      if (input < window_end) {
        codes_.push_back(static_cast<uint8_t>((input - window_start) * sizeof(T)));
        weights_.push_back(weight_row(output)[input]);
        next_inputs_[output] = find_next_weight(output, input + 1);
      } else {
        codes_.push_back(unused_code);
        weights_.push_back(T{});
      }
    }
    const size_t unused_lanes = lane_count - output_count_;
    codes_.resize(codes_.size() + unused_lanes);
    weights_.resize(weights_.size() + unused_lanes);
    ++window_count_;
  }

  // Appends the deltas of a panel, all with the smallest width that they fit into.
  void add_deltas(const std::vector<uint32_t>& deltas) {
    const auto width = static_cast<unsigned>(std::bit_width(*std::ranges::max_element(deltas)));
    widths_.push_back(static_cast<uint8_t>(width));
    for (const uint32_t delta : deltas) deltas_.write_bits(delta, width);
  }

  const T* weight_row(size_t output) const { return weight_rows_.data() + output * dense_weights_.input_count; }
  // Returns the first input from `input` on for which the output has a nonzero weight, or the number of inputs.
  size_t find_next_weight(size_t output, size_t input) const {
    const T* const weights = weight_row(output);
    while (input < dense_weights_.input_count && !is_nonzero(weights[input])) ++input;
    return input;
  }

  const dense_weights& dense_weights_;
  const uint64_t max_entries_;

  // The current panel.
  size_t output_count_ = 0;
  std::vector<T> weight_rows_;                       // dense weights, one output after another
  size_t next_inputs_[window_traits<T>::max_lanes];  // input of the first weight of each output that isn't encoded yet

  // The sections of the buffer.
  std::vector<uint8_t> widths_, codes_;
  bit_writer deltas_;
  std::vector<T> weights_;
  size_t window_count_ = 0;                          // for statistics
};

template <class T, uint32_t id> bool encode(const dense_weights& weights, const encode_request& request) {
  if (request.batch_size > window_traits<T>::max_batch_size) return false;
  const auto max_entries = max_entry_count<T>(weights, request);
  if (!max_entries) {
    if (request.is_trial) return false;
    return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  }
  encoder<T> encoder(weights, *max_entries);
  return encoder.add_all_panels() && encoder.write_buffer(id, request);
}

// --- Reading ----------------------------------------------------------------------------------------

template <class T> class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        widths_(buffer.section_ptr(buffer.read_uint64(widths_field), panel_count<T>(output_count))),
        deltas_(buffer.section_between(buffer.read_uint64(deltas_field), buffer.read_uint64(codes_field))),
        codes_(buffer.section_between(buffer.read_uint64(codes_field), buffer.read_uint64(weights_field))),
        weights_(buffer.section_from(buffer.read_uint64(weights_field))),
        entry_count_(std::min(codes_.size(), weights_.size() / sizeof(T))) {
    has_few_rows_kernel = true;
    is_valid = widths_ || output_count == 0;
  }

  // Moves `position` to the next panel, which is a range of outputs, and finds the end of its data in the buffer.
  // Returns false if the buffer is invalid.
  //
  // A panel has several windows of inputs. Its deltas are the distances between the starts of these windows, and the
  // distance from the last start to the end of the inputs. So the panel ends where the sum of its deltas is the number
  // of inputs, and it has one window less than deltas. For each window, there is an entry for each lane: a weight and
  // its code.
  bool find_next_panel(panel_position& position) const override {
    position.outputs = next_panel<T>(position.outputs.end, output_count_);
    position.begin = position.end;
    const size_t lane_count = lanes_in_panel<T>(position.outputs),
                 max_window_count = (entry_count_ - position.end[first_entry]) / lane_count;
    const unsigned width = delta_width(position.outputs);
    if (width > 32) return false;
    bit_reader deltas(deltas_, position.end[delta_bit]);
    const auto delta_count = deltas.skip_until_sum(input_count_, width, max_window_count + 1);
    if (!delta_count) return false;                  // the buffer is invalid, or has weights for another number of
                                                     // inputs
    const size_t window_count = *delta_count == 0 ? 0 : *delta_count - 1;
    position.end[delta_bit] = deltas.position();
    position.end[first_entry] += window_count * lane_count;
    return true;
  }

  // Describes the weights of a panel, which is a range of outputs, for the kernels, which read them from the buffer.
  // For each window of adjacent inputs, every lane has an entry: a weight, and a code that selects its input from the
  // window. A lane is an output. The last lanes may be unused. `position` has the first entry of the panel, and the
  // first one after it.
  //
  // Only the first input of each window is decoded. The buffer stores the distances between these inputs.
  bool read_panel(const panel_position& position, weight_panel& panel, size_t /*offset_scale*/) const override {
    const size_t lane_count = lanes_in_panel<T>(position.outputs),
                 window_count = (position.end[first_entry] - position.begin[first_entry]) / lane_count;
    if (panel.window_starts.size() < window_count) panel.window_starts.resize(window_count);
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    deltas.read_delta_coded_values({panel.window_starts.data(), window_count}, delta_width(position.outputs));
    panel.format = weight_panel::as_lanes;
    panel.partial_sums_per_output = 1;
    panel.interleaved_matrix = {.codes_format = window_traits<T>::format,
                                .lane_count = lane_count,
                                .step_count = window_count,
                                .window_starts = panel.window_starts.data(),
                                .codes = codes_.data() + position.begin[first_entry],
                                .weights = weights_.data() + position.begin[first_entry] * sizeof(T),
                                .code_stride = lane_count,
                                .weight_stride = lane_count * sizeof(T)};
    return true;
  }

 private:
  enum position_field { delta_bit, first_entry };    // position in the deltas, in bits; index of an entry
  unsigned delta_width(range panel) const {
    const size_t panel_index = panel_count<T>(panel.begin);
    return static_cast<unsigned>(widths_[panel_index]);
  }

  const size_t input_count_, output_count_;
  const std::byte* widths_;
  std::span<const std::byte> deltas_, codes_, weights_;
  const uint64_t entry_count_;
};

template <class T, uint32_t id> constexpr sparse_encoding make_encoding(accumulation_mode accumulation) {
  return {.id = id, .accumulation = accumulation, .encode = encode<T, id>, .read = make_reader<reader<T>>};
}

}  // namespace

const sparse_encoding fp32_windows = make_encoding<float, 0x1ACC1790>(accumulation_mode::fp32);
const sparse_encoding fp16_windows = make_encoding<uint16_t, 0x83A3227E>(accumulation_mode::fp16);

}  // namespace velt
