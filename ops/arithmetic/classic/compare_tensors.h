// The implementation of VELTCompareTensor.
#pragma once

#include <velt/arithmetic.h>

namespace velt {

// Returns 0, or logs an error and returns -1, with nothing written, if the tensors are invalid.
int compare_tensors(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1, VELTComparisonOperator op,
                    const VELTNDArrayDescriptor* out);

}  // namespace velt
