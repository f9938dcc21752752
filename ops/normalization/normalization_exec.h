// Functions that execute normalizations in graphs.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/normalization/normalization.h"
#include "ops/normalization/records.h"

#include <optional>

namespace velt {

// Properties of a normalization that its kernel id determines, not its parameters.
struct norm_traits {
  bool single_thread = false;
  bool unbiased = false;                     // divides the squared differences by n - 1, not by n
  bool adds_epsilon_to_deviation = false;    // adds epsilon to the standard deviation, not to the variance
};

int execute_batchnorm_op(const OpCall& call, norm_traits traits);
int execute_instancenorm_op(const OpCall& call, norm_traits traits);
int execute_channelnorm_op(const OpCall& call, norm_traits traits);
int execute_layernorm_op(const OpCall& call, norm_traits traits);          // normalizes over the last dimensions
int execute_layernorm_v2_op(const OpCall& call, norm_traits traits);       // normalizes over any dimensions

// Whether `kernel` is the kernel id of a batch normalization.
constexpr bool is_batch_norm(uint32_t kernel) { return kernel == KERNEL_BATCHNORM || kernel == KERNEL_BATCHNORM_ST; }
// Returns the parameters of a batch normalization that a caller applies in place to the output of another operation.
// For this, the input and the output must be the same image. Returns nullopt if an operand isn't contiguous, or if
// there are both an addend and an activation.
std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call);

int execute_spatial_norm_op(const OpCall& call);
int execute_local_response_norm_op(const OpCall& call);

// Calls the function `execute` with the properties `traits`. Table entries of kernels refer to this template, since
// they need functions with a single parameter.
template <auto execute, norm_traits traits = norm_traits{}> int execute_norm(const OpCall& call) {
  return execute(call, traits);
}

}  // namespace velt
