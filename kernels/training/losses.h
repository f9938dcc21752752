// Kernels that compute the loss of a batch item and its gradient.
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

// The arguments of a loss kernel: a batch item. Its elements are fp32 or bf16, depending on the kernel. All
// computations are in fp32. Element c * position_count + p belongs to class c at position p.
struct loss_item {
  size_t class_count, position_count;
  const void *x, *labels;
  const void* weights;                 // one weight, or one for each element
  bool has_single_weight;
  const void* out_delta = nullptr;     // gradient of the loss: one value, or one for each loss; null: 1
  bool has_single_out_delta = true;
  float parameter = 0;                 // label smoothing, or the threshold of the Huber loss
  float scale = 1;                     // factor of the gradient
  // The losses before the reduction, or null if they aren't needed. There is one for each element or, for cross
  // entropies over classes, for each position.
  void* losses = nullptr;
  void* gradient = nullptr;
  bool accumulates = false;            // add the gradient to the content of `gradient`
  bool needs_sum = true;
  bool sums_in_lanes = false;          // add in eight lanes; only for losses of single elements
  float* scratch = nullptr;            // has `loss_scratch_size` floats
};

// Computes the losses of a range, and returns their sum. The range counts elements or, if the classes of a position
// share a loss, positions. It must begin at a multiple of 8, and end at a multiple of 8 or at the last element. The
// cosine distance is 1 minus the sum of all products, over all ranges. The entry for the YOLO loss is null.
using loss_kernel = float (*)(const loss_item&, range losses);
struct loss_kernels { std::array<loss_kernel, 11> fp32, bf16; };     // indexed by VELTLossFunction

// Returns the maximum number of positions whose softmax is computed at once. More positions are faster, but the scratch
// buffer has values for all of their classes. If it had tens of megabytes, each call would have to map new pages.
constexpr size_t max_positions_at_once(bool has_many_classes) { return has_many_classes ? 16 : 64; }

// Returns the size of `loss_item::scratch` in floats. Only softmax needs this buffer, for values between its two
// passes.
constexpr size_t loss_scratch_size(VELTLossFunction function, size_t class_count, size_t position_count) {
  if (function != VELTLossFunctionSoftmaxCrossEntropy) return 0;
  if (position_count == 1) return align_up(class_count, size_t{8});
  return 2 * class_count *
         std::min(align_up(position_count, size_t{8}), max_positions_at_once(class_count > max_fp32_terms));
}

VELT_BUILDS(loss_kernels, loss_table);

}  // namespace velt
