// Computes a part of a contraction on a single thread.
#pragma once

#include "kernels/contraction/contraction.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// Maximum size of a tile.
inline constexpr size_t max_tile_rows = 256, max_tile_columns = 256;
// fp32 sums of at least this many terms are split into partial sums, since each addition rounds.
inline constexpr size_t min_split_terms = 1 << 16;
// Maximum `terms_per_partial_sum` of a plan with transposed copies of the operands: two columns of terms must fit into
// a panel. Results of long sums depend on it, since transposed copies split them at other terms.
inline constexpr size_t max_transposed_terms = k_block_size * max_tile_rows / 2 - 32;

// Computes a tile of the output, with rows along `row_dim` of the plan and columns along `column_dim`, for some
// positions of its `batch`. Uses the scratch buffer of the thread.
void compute_contraction_tile(const contraction_plan& plan, void* out, const void* a, const void* b,
                              const matrix_tile& tile, range batch_items);

}  // namespace velt
