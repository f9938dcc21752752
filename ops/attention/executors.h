// Executors of fused transformer blocks. records.h lists the operands of each kernel.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_rotation_op(const OpCall& call);
int execute_matmul_softmax_matmul_op(const OpCall& call);
int execute_attention_op(const OpCall& call);

// Execute the attention of speech models, and deduce its shapes.
int execute_tts_nlp_op(const OpCall& call);
int deduce_tts_nlp_shapes(const ShapeCall& call);

}  // namespace velt
