// The body of VELTCompareTensor.
#pragma once

#include <velt/arithmetic.h>

namespace velt {

// 0; -1, with a message and nothing written, for tensors that do not fit.
int compare_tensors(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1, VELTComparisonOperator op,
                    const VELTNDArrayDescriptor* out);

}  // namespace velt
