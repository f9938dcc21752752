#include "kernels/sparse_weights/block_matrix.h"

#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

using pair = twice<lanes>;

// What a block's values are multiplied by: each of its inputs, for all rows of its column.
struct square {
  static constexpr size_t rows = 4;
  static pair inputs(const float* x, size_t column) {
    const lanes four = load_twice(x + 4 * column);
#ifdef __AVX__
    return {_mm256_permutevar_ps(four.v, _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1)),
            _mm256_permutevar_ps(four.v, _mm256_setr_epi32(2, 2, 2, 2, 3, 3, 3, 3))};
#else
    const __m128 v = four.lo;
    return {{_mm_shuffle_ps(v, v, 0x00), _mm_shuffle_ps(v, v, 0x55)},
            {_mm_shuffle_ps(v, v, 0xaa), _mm_shuffle_ps(v, v, 0xff)}};
#endif
  }
  // The sums of columns 0 and 2, and of 1 and 3, are added first.
  static void store(pair sums, float* y) {
    const lanes both = sums.lower() + sums.upper();
    float column[8];
    (both + upper_halves(both, both)).store(column);
    std::memcpy(y, column, rows * sizeof(float));
  }
};
struct column {
  static constexpr size_t rows = 16;
  static pair inputs(const float* x, size_t column) { return pair(x[column]); }
  static void store(pair sums, float* y) { sums.store(y); }
};

template <class Block> void multiply(const block_rows& of, size_t count, const float* x, float* y) {
  const auto product = [&](size_t k) {
    const half* const values = of.values + k * values_of_block;
    return pair(f16::load(values), f16::load(values + 8)) * Block::inputs(x, of.columns[k]);
  };
  for (size_t i = 0; i < count; ++i, y += Block::rows) {
    pair even(0.0f), odd(0.0f);
    size_t k = of.offsets[i];
    const size_t end = of.offsets[i + 1];
    for (; k + 2 <= end; k += 2) {
      even = even + product(k);
      odd = odd + product(k + 1);
    }
    pair sums = even + odd;
    if (k < end) sums = sums + product(k);
    Block::store(sums, y);
  }
}

}  // namespace

constinit const block_matrix_kernels block_matrix_table = {multiply<square>, multiply<column>};

}  // namespace velt::VELT_ISA
