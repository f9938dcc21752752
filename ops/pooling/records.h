// Kernel ids of pooling operations, and the structs with their parameters in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum PoolingKernel : uint32_t {
  KERNEL_MAXPOOL = 0x1600,
  KERNEL_AVGPOOL,
  KERNEL_L2POOL,
  KERNEL_3D_MAXPOOL,
  KERNEL_3D_AVGPOOL
};

// The parameters of a pool with N spatial dimensions. For tensors with fewer spatial dimensions, the last elements of
// the arrays are unused.
template <size_t N> struct pool_params {
  static constexpr size_t dimensions = N;
  uint64_t window[N], step[N];
  uint64_t pads[2 * N];                  // before and after each dimension
  uint8_t ceil_mode;
  uint8_t include_padding;               // averages divide by the size of the window, including padding
  uint8_t pad_mode;                      // a `window_padding`; `pads` is only used with `explicit_padding`
  uint8_t single_thread;
  VELTDataType minimum_compute_type;     // ignored: sums are always fp32
};
using velt_graph_pool_params = pool_params<2>;
using velt_graph_pool3d_params = pool_params<3>;
static_assert(sizeof(velt_graph_pool_params) == 72 && sizeof(velt_graph_pool3d_params) == 104);

bool is_valid_operation(const velt_graph_pool_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_pool3d_params& params, const Operands& operands);

// Returns the size in bytes of the scratch tensor that graphs contain for small windows: square ones of 2 to 4 rows, at
// steps of 1 and 2. Returns 0 for other windows, which have no such tensor. `width` is the number of outputs in a row.
// The host's kernels don't use this memory, but compiled graphs have always reserved it.
constexpr int64_t pooling_scratch_bytes(VELTDataType type, int64_t width, const uint64_t (&window)[2],
                                        const uint64_t (&step)[2]) {
  const uint64_t window_size = window[0], window_step = step[0];
  const bool is_square = window[1] == window_size && step[1] == window_step;
  const bool is_small = window_size >= 2 && window_size <= 4 && window_step >= 1 && window_step <= 2;
  if (!is_square || !is_small || width < 8) return 0;
  // for each window size from 2 on, the number of scratch rows at steps of 1 and 2
  constexpr int64_t scratch_row_counts[3][2] = {{4, 2}, {6, 4}, {8, 8}};
  const int64_t bytes_per_output = type == VELTDataTypeFloat16 ? 2 : 8;
  return scratch_row_counts[window_size - 2][window_step - 1] * width * bytes_per_output;
}

}  // namespace velt
