// What an operation restores that takes codes, scales, and perhaps zero points or a table.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// For `kbit_dequantize` and `dequantize`. Operands without data have none here either.
dequantizer read_dequantizer(const OpCall& call);

}  // namespace velt
