// Constants of fused blocks in the order in which their kernels read them. Everything is copied when it is written.
#pragma once

#include "graph/compiler/subgraph.h"

#include <span>

namespace velt::graph_compiler::op {

// Neighbouring rows of a matrix, or elements of a vector.
struct row_range { int64_t first, count; };

// The columns of a matrix in groups of 32 that lie together: [columns / 32, rows, 32]. Stored as [columns, rows] when
// `transposed`; there are whole groups only.
Tensor* repack_matmul_weights(Subgraph& block, const TensorConstant& weights, bool transposed);

// Ranges of rows of [R, C], one behind the other, each in groups of 32 rows that lie column by column. A range that is
// no multiple of 32 is one group. `ending` belongs to the new constant's name.
Tensor* repack_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                    const std::string& ending);
// The same ranges of a vector.
Tensor* repack_elements(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                        const std::string& ending);
// [S, F] as [S / 32 rounded up, F, 32]; the last row fills what the last group lacks. F is even: neighbouring columns
// may change places.
Tensor* repack_table(Subgraph& block, const TensorConstant& table, bool swaps_pairs, const std::string& ending);

}  // namespace velt::graph_compiler::op
