// Kernels for rotary embeddings of queries and keys, and for the gradient of softmax. The softmax of attention scores
// is in score_kernels.h, and in panel_kernels.h for fused fp16 attention. Results have the same bits for all
// instruction sets.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct attention_kernels {
  // Apply a rotary embedding, which rotates each pair of adjacent elements:
  //
  //   out[2k]     = x[2k] * cos[2k] - x[2k + 1] * sin[2k]
  //   out[2k + 1] = x[2k + 1] * cos[2k + 1] + x[2k] * sin[2k + 1]
  //
  // Each product and each sum is rounded to the type of the elements. `out` may be x. n must be even.
  void (*rotate_fp32)(float* out, const float* x, const float* cos, const float* sin, size_t n);
  void (*rotate_fp16)(half* out, const half* x, const half* cos, const half* sin, size_t n);

  // Compute the gradient of y = softmax(scores) over the keys of each query. `delta` has the gradient of y, and is
  // overwritten by the gradient of the scores, y * (delta - sum of y * delta). Queries are contiguous, and strides are
  // distances between keys. The functions are for fp32, fp16 and bf16 values of y.
  void (*softmax_gradient[3])(float* delta, size_t delta_stride, const void* y, size_t y_stride, size_t keys,
                              size_t queries);
};

VELT_BUILDS(attention_kernels, attention_table);

}  // namespace velt
