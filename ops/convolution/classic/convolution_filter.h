// The classic convolution layers of images: plain ones in groups, and depthwise ones with several kernels for a
// channel.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "foundation/window.h"

#include <velt/convolution.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct convolution_filter : filter_record {
  conv_layer_parameters layer;  // with strides and pads filled in; weights and bias as the calls read them
  preallocated_filter_parameters parameters;
  size_t groups, inputs, outputs;              // channels of a group
  bool is_depthwise;
  void* copies;                                // of weights and bias, unless the caller's are used
};

extern const filter_family convolution_family;

// Null, with a message, for a layer that is not sound.
convolution_filter* convolution_filter_create(const conv_layer_parameters* layer, const filter_parameters* parameters);
convolution_filter* depthwise_convolution_create(const conv_layer_parameters* layer,
                                                 const filter_parameters* parameters);

// 0; -1, with a message and nothing written.
int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& call);
int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& gradients);

// The layer's weights as fp32 [output channel][input channel][row][column], and how a tensor's images lie.
void read_weights(const convolution_filter& filter, float* weights);
size_t weight_count(const convolution_filter& filter);
struct image_planes;
image_planes planes_of(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride);

}  // namespace velt
