// Activations behind other classic layers, over whole outputs. Tensors are views as `ndarray_to_last_major` makes them,
// a batch being their last dimension, of fp32, fp16 or bf16.
#pragma once

#include "foundation/view.h"

#include <velt/functions.h>

namespace velt {

// False, with a message, for a function that cannot end a layer with this output.
bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output);

// Whether the kernel for runs (`apply_bias_and_activation`) serves as well, for any part of an output.
bool is_elementwise_activation(const VELTActivation& activation);

// Layers have one slope for all their channels. Kernels know it as that of a leaky ReLU.
VELTActivation without_channels(VELTActivation activation);

// In place. `layout` is that of the output's descriptor: softmax runs along its first dimension, or over the channels
// of an image. 0; -1, with a message and nothing written, without memory.
int apply_fused_activation(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters);

// The function for the gradient at stored outputs: those that it has bounded hold its bounds as their type has them.
VELTActivation with_stored_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output);

// in_delta = the derivative at the layer's output, times out_delta; all three have the strides of `output`. Only for
// functions whose gradient does not need their input (see activation_backward_needs_input).
int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters);

}  // namespace velt
