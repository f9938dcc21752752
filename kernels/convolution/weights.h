// Weight layouts for the kernels.
#pragma once

#include "foundation/view.h"
#include "kernels/convolution/convolution.h"
#include "platform/large_pages.h"

namespace velt {

// Returns the number of floats that `pack_panels` writes for `outputs` channels with `weights_per_output` weights each.
constexpr size_t packed_panel_floats(size_t outputs, size_t weights_per_output, size_t width) {
  return (outputs + width - 1) / width * width * weights_per_output;
}

// Packs weights [output channel][input channel][row][column] of any type and strides as fp32 panels [panel][input
// channel][row][column][width], each with `width` output channels. Missing channels of the last panel become 0.
// Integers are converted to value * data_scale + data_bias.
void pack_panels(const view& weights, size_t width, float* panels);

// get_or_pack_panel returns a panel of a group: in place, or packed into `scratch`, which needs
// panel_scratch_floats(conv) floats. Each thread packs the panels that it uses, so that they are in its own caches.
inline size_t panel_scratch_floats(const convolution& conv) {
  return conv.has_weight_panels ? 0 : packed_panel_floats(1, conv.weights_per_output(), 32);
}
const float* get_or_pack_panel(const convolution& conv, size_t group, size_t panel, float* scratch);

// Returns the first weight of a group, in any layout.
inline const float* group_weights(const convolution& conv, size_t group) {
  return conv.weights + group * (conv.has_weight_panels
                                     ? packed_panel_floats(conv.outputs, conv.weights_per_output(), 32)
                                     : conv.outputs * conv.weights_per_output());
}

// Returns a weight, in any layout. The offsets between the weights of an output channel are the same in all channels.
inline const float& weight_at(const convolution& conv, size_t group, size_t output, size_t input, size_t tap) {
  const size_t taps = conv.taps(), weights_per_output = conv.weights_per_output();
  const float* const weights = group_weights(conv, group);
  if (conv.has_weight_panels)
    return weights[(output / 32 * weights_per_output + input * taps + tap) * 32 + output % 32];
  return conv.has_transposed_weights ? weights[(input * conv.outputs + output + 1) * taps - 1 - tap]
                                     : weights[output * weights_per_output + input * taps + tap];
}

// For callers that keep weights for many calls. packed_weight_floats returns the size of the panels of all groups, or 0
// if `convolve` doesn't need panels. pack_weight_panels writes them, to be used with has_weight_panels.
size_t packed_weight_floats(const convolution& conv);
void pack_weight_panels(const convolution& conv, float* panels);
// Returns the same convolution with panels, which it packs into a new `buffer`. Throws std::bad_alloc.
convolution with_packed_weights(const convolution& conv, platform::float_buffer& buffer);

}  // namespace velt
