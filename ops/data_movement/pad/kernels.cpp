// Kernels that pad, repeat and rearrange tensors, or keep a band of them.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/pad/pad_exec.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/pad/shuffle_exec.h"

namespace velt {
namespace {

constexpr kernel_row pad_record(kernel_name name) {
  return kernel<velt_graph_pad_params>(name, 1, 1, execute_pad_op, deduce_pad_shape);
}

constexpr kernel_row rows[] = {
    pad_record(named<KERNEL_PAD_GENERIC>),
    pad_record(named<KERNEL_PAD_DYNAMIC_GENERIC>),
    pad_record({KERNEL_PAD_REPLICATE}),
    kernel<velt_graph_tile_params>(named<KERNEL_TILE_GENERIC>, 1, 1, execute_tile_op, deduce_tile_shape),
    kernel<velt_graph_shuffle_params>(named<KERNEL_SHUFFLE_GENERIC>, 1, 1, execute_shuffle_op, deduce_shuffle_shape),
    kernel<velt_graph_band_part_params>(named<KERNEL_MISC_BAND_PART>, 1, 1, execute_band_part_op, deduce_same_shape),
};

}  // namespace

extern const std::span<const kernel_row> pad_kernels = rows;

}  // namespace velt
