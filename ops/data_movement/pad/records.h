// Parameters of the operations `pad`, `tile`, `shuffle` and `band_part`, as structs that are stored in serialized
// graphs.
#pragma once

#include "graph/ir/kernel_info.h"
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

// Shape and type of a tensor that is padded. Dimensions are listed innermost first.
struct pad_tensor_view {
  uint64_t ndim, size[9], stride[9];
  VELTDataType type, table_type;
  float scale, bias;
};
static_assert(sizeof(pad_tensor_view) == 168);

// Parameters of the operation `pad`. When a graph runs, only the mode, the constant and the border sizes `lpad` and
// `rpad` are used. All sizes and strides are read from the tensors. If a shape is dynamic, the sizes and strides that
// are stored here are 0, and so are the fields that are computed from them. The padding layer of the C interface also
// stores its parameters here, and reads the sizes and strides in `input` and `output`.
struct velt_graph_pad_params {
  // `mode` is a value of `border_kind`. `constant_value` has the bits of an element of the output's type.
  uint32_t mode, constant_value;
  pad_tensor_view input, output;
  // `fast_2d`: the border is constant, and only around the two innermost dimensions. `has_pad_value`: an input supplies
  // the constant.
  uint8_t fast_2d, has_pad_value;
  uint8_t single_thread, padding;
  uint32_t contig_bytes;
  pad_tensor_view folded_input, folded_output;
  uint32_t lpad[8], rpad[8];
  uint64_t rpad_offset[8];

  // Returns the border sizes of the `rank` dimensions, outermost dimension first.
  std::array<pad_amount, max_rank> get_pad_amounts(size_t rank) const;
};
static_assert(sizeof(velt_graph_pad_params) == 816 && offsetof(velt_graph_pad_params, fast_2d) == 344 &&
              offsetof(velt_graph_pad_params, lpad) == 688);

// Returns the parameters of a pad from `in` to `out`. The views and `amounts` list the outermost dimension first.
// Unless `is_static`, the result contains no sizes and strides of the tensors.
velt_graph_pad_params pad_make_params(uint32_t mode, uint32_t constant_value, const view& out, const view& in,
                                      std::span<const pad_amount> amounts, bool is_static);

void log_pad_params(const velt_graph_pad_params& params);  // logs the parameters in one line

// --- Tiling ---

struct velt_graph_tile_params { int32_t reps[8]; };        // 0 if the second input has the repetitions
static_assert(sizeof(velt_graph_tile_params) == 32);

// --- Shuffles and bands ---

// Parameters of the operation `shuffle`. When a graph runs, only the mode, the factors and the border sizes in
// `pad_params` are used. All sizes and strides are read from the tensors.
struct velt_graph_shuffle_params {
  VELTDataType type;
  uint32_t mode;                                 // a value of `shuffle_kind`
  uint64_t rank;
  uint64_t input_size[8], output_size[8], input_stride[8], output_stride[8];
  // Block size for each dimension from the third on. Modes that move channels only use factors[0], which may be 0.
  uint64_t factors[3];
  velt_graph_pad_params pad_params;
  uint8_t single_thread, padding[7];
};
static_assert(sizeof(velt_graph_shuffle_params) == 1120 && offsetof(velt_graph_shuffle_params, pad_params) == 296);

// Infers the shape of the output of a `shuffle`. Returns an empty string, or an error message if the factors or border
// sizes don't match the shape of the input.
std::string infer_shuffled_shape(uint32_t mode, const QEF::shape& in_shape, std::span<const uint64_t> factors,
                                 std::span<const int64_t> amounts, QEF::shape& result);

struct velt_graph_band_part_params { int32_t lower, upper; };
static_assert(sizeof(velt_graph_band_part_params) == 8);

}  // namespace velt
