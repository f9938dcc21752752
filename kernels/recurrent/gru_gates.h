// Kernels for the elementwise parts of a GRU cell and of its gradient, which are all parts except the matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Which part of a GRU cell to compute. The comments list outputs | inputs, in the order in which arrays are passed. r,
// z and e are the values of the reset gate, the update gate and the candidate state. Each of them is computed from an
// input part and a recurrent part. "delta" is the gradient of a value.
enum class gru_pass : uint8_t {
  forward,          // new state | input parts of z, r, e; recurrent parts of z, r, e; old state
  training,         // new state, r, z, e, 1 - z | the inputs of `forward`
  update_backward,  // delta of z's sum | e, z, delta of the new state, old state
  // deltas of r's sum, of e's input part and of e's recurrent part | e, r, delta of the new state, 1 - z, recurrent
  // part of e
  reset_backward
};

constexpr size_t gru_output_count(gru_pass pass) {
  return pass == gru_pass::training ? 5 : pass == gru_pass::reset_backward ? 3 : 1;
}
constexpr size_t gru_input_count(gru_pass pass) {
  return pass == gru_pass::update_backward ? 4 : pass == gru_pass::reset_backward ? 5 : 7;
}

// Computes a part of the cell for arrays of n contiguous elements. `forward` supports fp32 and fp16, and all others
// support fp32 and bf16. For other types, logs an error, returns -1 and writes nothing.
int compute_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n);
bool supports_gru_gates(gru_pass pass, VELTDataType type);

using gru_kernel = void (*)(void* const* out, const void* const* in, size_t n);
struct gru_kernels { gru_kernel fp32, fp16_or_bf16; };

VELT_BUILDS(gru_kernels, gru_gates, [4]);

}  // namespace velt
