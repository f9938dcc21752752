#include "kernels/convolution/weights.h"

#include "foundation/checked.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// Whether the weights of each output channel are contiguous.
bool has_contiguous_channels(const view& weights) {
  ptrdiff_t expected_stride = 1;
  for (const size_t dimension : {3, 2, 1}) {
    if (weights.size[dimension] != 1 && weights.stride[dimension] != expected_stride) return false;
    expected_stride *= static_cast<ptrdiff_t>(weights.size[dimension]);
  }
  return true;
}

// Packs output channels with contiguous weights into a panel [weight][width], which has the same weight of all channels
// next to each other. Does this in chunks that stay in L1. `channel_stride` is the number of elements from one output
// channel to the next.
void pack_panel(const element_conversion& to_fp32, const std::byte* in, size_t channel_stride, size_t channels,
                size_t weights_per_channel, float* panel, size_t width) {
  constexpr size_t chunk_length = 128, cache_line_size = 64;
  const size_t chunk_bytes = chunk_length * to_fp32.source_size();
  const size_t channel_bytes = channel_stride * to_fp32.source_size();
  for (size_t i = 0; i < weights_per_channel; i += chunk_length) {
    const std::byte* const chunk = in + i * to_fp32.source_size();
    // Prefetches the next chunk of each channel, since the channels are too far apart for the hardware prefetcher.
    const bool is_last_chunk = i + chunk_length >= weights_per_channel;
    const std::byte* const next_chunk = chunk + chunk_bytes;
    for (size_t c = 0; c < channels && !is_last_chunk; ++c)
      for (size_t offset = 0; offset < chunk_bytes; offset += cache_line_size)
        __builtin_prefetch(next_chunk + c * channel_bytes + offset);
    to_fp32.convert_transposed({.width = std::min(chunk_length, weights_per_channel - i), .height = channels},
                               {chunk, channel_stride}, {panel + i * width, width});
  }
}

// Packs the weights of an output channel with any strides into a lane of a panel. `channel` is its first weight.
void pack_strided_channel(const element_conversion& to_fp32, const view& weights, const std::byte* channel, float* lane,
                          size_t width) {
  for (size_t c = 0; c < weights.size[1]; ++c)
    for (size_t y = 0; y < weights.size[2]; ++y)
      for (size_t x = 0; x < weights.size[3]; ++x) {
        const ptrdiff_t offset = static_cast<ptrdiff_t>(c) * weights.stride[1] +
                                 static_cast<ptrdiff_t>(y) * weights.stride[2] +
                                 static_cast<ptrdiff_t>(x) * weights.stride[3];
        to_fp32.convert(1, channel + offset * static_cast<ptrdiff_t>(to_fp32.source_size()), lane);
        lane += width;
      }
}

}  // namespace

// Packs one panel of `width` output channels after another.
void pack_output_channels(const view& weights, size_t width, float* panels) {
  const size_t outputs = weights.size[0], weights_per_output = weights.size[1] * weights.size[2] * weights.size[3];
  const element_conversion to_fp32(weights.data_type, VELTDataTypeFloat32,
                                   {.source_quantization = {weights.data_scale, weights.data_bias}});
  const auto channel_data = [&](size_t output) {
    const ptrdiff_t byte_offset = static_cast<ptrdiff_t>(output * to_fp32.source_size()) * weights.stride[0];
    return static_cast<const std::byte*>(weights.data) + byte_offset;
  };
  float* panel = panels;
  for (size_t first_channel = 0; first_channel < outputs; first_channel += width) {
    const size_t channels = std::min(width, outputs - first_channel);
    if (channels < width) std::fill_n(panel, width * weights_per_output, 0.0f);
    if (has_contiguous_channels(weights))
      pack_panel(to_fp32, channel_data(first_channel), static_cast<size_t>(weights.stride[0]), channels,
                 weights_per_output, panel, width);
    else
      for (size_t lane = 0; lane < channels; ++lane)
        pack_strided_channel(to_fp32, weights, channel_data(first_channel + lane), panel + lane, width);
    panel += width * weights_per_output;
  }
}

// Returns the weights of 32 output channels as a panel [input channel][tap][32]: in place, or packed into `scratch`.
// Weights are in one of three layouts: panels, transposed, or one output channel after another.
const float* get_or_pack_panel(const convolution& conv, size_t group, size_t panel, float* scratch) {
  const size_t taps = conv.tap_count(), weights_per_output = conv.weights_per_output();
  const size_t first_channel = panel * panel_width;
  const size_t channels = std::min(panel_width, conv.output_channels - first_channel);
  const float* const weights = group_weights(conv, group);
  if (conv.has_weight_panels) return weights + panel * weights_per_output * panel_width;
  if (conv.has_transposed_weights) {
    select_kernels_for_cpu(convolution_table)
        .pack_transposed_weights({.in = weights + first_channel * taps,
                                  .input_stride = conv.output_channels * taps,
                                  .input_count = conv.input_channels,
                                  .channel_count = channels,
                                  .tap_count = taps,
                                  .out = scratch});
    return scratch;
  }
  if (channels < panel_width) std::fill_n(scratch, panel_width * weights_per_output, 0.0f);
  const auto* const in = reinterpret_cast<const std::byte*>(weights + first_channel * weights_per_output);
  const element_conversion plain_copy(VELTDataTypeFloat32, VELTDataTypeFloat32);
  const size_t channel_stride = weights_per_output;      // the weights of adjacent output channels are contiguous
  pack_panel(plain_copy, in, channel_stride, channels, weights_per_output, scratch, panel_width);
  return scratch;
}

void pack_weight_panels(const convolution& conv, float* panels) {
  const size_t panel_floats = panel_scratch_floats(conv), panel_count = ceil_div(conv.output_channels, panel_width);
  parallel_apply(conv.groups * panel_count, conv.threads, [&](size_t i, size_t) {
    get_or_pack_panel(conv, i / panel_count, i % panel_count, panels + i * panel_floats);
  });
}

convolution with_packed_weights(const convolution& conv, float_buffer& buffer) {
  const size_t panel_count = conv.groups * ceil_div(conv.output_channels, panel_width);
  buffer = allocate_floats(panel_count * panel_scratch_floats(conv));
  pack_weight_panels(conv, buffer.get());
  convolution packed_conv = conv;
  packed_conv.weights = buffer.get();
  packed_conv.has_weight_panels = true;
  packed_conv.has_transposed_weights = false;
  return packed_conv;
}

}  // namespace velt
