#include "foundation/memory.h"
#include "kernels/normalization/layer.h"
#include "ops/normalization/classic/normalization_filter.h"

namespace velt {
namespace {

// Returns beta or, for layers without beta, a zero that is added instead. It doesn't change a sum, which is never -0.
float_tensor get_beta(const normalization_filter& filter) {
  static constexpr float zero = 0;
  if (filter.has_beta()) return float_tensor(filter.layer.beta_desc);
  return {type_descriptor(VELTDataTypeFloat32), &zero};
}

// Returns the groups of a batch, each of which consists of the elements that share a mean. The result has a view for
// each operand of the normalization, all with the same dimensions: images, groups, channels, rows and columns.
//
// Gamma, beta and the statistics have fewer elements than the images. `make_index_view` describes them by strides of 0:
// the offset of an element in such a view is the index of the gamma or the mean that belongs to the element.
// `norm_mean` is for the moving mean and variance, which have a value for each channel.
normalized_groups plan_groups(const normalization_filter& filter, const filter_call& call, bool is_training) {
  const normalization_layer_parameters& parameters = filter.layer;
  const view images = make_images_view(filter, parameters.i_desc, call.batch_size, call.in_stride);
  const uint32_t normalized_axes = normalized_dimensions(filter);
  const uint32_t parameter_axes = gamma_and_beta_dimensions(filter);
  // Missing tensors have a single index. Only training calls store the deviation and the normalized input.
  constexpr uint32_t no_dimensions = 0, all_dimensions = ~0u;
  return {{images,                                                                                   // norm_x
           make_images_view(filter, parameters.o_desc, call.batch_size, call.out_stride),            // norm_out
           make_index_view(images, filter.has_gamma() ? parameter_axes : no_dimensions),             // norm_gamma
           make_index_view(images, filter.has_beta() ? parameter_axes : no_dimensions),              // norm_beta
           {},                                                                                       // norm_addend
           make_index_view(images, norm_channel | norm_group),                                       // norm_mean
           make_index_view(images, is_training ? ~normalized_axes : no_dimensions),                  // norm_inv_std
           make_index_view(images, is_training ? all_dimensions : no_dimensions)},                   // norm_x_hat
          normalized_axes};
}

// Normalizes a batch. Training calls also update the moving mean and variance, and store the values that the gradients
// need in the layer's cache, beginning with image `first_sample`. Only instance normalizations, which have a mean for
// each channel of an image, begin with another image than the first one.
void normalize_batch(const normalization_filter& filter, const filter_call& call, bool is_training,
                     size_t first_sample = 0) {
  const normalization_layer_parameters& parameters = filter.layer;
  const normalization_layer layer{
      .values = {float_tensor(parameters.i_desc, call.in), float_tensor(parameters.o_desc, call.out),
                 float_tensor(parameters.gamma_desc), get_beta(filter)},
      .moving_mean = static_cast<float*>(parameters.moving_mean_desc.data),
      .moving_variance = static_cast<float*>(parameters.moving_variance_desc.data),
      .momentum = parameters.momentum};
  normalization_data data{};                   // begins with the operands in `layer.values`
  std::ranges::transform(layer.values, data.begin(), [](const float_tensor& tensor) { return tensor.element_ptr(0); });
  if (is_training) {
    data[norm_inv_std] = filter.inverse_variance + first_sample * filter.channels();
    data[norm_x_hat] = filter.x_hat + first_sample * filter.sample_count();
  }
  const normalization settings = {.epsilon = parameters.epsilon,
                                  .activation = parameters.activation,
                                  .threads = layer_thread_count(filter.parameters)};
  normalize(settings, plan_groups(filter, call, is_training), data, layer);
}

void free_gradient_cache(normalization_filter& filter) {
  for (float** buffer : {&filter.x_hat, &filter.inverse_variance}) {
    filter_free(&filter.parameters, *buffer);
    *buffer = nullptr;
  }
  filter.max_batch_size = 0;
}

// Allocates memory for `batch_size` images, unless `buffer` already has memory. Logs an error and returns false if the
// allocation fails.
bool allocate_if_missing(const normalization_filter& filter, float*& buffer, size_t floats_per_sample,
                         size_t batch_size, const char* name) {
  if (buffer) return true;
  const auto total = checked_mul(floats_per_sample, batch_size);
  const auto bytes = checked_mul(total, sizeof(float));
  if (bytes) buffer = static_cast<float*>(filter_alloc(&filter.parameters, *bytes));
  if (!buffer) return report_failure<false>("VELT Normalization: %s allocation failed", name);
  return true;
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
  const size_t statistic_batch_size = is_batch_norm ? 1 : batch_size;
  return allocate_if_missing(filter, filter.x_hat, filter.sample_count(), batch_size, "x_hat") &&
         allocate_if_missing(filter, filter.inverse_variance, filter.statistics_per_sample(), statistic_batch_size,
                             "inverse variance");
}

int check_batch(const filter_call& call) {
  const bool has_several_images = call.batch_size > 1;
  if (!call.in) return report_failure("VELT Normalization: input pointer is NULL");
  if (has_several_images && call.in_stride == 0)
    return report_failure("VELT Normalization: batch_size>1 and in_stride is 0");
  if (!call.out) return report_failure("VELT Normalization: output pointer is NULL");
  if (has_several_images && call.out_stride == 0)
    return report_failure("VELT Normalization: batch_size>1 and out_stride is 0");
  return 0;
}

// Makes the cache large enough for a training call. Other calls free it, unless it is owned by the client.
int prepare_gradient_cache(normalization_filter& filter, size_t batch_size, bool is_training) {
  if (filter.cache_is_client_owned) {
    if (batch_size <= filter.max_batch_size) return 0;
    return report_failure("VELT Normalization: batch_size too large. Backprop cache size limits batch_size <= %zu.",
                          filter.max_batch_size);
  }
  if (is_training) return ensure_gradient_cache(filter, batch_size) ? 0 : -1;
  free_gradient_cache(filter);
  return 0;
}

// Returns a call for a single image of a batch.
filter_call select_sample(const normalization_filter& filter, const filter_call& call, size_t sample) {
  const auto sample_ptr = [&](const void* data, const VELTNDArrayDescriptor& image, size_t stride) {
    return static_cast<const std::byte*>(data) + sample * stride * element_bits(image.data_type) / 8;
  };
  const void* const out = sample_ptr(call.out, filter.layer.o_desc, call.out_stride);
  return {.batch_size = 1,
          .in = sample_ptr(call.in, filter.layer.i_desc, call.in_stride),
          .out = const_cast<void*>(out)};
}

}  // namespace

// Normalizes a batch. Training calls also store values for the gradients in the layer's cache, and may update a moving
// mean and variance.
int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool is_training) {
  if (call.batch_size == 0) return 0;
  if (check_batch(call) != 0 || prepare_gradient_cache(filter, call.batch_size, is_training) != 0) return -1;
  // An instance normalization that updates its moving mean and variance must process the images of a batch in order.
  const bool has_moving_statistics = filter.layer.moving_mean_desc.data || filter.layer.moving_variance_desc.data;
  const bool updates_statistics_per_sample =
      is_training && filter.type == filter_type::instance_normalization && has_moving_statistics;
  if (!updates_statistics_per_sample) {
    normalize_batch(filter, call, is_training);
    return 0;
  }
  for (size_t sample = 0; sample < call.batch_size; ++sample)
    normalize_batch(filter, select_sample(filter, call, sample), is_training, sample);
  return 0;
}

