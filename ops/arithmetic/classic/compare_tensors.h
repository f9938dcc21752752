// Implementation of VELTCompareTensor.
#pragma once

#include <velt/arithmetic.h>

namespace velt {

// Compares two tensors and returns 0. If a tensor is invalid, logs an error, returns -1 and writes nothing.
int compare_tensors(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1,
                    VELTComparisonOperator comparison, const VELTNDArrayDescriptor* out);

}  // namespace velt
