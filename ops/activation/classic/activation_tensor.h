// Activations that other classic layers apply to their outputs. Tensors are fp32, fp16 or bf16 views from
// `ndarray_to_last_major`, with the batch as the last dimension.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>

namespace velt {

// Checks that a layer with this output supports the activation. Logs an error and returns false otherwise.
bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output);

// Whether `apply_bias_and_activation` can compute the activation for any part of an output.
bool is_elementwise_activation(const VELTActivation& activation);

// Replaces PReLU per channel by leaky ReLU, because layers with a fused activation have one slope for all channels.
VELTActivation with_single_slope(VELTActivation activation);

// Applies the activation to `output` in place. `layout` is that of the output's descriptor. It determines what a
// softmax covers: the first dimension, or the channels of an image. Returns 0. If memory is exhausted, logs an error,
// returns -1 and writes nothing.
int apply_fused_activation(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters);

// Returns the activation for a gradient that is computed from stored outputs. The outputs were rounded to their type,
// so the bounds of the function must be rounded in the same way.
VELTActivation with_rounded_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output);

// Computes in_delta = f'(output) * out_delta. All three tensors have the strides of `output`. Only supports functions
// whose gradient doesn't need the input (see `activation_backward_needs_input`).
int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters);

}  // namespace velt
