#include "kernels/gemm/gemm_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// --- What becomes of the sums -----------------------------------------------------------------------

lanes updated(const gemm_block& g, lanes sums, lanes bias, const float* c) {
  return (g.keep ? lanes::load(c) * lanes(g.beta) : lanes(0.0f)) + sums + bias;
}

void update(const gemm_block& g, size_t i, size_t j, float sum) {
  float* c = g.c + i + j * g.c_column;
  *c = (g.keep ? *c * g.beta : 0.0f) + sum + (g.bias ? g.bias[i] : 0.0f);
}

lanes bias_of(const gemm_block& g, size_t i) { return g.bias ? lanes::load(g.bias + i) : lanes(0.0f); }

// --- Full groups of rows ----------------------------------------------------------------------------

const float* rows_of(const gemm_block& g, size_t i) { return g.a + i / gemm_sliver * g.a_sliver + i % gemm_sliver; }

// 8 * Vectors rows by Columns columns, every sum in the order of p. The sums fill half of the registers, or a
// little more: with fewer, additions wait for each other.
template <size_t Columns, size_t Vectors> void tile(const gemm_block& g, size_t i, size_t j) {
  const float *a = rows_of(g, i), *b = g.b + j * g.b_column;
  lanes sums[Columns][Vectors];
  for (auto& column : sums)
    for (lanes& s : column) s = lanes(0.0f);
  for (size_t c = 0; c < Columns; ++c) __builtin_prefetch(g.c + i + (j + c) * g.c_column, 1);
  for (size_t p = 0; p < g.depth; ++p, a += gemm_sliver) {
    lanes rows[Vectors];
    for (size_t v = 0; v < Vectors; ++v) rows[v] = lanes::load(a + 8 * v);
    for (size_t c = 0; c < Columns; ++c) {
      const lanes factor(b[p + c * gemm_depth]);
      for (size_t v = 0; v < Vectors; ++v) sums[c][v] = sums[c][v] + rows[v] * factor;
    }
  }
  for (size_t v = 0; v < Vectors; ++v) {
    const lanes bias = bias_of(g, i + 8 * v);
    for (size_t c = 0; c < Columns; ++c) {
      float* out = g.c + i + 8 * v + (j + c) * g.c_column;
      updated(g, sums[c][v], bias, out).store(out);
    }
  }
}

// 8 rows by a few of the last n % 8 columns: four sums each, by p % 4.
template <size_t Columns> void last_columns(const gemm_block& g, size_t i, size_t j) {
  const float *a = rows_of(g, i), *b = g.b + j * g.b_column;
  lanes sums[Columns][4];
  for (auto& column : sums)
    for (lanes& s : column) s = lanes(0.0f);
  size_t p = 0;
  for (; g.depth - p >= 4; p += 4)
    for (size_t r = 0; r < 4; ++r, a += g.a_step) {
      const lanes rows = lanes::load(a);
      for (size_t c = 0; c < Columns; ++c)
        sums[c][r] = sums[c][r] + rows * lanes(b[p + r + c * g.b_column]);
    }
  lanes total[Columns];
  for (size_t c = 0; c < Columns; ++c) total[c] = (sums[c][3] + sums[c][2]) + (sums[c][1] + sums[c][0]);
  for (; p < g.depth; ++p, a += g.a_step)
    for (size_t c = 0; c < Columns; ++c) total[c] = total[c] + lanes::load(a) * lanes(b[p + c * g.b_column]);
  for (size_t c = 0; c < Columns; ++c) {
    float* out = g.c + i + (j + c) * g.c_column;
    updated(g, total[c], bias_of(g, i), out).store(out);
  }
}

// --- The last m % 8 rows ----------------------------------------------------------------------------

// One of them by 8 columns. A register holds the four sums of two columns.
void last_row(const gemm_block& g, size_t row, size_t i, size_t j) {
  const float *a = g.a_rows + row * gemm_depth, *b = g.b + j * g.b_column;
  lanes sums[4] = {0.0f, 0.0f, 0.0f, 0.0f};
  size_t p = 0;
  for (; g.depth - p >= 4; p += 4) {
    const lanes factors = load_twice(a + p);
    for (size_t c = 0; c < 4; ++c)
      sums[c] = sums[c] + load_pair(b + p + c * g.b_column, b + p + (c + 4) * g.b_column) * factors;
  }
  float total[8];
  add_neighbours(add_neighbours(sums[0], sums[1]), add_neighbours(sums[2], sums[3])).store(total);
  for (size_t c = 0; c < 8; ++c) {
    for (size_t q = p; q < g.depth; ++q) total[c] += a[q] * b[q + c * g.b_column];
    update(g, i, j + c, total[c]);
  }
}

// All ones from lane 8 - n on, when read from element n.
constexpr uint32_t all = ~0u;
alignas(32) constexpr uint32_t last_lanes[16] = {0, 0, 0, 0, 0, 0, 0, 0, all, all, all, all, all, all, all, all};
lanes keep_last(lanes x, size_t n) { return x & from_bits(int_lanes::load(reinterpret_cast<const int32_t*>(last_lanes) + n)); }

float sum_across(lanes x) {
  float v[8];
  x.store(v);
  return ((v[0] + v[4]) + (v[2] + v[6])) + ((v[1] + v[5]) + (v[3] + v[7]));
}

