// Encodes sparse weights in the slice formats, which slices.h describes.
#include "foundation/message.h"
#include "kernels/quantization/codes.h"
#include "kernels/sparse_weights/encodings/slices.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

namespace velt {
namespace {

constexpr size_t max_shared_distance = 255;          // maximum distance between the inputs of successive shared slices
constexpr size_t no_input = ~size_t{0};              // stands for a missing input of an entry

// --- Slots ------------------------------------------------------------------------------------------

// A sequence of slots, which store the weights of slices. A slot has a section for each of `InputsPerSlot` inputs, and
// several slices can share a section. Slices can only be added to the last 128 slots.
template <size_t InputsPerSlot> class slot_area {
 public:
  using slice_sizes = std::array<uint8_t, InputsPerSlot>;    // a number of weights for each section

  size_t slot_count() const { return slot_count_; }
  size_t current_slot() const { return current_slot_; }
  // Returns how many weights each section of a slot has. The slot must be one of the last 128.
  slice_sizes& used_sizes(size_t slot) { return used_sizes_[slot_count_ - slot]; }
  const slice_sizes& used_sizes(size_t slot) const { return used_sizes_[slot_count_ - slot]; }

  // Makes a slot the current one, because an entry refers to it.
  void select_slot(size_t slot) {
    current_slot_ = slot;
    if (slot + 1 == slot_count_) is_last_slot_used_ = true;
  }

  // Appends `new_slots` slots that aren't shared, and returns the index of the first one. Reuses the last slot if it is
  // empty. The last new slot becomes the current one.
  size_t append_full_slots(size_t new_slots) {
    const bool is_last_slot_empty = used_sizes_[1] == slice_sizes{} && !is_last_slot_used_;
    const size_t first_slot = is_last_slot_empty ? slot_count_ - 1 : slot_count_;
    slot_count_ = first_slot + new_slots;
    current_slot_ = slot_count_ - 1;
    is_last_slot_used_ = false;
    const size_t kept_slots = new_slots < max_open_slots ? max_open_slots - new_slots : 0;
    std::copy_backward(used_sizes_ + 1, used_sizes_ + 1 + kept_slots, std::end(used_sizes_));
    for (slice_sizes& sizes : std::span(used_sizes_ + 1, max_open_slots - kept_slots)) sizes.fill(shared_slot_size);
    return first_slot;
  }
  // Appends an empty slot, and returns its index.
  size_t append_shared_slot() {
    std::copy_backward(used_sizes_, used_sizes_ + max_open_slots, std::end(used_sizes_));
    used_sizes_[0] = {};
    return slot_count_++;
  }

  // Returns the index of a slot that has enough space for a slice in each section. `sizes` has the number of weights of
  // each slice, or 0 if there is no slice for the section. Prefers slots whose distance from the current slot fits into
  // `width` bits. Returns nullopt if a new slot is needed.
  std::optional<size_t> find_slot(const slice_sizes& sizes, unsigned width) const {
    for (size_t max_distance = size_t{1} << (width - 1); max_distance <= max_open_slots; max_distance *= 2) {
      const search_result result = search_slots(sizes, max_distance);
      if (result.slot || result.needs_new_slot) return result.slot;
    }
    return std::nullopt;
  }

 private:
  static constexpr size_t max_open_slots = 128;      // number of slots to which slices can be added

  struct search_result {
    std::optional<size_t> slot;
    bool needs_new_slot = false;                     // whether to append a new slot if `slot` is nullopt, instead of
                                                     // searching at larger distances
  };
  // Searches for a slot in which the slices of an entry can be stored. A slot is a piece of memory with one or two
  // sections of 16 weights. `sizes` has the number of new weights for each section. Returns the emptiest slot with
  // enough space, among those that are at most `max_distance` slots away from the current one. Only the last
  // `max_open_slots` slots can be used.
  //
  // The search ends at a slot that the slices would fill completely. It returns the best slot before that one, or tells
  // to append a new slot if there is none. Readers would accept any slot with enough space, but another choice would
  // encode the same weights to other bytes.
  search_result search_slots(const slice_sizes& sizes, size_t max_distance) const {
    const size_t first_near_slot = current_slot_ + 1 > max_distance ? current_slot_ + 1 - max_distance : 0,
                 first_open_slot = slot_count_ > max_open_slots ? slot_count_ - max_open_slots : 0;
    const size_t begin = std::max({first_near_slot, first_open_slot, size_t{1}}),  // slot 0 is never shared
        end = std::min(current_slot_ + max_distance + 1, slot_count_);
    std::optional<size_t> best_slot;
    size_t best_size = 0;
    for (size_t slot = begin; slot < end; ++slot) {
      const slot_space space = check_space(sizes, used_sizes(slot));
      if (space == slot_space::exact) return {.slot = best_slot, .needs_new_slot = true};
      if (space == slot_space::too_small) continue;
      const size_t size = total_size(used_sizes(slot));
      if (best_slot && size >= best_size) continue;
      best_slot = slot;
      best_size = size;
    }
    return {.slot = best_slot};
  }

  enum class slot_space { too_small, exact, sufficient };
  // Tells whether slices fit into a slot. A section has space for 15 weights of several slices, or for a single slice
  // of 16 weights.
  static slot_space check_space(const slice_sizes& sizes, const slice_sizes& used_sizes) {
    bool fits = true, fills_all_sections = true;
    for (size_t k = 0; k < InputsPerSlot; ++k) {
      const size_t new_size = size_t{sizes[k]} + used_sizes[k];
      if (sizes[k] == 0 && new_size == shared_slot_size) return slot_space::too_small;
      const bool is_full_slice = sizes[k] == shared_slot_size && new_size == shared_slot_size;
      if (!is_full_slice && new_size != shared_slot_size - 1) fills_all_sections = false;
      if (!is_full_slice && new_size >= shared_slot_size) fits = false;
    }
    if (fills_all_sections) return slot_space::exact;
    return fits ? slot_space::sufficient : slot_space::too_small;
  }
  static size_t total_size(const slice_sizes& sizes) {
    size_t total = 0;
    for (const size_t size : sizes) total += size;
    return total;
  }

  size_t slot_count_ = 1, current_slot_ = 0;
  slice_sizes used_sizes_[max_open_slots + 1]{};     // used_sizes_[k] is for slot `slot_count_ - k`; used_sizes_[0] is
                                                     // for the next new slot, and always 0
  bool is_last_slot_used_ = false;                   // whether an entry refers to the last slot, even without weights
};

// --- Choice of the form -----------------------------------------------------------------------------

enum class slice_form { dense, single, shared };
enum class allowed_forms { all, dense_and_shared };  // the forms that an encoding has

// The forms in which slices are stored, depending on the number of nonzero weights.
struct form_choice {
  static constexpr size_t min_some_weights = 3;
  slice_form few_weights = slice_form::single;       // for slices with 1 or 2 nonzero weights
  slice_form some_weights = slice_form::shared;      // for slices with more nonzero weights
  slice_form many_weights = slice_form::dense;       // for slices with at least slice_format::min_dense_weights

