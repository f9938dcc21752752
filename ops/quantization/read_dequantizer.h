// Reads the arguments of operations that dequantize.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// Supports all kernels except those with repacked weights. Operands without data also have none in the result.
dequantizer read_dequantizer(const OpCall& call);

}  // namespace velt
