// Weights as the kernels read them.
#pragma once

#include "foundation/view.h"

namespace velt {

// Floats that `pack_panels` writes for `outputs` channels with `inputs` weights each.
constexpr size_t panel_elements(size_t outputs, size_t inputs, size_t width) {
  return (outputs + width - 1) / width * width * inputs;
}

// Weights [output channel][input channel][row][column] of any type and strides as fp32 panels: `width` output channels
// side by side, in the order [panel][input channel][row][column][width]. Lanes without a channel become 0. Integers
// count as value * data_scale + data_bias.
void pack_panels(const view& weights, size_t width, float* panels);

}  // namespace velt
