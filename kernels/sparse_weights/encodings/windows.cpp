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

constexpr uint64_t header_size = 40;

// The parameters that differ between fp32 and fp16 weights.
template <class T> struct window_traits;
template <> struct window_traits<float> {
  static constexpr interleaved_weights::code_format format = interleaved_weights::fp32;
  static constexpr size_t window_size = 8, max_lanes = 32, min_lanes = 4;
  static constexpr size_t max_batch_size = ~size_t{0};
  static constexpr uint64_t min_entry_bytes = 160;
  static constexpr uint64_t entry_capacity(uint64_t bytes) { return (bytes - 12) / 20 * 4; }
  // Returns the size in bytes that the weights have as fp32.
  static uint64_t default_workspace_size(const dense_weights& weights) {
    const unsigned bits = element_bits(weights.matrix.data_type);
    return bits >= 32 ? weights.byte_size : weights.byte_size * (bits == 0 ? 4 : 32 / bits);
  }
  static constexpr const char* name = "fp32 batch single";
};
template <> struct window_traits<uint16_t> {
  static constexpr interleaved_weights::code_format format = interleaved_weights::fp16;
  static constexpr size_t window_size = 16, max_lanes = 128, min_lanes = 8;
  static constexpr size_t max_batch_size = 16;
  static constexpr uint64_t min_entry_bytes = 32;
  static constexpr uint64_t entry_capacity(uint64_t bytes) { return (bytes - 8) / 24 * 8; }
  static uint64_t default_workspace_size(const dense_weights& weights) {
    return weights.input_count * weights.output_count * sizeof(uint16_t);
  }
  static constexpr const char* name = "fp16 batch single";
};

constexpr uint8_t unused_code = 32;                  // code of an output that uses no input of the window

template <class T> constexpr size_t panel_count(size_t output_count) {
  constexpr size_t max_lanes = window_traits<T>::max_lanes, min_lanes = window_traits<T>::min_lanes;
  return output_count / max_lanes + (output_count % max_lanes + min_lanes - 1) / min_lanes;
}
template <class T> constexpr range next_panel(size_t first_output, size_t output_count) {
  const size_t remaining_outputs = output_count - first_output, max_lanes = window_traits<T>::max_lanes;
  return {first_output,
          first_output +
              (remaining_outputs >= max_lanes ? max_lanes : std::min(remaining_outputs, window_traits<T>::min_lanes))};
}
template <class T> constexpr size_t lanes_in_panel(range panel) {
  return std::max(panel.size(), window_traits<T>::min_lanes);
}

// Returns how many entries (a weight and a code each) fit into the workspace. Without a workspace, a default size is
// assumed. Returns nullopt if the workspace is too small.
template <class T>
std::optional<uint64_t> max_entry_count(const dense_weights& weights, const encode_request& request) {
  const uint64_t delta_size = weights.input_count <= 255     ? 1
                              : weights.input_count <= 16383 ? 2
                                                             : 4,
                 panels = panel_count<T>(weights.output_count);
  const uint64_t widths_size = align_up<uint64_t>(panels, 4),
                 deltas_size = align_up<uint64_t>(weights.input_count, 4) * panels * delta_size;
  const uint64_t size_without_entries =
      (weights.input_count + 1) * delta_size + align_up<uint64_t>(deltas_size + widths_size, 16);
  const uint64_t available_size =
      request.workspace ? request.workspace_size : window_traits<T>::default_workspace_size(weights);
  if (available_size < size_without_entries ||
      available_size - size_without_entries < window_traits<T>::min_entry_bytes)
    return std::nullopt;
  return window_traits<T>::entry_capacity(available_size - size_without_entries);
}

