#include "kernels/quantization/quantized_product.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {
namespace {

using lanes_16 = twice<lanes>;
using inputs = contiguous<f16>;

// Reader for the weights of a neuron, which dequantizes them each time they are loaded.
struct quantized_weights {
  contiguous<integers_as_floats<int8_t>> codes;
  float zero, scale;

  template <class V> V dequantize(V code) const { return (code - V(zero)) * V(scale); }
  lanes load(size_t i) const { return dequantize(codes.load(i)); }
  lanes load(size_t i, size_t n) const { return dequantize(codes.load(i, n)); }
  lanes_16 load_pair(size_t i) const { return dequantize(load_blocks<lanes_16>(codes, i)); }
};
using dequantized_weights = contiguous<f32>;

// Multiplies the weights of several neurons by several input rows. The sums stay in registers.
template <size_t rows, size_t neurons, class Weights>
void multiply_tile(const quantized_product& product, const Weights (&w)[neurons], size_t neuron, size_t row) {
  inputs x[rows];
  for (size_t r = 0; r < rows; ++r) x[r].data = product.x + (row + r) * product.inner;

  lanes_16 sums[neurons][rows];
  for (auto& neuron_sums : sums)
    for (lanes_16& sum : neuron_sums) sum = lanes_16(0.0f);
  size_t i = 0;
  for (; product.inner - i >= 16; i += 16) {
    lanes_16 values[rows];
    for (size_t r = 0; r < rows; ++r) values[r] = load_blocks<lanes_16>(x[r], i);
    for (size_t n = 0; n < neurons; ++n) {
      const lanes_16 weight = load_blocks<lanes_16>(w[n], i);
      for (size_t r = 0; r < rows; ++r) sums[n][r] = sums[n][r] + weight * values[r];
    }
  }
  for (size_t n = 0; n < neurons; ++n)
    for (size_t r = 0; r < rows; ++r) {
      const auto multiply_lanes = [](lanes weight, lanes value) { return weight * value; };
      float sum = add_remaining_elements(sums[n][r], i, product.inner, multiply_lanes, w[n], x[r]);
      if (product.bias) sum += to_float(product.bias[neuron + n]);
      product.y[(row + r) * product.neurons + neuron + n] = to_half(sum);
    }
}

template <size_t neurons, class Weights>
void multiply_rows(const quantized_product& product, const Weights (&w)[neurons], size_t neuron) {
  size_t row = 0;
  for (; product.rows - row >= 4; row += 4) multiply_tile<4>(product, w, neuron, row);
  for (; row < product.rows; ++row) multiply_tile<1>(product, w, neuron, row);
}

template <size_t neurons> void multiply_neurons(const quantized_product& product, size_t neuron, float* scratch) {
  quantized_weights quantized[neurons];
  for (size_t n = 0; n < neurons; ++n)
    quantized[n] = {{product.codes + (neuron + n) * product.inner},
                    float(product.zero[neuron + n]),
                    to_float(product.scale[neuron + n])};
  if (!scratch) return multiply_rows(product, quantized, neuron);
  dequantized_weights dequantized[neurons];
  for (size_t n = 0; n < neurons; ++n) {
    float* const weights = scratch + n * product.inner;
    transform_blocks<f32>(weights, product.inner, [](lanes weight) { return weight; }, quantized[n]);
    dequantized[n].data = weights;
  }
  multiply_rows(product, dequantized, neuron);
}

void multiply_neuron_range(const quantized_product& product, size_t first_neuron, size_t end_neuron, float* scratch) {
  size_t n = first_neuron;
  for (; end_neuron - n >= neurons_per_tile; n += neurons_per_tile)
    multiply_neurons<neurons_per_tile>(product, n, scratch);
  for (; n < end_neuron; ++n) multiply_neurons<1>(product, n, scratch);
}

}  // namespace

extern constexpr quantized_product_kernel multiply_quantized = multiply_neuron_range;

}  // namespace velt::VELT_ISA
