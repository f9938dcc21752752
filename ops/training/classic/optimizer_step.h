#pragma once

#include <velt/training.h>

namespace velt {

// Implements the C function VELTOptimizerStep, which updates parameters in their order. If a parameter is invalid,
// returns -1. The parameters before it have been updated then, and those after it haven't.
int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators);

}  // namespace velt
