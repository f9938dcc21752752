// Shapes of attention and of fused speech and language blocks whose sequences have any length. Their kernels run on
// devices only.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int deduce_sdpa_shapes(const ShapeCall& call);                 // 0x2400, 0x2401
int deduce_korv_mha_shapes(const ShapeCall& call);             // 0x1d36
int deduce_soundstorm_shapes(const ShapeCall& call);           // 0x1d42 to 0x1d4b, 0x1d50 to 0x1d54

}  // namespace velt
