#include "foundation/memory.h"
#include "kernels/activation/activation.h"
#include "kernels/normalization/groups.h"
#include "kernels/normalization/input_elements.h"
#include "ops/normalization/classic/normalization_filter.h"

#include <cmath>

namespace velt {
namespace {

// The places of operands in a plan. Gamma and beta share one, and so do the moving statistics.
enum operand : size_t { at_in, at_out, at_parameter, at_x_hat, at_statistic, at_channel, operands };
using groups_of_images = norm_groups<operands>;
using offsets = groups_of_images::offsets;

// One forward call over images.
class forward_pass {
 public:
  forward_pass(const normalization_filter& filter, const filter_call& call, bool training)
      : filter_(filter), layer_(filter.layer), training_(training), in_(layer_.i_desc, call.in),
        out_(layer_.o_desc, call.out), gamma_(layer_.gamma_desc), beta_(layer_.beta_desc),
        store_(for_this_processor(normalizations).store_fp32),
        images_(view_of_images(filter, layer_.i_desc, call.batch_size, call.in_stride)),
        groups_({images_, view_of_images(filter, layer_.o_desc, call.batch_size, call.out_stride),
                 count_along(images_, parameter_dimensions(filter)), count_along(images_, ~0u),
                 count_along(images_, ~covered_dimensions(filter)), count_along(images_, norm_channel | norm_group)},
                covered_dimensions(filter), fastest::first) {}

  // `sample` counts the images before these ones, whose places in the cache come first.
  void run(size_t sample = 0) const {
    const input_elements x(in_);
    groups_.for_each(thread_count_of(filter_.parameters), [&](const groups_of_images::neighbours& some) {
      alignas(64) float means[groups_of_images::most], inverses[groups_of_images::most];
      measure(x, some, means, inverses, sample);
      groups_.for_each_run_of(some, [&](const offsets& at, size_t n, size_t group) {
        const bool is_fixed = groups_.has_fixed_statistics();
        store(at, n, {means + group, is_fixed}, {inverses + group, is_fixed}, sample);
      });
    });
  }

 private:
  static float* moving(const VELTNDArrayDescriptor& statistic) { return static_cast<float*>(statistic.data); }

  // Means and inverse deviations: of the input, or those that training has left.
  void measure(const input_elements& x, const groups_of_images::neighbours& some, float* means, float* inverses,
               size_t sample) const {
    const auto count = static_cast<float>(groups_.members());
    const float share = 1 / count;
    float *const mean = moving(layer_.moving_mean_desc), *const variance = moving(layer_.moving_variance_desc);
    const auto channel = [&](size_t group) { return groups_.first_of(some, group)[at_channel]; };
    if (training_ || !mean) {
      groups_.sum(x, some, means);
      for (size_t g = 0; g < some.n; ++g) means[g] *= share;
    } else {
      for (size_t g = 0; g < some.n; ++g) means[g] = mean[channel(g)];
    }
    if (training_ || !variance) {
      groups_.sum_squares(x, some, means, inverses);
      for (size_t g = 0; g < some.n; ++g) inverses[g] *= share;
    } else {
      for (size_t g = 0; g < some.n; ++g) inverses[g] = variance[channel(g)];
    }
    if (training_) {
      const float fresh = 1 - layer_.momentum, unbiased = groups_.members() == 1 ? 0 : count / (count - 1);
      for (size_t g = 0; g < some.n; ++g) {
        if (mean) mean[channel(g)] = mean[channel(g)] * layer_.momentum + means[g] * fresh;
        if (variance) variance[channel(g)] = variance[channel(g)] * layer_.momentum + inverses[g] * (fresh * unbiased);
      }
    }
    for (size_t g = 0; g < some.n; ++g) inverses[g] = 1 / std::sqrt(inverses[g] + layer_.epsilon);
    if (!training_) return;
    float* const cache = filter_.inverse_variance + sample * filter_.channels();
    for (size_t g = 0; g < some.n; ++g) cache[groups_.first_of(some, g)[at_statistic]] = inverses[g] * share;
  }

