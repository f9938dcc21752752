// The activation layer of the C interface. It applies a function to a tensor of any shape and type, and computes
// gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/activation.h>

namespace velt {

// The data of an activation layer. Calls don't modify it, so several threads may use it at the same time.
struct activation_filter : filter_record {
  activation_layer_parameters layer;  // with default strides and scales filled in
  float* channel_slopes;              // slope of each channel for VELTActivationFunctionPReLUPerChannel, otherwise null
  stored_filter_parameters parameters;
  // Number of elements of a batch item if they are contiguous in both input and output, and 0 otherwise.
  size_t contiguous_element_count;

  size_t channel_count() const { return layer.input_desc.size[2]; }
  size_t thread_count() const { return layer_thread_count(parameters); }
};

extern const filter_functions activation_family;

// Checks the parameters of an activation layer. Logs an error and returns false if they are invalid.
bool check_activation_layer(const activation_layer_parameters& layer);

// These functions create an activation layer. If the parameters are invalid or memory is exhausted, they log an error
// and return null. They also return null, without an error, if the caller only measures how much preallocated memory is
// needed.
activation_filter* create_activation_filter(const activation_layer_parameters& layer,
                                            const filter_parameters* parameters);
activation_filter* create_vector_activation_filter(const vector_descriptor& in, const vector_descriptor& out,
                                                   const VELTActivation& activation,
                                                   const filter_parameters* parameters);
void destroy_activation_filter(activation_filter* filter);  // ignores null

// `activation_filter_apply_batch` computes the output of an activation layer, and
// `activation_filter_apply_backward_batch` computes its gradients. `direct_apply_activation_batch` computes the output
// without a layer object. All three return 0 on success. If the arguments are invalid or memory is exhausted, they log
// an error, return -1 and write nothing.
int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call);
int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& gradients);
int direct_apply_activation_batch(const activation_layer_parameters& layer, const filter_parameters* parameters,
                                  size_t batch_size, size_t in_stride, size_t out_stride);

}  // namespace velt
