// Plans how the constants of fused transformer blocks are packed, in the order in which kernels read them. The data is
// only copied when the graph is written.
#pragma once

#include "graph/compiler/subgraph.h"

#include <span>

namespace velt::graph_compiler::op {

// A range of rows of a matrix, or of elements of a vector.
struct row_range { int64_t first, count; };

// Packs the columns of a matrix in groups of 32: [columns / 32, rows, 32]. If `transposed`, the matrix is stored as
// [columns, rows]. The number of columns must be a multiple of 32.
Tensor* repack_matmul_weights(Subgraph& block, const TensorConstant& weights, bool transposed);

// Packs ranges of rows of an [R, C] matrix one after another. A range is split into groups of 32 rows, which are stored
// column by column. A range whose size isn't a multiple of 32 forms a single group. `name_suffix` is added to the name
// of the new constant.
Tensor* repack_weight_rows(Subgraph& block, const TensorConstant& matrix, std::span<const row_range> ranges,
                           const std::string& name_suffix);
// Returns a new constant that concatenates ranges of elements of a vector.
Tensor* concatenate_element_ranges(Subgraph& block, const TensorConstant& vector, std::span<const row_range> ranges,
                                   const std::string& name_suffix);
// Packs a table of cosines or sines from [S, F] to [ceil(S / 32), F, 32]. The last group is padded with copies of the
// last row. F must be even. `order` says whether the two columns of each pair are swapped.
enum class pair_order { unchanged, swapped };
Tensor* repack_rotation_table(Subgraph& block, const TensorConstant& table, pair_order order,
                              const std::string& name_suffix);

}  // namespace velt::graph_compiler::op
