// The loss of one item of a batch and its gradient.
#pragma once

#include "foundation/checked.h"
#include "foundation/kernel_builds.h"
#include "foundation/precise_sums.h"
#include "foundation/work_split.h"

#include <velt/training.h>

#include <algorithm>
#include <array>
#include <cstddef>

namespace velt {

// Elements are fp32 or bf16, as the kernel's; everything is computed in fp32. Element c * positions + p belongs to
// class c at position p.
struct loss_item {
  size_t classes, positions;
  const void *x, *labels;
  const void* weights;                 // one, or one for each element
  bool one_weight;
  const void* out_delta = nullptr;     // null: 1; one, or one for each of the losses
  bool one_out_delta = true;
  float parameter = 0;                 // label smoothing; Huber's threshold
  float scale = 1;                     // of the gradient
  void* losses = nullptr;              // each of them: per element, or per position for cross entropies of classes
  void* gradient = nullptr;
  bool accumulate = false;             // to what the gradient's memory holds
  bool needs_sum = true;
  bool sums_in_lanes = false;          // eight sums side by side instead of one in order; cheap losses only
  float* scratch = nullptr;            // `loss_scratch` floats
};

// Answers the sum of the losses of some elements, or positions where the classes share a loss. These begin with a
// multiple of eight, and end with one or with the last. Cosine distances are 1 less their products, all together. Null
// for YOLO's.
using loss_kernel = float (*)(const loss_item&, range some);
struct loss_kernels { std::array<loss_kernel, 11> fp32, bf16; };     // by VELTLossFunction

// Positions whose softmax is computed at once, at most. Fewer take longer; but all their classes are kept, and for tens
// of megabytes each call gets new pages.
constexpr size_t positions_together(bool have_many_classes) { return have_many_classes ? 16 : 64; }

// Floats that softmax keeps between its two passes; others need none.
constexpr size_t loss_scratch(VELTLossFunction function, size_t classes, size_t positions) {
  if (function != VELTLossFunctionSoftmaxCrossEntropy) return 0;
  if (positions == 1) return align_up(classes, size_t{8});
  return 2 * classes * std::min(align_up(positions, size_t{8}), positions_together(classes > max_fp32_terms));
}

VELT_BUILDS(loss_kernels, loss_table);

}  // namespace velt
