// Applies activations to the outputs of other layers of the C interface. Tensors are fp32, fp16 or bf16 views with the
// innermost dimension first, as `ndarray_to_last_major` returns them. The batch is the last dimension.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>

namespace velt {

// Returns whether a layer with this output can apply the activation to it. Logs an error if it can't.
bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output);

// Whether the activation can be computed separately for any part of an output, by `apply_bias_and_activation`.
bool is_elementwise_activation(const VELTActivation& activation);

// Replaces a PReLU with a slope per channel by a leaky ReLU, which has one slope for all channels. Layers that apply an
// activation to their output only support a single slope.
VELTActivation with_single_slope(VELTActivation activation);

// Applies an activation to the output of a layer in place. `layout` is that of the output's descriptor, and determines
// what a softmax covers: the channels of an image, or the first dimension of other tensors. Returns 0 on success. If
// memory is exhausted, logs an error, writes nothing and returns -1.
int apply_fused_activation(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters);

// Returns the activation for computing a gradient from stored outputs. Since the outputs were rounded to their type,
// the bounds of the function, such as those of a clamp, are rounded in the same way.
VELTActivation with_rounded_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output);

// Computes in_delta = f'(x) * out_delta for an activation f with the input x. f'(x) is computed from `output`, which is
// f(x). Only supports functions for which this is possible (see `activation_backward_needs_input`). All three tensors
// have the strides of `output`.
int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters);

}  // namespace velt
