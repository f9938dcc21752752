#include "kernels/quantization/code_readers.h"
#include "kernels/quantization/quantized_product.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {
namespace {

using pair = twice<lanes>;
using weights = run<byte_numbers<int8_t>>;
using inputs = run<f16>;

// Neurons and rows whose sums are kept in registers together.
template <size_t neurons, size_t rows>
void multiply_tile(const quantized_product& p, size_t neuron, size_t row) {
  weights w[neurons];
  inputs x[rows];
  float zero[neurons], scale[neurons];
  for (size_t n = 0; n < neurons; ++n) {
    w[n].data = p.codes + (neuron + n) * p.inner;
    zero[n] = p.zero[neuron + n], scale[n] = to_float(p.scale[neuron + n]);
  }
  for (size_t r = 0; r < rows; ++r) x[r].data = p.x + (row + r) * p.inner;

  pair sums[neurons][rows];
  for (auto& of_neuron : sums)
    for (pair& sum : of_neuron) sum = pair(0.0f);
  size_t i = 0;
  for (; p.inner - i >= 16; i += 16) {
    pair values[rows];
    for (size_t r = 0; r < rows; ++r) values[r] = load_blocks<pair>(x[r], i);
    for (size_t n = 0; n < neurons; ++n) {
      const pair weight = (load_blocks<pair>(w[n], i) - pair(zero[n])) * pair(scale[n]);
      for (size_t r = 0; r < rows; ++r) sums[n][r] = sums[n][r] + weight * values[r];
    }
  }
  for (size_t n = 0; n < neurons; ++n)
    for (size_t r = 0; r < rows; ++r) {
      const auto product = [&](lanes code, lanes value) { return (code - lanes(zero[n])) * lanes(scale[n]) * value; };
      float sum = finish_row_sum(sums[n][r].lower(), sums[n][r].upper(), i, p.inner, product, w[n], x[r]);
      if (p.bias) sum += to_float(p.bias[neuron + n]);
      p.y[(row + r) * p.neurons + neuron + n] = to_half(sum);
    }
}

template <size_t rows> void multiply_rows(const quantized_product& p, size_t first, size_t last, size_t row) {
  size_t n = first;
  for (; last - n >= 4; n += 4) multiply_tile<4, rows>(p, n, row);
  for (; n < last; ++n) multiply_tile<1, rows>(p, n, row);
}

void multiply(const quantized_product& p, size_t first, size_t last) {
  size_t row = 0;
  for (; p.rows - row >= 4; row += 4) multiply_rows<4>(p, first, last, row);
  for (; row < p.rows; ++row) multiply_rows<1>(p, first, last, row);
}

}  // namespace

extern constexpr quantized_product_kernel multiply_quantized = multiply;

}  // namespace velt::VELT_ISA
