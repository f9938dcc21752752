// The innermost loops of convolutions. They read the offsets of all factors from a list, so every order of terms, step,
// dilation and kernel size has the same speed.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

inline constexpr size_t panel_width = 32;      // adjacent floats that are computed together
inline constexpr size_t term_prefetch_distance = 24; // in terms; lists have to repeat their last term as often

struct term { int32_t vector_offset, scalar_offset; };  // of the factors of a product, in floats

// Adds the products of a vector and a scalar for each column: sums[i] += vector * scalar[i], for each term in order.
// Products are rounded before they are added.
struct outer_product_args {
  const float* vectors;         // panel_width adjacent floats at vectors + term.vector_offset
  const float* const* scalars;  // for column i, one float at scalars[i] + term.scalar_offset
  size_t columns;
  const term* terms;
  size_t term_count;            // at least 1
  float* sums;                  // [columns][panel_width], or with another column_stride
  bool accumulate = false;      // to the previous sums; otherwise starts with 0
  size_t column_stride = panel_width;  // floats from one column to the next
  float* const* column_sums = nullptr;  // instead of `sums`: a pointer for each column
  size_t lanes = panel_width;   // used lanes; the others may not be stored
};

// Adds a bias to each lane of sums [columns][panel_width], and clamps them to [0, max_value].
struct epilogue_args {
  float* sums;
  size_t columns;
  const float* bias;            // one for each lane; -0 changes nothing
  bool is_clamped;              // otherwise only adds the bias; NaN becomes 0
  float max_value;
};

// Sums `length` adjacent positions: for each term, the product of an input row and a single weight.
struct row_sum_args {
  const float* input;           // adjacent floats from input + term.vector_offset on, read up to the next multiple of
                                // position_block
  const float* weights;         // one float at weights + term.scalar_offset
  const term* terms;
  size_t term_count;            // at least 1
  float* sums;                  // written up to the next multiple of position_block
  size_t length;
  float initial_value = 0;
};
inline constexpr size_t position_block = 16;

// Computes the results of a panel's channels along some rows, and stores them in the output.
struct fused_row_args {
  const float* input;           // adjacent floats from input + term.vector_offset on
  size_t input_row_stride;      // in floats
  const float* weights;         // for all channels, from weights + term.scalar_offset on
  const term* terms;
  size_t term_count;            // at least 1
  size_t channels, rows, length;                       // length is at least position_block
  float* out;
  ptrdiff_t channel_stride, row_stride;  // of the output, in floats
  const float* bias;            // one value for each channel; -0 changes nothing
  bool is_clamped;              // see epilogue_args
  float max_value;
};

// Computes rows whose results alternate between two phases, which use different taps of the kernel.
struct phase_pair_args {
  struct phase {
    const float* input;         // adjacent floats from input + term.vector_offset on, read up to position_block floats
                                // after the last one
    const term* terms;
    size_t term_count;          // at least 1
  } phases[2];
  const float* weights;         // one float at weights + term.scalar_offset
  size_t input_row_stride;      // in floats
  size_t rows, length;
  float* out;
  ptrdiff_t row_stride;
  float initial_value, final_bias;  // what sums start with, and what is added at the end
  bool is_clamped;              // see epilogue_args
  float max_value;
};

// Copies strided rows to rows with contiguous elements, which must not overlap them.
struct row_copy_args {
  const float* in;
  ptrdiff_t row_stride, column_stride;  // in floats
  size_t rows, length;
  float* out;
  size_t out_row_stride;
  size_t phase_stride = 0;      // if not 0, also copies the elements between these: each phase `phase_stride` floats
                                // after the one before
};

// Packs transposed weights, from each input channel to adjacent output channels, into a panel.
struct transposed_weight_args {
  const float* in;              // [input][channel][tap], with at most panel_width channels
  size_t input_stride;          // in floats
  size_t inputs, channels, taps;
  float* out;                   // [input][tap, reversed][panel_width], with zeros after the last channel
};

struct convolution_kernels {
  void (*add_outer_products)(const outer_product_args&);
  void (*apply_epilogue)(const epilogue_args&);
  void (*sum_row)(const row_sum_args&);
  void (*convolve_rows)(const fused_row_args&);
  void (*convolve_phase_pairs)(const phase_pair_args&);
  void (*copy_rows)(const row_copy_args&);
  void (*pack_transposed_weights)(const transposed_weight_args&);
};

VELT_BUILDS(convolution_kernels, convolution_table);

}  // namespace velt
