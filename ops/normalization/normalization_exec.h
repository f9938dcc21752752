// Executors of normalizations.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/normalization/normalization.h"
#include "ops/normalization/records.h"

#include <optional>

namespace velt {

// Properties of a kernel id that its record doesn't contain.
struct norm_traits {
  bool single_thread = false;
  bool unbiased = false;                     // divides the variance by n - 1
  bool adds_epsilon_to_deviation = false;    // instead of to the variance
};

int execute_batchnorm_op(const OpCall& call, norm_traits traits);
int execute_instancenorm_op(const OpCall& call, norm_traits traits);
int execute_channelnorm_op(const OpCall& call, norm_traits traits);
int execute_layernorm_op(const OpCall& call, norm_traits traits);          // over the last dimensions
int execute_layernorm_v2_op(const OpCall& call, norm_traits traits);       // over any dimensions

// Whether this is batch normalization, multi- or single-threaded.
constexpr bool is_batch_norm(uint32_t kernel) { return kernel == KERNEL_BATCHNORM || kernel == KERNEL_BATCHNORM_ST; }
// Returns the normalization of each channel if the image is contiguous, or nullopt. The caller applies it in place, so
// `out` and `x` must be the same image.
std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call);

int execute_spatial_norm_op(const OpCall& call);
int execute_local_response_norm_op(const OpCall& call);

// An executor with its traits, for a kernel row.
template <auto execute, norm_traits traits = norm_traits{}> int run_norm(const OpCall& call) {
  return execute(call, traits);
}

}  // namespace velt
