#include "kernels/sparse_weights/sparse_kernels.h"

#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// E is the type in which sums are kept.
template <class E, class Block> void sum_block(const tap* taps, size_t count, const float* x, float* sums) {
  Block sum = Block::load(sums);
  for (const tap* t = taps; t < taps + count; ++t)
    sum = rounded<E>(sum + Block(t->weight) * Block::load(x + t->place));
  sum.store(sums);
}

template <class E> void sum_taps(const tap* taps, size_t count, const float* x, size_t n, float* sums) {
  using four = twice<twice<lanes>>;
  using eight = twice<four>;
  size_t i = 0;
  for (; i + 64 <= n; i += 64) sum_block<E, eight>(taps, count, x + i, sums + i);
  if (i + 32 <= n) sum_block<E, four>(taps, count, x + i, sums + i), i += 32;
  if (i + 16 <= n) sum_block<E, twice<lanes>>(taps, count, x + i, sums + i), i += 16;
  for (; i < n; i += 8) sum_block<E, lanes>(taps, count, x + i, sums + i);
}

}  // namespace

constinit const sparse_kernels sparse_table = {sum_taps<f32>, sum_taps<f16>};

}  // namespace velt::VELT_ISA
