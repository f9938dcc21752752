// The innermost loops of convolutions. A MAC (multiply-accumulate) multiplies an input element by a weight, and adds
// the product to a sum. The loops read the offsets of both factors from a list of MACs. So they have the same speed for
// any order of additions, step, dilation and kernel size.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

inline constexpr size_t panel_width = 32;      // floats that are computed at a time: usually the results of 32 output
                                               // channels, whose weights are packed in a panel
// How many MACs ahead operands are prefetched. Lists of MACs have to repeat their last MAC this many times at the end.
inline constexpr size_t mac_prefetch_distance = 24;

struct mac_offsets { int32_t vector_offset, scalar_offset; };  // offsets of the factors of a MAC, in floats

// The arguments for computing outer products. For each column i and each MAC (multiply-accumulate) in order, the kernel
// adds the product of a vector and a scalar: sums[i] += vector * scalar[i]. Products are rounded before they are added.
struct outer_product_args {
  const float* vectors;         // panel_width contiguous floats at vectors + vector_offset
  const float* const* scalars;  // for column i, one float at scalars[i] + scalar_offset
  size_t column_count;
  const mac_offsets* mac_list;
  size_t mac_count;             // at least 1
  float* sums;                  // [column][panel_width], unless column_stride differs
  bool accumulate = false;      // whether to add to the values in `sums` instead of 0
  size_t column_stride = panel_width;  // floats from one column of `sums` to the next
  float* const* column_sums = nullptr;  // if not null, replaces `sums`: a pointer for each column
  size_t active_lanes = panel_width;  // used lanes; the sums of the other lanes are undefined
};

// The arguments for adding a bias to each lane of the sums [columns][panel_width], and clamping the results to [0,
// max_value] if is_clamped.
struct epilogue_args {
  float* sums;
  size_t column_count;
  const float* bias;            // one value for each lane; -0 changes nothing
  bool is_clamped;              // whether to clamp, which also replaces NaN by 0
  float max_value;
};

// The arguments for computing the sums of `result_count` adjacent positions. Each MAC (multiply-accumulate) multiplies
// contiguous input elements by a single weight.
struct row_sum_args {
  // Contiguous floats start at input + vector_offset. The kernel reads them up to the next multiple of
  // positions_per_block.
  const float* input;
  const float* weights;         // one float at weights + scalar_offset
  const mac_offsets* mac_list;
  size_t mac_count;             // at least 1
  float* sums;                  // written up to the next multiple of positions_per_block
  size_t result_count;
  float initial_sum = 0;
};
inline constexpr size_t positions_per_block = 16;

// The arguments for computing some rows of `channel_count` output channels, whose weights are in the same panel. The
// kernel also applies bias and activation, and stores the results in `out`.
struct fused_row_args {
  const float* input;           // contiguous floats from input + vector_offset on
  size_t input_row_stride;      // in floats
  const float* weights;         // `channel_count` floats from weights + scalar_offset on
  const mac_offsets* mac_list;
  size_t mac_count;             // at least 1
  size_t channel_count, row_count, row_length;         // row_length: at least positions_per_block
  float* out;
  ptrdiff_t channel_stride, row_stride;  // strides of `out`, in floats
  const float* bias;            // one value for each channel; -0 changes nothing
  bool is_clamped;              // whether to clamp results to [0, max_value]
  float max_value;
};

// The arguments for computing rows whose even and odd results use different taps. phases[0] is for the even results,
// and phases[1] for the odd ones.
struct phase_pair_args {
  struct phase {
    // Contiguous floats from input + vector_offset on. Up to positions_per_block floats are read after the last one.
    const float* input;
    const mac_offsets* mac_list;
    size_t mac_count;           // at least 1
  } phases[2];
  const float* weights;         // one float at weights + scalar_offset
  size_t input_row_stride;      // in floats
  size_t row_count, row_length;
  float* out;
  ptrdiff_t row_stride;
  // initial_sum: value that sums start with; final_bias: value that is added to finished sums.
  float initial_sum, final_bias;
  bool is_clamped;              // whether to clamp results to [0, max_value]
  float max_value;
};

// The arguments for copying strided rows to rows with contiguous elements. Source and destination must not overlap.
struct row_copy_args {
  const float* in;
  ptrdiff_t row_stride, column_stride;  // strides of `in`, in floats
  size_t row_count, row_length;
  float* out;
  size_t out_row_stride;
  // If not 0, also copies the elements between the strided ones: elements i, i + column_stride, i + 2 * column_stride,
  // ... of a row are stored contiguously from out + i * phase_stride on. The column stride has to be 2 or 4 then.
  size_t phase_stride = 0;
};

// The arguments for packing transposed weights into a panel of adjacent output channels.
struct transposed_weight_args {
  const float* in;              // [input][channel][tap], with at most panel_width channels
  size_t input_stride;          // in floats
  size_t input_count, channel_count, tap_count;
  float* out;                   // [input][tap, reversed][panel_width], with zeros after the last channel
};

struct convolution_kernels {
  void (*add_outer_products)(const outer_product_args&);
  void (*apply_epilogue)(const epilogue_args&);
  void (*compute_row_sums)(const row_sum_args&);
  void (*convolve_rows)(const fused_row_args&);
  void (*convolve_phase_pairs)(const phase_pair_args&);
  void (*copy_rows)(const row_copy_args&);
  void (*pack_transposed_weights)(const transposed_weight_args&);
};

VELT_BUILDS(convolution_kernels, convolution_table);

}  // namespace velt
