// Kernel ids of convolutions, and the structs with their parameters in serialized graphs.
#pragma once

#include "foundation/window.h"
#include "graph/ir/kernel_info.h"
#include "ops/convolution/general_engine.h"

#include <algorithm>

namespace velt {

// Ids of the kernels that run on the host. devices/records.h has the ids of kernels that only devices have.
enum : uint32_t {
  KERNEL_CONV_VERSION_2 = 0x502,         // any layer with static sizes
  KERNEL_CONV_WINOGRAD = 0x506,          // 3 x 3 windows and many channels
  KERNEL_CONV_SPECIAL = 0x507,           // one input and output channel, 3 x 3 or 5 x 5 windows
  KERNEL_CONV_VERSION_2_DYNAMIC = 0x509,               // any layer with dynamic sizes
  KERNEL_CONV_SPARSE_NEON_DYNAMIC = 0x50a,             // sparse weights
  KERNEL_CONV_SPARSE_VXA2_DYNAMIC = 0x50b,
  KERNEL_CONV_CREATE_APPLY_BACKWARD = 0x580,           // gradients of input, weights and bias
  KERNEL_CONV_3D = 0x5f0,
  KERNEL_CONV_TRANS_3D_INTEL = 0x5f9,
  KERNEL_CONV_TRANS_EXPAND_INPUT = 0x600,              // dilates the input of a transposed layer
  KERNEL_CONV_TRANS_VECTOR = 0x601,      // transposed 1D images with wide windows
  KERNEL_CONV_TRANS_3D_EXPAND_INPUT = 0x602
};

// The inputs of a convolution, except for the operation that computes gradients.
enum conv_input : size_t { image_input, weights_input, bias_input };

// The order of axes in serialized parameters.
enum record_axis : size_t { column_axis, row_axis };

// Parameters that several convolution kernels have in common.
struct conv_run_params {
  uint8_t has_bias, single_thread;
  window_padding pad_type;
  uint8_t reserved0;
  VELTDataType compute_type, weights_type;
  VELTDataLayout weights_layout;
  VELTDataType bias_type;
  uint32_t reserved1;
  uint64_t inputs, outputs;              // number of channels in all groups
  uint64_t window[2], stride[2], dilation[2];      // columns, rows
  uint64_t pad[4];                       // left, right, top, bottom
};

struct conv_dynamic_params : conv_run_params {
  uint64_t width_excess, height_excess;  // padding at the right and bottom that the compiler added for the kernel
  uint64_t groups;
};
static_assert(sizeof(conv_dynamic_params) == 144);

// The parameters of convolutions with sparse weights.
struct conv_sparse_params : conv_run_params {
  uint64_t groups;
  uint32_t activation;
  float alpha, beta;
  uint32_t reserved2;
};
static_assert(sizeof(conv_sparse_params) == 144);

struct conv_gradient_params {
  compact_conv_layer_parameters layer;             // the executor uses the sizes of the operands instead of these
  uint8_t reserved0, single_thread;
  window_padding pad_type;
  uint8_t reserved1;
  VELTDataType compute_type;
  uint64_t reserved2;
  // which gradients are computed; the outputs are in the order of these fields
  uint8_t has_input_grad, has_weight_grad, has_bias_grad, reserved3[5];
};
static_assert(sizeof(conv_gradient_params) == 688);

struct conv_transpose_vector_params {
  compact_conv_layer_parameters layer;   // of these, the executor reads only stride, padding and groups
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;
  uint64_t reserved1;
};
static_assert(sizeof(conv_transpose_vector_params) == 680);

template <size_t N> struct conv_expand_params {
  uint8_t single_thread, reserved[7];
  uint64_t factor[N];                    // dilation of each spatial dimension, in the order of the tensor
};
using conv_transpose_expand_params = conv_expand_params<2>;
using conv_transpose_3d_expand_params = conv_expand_params<3>;
static_assert(sizeof(conv_transpose_expand_params) == 24 && sizeof(conv_transpose_3d_expand_params) == 32);

// The parameters of 3D convolutions. Arrays are in the order depth, height, width.
struct velt_graph_conv3d_params {
  uint64_t window[3], stride[3], dilation[3], pad[6], groups;
  uint8_t has_bias, reserved0;
  window_padding pad_type;
  uint8_t reserved1;
  VELTDataType compute_type;
  uint64_t reserved2;
};
static_assert(sizeof(velt_graph_conv3d_params) == 144);

// Sizes, strides, dilations and padding of images are below this limit, so that products of two of them don't overflow.
inline constexpr uint64_t conv_size_limit = uint64_t{1} << 31;

// Whether windows, strides and dilations are at least 1 and below `size_limit`, and padding is below `size_limit`.
template <class Record> bool has_valid_windows(const Record& params, uint64_t size_limit) {
  const auto are_positive = [&](const auto& values) {
    return std::ranges::all_of(values, [&](uint64_t n) { return n > 0 && n < size_limit; });
  };
  return are_positive(params.window) && are_positive(params.stride) && are_positive(params.dilation) &&
         std::ranges::all_of(params.pad, [&](uint64_t n) { return n < size_limit; }) &&
         params.pad_type <= same_lower_padding;
}

bool is_valid_operation(const conv_version_2_params& params, const Operands& operands);
bool is_valid_operation(const compact_convolution_params& params, const Operands& operands);
bool is_valid_operation(const conv_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const conv_sparse_params& params, const Operands& operands);
bool is_valid_operation(const conv_gradient_params& params, const Operands& operands);
bool is_valid_operation(const conv_transpose_vector_params& params, const Operands& operands);
bool is_valid_operation(const conv_transpose_expand_params& params, const Operands& operands);
bool is_valid_operation(const conv_transpose_3d_expand_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_conv3d_params& params, const Operands& operands);

}  // namespace velt
