// What the compiler and the kernels share for 3D convolutions.
#pragma once

#include "foundation/element.h"
#include "ops/convolution/devices/records.h"
#include "ops/matmul/back_end.h"

#include <optional>

namespace velt {

// Whether this combination of element types is supported.
constexpr bool can_convolve_3d(VELTDataType input, VELTDataType weights, VELTDataType output) {
  const VELTDataType mismatched_type = output == VELTDataTypeFloat16    ? VELTDataTypeBFloat16
                                       : output == VELTDataTypeBFloat16 ? VELTDataTypeFloat16
                                                                        : 0;
  return is_floating(input) && input == output && is_floating(weights) && weights != mismatched_type;
}

// Kernel ids for each back end.
struct conv_3d_kernels { uint32_t forward, transposed; };
inline constexpr conv_3d_kernels conv_3d_kernels_by_back_end[] = {{KERNEL_CONV_3D, KERNEL_CONV_TRANS_3D_INTEL},
                                                                  {KERNEL_CONV_3D_NEON, KERNEL_CONV_TRANS_3D_NEON},
                                                                  {KERNEL_CONV_3D_VXA1, KERNEL_CONV_TRANS_3D_VXA1},
                                                                  {KERNEL_CONV_3D_VXA2, KERNEL_CONV_TRANS_3D_VXA2},
                                                                  {KERNEL_CONV_3D_VXA3, KERNEL_CONV_TRANS_3D_VXA3},
                                                                  {KERNEL_CONV_3D_SME2_0, KERNEL_CONV_TRANS_3D_SME2_0}};

// The matrix products for one image: m positions, and for each group n results with k terms.
struct conv_3d_gemm_sizes { uint64_t m, n, k; };
conv_3d_gemm_sizes gemm_sizes_of(const velt_graph_conv3d_params& record, bool is_transposed, const view& input,
                                 const view& output);

// conv_3d_matrix_bytes returns the size of the matrix that devices store beside the operands, and conv_3d_scratch_bytes
// that of all their scratch memory. Graphs for devices have a tensor of this size. The host needs none. Both return
// nullopt on overflow.
std::optional<uint64_t> conv_3d_matrix_bytes(const velt_graph_conv3d_params& record, bool is_transposed,
                                             const view& input, const view& output);
std::optional<uint64_t> conv_3d_scratch_bytes(const velt_graph_conv3d_params& record, bool is_transposed,
                                              product_back_end back_end, int32_t target, const view& input,
                                              const view& weights, const view& output);

}  // namespace velt
