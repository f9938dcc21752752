// The parameters of all operations that move data, as structs that are stored in a serialized graph. The compiler
// writes these structs, and the functions that execute the operations read them.
#pragma once

#include "foundation/loop_nest.h"
#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t {
  KERNEL_COPY_GENERIC = 0x200,
  KERNEL_COPY_VXA1, KERNEL_COPY_VXA2, KERNEL_COPY_VXA3,
  KERNEL_COPY_DYNAMIC,
  KERNEL_COPY_PERMUTE_DYNAMIC,
  KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC,
  KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC,
  KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON,
  KERNEL_COPY_RESHAPE_DYNAMIC,
  KERNEL_COPY_RESHAPE_LIKE_DYNAMIC,
  KERNEL_COPY_SLICE_GRAD,
  KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC,
  KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC,
  KERNEL_CONCAT_AND_SLICE,
  KERNEL_COPY_ALIAS_DYNAMIC,
  KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC,
  KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC,
  KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC,
  KERNEL_COPY_STACK_DYNAMIC,
  KERNEL_COPY_APPEND_SLICE_KORV_V0,
  KERNEL_COPY_SLICE_EXPR,
  KERNEL_COPY_APPEND_SLICE_KORV_V1,
  KERNEL_COPY_FLATTEN2D_DYNAMIC,
  KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC,
  KERNEL_COPY_INTERLEAVE_DYNAMIC,
  KERNEL_COPY_SLICE_UPDATE,
  KERNEL_COPY_SLICE_UPDATE_VXA1, KERNEL_COPY_SLICE_UPDATE_VXA2, KERNEL_COPY_SLICE_UPDATE_VXA3,
  KERNEL_COPY_SLICE_UPDATE_DYNAMIC,
  KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC,
  KERNEL_COPY_SME2_0,
  KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON,
  KERNEL_COPY_SLICE_UPDATE_SME2_0,
  KERNEL_CAST_GENERIC = 0x300,
  KERNEL_CAST_VXA1, KERNEL_CAST_VXA2, KERNEL_CAST_VXA3,
  KERNEL_CAST_DYNAMIC,
  KERNEL_CAST_SME2_0,
  KERNEL_TRANSPOSE2D_GENERIC = 0x400,
  KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC,
  KERNEL_TRANSPOSE2D_SME2, KERNEL_TRANSPOSE2D_SME2_DYNAMIC,
  KERNEL_TRANSPOSE2D_VXA1, KERNEL_TRANSPOSE2D_VXA1_DYNAMIC,
  KERNEL_TRANSPOSE2D_VXA2, KERNEL_TRANSPOSE2D_VXA2_DYNAMIC,
  KERNEL_TRANSPOSE2D_VXA3, KERNEL_TRANSPOSE2D_VXA3_DYNAMIC,
  KERNEL_MISC_SHAPE = 0x1500,
  KERNEL_REVERSE = 0x1c00,
  KERNEL_REVERSE_SEQUENCE,
  KERNEL_SHAPE_DEDUCE_RESHAPE = 0x3000,
  KERNEL_SHAPE_DEDUCE_CONCAT
};

// Parameters of a copy, or of a cast if `dest_type` isn't 0. The copy consists of runs of `contig_size` contiguous
// elements, and a loop nest of up to 8 dimensions over the runs, innermost dimension first. Strides are in elements of
// the source or the destination.
struct velt_graph_copy_params {
  // `use_dispatch`: the copy is large enough for several threads. `single_thread`: the copy must run on one thread.
  uint8_t use_dispatch, single_thread, padding[6];
  uint64_t num_contiguous_regions;
  uint64_t regions_per_block, elements_per_block;
  VELTDataType type, dest_type;
  uint64_t contig_size, non_contig_rank;
  uint64_t non_contig_size[8], non_contig_dest_stride[8], non_contig_src_stride[8];
};
static_assert(sizeof(velt_graph_copy_params) == 248 && offsetof(velt_graph_copy_params, type) == 32 &&
              offsetof(velt_graph_copy_params, non_contig_size) == 56);

// `copy_make_params` and `cast_make_params` convert a loop nest of at most 8 dimensions to the parameters of a copy or
// a cast, which are stored in serialized graphs. `make_copy_nest` converts the parameters back to a loop nest.
velt_graph_copy_params copy_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type);
velt_graph_copy_params cast_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type,
                                        VELTDataType dest_type);