  slice_form select_form(size_t weight_count, size_t min_dense_weights) const {
    if (weight_count < min_some_weights) return few_weights;
    return weight_count < min_dense_weights ? some_weights : many_weights;
  }
  void replace(slice_form old_form, slice_form new_form) {
    for (slice_form* form : {&few_weights, &some_weights, &many_weights})
      if (*form == old_form) *form = new_form;
  }
};

// Chooses the forms in which the fp32 weights of a group of outputs are stored. A slice consists of the weights that
// the group has for one input. `weight_counts` has the number of nonzero weights of each slice. By default, a slice
// with 1 or 2 nonzero weights is stored as single weights, a slice with 14 or more as a dense slice, and all others as
// shared slices.
//
// If only a few slices would have a form, they get another form instead. With 40 single weights, 10 shared slices and 2
// dense slices, the dense slices become shared ones first, and then all 12 shared slices are stored as single weights.
// Other limits would be valid, too, but encode the same weights to other bytes.
form_choice choose_forms(const std::vector<size_t>& weight_counts) {
  size_t single_weights = 0, shared_slices = 0, dense_slices = 0;
  for (const size_t count : weight_counts) {
    if (count < form_choice::min_some_weights) single_weights += count;
    else if (count < fp32_slices.min_dense_weights) ++shared_slices;
    else ++dense_slices;
  }
  constexpr size_t max_few = 31;                     // up to this number, a form is rare
  const auto are_few = [](size_t count) { return count >= 1 && count <= max_few; };

  // If one of the forms for slices is rare, the more frequent one replaces it.
  form_choice forms;
  if (are_few(dense_slices) && shared_slices >= dense_slices) {
    forms.replace(slice_form::dense, slice_form::shared);
    shared_slices += dense_slices;
    dense_slices = 0;
  } else if (are_few(shared_slices) && shared_slices < dense_slices) {
    forms.replace(slice_form::shared, slice_form::dense);
    dense_slices += shared_slices;
    shared_slices = 0;
  }
  // Many single weights replace rare slices. Few single weights are stored like the slices if there are more slices
  // than single weights. Otherwise, they replace shared slices, but never dense ones.
  if (single_weights == 0) return forms;
  if (single_weights > max_few) {
    if (are_few(dense_slices)) forms.replace(slice_form::dense, slice_form::single);
    if (are_few(shared_slices)) forms.replace(slice_form::shared, slice_form::single);
  } else if (shared_slices > single_weights) {
    forms.replace(slice_form::single, slice_form::shared);
  } else if (shared_slices > 0) {
    forms.replace(slice_form::shared, slice_form::single);
  } else if (dense_slices > single_weights) {
    forms.replace(slice_form::single, slice_form::dense);
  }
  return forms;
}

// --- The encoder ------------------------------------------------------------------------------------

// Encodes weights of type T in a slice format.
template <class T, const slice_format& format> class encoder {
  static constexpr size_t inputs_per_slot = format.inputs_per_slot(), weights_per_slot = format.slot_size / sizeof(T);

 public:
  encoder(const dense_weights& weights, allowed_forms forms)
      : dense_weights_(weights), allowed_forms_(forms), slice_weight_counts_(weights.input_count) {}

  // Encodes the weights of a group of 16 or 32 adjacent outputs. Returns false if the inputs of successive slices are
  // too far apart. A slice consists of the weights that the group has for one input. Depending on the number of its
  // nonzero weights, it is stored in one of three forms:
  // - dense: all weights, including zeros
  // - single: each nonzero weight separately
  // - shared: the nonzero weights, in a slot of memory that several slices share
  bool add_group(range outputs) {
    read_weights(outputs);
    const form_choice forms = choose_forms_of_group();
    const std::vector<size_t> dense_inputs = find_inputs(forms, slice_form::dense),
                              single_inputs = find_inputs(forms, slice_form::single),
                              shared_inputs = find_inputs(forms, slice_form::shared);
    slice_group_header header;  // the number of slices in each form, and the widths of their distances
    // The reader expects the forms in this order.
    if (!dense_inputs.empty() && !add_dense_slices(dense_inputs, header)) return false;
    if (!single_inputs.empty() && !add_single_weights(single_inputs, header)) return false;
    if (!shared_inputs.empty()) shared_slice_encoder(*this).add_shared_slices(shared_inputs, header);
    headers_.push_back(header);
    return true;
  }

  // Writes the encoded weights to a buffer, which consists of a header and sections. The header has the offset of each
  // section, in fields such as `distances_field`. Returns false if this fails. Logs an error if the buffer isn't
  // smaller than the dense weights.
  bool write_buffer(uint32_t id, const encode_request& request) {
    std::vector<uint32_t> distances = distances_.finish();
    const bool is_last_word_incomplete = distances_size_ % 32 != 0;
    // The format has this word twice. Readers don't need the copy.
    if (is_last_word_incomplete) distances.push_back(distances.back());
    // The last slots may contain fewer weights than they have space for.
    for (size_t i = 0; i < 2; ++i) slots_[i].resize(slot_areas_[i].slot_count() * weights_per_slot);
    constexpr size_t header_size = 128, slot_alignment = 128, group_header_alignment = 16384;
    buffer_writer buffer(header_size);
    buffer.set_field(shared_maps_field, buffer.add_section(shared_slice_maps_));
    buffer.set_field(first_area_field, buffer.add_section(slots_[0]));
    buffer.set_field(second_area_field, buffer.add_section(slots_[1], slot_alignment));
    buffer.set_field(group_headers_field, buffer.add_section(headers_, group_header_alignment));
    buffer.set_field(distances_field, buffer.add_section(distances));
    buffer.set_field(single_lanes_field, buffer.add_section(single_weight_lanes_, sizeof(uint64_t)));
    const uint64_t dense_size = dense_weights_.input_count * dense_weights_.output_count * sizeof(T);
    if (!write_encoded_weights(buffer, id, dense_weights_, request, dense_size)) return false;
    log_statistics(request);
    return true;
  }

 private:
  T weight(size_t output, size_t input) const { return weights_[output * dense_weights_.input_count + input]; }

  // Copies the weights of a group, and counts the nonzero weights of each slice.
  void read_weights(range outputs) {
    output_count_ = outputs.size();
    weights_.assign(format.outputs_per_group * dense_weights_.input_count, T{});
    dense_weights_.copy_weights(outputs, weights_.data());
    for (size_t input = 0; input < dense_weights_.input_count; ++input) {
      size_t nonzero_count = 0;
      for (size_t output = 0; output < output_count_; ++output)
        if (is_nonzero(weight(output, input))) ++nonzero_count;
      slice_weight_counts_[input] = nonzero_count;
      weight_count_ += nonzero_count;
    }
  }

  form_choice choose_forms_of_group() const {
    const bool is_fp16 = inputs_per_slot == 1;
    if (is_fp16) return {};
    if (allowed_forms_ == allowed_forms::dense_and_shared) return {.few_weights = slice_form::shared};
    return choose_forms(slice_weight_counts_);
  }

  // Returns the inputs whose slices are stored in this form.
  std::vector<size_t> find_inputs(const form_choice& forms, slice_form form) const {
    std::vector<size_t> inputs;
    for (size_t input = 0; input < dense_weights_.input_count; ++input) {
      const size_t weight_count = slice_weight_counts_[input];
      if (weight_count > 0 && forms.select_form(weight_count, format.min_dense_weights) == form)
        inputs.push_back(input);
    }
    return inputs;
  }

  // Add the slices of these inputs in one of the forms. Return false if inputs are too far apart.
  bool add_dense_slices(const std::vector<size_t>& inputs, slice_group_header& header) {
    std::vector<T> values;
    for (const size_t input : inputs)
      for (size_t output = 0; output < format.outputs_per_group; ++output) values.push_back(weight(output, input));
    header.dense_count = static_cast<uint32_t>(inputs.size());
    header.dense_distance_width = append_unshared_slots(values, inputs);
    return header.dense_distance_width > 0;
  }
  // Stores each nonzero weight that the current group of outputs has for `inputs` separately. For each weight,
  // `single_weight_lanes_` gets the index of its output in the group: 4 or 8 bits, packed into 64-bit words. `header`
  // gets the number of weights, and the width of the distances between their inputs in bits. Returns false if inputs
  // are too far apart.
  bool add_single_weights(const std::vector<size_t>& inputs, slice_group_header& header) {
    constexpr size_t lanes_per_word = 64 / format.lane_index_bits;
    std::vector<T> values;
    std::vector<size_t> inputs_of_values;
    for (const size_t input : inputs)
      for (size_t output = 0; output < output_count_; ++output) {
        if (!is_nonzero(weight(output, input))) continue;
        const size_t lane_index = values.size() % lanes_per_word;
        if (lane_index == 0) single_weight_lanes_.push_back(0);
        single_weight_lanes_.back() |= uint64_t{output} << lane_index * format.lane_index_bits;
        values.push_back(weight(output, input));
        inputs_of_values.push_back(input);
      }
    header.single_count = static_cast<uint32_t>(values.size());
    header.single_distance_width = append_unshared_slots(values, inputs_of_values);  // 0 after an error

    // An fp32 slot has two sections, and `used_sizes` tells how many weights each of them has. If the single weights
    // end within the first section of their last slot, shared slices can use the rest of this section, and the second
    // section, which is empty.
    slot_area<inputs_per_slot>& area = slot_areas_[0];
    const size_t last_slot_size = (values.size() - 1) % weights_per_slot + 1;
    const bool has_shareable_slot = inputs_per_slot == 2 && last_slot_size < shared_slot_size;
    if (has_shareable_slot) area.used_sizes(area.current_slot()) = {static_cast<uint8_t>(last_slot_size)};
    return header.single_distance_width > 0;
  }

  // Appends weights to the first slot area, in new slots that no other slices share. A slot is a piece of memory for
  // `weights_per_slot` weights. `values` are dense slices, which have a weight for each output of the group, or single
  // weights. `inputs` has the input of each slice or single weight, and isn't empty.
  //
  // Also writes the distance from the current slot to the first new slot, and the distances between the inputs: 3, 2
  // and 4 for the inputs 3, 5 and 9. Returns the width of these distances in bits, or 0 if inputs are too far apart.
  uint8_t append_unshared_slots(const std::vector<T>& values, const std::vector<size_t>& inputs) {
    slot_area<inputs_per_slot>& area = slot_areas_[0];
    const size_t previous_slot = area.current_slot(),
                 first_slot = area.append_full_slots((values.size() + weights_per_slot - 1) / weights_per_slot);
    store_values(0, first_slot * weights_per_slot, values);

    std::vector<uint32_t> distances;
    size_t previous_input = 0;
    for (const size_t input : inputs) {
      distances.push_back(static_cast<uint32_t>(input - previous_input));
      previous_input = input;
    }
    const uint32_t max_distance = *std::ranges::max_element(distances),
                   slot_distance = static_cast<uint32_t>(first_slot - previous_slot);
    if (max_distance > format.max_input_distance) return 0;
    const auto width = static_cast<unsigned>(std::bit_width(std::max({1u, slot_distance, max_distance})));
    write_distance(slot_distance, width);
    for (const uint32_t distance : distances) write_distance(distance, width);
    return static_cast<uint8_t>(width);
  }

  // Writes the lower `width` bits of a distance, which may be negative.
  void write_distance(uint32_t distance, unsigned width) {
    const uint32_t mask = width < 32 ? (1u << width) - 1 : ~0u;
    distances_.write_bits(distance & mask, width);
    distances_size_ += width;
  }

  // Stores weights in a slot area, from element `offset` on.
  void store_values(size_t area_index, size_t offset, std::span<const T> values) {
    std::vector<T>& slots = slots_[area_index];
    slots.resize(std::max(slots.size(), offset + values.size()));
    std::ranges::copy(values, &slots[offset]);
  }

  // Logs how many weights are stored in each form: separately, in slots that several slices share, or in dense slices.
  // A slice consists of the weights that a group of outputs has for one input. The message calls these forms "vecfp",
  // "matfp+lut" and "matfp", after operations of the matrix accelerator (VXA).
  void log_statistics(const encode_request& request) const {
    size_t single_count = 0, shared_count = 0, dense_count = 0;
    for (const slice_group_header& header : headers_) {
      single_count += header.single_count;
      shared_count += header.shared_count;
      dense_count += header.dense_count;
    }
    constexpr bool is_fp32 = sizeof(T) == sizeof(float);
    if (is_fp32) dense_count = 0;                    // the message doesn't count dense fp32 slices
    log_verbose_message(
        text<256>("VELT Fully Connected Sparse Info: %s batch multi %zu * %zu * %zu, num nonzero %zu, "
                  "number of vxa vecfp %zu, number of vxa matfp+lut %zu, number of vxa matfp %zu, sparsify "
                  "size in bytes: %zu",
                  is_fp32 ? "fp32" : "fp16", request.batch_size, dense_weights_.input_count,
                  dense_weights_.output_count, weight_count_, single_count, shared_count, dense_count,
                  request.out.stride[0])
            .c_str());
  }

  // Encodes the shared slices of one group of outputs.
  class shared_slice_encoder {
   public:
    explicit shared_slice_encoder(encoder& parent) : encoder_(parent) {}

    // Stores the slices of these inputs in the shared form. A slice consists of the weights that a group of outputs has
    // for one input. First creates entries, which store the weights. Entries of fp16 weights have a single input,
    // entries of fp32 weights two successive ones. Then writes the distances of all entries, whose common width is only
    // known at the end.
    void add_shared_slices(const std::vector<size_t>& inputs, slice_group_header& header) {
      if constexpr (inputs_per_slot == 1) {
        for (const size_t input : inputs) add_input(input);
      } else {
        add_input_pairs(inputs);
      }

      for (const entry& shared_entry : entries_) {
        for (const size_t distance : shared_entry.input_distances)
          encoder_.write_distance(static_cast<uint32_t>(distance), distance_width_);
        encoder_.write_distance(static_cast<uint32_t>(shared_entry.slot_distance), distance_width_);
      }
      header.shared_count = static_cast<uint32_t>(entries_.size());
      header.shared_distance_width = static_cast<uint8_t>(distance_width_);
      // The maps assign weights to outputs. Those of each group are aligned.
      constexpr size_t alignment = maps_alignment / sizeof(uint64_t);
      encoder_.shared_slice_maps_.resize(align_up(encoder_.shared_slice_maps_.size(), alignment), unused_map);
    }

   private:
    using input_list = std::array<size_t, inputs_per_slot>;  // one value for each input of an entry
    struct entry {
      input_list input_distances;                    // from the inputs of the previous entry
      int32_t slot_distance;                         // from the slot back to the one before in the same area
    };

    // Adds an entry for an input. If it is too far from the input of the previous entry, entries without weights lead
    // to it.
    void add_input(size_t input) {
      while (input > previous_inputs_[0] + max_shared_distance) add_entry({no_input}, {max_shared_distance});
      add_entry({input}, {input - previous_inputs_[0]});
    }

    void add_input_pairs(const std::vector<size_t>& inputs) {
      for (size_t i = 0; i < inputs.size();) {
        const size_t next_input = i + 1 < inputs.size() ? inputs[i + 1] : no_input;
        i += add_input_pair(inputs[i], next_input);
      }
    }
    // Stores the weights of `input` and, if possible, of `next_input`, which is the next input with weights, or
    // `no_input`. Returns how many of the two were stored.
    //
    // Weights are stored in entries, which have a first and a second input. For each of them, an entry stores the
    // distance from the same input of the previous entry. A distance is at most `max_shared_distance`. If the previous
    // entry has the inputs 10 and 20, and the next inputs are 30 and 50, the distances are 20 and 30. If only one of
    // the inputs can be reached, the entry only has `input`, and the other one is missing.
    //
    // The position of a missing input moves towards the inputs that follow, as far as possible. It never passes the
    // next one, so distances aren't negative.
    size_t add_input_pair(size_t input, size_t next_input) {
      const auto is_too_far = [&](size_t k) { return input > previous_inputs_[k] + max_shared_distance; };
      while (is_too_far(0) && is_too_far(1)) add_empty_entry();
      if (is_too_far(0)) {                           // the input can only be the second one of the entry
        add_entry({no_input, input}, {max_shared_distance, input - previous_inputs_[1]});
        return 1;
      }
      const size_t distance = input - previous_inputs_[0], max_next_input = previous_inputs_[1] + max_shared_distance;
      if (next_input != no_input && next_input <= max_next_input) {
        add_entry({input, next_input}, {distance, next_input - previous_inputs_[1]});
        return 2;
      }
      // The second input is missing. If there is a next input, it is too far away, so the position moves towards it by
      // the maximum distance. If `input` is the last one, the position moves by as much, or stays if it would reach the
      // end of the inputs.
      const bool is_next_too_far = next_input != no_input;
      const bool moves_on = is_next_too_far || max_next_input < encoder_.dense_weights_.input_count;
      add_entry({input, no_input}, {distance, moves_on ? max_shared_distance : 0});
      return 1;
    }
    // Adds an entry that has no weights and no slot, but moves both inputs as far as possible.
    void add_empty_entry() {
      entries_.push_back({.input_distances = {max_shared_distance, max_shared_distance}, .slot_distance = 0});
      encoder_.shared_slice_maps_.insert(encoder_.shared_slice_maps_.end(), 2, unused_map);
      for (size_t& previous_input : previous_inputs_) previous_input += max_shared_distance;
      distance_width_ = 8;
    }

    // Adds an entry with the weights of one or two inputs. Stores these weights in a slot that has enough space, or in
    // a new one. A slot is a piece of memory that several entries share, with a section of 16 weights for each input of
    // an entry. There are two areas of slots, which entries use by turns.
    //
    // An entry also stores the distances of its inputs from those of the previous entry (`input_distances`), and the
    // distance of its slot from the previous one. All distances of a group have the same width in bits, so
    // `distance_width_` grows with the largest distance.
    void add_entry(const input_list& inputs, const input_list& input_distances) {
      const size_t area_index = entries_.size() % 2;
      slot_area<inputs_per_slot>& area = encoder_.slot_areas_[area_index];
      typename slot_area<inputs_per_slot>::slice_sizes sizes{};
      for (size_t k = 0; k < inputs_per_slot; ++k)
        if (inputs[k] != no_input) sizes[k] = static_cast<uint8_t>(encoder_.slice_weight_counts_[inputs[k]]);

      const std::optional<size_t> slot_with_space = area.find_slot(sizes, distance_width_);
      const size_t slot = slot_with_space ? *slot_with_space : area.append_shared_slot();
      const int32_t slot_distance = static_cast<int32_t>(area.current_slot()) - static_cast<int32_t>(slot);
      area.select_slot(slot);
      distance_width_ = std::max(distance_width_, signed_bit_width(slot_distance));
      for (size_t k = 0; k < inputs_per_slot; ++k) {
        distance_width_ = std::max(distance_width_, static_cast<unsigned>(std::bit_width(input_distances[k])));
        previous_inputs_[k] += input_distances[k];
        const size_t section_begin = slot * weights_per_slot + k * shared_slot_size;
        store_slice(inputs[k], area_index, section_begin, area.used_sizes(slot)[k]);
      }
      entries_.push_back({.input_distances = input_distances, .slot_distance = slot_distance});
    }
    // Returns the number of bits that a signed integer needs, including the sign.
    static unsigned signed_bit_width(int32_t value) {
      const auto magnitude = static_cast<uint32_t>(value < 0 ? ~value : value);
      return static_cast<unsigned>(std::bit_width(magnitude)) + 1;
    }

    // Stores the nonzero weights of a slice, which consists of the weights that a group of outputs has for `input`.
    // There are two areas of memory for weights, which are divided into sections of 16 weights. Several slices can
    // share a section. Appends the weights to the section that begins at `section_begin`, after the `used_size` weights
    // of other slices, and increases `used_size`. Also appends the maps of the slice, which have a 4-bit index for each
    // output: the position of its weight in the section, or 15 if the weight is 0. If `input` is `no_input`, the maps
    // select no weights.
    void store_slice(size_t input, size_t area_index, size_t section_begin, uint8_t& used_size) {
      std::array<uint64_t, format.outputs_per_group / 16> maps;      // a word has the indices of 16 outputs
      maps.fill(unused_map);
      const size_t output_count = input == no_input ? 0 : encoder_.output_count_;
      for (size_t output = 0; output < output_count; ++output) {
        const T weight = encoder_.weight(output, input);
        if (!is_nonzero(weight)) continue;
        write_nibble(maps.data(), output, used_size);
        encoder_.store_values(area_index, section_begin + used_size, {&weight, 1});
        ++used_size;
      }
      encoder_.shared_slice_maps_.insert(encoder_.shared_slice_maps_.end(), maps.begin(), maps.end());
    }

    encoder& encoder_;
    std::vector<entry> entries_;
    input_list previous_inputs_{};                   // inputs of the previous entry
    unsigned distance_width_ = 1;                    // number of bits that the largest distance needs
  };

  const dense_weights& dense_weights_;
  const allowed_forms allowed_forms_;

  // The current group of outputs.
  size_t output_count_ = 0;
  std::vector<T> weights_;                           // one output after another
  std::vector<size_t> slice_weight_counts_;          // number of nonzero weights in each slice

  slot_area<inputs_per_slot> slot_areas_[2];
  size_t weight_count_ = 0;                          // nonzero weights in all groups, for statistics

  // The sections of the buffer.
  std::vector<slice_group_header> headers_;
  bit_writer distances_;
  uint64_t distances_size_ = 0;                      // in bits
  std::vector<uint64_t> single_weight_lanes_;        // output of each single weight; each group begins with a new word
  std::vector<uint64_t> shared_slice_maps_;          // two 64-bit words for each entry
  std::vector<T> slots_[2];                          // weights in the slots of each slot area
};

// Returns the workspace size in bytes that callers must provide.
uint64_t required_workspace(const slice_format& format, const dense_weights& weights) {
  const uint64_t padded_outputs = weights.output_count + format.outputs_per_group - 1;
  const uint64_t slice_count = weights.input_count * padded_outputs / format.outputs_per_group,
                 headers_size = padded_outputs / format.outputs_per_group * sizeof(slice_group_header);
  uint64_t sections_size = headers_size + weights.input_count;
  for (const uint64_t bytes : format.workspace_per_slice) sections_size += align_up<uint64_t>(bytes * slice_count, 128);
  return std::max(sections_size + 128, weights.input_count + headers_size + 255);
}

// Whether the encoding supports the size of the layer. Logs an error and returns false if the workspace is too small.
bool supports_weights(const slice_format& format, const dense_weights& weights, const encode_request& request) {
  constexpr size_t min_batch_size = 5, min_input_count = 128;
  if (request.batch_size < min_batch_size || weights.input_count < min_input_count) return false;
  if (weights.output_count < format.outputs_per_group) return false;
  if (request.workspace && request.workspace_size < required_workspace(format, weights))
    return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  return true;
}

template <uint32_t id, class T, const slice_format& format, allowed_forms forms>
bool encode(const dense_weights& weights, const encode_request& request) {
  if (!supports_weights(format, weights, request)) return false;
  encoder<T, format> encoder(weights, forms);
  for (size_t first_output = 0; first_output < weights.output_count; first_output += format.outputs_per_group) {
    const range outputs = {first_output, std::min(first_output + format.outputs_per_group, weights.output_count)};
    if (!encoder.add_group(outputs))
      return report_failure_if_verbose<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
  }
  return encoder.write_buffer(id, request);
}

template <uint32_t id, class T, const slice_format& format, allowed_forms forms = allowed_forms::all>
constexpr sparse_encoding make_encoding(accumulation_mode accumulation) {
  return {.id = id,
          .accumulation = accumulation,
          .vxa_generation = 2,
          .encode = encode<id, T, format, forms>,
          .read = read_slices<format>};
}

}  // namespace

const sparse_encoding vxa_fp16_slices =
    make_encoding<0x25CDCF10, uint16_t, fp16_slices>(accumulation_mode::fp16_with_fp16_bias);
const sparse_encoding vxa_fp32_slices =
    make_encoding<0xF28D7EEE, float, fp32_slices, allowed_forms::dense_and_shared>(accumulation_mode::fp32);
const sparse_encoding vxa_fp32_slices_and_singles =
    make_encoding<0xDD778FBE, float, fp32_slices>(accumulation_mode::fp32);

}  // namespace velt
