#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t { KERNEL_GUMBELMAX = 0xd00, KERNEL_RANDOM = 0x2000 };

struct random_op_params {
  uint32_t first, second;                      // the bits of low and high, of mean and deviation, or of the probability
  uint32_t seed;
  uint8_t distribution;                        // random_distribution
  uint8_t single_thread;
  uint8_t is_shaped_like, has_seed_input;

  // Choices have these in place of the first two.
  bool are_logits() const { return first != 0; }
  int32_t size() const { return static_cast<int32_t>(second); }
};
static_assert(sizeof(random_op_params) == 16);

struct gumbelmax_params {
  float alpha, beta;                           // of the noise
  uint64_t count, samples;                     // elements of input and output
  uint64_t buffer_size;
};
static_assert(sizeof(gumbelmax_params) == 32);

// What such an operation keeps: so many values of noise, and how many of them are there.
constexpr uint64_t gumbel_buffer_size = 4096;
constexpr uint64_t gumbel_memory_bytes(uint64_t buffer_size) { return 4 * buffer_size + sizeof(uint64_t); }

}  // namespace velt
