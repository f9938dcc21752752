#pragma once

#include <velt/recurrent.h>

namespace velt {

// Computes the new hidden states of a GRU from the input and recurrent parts of its gates. Returns 0, or -1 after
// logging an error and without writing anything.
int function_gru_fused_gates(const VELTNDArrayDescriptor& output, const VELTNDArrayDescriptor& hidden,
                             const VELTNDArrayDescriptor& input, const VELTNDArrayDescriptor& recurrent);

}  // namespace velt
