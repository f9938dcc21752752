// Kernels of fully connected layers that the matrix product doesn't provide: for layers with few rows of input or few
// weights, whose weights aren't packed, and for the epilogue.
//
// A sum consists of eight partial sums: products whose k differ by a multiple of 8 belong to the same one. At the end,
// the partial sums are added in pairs. The first K % 8 products, which don't fill a group of eight, are added to
// partial sum 0 before all others, so that groups end with the last weight. With int16, it is the last K % 8 products
// instead, and they are added one by one to the finished sum.
#pragma once

#include "kernels/gemm/gemm_kernels.h"
#include "kernels/quantization/code_scales.h"

#include <cstdint>

namespace velt {

// A layer, or some of its neurons, with weights that are read in place. Element types are those of
// gemm_kernels::for_type.
struct unpacked_layer {
  // Contiguous for each neuron in `compute_dot_products`, and for each k in `compute_neuron_lanes`.
  const void* w = nullptr;
  ptrdiff_t w_stride = 0;                    // from one neuron, or one k, to the next, in elements
  size_t neurons = 0, k = 0, rows = 0;
  const void* x = nullptr;                   // int8 if w is int8, otherwise fp32; rows are contiguous
  ptrdiff_t x_stride = 0;                    // from one row to the next
  float* out = nullptr;                      // neuron n of row r goes to out[r * out_stride + n]
  size_t out_stride = 0;
  bool is_cached = false;                    // weights are probably in a cache: no prefetching
};

// A sum that is split into up to four sets of eight partial sums. Successive groups of 8 k go to successive sets.
struct interleaved_sum { float partial_sums[4][8]; };

// A layer of a few thousand multiply-accumulates, all in fp32. Its kernels are called directly, and have their own
// order of additions.
struct tiny_layer {
  size_t neurons = 0, k = 0, rows = 0;
  const float* w = nullptr;
  size_t w_stride = 0;                       // of rows, or of columns in `tiny_neuron_lanes`
  const float* x = nullptr;
  size_t x_stride = 0;
  float* y = nullptr;
  size_t y_stride = 0;
};

struct fully_connected_element_kernels {
  // Computes dot products, and reads each weight once. There are at most `max_dot_product_rows` rows. For float
  // weights, k is at least 8.
  void (*compute_dot_products)(const unpacked_layer&);
  // Computes several neurons in a register. Reads all weights again for each row, so they should fit into L1. Stores
  // full groups of eight neurons in the order of rows, so that rows may be contiguous. Only for floats.
  void (*compute_neuron_lanes)(const unpacked_layer&);
  // Adds n products of contiguous elements. Fewer than 8, the leading ones, are added to the first partial sum.
  // Otherwise n is a multiple of 8 and, in all calls but the last, of 8 * set_count.
  void (*multiply_accumulate)(interleaved_sum&, size_t set_count, const void* w, const float* x, size_t n);
};

struct fully_connected_kernels {
  fully_connected_element_kernels for_type[gemm_type_count];
  // For a single row with int8 or uint8 weights.
  void (*dequantizing_dot_products[2])(const unpacked_layer&, const weight_scales&);
  size_t max_dot_product_rows;               // not for int8, which has no limit
  size_t max_int8_rows;                      // up to here, int8 dot products are faster than gemm
  size_t max_neuron_lane_weights;      // up to here, neurons in lanes are faster than gemm
  // sums[i] = the sum of its eight partial sums, sums[i + part * part_stride], for i < n. n is rounded up to 8.
  void (*add_partial_sums)(float* sums, size_t part_stride, size_t n);
  // Converts eight partial sums, which have integer values, and adds them to totals[i]. If `is_first`, totals[i] is
  // overwritten.
  void (*accumulate_integers)(int32_t* totals, const float* partial_sums, size_t part_stride, size_t n, bool is_first);
  void (*convert_to_floats)(float* out, const int32_t* in, size_t n);
  // x[i] = x[i] * scale + bias[i]. `bias` may be null.
  void (*scale_and_add_bias)(float* x, float scale, const float* bias, size_t n);
  void (*tiny_dot_products)(const tiny_layer&);  // row-major w: 4 partial sums, or 16 if k >= 64
  void (*tiny_neuron_lanes)(const tiny_layer&);  // column-major w: adds in the order of k
};

VELT_BUILDS(fully_connected_kernels, fully_connected_table);

}  // namespace velt
