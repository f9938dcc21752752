// Activations that other classic layers apply to their outputs. Tensors are fp32, fp16 or bf16 views as
// `ndarray_to_last_major` creates them, with the batch as the last dimension.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>

namespace velt {

// Logs an error and returns false if a layer with this output doesn't support the activation.
bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output);

// Whether `apply_bias_and_activation` can compute the activation for any part of an output.
bool is_elementwise_activation(const VELTActivation& activation);

// Replaces PReLU per channel by leaky ReLU, because these layers have the same slope for all channels.
VELTActivation with_single_slope(VELTActivation activation);

// Applies the activation in place, and returns 0. `layout` is that of the output's descriptor: a softmax covers its
// first dimension, or the channels of an image. If memory is exhausted, logs an error and returns -1, with nothing
// written.
int apply_fused_activation(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters);

// Returns the function to use for a gradient that is computed from stored outputs. These were rounded to the type of
// the output, so the bounds of the function are rounded in the same way.
VELTActivation with_rounded_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output);

// Computes in_delta = f'(output) * out_delta. All three tensors have the strides of `output`. Only for functions whose
// gradient doesn't need the input (see activation_backward_needs_input).
int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters);

}  // namespace velt