loop_nest<2> make_copy_nest(const velt_graph_copy_params& params);

bool is_valid_operation(const velt_graph_copy_params& params, const Operands& operands);
void dump_copy_params(const std::byte* raw_params, std::FILE* out);

// Parameters of the transposition of `batch_count` matrices. `rows` is the size of the dimension that is contiguous in
// the source. `cols` is the size of the dimension that is contiguous in the destination.
struct velt_graph_transpose_params {
  uint8_t use_dispatch, single_thread, padding[6];
  uint64_t batch_count, batches_per_block;
  uint64_t tile_rows, tile_cols;
  VELTDataType data_type;
  uint32_t padding2;
  uint64_t rows, cols;
  uint64_t dst_row_stride, src_col_stride;
  uint64_t batch_rank;
  uint64_t batch_sizes[8], dst_batch_strides[8], src_batch_strides[8];
};
static_assert(sizeof(velt_graph_transpose_params) == 280 && offsetof(velt_graph_transpose_params, batch_sizes) == 88);

// Computes `batch_count`, the tile sizes and the flags for threads from the other fields, which must be set.
void split_transpose_work(velt_graph_transpose_params& params, bool single_thread);
loop_nest<2> make_copy_nest(const velt_graph_transpose_params& params);
bool is_valid_operation(const velt_graph_transpose_params& params, const Operands& operands);

// Parameters of copies and reshapes with dynamic shapes. Sizes and strides are read from the tensors when the graph
// runs.
struct copy_dynamic_params {
  uint8_t single_thread, matrix_unit_generation, sme_kind;
  uint8_t dropped; // for copies; bit k: dimension k of the input, which is dynamic, is removed
  VELTDataType type;
};
static_assert(sizeof(copy_dynamic_params) == 8);

struct cast_dynamic_params {
  uint8_t single_thread, padding[3];
  VELTDataType src_type, dest_type;
};
static_assert(sizeof(cast_dynamic_params) == 12);

struct flatten2d_params { int32_t axis; };

struct velt_graph_permute_params {
  uint8_t single_thread, padding[7];
  uint64_t output_axis[8];                       // dimension k of the input is dimension output_axis[k] of the output
};
static_assert(sizeof(velt_graph_permute_params) == 72);

struct reverse_params { uint8_t axes, single_thread, reserved[2]; };      // bit k of `axes`: reverses dimension k

struct velt_graph_reverse_sequence_params { int32_t seq_axis, batch_axis; };
static_assert(sizeof(velt_graph_reverse_sequence_params) == 8);

// Parameters of a concatenation (`concat`) with dynamic shapes. If `in_place` is set, one byte per input follows them
// in the serialized graph. It is 1 if the input is a view of the output.
struct concat_dynamic_params {
  uint32_t axis;
  uint8_t padding, single_thread, matrix_unit_generation, in_place;
  const uint8_t* in_place_flags() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(concat_dynamic_params) == 8);

struct shape_concat_params { uint32_t axis; };

// Parameters of an operation that concatenates two inputs along the last dimension, and also writes a slice of the
// result to a second output. The slice consists of `slice_count0` bytes of each row of input 0, and `slice_count1`
// bytes of each row of input 1. Each start is an offset in the row of its own input. All counts, starts and steps are
// in bytes. When a graph runs, only the counts and starts are used. All else is read from the tensors.
struct velt_graph_concat_and_slice_params {
  uint64_t padding[5], rank;
  uint64_t slice_row_step, concat_row_step, input0_row_step, input0_row, input1_row_step, input1_row;
  uint64_t slice_count0, slice_start0, slice_count1, slice_start1;
  uint64_t rows_per_index;                       // number of rows that have the same index in the outermost dimension
};
static_assert(sizeof(velt_graph_concat_and_slice_params) == 136);

struct velt_graph_stack_params {
  uint8_t single_thread, padding[7];
  uint64_t axis, input_count;                    // position of the new dimension in the output's shape, and its size
};
static_assert(sizeof(velt_graph_stack_params) == 24);

struct velt_graph_sliding_windows_params {
  uint8_t single_thread, padding[7];
  uint64_t axis;
  int32_t size, stride;
};
static_assert(sizeof(velt_graph_sliding_windows_params) == 24);

