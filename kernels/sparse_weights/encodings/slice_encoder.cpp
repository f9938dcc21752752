// Encodes sparse weights in the slice formats, which slices.h describes.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/slices.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <optional>
#include <utility>

namespace velt {
namespace {

constexpr size_t max_shared_delta = 255;             // maximum distance between the inputs of successive shared slices
constexpr uint64_t none = ~uint64_t{0};              // stands for a missing input, and for a map without weights

// A sequence of slots, which store the weights of slices. A slot has a section for each of `InputsPerSlot` inputs, and
// several slices can share a section. Slices can only be added to the last 128 slots.
template <size_t InputsPerSlot> struct slot_area {
  using slice_sizes = std::array<uint8_t, InputsPerSlot>;
  size_t slot_count = 1, current_slot = 0;
  slice_sizes used_sizes[129]{};                     // used_sizes[k]: number of weights in slot `slot_count - k`;
                                                     // used_sizes[0] is for the next new slot
  bool is_last_slot_used = false;                    // whether an entry refers to the last slot, even without weights

  // Appends `new_slots` slots that aren't shared, and returns the index of the first one. Reuses the last slot if it is
  // empty.
  size_t append_full_slots(size_t new_slots) {
    const size_t first_slot = used_sizes[1] == slice_sizes{} && !is_last_slot_used ? slot_count - 1 : slot_count;
    slot_count = first_slot + new_slots;
    current_slot = slot_count - 1;
    const size_t kept_slots = new_slots < 128 ? 128 - new_slots : 0;
    std::copy_backward(used_sizes + 1, used_sizes + 1 + kept_slots, used_sizes + 129);
    for (slice_sizes& slot : std::span(used_sizes + 1, 128 - kept_slots)) slot.fill(shared_slot_size);
    is_last_slot_used = false;
    return first_slot;
  }
  size_t append_shared_slot() {
    std::copy_backward(used_sizes, used_sizes + 128, used_sizes + 129);
    used_sizes[0] = {};
    return slot_count++;
  }

  // Returns the index of a slot that has enough space for a slice in each section. `sizes` has the number of weights of
  // each slice, or 0 if there is no slice for the section. Prefers slots whose distance from the current slot fits into
  // `width` bits. Returns nullopt if a new slot is needed.
  std::optional<size_t> find_slot(const slice_sizes& sizes, unsigned width) const {
    const auto total_size = [](const slice_sizes& slot) {
      return std::accumulate(slot.begin(), slot.end(), size_t{0});
    };
    for (size_t max_distance = size_t{1} << (width - 1); max_distance <= 128; max_distance *= 2) {
      const size_t begin = std::max({current_slot + 1 > max_distance ? current_slot + 1 - max_distance : 0, size_t{1},
                                     slot_count > 128 ? slot_count - 128 : 0});
      const size_t end = std::min(current_slot + max_distance + 1, slot_count);
      std::optional<size_t> best_slot;
      for (size_t slot = begin; slot < end; ++slot) {
        bool is_full = false, becomes_full = true, fits = true;
        for (size_t input = 0; input < InputsPerSlot; ++input) {
          const size_t new_size = size_t{sizes[input]} + used_sizes[slot_count - slot][input];
          const bool fills_slot = sizes[input] == shared_slot_size && new_size == shared_slot_size;
          is_full |= sizes[input] == 0 && new_size == shared_slot_size;
          becomes_full &= fills_slot || new_size == shared_slot_size - 1;
          fits &= fills_slot || new_size < shared_slot_size;
        }
        if (is_full) continue;
        if (becomes_full) return best_slot;
        if (fits &&
            (!best_slot || total_size(used_sizes[slot_count - slot]) < total_size(used_sizes[slot_count - *best_slot])))
          best_slot = slot;
      }
      if (best_slot) return best_slot;
    }
    return std::nullopt;
  }
};

// --- Choice of the form -----------------------------------------------------------------------------

enum class slice_form { dense, single, shared };
// The forms in which slices are stored: one for slices with 1 or 2 nonzero weights, one for slices with more, and one
// for slices with at least `min_dense_weights`.
struct form_choice {
  slice_form few_weights_form = slice_form::single, some_weights_form = slice_form::shared,
             many_weights_form = slice_form::dense;
  slice_form select_form(size_t weight_count, size_t min_dense_weights) const {
    return weight_count < 3                   ? few_weights_form
           : weight_count < min_dense_weights ? some_weights_form
                                              : many_weights_form;
  }
};

// Chooses the forms (dense, single or shared) in which the fp32 slices of a group are stored. If only a few slices
// would have a form, they are stored in another form instead.
form_choice choose_forms(const std::vector<size_t>& counts, bool allows_single_weights) {
  constexpr size_t max_few_slices = 31;
  size_t single_slices = 0, shared_slices = 0, dense_slices = 0;
  for (const size_t weight_count : counts) {
    single_slices += weight_count < 3 ? weight_count : 0;
    shared_slices += weight_count >= 3 && weight_count < fp32_slices.min_dense_weights;
    dense_slices += weight_count >= fp32_slices.min_dense_weights;
  }
  if (!allows_single_weights)
    return {slice_form::shared, slice_form::shared, dense_slices > 0 ? slice_form::dense : slice_form::shared};
  slice_form shared_replacement = slice_form::dense;
  const auto is_small_count = [](size_t weight_count) { return weight_count >= 1 && weight_count <= max_few_slices; };
  const auto move_slices = [](size_t& increased, size_t& cleared) { increased += std::exchange(cleared, 0); };
  if (is_small_count(dense_slices) && shared_slices >= dense_slices) move_slices(shared_slices, dense_slices);
  else if (is_small_count(shared_slices) && shared_slices < dense_slices) move_slices(dense_slices, shared_slices);
  if (single_slices > max_few_slices) {
    if (is_small_count(dense_slices)) move_slices(single_slices, dense_slices);
    if (is_small_count(shared_slices))
      move_slices(single_slices, shared_slices), shared_replacement = slice_form::single;
  } else if (single_slices > 0 && shared_slices > 0) {
    if (shared_slices <= single_slices)
      move_slices(single_slices, shared_slices), shared_replacement = slice_form::single;
    else move_slices(shared_slices, single_slices);
  } else if (single_slices > 0 && single_slices < dense_slices) {
    move_slices(dense_slices, single_slices);
  }
  const slice_form some_weights_form = shared_slices > 0    ? slice_form::shared
                                       : dense_slices == 0  ? slice_form::single
                                       : single_slices == 0 ? slice_form::dense
                                                            : shared_replacement;
  return {single_slices > 0   ? slice_form::single
          : shared_slices > 0 ? slice_form::shared
                              : slice_form::dense,
          some_weights_form,
          dense_slices > 0    ? slice_form::dense
          : shared_slices > 0 ? slice_form::shared
                              : slice_form::single};
}

// --- The encoder ------------------------------------------------------------------------------------

// Encodes weights of type T in a slice format.
template <class T, const slice_format& format> class encoder {
  static constexpr size_t inputs_per_slot = format.inputs_per_slot(), weights_per_slot = format.slot_size / sizeof(T);

 public:
  encoder(const dense_weights& weights, bool allows_single_weights)
      : dense_weights_(weights), slice_weight_counts_(weights.input_count),
        allows_single_weights_(allows_single_weights) {}

  // Encodes the weights of a group of outputs. Returns false if the inputs of successive slices are too far apart.
  bool add_group(range outputs) {
    read_weights(outputs);
    const form_choice forms =
        inputs_per_slot == 2 ? choose_forms(slice_weight_counts_, allows_single_weights_) : velt::form_choice{};
    const auto select_inputs = [&](slice_form form) {
      inputs_.clear();
      for (size_t input = 0; input < dense_weights_.input_count; ++input)
        if (slice_weight_counts_[input] > 0 &&
            forms.select_form(slice_weight_counts_[input], format.min_dense_weights) == form)
          inputs_.push_back(input);
      return !inputs_.empty();
    };
    slice_group_header header;
    if (select_inputs(slice_form::dense) && !add_dense_slices(header)) return false;
    if (select_inputs(slice_form::single) && !add_single_weights(header)) return false;
    if (select_inputs(slice_form::shared)) shared_slice_encoder(*this).add_shared_slices(header);
    headers_.push_back(header);
    return true;
  }

  // Writes the encoded weights to a buffer. Returns false if this fails. Logs an error if the buffer isn't smaller than
  // the dense weights.
  bool write_buffer(uint32_t id, const encode_request& request) {
    std::vector<uint32_t> fields = fields_.finish();
    if (field_bits_ % 32 != 0) fields.push_back(fields.back());
    for (size_t i = 0; i < 2; ++i) slots_[i].resize(slot_areas_[i].slot_count * weights_per_slot);
    buffer_writer buffer(128);
    const uint64_t maps_offset = buffer.add_section(shared_slot_maps_),
                   first_slots_offset = buffer.add_section(slots_[0]),
                   second_slots_offset = buffer.add_section(slots_[1], 128),
                   headers_offset = buffer.add_section(headers_, 16384), fields_offset = buffer.add_section(fields),
                   lanes_offset = buffer.add_section(single_weight_lanes_, 8);
    const uint64_t offsets[] = {headers_offset, fields_offset, lanes_offset,
                                maps_offset, first_slots_offset, second_slots_offset};
    buffer.set_field(8, offsets);
    if (!write_encoded_weights(buffer, id, dense_weights_, request,
                               dense_weights_.input_count * dense_weights_.output_count * sizeof(T)))
      return false;
    size_t single_count = 0, shared_count = 0, dense_count = 0;
    for (const slice_group_header& header : headers_)
      single_count += header.single_count, shared_count += header.shared_count, dense_count += header.dense_count;
    constexpr bool is_fp32 = sizeof(T) == sizeof(float);     // the message below doesn't count dense fp32 slices
    log_verbose_message(
        text<256>("VELT Fully Connected Sparse Info: %s batch multi %zu * %zu * %zu, num nonzero %zu, "
                  "number of vxa vecfp %zu, number of vxa matfp+lut %zu, number of vxa matfp %zu, sparsify "
                  "size in bytes: %zu",
                  is_fp32 ? "fp32" : "fp16", request.batch_size, dense_weights_.input_count,
                  dense_weights_.output_count, weight_count_, single_count, shared_count, is_fp32 ? 0 : dense_count,
                  request.out.stride[0])
            .c_str());
    return true;
  }

 private:
  T weight(size_t output, size_t input) const { return weights_[output * dense_weights_.input_count + input]; }

  void read_weights(range outputs) {
    output_count_ = outputs.size();
    weights_.assign(format.outputs_per_group * dense_weights_.input_count, T{});
    dense_weights_.copy_weights(outputs, weights_.data());
    for (size_t input = 0; input < dense_weights_.input_count; ++input) {
      slice_weight_counts_[input] = 0;
      for (size_t output = 0; output < output_count_; ++output)
        slice_weight_counts_[input] += is_nonzero(weight(output, input));
      weight_count_ += slice_weight_counts_[input];
    }
  }

  void write_field(uint32_t value, unsigned width) {
    fields_.write_bits(width < 32 ? value & ((1u << width) - 1) : value, width);
    field_bits_ += width;
  }

  // Stores weights in a slot area, which is a sequence of slots, from element `offset` on.
  void store_values(size_t area_index, size_t offset, std::span<const T> values) {
    std::vector<T>& slots = slots_[area_index];
    slots.resize(std::max(slots.size(), offset + values.size()));
    std::ranges::copy(values, &slots[offset]);
  }

  // Appends weights in slots that aren't shared. Also writes the distance from the current slot to the first of these
  // slots, and the distances between the inputs of the weights. Returns the width of these fields in bits, or 0 if
  // inputs are too far apart.
  uint8_t append_slices(const std::vector<T>& values, const std::vector<uint32_t>& input_deltas) {
    const size_t previous_slot = slot_areas_[0].current_slot,
                 first_slot =
                     slot_areas_[0].append_full_slots((values.size() + weights_per_slot - 1) / weights_per_slot);
    store_values(0, first_slot * weights_per_slot, values);
    const uint32_t max_delta = *std::ranges::max_element(input_deltas),
                   slot_distance = static_cast<uint32_t>(first_slot - previous_slot);
    if (max_delta > format.max_input_delta) return 0;
    const auto width = static_cast<unsigned>(std::bit_width(std::max({1u, slot_distance, max_delta})));
    write_field(slot_distance, width);
    for (const uint32_t delta : input_deltas) write_field(delta, width);
    return static_cast<uint8_t>(width);
  }

  bool add_dense_slices(slice_group_header& header) {
    std::vector<T> values;
    std::vector<uint32_t> input_deltas;
    for (size_t last = 0; const size_t input : inputs_) {
      input_deltas.push_back(static_cast<uint32_t>(input - std::exchange(last, input)));
      for (size_t output = 0; output < format.outputs_per_group; ++output) values.push_back(weight(output, input));
    }
    header.dense_count = static_cast<uint32_t>(inputs_.size());
    return (header.dense_field_width = append_slices(values, input_deltas)) > 0;
  }

  bool add_single_weights(slice_group_header& header) {
    constexpr size_t lanes_per_word = 64 / format.lane_index_bits;
    std::vector<T> values;
    std::vector<uint32_t> input_deltas;
    for (size_t last = 0; const size_t input : inputs_)
      for (size_t output = 0; output < output_count_; ++output) {
        if (!is_nonzero(weight(output, input))) continue;
        if (values.size() % lanes_per_word == 0) single_weight_lanes_.push_back(0);
        single_weight_lanes_.back() |= uint64_t{output} << values.size() % lanes_per_word * format.lane_index_bits;
        input_deltas.push_back(static_cast<uint32_t>(input - std::exchange(last, input)));
        values.push_back(weight(output, input));
      }
    header.single_count = static_cast<uint32_t>(values.size());
    header.single_field_width = append_slices(values, input_deltas);
    // If the last slot has free space, shared slices can use it.
    if (const size_t last_slot_size = (values.size() - 1) % weights_per_slot + 1;
        inputs_per_slot == 2 && last_slot_size < shared_slot_size)
      slot_areas_[0].used_sizes[1] = {static_cast<uint8_t>(last_slot_size)};
    return header.single_field_width > 0;
  }

  // Encodes shared slices, whose weights are in slots that several slices share. The entries of a group of outputs use
  // the two slot areas alternately.
  class shared_slice_encoder {
   public:
    explicit shared_slice_encoder(encoder& parent) : encoder_(parent) {}

    void add_shared_slices(slice_group_header& header) {
      const std::vector<size_t>& inputs = encoder_.inputs_;
      for (size_t i = 0; i < inputs.size();) i += add_inputs(inputs[i], i + 1 < inputs.size() ? inputs[i + 1] : none);
      for (const entry& shared_entry : entries_) {
        for (const size_t delta : shared_entry.input_deltas)
          encoder_.write_field(static_cast<uint32_t>(delta), field_width_);
        encoder_.write_field(static_cast<uint32_t>(shared_entry.slot_distance), field_width_);
      }
      header.shared_count = static_cast<uint32_t>(entries_.size());
      header.shared_field_width = static_cast<uint8_t>(field_width_);
      // The slot maps of each group of outputs are padded to a multiple of 128 bytes.
      encoder_.shared_slot_maps_.resize(align_up<size_t>(encoder_.shared_slot_maps_.size(), 16), none);
    }

   private:
    using input_list = std::array<size_t, inputs_per_slot>;  // one value for each input of an entry
    struct entry { input_list input_deltas; int32_t slot_distance; };

    // Adds an entry for `first_input`, or for both inputs, and returns the number of inputs in the entry. Entries of
    // fp32 weights have two successive inputs unless these are too far apart.
    size_t add_inputs(size_t first_input, size_t second_input) {
      if constexpr (inputs_per_slot == 1) {
        while (first_input > previous_inputs_[0] + max_shared_delta) add_entry({none}, {max_shared_delta});
        add_entry({first_input}, {first_input - previous_inputs_[0]});
        return 1;
      } else {
        while (first_input > previous_inputs_[0] + max_shared_delta &&
               first_input > previous_inputs_[1] + max_shared_delta) {
          entries_.push_back({{max_shared_delta, max_shared_delta}, 0});
          encoder_.shared_slot_maps_.insert(encoder_.shared_slot_maps_.end(), 2, none);
          for (size_t& previous_input : previous_inputs_) previous_input += max_shared_delta;
          field_width_ = 8;
        }
        // `first_input` is too far from the first input of the previous entry, but not from its second one.
        if (first_input > previous_inputs_[0] + max_shared_delta) {
          add_entry({none, first_input}, {max_shared_delta, first_input - previous_inputs_[1]});
          return 1;
        }
        const bool has_both_inputs = second_input != none && second_input <= previous_inputs_[1] + max_shared_delta;
        const bool skips_inputs =
            second_input != none || previous_inputs_[1] + max_shared_delta < encoder_.dense_weights_.input_count;
        add_entry({first_input, has_both_inputs ? second_input : none},
                  {first_input - previous_inputs_[0], has_both_inputs       ? second_input - previous_inputs_[1]
                                                      : skips_inputs ? max_shared_delta
                                                                      : 0});
        return has_both_inputs ? 2 : 1;
      }
    }

    void add_entry(const input_list& inputs, const input_list& input_deltas) {
      const size_t area_index = entries_.size() % 2;
      slot_area<inputs_per_slot>& slots = encoder_.slot_areas_[area_index];
      typename slot_area<inputs_per_slot>::slice_sizes sizes{};
      for (size_t k = 0; k < inputs_per_slot; ++k)
        if (inputs[k] != none) sizes[k] = static_cast<uint8_t>(encoder_.slice_weight_counts_[inputs[k]]);
      const auto shared_slot = slots.find_slot(sizes, field_width_);
      const size_t slot = shared_slot ? *shared_slot : slots.append_shared_slot();
      const auto slot_distance = static_cast<int32_t>(slots.current_slot) - static_cast<int32_t>(slot);
      slots.current_slot = slot;
      if (slot + 1 == slots.slot_count) slots.is_last_slot_used = true;
      while (slot_distance < -(1 << (field_width_ - 1)) || slot_distance >= 1 << (field_width_ - 1)) ++field_width_;
      for (size_t k = 0; k < inputs_per_slot; ++k) {
        while (input_deltas[k] >> field_width_ != 0) ++field_width_;
        previous_inputs_[k] += input_deltas[k];
        store_shared_slice(inputs[k], area_index, slot * weights_per_slot + k * shared_slot_size,
                           slots.used_sizes[slots.slot_count - slot][k]);
      }
      entries_.push_back({input_deltas, slot_distance});
    }

    // Stores the nonzero weights of a slice, and appends the maps of the slice. A map has a 4-bit index into the slot
    // for each output. Outputs without a weight get the index of the last weight in the slot, which is 0.
    void store_shared_slice(size_t input, size_t area_index, size_t slot_begin, uint8_t& used_size) {
      std::array<uint64_t, format.outputs_per_group / 16> maps;
      maps.fill(none);
      for (size_t output = 0; input != none && output < encoder_.output_count_; ++output) {
        const T weight = encoder_.weight(output, input);
        if (!is_nonzero(weight)) continue;
        maps[output / 16] ^= uint64_t{used_size ^ 15u} << output % 16 * 4;
        encoder_.store_values(area_index, slot_begin + used_size++, {&weight, 1});
      }
      encoder_.shared_slot_maps_.insert(encoder_.shared_slot_maps_.end(), maps.begin(), maps.end());
    }

    encoder& encoder_;
    std::vector<entry> entries_;
    input_list previous_inputs_{};                   // inputs of the previous entry
    unsigned field_width_ = 1;
  };

  const dense_weights& dense_weights_;
  std::vector<size_t> slice_weight_counts_;          // number of nonzero weights in each slice of the current group
  std::vector<T> weights_;
  size_t output_count_ = 0, weight_count_ = 0;       // outputs in the current group, and nonzero weights in all groups
  std::vector<size_t> inputs_;                       // inputs whose slices have the form that is being encoded
  const bool allows_single_weights_;
  slot_area<inputs_per_slot> slot_areas_[2];

  // The following members contain the sections of the buffer.
  std::vector<slice_group_header> headers_;
  bit_writer fields_;
  uint64_t field_bits_ = 0;                          // size of `fields_` in bits
  std::vector<uint64_t> single_weight_lanes_;        // output of each single weight; each group begins with a new word
  std::vector<uint64_t> shared_slot_maps_;           // maps of shared slots: two 64-bit words for each entry
  std::vector<T> slots_[2];                          // weights in the slots of each slot area
};

// Whether the encoding supports the size of the layer. Logs an error and returns false if the workspace is too small.
bool supports_weights(const slice_format& format, const dense_weights& weights, const encode_request& request) {
  if (request.batch_size < 5 || weights.output_count < format.outputs_per_group || weights.input_count < 128)
    return false;
  const uint64_t slice_count = weights.input_count * (weights.output_count + format.outputs_per_group - 1) /
                               format.outputs_per_group,
                 headers_size = (weights.output_count + format.outputs_per_group - 1) / format.outputs_per_group *
                                sizeof(slice_group_header);
  uint64_t required_size = headers_size + weights.input_count;
  for (const uint64_t bytes : format.workspace_per_slice) required_size += align_up<uint64_t>(bytes * slice_count, 128);
  if (request.workspace &&
      request.workspace_size < std::max(required_size + 128, weights.input_count + headers_size + 255))
    return report_failure<false>("VELT Fully Connected Sparsify: workspace size is too small");
  return true;
}

template <uint32_t id, class T, const slice_format& format, bool allows_single_weights>
bool encode(const dense_weights& weights, const encode_request& request) {
  if (!supports_weights(format, weights, request)) return false;
  encoder<T, format> encoder(weights, allows_single_weights);
  for (size_t first_output = 0; first_output < weights.output_count; first_output += format.outputs_per_group)
    if (!encoder.add_group({first_output, std::min(first_output + format.outputs_per_group, weights.output_count)}))
      return report_failure_if_verbose<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
  return encoder.write_buffer(id, request);
}
template <uint32_t id, class T, const slice_format& format, bool allows_single_weights>
constexpr sparse_encoding make_encoding(accumulation_mode accumulation) {
  return {id, accumulation, 2, encode<id, T, format, allows_single_weights>, read_slices<format>};
}

}  // namespace

const sparse_encoding vxa_fp16_slices =
    make_encoding<0x25CDCF10, uint16_t, fp16_slices, true>(accumulation_mode::fp16_with_fp16_bias);
const sparse_encoding vxa_fp32_slices = make_encoding<0xF28D7EEE, float, fp32_slices, false>(accumulation_mode::fp32);
const sparse_encoding vxa_fp32_slices_and_singles =
    make_encoding<0xDD778FBE, float, fp32_slices, true>(accumulation_mode::fp32);

}  // namespace velt
