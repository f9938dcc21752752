// What fully connected layers ask of the processor beside the matrix product: layers with few rows of input or few
// weights, which are computed from where these lie, and the end of each sum.
//
// A sum has eight parts: products whose k are 8 apart share one, and the parts are added in pairs at the end. The first
// K % 8 products, which fill no group of eight, go to part 0 before all others: groups end with the last weight. With
// int16 they are the last K % 8 ones instead, and are added one by one to the finished sum.
#pragma once

#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/code_factors.h"

#include <cstdint>

namespace velt {

// A layer, or some neurons of one. Element types are those of gemm_kernels::for_type.
struct thin_layer {
  const void* w = nullptr;                   // `dots`: the k of a neuron are neighbours; `strips`: the neurons of a k
  ptrdiff_t w_step = 0;                      // from one neuron, or k, to the next, in elements
  size_t neurons = 0, k = 0, rows = 0;
  const void* x = nullptr;                   // int8 beside int8, else fp32; the k of a row are neighbours
  ptrdiff_t x_step = 0;                      // from one row to the next
  float* out = nullptr;                      // neuron n of row r goes to out[r * out_step + n]
  size_t out_step = 0;
  bool is_cached = false;                    // for `dots`: the weights were read a moment ago
};

// A sum in progress that has several sets of eight parts: groups of k take turns.
struct wide_sum { float parts[4][8]; };

// Layers of a few thousand products, all fp32, that call their kernel directly. Sums have an order of their own.
struct tiny_layer {
  size_t neurons = 0, k = 0, rows = 0;
  const float* w = nullptr;
  size_t w_step = 0;                         // distance of neurons, or of the k in `tiny_lines`
  const float* x = nullptr;
  size_t x_step = 0;
  float* y = nullptr;
  size_t y_step = 0;
};

struct fully_connected_element_kernels {
  // Reads each weight once. Takes up to `most_dots` rows, and 8 k at least if they are floats.
  void (*dots)(const thin_layer&);
  // Reads all weights again for each row: the first cache should hold them. Writes whole groups of eight neurons, but
  // one row after the other, so that rows may follow each other without a gap. Floats only.
  void (*strips)(const thin_layer&);
  // Adds n products of neighbours; n is a multiple of 8, and of 8 * sets in all calls but the last.
  void (*multiply_accumulate)(wide_sum&, size_t sets, const void* w, const float* x, size_t n);
};

struct fully_connected_kernels {
  fully_connected_element_kernels of[gemm_type_count];
  void (*dots_of_codes[2])(const thin_layer&, const weight_scales&);    // of a single row, by the type: int8, uint8
  size_t most_dots;                          // int8: any number
  size_t most_int8_rows;                     // whose `dots` take less time than the matrix product
  size_t most_strip_weights;                 // of a layer that takes `strips` less time than the matrix product
  // sums[i] = all eight parts of it, which are part_step apart, for i < n (rounded up to 8).
  void (*add_parts)(float* sums, size_t part_step, size_t n);
  // The same for parts that are whole numbers: adds them to exact[i] (or stores them there), as integers.
  void (*add_exactly)(int32_t* exact, const float* parts, size_t part_step, size_t n, bool is_first);
  void (*to_floats)(float* out, const int32_t* in, size_t n);
  // x[i] = x[i] * scale + bias[i]; without bias when there is none.
  void (*scale_and_bias)(float* x, float scale, const float* bias, size_t n);
  void (*tiny_dots)(const tiny_layer&);      // the k of a neuron are neighbours: four sums, from 64 k on sixteen
  void (*tiny_lines)(const tiny_layer&);     // the neurons of a k are neighbours: sums in the order of k
};

VELT_BUILDS(fully_connected_kernels, fully_connected_table);

}  // namespace velt
