// The classic activation layer: applies a function to a tensor of any shape and type, and computes gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/activation.h>

namespace velt {

// Calls don't modify a filter, so several threads may use it at the same time.
struct activation_filter : filter_record {
  activation_layer_parameters layer;  // with default strides and scales filled in
  float* channel_slopes;              // for VELTActivationFunctionPReLUPerChannel, one for each channel
  kept_filter_parameters parameters;
  size_t packed_size;                 // elements of a batch item if they are a single run in both tensors, otherwise 0

  size_t channel_count() const { return layer.input_desc.size[2]; }
  size_t thread_count() const { return thread_count_of(parameters); }
};

extern const filter_family activation_family;

// Logs an error and returns false if the layer is invalid.
bool check_activation_layer(const activation_layer_parameters& layer);

// Logs an error and returns null if the layer is invalid or memory is exhausted. Also returns null, without an error,
// if preallocated memory is only measured.
activation_filter* create_activation_filter(const activation_layer_parameters& layer,
                                            const filter_parameters* parameters);
activation_filter* create_vector_activation_filter(const vector_descriptor& in, const vector_descriptor& out,
                                                   const VELTActivation& activation,
                                                   const filter_parameters* parameters);
void destroy_activation_filter(activation_filter* filter);  // null is ignored

// Return 0, or log an error and return -1, with nothing written.
int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call);
int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& gradients);
int direct_apply_activation_batch(const activation_layer_parameters& layer, const filter_parameters* parameters,
                                  size_t batch_size, size_t in_stride, size_t out_stride);

}  // namespace velt
