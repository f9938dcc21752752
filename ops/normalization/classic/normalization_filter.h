// Classic normalization layers, with the cache that training calls fill for the gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/fused.h>
#include <velt/normalization.h>

namespace velt {

struct normalization_filter : filter_record {
  normalization_layer_parameters layer;  // tensors are images, and strides and scales are set
  filter_parameters parameters;

  // The cache for gradients: the contiguous normalized input, and 1 / (deviation * n) for each mean.
  float *x_hat, *inverse_variance;
  size_t max_batch_size;                 // capacity of the cache in images
  bool cache_is_client_owned;

  bool has_beta() const { return layer.beta_desc.data != nullptr; }
  bool has_gamma() const { return layer.gamma_desc.data != nullptr; }
  size_t channels() const { return layer.i_desc.size[2]; }
  size_t sample_count() const { return layer.i_desc.size[0] * layer.i_desc.size[1] * channels(); }
  size_t statistics_per_sample() const;  // number of means that the cache stores for an image
};

extern const filter_family normalization_family;

// Writes sizes, parameters and settings of the layer, for the log.
void describe_normalization(const normalization_filter& filter, text<400>& details);

// `type` is the normalization among the kinds of fused layers. Returns null after logging an error if the layer is
// invalid.
normalization_filter* normalization_filter_create(fused_layer_kind type, const normalization_layer_parameters* layer,
                                                  const filter_parameters* parameters);
void normalization_filter_destroy(normalization_filter* filter);       // ignores null

// Return 0, or -1 after logging an error.
int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool training);
int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& gradients,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta);

size_t normalization_filter_state_size(const normalization_filter& filter);      // in floats, for one image
int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state);

// Converts a vector to an image with one pixel, whose channels are the elements of the vector.
void convert_vector_to_image(VELTNDArrayDescriptor& descriptor);
// Converts a parameter to an image, and returns whether it is contiguous and has the sizes of the input inside of
// `axis`.
bool ndarray_matches_shape_up_to_axis(VELTNDArrayDescriptor& parameter, const VELTNDArrayDescriptor& input,
                                      size_t axis);

// --- Layout of tensors: [batch, groups, channels of a group, H, W] ----------------------------------------------

inline constexpr size_t norm_rank = 5;
enum norm_dimension : uint32_t { norm_batch = 1, norm_group = 2, norm_channel = 4, norm_height = 8, norm_width = 16 };

// Return the dimensions that a mean covers, and those along which gamma and beta vary.
uint32_t covered_dimensions(const normalization_filter& filter);
uint32_t parameter_dimensions(const normalization_filter& filter);

// Returns a view of a batch of images.
view make_images_view(const normalization_filter& filter, const VELTNDArrayDescriptor& image, size_t batch_size,
                      size_t batch_stride);
// Returns a view whose offsets number the positions along some dimensions: contiguous strides there, 0 elsewhere.
view make_index_view(const view& images, uint32_t dimensions);

}  // namespace velt
