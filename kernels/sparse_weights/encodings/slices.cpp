#include "kernels/sparse_weights/encodings/slices.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "kernels/quantization/codes.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t dense_slice_size = 64;              // in bytes

// --- Visitors ---------------------------------------------------------------------------------------

// The reader passes all slices of a group to one of these visitors. Their functions return false if a slice is invalid.
// `lane` is the index of an output in the group.

struct ignoring_visitor {
  bool visit_dense_slice(size_t, const std::byte*) const { return true; }
  bool visit_single_weight(size_t, size_t, const std::byte*) const { return true; }
  bool visit_shared_slice(size_t, const std::byte*, const std::byte*) const { return true; }
};

// Counts the single weights of each output.
struct single_weight_counter : ignoring_visitor {
  explicit single_weight_counter(size_t output_count) : counts(output_count) {}

  bool visit_single_weight(size_t, size_t lane, const std::byte*) {
    if (lane >= counts.size()) return false;
    ++counts[lane];
    return true;
  }

  call_vector<size_t> counts;
};

// Adds the weights to lists of taps, one list for each output.
struct tap_writer {
  tap_lists& taps;
  size_t input_count, output_count;                  // inputs of the layer; outputs in the group
  size_t weight_size;                                // in bytes

  bool visit_dense_slice(size_t input, const std::byte* weights) {
    if (input >= input_count) return false;
    for (size_t lane = 0; lane < output_count; ++lane)
      taps.add_tap(lane, input, load_weight(weights, lane, weight_size));
    return true;
  }
  bool visit_single_weight(size_t input, size_t lane, const std::byte* weight) {
    if (input >= input_count) return false;
    taps.add_tap(lane, input, load_weight(weight, 0, weight_size));
    return true;
  }
  // `map` selects the weight of each output from the section of a slot.
  bool visit_shared_slice(size_t input, const std::byte* section, const std::byte* map) {
    if (input >= input_count) return false;
    for (size_t lane = 0; lane < output_count; ++lane)
      taps.add_tap(lane, input, load_weight(section, read_code(map, map_index_bits, lane), weight_size));
    return true;
  }
};

// --- The reader -------------------------------------------------------------------------------------

class reader : public weights_reader {
 public:
  // Locates the sections of a buffer with encoded weights. The header of the buffer contains their offsets, in fields
  // such as `group_headers_field`. Outputs are encoded in groups. The sections contain:
  // - a header for each group,
  // - the distances between the inputs of successive weights,
  // - for weights that are stored separately, their outputs (`single_weight_lanes_`),
  // - for weights that share a slot, the maps that assign them to outputs,
  // - two areas of slots with the weights themselves.
  //
  // Some sections end where another one begins. Invalid offsets lead to empty sections, which are detected when weights
  // are read.
  reader(const slice_format& format, const buffer_reader& buffer, size_t input_count, size_t output_count)
      : format_(format), input_count_(input_count), output_count_(output_count) {
    const size_t group_count = (output_count + format.outputs_per_group - 1) / format.outputs_per_group;
    const uint64_t group_headers = buffer.read_uint64(group_headers_field),
                   maps = buffer.read_uint64(shared_maps_field), first_area = buffer.read_uint64(first_area_field),
                   second_area = buffer.read_uint64(second_area_field);
    group_headers_ = buffer.section_ptr(group_headers, group_count * sizeof(slice_group_header));
    distances_ = buffer.section_from(buffer.read_uint64(distances_field));
    single_weight_lanes_ = buffer.section_from(buffer.read_uint64(single_lanes_field));
    shared_slice_maps_ = buffer.section_between(maps, first_area);
    slot_areas_[0] = buffer.section_between(first_area, second_area);
    slot_areas_[1] = buffer.section_between(second_area, group_headers);
    is_valid = group_headers_ != nullptr;
  }

  bool find_next_panel(panel_position& position) const override {
    const size_t first_output = position.outputs.end;
    position.begin = position.end;
    position.outputs = {first_output, std::min(first_output + format_.outputs_per_group, output_count_)};
    ignoring_visitor visitor;
    return visit_slices(position, visitor);
  }

  // Decodes the weights of a group of outputs. Stores them in `panel` as taps, which consist of a weight and the offset
  // of its input: the index of the input, multiplied by `offset_scale`. The weights are stored in slices, each of which
  // has weights for one input. All slices are visited twice: first to count the single weights of each output, then to
  // store all weights.
  bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const override {
    const size_t output_count = position.outputs.size();
    panel_position cursor = position;
    cursor.end = position.begin;                     // `visit_slices` reads from cursor.end on, and moves it
    single_weight_counter counter(output_count);
    if (!visit_slices(cursor, counter)) return false;

    // Reserves memory for the taps of each output. Single weights are counted, because they can all belong to the same
    // output. A dense or shared slice adds at most one weight to each output.
    const slice_group_header header = header_of(position);
    const size_t max_slices = header.dense_count + header.shared_count * format_.inputs_per_slot();
    call_vector<size_t> max_taps = std::move(counter.counts);
    for (size_t& count : max_taps) count += max_slices;
    panel.format = weight_panel::as_taps;
    panel.partial_sums_per_output = 1;
    panel.taps.reset(max_taps, offset_scale);

    cursor.end = position.begin;                     // back to the first slice
    tap_writer writer = {.taps = panel.taps,
                         .input_count = input_count_,
                         .output_count = output_count,
                         .weight_size = format_.weight_size};
    return visit_slices(cursor, writer);
  }

