// What runs the records in `records.h`.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_resize_op(const OpCall& call);
int execute_resample_op(const OpCall& call);
int execute_affine_op(const OpCall& call);
int execute_crop_resize_op(const OpCall& call);

}  // namespace velt
