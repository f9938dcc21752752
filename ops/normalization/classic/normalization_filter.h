// The classic normalization layers and what they keep between a training call and its gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"

#include <velt/fused.h>
#include <velt/normalization.h>

namespace velt {

struct normalization_filter : filter_record {
  normalization_layer_parameters layer;  // tensors are images, with strides and scales filled in
  filter_parameters parameters;

  // For the gradients: the normalized input, packed, and 1 / (deviation * n) for each mean that was taken.
  float *x_hat, *inverse_variance;
  size_t max_batch_size;                 // images that they have room for
  bool cache_is_client_owned;

  bool has_beta() const { return layer.beta_desc.data != nullptr; }
  bool has_gamma() const { return layer.gamma_desc.data != nullptr; }
  size_t channels() const { return layer.i_desc.size[2]; }
  size_t sample_count() const { return layer.i_desc.size[0] * layer.i_desc.size[1] * channels(); }
  size_t statistics_per_sample() const;  // means that one image needs room for
};

extern const filter_family normalization_family;

// Sizes, parameters and settings for a line about the layer.
void describe_normalization(const normalization_filter& filter, text<400>& details);

// `type` is a normalization among the kinds of fused layers. Null, with a message, for a layer that is not sound.
normalization_filter* normalization_filter_create(fused_layer_kind type, const normalization_layer_parameters* layer,
                                                  const filter_parameters* parameters);
void normalization_filter_destroy(normalization_filter* filter);       // null is ignored

// 0; -1 after a message.
int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool training);
int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& gradients,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta);

size_t normalization_filter_state_size(const normalization_filter& filter);      // in floats, for one image
int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state);

// A vector becomes an image of so many channels.
void make_image(VELTNDArrayDescriptor& descriptor);
// Whether a parameter, made an image, has the sizes of the input inside of an axis, without gaps.
bool ndarray_matches_shape_up_to_axis(VELTNDArrayDescriptor& parameter, const VELTNDArrayDescriptor& input,
                                      size_t axis);

// --- How a layer sees its tensors: [batch, groups, channels of a group, H, W] -----------------------------------

inline constexpr size_t norm_rank = 5;
enum norm_dimension : uint32_t { norm_batch = 1, norm_group = 2, norm_channel = 4, norm_height = 8, norm_width = 16 };

// The dimensions that share a mean, and those along which gamma and beta vary.
uint32_t covered_dimensions(const normalization_filter& filter);
uint32_t parameter_dimensions(const normalization_filter& filter);

// An image per item of the batch.
view view_of_images(const normalization_filter& filter, const VELTNDArrayDescriptor& image, size_t batch_size,
                    size_t batch_stride);
// Indices that count the positions along some dimensions: strides without gaps there, 0 elsewhere.
view count_along(const view& images, uint32_t dimensions);

}  // namespace velt
