// Parameters of convolution layers, for the compiler, serialized graphs and the C interface.
#pragma once

#include "foundation/filter.h"
#include "foundation/message.h"
#include "foundation/view.h"
#include "foundation/window.h"

#include <velt/convolution.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace velt {

// A flag in the parameters of a layer: packs weights in each call, instead of keeping a packed copy.
inline constexpr VELTFlags low_memory = 1u << 18;

// A VELTNDArrayDescriptor without pointers, for the parameters of operations in serialized graphs.
struct compact_descriptor {
  VELTDataLayout layout;
  uint32_t reserved;
  uint64_t size[8], stride[8];
  VELTDataType data_type, table_data_type;
  float data_scale, data_bias;
};
static_assert(sizeof(compact_descriptor) == 152);

struct compact_conv_layer_parameters {
  compact_descriptor i_desc, w_desc, o_desc, bias;
  uint32_t activation;
  float alpha, beta;
  uint32_t x_stride, y_stride, x_dilation, y_dilation, x_padding, y_padding, groups;
  uint32_t pad[4];                       // left, right, top, bottom
};
static_assert(sizeof(compact_conv_layer_parameters) == 664);

compact_conv_layer_parameters pack_conv_layer_parameters(const conv_layer_parameters& layer);
conv_layer_parameters unpack_conv_layer_parameters(const compact_conv_layer_parameters& params);

// Returns a descriptor (width, height, channels) of an image tensor [N, C, H, W] or [N, C, W]. Without H, the height is
// 1.
VELTNDArrayDescriptor make_image_descriptor(const view& tensor);

// Whether a tensor is contiguous, or has weights that are packed in panels of output channels.
bool is_dense(const VELTNDArrayDescriptor& tensor);

void fill_default_strides(conv_layer_parameters& layer);
// Returns the layer with the channels of a single group. `groups` stays unchanged, because functions such as
// `decide_general_engine_use` test whether the original layer has several groups.
conv_layer_parameters make_single_group_layer(conv_layer_parameters layer);

// Returns the padding on the left, right, top and bottom, from x_padding and y_padding or from `pad`.
std::array<uint64_t, 4> pads_of(const conv_layer_parameters& layer);
bool has_pads(const conv_layer_parameters& layer);
// Sets the padding on the left, right, top and bottom of a layer that has no padding yet. Symmetric padding is stored
// in x_padding and y_padding, and asymmetric padding in `pad`.
void set_pads(conv_layer_parameters& layer, const std::array<int64_t, 4>& pads);

// Converts images and windows with a single column to ones with a single row, if the columns are contiguous. Otherwise
// changes nothing.
void transpose_if_column(conv_layer_parameters& layer);

// Converts images to a single long row if the window is 1 x 1 and the rows are contiguous. Otherwise changes nothing.
void flatten_pointwise(conv_layer_parameters& layer);

window_axis make_x_axis(const conv_layer_parameters& layer);
window_axis make_y_axis(const conv_layer_parameters& layer);

// dump_convolution logs a call of a layer of this type, and summarize_convolution appends a short description for trace
// marks. The caller has to fill in default strides first.
void dump_convolution(filter_type type, const conv_layer_parameters& layer, const char* call_text,
                      const filter_parameters& parameters);
void summarize_convolution(const conv_layer_parameters& layer, text<200>& summary);

bool has_dynamic_sizes(const VELTNDArrayDescriptor& image);
// Returns the number of elements of an image, or 0 if one of its sizes is dynamic.
uint64_t static_element_count(const VELTNDArrayDescriptor& image);

// saturating_product and saturating_sum return UINT64_MAX on overflow.
uint64_t saturating_product(std::initializer_list<uint64_t> factors);
uint64_t saturating_sum(std::initializer_list<uint64_t> terms);

}  // namespace velt
