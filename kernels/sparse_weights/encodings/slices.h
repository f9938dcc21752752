// Encodings for layers with many input rows. Outputs are processed in groups. A slice consists of the weights that a
// group has for one input. Each slice is stored in one of three forms, depending on the number of its nonzero weights:
// - dense: all weights, including zeros
// - single: each nonzero weight separately
// - shared: the nonzero weights, in a slot that several slices share
//
// There are two formats: groups of 16 outputs with fp32 weights, and groups of 32 outputs with fp16 weights.
//
// All weights are stored in slots. There are two areas of slots. Dense slices and single weights use the first area.
// Successive entries of shared slices use both areas by turns. To find weights, readers add up distances: from the
// current slot of the area to the next one, and from the input of the previous slice to the next one.
#pragma once

#include "kernels/sparse_weights/encodings/encodings.h"

namespace velt {

inline constexpr size_t shared_slot_size = 16;       // number of weights in a section of a slot. Several slices can
                                                     // share a section. Its last weight is 0, unless a single slice
                                                     // fills the section with 16 weights

struct slice_format {
  size_t outputs_per_group, weight_size;             // weight_size is in bytes
  size_t slot_size;                                  // bytes in a shared slot; fp32 slots have a section for each of
                                                     // two inputs, fp16 slots have a single section
  size_t lane_index_bits;                            // number of bits that store the output of a single weight
  size_t min_dense_weights;                          // minimum number of nonzero weights in a dense slice
  size_t max_input_distance;                         // maximum distance of successive inputs, except in shared slices
  uint64_t workspace_per_slice[4];                   // workspace that an encoder needs for each slice, in bytes; one
                                                     // value for each of four sections
  constexpr size_t inputs_per_slot() const { return outputs_per_group == 16 ? 2 : 1; }
};
inline constexpr slice_format fp32_slices = {.outputs_per_group = 16,
                                             .weight_size = 4,
                                             .slot_size = 128,
                                             .lane_index_bits = 4,
                                             .min_dense_weights = 14,
                                             .max_input_distance = (1 << 24) - 1,
                                             .workspace_per_slice = {108, 38, 16, 12}};
inline constexpr slice_format fp16_slices = {.outputs_per_group = 32,
                                             .weight_size = 2,
                                             .slot_size = 32,
                                             .lane_index_bits = 8,
                                             .min_dense_weights = 16,
                                             .max_input_distance = 65535,
                                             .workspace_per_slice = {86, 18, 32, 8}};

// Byte offsets of fields in the header of the buffer. Each field is the offset of a section: the headers of the groups,
// the distances, the outputs of single weights, the maps of shared slices, and two areas of slots.
inline constexpr size_t group_headers_field = 8, distances_field = 16, single_lanes_field = 24, shared_maps_field = 32,
                        first_area_field = 40, second_area_field = 48;

// Header of a group: the numbers of single weights, of entries with shared slices, and of dense slices; and the width
// in bits of the distances for each of these.
struct slice_group_header {
  uint32_t single_count = 0, shared_count = 0, dense_count = 0;
  uint8_t single_distance_width = 0, shared_distance_width = 0, dense_distance_width = 0, reserved = 0;
};
static_assert(sizeof(slice_group_header) == 16);

// An entry with shared slices has 16 bytes of maps, with a 4-bit index for each output of a slice. The index selects
// the output's weight in the section of the slot. Outputs without a weight have index 15, which selects a 0.
inline constexpr size_t maps_size = 16, maps_alignment = 128;  // in bytes; the maps of each group are aligned
inline constexpr unsigned map_index_bits = 4;
inline constexpr uint64_t unused_map = ~uint64_t{0};  // map of a slice without weights

template <const slice_format& format>
std::unique_ptr<weights_reader> read_slices(const buffer_reader& buffer, size_t input_count, size_t output_count);

}  // namespace velt
