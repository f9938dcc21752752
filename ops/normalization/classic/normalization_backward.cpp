#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/groups.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/normalization/classic/normalization_filter.h"

#include <optional>

namespace velt {
namespace {

// --- Gradients ------------------------------------------------------------------------------------------------

enum operand : size_t {
  out_delta_index,
  out_index,
  in_delta_index,
  x_hat_index,
  parameter_index,
  statistic_index,
  operand_count
};
using image_groups = norm_groups<operand_count>;
using group_chunk = image_groups::group_chunk;
using offsets = image_groups::offsets;

struct deltas {
  float_tensor out, in, beta, gamma;
  size_t out_stride, in_stride;
  bool accumulate;
};

// Computes the gradients of the input, beta and gamma, in fp32 and block by block. The gradient of the input is
//   ((g * (gamma * n) - sum(gamma * g)) - x * sum(gamma * g * x)) * k
// where g is the gradient before the activation, x the normalized input, n the number of elements in a group, and k = 1
// / (deviation * n).
//
// The sums of a group are computed before any of its gradients is written, because these may overwrite the gradient of
// the output.
class backward_pass {
 public:
  backward_pass(const normalization_filter& filter, const filter_call& call, const deltas& gradients)
      : filter_(filter), deltas_(gradients), out_(filter.layer.o_desc, call.out), gamma_(filter.layer.gamma_desc),
        kernels_(select_kernels_for_cpu(normalizations).gradients),
        images_(make_images_view(filter, make_contiguous(filter.layer.i_desc), call.batch_size, gradients.out_stride)),
        views_{images_, make_images_view(filter, filter.layer.o_desc, call.batch_size, call.out_stride),
               make_images_view(filter, make_contiguous(filter.layer.i_desc), call.batch_size, gradients.in_stride),
               make_index_view(images_, ~0u), make_index_view(images_, gamma_and_beta_dimensions(filter)),
               make_index_view(images_, ~normalized_dimensions(filter))} {}

  void compute_deltas() const {
    const uint32_t all_dimensions = (1u << norm_rank) - 1, normalized_axes = normalized_dimensions(filter_),
                   parameter_sum_axes = all_dimensions & ~gamma_and_beta_dimensions(filter_);
    if (deltas_.in && (deltas_.beta || deltas_.gamma) && filter_.type == filter_type::instance_normalization) {
      const image_groups channel_groups = make_groups(parameter_sum_axes);
      const size_t plane_size = filter_.layer.i_desc.size[0] * filter_.layer.i_desc.size[1];
      if (channel_groups.has_broadcast_statistics() && channel_groups.run_length() == plane_size &&
          plane_size <= float_tensor::buffer_size)
        return compute_plane_deltas(channel_groups);
    }
    if (!deltas_.in || normalized_axes != parameter_sum_axes) compute_parameter_deltas(make_groups(parameter_sum_axes));
    if (deltas_.in) compute_input_deltas(make_groups(normalized_axes), normalized_axes == parameter_sum_axes);
  }

 private:
  static VELTNDArrayDescriptor make_contiguous(VELTNDArrayDescriptor image) {
    image.stride[1] = image.size[0];
    image.stride[2] = image.size[0] * image.size[1];
    return image;
  }
  image_groups make_groups(uint32_t normalized_axes) const { return {views_, normalized_axes}; }
  size_t threads() const { return layer_thread_count(filter_.parameters); }

  // Splits a run of contiguous elements into blocks that fit into fp32 buffers. Calls visit_block(offsets, n,
  // first_element, gradient, x_hat) for each block. `first_element` is the index of the block's first element in the
  // run.
  template <class F> void for_each_fp32_block(const offsets& run_offset, size_t n, F&& visit_block) const {
    for (size_t first_element = 0, count; first_element < n; first_element += count) {
      count = std::min(n - first_element, float_tensor::buffer_size);
      offsets offset = run_offset;
      for (size_t i : {out_delta_index, out_index, in_delta_index, x_hat_index})
        offset[i] += static_cast<ptrdiff_t>(first_element);
      float_tensor::fp32_buffer out_delta, out, activation_delta;
      const float* gradient = deltas_.out.read_as_fp32(offset[out_delta_index], count, out_delta);
      if (filter_.layer.activation.function != 0) {
        apply_activation_backward(activation_,
                                  {.out = out_.read_as_fp32(offset[out_index], count, out),
                                   .out_delta = gradient,
                                   .in_delta = activation_delta},
                                  count);
        gradient = activation_delta;
      }
      visit_block(offset, count, first_element, gradient, filter_.x_hat + offset[x_hat_index]);
    }
  }

  struct group_sums {
    alignas(64) float gradient[image_groups::max_groups], gradient_times_x_hat[image_groups::max_groups];
  };

