// Shape inference for attention and fused blocks of speech and language models, whose sequences may have any length.
// Only devices have kernels for them.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int deduce_sdpa_shapes(const ShapeCall& call);
int deduce_korv_mha_shapes(const ShapeCall& call);

enum class block_kind { feed_forward, norm, rotary_attention, cross_attention, three_feed_forward };
struct block_form {
  block_kind kind;
  int64_t steps_per_block = 32;          // time steps in a block of activations
  int64_t width_factor = 1;              // scratch memory per time step, as a multiple of the widest layer's width
};
int deduce_soundstorm_shapes(const ShapeCall& call, const block_form& form);

}  // namespace velt
