// The classic loss layer. It computes the loss and its gradient for a batch of outputs and labels.
#pragma once

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/training.h>

namespace velt {

// Calls don't change the layer, so several threads may use it at the same time.
struct loss_filter : filter_record {
  loss_layer_parameters layer;                 // with defaults for missing sizes and strides of the first five
                                               // dimensions
  stored_filter_parameters parameters;
  size_t input_width;                          // number of elements of a batch item
};

struct loss_weights { const void* data; size_t count; };

extern const filter_family loss_family;

// Returns null after a message if the parameters are invalid.
loss_filter* create_loss_filter(const loss_layer_parameters& layer, const filter_parameters* parameters);

// Stores the loss in `call.out`. If `in_delta` isn't null, also stores the gradient. Returns 0, or -1 after a message.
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
  void* out;                                   // null: the loss isn't computed
  const VELTNDArrayDescriptor* in_delta;       // null: the gradient isn't computed
  size_t in_delta_stride;
  const VELTNDArrayDescriptor* out_delta;      // null: 1
  size_t out_delta_stride;
};

// `count_losses` returns the number of losses that a batch item has before they are reduced: one for each element, or
// for each position if the classes of a position share a loss. Neither this function nor `compute_losses` supports the
// YOLO loss.
size_t count_losses(const loss_filter& filter);
int compute_losses(const loss_filter& filter, const loss_call& call);
int compute_yolo_loss(const loss_filter& filter, const loss_call& call);

}  // namespace velt
