// Activations whose parameters are tensors, as arithmetic kernels: input 0 is what the function is applied to, then
// follow its parameters.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/arithmetic/arithmetic.h"

#include <velt/functions.h>

namespace velt {

// Of VELTActivationFunctionPReLUPerChannel, with a slope, or of a softplus, with alpha and beta. Both types are floating.
const arithmetic_kernel& channelwise_kernel(VELTActivationFunction function, VELTDataType type,
                                            VELTDataType parameter_type);

// By the types of the elements and of the parameters: fp32, fp16 and bf16.
struct channelwise_kernels { arithmetic_kernel prelu[3][3], softplus[3][3]; };
VELT_BUILDS(channelwise_kernels, channelwise);

}  // namespace velt
