#include "kernels/quantization/quantized_product.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {
namespace {

using lanes_16 = twice<lanes>;
using input_row = contiguous_reader<f16>;

// Reader for the weights of a neuron. Dequantizes the weights each time they are loaded.
struct quantized_weights {
  contiguous_reader<integers_as_floats<int8_t>> codes;
  float zero_point, scale;

  template <class V> V dequantize(V code) const { return (code - V(zero_point)) * V(scale); }
  lanes load(size_t i) const { return dequantize(codes.load(i)); }
  lanes load(size_t i, size_t n) const { return dequantize(codes.load(i, n)); }
  lanes_16 load_pair(size_t i) const { return dequantize(load_blocks<lanes_16>(codes, i)); }
};
using dequantized_weights = contiguous_reader<f32>;

// Multiplies the weights of several neurons by several input rows, and stores the results in `product.y` as fp16.
// `weights` has a reader for each neuron, which dequantizes the weights if they aren't fp32 yet. The sums stay in
// registers: each has 16 partial sums, to which the products of 16 elements are added at a time.
template <size_t rows, size_t neurons, class Weights>
void multiply_tile(const quantized_product& product, const Weights (&weights)[neurons], size_t first_neuron,
                   size_t first_row) {
  constexpr size_t vector_length = lane_count<lanes_16>;
  input_row x[rows];
  for (size_t row = 0; row < rows; ++row) x[row].data = product.x + (first_row + row) * product.inner_size;

  lanes_16 sums[neurons][rows];
  for (auto& neuron_sums : sums)
    for (lanes_16& sum : neuron_sums) sum = lanes_16(0.0f);
  size_t i = 0;
  for (; product.inner_size - i >= vector_length; i += vector_length) {
    lanes_16 row_inputs[rows];
    for (size_t row = 0; row < rows; ++row) row_inputs[row] = load_blocks<lanes_16>(x[row], i);
    for (size_t neuron = 0; neuron < neurons; ++neuron) {
      const lanes_16 weight = load_blocks<lanes_16>(weights[neuron], i);
      for (size_t row = 0; row < rows; ++row) sums[neuron][row] = sums[neuron][row] + weight * row_inputs[row];
    }
  }

  // Add the products of the remaining elements and the lanes of each sum.
  const auto multiply_lanes = [](lanes weight, lanes value) { return weight * value; };
  for (size_t neuron = 0; neuron < neurons; ++neuron) {
    for (size_t row = 0; row < rows; ++row) {
      float sum =
          add_remaining_elements(sums[neuron][row], i, product.inner_size, multiply_lanes, weights[neuron], x[row]);
      if (product.bias) sum += to_float(product.bias[first_neuron + neuron]);
      product.y[(first_row + row) * product.neurons + first_neuron + neuron] = to_half(sum);
    }
  }
}

template <size_t neurons, class Weights>
void multiply_rows(const quantized_product& product, const Weights (&weights)[neurons], size_t first_neuron) {
  size_t first_row = 0;
  for (; product.rows - first_row >= rows_per_tile; first_row += rows_per_tile)
    multiply_tile<rows_per_tile>(product, weights, first_neuron, first_row);
  for (; first_row < product.rows; ++first_row) multiply_tile<1>(product, weights, first_neuron, first_row);
}

// Computes some neurons for all rows of input. Dequantizes the weights to `scratch` first, because they are read
// several times. If `scratch` is null, dequantizes them when they are read.
template <size_t neurons> void multiply_neurons(const quantized_product& product, size_t first_neuron, float* scratch) {
  quantized_weights quantized[neurons];
  for (size_t neuron = 0; neuron < neurons; ++neuron) {
    const size_t index = first_neuron + neuron;
    quantized[neuron] = {.codes = {product.codes + index * product.inner_size},
                         .zero_point = float(product.zero_points[index]),
                         .scale = to_float(product.scales[index])};
  }
  if (!scratch) return multiply_rows(product, quantized, first_neuron);

  dequantized_weights dequantized[neurons];
  for (size_t neuron = 0; neuron < neurons; ++neuron) {
    float* const fp32_weights = scratch + neuron * product.inner_size;
    transform_blocks<f32>(fp32_weights, product.inner_size, [](lanes weight) { return weight; }, quantized[neuron]);
    dequantized[neuron].data = fp32_weights;
  }
  multiply_rows(product, dequantized, first_neuron);
}

void multiply_neuron_range(const quantized_product& product, size_t first_neuron, size_t end_neuron, float* scratch) {
  size_t neuron = first_neuron;
  for (; end_neuron - neuron >= neurons_per_tile; neuron += neurons_per_tile)
    multiply_neurons<neurons_per_tile>(product, neuron, scratch);
  for (; neuron < end_neuron; ++neuron) multiply_neurons<1>(product, neuron, scratch);
}

}  // namespace

extern constexpr quantized_product_kernel multiply_quantized = multiply_neuron_range;

}  // namespace velt::VELT_ISA