// --- Client-owned cache ----------------------------------------------------------------------------------------

size_t normalization_filter_state_size(const normalization_filter& filter) {
  return filter.sample_count() + filter.statistics_per_sample();
}

// Returns for how many images a client-owned cache of `state_size` floats is large enough. Batch normalization stores
// the statistics only once for all images.
static size_t compute_batch_capacity(const normalization_filter& filter, size_t state_size) {
  const size_t min_size = normalization_filter_state_size(filter);
  if (state_size < min_size) return 0;
  if (filter.type == filter_type::batch_normalization)
    return (state_size - filter.channels()) / filter.sample_count();
  return state_size / min_size;
}

// Replaces the cache for the values that the gradients need by memory of the caller. It has space for `capacity`
// images: first their normalized elements (`x_hat`), `sample_count` for each image, and then the inverse deviations.
int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state) {
  if (state.layout != VELTDataLayoutVector)
    return report_failure("VELT Normalization Set State: Backprop cache must be in VELTDataLayoutVector");
  if (state.data_type != VELTDataTypeFloat32)
    return report_failure("VELT Normalization Set State: Backprop cache must be in VELTDataTypeFloat32");
  if (state.stride[0] > 1) return report_failure("VELT Normalization Set State: Backprop cache must be in contiguous");
  if (!state.data) return report_failure("VELT Normalization Set State: Backprop cache pointer is NULL");
  const size_t capacity = compute_batch_capacity(filter, state.size[0]);
  if (capacity == 0)
    return report_failure(
        "VELT Normalization Set State: Backprop cache too small, must be >= %zu fp32 to allow "
        "max_batch_size >= 1",
        normalization_filter_state_size(filter));
  if (!filter.cache_is_client_owned) free_gradient_cache(filter);
  filter.x_hat = static_cast<float*>(state.data);
  filter.inverse_variance = filter.x_hat + capacity * filter.sample_count();
  filter.max_batch_size = capacity;
  filter.cache_is_client_owned = true;
  return 0;
}

}  // namespace velt
