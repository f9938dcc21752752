// Kernels that are written for one exact layer each, for single threads. Their numbers stand in stored graphs.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

namespace velt {

// The number of the kernel for exactly this layer; 0 for nearly all.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch(uint32_t number);

// What the kernels of a number have in common: each of these adds in an order of its own. `absent` ones exist only on
// devices.
enum class dedicated_kernels : uint8_t { none, tall_column, strided_row, dilated_taps, absent };
dedicated_kernels family_of_kernel(uint32_t number);

// How a layer's terms are added.
struct sum_rules {
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_outside = false;
};
sum_rules rules_of(dedicated_kernels kernels);

// A layer in the few numbers that the rules compare.
struct exact_layer {
  uint64_t in_width, in_height, inputs, out_width, out_height, outputs, window_width, window_height, stride, y_stride,
      dilation, y_dilation, groups, x_padding, y_padding;
  bool has_pads;

  explicit exact_layer(const conv_layer_parameters& l)
      : in_width(l.i_desc.size[0]), in_height(l.i_desc.size[1]), inputs(l.i_desc.size[2]), out_width(l.o_desc.size[0]),
        out_height(l.o_desc.size[1]), outputs(l.o_desc.size[2]), window_width(l.w_desc.size[0]),
        window_height(l.w_desc.size[1]), stride(l.x_stride), y_stride(l.y_stride), dilation(l.x_dilation),
        y_dilation(l.y_dilation), groups(l.groups), x_padding(l.x_padding), y_padding(l.y_padding),
        has_pads(std::ranges::any_of(l.pad, [](uint64_t pad) { return pad != 0; })) {}

  bool is_plain() const { return dilation <= 1 && y_dilation <= 1 && groups <= 1 && x_padding == 0 && !has_pads; }
  bool is_row() const { return in_height == 1 && out_height == 1 && window_height == 1; }
};

// Those of devices with a VXA of this generation.
uint32_t choose_device_kernel(int32_t generation, const exact_layer& layer);

}  // namespace velt
