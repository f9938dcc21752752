// The classic activation layer: one function over a tensor of any shape and type, and its gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"

#include <velt/activation.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct activation_filter : filter_record {
  activation_layer_parameters layer;  // with strides and scales filled in
  float* channel_slopes;              // of VELTActivationFunctionPReLUPerChannel, one for each channel
  kept_filter_parameters parameters;
  size_t packed_size;                 // elements of an item where it is one run in both tensors; else 0

  size_t channels() const { return layer.input_desc.size[2]; }
  size_t threads() const { return thread_count_of(parameters); }
};

extern const filter_family activation_family;

// False, with a message, for a layer that is not sound.
bool check_activation_layer(const activation_layer_parameters& layer);

// Null, with a message, for a layer that is not sound, and silently where an arena only measures.
activation_filter* create_activation_filter(const activation_layer_parameters& layer,
                                            const filter_parameters* parameters);
activation_filter* create_vector_activation_filter(const vector_descriptor& in, const vector_descriptor& out,
                                                   const VELTActivation& activation,
                                                   const filter_parameters* parameters);
void destroy_activation_filter(activation_filter* filter);  // null is ignored

// 0; -1, with a message and nothing written.
int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call);
int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& gradients);
int direct_apply_activation_batch(const activation_layer_parameters& layer, const filter_parameters* parameters,
                                  size_t batch_size, size_t in_stride, size_t out_stride);

}  // namespace velt