  // Computes two sums for each group of elements that are normalized together. Calls add_run(offsets, n, group) for
  // each run of contiguous elements, which adds the run to `sums`. If there are many runs, totals are kept in double
  // precision.
  template <class F>
  static void accumulate_group_sums(const image_groups& groups, const group_chunk& chunk, group_sums& sums,
                                    const F& add_run) {
    std::fill_n(sums.gradient, (chunk.group_count + 7) / 8 * 8, 0.0f);
    std::fill_n(sums.gradient_times_x_hat, (chunk.group_count + 7) / 8 * 8, 0.0f);
    const bool has_many_runs = chunk.runs.end > max_fp32_terms;
    double totals[2][image_groups::max_groups];
    std::optional<precise_sums> precise_gradients, precise_products;
    if (has_many_runs)
      precise_gradients.emplace(sums.gradient, chunk.group_count, totals[0]),
          precise_products.emplace(sums.gradient_times_x_hat, chunk.group_count, totals[1]);
    for_each_subrange(chunk.runs, has_many_runs ? 1024 : chunk.runs.end, [&](range runs) {
      groups.visit_runs({chunk.offset, chunk.group_count, runs}, add_run);
      if (has_many_runs) precise_gradients->add_sums_to_totals(), precise_products->add_sums_to_totals();
    });
    if (has_many_runs) precise_gradients->store_totals(), precise_products->store_totals();
  }

  // Computes two sums for each group: the sum of the gradients, and the sum of the gradients times the normalized
  // input. If gamma varies within groups, `multiplies_by_gamma` must be set, and each term is multiplied by its gamma.
  void sum_gradients(const image_groups& groups, const group_chunk& chunk, bool multiplies_by_gamma,
                     group_sums& sums) const {
    accumulate_group_sums(groups, chunk, sums, [&](const offsets& run_offset, size_t n, size_t group) {
      for_each_fp32_block(
          run_offset, n,
          [&](const offsets&, size_t count, size_t first_element, const float* gradient, const float* x_hat) {
            if (!groups.has_broadcast_statistics())
              return kernels_.accumulate_gradients(sums.gradient + first_element,
                                                   sums.gradient_times_x_hat + first_element, gradient, x_hat, count);
            float_tensor::fp32_buffer buffer;
            const normalization_operand gamma = multiplies_by_gamma
                                                    ? load_gamma(groups, run_offset, first_element, count, buffer)
                                                    : normalization_operand{};
            const auto [gradient_sum, product_sum] = kernels_.sum_gradients(gradient, x_hat, gamma, count);
            sums.gradient[group] += gradient_sum;
            sums.gradient_times_x_hat[group] += product_sum;
          });
    });
  }

  normalization_operand load_gamma(const image_groups& groups, const offsets& run_offset, size_t first_element,
                                   size_t n, float_tensor::fp32_buffer& buffer) const {
    if (!gamma_) return {};
    const bool is_broadcast = groups.is_broadcast(parameter_index);
    return {
        gamma_.read_as_fp32(run_offset[parameter_index] + (is_broadcast ? 0 : static_cast<ptrdiff_t>(first_element)),
                            is_broadcast ? 1 : n, buffer),
        is_broadcast};
  }

  // Writes the gradients of beta and gamma for a chunk of groups. Each group belongs to one element of these
  // parameters, and adjacent groups belong to adjacent elements.
  void write_parameter_deltas(const group_chunk& chunk, const group_sums& sums) const {
    const ptrdiff_t index = chunk.offset[parameter_index];
    if (deltas_.beta) deltas_.beta.write_fp32(index, chunk.group_count, sums.gradient);
    if (deltas_.gamma) deltas_.gamma.write_fp32(index, chunk.group_count, sums.gradient_times_x_hat);
  }

  void compute_parameter_deltas(const image_groups& groups) const {
    if (!deltas_.beta && !deltas_.gamma) return;
    groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      sum_gradients(groups, chunk, false, sums);
      write_parameter_deltas(chunk, sums);
    });
  }

