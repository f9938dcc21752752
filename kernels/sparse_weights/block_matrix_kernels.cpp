#include "kernels/sparse_weights/block_matrix.h"

#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

using lanes_16 = twice<lanes>;

// Layouts of a block. `broadcast_inputs` returns the elements of x by which the 16 values of a block are multiplied.
struct block_4x4 {
  static constexpr size_t rows = 4;
  static lanes_16 broadcast_inputs(const float* x, size_t column) {
    const lanes four_inputs = broadcast_to_halves(x + 4 * column);
#ifdef __AVX__
    return {_mm256_permutevar_ps(four_inputs.v, _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1)),
            _mm256_permutevar_ps(four_inputs.v, _mm256_setr_epi32(2, 2, 2, 2, 3, 3, 3, 3))};
#else
    const __m128 v = four_inputs.lo;
    return {{_mm_shuffle_ps(v, v, 0x00), _mm_shuffle_ps(v, v, 0x55)},
            {_mm_shuffle_ps(v, v, 0xaa), _mm_shuffle_ps(v, v, 0xff)}};
#endif
  }
  // Adds the four columns of a block as (0 + 2) + (1 + 3).
  static void store_sums(lanes_16 sums, float* y) {
    const lanes half_sums = sums.lower() + sums.upper();
    float quarter_sums[8];
    (half_sums + upper_halves(half_sums, half_sums)).store(quarter_sums);
    std::memcpy(y, quarter_sums, rows * sizeof(float));
  }
};
struct block_16x1 {
  static constexpr size_t rows = 16;
  static lanes_16 broadcast_inputs(const float* x, size_t column) { return lanes_16(x[column]); }
  static void store_sums(lanes_16 sums, float* y) { sums.store(y); }
};

// Multiplies rows of blocks by the vector x, and stores the products in y. The matrix is sparse: only blocks with
// nonzero values are stored. Block row i has the blocks row_offsets[i] up to row_offsets[i + 1] - 1. A block has 16
// values: 4 x 4, column by column, or 16 x 1. `Block` is the class for one of these layouts. `Block::broadcast_inputs`
// returns the element of x by which each of the 16 values is multiplied. Even and odd blocks are accumulated in
// separate sums.
template <class Block>
void multiply_blocks(const block_rows& matrix, size_t block_row_count, const float* x, float* y) {
  const auto multiply_block = [&](size_t block) {
    const half* const values = matrix.values + block * values_per_block;
    return lanes_16(f16::load(values), f16::load(values + 8)) *
           Block::broadcast_inputs(x, matrix.column_indices[block]);
  };
  for (size_t block_row = 0; block_row < block_row_count; ++block_row) {
    lanes_16 even_sums(0.0f), odd_sums(0.0f);
    size_t block = matrix.row_offsets[block_row];
    const size_t end = matrix.row_offsets[block_row + 1];
    for (; block + 2 <= end; block += 2) {
      even_sums = even_sums + multiply_block(block);
      odd_sums = odd_sums + multiply_block(block + 1);
    }
    lanes_16 sums = even_sums + odd_sums;
    const bool has_last_block = block < end;
    if (has_last_block) sums = sums + multiply_block(block);
    Block::store_sums(sums, y);
    y += Block::rows;
  }
}

}  // namespace

constinit const block_matrix_kernels block_matrix_table = {multiply_blocks<block_4x4>, multiply_blocks<block_16x1>};

}  // namespace velt::VELT_ISA
