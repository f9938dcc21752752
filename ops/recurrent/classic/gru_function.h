#pragma once

#include <velt/recurrent.h>

namespace velt {

// Returns 0, or -1 after logging an error, without writing anything.
int function_gru_fused_gates(const VELTNDArrayDescriptor& output, const VELTNDArrayDescriptor& hidden,
                             const VELTNDArrayDescriptor& input, const VELTNDArrayDescriptor& recurrent);

}  // namespace velt
