/*
 * Multiplies eight rows of an image plane by one or two planes of deltas and adds the products to
 * the caller's sums. Whole blocks of eight columns go through add_blocks, the remaining columns
 * through a scalar loop. Sums continue from call to call, so they need initial values.
 */
#include "kernels/convolution/gradient/plane_kernels.h"

#include <cstring>
#include <utility>

namespace velt::VELT_ISA {
namespace {

using eight = float __attribute__((vector_size(32)));
// memcpy allows any address, so rows need no 32-byte alignment.
inline void load(eight& to, const float* from) { std::memcpy(&to, from, sizeof to); }

// Sums are numbered at compile time, so that they stay in registers.
template <size_t Outputs, size_t... Row> void add_blocks(const plane_rows_sums& p, std::index_sequence<Row...>) {
  // Row * 0 only expands the pack, to one zero vector per row.
  eight first[] = {eight{} + static_cast<float>(Row * 0)...}, second[] = {eight{} + static_cast<float>(Row * 0)...};
  (load(first[Row], p.sums + 8 * Row), ...);
  if constexpr (Outputs == 2) (load(second[Row], p.sums + 64 + 8 * Row), ...);
  const auto add = [&](eight& a, eight& b, const float* x, const float* g) __attribute__((always_inline)) {
    eight image, deltas;
    load(image, x), load(deltas, g);
    a = a + deltas * image;
    if constexpr (Outputs == 2) load(deltas, g + p.delta_plane), b = b + deltas * image;
  };
  for (size_t x = 0; x + 8 <= p.columns; x += 8)
    (add(first[Row], second[Row], p.image + Row * p.image_row + x, p.deltas + Row * p.delta_row + x), ...);
  (std::memcpy(p.sums + 8 * Row, &first[Row], 32), ...);
  if constexpr (Outputs == 2) (std::memcpy(p.sums + 64 + 8 * Row, &second[Row], 32), ...);
}

void add_rows(const plane_rows_sums& p) {
  if (p.outputs == 2) add_blocks<2>(p, std::make_index_sequence<8>());
  else add_blocks<1>(p, std::make_index_sequence<8>());
  // With 20 columns, this adds columns 16 to 19. For two outputs, row 3 of the second goes to
  // sums[128 + 8 + 3].
  for (size_t o = 0; o < p.outputs; ++o)
    for (size_t x = p.columns / 8 * 8; x < p.columns; ++x)
      for (size_t row = 0; row < 8; ++row)
        p.sums[p.outputs * 64 + o * 8 + row] +=
            p.deltas[o * p.delta_plane + row * p.delta_row + x] * p.image[row * p.image_row + x];
}

}  // namespace

const plane_kernels plane_table{add_rows};

}  // namespace velt::VELT_ISA
