// Executors of convolutions of three dimensions.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_conv_3d_op(const OpCall& call);
int execute_conv_3d_sme2_op(const OpCall& call);
int execute_conv_trans_3d_intel_op(const OpCall& call);
int execute_conv_trans_3d_sme2_op(const OpCall& call);

}  // namespace velt
