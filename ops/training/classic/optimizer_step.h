#pragma once

#include <velt/training.h>

namespace velt {

// Implements VELTOptimizerStep. If a parameter is invalid, returns -1 at this parameter. All parameters before it have
// been updated.
int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators);

}  // namespace velt
