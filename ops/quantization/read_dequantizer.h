// Converts dequantization operations of a graph to the arguments of `dequantize`.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// Returns the arguments of `dequantize` for a dequantization operation. Supports all such operations except those with
// repacked weights. If an operand has no data, neither does its view in the result.
dequantizer read_dequantizer(const OpCall& call);

}  // namespace velt
