// Activation functions whose parameters are tensors, as arithmetic kernels: input 0 is the argument of the function,
// and the other inputs are its parameters.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/arithmetic/arithmetic.h"

#include <velt/functions.h>

namespace velt {

// Returns the kernel of VELTActivationFunctionPReLUPerChannel, whose parameter is the slope, or of a softplus, whose
// parameters are alpha and beta. Both types must be floating-point.
const arithmetic_kernel& get_channelwise_kernel(VELTActivationFunction function, VELTDataType type,
                                                VELTDataType parameter_type);

// Indexed by the types of the elements and of the parameters: fp32, fp16 and bf16.
struct channelwise_kernels { arithmetic_kernel prelu[3][3], softplus[3][3]; };
VELT_BUILDS(channelwise_kernels, channelwise_table);

}  // namespace velt
