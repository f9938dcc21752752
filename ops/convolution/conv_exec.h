#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_conv_version_2_op(const OpCall& call);
int execute_conv_winograd_op(const OpCall& call);
int execute_conv_special_op(const OpCall& call);
int execute_conv_version_2_dynamic_op(const OpCall& call);
int execute_conv_manipulate_input_op(const OpCall& call);

}  // namespace velt
