#include "foundation/memory.h"
#include "kernels/normalization/layer.h"
#include "ops/normalization/classic/normalization_filter.h"

namespace velt {
namespace {

// `sample` counts the images before these ones, whose places in the cache come first.
void run_forward(const normalization_filter& filter, const filter_call& call, bool training, size_t sample = 0) {
  static constexpr float zero = 0;                       // no sum with it is -0: it stands for a missing beta
  const normalization_layer_parameters& given = filter.layer;
  const uint32_t covered = covered_dimensions(filter);
  const view images = view_of_images(filter, given.i_desc, call.batch_size, call.in_stride);
  const normalization_layer layer{
      .values = {float_tensor(given.i_desc, call.in), float_tensor(given.o_desc, call.out),
                 float_tensor(given.gamma_desc),
                 filter.has_beta() ? float_tensor(given.beta_desc)
                                   : float_tensor(elements_of_type(VELTDataTypeFloat32), &zero)},
      .moving_mean = static_cast<float*>(given.moving_mean_desc.data),
      .moving_variance = static_cast<float*>(given.moving_variance_desc.data),
      .momentum = given.momentum};
  const auto count = [&](bool is_there, uint32_t dimensions) { return count_along(images, is_there ? dimensions : 0); };
  const uint32_t of_parameters = parameter_dimensions(filter);
  const normalized_groups groups({images, view_of_images(filter, given.o_desc, call.batch_size, call.out_stride),
                                  count(filter.has_gamma(), of_parameters), count(filter.has_beta(), of_parameters), {},
                                  count(true, norm_channel | norm_group), count(training, ~covered),
                                  count(training, ~0u)}, covered);
  normalization_data data{};
  std::ranges::transform(layer.values, data.begin(), [](const float_tensor& tensor) { return tensor.at(0); });
  if (training) {
    data[at_inverse] = filter.inverse_variance + sample * filter.channels();
    data[at_normal] = filter.x_hat + sample * filter.sample_count();
  }
  normalize({.epsilon = given.epsilon, .activation = given.activation, .threads = thread_count_of(filter.parameters)},
            groups, data, layer);
}

void drop_cache(normalization_filter& filter) {
  for (float** part : {&filter.x_hat, &filter.inverse_variance}) {
    filter_free(&filter.parameters, *part);
    *part = nullptr;
  }
  filter.max_batch_size = 0;
}

bool allocate(const normalization_filter& filter, float*& part, size_t count, size_t batch_size, const char* name) {
  const auto total = checked_mul(count, batch_size);
  const auto bytes = checked_mul(total, sizeof(float));
  if (!part && bytes) part = static_cast<float*>(filter_alloc(&filter.parameters, *bytes));
  return part || refuse<false>("VELT Normalization: %s allocation failed", name);
}

// Room for what the gradients need. That of a batch normalization's channels does not depend on the batch.
bool prepare_cache(normalization_filter& filter, size_t batch_size) {
  const bool by_channel = filter.type == filter_type::batch_normalization;
  if (filter.max_batch_size < batch_size) {
    filter_free(&filter.parameters, std::exchange(filter.x_hat, nullptr));
    if (!by_channel) filter_free(&filter.parameters, std::exchange(filter.inverse_variance, nullptr));
  }
  filter.max_batch_size = batch_size;
  return allocate(filter, filter.x_hat, filter.sample_count(), batch_size, "x_hat") &&
         allocate(filter, filter.inverse_variance, filter.statistics_per_sample(), by_channel ? 1 : batch_size,
                  "inverse variance");
}

}  // namespace

int normalization_filter_apply_batch(normalization_filter& filter, const filter_call& call, bool training) {
  const size_t batch_size = call.batch_size;
  if (batch_size == 0) return 0;
  if (!call.in) return refuse("VELT Normalization: input pointer is NULL");
  if (batch_size > 1 && call.in_stride == 0) return refuse("VELT Normalization: batch_size>1 and in_stride is 0");
  if (!call.out) return refuse("VELT Normalization: output pointer is NULL");
  if (batch_size > 1 && call.out_stride == 0) return refuse("VELT Normalization: batch_size>1 and out_stride is 0");
  if (filter.cache_is_client_owned) {
    if (batch_size > filter.max_batch_size)
      return refuse("VELT Normalization: batch_size too large. Backprop cache size limits batch_size <= %zu.",
                    filter.max_batch_size);
  } else if (!training) {
    drop_cache(filter);
  } else if (!prepare_cache(filter, batch_size)) {
    return -1;
  }
  // Each image moves the statistics on, in order.
  const bool one_by_one = training && filter.type == filter_type::instance_normalization &&
                          (filter.layer.moving_mean_desc.data || filter.layer.moving_variance_desc.data);
  if (!one_by_one) {
    run_forward(filter, call, training);
    return 0;
  }
  for (size_t sample = 0; sample < batch_size; ++sample) {
    const auto item = [&](const void* data, const VELTNDArrayDescriptor& image, size_t stride) {
      return static_cast<const std::byte*>(data) + sample * stride * element_bits(image.data_type) / 8;
    };
    const void* in = item(call.in, filter.layer.i_desc, call.in_stride);
    const void* out = item(call.out, filter.layer.o_desc, call.out_stride);
    run_forward(filter, {1, in, 0, const_cast<void*>(out), 0}, training, sample);
  }
  return 0;
}

// --- The caller's memory ---------------------------------------------------------------------------------------

size_t normalization_filter_state_size(const normalization_filter& filter) {
  return filter.sample_count() + filter.statistics_per_sample();
}

int normalization_filter_set_state(normalization_filter& filter, const VELTNDArrayDescriptor& state) {
  if (state.layout != VELTDataLayoutVector)
    return refuse("VELT Normalization Set State: Backprop cache must be in VELTDataLayoutVector");
  if (state.data_type != VELTDataTypeFloat32)
    return refuse("VELT Normalization Set State: Backprop cache must be in VELTDataTypeFloat32");
  if (state.stride[0] > 1) return refuse("VELT Normalization Set State: Backprop cache must be in contiguous");
  if (!state.data) return refuse("VELT Normalization Set State: Backprop cache pointer is NULL");
  const size_t smallest = normalization_filter_state_size(filter), per_sample = filter.sample_count();
  const bool by_channel = filter.type == filter_type::batch_normalization;
  const size_t capacity = state.size[0] < smallest ? 0
                          : by_channel             ? (state.size[0] - filter.channels()) / per_sample
                                                   : state.size[0] / smallest;
  if (capacity == 0)
    return refuse(
        "VELT Normalization Set State: Backprop cache too small, must be >= %zu fp32 to allow "
        "max_batch_size >= 1",
        smallest);
  if (!filter.cache_is_client_owned) drop_cache(filter);
  filter.x_hat = static_cast<float*>(state.data);
  filter.inverse_variance = filter.x_hat + capacity * per_sample;
  filter.max_batch_size = capacity;
  filter.cache_is_client_owned = true;
  return 0;
}

}  // namespace velt
