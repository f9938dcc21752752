// Encodings for layers with many input rows. Outputs are processed in groups. A slice consists of the weights that a
// group has for one input. Each slice is stored in one of three forms, depending on the number of its nonzero weights:
// - dense: all weights, including zeros
// - single: each nonzero weight separately
// - shared: the nonzero weights, in a slot that several slices share
//
// There are two formats: groups of 16 outputs with fp32 weights, and groups of 32 outputs with fp16 weights.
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
  size_t max_input_delta;                            // maximum distance of successive inputs, except in shared slices
  uint64_t workspace_per_slice[4];                   // workspace that an encoder needs for each slice, in bytes; one
                                                     // value for each of four sections
  constexpr size_t inputs_per_slot() const { return outputs_per_group == 16 ? 2 : 1; }
};
inline constexpr slice_format fp32_slices = {16, 4, 128, 4, 14, (1 << 24) - 1, {108, 38, 16, 12}},
                              fp16_slices = {32, 2, 32, 8, 16, 65535, {86, 18, 32, 8}};

// Header of a group: the numbers of single weights, shared entries and dense slices, and the width in bits of the
// fields of each form.
struct slice_group_header {
  uint32_t single_count = 0, shared_count = 0, dense_count = 0;
  uint8_t single_field_width = 0, shared_field_width = 0, dense_field_width = 0, reserved = 0;
};
static_assert(sizeof(slice_group_header) == 16);

template <const slice_format& format>
std::unique_ptr<weights_reader> read_slices(const buffer_reader& buffer, size_t input_count, size_t output_count);

}  // namespace velt