  void store(const offsets& at, size_t n, normalization_operand mean, normalization_operand inverse,
             size_t sample) const {
    const bool is_fixed = groups_.is_fixed(at_parameter);
    const float one_gamma = is_fixed && gamma_ ? gamma_.read(at[at_parameter]) : 1,
                one_beta = is_fixed && beta_ ? beta_.read(at[at_parameter]) : 0;
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(n - done, float_tensor::block);
      const auto moved = [&](size_t operand) { return at[operand] + static_cast<ptrdiff_t>(done); };
      const auto parameter = [&](const float_tensor& tensor, const float& one, float_tensor::buffer& copies) {
        return is_fixed || !tensor ? normalization_operand{&one, true}
                                   : normalization_operand{tensor.read(moved(at_parameter), some, copies), false};
      };
      float_tensor::buffer in, out, gamma, beta;
      normalized_run run{out_.place(moved(at_out), out), in_.read(moved(at_in), some, in), mean, inverse,
                         parameter(gamma_, one_gamma, gamma), parameter(beta_, one_beta, beta), {}};
      if (training_) {
        float* const x_hat = filter_.x_hat + sample * filter_.sample_count() + moved(at_x_hat);
        store_({x_hat, run.x, mean, inverse, {}, {}, {}}, some);
        run.x = x_hat;
        run.mean = run.inverse = {};
      }
      store_(run, some);
      apply_bias_and_activation(VELTDataTypeFloat32, run.out, run.out, layer_.activation, some, 0);
      out_.write(moved(at_out), some, static_cast<float*>(run.out));
      for (normalization_operand* statistic : {&mean, &inverse})
        if (!statistic->is_fixed) statistic->data = static_cast<const float*>(statistic->data) + some;
    }
  }

  const normalization_filter& filter_;
  const normalization_layer_parameters& layer_;
  const bool training_;
  const float_tensor in_, out_, gamma_, beta_;
  const store_normalized store_;
  const view images_;
  const groups_of_images groups_;
};

void drop_cache(normalization_filter& filter) {
  for (float** part : {&filter.x_hat, &filter.inverse_variance}) {
    filter_free(&filter.parameters, *part);
    *part = nullptr;
  }
  filter.max_batch_size = 0;
}

bool allocate(const normalization_filter& filter, float*& part, size_t count, size_t batch_size, const char* name) {
  const auto total = checked_mul(count, batch_size);
  const auto bytes = total ? checked_mul(*total, sizeof(float)) : std::nullopt;
  if (!part && bytes) part = static_cast<float*>(filter_alloc(&filter.parameters, *bytes));
  return part || refuse(text<100>("VELT Normalization: %s allocation failed", name).c_str(), false);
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
      return refuse(text<150>("VELT Normalization: batch_size too large. Backprop cache size limits batch_size <= %zu.",
                              filter.max_batch_size).c_str());
  } else if (!training) {
    drop_cache(filter);
  } else if (!prepare_cache(filter, batch_size)) {
    return -1;
  }
  // Each image moves the statistics on, in order.
  const bool one_by_one = training && filter.type == filter_type::instance_normalization &&
                          (filter.layer.moving_mean_desc.data || filter.layer.moving_variance_desc.data);
  if (!one_by_one) {
    forward_pass(filter, call, training).run();
    return 0;
  }
  for (size_t sample = 0; sample < batch_size; ++sample) {
    const auto item = [&](const void* data, const VELTNDArrayDescriptor& image, size_t stride) {
      return static_cast<const std::byte*>(data) + sample * stride * element_bits(image.data_type) / 8;
    };
    const void* in = item(call.in, filter.layer.i_desc, call.in_stride);
    const void* out = item(call.out, filter.layer.o_desc, call.out_stride);
    forward_pass(filter, {1, in, 0, const_cast<void*>(out), 0}, training).run(sample);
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
    return refuse(text<150>("VELT Normalization Set State: Backprop cache too small, must be >= %zu fp32 to allow "
                            "max_batch_size >= 1", smallest).c_str());
  if (!filter.cache_is_client_owned) drop_cache(filter);
  filter.x_hat = static_cast<float*>(state.data);
  filter.inverse_variance = filter.x_hat + capacity * per_sample;
  filter.max_batch_size = capacity;
  filter.cache_is_client_owned = true;
  return 0;
}

}  // namespace velt
