// Implementation of the C function VELTCompareTensor.
#pragma once

#include <velt/arithmetic.h>

namespace velt {

// Compares two tensors element by element, and writes the results to `out`. Returns 0 on success. If a tensor is
// invalid, logs an error, returns -1 and writes nothing.
int compare_tensors(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1,
                    VELTComparisonOperator comparison, const VELTNDArrayDescriptor* out);

}  // namespace velt
