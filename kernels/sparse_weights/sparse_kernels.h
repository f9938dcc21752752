// The numeric loops of sparse layers.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// One product of a sum: the weight, and the place of the input that it multiplies.
struct tap {
  uint32_t place;
  float weight;
};

// Weights of neighbouring outputs side by side. In every step, each output takes one input out of a window that all of
// them share: its code tells which one, or none at all.
struct lane_steps {
  enum format : uint8_t {
    floats,                                          // fp32 weights; code 4p for input p of 8, from 32 on: none
    halves,                                          // fp16 weights; code 2p for input p of 16, from 32 on: none
    nibbles_of_8, nibbles_of_16,                     // fp16 weights of 32 lanes; 2p of 8 inputs, p of 16, see below
    formats
  };
  format codes_as = floats;
  size_t lanes = 0, count = 0;
  const uint32_t* starts = nullptr;                  // where the window of each step begins
  const std::byte *codes = nullptr, *weights = nullptr;
  size_t code_step = 0, weight_step = 0;             // bytes from one step to the next
};
// Lane r of 32 has its nibble in byte r % 8 of the first or the last 8 bytes, in the upper half for odd r / 8.
constexpr size_t nibble_byte(size_t r) { return r % 8 + r / 16 * 8; }
constexpr unsigned nibble_shift(size_t r) { return r / 8 % 2 * 4; }

inline constexpr size_t most_window = 16;            // inputs that a window covers

struct sparse_kernels {
  // Sums of neighbours, such as pixels of a plane or rows of a batch, that share a list of taps: for each tap in order,
  // and all i < n, sums[i] += weight * x[place + i]. Multiply and add are rounded apart. The list is walked once for up
  // to 64 neighbours. Reads and writes as far as the next multiple of 8 behind n.
  using sum = void(const tap* taps, size_t count, const float* x, size_t n, float* sums);
  sum *sum_taps;
  sum *sum_taps_narrow;                              // each sum is rounded to half precision after every tap
  sum *sum_pairs, *sum_fours;                        // so many products are added to each other, then to the sum

  // Products of all steps in order, for few rows of input: a row of sums for each of them, which has most_window - 1
  // zeros behind it. For a multiple of 32 lanes, and for 4 of floats, 8 of halves and 16 of nibbles_of_16; a row of
  // sums has room for 8 at least.
  size_t few_rows;
  using step_sum = void(const lane_steps& steps, const float* x, size_t x_step, size_t rows, float* sums,
                        size_t sums_step);
  step_sum* sum_steps[lane_steps::formats];
  step_sum* sum_steps_narrow[lane_steps::formats];

  // The same for many rows, 8, 16, 32 or 64 of which are neighbours: input i of row r is x[i * rows + r], and the
  // product is added to sums[lane * rows + r]. For any number of lanes.
  using step_spread = void(const lane_steps& steps, const float* x, size_t rows, float* sums);
  step_spread* spread_steps[lane_steps::formats];
  step_spread* spread_steps_narrow[lane_steps::formats];

  // Eight lanes in two halves. A step has two starts, and four weights for each lane: they belong to four inputs from
  // the start of its half on, and to four sums, which are added as (0 + 2) + (1 + 3).
  step_sum *sum_blocks, *sum_blocks_narrow;
};

VELT_BUILDS(sparse_kernels, sparse_table);

}  // namespace velt
