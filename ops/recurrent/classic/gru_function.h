#pragma once

#include <velt/recurrent.h>

namespace velt {

// 0, or -1 after a message with nothing written.
int function_gru_fused_gates(const VELTNDArrayDescriptor& output, const VELTNDArrayDescriptor& hidden,
                             const VELTNDArrayDescriptor& input, const VELTNDArrayDescriptor& recurrent);

}  // namespace velt
