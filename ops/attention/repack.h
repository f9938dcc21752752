// Packs constants of fused blocks in the order in which kernels read them. Data is only copied when the graph is
// written.
#pragma once

#include "graph/compiler/subgraph.h"

#include <span>

namespace velt::graph_compiler::op {

// Adjacent rows of a matrix, or elements of a vector.
struct row_range { int64_t first, count; };

// Packs the columns of a matrix in groups of 32: [columns / 32, rows, 32]. The matrix is stored as [columns, rows] if
// `transposed`. The number of columns is a multiple of 32.
Tensor* repack_matmul_weights(Subgraph& block, const TensorConstant& weights, bool transposed);

// Packs ranges of rows of an [R, C] matrix one after another, each in groups of 32 rows that are stored column by
// column. A range whose size isn't a multiple of 32 is one group. `name_suffix` is part of the new constant's name.
Tensor* repack_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                    const std::string& name_suffix);
// Packs such ranges of a vector.
Tensor* repack_elements(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                        const std::string& name_suffix);
// Packs [S, F] as [ceil(S / 32), F, 32], and pads the last group with copies of the last row. F is even. With
// `swap_pairs`, the two columns of each pair are exchanged.
Tensor* repack_table(Subgraph& block, const TensorConstant& table, bool swap_pairs, const std::string& name_suffix);

}  // namespace velt::graph_compiler::op
