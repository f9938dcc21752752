// Unstructured fp16 weights in wide spans of outputs. Two streams walk over groups of 16 inputs; in every step, each
// output takes its next weight of the stream's group, if it has one. Whoever has used up a group goes on to the next
// free one.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint64_t header = 128, row_alignment = 128, step_alignment = 16384;
constexpr size_t widest_span = 2048, group = 16, farthest = 255;
constexpr uint32_t id = 0xEDA2A0FD;

constexpr size_t next_span(size_t first, size_t outputs, size_t before) {
  return std::min(before == 0 ? widest_span : before, std::bit_floor(outputs - first));
}

class encoder {
 public:
  encoder(const dense_weights& w, uint64_t workspace) : w_(w), most_steps_(workspace / 81 / 2 * 2) {}

  bool add_all() {
    for (size_t first = 0, width = 0; first < w_.outputs; first += width) {
      width = next_span(first, w_.outputs, width);
      if (!add({first, first + width}))
        return refuse_when_dumping<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
    }
    return true;
  }

  bool write(const encode_request& request) {
    block_sections block(header);
    const uint64_t offsets[] = {block.add(weights_), block.add(places_, row_alignment),
                                block.add(steps_, step_alignment)};
    block.set(8, offsets);
    if (!write_block(block, id, w_, request, w_.bytes)) return false;
    size_t count = 0, empty = 0;
    for (size_t i = 0; i < weights_.size(); i += 32) {
      size_t used = 0;
      for (size_t k = i; k < i + 32; ++k) used += is_nonzero(weights_[k]);
      count += used;
      empty += used == 0;
    }
    log_when_dumping(text<256>("VELT Fully Connected Sparse Info: fp16 batch single %zu * %zu * %zu, num nonzero %zu, "
                               "number of vxa vecfp %zu, number of nop vecfp %zu, sparsify size in bytes: %zu",
                               request.batch_size, w_.inputs, w_.outputs, count, weights_.size() / 32, empty,
                               static_cast<size_t>(block.size())).c_str());
    return true;
  }

 private:
  struct stream {
    size_t start;                                    // of its group
    std::vector<uint8_t> next;                       // place in the group from which each output looks on
  };

  // False where the memory that callers have provided would end, or a stream would have to move too far at once.
  bool add(range outputs) {
    const size_t width = outputs.end - outputs.begin;
    rows_.resize(width * w_.inputs);
    w_.read(outputs, rows_.data());
    stream streams[2] = {{0, std::vector<uint8_t>(width)}, {group, std::vector<uint8_t>(width)}};
    free_ = 2 * group;
    steps_.insert(steps_.end(), {0, 1});
    for (size_t slot = steps_.size() - 2; streams[0].start < w_.inputs || streams[1].start < w_.inputs;)
      for (size_t s = 0; s < 2; ++s) {
        if (streams[s].start >= w_.inputs) continue;
        const bool is_first = slot < steps_.size();
        if (!is_first) steps_.push_back(0);
        const size_t before = weights_.size();
        if (!step(streams[s], steps_[slot++], is_first && s == 1)) return false;
        const bool is_full =
            weights_.size() * 2 >= 64 * most_steps_ || places_.size() >= 16 * most_steps_ || slot >= most_steps_;
        if (weights_.size() > before && is_full) return false;
      }
    places_.resize(align_up<size_t>(places_.size(), row_alignment));
    return true;
  }

  // Each output takes its next weight. When none has any, the stream moves on, and `moved` tells how far: in groups,
  // and from the first input on where it began with the second group.
  bool step(stream& s, uint8_t& moved, bool from_first_input) {
    const size_t begin = s.start, width = s.next.size(), weights = weights_.size(), places = places_.size();
    weights_.resize(weights + width);
    places_.resize(places + width / 2);
    while (s.start < w_.inputs && !take(s, &weights_[weights], &places_[places]) && moved != farthest) {
      const size_t distance = (free_ - begin) / group + from_first_input;
      if (distance > farthest) return false;
      moved = static_cast<uint8_t>(distance);
      s.start = free_;
      free_ += group;
      std::ranges::fill(s.next, 0);
    }
    if (s.start < w_.inputs) return true;
    weights_.resize(weights);                        // the stream has ended, without a row
    places_.resize(places);
    return true;
  }

