// Kernels that multiply inputs by sparse weights.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// A weight, and the offset in elements of the input that is multiplied by this weight.
struct tap {
  uint32_t offset;
  float weight;
};

// Weights of adjacent outputs, with one output per lane. The weights are stored step by step. In each step, all lanes
// share a window of adjacent inputs. The code of a lane selects one input of the window, or none.
struct interleaved_weights {
  enum code_format : uint8_t {
    fp32,                                            // fp32 weights, 8-bit codes: 4 * i selects input i of a window of
                                                     // 8; codes from 32 on select no input
    fp16,                                            // fp16 weights, 8-bit codes: 2 * i selects input i of a window of
                                                     // 16; codes from 32 on select no input
    fp16_nibbles_8, fp16_nibbles_16,                 // fp16 weights, 4-bit codes: 2 * i selects input i of a window of
                                                     // 8, or i selects input i of a window of 16
    format_count
  };
  code_format codes_format = fp32;
  size_t lane_count = 0, step_count = 0;
  const uint32_t* window_starts = nullptr;           // first input of the window in each step
  const std::byte *codes = nullptr, *weights = nullptr;
  size_t code_stride = 0, weight_stride = 0;         // distance between the codes, or weights, of successive steps, in
                                                     // bytes
};
// `nibble_byte` and `nibble_shift` locate the 4-bit code of lane r. The codes of 32 lanes take 16 bytes: lanes 0 to 15
// the first 8 bytes, and lanes 16 to 31 the other ones. Each byte has the codes of lanes r and r + 8, with lane r in
// the lower half.
constexpr size_t nibble_byte(size_t r) { return r % 8 + r / 16 * 8; }
constexpr unsigned nibble_shift(size_t r) { return r / 8 % 2 * 4; }

inline constexpr size_t max_window_size = 16;        // maximum number of inputs in a window

struct sparse_kernels {
  // Accumulates n sums that use the same taps, such as those of adjacent pixels or batch items. Adds weight * x[offset
  // + i] to sums[i], for each tap in order and for i < n. Products are rounded before they are added (no FMA). The taps
  // are read once for up to 64 sums. x and `sums` are accessed up to the next multiple of 8 after n.
  using sum_taps_function = void(const tap* taps, size_t tap_count, const float* x, size_t n, float* sums);
  sum_taps_function *sum_taps;
  sum_taps_function *sum_taps_fp16;                  // rounds the sums to fp16 after each tap
  sum_taps_function *sum_tap_pairs, *sum_tap_quads;  // add 2 or 4 products to each other before adding them to the sum;
                                                     // tap_count must be a multiple of 2 or 4

  // `multiply_few_rows` multiplies a few input rows by the weights, and stores the result of row r and lane l in sums[r
  // * sums_row_stride + l].
  // - Each input row must be followed by max_window_size - 1 zeros.
  // - lane_count must be a multiple of 32, or 4 for `fp32`, 8 for `fp16`, and 16 for `fp16_nibbles_16`.
  // - Each row of sums must have space for at least 8 values.
  //
  // For up to `max_few_rows` rows, this function is faster than `multiply_many_rows`. Both functions add the products
  // of a lane in the order of the steps, so that results don't depend on the number of rows.
  size_t max_few_rows;
  using few_rows_function = void(const interleaved_weights& weight_matrix, const float* x, size_t x_row_stride,
                                 size_t rows, float* sums, size_t sums_row_stride);
  few_rows_function* multiply_few_rows[interleaved_weights::format_count];
  few_rows_function* multiply_few_rows_fp16[interleaved_weights::format_count];

  // `multiply_many_rows` multiplies 8, 16, 32 or 64 interleaved input rows by the weights. Input i of row r is x[i *
  // rows + r]. Products of row r and lane l are added to sums[l * rows + r]. lane_count must be a power of two.
  using many_rows_function = void(const interleaved_weights& weight_matrix, const float* x, size_t rows, float* sums);
  many_rows_function* multiply_many_rows[interleaved_weights::format_count];
  many_rows_function* multiply_many_rows_fp16[interleaved_weights::format_count];

  // Multiply input rows by blocks of 4 x 4 weights. Each step has one block for lanes 0 to 3 and one for lanes 4 to 7,
  // and each block has its own window start. The products of the four inputs of a block are accumulated in separate
  // sums, which are added as (0 + 2) + (1 + 3).
  few_rows_function *multiply_4x4_blocks, *multiply_4x4_blocks_fp16;
};

VELT_BUILDS(sparse_kernels, sparse_table);

}  // namespace velt
