// Kernels for the elementwise parts of a GRU cell and of its gradient, which are all parts except the matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// The passes of a GRU cell, each with its outputs and, after the "|", its inputs. r is the value of the reset gate, z
// that of the update gate, and e the candidate for the new state. Each is computed from the sum of an input part and a
// recurrent part. "delta" means the gradient of a value.
enum class gru_pass : uint8_t {
  forward,          // new state | input parts of z, r, e; recurrent parts of z, r, e; old state
  training,         // new state, r, z, e, 1 - z | the inputs of `forward`
  update_backward,  // delta of z's sum | e, z, delta of the new state, old state
  // deltas of r's sum, of e's input part and of e's recurrent part | e, r, delta of the new state, 1 - z, recurrent
  // part of e
  reset_backward
};

constexpr size_t gru_output_count(gru_pass pass) {
  switch (pass) {
    case gru_pass::training: return 5;
    case gru_pass::reset_backward: return 3;
    default: return 1;
  }
}
constexpr size_t gru_input_count(gru_pass pass) {
  switch (pass) {
    case gru_pass::update_backward: return 4;
    case gru_pass::reset_backward: return 5;
    default: return 7;
  }
}

// Computes a pass of a GRU cell on contiguous arrays of n elements. `out` and `in` have the arrays in the order that
// `gru_pass` lists. `forward` supports fp32 and fp16, and the other passes support fp32 and bf16. For other types, logs
// an error, writes nothing, and returns -1.
int compute_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n);
bool supports_gru_gates(gru_pass pass, VELTDataType type);

using gru_kernel = void (*)(void* const* out, const void* const* in, size_t n);
struct gru_kernels { gru_kernel fp32, fp16_or_bf16; };

VELT_BUILDS(gru_kernels, gru_gates, [4]);

}  // namespace velt
