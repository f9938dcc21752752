// Sizes and kernel ids of 3D convolutions, for the compiler and the runtime.
#pragma once

#include "foundation/element.h"
#include "ops/convolution/devices/records.h"
#include "ops/matmul/back_end.h"

#include <optional>

namespace velt {

// Whether 3D convolutions support these element types.
constexpr bool can_convolve_3d(VELTDataType input, VELTDataType weights, VELTDataType output) {
  if (!is_floating(input) || input != output || !is_floating(weights)) return false;
  const bool mixes_fp16_and_bf16 = is_fp16_or_bf16(output) && is_fp16_or_bf16(weights) && output != weights;
  return !mixes_fp16_and_bf16;
}

// The ids of the 3D convolution kernels for one kind of hardware. conv_3d_kernels_by_back_end has an entry for each
// product_back_end, in the order of this enum.
struct conv_3d_kernels { uint32_t forward, transposed; };
inline constexpr conv_3d_kernels conv_3d_kernels_by_back_end[] = {{KERNEL_CONV_3D, KERNEL_CONV_TRANS_3D_INTEL},
                                                                  {KERNEL_CONV_3D_NEON, KERNEL_CONV_TRANS_3D_NEON},
                                                                  {KERNEL_CONV_3D_VXA1, KERNEL_CONV_TRANS_3D_VXA1},
                                                                  {KERNEL_CONV_3D_VXA2, KERNEL_CONV_TRANS_3D_VXA2},
                                                                  {KERNEL_CONV_3D_VXA3, KERNEL_CONV_TRANS_3D_VXA3},
                                                                  {KERNEL_CONV_3D_SME2_0, KERNEL_CONV_TRANS_3D_SME2_0}};

// The size of the matrix products that compute a 3D convolution: for each image and group, an m x k matrix times a k x
// n matrix.
struct conv_3d_gemm_sizes { uint64_t m, n, k; };
conv_3d_gemm_sizes gemm_sizes_of(const velt_graph_conv3d_params& params, bool is_transposed, const view& input,
                                 const view& output);

// Returns the size in bytes of the matrix that devices compute a 3D convolution with, or nullopt on overflow. The
// matrix has the input elements of all windows. For transposed convolutions, it is the matrix product of the input and
// the weights instead.
std::optional<uint64_t> conv_3d_unfolded_matrix_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                                      const view& input, const view& output);
// Returns the size in bytes of all scratch memory for a 3D convolution, or nullopt on overflow. It is 0 for the host.
std::optional<uint64_t> conv_3d_scratch_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                              product_back_end back_end, int32_t target, const view& input,
                                              const view& weights, const view& output);

}  // namespace velt
