// Functions that execute activations and softmax in graphs.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/activation/records.h"

namespace velt {

// Returns the activation function of an operation with its parameters. These are inputs of the operation if there are
// any, and otherwise constants in `params`. Alpha is input 1 and beta input 2, so beta can only be an input if alpha is
// one, too.
VELTActivation load_activation(const OpCall& call, const velt_graph_activation_params& params);

int execute_elementwise_activation_op(const OpCall& call);
int execute_elementwise_activation_dynamic_op(const OpCall& call);
int execute_channelwise_activation_op(const OpCall& call);
int execute_channelwise_activation_dynamic_op(const OpCall& call);
int execute_softmax_op(const OpCall& call);
int execute_softmax_dynamic_op(const OpCall& call);

}  // namespace velt