// Parameters of a copy from or to an interleaved layout, in which groups of elements are contiguous along a dimension.
// The factors are the group sizes for each dimension. 0 and 1 mean that the dimension isn't interleaved.
struct velt_graph_interleave_params {
  uint8_t single_thread;
  uint8_t to_layout;                             // 1: the output is interleaved; 0: the input is interleaved
  // Whether the second input, which holds the strides that the model requests, is always overwritten with the output's
  // actual strides. If this is 0, it is only overwritten if one of the requested strides is -1.
  uint8_t recompute_strides;
  uint8_t padding;
  VELTDataType type;
  uint64_t input_factors[8], output_factors[8];
};
static_assert(sizeof(velt_graph_interleave_params) == 136);

// Parameters of a slice that begins and ends at given indices. Bounds that aren't constant are read from further
// inputs, which have the order of the `..._is_constant` fields.
struct velt_graph_slice_by_index_params {
  uint8_t single_thread;
  uint8_t begin_is_constant, end_is_constant, stride_is_constant, begin_mask_is_constant, end_mask_is_constant;
  uint8_t begin_mask[8], end_mask[8], squeeze_mask[8];
  uint8_t padding[2];
  int32_t begin[8], end[8], stride[8];
  // A slice can also be one of `split_count` equal parts along the dimension `split_axis`: part number `split_index`.
  // For all other slices, these fields are -1, -1, 0.
  int32_t split_axis, split_index, split_count;
};
static_assert(sizeof(velt_graph_slice_by_index_params) == 140 &&
              offsetof(velt_graph_slice_by_index_params, begin) == 32);

// Where a bound of a slice comes from. v is the value in `begin` or `end`.
//
// - `constant`: the bound is the index v.
// - `omitted`: the bound is the start or the end of the axis.
// - `input_element`: the bound is element v of another input.
// - `input_size`: the bound is the size of dimension v of another input.
// - `squeeze`, only for ends: the slice only contains the element at `begin`, and the output doesn't have the axis.
enum class slice_bound_kind : uint8_t { constant, omitted, input_element, input_size, squeeze };

struct velt_graph_slice_expr_params {
  uint8_t single_thread, padding;
  // Where each bound comes from. The upper byte is a value of `slice_bound_kind`. The lower byte is the number of the
  // input that supplies the bound, if any.
  uint16_t begin_kind[8], end_kind[8];
  uint8_t padding2[6];
  int64_t begin[8], end[8], stride[8];
};
static_assert(sizeof(velt_graph_slice_expr_params) == 232 && offsetof(velt_graph_slice_expr_params, begin) == 40);

// Parameters of a slice update, which does two copies. `input_copy` copies the input to the output. `update_copy`
// copies the update to a slice of the output, which begins at element `update_copy.dest_type`: this field holds an
// offset here, not a type.
struct velt_graph_slice_update_params { velt_graph_copy_params update_copy, input_copy; };
static_assert(sizeof(velt_graph_slice_update_params) == 496);
bool is_valid_operation(const velt_graph_slice_update_params& params, const Operands& operands);
// Returns whether a copy stays within an output of `output_bytes` bytes, if it begins at element `offset` of the
// output.
bool is_output_in_bounds(const velt_graph_copy_params& params, uint64_t offset, uint64_t output_bytes);

struct velt_graph_slice_grad_params {
  velt_graph_copy_params copy;
  uint64_t dest_offset;
};
static_assert(sizeof(velt_graph_slice_grad_params) == 256);
bool is_valid_operation(const velt_graph_slice_grad_params& params, const Operands& operands);

struct velt_graph_slice_update_dynamic_params {
  velt_graph_slice_by_index_params bounds;
  uint8_t single_thread, padding[3];
  VELTDataType type;
};
static_assert(sizeof(velt_graph_slice_update_dynamic_params) == 148);

struct velt_graph_slice_by_size_params {
  uint8_t single_thread, begin_is_constant, size_is_constant, matrix_unit_generation;
  int32_t begin[8], size[8];                     // size -1: all elements from `begin` to the end of the axis
};
static_assert(sizeof(velt_graph_slice_by_size_params) == 68);

}  // namespace velt
