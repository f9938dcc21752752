#pragma once

#include <velt/training.h>

namespace velt {

// The body of VELTOptimizerStep. A refused parameter stops the call: those before it are updated, it is not.
int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators);

}  // namespace velt
