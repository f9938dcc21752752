// Parameter records of convolutions in serialized graphs.
#pragma once

#include "foundation/window.h"
#include "graph/ir/kernel_row.h"
#include "ops/convolution/general_engine.h"

#include <algorithm>

namespace velt {

// Kernels for the host; devices/records.h has the others.
enum : uint32_t {
  KERNEL_CONV_VERSION_2 = 0x502,         // any layer
  KERNEL_CONV_WINOGRAD = 0x506,          // 3 x 3 with many channels
  KERNEL_CONV_SPECIAL = 0x507,           // a single channel, 3 x 3 or 5 x 5
  KERNEL_CONV_VERSION_2_DYNAMIC = 0x509,               // any layer, with dynamic sizes
  KERNEL_CONV_SPARSE_NEON_DYNAMIC = 0x50a,             // sparse weights
  KERNEL_CONV_SPARSE_VXA2_DYNAMIC = 0x50b,
  KERNEL_CONV_CREATE_APPLY_BACKWARD = 0x580,           // gradients
  KERNEL_CONV_3D = 0x5f0,
  KERNEL_CONV_TRANS_3D_INTEL = 0x5f9,
  KERNEL_CONV_TRANS_EXPAND_INPUT = 0x600,              // dilates the input of a transposed layer
  KERNEL_CONV_TRANS_VECTOR = 0x601,      // transposed rows with wide kernels
  KERNEL_CONV_TRANS_3D_EXPAND_INPUT = 0x602
};

// The first fields of records for dynamic sizes.
struct conv_run_params {
  uint8_t has_bias, single_thread;
  window_padding pad_type;
  uint8_t reserved0;
  VELTDataType compute_type, weights_type;
  VELTDataLayout weights_layout;
  VELTDataType bias_type;
  uint32_t reserved1;
  uint64_t inputs, outputs;              // channels of all groups
  uint64_t window[2], stride[2], dilation[2];      // x, y
  uint64_t pad[4];                       // left, right, top, bottom
};

struct conv_dynamic_params : conv_run_params {
  uint64_t width_excess, height_excess;  // of the end padding, compared with the model
  uint64_t groups;
};
static_assert(sizeof(conv_dynamic_params) == 144);

struct conv_sparse_params : conv_run_params {          // with encoded weights
  uint64_t groups;
  uint32_t activation;
  float alpha, beta;
  uint32_t reserved2;
};
static_assert(sizeof(conv_sparse_params) == 144);

struct conv_gradient_params {
  compact_conv_layer_parameters layer;             // sizes and strides of images are those of the operands
  uint8_t reserved0, single_thread;
  window_padding pad_type;
  uint8_t reserved1;
  VELTDataType compute_type;
  uint64_t reserved2;
  uint8_t has_input_grad, has_weight_grad, has_bias_grad, reserved3[5];      // which outputs there are, in this order
};
static_assert(sizeof(conv_gradient_params) == 688);

struct conv_transpose_vector_params {
  compact_conv_layer_parameters layer;   // for its stride and padding; sizes are those of the operands
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;
  uint64_t reserved1;
};
static_assert(sizeof(conv_transpose_vector_params) == 680);

template <size_t N> struct conv_expand_params {
  uint8_t single_thread, reserved[7];
  uint64_t factor[N];                    // of the spatial dimensions, the outermost first
};
using conv_transpose_expand_params = conv_expand_params<2>;
using conv_transpose_3d_expand_params = conv_expand_params<3>;
static_assert(sizeof(conv_transpose_expand_params) == 24 && sizeof(conv_transpose_3d_expand_params) == 32);

struct velt_graph_conv3d_params {        // depth, height, width
  uint64_t window[3], stride[3], dilation[3], pad[6], groups;
  uint8_t has_bias, reserved0;
  window_padding pad_type;
  uint8_t reserved1;
  VELTDataType compute_type;
  uint64_t reserved2;
};
static_assert(sizeof(velt_graph_conv3d_params) == 144);

// Whether sizes, strides and dilations of windows are at least 1, and these and the padding are below `limit`.
template <class Record> bool has_valid_windows(const Record& record, uint64_t limit) {
  const auto are_positive = [&](const auto& values) {
    return std::ranges::all_of(values, [&](uint64_t n) { return n > 0 && n < limit; });
  };
  return are_positive(record.window) && are_positive(record.stride) && are_positive(record.dilation) &&
         std::ranges::all_of(record.pad, [&](uint64_t n) { return n < limit; }) && record.pad_type <= pads_same_lower;
}

bool verify(const conv_version_2_params& record, const Operands& operands);
bool verify(const compact_convolution_params& record, const Operands& operands);
bool verify(const conv_dynamic_params& record, const Operands& operands);
bool verify(const conv_sparse_params& record, const Operands& operands);
bool verify(const conv_gradient_params& record, const Operands& operands);
bool verify(const conv_transpose_vector_params& record, const Operands& operands);
bool verify(const conv_transpose_expand_params& record, const Operands& operands);
bool verify(const conv_transpose_3d_expand_params& record, const Operands& operands);
bool verify(const velt_graph_conv3d_params& record, const Operands& operands);

}  // namespace velt
