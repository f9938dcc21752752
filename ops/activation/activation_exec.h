// Executors of activations and softmax.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_elementwise_activation_op(const OpCall& call);
int execute_elementwise_activation_dynamic_op(const OpCall& call);
int execute_channelwise_activation_op(const OpCall& call);
int execute_channelwise_activation_dynamic_op(const OpCall& call);
int execute_softmax_op(const OpCall& call);
int execute_softmax_dynamic_op(const OpCall& call);

}  // namespace velt
