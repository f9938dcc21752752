// The loss layer of the C interface. It computes the loss of a batch of outputs and labels, and the gradient of the
// loss.
#pragma once

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/training.h>

namespace velt {

// A loss layer that VELTFilterCreateLayerLoss created. Calls don't change the layer, so several threads may use it at
// the same time.
struct loss_filter : filter_record {
  // The caller's parameters, with defaults for missing sizes and strides of the first five dimensions.
  loss_layer_parameters layer;
  stored_filter_parameters parameters;
  size_t input_width;                          // number of elements in a batch item
};

struct loss_weights { const void* data; size_t count; };

extern const filter_functions loss_family;

// Creates a loss layer. Logs an error and returns null if the parameters are invalid.
loss_filter* create_loss_filter(const loss_layer_parameters& layer, const filter_parameters* parameters);

// Stores the loss in `call.out`, and the gradient in `in_delta` if that isn't null. Returns 0 on success. Otherwise,
// logs an error and returns -1.
int loss_filter_apply_batch(const loss_filter& filter, const filter_call& call, const void* labels,
                            size_t labels_stride, loss_weights weights, const VELTNDArrayDescriptor* in_delta,
                            size_t in_delta_stride);
int loss_filter_apply_backward_batch(const loss_filter& filter, const filter_call& call,
                                     const filter_gradients& gradients, const void* labels, size_t labels_stride,
                                     loss_weights weights);

// --- Implementation ----------------------------------------------------------------------------------------------

struct loss_call {
  size_t batch_size;
  const void* in;
  size_t in_stride;
  const void* labels;
  size_t labels_stride;
  loss_weights weights;
  void* out = nullptr;                         // null if the loss isn't needed
  const VELTNDArrayDescriptor* in_delta;       // null if the gradient isn't needed
  size_t in_delta_stride;
  const VELTNDArrayDescriptor* out_delta = nullptr;  // incoming gradient; null means 1
  size_t out_delta_stride = 0;
};

// `count_losses` returns the number of losses that a batch item has before the reduction. There is one for each element
// or, if the classes of a position share a loss, for each position. `count_losses` and `compute_losses` don't support
// the YOLO loss.
size_t count_losses(const loss_filter& filter);
int compute_losses(const loss_filter& filter, const loss_call& call);
int compute_yolo_loss(const loss_filter& filter, const loss_call& call);

}  // namespace velt
