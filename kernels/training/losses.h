// Kernels that compute the loss of one batch item, and the gradient of this loss.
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

// The arguments of a loss kernel, which processes one batch item. The item's elements are fp32 or bf16, depending on
// the kernel. All computations are in fp32. Element c * position_count + p belongs to class c at position p.
struct loss_item {
  size_t class_count, position_count;
  const void *x, *labels;
  const void* weights;                 // one weight, or one for each element
  bool has_single_weight;
  // The incoming gradient: a single value, or one for each element of `losses`. Null means that it is 1.
  const void* out_delta = nullptr;
  bool has_single_out_delta = true;
  float parameter = 0;                 // label smoothing, or the threshold of the Huber loss
  float scale = 1;                     // factor of the gradient
  // The losses before the reduction, or null if they aren't needed. There is one for each element or, for cross
  // entropies over classes, for each position.
  void* losses = nullptr;
  void* gradient = nullptr;
  bool accumulates = false;            // whether the gradient is added to the old values of `gradient`
  bool needs_sum = true;
  // Whether the losses are summed with eight interleaved partial sums, instead of a single sum. Only functions with a
  // loss for each element support this.
  bool uses_vector_sums = false;
  float* scratch = nullptr;            // a buffer with `loss_scratch_size` floats
};

// Computes the losses of a range of elements, and returns their sum. If all classes of a position share one loss, the
// range contains positions instead of elements. The range begins at a multiple of 8, and ends at a multiple of 8 or at
// the last element. The loss of the batch item is the total of all ranges. For the cosine distance, this is 1 minus the
// sum of all products.
using loss_kernel = float (*)(const loss_item&, range losses);
// The kernels of all loss functions, indexed by VELTLossFunction. The entries of the YOLO loss and of 0 are null.
using loss_kernel_table = std::array<loss_kernel, VELTLossFunctionCategoricalCrossEntropy + 1>;
struct loss_kernels { loss_kernel_table fp32, bf16; };

// Returns the maximum number of positions whose softmax is computed at once. More positions at once are faster, but
// need a larger scratch buffer, which has values for all of their classes. If the buffer took tens of megabytes, each
// call would have to map new memory pages.
constexpr size_t max_positions_at_once(bool has_many_classes) { return has_many_classes ? 16 : 64; }

// Returns the number of floats that the buffer `loss_item::scratch` must have. Only the softmax cross entropy needs
// this buffer: it reads its input twice, and stores values in the buffer in between.
constexpr size_t loss_scratch_size(VELTLossFunction function, size_t class_count, size_t position_count) {
  if (function != VELTLossFunctionSoftmaxCrossEntropy) return 0;
  if (position_count == 1) return align_up(class_count, size_t{8});
  const bool has_many_classes = class_count > max_fp32_terms;
  const size_t positions_at_once =
      std::min(align_up(position_count, size_t{8}), max_positions_at_once(has_many_classes));
  constexpr size_t values_per_class = 2;
  return values_per_class * class_count * positions_at_once;
}

VELT_BUILDS(loss_kernels, loss_table);

}  // namespace velt
