// Kernels of layers with sparse weights.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// A weight, and the offset of the input that it multiplies, in elements.
struct tap {
  uint32_t offset;
  float weight;
};

// Weights of adjacent outputs, one output per lane, interleaved step by step. All lanes of a step share a window of the
// inputs. Each lane has a code that selects one input of this window, or none.
struct interleaved_weights {
  enum code_format : uint8_t {
    fp32,                                            // fp32, 8-bit codes: 4p for input p of 8, from 32 on: no input
    fp16,                                            // fp16, 8-bit codes: 2p for input p of 16, from 32 on: no input
    fp16_nibbles_8, fp16_nibbles_16,                 // fp16, 4-bit codes: 2p for input p of 8; p for input p of 16
    format_count
  };
  code_format codes_format = fp32;
  size_t lane_count = 0, step_count = 0;
  const uint32_t* window_starts = nullptr;           // first input of each step's window
  const std::byte *codes = nullptr, *weights = nullptr;
  size_t code_stride = 0, weight_stride = 0;         // in bytes, from one step to the next
};
// Return the position of lane r's 4-bit code: codes of 32 lanes take 16 bytes, lanes 0 to 15 the first 8 of them. Byte
// r % 8 has the code in its upper half if r / 8 is odd.
constexpr size_t nibble_byte(size_t r) { return r % 8 + r / 16 * 8; }
constexpr unsigned nibble_shift(size_t r) { return r / 8 % 2 * 4; }

inline constexpr size_t max_window_size = 16;        // inputs in a window

struct sparse_kernels {
  // Accumulates n sums that have the same taps, such as those of adjacent pixels or batch items: for each tap in order,
  // and all i < n, sums[i] += weight * x[offset + i]. Products are rounded before they are added (no FMA). The taps are
  // read once for up to 64 sums. x and `sums` are accessed up to the next multiple of 8 after n.
  using sum_taps_function = void(const tap* taps, size_t tap_count, const float* x, size_t n, float* sums);
  sum_taps_function *sum_taps;
  sum_taps_function *sum_taps_fp16;                  // rounds each sum to fp16 after every tap
  sum_taps_function *sum_tap_pairs, *sum_tap_quads;  // add 2 or 4 products to each other, and then to the sum

  // `sum_steps` computes the product of the weights and few rows of input: sums[r * sums_row_stride + lane].
  // - Each input row is followed by max_window_size - 1 zeros.
  // - lane_count is a multiple of 32, or 4 for fp32, 8 for fp16, and 16 for fp16_nibbles_16.
  // - Each row of sums has space for at least 8 values.
  //
  // It is faster than `accumulate_steps` for up to `max_few_rows` rows.
  size_t max_few_rows;
  using sum_steps_function = void(const interleaved_weights& steps, const float* x, size_t x_row_stride, size_t rows,
                                  float* sums, size_t sums_row_stride);
  sum_steps_function* sum_steps[interleaved_weights::format_count];
  sum_steps_function* sum_steps_fp16[interleaved_weights::format_count];

  // `accumulate_steps` computes the same for 8, 16, 32 or 64 contiguous rows: input i of row r is x[i * rows + r], and
  // products are added to sums[lane * rows + r]. lane_count is a power of two.
  using accumulate_steps_function = void(const interleaved_weights& steps, const float* x, size_t rows, float* sums);
  accumulate_steps_function* accumulate_steps[interleaved_weights::format_count];
  accumulate_steps_function* accumulate_steps_fp16[interleaved_weights::format_count];

  // Compute the product of 4 x 4 blocks: each step has two blocks, for lanes 0 to 3 and 4 to 7, and a window start for
  // each of them. The four inputs of a block are accumulated in four sums, which are added as (0 + 2) + (1 + 3).
  sum_steps_function *sum_4x4_blocks, *sum_4x4_blocks_fp16;
};

VELT_BUILDS(sparse_kernels, sparse_table);

}  // namespace velt
