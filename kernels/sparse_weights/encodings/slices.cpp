#include "kernels/sparse_weights/encodings/slices.h"

#include "foundation/element.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t slice_bytes = 64;                   // of a whole one
constexpr uint64_t map_alignment = 128;
constexpr uint64_t no_slots = ~uint64_t{0};          // the map of an input that is missing

class reader : public weights_reader {
 public:
  reader(const slice_format& f, const block_reader& block, size_t inputs, size_t outputs)
      : f_(f), inputs_(inputs), outputs_(outputs),
        records_(block.section(block.long_word(8), (outputs + f.outputs - 1) / f.outputs * sizeof(slice_record))),
        fields_(block.section_from(block.long_word(16))), lanes_(block.section_from(block.long_word(24))),
        maps_(block.section_between(block.long_word(32), block.long_word(40))),
        areas_{block.section_between(block.long_word(40), block.long_word(48)),
               block.section_between(block.long_word(48), block.long_word(8))} {
    is_sound = records_;
  }

  bool find_next(part_place& place) const override {
    place.begin = place.end;
    place.outputs = {place.outputs.end, std::min(place.outputs.end + f_.outputs, outputs_)};
    return walk(place, pass, pass, pass);
  }

  bool read(const part_place& place, weights_part& part, size_t scale) const override {
    const size_t count = place.outputs.end - place.outputs.begin;
    part_place at = place;
    at.end = place.begin;
    // Single weights may all belong to one output, all others come to each of them.
    const slice_record record = record_of(place);
    std::vector<size_t> room(count, record.whole + record.shared * f_.shared_inputs());
    const auto count_single = [&](size_t, size_t lane, const std::byte*) { return lane < count && ++room[lane] > 0; };
    if (!walk(at, pass, count_single, pass)) return false;

    part.content = weights_part::in_taps;
    part.lists = 1;
    part.taps.begin(room, scale);
    const auto add_whole = [&](size_t input, const std::byte* values) {
      for (size_t lane = 0; lane < count; ++lane) part.taps.add(lane, input, value(values, lane));
      return input < inputs_;
    };
    const auto add_single = [&](size_t input, size_t lane, const std::byte* values) {
      part.taps.add(lane, input, value(values, 0));
      return input < inputs_;
    };
    const auto add_shared = [&](size_t input, const std::byte* values, const uint64_t* maps, size_t words) {
      for (size_t lane = 0; lane < std::min(count, 16 * words); ++lane)
        part.taps.add(lane, input, value(values, maps[lane / 16] >> lane % 16 * 4 & 15));
      return input < inputs_;
    };
    at.end = place.begin;
    return walk(at, add_whole, add_single, add_shared);
  }

 private:
  enum cursor { field_bit, slots_read, other_slots_read, lane_word, map_byte };
  static constexpr auto pass = [](auto&&...) { return true; };

  float value(const std::byte* values, size_t i) const { return weight_at(values, i, f_.value_bytes); }
  slice_record record_of(const part_place& place) const {
    return value_at<slice_record>(records_, place.outputs.begin / f_.outputs);
  }

  // `count` neighbours of `bytes` each in an area, from a slot on; null when it ends before.
  const std::byte* slots(size_t area, uint64_t slot, uint64_t count, uint64_t bytes) const {
    const bool begins_there = slot <= areas_[area].size() / f_.slot_bytes;
    return begins_there ? bytes_at(areas_[area], slot * f_.slot_bytes, count * bytes) : nullptr;
  }

  // Whether there are so many fields behind the begin of a group.
  bool has_fields(const part_place& place, uint64_t count, unsigned width) const {
    return width > 0 && width <= 32 && place.end[field_bit] + count * width <= fields_.size() * 8;
  }
  // Whole slices and single weights follow each other from one slot on, which is the current one afterwards.
  const std::byte* take_slots(part_place& place, bit_reader& fields, uint64_t count, unsigned width,
                              uint64_t bytes) const {
    if (!has_fields(place, count + 1, width)) return nullptr;
    uint64_t& slot = place.end[slots_read];
    slot += fields.take(width);
    const std::byte* const values = slots(0, slot, count, bytes);
    slot += (count * bytes + f_.slot_bytes - 1) / f_.slot_bytes - 1;
    return values;
  }

