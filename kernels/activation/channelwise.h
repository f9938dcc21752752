// Activation functions whose parameters are tensors, such as a slope for each channel. They are computed by arithmetic
// kernels: input 0 is the argument of the function, and the other inputs are the parameters.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/arithmetic/arithmetic.h"

#include <velt/functions.h>

namespace velt {

// Returns the kernel of `function`, which must be VELTActivationFunctionPReLUPerChannel (parameter: slope) or
// VELTActivationFunctionSoftplus (parameters: alpha and beta). Both types must be floating-point.
const arithmetic_kernel& get_channelwise_kernel(VELTActivationFunction function, VELTDataType type,
                                                VELTDataType parameter_type);

// The first index is the element type, the second one the type of the parameters: fp32, fp16 or bf16.
struct channelwise_kernels { arithmetic_kernel prelu[3][3], softplus[3][3]; };
VELT_BUILDS(channelwise_kernels, channelwise_table);

}  // namespace velt