  bool take(stream& s, uint16_t* weights, uint8_t* places) const {
    bool any = false;
    const size_t count = std::min(group, w_.inputs - s.start);
    for (size_t t = 0; t < s.next.size(); ++t) {
      const uint16_t* const row = &rows_[t * w_.inputs + s.start];
      size_t place = s.next[t];
      while (place < count && !is_nonzero(row[place])) ++place;
      s.next[t] = static_cast<uint8_t>(place < count ? place + 1 : group);
      if (place >= count) continue;
      any = true;
      weights[t] = row[place];
      places[t / 2] |= static_cast<uint8_t>(place << t % 2 * 4);
    }
    return any;
  }

  const dense_weights& w_;
  const uint64_t most_steps_;
  std::vector<uint16_t> rows_, weights_;
  std::vector<uint8_t> places_, steps_;
  size_t free_ = 0;                                  // the next group that no stream has taken
};

bool encode(const dense_weights& w, const encode_request& request) {
  if (request.batch_size > 16 || w.inputs < 32 || w.outputs < 32 || w.outputs % 32 != 0) return false;
  const uint64_t skipped = -reinterpret_cast<uintptr_t>(request.workspace) % row_alignment;
  const uint64_t given = request.workspace_size > skipped ? request.workspace_size - skipped : 0;
  encoder encoder(w, request.workspace ? given : w.bytes);
  return encoder.add_all() && encoder.write(request);
}

class reader : public weights_reader {
 public:
  reader(const block_reader& block, size_t inputs, size_t outputs)
      : inputs_(inputs), outputs_(outputs), weights_(block.section_between(block.long_word(8), block.long_word(16))),
        places_(block.section_between(block.long_word(16), block.long_word(24))),
        steps_(block.section_from(block.long_word(24))) {
    is_sound = outputs % 32 == 0;
  }

  // A span has several parts.
  bool find_next(part_place& place) const override {
    const size_t output = place.outputs.end;
    std::array<uint64_t, 5>& at = place.end;
    if (output == at[first] + at[width]) {
      if (at[width] > 0 && !walk(at, [](size_t) {})) return false;
      at[places] = align_up<uint64_t>(at[places], row_alignment);
      at[first] = output;
      at[width] = next_span(output, outputs_, at[width]);
      std::array<uint64_t, 5> behind = at;
      if (!walk(behind, [](size_t) {})) return false;
    }
    place.begin = at;
    place.outputs = {output, output + 32};
    return true;
  }

  bool read(const part_place& place, weights_part& part, size_t scale) const override {
    std::array<uint64_t, 5> at = place.begin;
    size_t rows = 0;
    walk(at, [&](size_t) { ++rows; });
    part.content = weights_part::in_taps;
    part.lists = 1;
    part.taps.begin(32, rows, scale);
    const size_t lane = place.outputs.begin - place.begin[first], span = place.begin[width];
    const std::byte *weight = weights_.data() + place.begin[weights] + lane * sizeof(half),
                    *code = places_.data() + place.begin[places] + lane / 2;
    at = place.begin;
    walk(at, [&](size_t start) {
      for (size_t t = 0; t < 32; ++t)
        if (const float value = weight_at(weight, t); is_nonzero(value))
          part.taps.add(t, start + (static_cast<size_t>(code[t / 2]) >> t % 2 * 4 & 15), value);
      weight += span * sizeof(half);
      code += span / 2;
    });
    return true;
  }

 private:
  enum cursor { first, width, weights, places, steps };         // a span and how far the sections are read before it

  // f(start of the group) for each row of a span, whose end `at` then tells.
  template <class F> bool walk(std::array<uint64_t, 5>& at, F f) const {
    size_t start[2];
    const auto take_step = [&](size_t& to) {
      if (at[steps] >= steps_.size()) return false;
      to += static_cast<size_t>(steps_[at[steps]++]) * group;
      return true;
    };
    for (size_t& s : start)
      if (s = 0; !take_step(s)) return false;
    while (start[0] < inputs_ || start[1] < inputs_)
      for (size_t s = 0; s < 2; ++s) {
        if (start[s] >= inputs_) continue;
        at[weights] += at[width] * sizeof(half);
        at[places] += at[width] / 2;
        if (at[weights] > weights_.size() || at[places] > places_.size()) return false;
        f(start[s]);
        if (!take_step(start[s])) return false;
      }
    return true;
  }

  const size_t inputs_, outputs_;
  std::span<const std::byte> weights_, places_, steps_;
};

}  // namespace

const sparse_encoding unit2_streams = {id, sum_order::from_bias, 2, encode, make_reader<reader>};

}  // namespace velt
