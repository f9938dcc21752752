// Rotations of queries and keys, and the gradient of a softmax. The softmaxes between products stand in
// `score_kernels.h` and, for fused blocks in fp16, in `panel_kernels.h`. All builds give the same bits.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct attention_kernels {
  // Turns pairs of neighbours: out[2k] = x[2k] * cos[2k] - x[2k + 1] * sin[2k], and out[2k + 1] = x[2k + 1] *
  // cos[2k + 1] + x[2k] * sin[2k + 1]. Every step is rounded to the elements' type. `out` may be x; n is even.
  void (*rotate_fp32)(float* out, const float* x, const float* cos, const float* sin, size_t n);
  void (*rotate_fp16)(half* out, const half* x, const half* cos, const half* sin, size_t n);

  // The gradient of a softmax y of `queries` neighbouring queries over keys that are steps apart: in `delta`, that of y
  // becomes y * (delta - the query's sum of y * delta). By type of y: fp32, fp16, bf16.
  void (*softmax_gradient[3])(float* delta, size_t delta_step, const void* y, size_t y_step, size_t keys,
                              size_t queries);
};

VELT_BUILDS(attention_kernels, attention_table);

}  // namespace velt
