// Shapes of attention and of fused speech and language blocks whose sequences have any length. Their kernels run on
// devices only.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int deduce_sdpa_shapes(const ShapeCall& call);
int deduce_korv_mha_shapes(const ShapeCall& call);

enum class block_kind { layers, norm, rotary_attention, cross_attention, three_layers };
struct block_form {
  block_kind kind;
  int64_t steps = 32;                    // in a block
  int64_t widening = 1;                  // of the widest layer
};
int deduce_soundstorm_shapes(const ShapeCall& call, const block_form& form);

}  // namespace velt