  void compute_input_deltas(const image_groups& groups, bool writes_parameter_deltas) const {
    // Whether gamma varies among the elements that are normalized together. It doesn't if these groups have a single
    // element.
    const bool gamma_varies = groups.has_broadcast_statistics() && (filter_.type == filter_type::layer_normalization ||
                                                                    filter_.type == filter_type::group_normalization);
    const auto group_size = static_cast<float>(groups.group_size());
    groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      sum_gradients(groups, chunk, gamma_varies, sums);
      if (writes_parameter_deltas) write_parameter_deltas(chunk, sums);
      alignas(64) float gradient_scales[image_groups::max_groups];
      for (size_t i = 0; i < chunk.group_count; ++i) {
        const offsets group_offset = groups.group_offsets(chunk, i);
        gradient_scales[i] = filter_.inverse_variance[group_offset[statistic_index]];
        if (gamma_varies || !gamma_) continue;
        const float gamma = gamma_.read_as_fp32(group_offset[parameter_index]);
        sums.gradient[i] *= gamma;
        sums.gradient_times_x_hat[i] *= gamma;
      }
      groups.visit_runs(chunk, [&](const offsets& run_offset, size_t n, size_t group) {
        for_each_fp32_block(
            run_offset, n,
            [&](const offsets& offset, size_t count, size_t first_element, const float* gradient, const float* x_hat) {
              const bool is_broadcast = groups.has_broadcast_statistics();
              const size_t sum_index = is_broadcast ? group : first_element;
              float_tensor::fp32_buffer gamma;
              write_input_deltas(offset,
                                 {nullptr,
                                  gradient,
                                  x_hat,
                                  load_gamma(groups, run_offset, first_element, count, gamma),
                                  {sums.gradient + sum_index, is_broadcast},
                                  {sums.gradient_times_x_hat + sum_index, is_broadcast},
                                  {gradient_scales + sum_index, is_broadcast},
                                  {}},
                                 group_size, count);
            });
      });
    });
  }

  // Computes all gradients of an instance normalization with small images in a single pass. The sums over each image
  // are used for the gradient of the input. They are also added to the sums of their channel, which are the gradients
  // of gamma and beta.
  void compute_plane_deltas(const image_groups& channel_groups) const {
    channel_groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      accumulate_group_sums(channel_groups, chunk, sums, [&](const offsets& run_offset, size_t n, size_t channel) {
        for_each_fp32_block(run_offset, n,
                            [&](const offsets& offset, size_t, size_t, const float* gradient, const float* x_hat) {
                              const auto [gradient_sum, product_sum] = kernels_.sum_gradients(gradient, x_hat, {}, n);
                              sums.gradient[channel] += gradient_sum;
                              sums.gradient_times_x_hat[channel] += product_sum;
                              const float gamma = gamma_ ? gamma_.read_as_fp32(offset[parameter_index]) : 1;
                              // adding 0 converts -0 to 0, as in sums over several runs
                              const float scaled_sums[] = {(0 + gradient_sum) * gamma, (0 + product_sum) * gamma};
                              write_input_deltas(offset,
                                                 {nullptr,
                                                  gradient,
                                                  x_hat,
                                                  {&gamma},
                                                  {&scaled_sums[0]},
                                                  {&scaled_sums[1]},
                                                  {filter_.inverse_variance + offset[statistic_index]},
                                                  {}},
                                                 static_cast<float>(n), n);
                            });
      });
      write_parameter_deltas(chunk, sums);
    });
  }

  // Writes the gradient of the input for `n` elements, or adds to the old gradient if the caller accumulates. Callers
  // needn't set the fields `out` and `addend` of `args`.
  void write_input_deltas(const offsets& offset, input_delta_args args, float group_size, size_t n) const {
    float_tensor::fp32_buffer old_values, new_values;
    args.out = deltas_.in.result_buffer(offset[in_delta_index], new_values);
    if (deltas_.accumulate) args.addend = {deltas_.in.read_as_fp32(offset[in_delta_index], n, old_values), false};
    kernels_.compute_input_delta(args, group_size, n);
    deltas_.in.write_fp32(offset[in_delta_index], n, args.out);
  }

  const normalization_filter& filter_;
  const VELTActivation activation_ = with_rounded_bounds(filter_.layer.activation, filter_.layer.o_desc);
  const deltas& deltas_;
  const float_tensor out_, gamma_;
  const gradient_kernels& kernels_;
  const view images_;
  const std::array<view, operand_count> views_;
};

// --- Arguments --------------------------------------------------------------------------------------------------

template <class... T> int report_backward_failure(format_for<T...> reason, T... values) {
  return report_failure("VELT Normalization Apply Backward: %s", reason.to_text(values...).c_str());
}

// The tensor for the gradient of beta or gamma, with texts for error messages.
struct parameter_delta {
  const char* name;
  const VELTNDArrayDescriptor* delta;
  const VELTNDArrayDescriptor& parameter;
  const char* shape_message;
};

int check_delta_is_requested(const parameter_delta& gradient) {
  if (gradient.delta || !gradient.parameter.data) return 0;
  return report_backward_failure(
      "Normalization %s delta pointer is NULL. backward computation of all active parameters must be "
      "done in a single function call.",
      gradient.name);
}

