// Executors of normalization operations.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/normalization/normalization.h"
#include "ops/normalization/records.h"

#include <optional>

namespace velt {

// Properties of a normalization that depend on the kernel id, not on the record.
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

// Whether the kernel id is one of batch normalization.
constexpr bool is_batch_norm(uint32_t kernel) { return kernel == KERNEL_BATCHNORM || kernel == KERNEL_BATCHNORM_ST; }
// Returns the parameters of a batch normalization, for callers that apply it in place to another operation's output. So
// `out` and `x` must be the same image. Returns nullopt if the image isn't contiguous.
std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call);

int execute_spatial_norm_op(const OpCall& call);
int execute_local_response_norm_op(const OpCall& call);

// Calls an executor with the traits of a kernel id.
template <auto execute, norm_traits traits = norm_traits{}> int execute_norm(const OpCall& call) {
  return execute(call, traits);
}

}  // namespace velt
