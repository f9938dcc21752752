// 2D convolution layers of the C interface: ordinary ones with groups, depthwise ones with one or more windows for each
// channel, and transposed ones.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "ops/convolution/engine.h"
#include "platform/parallel.h"

#include <velt/convolution.h>

#include <algorithm>

namespace velt {

enum class convolution_kind : uint8_t { plain, depthwise, transposed };

constexpr bool is_input_major(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsIOHrWr || layout == VELTDataLayoutConvolutionWeightsIOHW;
}

// A convolution layer. Calls of the layer don't modify this struct, so several threads can use it at the same time.
struct convolution_filter : filter_record {
  conv_layer_parameters layer;       // default strides and padding are filled in
  stored_filter_parameters parameters;
  convolution_kind kind;
  convolution_engine engine;
  // The layer's own fp32 copies of the weights and the bias, for forward calls. They are null if each call reads the
  // caller's data. Weights are [group][output channel][input channel][row][column] (see shape_of for transposed
  // layers), or packed in panels of output channels if has_weight_panels is set.
  float *weights = nullptr, *bias = nullptr;
  bool has_weight_panels = false;
};

extern const filter_functions convolution_family, depthwise_convolution_family;

// Creates a layer. Returns null and logs an error if the parameters are invalid or memory is exhausted.
convolution_filter* convolution_filter_create(const conv_layer_parameters* layer, const filter_parameters* parameters,
                                              convolution_kind kind);

convolution_filter* convolution_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                                  const legacy_convolution_parameters& legacy,
                                                  const filter_parameters* parameters);

// convolution_filter_apply_batch computes the layer's output, and write_convolution_gradients its gradients. Both
// return 0 on success. Otherwise they log an error, write nothing and return -1. For some layers,
// convolution_filter_apply_batch returns 1 instead of -1 if the images of a batch overlap.
int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& call);
int write_convolution_gradients(const convolution_filter& filter, const filter_call& call,
                                const filter_gradients& gradients);

// Computes a layer whose input, weights and output are 8-bit integers. Sums are exact. `weights` has the weights as
// fp32 values, [group][output channel][input channel][row][column]. Throws std::bad_alloc.
void convolve_8_bit(const convolution_filter& filter, const filter_call& call, const float* weights);

// Whether images of a batch have elements in common. Interleaved images don't overlap as long as each element belongs
// to only one of them.
bool do_images_overlap(const VELTNDArrayDescriptor& image, size_t images, size_t batch_stride);

// Fills in default strides, steps, dilations and padding. Returns true if the layer is valid. Otherwise logs an error
// and returns false.
bool fill_defaults_and_check_layer(conv_layer_parameters& layer, convolution_kind kind);

// Logs the parameters of an ordinary layer when it is called, if such logging is enabled. If only `layer.pad` specifies
// padding, first logs a separate line for the padding.
void dump_ordinary_convolution(filter_type engine, conv_layer_parameters layer, const char* call_text,
                               const filter_parameters& parameters);

// Returns the sizes of the layer's convolution. For a transposed layer, these are the sizes of the ordinary convolution
// from the layer's output to its input. Unpacked weights have the order of this convolution, too: in [group][output
// channel][input channel][row][column], the output channels are then the layer's input channels, and the input channels
// are its output channels.
convolution_shape shape_of(const convolution_filter& filter, size_t image_count);

// Returns the convolution that a forward call computes. The caller has to set the images, weights and bias.
convolution plan_forward_convolution(const convolution_filter& filter, size_t image_count);

size_t weight_count(const convolution_filter& filter);
// Converts weights [group][output channel][input channel][row][column] to the type and layout of a tensor.
void write_weight_tensor(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& out);

// Whether a tensor has contiguous weights in the order [group][output channel][input channel][row][column].
bool has_kernel_weight_order(const convolution_filter& filter, const VELTNDArrayDescriptor& weights);

// Contiguous fp32 elements: the caller's own data if that is contiguous fp32, or else a converted copy.
struct contiguous_fp32 {
  const float* data = nullptr;
  float_buffer owned_copy{};
};
// Returns the caller's weights as fp32 values in the order [group][output channel][input channel][row][column].
contiguous_fp32 weights_as_fp32(const convolution_filter& filter);

// The weights and bias for a forward call: the layer's copies, or the caller's data. load_weights_and_bias throws
// std::bad_alloc.
struct weights_and_bias {
  contiguous_fp32 weights, bias;
  bool has_weight_panels = false;
};
weights_and_bias load_weights_and_bias(const convolution_filter& filter);

// Copies the weights and the bias into the layer, unless the parameters promise that the caller's data stays valid.
// Returns false and logs an error if memory is exhausted.
bool copy_weights_and_bias_if_needed(convolution_filter& filter, const filter_parameters* parameters);

// Splits the images of a batch into chunks of one or more channels, and calls convert_chunk(image_index, channels) for
// each chunk, on several threads. A chunk only has several channels if the image is contiguous and the channels are
// small.
template <class F>
void for_each_channel_chunk(const VELTNDArrayDescriptor& image, size_t images, size_t threads, F&& convert_chunk) {
  constexpr size_t elements_per_chunk = size_t{1} << 13;
  const size_t channels = image.size[2], plane_size = image.size[0] * image.size[1];
  const bool is_contiguous = image.stride[0] == 1 && image.stride[1] == image.size[0] && image.stride[2] == plane_size;
  const size_t channels_per_chunk =
      is_contiguous && plane_size != 0
          ? std::clamp<size_t>(elements_per_chunk / plane_size, 1, std::max<size_t>(1, channels))
          : 1;
  const size_t chunks_per_image = ceil_div(channels, channels_per_chunk);
  parallel_apply(images * chunks_per_image, threads, [&](size_t chunk_index, size_t) {
    const size_t first_channel = chunk_index % chunks_per_image * channels_per_chunk;
    const range chunk_channels{first_channel, std::min(first_channel + channels_per_chunk, channels)};
    convert_chunk(chunk_index / chunks_per_image, chunk_channels);
  });
}

// Returns the images of a batch as contiguous fp32 elements.
contiguous_fp32 images_as_fp32(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride, size_t images,
                               size_t threads);

image_planes make_image_planes(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride);

}  // namespace velt