  template <class F> bool walk_whole(const slice_record& r, part_place& place, bit_reader& fields, F whole) const {
    const std::byte* const values = take_slots(place, fields, r.whole, r.whole_width, slice_bytes);
    size_t input = 0;
    for (uint32_t i = 0; values && i < r.whole; ++i)
      if (!whole(input += fields.take(r.whole_width), values + i * slice_bytes)) return false;
    return values;
  }
  template <class F> bool walk_singles(const slice_record& r, part_place& place, bit_reader& fields, F single) const {
    const std::byte* const values = take_slots(place, fields, r.singles, r.single_width, f_.value_bytes);
    const uint64_t in_word = 64 / f_.lane_bits, words = (r.singles + in_word - 1) / in_word;
    const std::byte* const lanes = bytes_at(lanes_, place.end[lane_word] * 8, words * 8);
    if (!values || !lanes) return false;
    place.end[lane_word] += words;
    size_t input = 0;
    for (uint32_t i = 0; i < r.singles; ++i) {
      const auto byte = static_cast<size_t>(lanes[i * f_.lane_bits / 8]);
      const size_t lane = byte >> i * f_.lane_bits % 8 & (f_.outputs - 1);
      if (!single(input += fields.take(r.single_width), lane, values + i * f_.value_bytes)) return false;
    }
    return true;
  }
  template <class F> bool walk_shared(const slice_record& r, part_place& place, bit_reader& fields, F shared) const {
    const unsigned width = r.shared_width;
    const std::byte* maps = bytes_at(maps_, place.end[map_byte], r.shared * uint64_t{16});
    if (!maps || !has_fields(place, r.shared * (f_.shared_inputs() + 1), width)) return false;
    size_t input[2] = {};
    for (uint32_t i = 0; i < r.shared; ++i, maps += 16) {
      for (size_t k = 0; k < f_.shared_inputs(); ++k) input[k] += fields.take(width);
      const auto back = static_cast<int64_t>(uint64_t{fields.take(width)} << (64 - width)) >> (64 - width);
      uint64_t& slot = place.end[slots_read + i % 2];
      const std::byte* const values = slots(i % 2, slot -= static_cast<uint64_t>(back), 1, f_.slot_bytes);
      if (!values) return false;
      uint64_t map[2];
      std::memcpy(map, maps, sizeof map);
      if (f_.shared_inputs() == 1) {
        if (!shared(input[0], values, map, 2)) return false;
        continue;
      }
      for (size_t k = 0; k < 2; ++k)
        if (map[k] != no_slots && !shared(input[k], values + k * f_.slot_bytes / 2, map + k, 1)) return false;
    }
    place.end[map_byte] += align_up<uint64_t>(r.shared * uint64_t{16}, map_alignment);
    return true;
  }

  // Calls whole(input, values), single(input, lane, value) and shared(input, values, maps, words) for all of a group,
  // until one answers false. The cursors at the end of `place` move on.
  template <class Whole, class Single, class Shared>
  bool walk(part_place& place, Whole whole, Single single, Shared shared) const {
    const slice_record r = record_of(place);
    bit_reader fields(fields_, place.end[field_bit]);
    if ((r.whole > 0 && !walk_whole(r, place, fields, whole)) ||
        (r.singles > 0 && !walk_singles(r, place, fields, single)) ||
        (r.shared > 0 && !walk_shared(r, place, fields, shared)))
      return false;
    place.end[field_bit] = fields.position();
    return true;
  }

  const slice_format& f_;
  const size_t inputs_, outputs_;
  const std::byte* records_;
  std::span<const std::byte> fields_, lanes_, maps_, areas_[2];
};

}  // namespace

template <const slice_format& f>
std::unique_ptr<weights_reader> read_slices(const block_reader& block, size_t inputs, size_t outputs) {
  return std::make_unique<reader>(f, block, inputs, outputs);
}
template std::unique_ptr<weights_reader> read_slices<float_slices>(const block_reader&, size_t, size_t);
template std::unique_ptr<weights_reader> read_slices<half_slices>(const block_reader&, size_t, size_t);

}  // namespace velt
