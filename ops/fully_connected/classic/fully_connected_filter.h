// The fully connected layer of the C interface, which runs without a graph: functions to create and apply it, and to
// compute its gradients. The kernels are in kernels/fully_connected/.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>

namespace velt {

// A fully connected layer of the C interface. It doesn't change after its creation, so several threads may apply it at
// the same time.
struct fully_connected_filter : filter_record {
  stored_filter_parameters parameters;
  // The parameters of the layer after their check: images have become vectors, and strides and scales are set. Weights
  // and bias are copies, or are owned by the caller.
  fully_connected_layer_parameters layer;
  // The memory that must be freed. It holds the filter and its copies of weights and bias. If it comes from an arena of
  // the caller, it isn't freed.
  void* memory = nullptr;
  // Sparse weights that were encoded from the caller's dense ones, unless they were copied into `memory`.
  void* owned_weights = nullptr;
};

extern const filter_functions fully_connected_family;

// Create a fully connected layer. Return null after logging an error if its parameters are invalid. Also return null if
// the caller's arenas are in the mode that only measures the required size.
fully_connected_filter* fully_connected_filter_create(const fully_connected_layer_parameters& layer,
                                                      const filter_parameters* parameters, size_t batch_count);
fully_connected_filter* fully_connected_layer_from_legacy(const vector_descriptor& input,
                                                          const vector_descriptor& output,
                                                          const fully_connected_legacy_parameters& legacy,
                                                          const filter_parameters* parameters);
void fully_connected_filter_destroy(fully_connected_filter* filter);         // ignores null

// Applies the layer to a batch. `x_stride` and `y_stride` are the distances between rows in elements; 0 means that rows
// are contiguous. Returns 0, or -1 after logging an error.
int fully_connected_filter_apply_batch(const fully_connected_filter& filter, size_t batch_count, const void* x,
                                       size_t x_stride, void* y, size_t y_stride);

// Applies a layer to the data of its descriptors, without creating a layer object. Reads the weights in place.
int fully_connected_direct_apply(const fully_connected_layer_parameters& layer, const filter_parameters* parameters);

// A tensor with a batch dimension, for the backward pass. `batch_stride` is the distance between rows in elements.
struct batched_descriptor {
  const VELTNDArrayDescriptor* item_descriptor = nullptr;
  size_t batch_stride = 0;
};

// The gradients that `fully_connected_apply_backward` computes from `out_delta`, the gradient of the output. Null
// pointers stand for gradients that aren't needed. If a descriptor has the flag VELTNDArrayFlagBackpropAccumulate, its
// gradient is added to the old content.
//
// x and y are the input and output of the forward pass. The gradient of the weights needs x, and layers with an
// activation need y.
//
// `fully_connected_apply_backward` returns
// - 0 on success;
// - -1 if arguments are rejected, after logging an error and without writing anything;
// - 1 if the computation of a gradient fails, after logging an error. Gradients that were computed before stay written.
struct fully_connected_gradients {
  batched_descriptor in_delta = {};
  const VELTNDArrayDescriptor* weights_delta = nullptr;
  const VELTNDArrayDescriptor* bias_delta = nullptr;
};
int fully_connected_apply_backward(const fully_connected_filter* filter, size_t batch_count, const void* x,
                                   size_t x_stride, const void* y, size_t y_stride, batched_descriptor out_delta,
                                   const fully_connected_gradients& gradients);

// Converts the descriptor of an image to that of a vector if the image is a single row, column or pixel. Leaves all
// other descriptors unchanged.
void flatten_chw_descriptor(VELTNDArrayDescriptor& descriptor);

// Converts a bias with several dimensions, such as (1, O), to a vector if its values have a constant stride.
void flatten_bias(VELTNDArrayDescriptor& bias);

// Returns how many bytes of scratch memory a layer with sparse weights claims from the caller's arenas.
uint64_t sparse_layer_scratch_size(const fully_connected_layer_parameters& layer, size_t rows);

// Return views of the operands for the kernels. Their dimensions are (inputs, batch) for the input, (outputs, batch)
// for the output, and (inputs, outputs) for the weights. `make_row_view` is for the bias and its gradient, which have a
// single row.
view make_batch_view(const VELTNDArrayDescriptor& descriptor, const void* data, size_t rows, size_t stride);
view make_row_view(const VELTNDArrayDescriptor& descriptor);
view make_weights_view(const VELTNDArrayDescriptor& weights);

}  // namespace velt
