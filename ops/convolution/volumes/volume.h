// What the compiler and the kernels of convolutions over three dimensions share.
#pragma once

#include "foundation/element.h"
#include "ops/convolution/devices/records.h"
#include "ops/matmul/back_end.h"

#include <optional>

namespace velt {

// Which element types go together.
constexpr bool can_convolve_volumes(VELTDataType input, VELTDataType weights, VELTDataType output) {
  const VELTDataType other = output == VELTDataTypeFloat16    ? VELTDataTypeBFloat16
                             : output == VELTDataTypeBFloat16 ? VELTDataTypeFloat16
                                                              : 0;
  return is_floating(input) && input == output && is_floating(weights) && weights != other;
}

// By back end.
struct volume_kernels { uint32_t plain, transposed; };
inline constexpr volume_kernels kernels_of_volumes[] = {{KERNEL_CONV_3D, KERNEL_CONV_TRANS_3D_INTEL},
                                                        {KERNEL_CONV_3D_NEON, KERNEL_CONV_TRANS_3D_NEON},
                                                        {KERNEL_CONV_3D_VXA1, KERNEL_CONV_TRANS_3D_VXA1},
                                                        {KERNEL_CONV_3D_VXA2, KERNEL_CONV_TRANS_3D_VXA2},
                                                        {KERNEL_CONV_3D_VXA3, KERNEL_CONV_TRANS_3D_VXA3},
                                                        {KERNEL_CONV_3D_SME2_0, KERNEL_CONV_TRANS_3D_SME2_0}};

// The products that a back end makes of one image: m positions, and for each group n results of k terms.
struct volume_products { uint64_t m, n, k; };
volume_products products_of(const velt_graph_conv3d_params& record, bool is_transposed, const view& input,
                            const view& output);

// Bytes of the matrix that devices lay out beside the operands, and of all that they ask for. Graphs for them keep a
// tensor of this size; this machine needs none. Nothing for a size that cannot be counted.
std::optional<uint64_t> volume_matrix_bytes(const velt_graph_conv3d_params& record, bool is_transposed,
                                            const view& input, const view& output);
std::optional<uint64_t> volume_scratch_bytes(const velt_graph_conv3d_params& record, bool is_transposed,
                                             product_back_end back_end, int32_t target, const view& input,
                                             const view& weights, const view& output);

}  // namespace velt