int check_parameter_delta(const normalization_filter& filter, const parameter_delta& gradient) {
  if (!gradient.delta) return 0;
  if (!gradient.delta->data)
    return report_backward_failure("cannot compute %s delta because %s delta data pointer is NULL", gradient.name,
                                   gradient.name);
  if (is_accumulated_gradient(gradient.delta))
    return report_backward_failure("VELTNDArrayFlagBackpropAccumulate is no supported for %s_delta.", gradient.name);
  VELTNDArrayDescriptor delta = ndarray_with_strides(*gradient.delta);
  if (gradient.parameter.data && !ndarray_shapes_compatible(delta, gradient.parameter))
    return report_backward_failure("%s delta and %s must have the same sizes and strides", gradient.name,
                                   gradient.name);
  if (filter.type == filter_type::layer_normalization) {
    if (ndarray_matches_shape_up_to_axis(delta, filter.layer.i_desc, filter.layer.normalization_axis)) return 0;
    return report_failure(gradient.shape_message);
  }
  if (element_count_if_packed(delta) == filter.channels()) return 0;
  return report_backward_failure("%s delta should be contiguous and same size as number of input channels",
                                 gradient.name);
}

// Returns 0 if a gradient is contiguous and has the sizes of its image. Otherwise logs an error and returns -1.
int check_image_delta(const normalization_filter& filter, const VELTNDArrayDescriptor& delta,
                      const VELTNDArrayDescriptor& image, const char* sizes_message,
                      const char* not_contiguous_message) {
  const VELTNDArrayDescriptor with_strides = ndarray_with_strides(delta);
  if (!ndarray_sizes_match(with_strides, image)) return report_backward_failure(sizes_message);
  return element_count_if_packed(with_strides) == filter.sample_count() ? 0
                                                                     : report_backward_failure(not_contiguous_message);
}

int check_arguments(const normalization_filter& filter, const filter_call& call, const filter_gradients& gradients,
                    const parameter_delta& beta, const parameter_delta& gamma) {
  if (check_delta_is_requested(beta) != 0 || check_delta_is_requested(gamma) != 0) return -1;
  if (!filter.x_hat || !filter.inverse_variance)
    return report_backward_failure(
        "make sure to run normalization forward with training flag enabled before running normalization "
        "backward");
  if (call.batch_size > filter.max_batch_size)
    return report_backward_failure(
        "batch_size is larger than that of the last forward call with training flag enabled");
  if (filter.layer.activation.function != 0) {
    if (!call.out) return report_backward_failure("cannot compute activation backward, output is NULL");
    if (activation_backward_needs_input(filter.layer.activation, false))
      return report_backward_failure(
          "Fusion of normalization with activation is unsupported for given activation function");
  }
  if (gradients.in_delta) {
    if (!gradients.in_delta->data)
      return report_backward_failure("cannot compute input delta because input delta data pointer is NULL");
    if (check_image_delta(filter, *gradients.in_delta, filter.layer.i_desc,
                          "Error normalization input delta and input must have the same sizes",
                          "in delta should be contiguous and same size as input size") != 0)
      return -1;
  }
  if (check_parameter_delta(filter, beta) != 0 || check_parameter_delta(filter, gamma) != 0) return -1;
  if (!gradients.out_delta || !gradients.out_delta->data) return report_backward_failure("out delta data is NULL");
  for (const VELTNDArrayDescriptor* delta : {gradients.in_delta, gradients.out_delta, beta.delta, gamma.delta})
    if (delta && !dispatch_by_type(delta->data_type, [](auto) {}))
      return report_backward_failure("the data type of a delta isn't supported");
  return check_image_delta(filter, *gradients.out_delta, filter.layer.o_desc,
                           "Error Normalization output delta and output must have the same sizes",
                           "out delta should be contiguous and same size as input size");
}

float_tensor make_float_tensor(const VELTNDArrayDescriptor* delta) {
  return delta ? float_tensor(ndarray_with_strides(*delta)) : float_tensor();
}

}  // namespace

int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& gradients,
                                              const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta) {
  if (call.batch_size == 0 || (!gradients.in_delta && !beta_delta && !gamma_delta)) return 0;
  const parameter_delta beta{"beta", beta_delta, filter.layer.beta_desc,
                             "VELT Normalization Apply Backward: Error beta_delta descriptor must match the shape of "
                             "input up to the normalizaton axis"},
      gamma{"gamma", gamma_delta, filter.layer.gamma_desc,
            "VELT Layer Normalization: Error gamma_delta descriptor must match the shape of input up to the "
            "normalizaton axis"};
  if (check_arguments(filter, call, gradients, beta, gamma) != 0) return -1;
  const deltas float_gradients{make_float_tensor(gradients.out_delta),
                               make_float_tensor(gradients.in_delta),
                               make_float_tensor(beta_delta),
                               make_float_tensor(gamma_delta),
                               gradients.out_delta_stride,
                               gradients.in_delta_stride,
                               is_accumulated_gradient(gradients.in_delta)};
  backward_pass(filter, call, float_gradients).compute_deltas();
  return 0;
}

}  // namespace velt
