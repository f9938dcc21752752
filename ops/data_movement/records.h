// Parameter records of the operations that move data: written by the op classes, read by the executors.
#pragma once

#include "foundation/loop_nest.h"
#include "graph/ir/kernel_row.h"

namespace velt {

enum DataMovementKernel : uint32_t {
  KERNEL_COPY_DYNAMIC = 0x204,
  KERNEL_COPY_ALIAS_DYNAMIC = 0x20f,
  KERNEL_CAST_DYNAMIC = 0x304,
  KERNEL_MISC_SHAPE = 0x1500
};

// A copy, or a cast when it has a destination type: runs of `contig_size` elements at the positions of up to 8
// dimensions, the fastest first. Strides count elements of their own side.
struct velt_graph_copy_params {
  uint8_t use_dispatch, padding[7];              // 0: the function is single-threaded, or the copy is small
  uint64_t num_contiguous_regions;
  uint64_t regions_per_block, elements_per_block;
  VELTDataType type, dest_type;
  uint64_t contig_size, non_contig_rank;
  uint64_t non_contig_size[8], non_contig_dest_stride[8], non_contig_src_stride[8];
};
static_assert(sizeof(velt_graph_copy_params) == 248 && offsetof(velt_graph_copy_params, type) == 32 &&
              offsetof(velt_graph_copy_params, non_contig_size) == 56);

// The record of a planned copy (at most 8 dimensions), and the way back.
velt_graph_copy_params copy_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type);
velt_graph_copy_params cast_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type, VELTDataType dest_type);
loop_nest<2> copy_nest(const velt_graph_copy_params& record);

bool verify(const velt_graph_copy_params& record, const Operands& operands);
void dump_copy_params(const std::byte* record, std::FILE* out);

// Matrices of `rows` elements in the source's fastest direction and `cols` in the destination's, turned one by one.
struct velt_graph_transpose_params {
  uint8_t use_dispatch, padding[7];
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

// Fills in the batch count and the split of a record whose other fields are set.
void split_transpose_work(velt_graph_transpose_params& record, bool single_thread);
loop_nest<2> copy_nest(const velt_graph_transpose_params& record);
bool verify(const velt_graph_transpose_params& record, const Operands& operands);

// Sizes and strides are those of the operands when the operation runs.
struct copy_dynamic_params {
  uint8_t single_thread, matrix_unit_generation, sme_kind, padding;
  VELTDataType type;
};
static_assert(sizeof(copy_dynamic_params) == 8);

struct cast_dynamic_params {
  uint8_t single_thread, padding[3];
  VELTDataType src_type, dest_type;
};
static_assert(sizeof(cast_dynamic_params) == 12);

}  // namespace velt
