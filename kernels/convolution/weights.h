// Layouts of convolution weights. A panel has `width` output channels, whose weights for the same input channel and tap
// are contiguous.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/view.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/term_kernels.h"

namespace velt {

// Returns the number of floats that `pack_output_channels` writes for `output_channels` output channels with
// `weights_per_output` weights each.
constexpr size_t packed_panel_floats(size_t output_channels, size_t weights_per_output, size_t width) {
  return (output_channels + width - 1) / width * width * weights_per_output;
}

// Packs weights [output channel][input channel][row][column] of any type as fp32 panels [panel][input
// channel][row][column][width]. Missing output channels of the last panel become 0. Integers are converted to value *
// data_scale + data_bias.
void pack_output_channels(const view& weights, size_t width, float* panels);

// Returns the size of the buffer that get_or_pack_panel needs, in floats: 0 if the weights are packed already.
inline size_t panel_scratch_floats(const convolution& conv) {
  return conv.has_weight_panels ? 0 : packed_panel_floats(1, conv.weights_per_output(), panel_width);
}
// Returns a weight panel of a group. If the weights aren't packed, packs the panel into `scratch`. Each thread packs
// the panels that it uses, so that they are in its own caches.
const float* get_or_pack_panel(const convolution& conv, size_t group, size_t panel, float* scratch);

// Returns the address of a group's first weight, for any layout of the weights.
inline const float* group_weights(const convolution& conv, size_t group) {
  const size_t weights_per_output = conv.weights_per_output();
  if (conv.has_weight_panels)
    return conv.weights + group * packed_panel_floats(conv.output_channels, weights_per_output, panel_width);
  return conv.weights + group * conv.output_channels * weights_per_output;
}

// Returns a weight, for any layout of the weights: in panels, transposed (see convolution::has_transposed_weights), or
// one output channel after another. Transposed weights have the taps of each kernel in reverse order. Relative to the
// first weight of its output channel, a weight has the same offset in all output channels.
inline const float& weight_at(const convolution& conv, size_t group, size_t output_channel, size_t input_channel = 0,
                              size_t tap = 0) {
  const size_t taps = conv.tap_count(), weights_per_output = conv.weights_per_output();
  const float* const weights = group_weights(conv, group);
  if (conv.has_weight_panels) {
    const size_t panel = output_channel / panel_width, lane = output_channel % panel_width;
    return weights[(panel * weights_per_output + input_channel * taps + tap) * panel_width + lane];
  }
  if (conv.has_transposed_weights) {
    const size_t kernel_end = (input_channel * conv.output_channels + output_channel + 1) * taps;
    return weights[kernel_end - 1 - tap];
  }
  return weights[output_channel * weights_per_output + input_channel * taps + tap];
}

// Pack weights once for many calls of `convolve`.
// - packed_weight_floats returns the size of the panels of all groups, or 0 if `convolve` is faster without panels.
// - pack_weight_panels writes these panels. Set has_weight_panels to use them.
size_t packed_weight_floats(const convolution& conv);
void pack_weight_panels(const convolution& conv, float* panels);
// Packs the weights into a new `buffer`, and returns the convolution with these panels. Throws std::bad_alloc if memory
// is exhausted.
convolution with_packed_weights(const convolution& conv, float_buffer& buffer);

}  // namespace velt
