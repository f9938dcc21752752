// Weights for many rows of input. Outputs are taken in groups, and what an input gives to a group, a slice, is kept in
// the form that suits the number of its weights: whole, weight by weight, or in slots that it shares with others. Two
// formats do so, one for 16 outputs and fp32, one for 32 outputs and fp16.
#pragma once

#include "kernels/sparse_weights/encodings/encodings.h"

namespace velt {

inline constexpr size_t shared_places = 16;          // of an input in a slot that it shares; the last one stays 0

struct slice_format {
  size_t outputs, value_bytes;                       // of a group; of a weight
  size_t slot_bytes;                                 // what slices share: a slot of two halves, or of one
  size_t lane_bits;                                  // that tell the output of a single weight
  size_t least_whole;                                // weights of a slice that is kept whole
  size_t most_step;                                  // from input to input, but for shared ones
  uint64_t room[4];                                  // bytes of workspace for each slice, by section
  constexpr size_t shared_inputs() const { return outputs == 16 ? 2 : 1; }
};
inline constexpr slice_format float_slices = {16, 4, 128, 4, 14, (1 << 24) - 1, {108, 38, 16, 12}},
                              half_slices = {32, 2, 32, 8, 16, 65535, {86, 18, 32, 8}};

// What there is of each form for a group, and how many bits its numbers have.
struct slice_record {
  uint32_t singles = 0, shared = 0, whole = 0;
  uint8_t single_width = 0, shared_width = 0, whole_width = 0, reserved = 0;
};
static_assert(sizeof(slice_record) == 16);

template <const slice_format& f>
std::unique_ptr<weights_reader> read_slices(const block_reader& block, size_t inputs, size_t outputs);

}  // namespace velt
