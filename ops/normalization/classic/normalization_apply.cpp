#include "foundation/memory.h"
#include "kernels/normalization/layer.h"
#include "ops/normalization/classic/normalization_filter.h"

namespace velt {
namespace {

// Normalizes a batch. Training calls also store the values that the gradients need in the layer's cache, beginning with
// image `first_sample`.
void normalize_batch(const normalization_filter& filter, const filter_call& call, bool is_training,
                     size_t first_sample = 0) {
  // Layers without beta add this zero instead. It doesn't change a sum, which is never -0.
  static constexpr float zero = 0;
  const normalization_layer_parameters& parameters = filter.layer;
  const uint32_t normalized_axes = normalized_dimensions(filter);
  const view images = make_images_view(filter, parameters.i_desc, call.batch_size, call.in_stride);
  const normalization_layer layer{
      .values = {float_tensor(parameters.i_desc, call.in), float_tensor(parameters.o_desc, call.out),
                 float_tensor(parameters.gamma_desc), filter.has_beta() ? float_tensor(parameters.beta_desc)
                                   : float_tensor(type_descriptor(VELTDataTypeFloat32), &zero)},
      .moving_mean = static_cast<float*>(parameters.moving_mean_desc.data),
      .moving_variance = static_cast<float*>(parameters.moving_variance_desc.data),
      .momentum = parameters.momentum};
  const auto make_indices = [&](bool is_present, uint32_t dimensions) {
    return make_index_view(images, is_present ? dimensions : 0);
  };
  const uint32_t parameter_axes = gamma_and_beta_dimensions(filter);
  const normalized_groups groups({images,
                                  make_images_view(filter, parameters.o_desc, call.batch_size, call.out_stride),
                                  make_indices(filter.has_gamma(), parameter_axes),
                                  make_indices(filter.has_beta(), parameter_axes),
                                  {},
                                  make_indices(true, norm_channel | norm_group),
                                  make_indices(is_training, ~normalized_axes),
                                  make_indices(is_training, ~0u)},
                                 normalized_axes);
  normalization_data data{};
  std::ranges::transform(layer.values, data.begin(), [](const float_tensor& tensor) { return tensor.element_ptr(0); });
  if (is_training) {
    data[norm_inv_std] = filter.inverse_variance + first_sample * filter.channels();
    data[norm_x_hat] = filter.x_hat + first_sample * filter.sample_count();
  }
  normalize({.epsilon = parameters.epsilon,
             .activation = parameters.activation,
             .threads = layer_thread_count(filter.parameters)},
            groups, data, layer);
}

void free_gradient_cache(normalization_filter& filter) {
  for (float** buffer : {&filter.x_hat, &filter.inverse_variance}) {
    filter_free(&filter.parameters, *buffer);
    *buffer = nullptr;
  }
  filter.max_batch_size = 0;
}

bool allocate_if_missing(const normalization_filter& filter, float*& buffer, size_t floats_per_sample,
                         size_t batch_size, const char* name) {
  const auto total = checked_mul(floats_per_sample, batch_size);
  const auto bytes = checked_mul(total, sizeof(float));
  if (!buffer && bytes) buffer = static_cast<float*>(filter_alloc(&filter.parameters, *bytes));
  return buffer || report_failure<false>("VELT Normalization: %s allocation failed", name);
}

// Allocates memory for the values that the gradients need later, or keeps the old memory if it is large enough. Batch
// normalization has one mean and variance per channel for the whole batch. All other normalizations have their own
// means and variances for each image.
bool ensure_gradient_cache(normalization_filter& filter, size_t batch_size) {
  const bool is_batch_norm = filter.type == filter_type::batch_normalization;
  if (filter.max_batch_size < batch_size) {
    filter_free(&filter.parameters, std::exchange(filter.x_hat, nullptr));
    if (!is_batch_norm) filter_free(&filter.parameters, std::exchange(filter.inverse_variance, nullptr));
  }
  filter.max_batch_size = batch_size;
  return allocate_if_missing(filter, filter.x_hat, filter.sample_count(), batch_size, "x_hat") &&
         allocate_if_missing(filter, filter.inverse_variance, filter.statistics_per_sample(),
                             is_batch_norm ? 1 : batch_size, "inverse variance");
}

}  // namespace

int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool is_training) {
  const size_t batch_size = call.batch_size;
  if (batch_size == 0) return 0;
  if (!call.in) return report_failure("VELT Normalization: input pointer is NULL");
  if (batch_size > 1 && call.in_stride == 0)
    return report_failure("VELT Normalization: batch_size>1 and in_stride is 0");
  if (!call.out) return report_failure("VELT Normalization: output pointer is NULL");
  if (batch_size > 1 && call.out_stride == 0)
    return report_failure("VELT Normalization: batch_size>1 and out_stride is 0");
  if (filter.cache_is_client_owned) {
    if (batch_size > filter.max_batch_size)
      return report_failure("VELT Normalization: batch_size too large. Backprop cache size limits batch_size <= %zu.",
                            filter.max_batch_size);
  } else if (!is_training) {
    free_gradient_cache(filter);
  } else if (!ensure_gradient_cache(filter, batch_size)) {
    return -1;
  }
  // An instance normalization that updates its moving mean and variance must process the images of a batch in order.
  const bool updates_statistics_per_sample =
      is_training && filter.type == filter_type::instance_normalization &&
      (filter.layer.moving_mean_desc.data || filter.layer.moving_variance_desc.data);
  if (!updates_statistics_per_sample) {
    normalize_batch(filter, call, is_training);
    return 0;
  }
  for (size_t sample = 0; sample < batch_size; ++sample) {
    const auto sample_ptr = [&](const void* data, const VELTNDArrayDescriptor& image, size_t stride) {
      return static_cast<const std::byte*>(data) + sample * stride * element_bits(image.data_type) / 8;
    };
    const void* in = sample_ptr(call.in, filter.layer.i_desc, call.in_stride);
    const void* out = sample_ptr(call.out, filter.layer.o_desc, call.out_stride);
    normalize_batch(filter, {1, in, 0, const_cast<void*>(out), 0}, is_training, sample);
  }
  return 0;
}

