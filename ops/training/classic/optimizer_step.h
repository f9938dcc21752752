#pragma once

#include <velt/training.h>

namespace velt {

// Implements VELTOptimizerStep. If a parameter is invalid, the call stops there: the parameters before it have been
// updated.
int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators);

}  // namespace velt
