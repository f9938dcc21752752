// The classic fully connected layer: checks of its description, the filter, and its gradients. The arithmetic is
// kernels/fully_connected/.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>

namespace velt {

// Nothing changes a filter after its creation, so one may run on many threads.
struct fully_connected_filter : filter_record {
  kept_filter_parameters parameters;
  // As checked: images are vectors, strides and scales are filled in, data is the filter's own copy or the caller's.
  fully_connected_layer_parameters layer;
  void* memory;                              // the filter and its copies
  void* own_weights = nullptr;  // a block of sparse weights that was made of the caller's and is not copied
};

extern const filter_family fully_connected_family;

// Null, with a message, for a description that is not sound; also null when the caller's arenas only measure.
fully_connected_filter* fully_connected_filter_create(const fully_connected_layer_parameters& layer,
                                                      const filter_parameters* parameters, size_t batch_count);
fully_connected_filter* fully_connected_layer_from_legacy(const vector_descriptor& input,
                                                          const vector_descriptor& output,
                                                          const fully_connected_legacy_parameters& legacy,
                                                          const filter_parameters* parameters);
void fully_connected_filter_destroy(fully_connected_filter* filter);         // null is ignored

// Rows are x_stride and y_stride elements apart; 0 means packed. 0, or -1 with a message.
int fully_connected_filter_apply_batch(const fully_connected_filter& filter, size_t batch_count, const void* x,
                                       size_t x_stride, void* y, size_t y_stride);

// One call without a filter, on the data of the descriptors. Weights are read where they lie.
int fully_connected_direct_apply(const fully_connected_layer_parameters& layer, const filter_parameters* parameters);

// A tensor of the backward pass, with the distance of its rows in elements.
struct batch_rows {
  const VELTNDArrayDescriptor* descriptor = nullptr;
  size_t stride = 0;
};

// The gradients that are asked for, all from the gradient of the output; x and y are the tensors of the forward pass
// (x for the weights' gradient, y for an activation). A gradient is added to what its descriptor holds if that has
// VELTNDArrayFlagBackpropAccumulate. 0; -1, with a message and nothing written, for arguments that are refused; 1,
// with a message, when one gradient fails: those before it stay written.
struct fully_connected_gradients {
  batch_rows in_delta = {};
  const VELTNDArrayDescriptor* weights_delta = nullptr;
  const VELTNDArrayDescriptor* bias_delta = nullptr;
};
int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, batch_rows out_delta,
                                   const fully_connected_gradients& gradients);

// An image of one row, one column or one pixel becomes a vector; any other descriptor stays as it is.
void flatten_chw_descriptor(VELTNDArrayDescriptor& descriptor);

// A bias of several dimensions, such as (1, O), becomes a vector if its values lie evenly.
void flatten_bias(VELTNDArrayDescriptor& bias);

// What a call with a block of sparse weights claims from the caller's arenas.
uint64_t sparse_scratch_size(const fully_connected_layer_parameters& layer, size_t rows);

// How the kernels see a description's operands: (I, batch), (I, O) and (O, batch).
view vector_rows(const VELTNDArrayDescriptor& descriptor, const void* data, size_t rows, size_t stride);
view weights_view(const VELTNDArrayDescriptor& weights);

}  // namespace velt
