// Parameter records of the operations that pad, repeat and rearrange tensors, or keep a band of them.
#pragma once

#include "graph/ir/kernel_row.h"
#include "ops/data_movement/pad/grow.h"

#include <velt/qef/shape.h>

#include <array>
#include <string>

namespace velt {

enum : uint32_t {
  KERNEL_PAD_GENERIC = 0xa00,
  KERNEL_PAD_DYNAMIC_GENERIC,
  KERNEL_PAD_REPLICATE,
  KERNEL_TILE_GENERIC = 0x1300,
  KERNEL_MISC_BAND_PART = 0x1506,
  KERNEL_SHUFFLE_GENERIC = 0x1700
};

// --- Padding ---

// Dimensions are listed fastest first.
struct pad_tensor_view {
  uint64_t ndim, size[9], stride[9];
  VELTDataType type, table_type;
  float scale, bias;
};
static_assert(sizeof(pad_tensor_view) == 168);

// Readers take the mode, the value and the amounts from here, sizes and strides from their tensors: those of the
// record, and all that follows from them, are 0 when some are known only at run time.
struct velt_graph_pad_params {
  uint32_t mode, constant_value;                 // the bits of an element of the output's type
  pad_tensor_view input, output;
  uint8_t fast_2d, has_pad_value;                // 1: constants round two dimensions only; the value is an input
  uint8_t single_thread, padding;
  uint32_t contig_bytes;
  pad_tensor_view folded_input, folded_output;
  uint32_t lpad[8], rpad[8];
  uint64_t rpad_offset[8];

  // Of the dimensions in the tensors' order, of which there are `rank`.
  std::array<pad_amount, max_rank> amounts(size_t rank) const;
};
static_assert(sizeof(velt_graph_pad_params) == 816 && offsetof(velt_graph_pad_params, fast_2d) == 344 &&
              offsetof(velt_graph_pad_params, lpad) == 688);

// The record of a padding between tensors that list their slowest dimension first. Without `sizes_known` it has nothing
// but the amounts.
velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& to, const view& from,
                                      std::span<const pad_amount> amounts, bool sizes_known);

void log_padding(const velt_graph_pad_params& record);     // one line for the parameter dump

// --- Repetitions ---

struct velt_graph_tile_params { int32_t reps[8]; };        // of no use when a second input has them
static_assert(sizeof(velt_graph_tile_params) == 32);

// --- Images and matrices ---

// Readers take the mode, the factors and the border from here, sizes and strides from their tensors.
struct velt_graph_shuffle_params {
  VELTDataType type;
  uint32_t mode;                                 // a shuffle_kind
  uint64_t rank;
  uint64_t input_size[8], output_size[8], input_stride[8], output_stride[8];
  uint64_t factors[3];                           // of dimensions 2 to 4; of channels the first one, or 0
  velt_graph_pad_params pad_params;
  uint8_t single_thread, padding[7];
};
static_assert(sizeof(velt_graph_shuffle_params) == 1120 && offsetof(velt_graph_shuffle_params, pad_params) == 296);

// The shape of a shuffled tensor; a complaint when factors or amounts don't fit.
std::string shuffled_shape(uint32_t mode, const QEF::shape& from, std::span<const uint64_t> factors,
                           std::span<const int64_t> amounts, QEF::shape& result);

struct velt_graph_band_part_params { int32_t lower, upper; };
static_assert(sizeof(velt_graph_band_part_params) == 8);

}  // namespace velt
