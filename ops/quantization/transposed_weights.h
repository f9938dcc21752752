// Transposes compressed matrices of weights.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Whether many adjacent elements along an axis share a palette or scale. Otherwise decompressing them takes several
// times as long.
bool has_long_blocks(const Operation& decompression, size_t axis);

// Whether `transpose_weights` supports the operation and the result is fast to decompress. For this, many adjacent
// elements of a transposed row must share a palette or scale. Elements may also have a scale of their own if rows are
// long, or if each original row has a single scale. All operands must be constant.
bool can_transpose_weights(const Operation& decompression);

// Transposes the constants of the operation, and its result.
void transpose_weights(Operation& decompression);

}  // namespace velt::graph_compiler::op
