// Kernels for the elementwise part of a GRU cell and its gradient: everything except the matrix products. They process
// one row of units at a time.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Arrays are passed in the order of the operands in graphs: outputs, then inputs. r, z and e are the values of the
// reset gate, the update gate and the candidate state. Each is computed from an input part and a recurrent part.
// "delta" is the gradient of a value.
enum class gru_pass : uint8_t {
  forward,          // new state | input parts of z, r, e; recurrent parts of z, r, e; old state
  training,         // new state, r, z, e, 1 - z | the same inputs
  update_backward,  // delta of z's sum | e, z, delta of the new state, old state
  reset_backward    // deltas of r's sum, e's input part, e's recurrent part | e, r, delta of the new state,
};                  // 1 - z, recurrent part of e

constexpr size_t gru_output_count(gru_pass pass) {
  return pass == gru_pass::training ? 5 : pass == gru_pass::reset_backward ? 3 : 1;
}
constexpr size_t gru_input_count(gru_pass pass) {
  return pass == gru_pass::update_backward ? 4 : pass == gru_pass::reset_backward ? 5 : 7;
}

// Computes a pass for contiguous arrays of n elements. `forward` supports fp32 and fp16, the other passes fp32 and
// bf16. For other types, logs an error and returns -1 without writing anything.
int compute_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n);
bool supports_gru_gates(gru_pass pass, VELTDataType type);

using gru_kernel = void (*)(void* const* out, const void* const* in, size_t n);
struct gru_kernels { gru_kernel fp32, fp16_or_bf16; };

VELT_BUILDS(gru_kernels, gru_gates, [4]);

}  // namespace velt
