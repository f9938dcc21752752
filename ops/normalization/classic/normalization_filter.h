// Classic normalization layers. Training calls fill a cache, from which the gradients are computed later.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/fused.h>
#include <velt/normalization.h>

namespace velt {

struct normalization_filter : filter_record {
  // The layer's parameters; descriptors were converted to images with strides and scales.
  normalization_layer_parameters layer;
  filter_parameters parameters;

  // The cache for gradients, which calls in training mode fill: the normalized input, and 1 / (deviation * n) for each
  // mean, where n is the number of elements that the mean covers.
  float *x_hat, *inverse_variance;
  size_t max_batch_size;                 // number of samples that fit into the cache
  bool cache_is_client_owned;

  bool has_beta() const { return layer.beta_desc.data != nullptr; }
  bool has_gamma() const { return layer.gamma_desc.data != nullptr; }
  size_t channels() const { return layer.i_desc.size[2]; }
  // returns the number of elements in an image
  size_t sample_count() const { return layer.i_desc.size[0] * layer.i_desc.size[1] * channels(); }
  size_t statistics_per_sample() const;  // number of means (and variances) for one sample
};

extern const filter_functions normalization_family;

// Appends the sizes and parameters of the layer to a log line.
void describe_normalization(const normalization_filter& filter, text<400>& details);

// Creates a layer. `type` must be one of the normalizations. Returns null after logging an error if the parameters are
// invalid.
normalization_filter* normalization_filter_create(fused_layer_kind type, const normalization_layer_parameters* layer,
                                                  const filter_parameters* parameters);
void normalization_filter_destroy(normalization_filter* filter);       // does nothing if `filter` is null

// Normalize a batch, or compute its gradients. Return 0, or -1 after logging an error.
int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool is_training);
int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& gradients,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta);

// returns the size of the cache for one image, in floats
size_t normalization_filter_state_size(const normalization_filter& filter);
int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state);

// Converts a vector to an image of one pixel. Its channels are the elements of the vector.
void convert_vector_to_image(VELTNDArrayDescriptor& descriptor);
// Whether a parameter is contiguous, and has the sizes of the input along all dimensions that normalization from `axis`
// on covers. Also converts the descriptor of the parameter to an image.
bool ndarray_matches_shape_up_to_axis(VELTNDArrayDescriptor& parameter, const VELTNDArrayDescriptor& input,
                                      size_t axis);

// --- Layout of tensors: [batch, groups, channels of a group, H, W] ----------------------------------------------

inline constexpr size_t norm_rank = 5;
enum norm_dimension : uint32_t { norm_batch = 1, norm_group = 2, norm_channel = 4, norm_height = 8, norm_width = 16 };

// Return bit masks of `norm_dimension`: the dimensions over which means are computed, and the dimensions along which
// gamma and beta vary.
uint32_t normalized_dimensions(const normalization_filter& filter);
uint32_t gamma_and_beta_dimensions(const normalization_filter& filter);

// Returns a view of a batch of images, with the dimensions above.
view make_images_view(const normalization_filter& filter, const VELTNDArrayDescriptor& image, size_t batch_size,
                      size_t batch_stride);
// Returns a view that maps each element of the images to its index along some dimensions: strides are contiguous in the
// dimensions of the bit mask, and 0 in the others. For example, the channel dimension alone gives the index of the
// channel.
view make_index_view(const view& images, uint32_t dimensions);

}  // namespace velt