 private:
  // Positions in the sections of the buffer: in the distances (in bits), in `single_weight_lanes_` (in 64-bit words),
  // in the maps (in bytes), and the current slot of both areas.
  enum position_field { distance_bit, lane_word, map_offset, first_area_slot, second_area_slot };

  slice_group_header header_of(const panel_position& position) const {
    return load_unaligned<slice_group_header>(group_headers_, position.outputs.begin / format_.outputs_per_group);
  }

  // Passes all slices of a group to `visitor`, until one of its functions returns false. Moves position.end from the
  // start to the end of the group. Returns false if the buffer is invalid.
  template <class Visitor> bool visit_slices(panel_position& position, Visitor& visitor) const {
    const slice_group_header header = header_of(position);
    bit_reader distances(distances_, position.end[distance_bit]);
    if (header.dense_count > 0 && !visit_dense_slices(header, position, distances, visitor)) return false;
    if (header.single_count > 0 && !visit_single_weights(header, position, distances, visitor)) return false;
    if (header.shared_count > 0 && !visit_shared_slices(header, position, distances, visitor)) return false;
    position.end[distance_bit] = distances.position();
    return true;
  }

  // Calls visitor.visit_dense_slice(input, weights) for each dense slice of a group of 16 or 32 outputs. A slice
  // consists of the weights that these outputs have for one input. In a dense slice, zeros are stored, too, so all
  // dense slices take 64 bytes. For each slice, `distances` has the distance from the input of the previous one: 3, 2
  // and 4 stand for inputs 3, 5 and 9. `position` tells where the weights are in the buffer, and moves to the end of
  // the dense slices. Returns false if the buffer is invalid, or if the visitor returns false.
  template <class Visitor>
  bool visit_dense_slices(const slice_group_header& header, panel_position& position, bit_reader& distances,
                          Visitor& visitor) const {
    const unsigned width = header.dense_distance_width;
    const std::byte* weights = locate_weights(position, distances, header.dense_count, width, dense_slice_size);
    if (!weights) return false;
    size_t input = 0;
    for (uint32_t i = 0; i < header.dense_count; ++i) {
      input += distances.read_bits(width);
      if (!visitor.visit_dense_slice(input, weights)) return false;
      weights += dense_slice_size;
    }
    return true;
  }

  // Calls visitor.visit_single_weight(input, lane, weight) for each weight of a group of outputs that is stored
  // separately. `lane` is the index of the weight's output in the group. The buffer has the distance of each weight's
  // input from that of the previous weight, and the lanes in 4 or 8 bits each, packed into 64-bit words. `position`
  // tells where these data are in the buffer, and moves to their end. Returns false if the buffer is invalid, or if the
  // visitor returns false.
  template <class Visitor>
  bool visit_single_weights(const slice_group_header& header, panel_position& position, bit_reader& distances,
                            Visitor& visitor) const {
    const unsigned width = header.single_distance_width, lane_bits = static_cast<unsigned>(format_.lane_index_bits);
    const std::byte* weight = locate_weights(position, distances, header.single_count, width, format_.weight_size);
    const uint64_t lanes_per_word = 64 / lane_bits,
                   word_count = (header.single_count + lanes_per_word - 1) / lanes_per_word;
    const std::byte* const lanes = checked_ptr(single_weight_lanes_, position.end[lane_word] * 8, word_count * 8);
    if (!weight || !lanes) return false;
    position.end[lane_word] += word_count;
    size_t input = 0;
    for (uint32_t i = 0; i < header.single_count; ++i) {
      input += distances.read_bits(width);
      // Lanes of 8 bits could exceed the 32 outputs of a group.
      const size_t lane = read_code(lanes, lane_bits, i) % format_.outputs_per_group;
      if (!visitor.visit_single_weight(input, lane, weight)) return false;
      weight += format_.weight_size;
    }
    return true;
  }

