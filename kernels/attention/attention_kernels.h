// Rotary embeddings of queries and keys, and the gradient of softmax. The softmax of scores is in score_kernels.h, and
// for fused fp16 blocks in panel_kernels.h. All builds give the same bits.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct attention_kernels {
  // Rotate pairs of adjacent elements: out[2k] = x[2k] * cos[2k] - x[2k + 1] * sin[2k], and out[2k + 1] = x[2k + 1] *
  // cos[2k + 1] + x[2k] * sin[2k + 1]. Each product and sum is rounded to the type of the elements. `out` may be x. n
  // is even.
  void (*rotate_fp32)(float* out, const float* x, const float* cos, const float* sin, size_t n);
  void (*rotate_fp16)(half* out, const half* x, const half* cos, const half* sin, size_t n);

  // Computes the gradient of y = softmax(scores), over the keys of each query. `delta` contains the gradient of y, and
  // is replaced by that of the scores: y * (delta - sum of y * delta). Queries are contiguous, and the strides are
  // those of keys. The functions are for y of fp32, fp16 and bf16.
  void (*softmax_gradient[3])(float* delta, size_t delta_stride, const void* y, size_t y_stride, size_t keys,
                              size_t queries);
};

VELT_BUILDS(attention_kernels, attention_table);

}  // namespace velt
