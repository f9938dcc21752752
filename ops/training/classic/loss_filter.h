// The classic loss layer: from a batch of outputs and labels to a loss and its gradient.
#pragma once

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/training.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct loss_filter : filter_record {
  loss_layer_parameters layer;                 // with the sizes and strides of the first five dimensions filled in
  kept_filter_parameters parameters;
  size_t input_width;                          // elements of an item
};

struct loss_weights { const void* data; size_t count; };

extern const filter_family loss_family;

// Null, with a message, for a layer that is not sound.
loss_filter* create_loss_filter(const loss_layer_parameters& layer, const filter_parameters* parameters);

// `call.out` gets the loss; the gradient is written in the same pass if `in_delta` is there. 0, or -1 after a message.
int loss_filter_apply_batch(const loss_filter& filter, const filter_call& call, const void* labels,
                            size_t labels_stride, loss_weights weights, const VELTNDArrayDescriptor* in_delta,
                            size_t in_delta_stride);
int loss_filter_apply_backward_batch(const loss_filter& filter, const filter_call& call,
                                     const filter_gradients& gradients, const void* labels, size_t labels_stride,
                                     loss_weights weights);

// --- Bodies ------------------------------------------------------------------------------------------------------

struct loss_call {
  size_t batch_size;
  const void* in;
  size_t in_stride;
  const void* labels;
  size_t labels_stride;
  loss_weights weights;
  void* out;                                   // null: no loss is wanted
  const VELTNDArrayDescriptor* in_delta;       // null: no gradient is wanted
  size_t in_delta_stride;
  const VELTNDArrayDescriptor* out_delta;      // null: 1
  size_t out_delta_stride;
};

// For all functions but YOLO's. Before they are reduced, an item has a loss for each element, or for each position where
// the classes share one.
size_t count_losses(const loss_filter& filter);
int compute_losses(const loss_filter& filter, const loss_call& call);
int compute_yolo_loss(const loss_filter& filter, const loss_call& call);

}  // namespace velt