  // Passes the shared slices of a group of outputs to `visitor`. A slice consists of the weights that the group has for
  // one input. Slices with few nonzero weights share slots. A slot has one or two sections of 16 weights, and each
  // section is for another input. Returns false if the buffer is invalid, or if the visitor returns false.
  //
  // The slices are stored in entries. An entry has the slices of one or two inputs, whose weights are in the same slot.
  // It consists of:
  // - the distance of each input from the corresponding input of the previous entry,
  // - the distance back from the previous slot to the slot of this entry, which may be negative,
  // - maps, which have a 4-bit index for each output that selects its weight from the slot.
  //
  // There are two areas of slots, which entries use by turns. `position.end` has the current slot of each area, and the
  // offset of the maps.
  template <class Visitor>
  bool visit_shared_slices(const slice_group_header& header, panel_position& position, bit_reader& distances,
                           Visitor& visitor) const {
    const unsigned width = header.shared_distance_width;
    const size_t inputs_per_slot = format_.inputs_per_slot();
    const uint64_t size_of_all_maps = header.shared_count * uint64_t{maps_size};
    const std::byte* maps = checked_ptr(shared_slice_maps_, position.end[map_offset], size_of_all_maps);
    if (!maps || !can_read_distances(position, header.shared_count * (inputs_per_slot + 1), width)) return false;
    size_t inputs[2] = {};
    for (uint32_t i = 0; i < header.shared_count; ++i) {
      for (size_t k = 0; k < inputs_per_slot; ++k) inputs[k] += distances.read_bits(width);
      const size_t area_index = i % 2;
      uint64_t& slot = position.end[first_area_slot + area_index];
      slot -= sign_extend(distances.read_bits(width), width);
      const std::byte* const weights = locate_slots(area_index, slot, format_.slot_size);
      if (!weights || !visit_entry(inputs, weights, maps, visitor)) return false;
      maps += maps_size;
    }
    position.end[map_offset] += align_up<uint64_t>(size_of_all_maps, maps_alignment);
    return true;
  }

  // Passes the slices of an entry to `visitor`. With two inputs, the slot and the maps have a half for each input.
  template <class Visitor>
  bool visit_entry(const size_t* inputs, const std::byte* slot, const std::byte* maps, Visitor& visitor) const {
    if (format_.inputs_per_slot() == 1) return visitor.visit_shared_slice(inputs[0], slot, maps);
    const std::byte *const second_section = slot + format_.slot_size / 2, *const second_map = maps + maps_size / 2;
    const bool has_first_slice = load_unaligned<uint64_t>(maps) != unused_map,
               has_second_slice = load_unaligned<uint64_t>(second_map) != unused_map;
    if (has_first_slice && !visitor.visit_shared_slice(inputs[0], slot, maps)) return false;
    return !has_second_slice || visitor.visit_shared_slice(inputs[1], second_section, second_map);
  }

  // Returns a signed integer of `width` bits as 64-bit integer.
  static uint64_t sign_extend(uint32_t value, unsigned width) {
    const unsigned unused_bits = 64 - width;
    return static_cast<uint64_t>(static_cast<int64_t>(uint64_t{value} << unused_bits) >> unused_bits);
  }

  // Whether `count` more distances of `width` bits can be read.
  bool can_read_distances(const panel_position& position, uint64_t count, unsigned width) const {
    return width > 0 && width <= 32 && position.end[distance_bit] + count * width <= distances_.size() * 8;
  }

  // Returns a pointer to the weights of dense slices or single weights, which are contiguous. Reads the distance from
  // the current slot to the first slot of these weights, and makes their last slot the current one. Returns null if the
  // buffer is invalid, or has no distances for all `count` slices.
  const std::byte* locate_weights(panel_position& position, bit_reader& distances, uint64_t count, unsigned width,
                                  uint64_t slice_size) const {
    if (!can_read_distances(position, count + 1, width)) return nullptr;
    uint64_t& slot = position.end[first_area_slot];
    slot += distances.read_bits(width);
    const std::byte* const weights = locate_slots(0, slot, count * slice_size);
    const uint64_t slot_count = (count * slice_size + format_.slot_size - 1) / format_.slot_size;
    slot += slot_count - 1;
    return weights;
  }

  // Returns a pointer to `size` bytes that begin in slot `slot` of an area. Returns null if these bytes aren't all
  // inside the area.
  const std::byte* locate_slots(size_t area_index, uint64_t slot, uint64_t size) const {
    const std::span<const std::byte> area = slot_areas_[area_index];
    const bool is_slot_in_area = slot <= area.size() / format_.slot_size;
    return is_slot_in_area ? checked_ptr(area, slot * format_.slot_size, size) : nullptr;
  }

  const slice_format& format_;
  const size_t input_count_, output_count_;
  const std::byte* group_headers_;
  std::span<const std::byte> distances_, single_weight_lanes_, shared_slice_maps_, slot_areas_[2];
};

}  // namespace

template <const slice_format& format>
std::unique_ptr<weights_reader> read_slices(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  return std::make_unique<reader>(format, buffer, input_count, output_count);
}
template std::unique_ptr<weights_reader> read_slices<fp32_slices>(const buffer_reader&, size_t, size_t);
template std::unique_ptr<weights_reader> read_slices<fp16_slices>(const buffer_reader&, size_t, size_t);

}  // namespace velt
