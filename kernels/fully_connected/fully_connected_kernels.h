// Kernels of fully connected layers for few rows of input, few inputs or few weights, and kernels for the epilogue. All
// other layers use the kernels for matrix products.
//
// Each sum consists of eight partial sums, to which products are added in turn: the products for k, k + 8, k + 16, ...
// belong to the same partial sum. At the end, the partial sums are added in pairs. If K isn't a multiple of 8, the
// first K % 8 products are added to partial sum 0 before all others. For int16, the last K % 8 products are added one
// by one to the finished sum instead.
#pragma once

#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/code_scales.h"

#include <cstdint>

namespace velt {

// The arguments of a kernel that reads the weights in place. It computes a fully connected layer, or some of its
// neurons. The type of the weights selects the kernel in `fully_connected_kernels::for_type`.
struct unpacked_layer {
  // `compute_dot_products` requires that the weights of each neuron are contiguous, and `compute_neuron_lanes` that the
  // weights of each input are contiguous.
  const void* w = nullptr;
  // Distance in elements between the weights of two neurons (for `compute_dot_products`) or of two inputs (for
  // `compute_neuron_lanes`).
  ptrdiff_t w_stride = 0;
  size_t neurons = 0, input_count = 0, input_rows = 0;
  const void* x = nullptr;                   // int8 if w is int8, otherwise fp32; each row is contiguous
  ptrdiff_t x_stride = 0;                    // distance between rows, in elements
  float* out = nullptr;                      // the result of neuron n for row r is stored in out[r * out_stride + n]
  size_t out_stride = 0;
  // Whether the weights are probably in a cache, so that they needn't be prefetched.
  bool is_cached = false;
};

// A sum that is split into up to four sets of eight partial sums. Groups of 8 products are added to these sets in turn.
struct interleaved_sum { float partial_sums[4][8]; };

// A fully connected layer with up to a few thousand multiply-accumulates, all in fp32. Its kernels are called directly,
// and add the products in another order than those of larger layers.
struct tiny_layer {
  size_t neurons = 0, input_count = 0, input_rows = 0;
  const float* w = nullptr;
  // Distance in elements between the weights of two neurons or, for `tiny_neuron_lanes`, of two inputs.
  size_t w_stride = 0;
  const float* x = nullptr;
  size_t x_stride = 0;
  float* y = nullptr;
  size_t y_stride = 0;
};

struct fully_connected_element_kernels {
  // Computes a dot product for each neuron and row. Reads each weight once, for up to `max_dot_product_rows` rows. int8
  // layers may have any number of rows: their weights are read once for every few rows. If the weights are floats,
  // there are at least eight inputs.
  void (*compute_dot_products)(const unpacked_layer&);
  // Computes several neurons in a register. It reads all weights again for each row or pair of rows, so they should fit
  // into the L1 cache. Always stores full groups of eight neurons, so up to seven floats after each row are
  // overwritten. `out_stride` may still equal the number of neurons, because the next row is stored later. Weights must
  // be floats.
  void (*compute_neuron_lanes)(const unpacked_layer&);
  // Adds n products of weights and inputs to a sum. Both are contiguous. If n is less than 8, the products are added to
  // the first partial sum. Otherwise, n must be a multiple of 8 and, in all calls except the last one, a multiple of 8
  // * partial_sum_sets.
  void (*multiply_accumulate)(interleaved_sum&, size_t partial_sum_sets, const void* w, const float* x, size_t n);
};

struct fully_connected_kernels {
  fully_connected_element_kernels for_type[gemm_type_count];
  // Compute the dot products of quantized weights and up to `max_quantized_layer_rows` rows of input.
  void (*dequantizing_int8_dot_products)(const unpacked_layer&, const weight_scales&);
  void (*dequantizing_uint8_dot_products)(const unpacked_layer&, const weight_scales&);
  // For packed 4-bit codes. `w_stride` is in bytes.
  void (*dequantizing_nibble_dot_products)(const unpacked_layer&, const weight_scales&);
  // With more rows, dequantizing the weights to a buffer is faster.
  size_t max_quantized_layer_rows;
  // Maximum number of rows of input for `compute_dot_products`. There is no limit for int8 weights.
  size_t max_dot_product_rows;
  // Up to this number of neurons, dot products are faster than the general matrix product for any number of rows.
  size_t max_dot_product_neurons;
  // Up to this number of rows of input, int8 dot products are faster than the general matrix product.
  size_t max_int8_rows;
  // From this number of inputs on, the same is true of any number of rows.
  size_t min_int8_inputs_for_any_rows;
  // Up to this number of weights, `compute_neuron_lanes` is faster than the general matrix product.
  size_t max_neuron_lane_weights;
  // Up to this number of inputs, `compute_neuron_lanes` is faster for any number of neurons. Large layers are split
  // into tiles. The general matrix product stores eight partial sums of each output, which takes too long if there
  // are only a few products for each of them.
  size_t max_neuron_lane_inputs;
  // For up to 32 rows of input, sums with fewer inputs are too short for other kernels than `compute_neuron_lanes`. The
  // first limit is for weights that are contiguous for each input, and the second one for a single row and weights that
  // are contiguous for each neuron.
  size_t min_outer_product_inputs, min_dot_product_inputs;
  // For each i < n, adds the eight partial sums sums[i + part * part_stride], and stores the result in sums[i]. Rounds
  // n up to a multiple of 8.
  void (*add_partial_sums)(float* sums, size_t part_stride, size_t n);
  // For each i < n, adds eight partial sums, whose values are integers, to totals[i]. If `is_first` is set, the old
  // value of totals[i] is ignored. Rounds n up to a multiple of 8, and so does `convert_to_floats`.
  void (*accumulate_integers)(int32_t* totals, const float* partial_sums, size_t part_stride, size_t n, bool is_first);
  void (*convert_to_floats)(float* out, const int32_t* in, size_t n);
  // Sets x[i] to x[i] * scale + bias[i]. `bias` may be null.
  void (*scale_and_add_bias)(float* x, float scale, const float* bias, size_t n);
  // Computes a tiny layer if the weights of each neuron are contiguous. Each sum has 4 partial sums, or 16 if there are
  // at least 64 inputs.
  void (*tiny_dot_products)(const tiny_layer&);
  // Computes a tiny layer if the weights of each input are contiguous. Adds the products in the order of the inputs.
  void (*tiny_neuron_lanes)(const tiny_layer&);
};

VELT_BUILDS(fully_connected_kernels, fully_connected_table);

}  // namespace velt
