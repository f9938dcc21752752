// Transposes matrices of compressed weights.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Whether so many adjacent elements along an axis share a palette or scale that they can be decompressed fast.
// Otherwise, decompression takes several times as long.
bool has_long_blocks(const Operation& decompression, size_t axis);

// Whether `transpose_weights` supports the operation, and the transposed weights can be decompressed fast. All operands
// must be constant.
//
// One of these conditions must hold:
// - Many adjacent elements of a transposed row share a palette or scale.
// - Each element of a transposed row has its own scale, and either the transposed rows have at least `min_row_length`
//   elements, or each original row has a single scale.
bool can_transpose_weights(const Operation& decompression, int64_t min_row_length = 32);

// Transposes the constant inputs of an operation that decompresses weights, and adapts the shape of its output.
void transpose_weights(Operation& decompression);

}  // namespace velt::graph_compiler::op
