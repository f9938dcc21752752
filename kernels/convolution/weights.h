// Weights as the kernels read them.
#pragma once

#include "foundation/view.h"
#include "kernels/convolution/convolution.h"
#include "platform/large_pages.h"

namespace velt {

// Floats that `pack_panels` writes for `outputs` channels with `inputs` weights each.
constexpr size_t panel_elements(size_t outputs, size_t inputs, size_t width) {
  return (outputs + width - 1) / width * width * inputs;
}

// Weights [output channel][input channel][row][column] of any type and strides as fp32 panels: `width` output channels
// side by side, in the order [panel][input channel][row][column][width]. Lanes without a channel become 0. Integers
// count as value * data_scale + data_bias.
void pack_panels(const view& weights, size_t width, float* panels);

// A panel of a group: where it lies or, if weights are in plain order, made in `memory`, which has `panel_floats`. Each
// thread makes the panels that it uses, so that they are in its own cache.
inline size_t panel_floats(const convolution& of) {
  return of.are_panels ? 0 : panel_elements(1, of.terms(), 32);
}
const float* panel_of(const convolution& of, size_t group, size_t panel, float* memory);

// Those of a group, wherever they lie.
inline const float* weights_of(const convolution& of, size_t group) {
  return of.weights + group * (of.are_panels ? panel_elements(of.outputs, of.terms(), 32) : of.outputs * of.terms());
}

// A single weight, wherever it lies. From the first one of an output channel on, the others lie as in all channels.
inline const float& weight_at(const convolution& of, size_t group, size_t output, size_t input, size_t tap) {
  const size_t taps = of.taps(), each = of.terms();
  const float* const weights = weights_of(of, group);
  if (of.are_panels) return weights[(output / 32 * each + input * taps + tap) * 32 + output % 32];
  return of.are_turned ? weights[(input * of.outputs + output + 1) * taps - 1 - tap]
                       : weights[output * each + input * taps + tap];
}

// Whoever keeps weights for many calls may keep them as all panels of all groups: so many floats, or 0 where
// `convolve` reads weights as they lie. `make_panels` writes them, for of.are_panels.
size_t count_panels(const convolution& of);
void make_panels(const convolution& of, float* panels);
// The same convolution, with weights in panels that are made for it. Throws std::bad_alloc.
convolution with_panels(const convolution& of, platform::float_buffer& panels);

}  // namespace velt
