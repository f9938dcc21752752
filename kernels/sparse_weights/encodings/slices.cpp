#include "kernels/sparse_weights/encodings/slices.h"

#include "foundation/element.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t dense_slice_size = 64;              // in bytes
constexpr uint64_t map_alignment = 128;
constexpr uint64_t unused_map = ~uint64_t{0};        // map of an entry in which an input is missing

class reader : public weights_reader {
 public:
  reader(const slice_format& format, const buffer_reader& buffer, size_t input_count, size_t output_count)
      : format_(format), input_count_(input_count), output_count_(output_count),
        headers_(buffer.section_ptr(buffer.read_uint64(8), (output_count + format.outputs_per_group - 1) /
                                                               format.outputs_per_group * sizeof(slice_group_header))),
        fields_(buffer.section_from(buffer.read_uint64(16))),
        single_weight_lanes_(buffer.section_from(buffer.read_uint64(24))),
        shared_slot_maps_(buffer.section_between(buffer.read_uint64(32), buffer.read_uint64(40))),
        slot_areas_{buffer.section_between(buffer.read_uint64(40), buffer.read_uint64(48)),
                    buffer.section_between(buffer.read_uint64(48), buffer.read_uint64(8))} {
    is_valid = headers_;
  }

  bool find_next_panel(panel_position& position) const override {
    position.begin = position.end;
    position.outputs = {position.outputs.end,
                        std::min(position.outputs.end + format_.outputs_per_group, output_count_)};
    return for_each_slice(position, skip, skip, skip);
  }

  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    const size_t output_count = position.outputs.size();
    panel_position cursor = position;
    cursor.end = position.begin;
    // Reserves memory for the taps of each output. Single weights are counted, because they can all belong to the same
    // output. A dense or shared slice adds at most one weight to each output.
    const slice_group_header header = header_of(position);
    std::vector<size_t> max_taps(output_count, header.dense_count + header.shared_count * format_.inputs_per_slot());
    const auto count_single_weight = [&](size_t, size_t lane, const std::byte*) {
      return lane < output_count && ++max_taps[lane] > 0;
    };
    if (!for_each_slice(cursor, skip, count_single_weight, skip)) return false;

    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = 1;
    panel.taps.reset(max_taps, offset_scale);
    const auto add_dense_slice = [&](size_t input, const std::byte* values) {
      for (size_t lane = 0; lane < output_count; ++lane) panel.taps.add_tap(lane, input, load_value(values, lane));
      return input < input_count_;
    };
    const auto add_single_weight = [&](size_t input, size_t lane, const std::byte* values) {
      panel.taps.add_tap(lane, input, load_value(values, 0));
      return input < input_count_;
    };
    const auto add_shared_slice = [&](size_t input, const std::byte* values, const uint64_t* maps, size_t map_count) {
      for (size_t lane = 0; lane < std::min(output_count, 16 * map_count); ++lane)
        panel.taps.add_tap(lane, input, load_value(values, maps[lane / 16] >> lane % 16 * 4 & 15));
      return input < input_count_;
    };
    cursor.end = position.begin;
    return for_each_slice(cursor, add_dense_slice, add_single_weight, add_shared_slice);
  }

 private:
  enum cursor_field { field_bit, current_slot, second_current_slot, lane_word, map_offset };
  static constexpr auto skip = [](auto&&...) { return true; };

  float load_value(const std::byte* values, size_t i) const { return load_weight(values, i, format_.weight_size); }
  slice_group_header header_of(const panel_position& position) const {
    return load_unaligned<slice_group_header>(headers_, position.outputs.begin / format_.outputs_per_group);
  }

  // Returns a pointer to the first of `count` contiguous slices, which begin in slot `slot` and have `slice_size` bytes
  // each. Returns null if the slices aren't all inside the slot area.
  const std::byte* slot_data(size_t area_index, uint64_t slot, uint64_t count, uint64_t slice_size) const {
    const bool is_slot_in_area = slot <= slot_areas_[area_index].size() / format_.slot_size;
    return is_slot_in_area ? checked_ptr(slot_areas_[area_index], slot * format_.slot_size, count * slice_size)
                           : nullptr;
  }

  // Whether `count` more fields of `width` bits can be read from the section of fields.
  bool can_read_fields(const panel_position& position, uint64_t count, unsigned width) const {
    return width > 0 && width <= 32 && position.end[field_bit] + count * width <= fields_.size() * 8;
  }
  // Returns a pointer to the weights of dense slices or single weights, which are contiguous. Reads the distance from
  // the current slot to the first slot of these weights, and makes their last slot the current one. Returns null if the
  // buffer is invalid.
  const std::byte* locate_weights(panel_position& position, bit_reader& field_reader, uint64_t count, unsigned width,
                                  uint64_t slice_size) const {
    if (!can_read_fields(position, count + 1, width)) return nullptr;
    uint64_t& slot = position.end[current_slot];
    slot += field_reader.read_bits(width);
    const std::byte* const values = slot_data(0, slot, count, slice_size);
    slot += (count * slice_size + format_.slot_size - 1) / format_.slot_size - 1;
    return values;
  }

  template <class F>
  bool for_each_dense_slice(const slice_group_header& header, panel_position& position, bit_reader& field_reader,
                            F process_slice) const {
    const std::byte* const values =
        locate_weights(position, field_reader, header.dense_count, header.dense_field_width, dense_slice_size);
    size_t input = 0;
    for (uint32_t i = 0; values && i < header.dense_count; ++i)
      if (!process_slice(input += field_reader.read_bits(header.dense_field_width), values + i * dense_slice_size))
        return false;
    return values;
  }
  template <class F>
  bool for_each_single_weight(const slice_group_header& header, panel_position& position, bit_reader& field_reader,
                              F process_weight) const {
    const std::byte* const values =
        locate_weights(position, field_reader, header.single_count, header.single_field_width, format_.weight_size);
    const uint64_t lanes_per_word = 64 / format_.lane_index_bits,
                   word_count = (header.single_count + lanes_per_word - 1) / lanes_per_word;
    const std::byte* const lanes = checked_ptr(single_weight_lanes_, position.end[lane_word] * 8, word_count * 8);
    if (!values || !lanes) return false;
    position.end[lane_word] += word_count;
    size_t input = 0;
    for (uint32_t i = 0; i < header.single_count; ++i) {
      const auto byte = static_cast<size_t>(lanes[i * format_.lane_index_bits / 8]);
      const size_t lane = byte >> i * format_.lane_index_bits % 8 & (format_.outputs_per_group - 1);
      if (!process_weight(input += field_reader.read_bits(header.single_field_width), lane,
                          values + i * format_.weight_size))
        return false;
    }
    return true;
  }
  template <class F>
  bool for_each_shared_slice(const slice_group_header& header, panel_position& position, bit_reader& field_reader,
                             F process_slice) const {
    const unsigned width = header.shared_field_width;
    const std::byte* maps =
        checked_ptr(shared_slot_maps_, position.end[map_offset], header.shared_count * uint64_t{16});
    if (!maps || !can_read_fields(position, header.shared_count * (format_.inputs_per_slot() + 1), width)) return false;
    size_t slice_inputs[2] = {};
    for (uint32_t i = 0; i < header.shared_count; ++i, maps += 16) {
      for (size_t k = 0; k < format_.inputs_per_slot(); ++k) slice_inputs[k] += field_reader.read_bits(width);
      const auto slot_distance =
          static_cast<int64_t>(uint64_t{field_reader.read_bits(width)} << (64 - width)) >> (64 - width);
      uint64_t& slot = position.end[current_slot + i % 2];
      const std::byte* const values =
          slot_data(i % 2, slot -= static_cast<uint64_t>(slot_distance), 1, format_.slot_size);
      if (!values) return false;
      uint64_t map[2];
      std::memcpy(map, maps, sizeof map);
      if (format_.inputs_per_slot() == 1) {
        if (!process_slice(slice_inputs[0], values, map, 2)) return false;
        continue;
      }
      for (size_t k = 0; k < 2; ++k)
        if (map[k] != unused_map && !process_slice(slice_inputs[k], values + k * format_.slot_size / 2, map + k, 1))
          return false;
    }
    position.end[map_offset] += align_up<uint64_t>(header.shared_count * uint64_t{16}, map_alignment);
    return true;
  }

  // Iterates over all slices of a group. Calls process_dense_slice(input, values), process_single_weight(input, lane,
  // value) or process_shared_slice(input, values, maps, map_count), until one of these functions returns false. Moves
  // position.end to the end of the group.
  template <class Dense, class Single, class Shared>
  bool for_each_slice(panel_position& position, Dense process_dense_slice, Single process_single_weight,
                      Shared process_shared_slice) const {
    const slice_group_header header = header_of(position);
    bit_reader field_reader(fields_, position.end[field_bit]);
    if ((header.dense_count > 0 && !for_each_dense_slice(header, position, field_reader, process_dense_slice)) ||
        (header.single_count > 0 && !for_each_single_weight(header, position, field_reader, process_single_weight)) ||
        (header.shared_count > 0 && !for_each_shared_slice(header, position, field_reader, process_shared_slice)))
      return false;
    position.end[field_bit] = field_reader.position();
    return true;
  }

  const slice_format& format_;
  const size_t input_count_, output_count_;
  const std::byte* headers_;
  std::span<const std::byte> fields_, single_weight_lanes_, shared_slot_maps_, slot_areas_[2];
};

}  // namespace

template <const slice_format& format>
std::unique_ptr<weights_reader> read_slices(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  return std::make_unique<reader>(format, buffer, input_count, output_count);
}
template std::unique_ptr<weights_reader> read_slices<fp32_slices>(const buffer_reader&, size_t, size_t);
template std::unique_ptr<weights_reader> read_slices<fp16_slices>(const buffer_reader&, size_t, size_t);

}  // namespace velt