template <class T> class encoder {
 public:
  encoder(const dense_weights& weights, uint64_t max_entries) : dense_weights_(weights), max_entries_(max_entries) {}

  bool add_all_panels() {
    for (range panel{}; panel.end < dense_weights_.output_count;) {
      panel = next_panel<T>(panel.end, dense_weights_.output_count);
      if (!add_panel(panel))
        return report_failure_if_verbose<false>(
            "VELT Fully Connected Sparsify: not enough memory in scratch memory to encode sparsity");
    }
    return true;
  }

  bool write_buffer(uint32_t id, const encode_request& request) {
    widths_.resize(align_up<size_t>(widths_.size(), 4));
    buffer_writer buffer(header_size);
    const uint64_t offsets[] = {buffer.add_section(widths_), buffer.add_section(deltas_.finish()),
                                buffer.add_section(codes_, 16), buffer.add_section(weights_, 16)};
    buffer.set_field(8, offsets);
    if (!write_encoded_weights(buffer, id, dense_weights_, request)) return false;
    const auto count = std::ranges::count_if(weights_, [](T weight) { return is_nonzero(weight); });
    log_encoding_statistics(window_traits<T>::name, static_cast<size_t>(count), 16 * window_count_, dense_weights_,
                            request);
    return true;
  }

 private:
  const T* weight_row(size_t output) const { return weight_rows_.data() + output * dense_weights_.input_count; }
  size_t find_next_weight(size_t output, size_t input) const {
    const T* const weights = weight_row(output);
    while (input < dense_weights_.input_count && !is_nonzero(weights[input])) ++input;
    return input;
  }

  // Returns the first input of the next window. This is the first input with a weight that isn't encoded yet. If the
  // window would extend past the last input, it begins earlier.
  size_t find_next_window(size_t output_count) const {
    const size_t first_input = *std::min_element(next_inputs_, next_inputs_ + output_count);
    return first_input < dense_weights_.input_count && dense_weights_.input_count >= window_traits<T>::window_size
               ? std::min(first_input, dense_weights_.input_count - window_traits<T>::window_size)
               : first_input;
  }

  bool add_panel(range panel) {
    const size_t output_count = panel.size(), lane_count = lanes_in_panel<T>(panel);
    weight_rows_.resize(output_count * dense_weights_.input_count);
    dense_weights_.copy_weights(panel, weight_rows_.data());
    for (size_t output = 0; output < output_count; ++output) next_inputs_[output] = find_next_weight(output, 0);

    panel_deltas_.clear();
    size_t previous_start = 0;
    for (size_t window_start; (window_start = find_next_window(output_count)) < dense_weights_.input_count;
         previous_start = window_start) {
      if (codes_.size() + lane_count > max_entries_) return false;
      panel_deltas_.push_back(static_cast<uint32_t>(window_start - previous_start));
      for (size_t output = 0; output < output_count; ++output) {
        const size_t input = next_inputs_[output];
        const bool is_in_window =
            input < std::min(window_start + window_traits<T>::window_size, dense_weights_.input_count);
        codes_.push_back(is_in_window ? static_cast<uint8_t>((input - window_start) * sizeof(T)) : unused_code);
        weights_.push_back(is_in_window ? weight_row(output)[input] : T{});
        if (is_in_window) next_inputs_[output] = find_next_weight(output, input + 1);
      }
      codes_.resize(codes_.size() + lane_count - output_count);
      weights_.resize(codes_.size());
      ++window_count_;
    }
    panel_deltas_.push_back(static_cast<uint32_t>(dense_weights_.input_count - previous_start));
    const auto width = static_cast<unsigned>(std::bit_width(*std::ranges::max_element(panel_deltas_)));
    widths_.push_back(static_cast<uint8_t>(width));
    for (const uint32_t delta : panel_deltas_) deltas_.write_bits(delta, width);
    return true;
  }

  const dense_weights& dense_weights_;
  const uint64_t max_entries_;
  std::vector<T> weight_rows_;                       // dense weights of the current panel
  size_t next_inputs_[window_traits<T>::max_lanes];
  std::vector<uint32_t> panel_deltas_;

  std::vector<uint8_t> widths_, codes_;
  bit_writer deltas_;
  std::vector<T> weights_;
  size_t window_count_ = 0;
};

template <class T, uint32_t id> bool encode(const dense_weights& weights, const encode_request& request) {
  if (request.batch_size > window_traits<T>::max_batch_size) return false;
  const auto max_entries = max_entry_count<T>(weights, request);
  if (!max_entries && request.is_trial) return false;
  if (!max_entries) return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  encoder<T> encoder(weights, *max_entries);
  return encoder.add_all_panels() && encoder.write_buffer(id, request);
}

template <class T> class reader : public weights_reader {
 public:
  reader(const buffer_reader& buffer, size_t input_count, size_t output_count)
      : input_count_(input_count), output_count_(output_count),
        widths_(buffer.section_ptr(buffer.read_uint64(8), panel_count<T>(output_count))),
        deltas_(buffer.section_between(buffer.read_uint64(16), buffer.read_uint64(24))),
        codes_(buffer.section_between(buffer.read_uint64(24), buffer.read_uint64(32))),
        weights_(buffer.section_from(buffer.read_uint64(32))),
        entry_count_(std::min(codes_.size(), weights_.size() / sizeof(T))) {
    has_few_rows_kernel = true;
    is_valid = widths_ || output_count == 0;
  }

  bool find_next_panel(panel_position& position) const override {
    position.outputs = next_panel<T>(position.outputs.end, output_count_);
    position.begin = position.end;
    const size_t lane_count = lanes_in_panel<T>(position.outputs);
    bit_reader deltas(deltas_, position.end[delta_bit]);
    const unsigned width = delta_width(position.outputs);
    const auto delta_count =
        width <= 32
            ? deltas.skip_until_sum(input_count_, width, (entry_count_ - position.end[first_entry]) / lane_count + 1)
            : std::nullopt;
    if (!delta_count) return false;                  // the buffer is invalid, or has weights for another number of
                                                     // inputs
    position.end[delta_bit] = deltas.position();
    position.end[first_entry] += (std::max<size_t>(*delta_count, 1) - 1) * lane_count;
    return true;
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t) const override {
    const size_t lane_count = lanes_in_panel<T>(position.outputs),
                 window_count = (position.end[first_entry] - position.begin[first_entry]) / lane_count;
    const unsigned width = delta_width(position.outputs);
    bit_reader deltas(deltas_, position.begin[delta_bit]);
    panel.format = weight_panel::as_lanes;
    panel.partial_sums_per_output = 1;
    if (panel.window_starts.size() < window_count) panel.window_starts.resize(window_count);
    deltas.read_delta_coded_values({panel.window_starts.data(), window_count}, width);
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
  enum position_field { delta_bit, first_entry };
  unsigned delta_width(range panel) const { return static_cast<unsigned>(widths_[panel_count<T>(panel.begin)]); }

  const size_t input_count_, output_count_;
  const std::byte* widths_;
  std::span<const std::byte> deltas_, codes_, weights_;
  const uint64_t entry_count_;
};

template <class T, uint32_t id> constexpr sparse_encoding make_encoding(accumulation_mode accumulation) {
  return {id, accumulation, 0, encode<T, id>, make_reader<reader<T>>};
}

}  // namespace

const sparse_encoding fp32_windows = make_encoding<float, 0x1ACC1790>(accumulation_mode::fp32);
const sparse_encoding fp16_windows = make_encoding<uint16_t, 0x83A3227E>(accumulation_mode::fp16);

}  // namespace velt
