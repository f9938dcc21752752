// Activations that are fused into other classic layers, and applied to their outputs. Tensors are fp32, fp16 or bf16
// views with the innermost dimension first, as `ndarray_to_last_major` returns them. The batch is the last dimension.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>

namespace velt {

// Whether a layer with this output supports the activation. Logs an error if it doesn't.
bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output);

// Whether `apply_bias_and_activation` can compute the activation for any part of an output.
bool is_elementwise_activation(const VELTActivation& activation);

// Replaces PReLU per channel by leaky ReLU, because layers with a fused activation have one slope for all channels.
VELTActivation with_single_slope(VELTActivation activation);

// Applies the activation in place. `layout` is that of the output's descriptor, and determines what a softmax covers:
// the channels of an image, or the first dimension of other tensors. Returns 0. If memory is exhausted, logs an error,
// writes nothing and returns -1.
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
