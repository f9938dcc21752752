// The classic convolution layers of images: plain ones in groups, and depthwise ones with several kernels for a
// channel.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "ops/convolution/engine.h"
#include "platform/large_pages.h"

#include <velt/convolution.h>

namespace velt {

enum class convolution_kind : uint8_t { plain, depthwise, transposed };

constexpr bool is_by_input(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsIOHrWr || layout == VELTDataLayoutConvolutionWeightsIOHW;
}

// Calls change nothing here, so one filter may run on many threads.
struct convolution_filter : filter_record {
  conv_layer_parameters layer;       // with strides and pads filled in
  kept_filter_parameters parameters;
  convolution_kind kind;
  convolution_engine engine;
  // The layer's own, as forward calls read them: weights in the order of `convolution_shape`, or panels. Null where
  // each call reads the caller's.
  float *weights = nullptr, *bias = nullptr;
  bool has_panels = false;
};

extern const filter_family convolution_family, depthwise_convolution_family;

// Null, with a message, for a layer that is not sound.
convolution_filter* convolution_filter_create(const conv_layer_parameters* layer, const filter_parameters* parameters,
                                              convolution_kind kind);

convolution_filter* convolution_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                                  const legacy_convolution_parameters& old,
                                                  const filter_parameters* parameters);

// 0; else not, with a message and nothing written: 1 from some layers for outputs that would overlap, or -1.
int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& call);
int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& gradients);

// From bytes to bytes through exact sums; `weights` are the layer's, as floats in order. Throws std::bad_alloc.
void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights);

// Whether images of a batch share elements. They may lie between each other's channels or rows.
bool do_images_overlap(const VELTNDArrayDescriptor& image, size_t images, size_t batch_stride);

// Fills in what a description leaves out, and answers whether it describes a layer; false after a message.
bool complete_convolution_layer(conv_layer_parameters& layer, convolution_kind kind);

// The line about a call of a plain layer, as its engine sees it. Uneven pads have a line of their own before it.
void dump_plain_layer(filter_type engine, conv_layer_parameters layer, const char* about,
                      const filter_parameters& parameters);

// The convolution behind a layer: that of a transposed one leads from its output to its input.
convolution_shape shape_of(const convolution_filter& filter, size_t images);

// The convolution that a forward call computes, for its images, weights and bias.
convolution convolution_of(const convolution_filter& filter, size_t images);

size_t weight_count(const convolution_filter& filter);
// Copies weights from the order of `convolution_shape` to a tensor with the layer's own layout.
void write_weights(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& to);

// Whether a tensor holds weights in the order of `convolution_shape` already.
bool are_weights_in_order(const convolution_filter& filter, const VELTNDArrayDescriptor& weights);

// Packed fp32: the caller's own where it is that already, else a copy.
struct packed_data {
  const float* data = nullptr;
  platform::float_buffer copy{};
};
// The caller's weights in the order of `convolution_shape`.
packed_data pack_weights(const convolution_filter& filter);

// What a forward call reads: the layer's own, or the caller's. Throws std::bad_alloc.
struct layer_constants {
  packed_data weights, bias;
  bool has_panels = false;
};
layer_constants constants_of(const convolution_filter& filter);

// Copies weights and bias, so that the caller's may go, unless the parameters promise that they stay. False without
// memory, after a message.
bool own_constants(convolution_filter& filter, const filter_parameters* parameters);

// How many channels of an image are converted in one call: small ones together, if they follow each other in memory.
size_t planes_together(const VELTNDArrayDescriptor& image);

// Images one behind the other.
packed_data pack_images(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride, size_t images,
                        size_t threads);

image_planes planes_of(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride);

}  // namespace velt
