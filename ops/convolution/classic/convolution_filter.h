// Classic 2D convolution layers: ordinary ones with groups, depthwise ones with several kernels for each channel, and
// transposed ones.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "ops/convolution/engine.h"
#include "platform/large_pages.h"

#include <velt/convolution.h>

namespace velt {

enum class convolution_kind : uint8_t { plain, depthwise, transposed };

constexpr bool is_input_major(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsIOHrWr || layout == VELTDataLayoutConvolutionWeightsIOHW;
}

// Calls don't modify the filter, so several threads can use it at the same time.
struct convolution_filter : filter_record {
  conv_layer_parameters layer;       // with default strides and padding filled in
  kept_filter_parameters parameters;
  convolution_kind kind;
  convolution_engine engine;
  // Owned by the layer, for forward calls: weights in the order of `convolution_shape`, or panels. Null if each call
  // reads the caller's data.
  float *weights = nullptr, *bias = nullptr;
  bool has_panels = false;
};

extern const filter_family convolution_family, depthwise_convolution_family;

// Returns null and logs an error if the layer is invalid.
convolution_filter* convolution_filter_create(const conv_layer_parameters* layer, const filter_parameters* parameters,
                                              convolution_kind kind);

convolution_filter* convolution_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                                  const legacy_convolution_parameters& old,
                                                  const filter_parameters* parameters);

// Return 0, or log an error and return another value without writing anything: 1 for some layers whose outputs would
// overlap, and -1 otherwise.
int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& call);
int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& gradients);

// Computes a layer with 8-bit input, weights and output, with exact sums. `weights` are those of the layer as fp32, in
// the order of `convolution_shape`. Throws std::bad_alloc.
void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights);

// Whether images of a batch share elements. Their channels or rows may be interleaved.
bool do_images_overlap(const VELTNDArrayDescriptor& image, size_t images, size_t batch_stride);

// Fills in the defaults of a layer, and returns whether it is valid. Otherwise logs an error.
bool complete_and_check_layer(conv_layer_parameters& layer, convolution_kind kind);

// Logs a call of an ordinary layer, with the parameters that its engine gets. Asymmetric padding is logged before, in a
// line of its own.
void dump_plain_layer(filter_type engine, conv_layer_parameters layer, const char* about,
                      const filter_parameters& parameters);

// Returns the sizes of the layer's convolution. For a transposed layer, this leads from the output to the input.
convolution_shape shape_of(const convolution_filter& filter, size_t images);

// Returns the convolution of a forward call. The caller has to set images, weights and bias.
convolution convolution_of(const convolution_filter& filter, size_t images);

size_t weight_count(const convolution_filter& filter);
// Copies weights from the order of `convolution_shape` to a tensor with the layer's layout.
void write_weights(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& out);

// Whether a tensor has weights in the order of `convolution_shape`.
bool has_default_weight_order(const convolution_filter& filter, const VELTNDArrayDescriptor& weights);

// Contiguous fp32 data: the caller's own, or a copy.
struct packed_data {
  const float* data = nullptr;
  platform::float_buffer copy{};
};
// Returns the caller's weights in the order of `convolution_shape`.
packed_data pack_weights(const convolution_filter& filter);

// The weights and the bias for a forward call: the layer's own, or the caller's. load_constants throws std::bad_alloc.
struct layer_constants {
  packed_data weights, bias;
  bool has_panels = false;
};
layer_constants load_constants(const convolution_filter& filter);

// Copies the weights and the bias, so that the caller can free them, unless the parameters promise that they stay
// valid. Returns false and logs an error if memory is exhausted.
bool copy_constants(convolution_filter& filter, const filter_parameters* parameters);

// Returns how many channels of an image to convert in one call: several small ones, if they are contiguous.
size_t planes_per_conversion(const VELTNDArrayDescriptor& image);

// Returns contiguous images.
packed_data pack_images(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride, size_t images,
                        size_t threads);

image_planes planes_of(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride);

}  // namespace velt
