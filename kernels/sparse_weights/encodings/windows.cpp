// Unstructured weights. Some neighbouring outputs walk over the inputs together: in each step, all of them look through
// one window, and each takes its next weight if it lies there. Any matrix can be written like this.
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint64_t header = 40;

// What differs between the weights of 32 and of 16 bits.
template <class T> struct windows;
template <> struct windows<float> {
  static constexpr lane_steps::format format = lane_steps::floats;
  static constexpr size_t width = 8, most_lanes = 32, least_lanes = 4;
  static constexpr size_t most_batch = ~size_t{0};
  static constexpr uint64_t least_room = 160;
  static constexpr uint64_t entries_in(uint64_t bytes) { return (bytes - 12) / 20 * 4; }
  // The dense weights as floats.
  static uint64_t usual_workspace(const dense_weights& of) {
    const unsigned bits = element_bits(of.w.data_type);
    return bits >= 32 ? of.bytes : of.bytes * (bits == 0 ? 4 : 32 / bits);
  }
  static constexpr const char* name = "fp32 batch single";
};
template <> struct windows<uint16_t> {
  static constexpr lane_steps::format format = lane_steps::halves;
  static constexpr size_t width = 16, most_lanes = 128, least_lanes = 8;
  static constexpr size_t most_batch = 16;
  static constexpr uint64_t least_room = 32;
  static constexpr uint64_t entries_in(uint64_t bytes) { return (bytes - 8) / 24 * 8; }
  static uint64_t usual_workspace(const dense_weights& of) { return of.inputs * of.outputs * sizeof(uint16_t); }
  static constexpr const char* name = "fp16 batch single";
};

constexpr uint8_t no_input = 32;                     // the code of an output that takes none

template <class T> constexpr size_t parts_of(size_t outputs) {
  constexpr size_t most = windows<T>::most_lanes, least = windows<T>::least_lanes;
  return outputs / most + (outputs % most + least - 1) / least;
}
template <class T> constexpr range next_part(size_t first, size_t outputs) {
  const size_t rest = outputs - first, most = windows<T>::most_lanes;
  return {first, first + (rest >= most ? most : std::min(rest, windows<T>::least_lanes))};
}
template <class T> constexpr size_t lane_count(range part) {
  return std::max(part.end - part.begin, windows<T>::least_lanes);
}

// How many entries a workspace of the caller, or the usual one, has room for; nothing for too few bytes.
template <class T> std::optional<uint64_t> room_for_entries(const dense_weights& w, const encode_request& request) {
  const uint64_t delta = w.inputs <= 255 ? 1 : w.inputs <= 16383 ? 2 : 4, parts = parts_of<T>(w.outputs);
  const uint64_t widths = align_up<uint64_t>(parts, 4), deltas = align_up<uint64_t>(w.inputs, 4) * parts * delta;
  const uint64_t base = (w.inputs + 1) * delta + align_up<uint64_t>(deltas + widths, 16);
  const uint64_t size = request.workspace ? request.workspace_size : windows<T>::usual_workspace(w);
  if (size < base || size - base < windows<T>::least_room) return std::nullopt;
  return windows<T>::entries_in(size - base);
}

template <class T> class encoder {
 public:
  encoder(const dense_weights& w, uint64_t most_entries) : w_(w), most_entries_(most_entries) {}

  bool add_all_parts() {
    for (range part{}; part.end < w_.outputs;) {
      part = next_part<T>(part.end, w_.outputs);
      if (!add(part))
        return refuse_when_dumping<false>(
            "VELT Fully Connected Sparsify: not enough memory in scratch memory to encode sparsity");
    }
    return true;
  }

  bool write(uint32_t id, const encode_request& request) {
    widths_.resize(align_up<size_t>(widths_.size(), 4));
    block_sections block(header);
    const uint64_t offsets[] = {block.add(widths_), block.add(deltas_.finish()), block.add(codes_, 16),
                                block.add(weights_, 16)};
    block.set(8, offsets);
    if (!write_block(block, id, w_, request)) return false;
    const auto count = std::ranges::count_if(weights_, [](T weight) { return is_nonzero(weight); });
    log_weights(windows<T>::name, static_cast<size_t>(count), 16 * windows_, w_, request);
    return true;
  }

 private:
  const T* row(size_t output) const { return rows_.data() + output * w_.inputs; }
  size_t next_weight(size_t output, size_t input) const {
    const T* const weights = row(output);
    while (input < w_.inputs && !is_nonzero(weights[input])) ++input;
    return input;
  }

  // Where the next window begins: the first weight left, but no later than that a whole window fits.
  size_t next_window(size_t outputs) const {
    const size_t first = *std::min_element(next_, next_ + outputs);
    return first < w_.inputs && w_.inputs >= windows<T>::width ? std::min(first, w_.inputs - windows<T>::width) : first;
  }

  bool add(range part) {
    const size_t outputs = part.end - part.begin, lanes = lane_count<T>(part);
    rows_.resize(outputs * w_.inputs);
    w_.read(part, rows_.data());
    for (size_t o = 0; o < outputs; ++o) next_[o] = next_weight(o, 0);

    steps_.clear();
    size_t before = 0;
    for (size_t start; (start = next_window(outputs)) < w_.inputs; before = start) {
      if (codes_.size() + lanes > most_entries_) return false;
      steps_.push_back(static_cast<uint32_t>(start - before));
      for (size_t o = 0; o < outputs; ++o) {
        const size_t input = next_[o];
        const bool is_here = input < std::min(start + windows<T>::width, w_.inputs);
        codes_.push_back(is_here ? static_cast<uint8_t>((input - start) * sizeof(T)) : no_input);
        weights_.push_back(is_here ? row(o)[input] : T{});
        if (is_here) next_[o] = next_weight(o, input + 1);
      }
      codes_.resize(codes_.size() + lanes - outputs);
      weights_.resize(codes_.size());
      ++windows_;
    }
    steps_.push_back(static_cast<uint32_t>(w_.inputs - before));
    const auto width = static_cast<unsigned>(std::bit_width(*std::ranges::max_element(steps_)));
    widths_.push_back(static_cast<uint8_t>(width));
    for (const uint32_t step : steps_) deltas_.put(step, width);
    return true;
  }

  const dense_weights& w_;
  const uint64_t most_entries_;
  std::vector<T> rows_;                              // of the part that is being added
  size_t next_[windows<T>::most_lanes];
  std::vector<uint32_t> steps_;

  std::vector<uint8_t> widths_, codes_;
  bit_writer deltas_;
  std::vector<T> weights_;
  size_t windows_ = 0;
};

