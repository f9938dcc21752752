// What a cell of a GRU does beside its products, forward and back, for one row of units at a time.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Rows are listed as the operands of graphs are: what is written, then what is read. r, z, e are the values of reset
// gate, update gate and candidate; each is computed from the sum of an input's and a recurrent part.
enum class gru_pass : uint8_t {
  forward,          // new state; inputs of z, r, e, recurrent parts of z, r, e, old state
  training,         // new state, r, z, e, 1 - z; the same
  update_backward,  // delta of z's sum; e, z, delta of the new state, old state
  reset_backward    // deltas of r's sum, of e's input, of e's recurrent part; e, r, delta of the new state, 1 - z,
};                  // recurrent part of e

constexpr size_t gru_writes(gru_pass pass) {
  return pass == gru_pass::training ? 5 : pass == gru_pass::reset_backward ? 3 : 1;
}
constexpr size_t gru_reads(gru_pass pass) {
  return pass == gru_pass::update_backward ? 4 : pass == gru_pass::reset_backward ? 5 : 7;
}

// 0; -1 after a message, with nothing written, for a type that the pass is not computed in: forward takes fp32 and
// fp16, all others fp32 and bf16. Rows are n elements side by side.
int run_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n);
bool has_gru_gates(gru_pass pass, VELTDataType type);

using gru_kernel = void (*)(void* const* out, const void* const* in, size_t n);
struct gru_kernels { gru_kernel fp32, sixteen_bits; };

VELT_BUILDS(gru_kernels, gru_gates, [4]);

}  // namespace velt