// --- Client-owned cache ----------------------------------------------------------------------------------------

size_t normalization_filter_state_size(const normalization_filter& filter) {
  return filter.sample_count() + filter.statistics_per_sample();
}

int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state) {
  if (state.layout != VELTDataLayoutVector)
    return report_failure("VELT Normalization Set State: Backprop cache must be in VELTDataLayoutVector");
  if (state.data_type != VELTDataTypeFloat32)
    return report_failure("VELT Normalization Set State: Backprop cache must be in VELTDataTypeFloat32");
  if (state.stride[0] > 1) return report_failure("VELT Normalization Set State: Backprop cache must be in contiguous");
  if (!state.data) return report_failure("VELT Normalization Set State: Backprop cache pointer is NULL");
  const size_t min_size = normalization_filter_state_size(filter), elements_per_sample = filter.sample_count();
  const bool is_batch_norm = filter.type == filter_type::batch_normalization;
  const size_t capacity = state.size[0] < min_size ? 0
                          : is_batch_norm         ? (state.size[0] - filter.channels()) / elements_per_sample
                                                  : state.size[0] / min_size;
  if (capacity == 0)
    return report_failure(
        "VELT Normalization Set State: Backprop cache too small, must be >= %zu fp32 to allow "
        "max_batch_size >= 1",
        min_size);
  if (!filter.cache_is_client_owned) free_gradient_cache(filter);
  filter.x_hat = static_cast<float*>(state.data);
  filter.inverse_variance = filter.x_hat + capacity * elements_per_sample;
  filter.max_batch_size = capacity;
  filter.cache_is_client_owned = true;
  return 0;
}

}  // namespace velt
