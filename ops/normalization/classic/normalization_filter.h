// Normalization layers of the C interface. Training calls store values in a cache, from which the gradients are
// computed later.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/fused.h>
#include <velt/normalization.h>

namespace velt {

struct normalization_filter : filter_record {
  // The parameters of the layer. Descriptors were converted to those of images, with all strides and scales set.
  normalization_layer_parameters layer;
  filter_parameters parameters;

  // The cache of values that the gradients need. Calls in training mode write to it. It contains the normalized input,
  // and 1 / (deviation * n) for each mean, where n is the number of elements that the mean covers.
  float *x_hat = nullptr, *inverse_variance = nullptr;
  size_t max_batch_size = 0;             // number of images that fit into the cache
  bool cache_is_client_owned = false;

  bool has_beta() const { return layer.beta_desc.data != nullptr; }
  bool has_gamma() const { return layer.gamma_desc.data != nullptr; }
  size_t channels() const { return layer.i_desc.size[2]; }
  // returns the number of elements in an image
  size_t sample_count() const { return layer.i_desc.size[0] * layer.i_desc.size[1] * channels(); }
  // Returns for how many means (and variances) of an image the cache has space. A group normalization only has a mean
  // for each group, but space for one per channel, which `normalization_filter_state_size` also counts.
  size_t statistics_per_sample() const;
};

extern const filter_functions normalization_family;

// Appends the sizes and parameters of the layer to the text `details`, for the log.
void describe_normalization(const normalization_filter& filter, text<400>& details);

// Creates a normalization layer of the kind `type`. Logs an error and returns null if the parameters are invalid.
normalization_filter* normalization_filter_create(fused_layer_kind type, const normalization_layer_parameters* layer,
                                                  const filter_parameters* parameters);
void normalization_filter_destroy(normalization_filter* filter);       // does nothing if `filter` is null

// These functions normalize a batch, and compute the gradients of a normalized batch. Both return 0 on success.
// Otherwise they log an error and return -1.
int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool is_training);
int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& gradients,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta);

// Returns how much cache the gradients need for one image, as a number of floats.
size_t normalization_filter_state_size(const normalization_filter& filter);
int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state);

// Converts a vector to an image of one pixel. Its channels are the elements of the vector.
void convert_vector_to_image(VELTNDArrayDescriptor& descriptor);
// Whether a parameter, such as gamma, is contiguous and has the sizes of the input along all normalized dimensions.
// These are the dimensions from `axis` on. Also converts the descriptor of the parameter to an image.
bool ndarray_matches_shape_up_to_axis(VELTNDArrayDescriptor& parameter, const VELTNDArrayDescriptor& input,
                                      size_t axis);

// --- Layout of tensors: [batch, groups, channels of a group, H, W] ----------------------------------------------

inline constexpr size_t norm_rank = 5;
enum norm_dimension : uint32_t { norm_batch = 1, norm_group = 2, norm_channel = 4, norm_height = 8, norm_width = 16 };

// These functions return bit masks of `norm_dimension`. `normalized_dimensions` returns the dimensions over which means
// are computed. `gamma_and_beta_dimensions` returns those along which gamma and beta vary.
uint32_t normalized_dimensions(const normalization_filter& filter);
uint32_t gamma_and_beta_dimensions(const normalization_filter& filter);

// Returns a view of a batch of images, with the dimensions in `norm_dimension`.
view make_images_view(const normalization_filter& filter, const VELTNDArrayDescriptor& image, size_t batch_size,
                      size_t batch_stride);
// Returns a view without data whose offsets are indices: the offset of an element is its index in the dimensions of the
// bit mask `dimensions`. All other dimensions have stride 0. With the channel dimension alone, for example, the offset
// of each element is the index of its channel.
view make_index_view(const view& images, uint32_t dimensions);

}  // namespace velt
