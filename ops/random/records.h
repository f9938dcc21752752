#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t { KERNEL_GUMBELMAX = 0xd00, KERNEL_RANDOM = 0x2000 };

struct random_op_params {
  // The bits of two floats: minimum and maximum, or mean and standard deviation, or a probability and 0, depending on
  // the distribution.
  uint32_t first, second;
  uint32_t seed;
  uint8_t distribution;                        // a value of `random_distribution`
  uint8_t single_thread;
  uint8_t is_shaped_like, has_seed_input;

  // The parameters of categorical distributions, which `first` and `second` contain instead of floats: whether the
  // input holds logits instead of probabilities, and the number of samples.
  bool are_logits() const { return first != 0; }
  int32_t size() const { return static_cast<int32_t>(second); }
};
static_assert(sizeof(random_op_params) == 16);

struct gumbelmax_params {
  float alpha, beta;                           // parameters of the noise, see `random_kernels::fill_gumbel`
  uint64_t count, samples;                     // number of classes, and number of samples
  uint64_t buffer_size;
};
static_assert(sizeof(gumbelmax_params) == 32);

// The persistent memory of the operation `gumbelmax` has `buffer_size` floats of noise, followed by the number of valid
// floats.
constexpr uint64_t gumbel_buffer_size = 4096;
constexpr uint64_t gumbel_memory_bytes(uint64_t buffer_size) { return 4 * buffer_size + sizeof(uint64_t); }

}  // namespace velt
