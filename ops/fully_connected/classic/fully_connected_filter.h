// The classic fully connected layer: checks of its description, the filter, and its gradients. The kernels are in
// kernels/fully_connected/.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>

namespace velt {

// A filter is immutable, so several threads may execute it at the same time.
struct fully_connected_filter : filter_record {
  stored_filter_parameters parameters;
  // The checked description: images are vectors, and strides and scales are set. Data is a copy or owned by the caller.
  fully_connected_layer_parameters layer;
  void* memory;                              // holds the filter and its copies of the data
  // Sparse weights that were converted from the caller's dense ones, if they aren't copied into `memory`.
  void* owned_weights = nullptr;
};

extern const filter_family fully_connected_family;

// Return null after logging an error if the description is invalid. Also return null if the caller's arenas only
// measure the required size.
fully_connected_filter* fully_connected_filter_create(const fully_connected_layer_parameters& layer,
                                                      const filter_parameters* parameters, size_t batch_count);
fully_connected_filter* fully_connected_layer_from_legacy(const vector_descriptor& input,
                                                          const vector_descriptor& output,
                                                          const fully_connected_legacy_parameters& legacy,
                                                          const filter_parameters* parameters);
void fully_connected_filter_destroy(fully_connected_filter* filter);         // ignores null

// Applies the layer to a batch. x_stride and y_stride are the distances of rows in elements; 0 means contiguous rows.
// Returns 0, or -1 after logging an error.
int fully_connected_filter_apply_batch(const fully_connected_filter& filter, size_t batch_count, const void* x,
                                       size_t x_stride, void* y, size_t y_stride);

// Computes a layer without a filter, on the data of the descriptors. Reads the weights in place.
int fully_connected_direct_apply(const fully_connected_layer_parameters& layer, const filter_parameters* parameters);

// A batched tensor of the backward pass. The stride is the distance of its rows in elements.
struct strided_descriptor {
  const VELTNDArrayDescriptor* descriptor = nullptr;
  size_t stride = 0;
};

// The gradients to compute from the gradient of the output; null for the others. x and y are the input and output of
// the forward pass: x is needed for the gradient of the weights, y for that of an activation. If a descriptor has
// VELTNDArrayFlagBackpropAccumulate, its gradient is added to the old content.
//
// `fully_connected_apply_backward` returns
// - 0 on success;
// - -1 if arguments are rejected, after logging an error and without writing anything;
// - 1 if a gradient fails, after logging an error. The gradients before it stay written.
struct fully_connected_gradients {
  strided_descriptor in_delta = {};
  const VELTNDArrayDescriptor* weights_delta = nullptr;
  const VELTNDArrayDescriptor* bias_delta = nullptr;
};
int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, strided_descriptor out_delta,
                                   const fully_connected_gradients& gradients);

// Converts an image of one row, one column or one pixel to a vector. Leaves all other descriptors unchanged.
void flatten_chw_descriptor(VELTNDArrayDescriptor& descriptor);

// Converts a bias of several dimensions, such as (1, O), to a vector if its values have a constant stride.
void flatten_bias(VELTNDArrayDescriptor& bias);

// Returns the scratch size in bytes that a call with sparse weights claims from the caller's arenas.
uint64_t sparse_scratch_size(const fully_connected_layer_parameters& layer, size_t rows);

// Return the operands as views for the kernels: input (I, batch), weights (I, O), and output (O, batch).
view batch_view(const VELTNDArrayDescriptor& descriptor, const void* data, size_t rows, size_t stride);
view weights_view(const VELTNDArrayDescriptor& weights);

}  // namespace velt