// Sum of x[i] * y[i] for n >= 8 neighbours. Four sums of 8 lanes take turns; the last block ends with the last
// element and counts only what no other block has had.
float sdot_neighbours(size_t n, const float* x, const float* y) {
  const auto product = [&](size_t i) { return lanes::load(x + i) * lanes::load(y + i); };
  if (n == 8) return sum_across(product(0));
  const size_t rest = (n - 1) % 8 + 1, last = n - 8;
  lanes sums[4] = {product(0), keep_last(product(last), rest), 0.0f, 0.0f};
  size_t i = 8;
  for (; n - i > 32; i += 32)
    for (size_t k = 0; k < 4; ++k) sums[k] = sums[k] + product(i + 8 * k);
  if (n - i > 16) {
    for (size_t k = 0; k < 2; ++k) sums[k] = sums[k] + product(i + 8 * k);
    i += 16;
  }
  if (n - i > 8) sums[0] = sums[0] + product(i);
  return sum_across((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

float sdot(size_t n, const float* x, ptrdiff_t x_step, const float* y, ptrdiff_t y_step) {
  if (x_step == 1 && y_step == 1 && n >= 8) return sdot_neighbours(n, x, y);
  float sums[4] = {};
  for (size_t i = 0; i < n; ++i, x += x_step, y += y_step) sums[i % 4] += *x * *y;
  return (sums[3] + sums[1]) + (sums[0] + sums[2]);
}

// --- One block --------------------------------------------------------------------------------------

// A register of 8 floats takes 16 of 16 places for two vectors of rows by 4 columns; the SSE build needs two
// registers for each 8 rows.
#ifdef __AVX__
constexpr size_t tile_vectors = 2;
#else
constexpr size_t tile_vectors = 1;
#endif

// Full groups of columns: 6 at a time, and 4 at a time where 6 would leave 2.
template <size_t Vectors> void tiles(const gemm_block& g, size_t i, size_t columns) {
  for (size_t j = 0; j < columns;) {
    const size_t rest = columns - j;
    if (rest == 4 || rest == 8) tile<4, Vectors>(g, i, j), j += 4;
    else tile<6, Vectors>(g, i, j), j += 6;
  }
}

void multiply(const gemm_block& g) {
  const size_t rows = g.m / 8 * 8, columns = g.n / 8 * 8;
  size_t i = 0;
  for (; rows - i >= 8 * tile_vectors; i += 8 * tile_vectors) tiles<tile_vectors>(g, i, columns);
  if (i < rows) tiles<1>(g, i, columns);

  for (i = 0; i < rows; i += 8) {
    size_t j = columns;
    for (; g.n - j >= 2; j += 2) last_columns<2>(g, i, j);
    if (j < g.n) last_columns<1>(g, i, j);
  }
  for (; i < g.m; ++i) {
    for (size_t j = 0; j < columns; j += 8) last_row(g, i - rows, i, j);
    for (size_t j = columns; j < g.n; ++j)
      update(g, i, j, sdot(g.depth, g.a_rows + (i - rows) * gemm_depth, 1, g.b + j * g.b_column, 1));
  }
}

// --- Packing ----------------------------------------------------------------------------------------

template <class Element> void pack(const gemm_packing& p) {
  using type = typename Element::type;
  const type* in = static_cast<const type*>(p.in);
  const lanes scale(p.scale);
  const auto out = [&](size_t u, size_t v) { return p.out + u * p.out_step + v / gemm_sliver * p.out_group + v % gemm_sliver; };
  const auto at = [&](size_t u, size_t v) {
    return in + static_cast<ptrdiff_t>(u) * p.u_step + static_cast<ptrdiff_t>(v) * p.v_step;
  };
  const auto one_by_one = [&](size_t u, size_t v, size_t n) {
    for (; u < p.u; ++u) {
      partial<type> raw;
      for (size_t k = 0; k < 8; ++k) raw.raw[k] = *at(u, v + (k < n ? k : 0));
      (Element::load(raw.raw) * scale).store(out(u, v));
    }
  };
  const size_t whole = p.v / 8 * 8;
  if (p.v_step == 1) {
    for (size_t u = 0; u < p.u; ++u)
      for (size_t v = 0; v < whole; v += 8) (Element::load(at(u, v)) * scale).store(out(u, v));
  } else {
    for (size_t v = 0; v < whole; v += 8) {
      size_t u = 0;
      if (p.u_step == 1)
        for (; p.u - u >= 8; u += 8) {
          lanes rows[8];
          for (size_t k = 0; k < 8; ++k) rows[k] = Element::load(at(u, v + k)) * scale;
          transpose(rows);
          for (size_t k = 0; k < 8; ++k) rows[k].store(out(u + k, v));
        }
      one_by_one(u, v, 8);
    }
  }
  if (whole < p.v) one_by_one(0, whole, p.v - whole);
}

template <class Element> void narrow(void* out, const float* in, size_t n) {
  each_block<Element>(static_cast<typename Element::type*>(out), n, [](lanes x) { return x; }, run<f32>{in});
}

}  // namespace

constinit const gemm_kernels gemm_table = {multiply, pack<f32>, pack<f16>, pack<b16>, narrow<f16>, narrow<b16>, sdot};

}  // namespace velt::VELT_ISA
