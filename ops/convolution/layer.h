// Descriptions of convolution layers: what compiler, stored records and classic layers have in common.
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

// In the flags of filter parameters: rather prepare weights for every call than keep them twice.
inline constexpr VELTFlags low_memory = 1u << 18;

// A description without pointers, as serialized graphs store it.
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
conv_layer_parameters unpack_conv_layer_parameters(const compact_conv_layer_parameters& record);

// An image tensor [N, C, (H,) W] as layers describe it: width, height, channels. A row is an image of height 1.
VELTNDArrayDescriptor describe_image(const view& tensor);

// Whether elements have no gaps between them. Some weights lie in blocks.
bool is_dense(const VELTNDArrayDescriptor& tensor);

void fill_default_strides(conv_layer_parameters& layer);
conv_layer_parameters layer_of_one_group(conv_layer_parameters layer);

// Left, right, top, bottom, whichever way they are given.
std::array<uint64_t, 4> pads_of(const conv_layer_parameters& layer);
bool has_pads(const conv_layer_parameters& layer);
// Where both sides have the same, as one number. For a layer that has none yet.
void set_pads(conv_layer_parameters& layer, const std::array<int64_t, 4>& pads);

// A column of one-column images, its kernel one column too, becomes a row: the same elements in the same order.
void turn_column(conv_layer_parameters& layer);

// A layer of 1 x 1 windows over whole rows sees one long row.
void flatten_pointwise(conv_layer_parameters& layer);

window_axis columns_of(const conv_layer_parameters& layer);
window_axis rows_of(const conv_layer_parameters& layer);

// What traces say about a layer whose strides are filled in: the line of a call, which tells the engine by its title,
// and a few words for marks.
void dump_convolution(filter_type engine, const conv_layer_parameters& layer, const char* about,
                      const filter_parameters& parameters);
void summarize_convolution(const conv_layer_parameters& layer, text<200>& summary);

bool has_unknown_sizes(const VELTNDArrayDescriptor& image);
// 0 while a size is unknown.
uint64_t count_elements(const VELTNDArrayDescriptor& image);

// The largest number where the product or the sum does not fit.
uint64_t capped_product(std::initializer_list<uint64_t> factors);
uint64_t capped_sum(std::initializer_list<uint64_t> parts);

}  // namespace velt
