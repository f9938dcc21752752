// What fully connected layers ask of the processor beside the matrix product: few rows of input, where every
// weight is read once, and the end of each sum.
//
// A sum has eight parts, by the position of k in groups of eight; they are added in pairs at the end. The K % 8
// products that fill no group come first and go to part 0, so that groups end with the last weight; with int16
// they come last, one by one, after the parts were added.
#pragma once

#include "kernels/gemm/gemm_kernels.h"

#include <cstdint>

namespace velt {

inline constexpr size_t most_thin_inputs = 3;

// Bytes of weights that these caches are likely to keep.
inline constexpr size_t first_cache = 1 << 14, second_cache = 1 << 18;

// Few rows of input. Element types are those of gemm_kernels::of.
struct thin_layer {
  const void* w = nullptr;                   // either the k of a neuron are neighbours, or the neurons of a k
  ptrdiff_t w_step = 0;                      // distance of the other ones, in elements
  size_t neurons = 0, k = 0, rows = 0;
  const void* x = nullptr;                   // fp32, but int8 for int8 weights with neighbouring k; k are neighbours
  ptrdiff_t x_step = 0;
  float* out = nullptr;                      // neuron n of row r at out[r * out_step + n]; written in groups of 8
  size_t out_step = 0;
  bool is_cached = false;                    // the weights were read a moment ago
  float* parts = nullptr;                    // room for 8 * rows * neurons floats, for neighbouring neurons only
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
  void (*dots)(const thin_layer&);           // the k of a neuron are neighbours
  void (*rows)(const thin_layer&);           // the neurons of a k are neighbours; null for int8
  // Adds n products of neighbours; n is a multiple of 8, and of 8 * sets in all calls but the last.
  void (*add_products)(wide_sum&, size_t sets, const void* w, const float* x, size_t n);
};

struct fully_connected_kernels {
  fully_connected_element_kernels of[gemm_types];
  size_t most_dots;                          // rows of input that `dots` of floats and int16 takes; `rows` takes 3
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

namespace sse { extern const fully_connected_kernels fully_connected_table; }
namespace avx { extern const fully_connected_kernels fully_connected_table; }
namespace avx512 { extern const fully_connected_kernels fully_connected_table; }
inline constexpr builds fully_connected_table{sse::fully_connected_table, avx::fully_connected_table,
                                              avx512::fully_connected_table};

}  // namespace velt
