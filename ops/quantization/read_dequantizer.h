// What an operation restores that takes codes, scales, and perhaps zero points or a table.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// For all kernels but those of repacked weights. Operands without data have none here either.
dequantizer read_dequantizer(const OpCall& call);

}  // namespace velt