template <class T, uint32_t id> bool encode(const dense_weights& w, const encode_request& request) {
  if (request.batch_size > windows<T>::most_batch) return false;
  const auto most_entries = room_for_entries<T>(w, request);
  if (!most_entries && request.is_trial) return false;
  if (!most_entries) return refuse<false>("VELT Fully Connected Sparsify: workspace size is too small");
  encoder<T> encoder(w, *most_entries);
  return encoder.add_all_parts() && encoder.write(id, request);
}

template <class T> class reader : public weights_reader {
 public:
  reader(const block_reader& block, size_t inputs, size_t outputs)
      : inputs_(inputs), outputs_(outputs), widths_(block.section(block.long_word(8), parts_of<T>(outputs))),
        deltas_(block.section_between(block.long_word(16), block.long_word(24))),
        codes_(block.section_between(block.long_word(24), block.long_word(32))),
        weights_(block.section_from(block.long_word(32))),
        entries_(std::min(codes_.size(), weights_.size() / sizeof(T))) {
    suits_few_rows = true;
    is_sound = widths_ || outputs == 0;
  }

  bool find_next(part_place& place) const override {
    place.outputs = next_part<T>(place.outputs.end, outputs_);
    place.begin = place.end;
    const size_t lanes = lane_count<T>(place.outputs);
    bit_reader deltas(deltas_, place.end[bit]);
    const unsigned width = width_of(place.outputs);
    const auto count =
        width <= 32 ? deltas.pass(inputs_, width, (entries_ - place.end[entry]) / lanes + 1) : std::nullopt;
    if (!count) return false;                        // the block was made for other inputs, or is damaged
    place.end[bit] = deltas.position();
    place.end[entry] += (std::max<size_t>(*count, 1) - 1) * lanes;
    return true;
  }

  bool read(const part_place& place, weights_part& part, size_t) const override {
    const size_t lanes = lane_count<T>(place.outputs), count = (place.end[entry] - place.begin[entry]) / lanes;
    const unsigned width = width_of(place.outputs);
    bit_reader deltas(deltas_, place.begin[bit]);
    part.content = weights_part::in_lanes;
    part.lists = 1;
    if (part.starts.size() < count) part.starts.resize(count);
    deltas.take_sums({part.starts.data(), count}, width);
    part.steps = {.codes_as = windows<T>::format,
                  .lanes = lanes,
                  .count = count,
                  .starts = part.starts.data(),
                  .codes = codes_.data() + place.begin[entry],
                  .weights = weights_.data() + place.begin[entry] * sizeof(T),
                  .code_step = lanes,
                  .weight_step = lanes * sizeof(T)};
    return true;
  }

 private:
  enum stream { bit, entry };
  unsigned width_of(range part) const { return static_cast<unsigned>(widths_[parts_of<T>(part.begin)]); }

  const size_t inputs_, outputs_;
  const std::byte* widths_;
  std::span<const std::byte> deltas_, codes_, weights_;
  const uint64_t entries_;
};

template <class T, uint32_t id> constexpr sparse_encoding encoding(sum_order order) {
  return {id, order, 0, encode<T, id>, make_reader<reader<T>>};
}

}  // namespace

const sparse_encoding float_windows = encoding<float, 0x1ACC1790>(sum_order::single_floats);
const sparse_encoding half_windows = encoding<uint16_t, 0x83A3227E>(sum_order::halves);

}  // namespace velt
