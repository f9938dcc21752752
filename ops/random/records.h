#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

enum : uint32_t { KERNEL_RANDOM = 0x2000 };

struct random_op_params {
  union { float first; uint8_t are_logits; };  // low, mean or probability
  union { float second; int32_t size; };       // high or deviation
  uint32_t seed;
  uint8_t distribution;                        // random_distribution
  uint8_t single_thread;
  uint8_t is_shaped_like, has_seed_input;
};
static_assert(sizeof(random_op_params) == 16);

}  // namespace velt
