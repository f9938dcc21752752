#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/groups.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/normalization/classic/normalization_filter.h"

namespace velt {
namespace {

// --- Gradients ------------------------------------------------------------------------------------------------

// The operands of the loop nests. `parameter_index` is for gamma and beta, and `statistic_index` for the cached 1 /
// (deviation * n).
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
  float_tensor out, in, beta, gamma;           // tensors without data aren't computed
  size_t out_stride, in_stride;                // of the images in the batch
  bool accumulate;                             // whether the gradient of the input is added to its old values
};

// A part of a run of contiguous elements, converted to fp32.
struct gradient_block {
  const offsets& run_offset;                   // of the run in each operand
  size_t first_element, n;                     // the elements in the run that belong to the block
  const float *gradient, *x_hat;               // the gradient before the activation, and the normalized input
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
               make_index_view(images_, all_dimensions), make_index_view(images_, gamma_and_beta_dimensions(filter)),
               make_index_view(images_, ~normalized_dimensions(filter))} {}

  // Computes all gradients that the caller asks for. They need sums of the same terms along different dimensions: the
  // gradient of the input along those that are normalized, and the gradients of gamma and beta along those in which
  // gamma and beta are constant.
  void compute_deltas() const {
    const uint32_t normalized_axes = normalized_dimensions(filter_);
    const uint32_t parameter_sum_axes = all_dimensions & ~gamma_and_beta_dimensions(filter_);
    const bool needs_parameter_deltas = deltas_.beta || deltas_.gamma;
    if (!deltas_.in) {
      if (needs_parameter_deltas) compute_parameter_deltas(make_groups(parameter_sum_axes));
      return;
    }
    // Small images only need one pass for all gradients.
    if (needs_parameter_deltas && filter_.type == filter_type::instance_normalization) {
      const image_groups channel_groups = make_groups(parameter_sum_axes);
      if (are_runs_small_planes(channel_groups)) return compute_plane_deltas(channel_groups);
    }
    // If the same elements are summed for the input as for gamma and beta, the sums are only computed once. Then
    // `compute_input_deltas` also writes the gradients of gamma and beta, but only those that the caller asks for.
    const bool shares_sums = normalized_axes == parameter_sum_axes;
    // The gradient of the input comes last, since it may overwrite that of the output.
    if (needs_parameter_deltas && !shares_sums) compute_parameter_deltas(make_groups(parameter_sum_axes));
    compute_input_deltas(make_groups(normalized_axes), shares_sums);
  }

 private:
  static constexpr uint32_t all_dimensions = (1u << norm_rank) - 1;

  static VELTNDArrayDescriptor make_contiguous(VELTNDArrayDescriptor image) {
    image.stride[1] = image.size[0];
    image.stride[2] = image.size[0] * image.size[1];
    return image;
  }
  image_groups make_groups(uint32_t normalized_axes) const { return {views_, normalized_axes}; }
  size_t threads() const { return layer_thread_count(filter_.parameters); }

  // Whether each run is a whole channel of an image, and fits into an fp32 buffer.
  bool are_runs_small_planes(const image_groups& groups) const {
    const size_t plane_size = filter_.layer.i_desc.size[0] * filter_.layer.i_desc.size[1];
    return groups.has_broadcast_statistics() && groups.run_length() == plane_size &&
           plane_size <= float_tensor::buffer_size;
  }

  // Splits a run of contiguous elements into blocks that fit into fp32 buffers. Calls visit_block(gradient_block) for
  // each block. Always inlined, because gradients of small images would take up to 15 % longer with a call for each
  // run.
  template <class F>
  [[gnu::always_inline]] void for_each_fp32_block(const offsets& run_offset, size_t n, F&& visit_block) const {
    size_t first_element = 0;
    while (first_element < n) {
      const size_t count = std::min(n - first_element, float_tensor::buffer_size);
      const auto get_offset = [&](operand i) { return run_offset[i] + static_cast<ptrdiff_t>(first_element); };
      float_tensor::fp32_buffer out_delta, out, activation_delta;
      const float* gradient = deltas_.out.read_as_fp32(get_offset(out_delta_index), count, out_delta);
      if (filter_.layer.activation.function != 0) {
        apply_activation_backward(activation_,
                                  {.out = out_.read_as_fp32(get_offset(out_index), count, out),
                                   .out_delta = gradient,
                                   .in_delta = activation_delta},
                                  count);
        gradient = activation_delta;
      }
      visit_block(gradient_block{.run_offset = run_offset,
                                 .first_element = first_element,
                                 .n = count,
                                 .gradient = gradient,
                                 .x_hat = filter_.x_hat + get_offset(x_hat_index)});
      first_element += count;
    }
  }

  // Calls visit_block(gradient_block, group) for each run of a chunk, or for each part of a run that doesn't fit into
  // an fp32 buffer. Always inlined, because gradients of vectors would otherwise take up to 8 % longer.
  template <class F>
  [[gnu::always_inline]] void visit_blocks(const image_groups& groups, const group_chunk& chunk,
                                           const F& visit_block) const {
    const size_t runs_per_buffer = count_runs_per_buffer(groups, chunk.group_count);
    if (runs_per_buffer > 1) return visit_short_runs(groups, chunk, runs_per_buffer, visit_block);
    groups.visit_runs(chunk, [&](const offsets& run_offset, size_t n, size_t group) {
      for_each_fp32_block(run_offset, n, [&](const gradient_block& block) { visit_block(block, group); });
    });
  }

  // Returns how many runs `visit_blocks` should read together: as many as fit into an fp32 buffer, or 1 if the runs of
  // successive groups aren't adjacent in memory. The runs of small images are adjacent: each is a channel. Without an
  // activation, this only saves time for several runs. Not inlined, because small layer normalizations would otherwise
  // take up to 25 % longer.
  [[gnu::noinline]] size_t count_runs_per_buffer(const image_groups& groups, size_t group_count) const {
    constexpr size_t min_runs_without_activation = 8;
    const bool has_activation = filter_.layer.activation.function != 0;
    const bool has_enough_runs = has_activation || group_count >= min_runs_without_activation;
    if (!groups.has_broadcast_statistics() || !has_enough_runs) return 1;
    const size_t n = groups.run_length();
    const auto is_adjacent = [&](operand i) { return groups.group_stride(i) == static_cast<ptrdiff_t>(n); };
    const bool are_runs_adjacent = is_adjacent(out_delta_index) && is_adjacent(out_index) && is_adjacent(x_hat_index);
    return are_runs_adjacent ? float_tensor::buffer_size / n : 1;
  }

  // Does the same as `visit_blocks`, but computes the gradients before the activation for several adjacent runs at a
  // time. Small images would take twice as long with a call for each run.
  template <class F>
  [[gnu::noinline]] void visit_short_runs(const image_groups& groups, const group_chunk& chunk, size_t runs_per_buffer,
                                          const F& visit_block) const {
    groups.visit_run_batches(chunk, [&](offsets offset, const offsets& stride, size_t n, size_t run_count) {
      for (size_t first_run = 0; first_run < run_count; first_run += runs_per_buffer) {
        const size_t buffered_runs = std::min(runs_per_buffer, run_count - first_run);
        // The runs fit into a buffer, so they are a single block.
        for_each_fp32_block(offset, buffered_runs * n, [&](const gradient_block& runs) {
          for (size_t i = 0; i < buffered_runs; ++i) {
            const gradient_block run = {.run_offset = offset,
                                        .first_element = 0,
                                        .n = n,
                                        .gradient = runs.gradient + i * n,
                                        .x_hat = runs.x_hat + i * n};
            visit_block(run, first_run + i);
            for (size_t k = 0; k < operand_count; ++k) offset[k] += stride[k];
          }
        });
      }
    });
  }

  // Two sums for each group of elements that are normalized together.
  struct group_sums {
    alignas(64) float gradient[image_groups::max_groups], gradient_times_x_hat[image_groups::max_groups];

    void add(size_t group, gradient_sums block_sums) {
      gradient[group] += block_sums.dy;
      gradient_times_x_hat[group] += block_sums.dy_x_hat;
    }
  };

  // Computes two sums for each group of elements that are normalized together. Calls add_block(gradient_block, group)
  // for each run of contiguous elements or its parts (see `visit_blocks`), which adds the block to `sums`. An fp32 sum
  // of very many runs would be imprecise, so the sums of 1024 runs at a time are then added to totals in double
  // precision. `chunk` has the groups that one thread processes, and the range of their runs: group i has as many runs
  // as group 0.
  template <class F>
  void accumulate_group_sums(const image_groups& groups, const group_chunk& chunk, group_sums& sums,
                             const F& add_block) const {
    const size_t padded_group_count = (chunk.group_count + 7) / 8 * 8;           // kernels update blocks of 8 sums
    std::fill_n(sums.gradient, padded_group_count, 0.0f);
    std::fill_n(sums.gradient_times_x_hat, padded_group_count, 0.0f);
    const auto add_runs = [&](range runs) {
      visit_blocks(groups, {.offset = chunk.offset, .group_count = chunk.group_count, .runs = runs}, add_block);
    };
    if (chunk.runs.end <= max_fp32_terms) return add_runs(chunk.runs);

    constexpr size_t runs_per_partial_sum = 1024;
    double gradient_totals[image_groups::max_groups], product_totals[image_groups::max_groups];
    const precise_sums precise_gradients(sums.gradient, chunk.group_count, gradient_totals);
    const precise_sums precise_products(sums.gradient_times_x_hat, chunk.group_count, product_totals);
    for_each_subrange(chunk.runs, runs_per_partial_sum, [&](range runs) {
      add_runs(runs);
      precise_gradients.add_sums_to_totals();
      precise_products.add_sums_to_totals();
    });
    precise_gradients.store_totals();
    precise_products.store_totals();
  }

  // Computes two sums for each group of elements that are normalized together: the sum of the gradients, and the sum of
  // the gradients times the normalized input (`x_hat`). If gamma varies within groups, `multiplies_by_gamma` must be
  // set, and each term is multiplied by its gamma.
  void sum_gradients(const image_groups& groups, const group_chunk& chunk, bool multiplies_by_gamma,
                     group_sums& sums) const {
    accumulate_group_sums(groups, chunk, sums, [&](const gradient_block& block, size_t group) {
      add_block(groups, block, group, multiplies_by_gamma, sums);
    });
  }

  // Adds the gradients of a block to the sums. The memory layout decides to which. If the elements of a group are
  // contiguous, the block belongs to a single group, and all its elements have the same mean and variance
  // (`has_broadcast_statistics`). Otherwise, groups are columns: the block is a part of a row, which has one element of
  // each group.
  void add_block(const image_groups& groups, const gradient_block& block, size_t group, bool multiplies_by_gamma,
                 group_sums& sums) const {
    if (!groups.has_broadcast_statistics()) {
      kernels_.accumulate_gradients(sums.gradient + block.first_element,
                                    sums.gradient_times_x_hat + block.first_element, block.gradient, block.x_hat,
                                    block.n);
      return;
    }
    float_tensor::fp32_buffer buffer;
    const normalization_operand gamma =
        multiplies_by_gamma ? load_gamma(groups, block, buffer) : normalization_operand{};
    sums.add(group, kernels_.sum_gradients(block.gradient, block.x_hat, gamma, block.n));
  }

  // Returns gamma for a block, or an operand without data if the layer has none.
  normalization_operand load_gamma(const image_groups& groups, const gradient_block& block,
                                   float_tensor::fp32_buffer& buffer) const {
    if (!gamma_) return {};
    const bool is_broadcast = groups.is_broadcast(parameter_index);
    const size_t first_element = is_broadcast ? 0 : block.first_element;
    const size_t element_count = is_broadcast ? 1 : block.n;
    const ptrdiff_t offset = block.run_offset[parameter_index] + static_cast<ptrdiff_t>(first_element);
    return {.data = gamma_.read_as_fp32(offset, element_count, buffer), .is_broadcast = is_broadcast};
  }

  // Writes the gradients of beta and gamma for a chunk of groups. Each group belongs to one element of these
  // parameters, and adjacent groups belong to adjacent elements.
  void write_parameter_deltas(const group_chunk& chunk, const group_sums& sums) const {
    const ptrdiff_t index = chunk.offset[parameter_index];
    if (deltas_.beta) deltas_.beta.write_fp32(index, chunk.group_count, sums.gradient);
    if (deltas_.gamma) deltas_.gamma.write_fp32(index, chunk.group_count, sums.gradient_times_x_hat);
  }

  void compute_parameter_deltas(const image_groups& groups) const {
    constexpr bool multiplies_by_gamma = false;
    groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      sum_gradients(groups, chunk, multiplies_by_gamma, sums);
      write_parameter_deltas(chunk, sums);
    });
  }

  // Computes the gradient of the input. It depends on two sums for each group of elements that are normalized together.
  // If `writes_parameter_deltas` is set, the same sums are also the gradients of beta and gamma. Those don't depend on
  // gamma, so they are written before the sums are multiplied by it.
  void compute_input_deltas(const image_groups& groups, bool writes_parameter_deltas) const {
    // Whether gamma varies among the elements of a group, which are normalized together. It only can in layer and group
    // normalizations. Without broadcast statistics, their groups have a single element each, so gamma doesn't vary.
    const bool gamma_varies = groups.has_broadcast_statistics() && (filter_.type == filter_type::layer_normalization ||
                                                                    filter_.type == filter_type::group_normalization);
    groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      sum_gradients(groups, chunk, gamma_varies, sums);
      if (writes_parameter_deltas) write_parameter_deltas(chunk, sums);
      if (!gamma_varies && gamma_) multiply_by_gamma(groups, chunk, sums);
      write_chunk_input_deltas(groups, chunk, sums);
    });
  }

  // Multiplies the sums by gamma, which has a single value for each group.
  void multiply_by_gamma(const image_groups& groups, const group_chunk& chunk, group_sums& sums) const {
    const ptrdiff_t first_gamma = chunk.offset[parameter_index], gamma_stride = groups.group_stride(parameter_index);
    for (size_t i = 0; i < chunk.group_count; ++i) {
      const float gamma = gamma_.read_as_fp32(first_gamma + static_cast<ptrdiff_t>(i) * gamma_stride);
      sums.gradient[i] *= gamma;
      sums.gradient_times_x_hat[i] *= gamma;
    }
  }

  // Writes the gradient of the input for a chunk of groups. A group consists of the elements that are normalized
  // together, and `sums` has two sums for each group, which include gamma. `inverse_variance` is the cache of the
  // forward call, with 1 / (deviation * group size) for each group.
  void write_chunk_input_deltas(const image_groups& groups, const group_chunk& chunk, const group_sums& sums) const {
    alignas(64) float gradient_scales[image_groups::max_groups];   // 1 / (deviation * group size)
    const float* const first_scale = filter_.inverse_variance + chunk.offset[statistic_index];
    const ptrdiff_t scale_stride = groups.group_stride(statistic_index);
    for (size_t i = 0; i < chunk.group_count; ++i)
      gradient_scales[i] = first_scale[static_cast<ptrdiff_t>(i) * scale_stride];
    const auto group_size = static_cast<float>(groups.group_size());
    const bool is_broadcast = groups.has_broadcast_statistics();
    const auto write_block = [&](const gradient_block& block, size_t group) {
      // If sums aren't broadcast, the run has one element of each group, so element i of the run belongs to sum i.
      const size_t first_sum = is_broadcast ? group : block.first_element;
      float_tensor::fp32_buffer gamma_buffer;
      input_delta_args args = {
          .dy = block.gradient,
          .x_hat = block.x_hat,
          .gamma = load_gamma(groups, block, gamma_buffer),
          .dy_sum = {.data = sums.gradient + first_sum, .is_broadcast = is_broadcast},
          .dy_x_hat_sum = {.data = sums.gradient_times_x_hat + first_sum, .is_broadcast = is_broadcast},
          .inv_std_over_size = {.data = gradient_scales + first_sum, .is_broadcast = is_broadcast}};
      write_input_deltas(block, args, group_size);
    };
    visit_blocks(groups, chunk, write_block);
  }

  // Computes all gradients of an instance normalization with small images in a single pass. The sums over each image
  // are used for the gradient of the input. They are also added to the sums of their channel, which are the gradients
  // of gamma and beta. Each run must be a whole channel of an image that fits into one block (`are_runs_small_planes`).
  void compute_plane_deltas(const image_groups& channel_groups) const {
    channel_groups.for_each_group_chunk(threads(), [&](const group_chunk& chunk) {
      group_sums sums;
      accumulate_group_sums(channel_groups, chunk, sums, [&](const gradient_block& plane, size_t channel) {
        static constexpr normalization_operand no_gamma;
        const gradient_sums plane_sums = kernels_.sum_gradients(plane.gradient, plane.x_hat, no_gamma, plane.n);
        sums.add(channel, plane_sums);
        write_plane_input_deltas(plane, plane_sums);
      });
      write_parameter_deltas(chunk, sums);
    });
  }
  // Writes the gradient of the input for a plane, which is one channel of an image. `inverse_variance` contains
  // 1 / (deviation * plane size).
  void write_plane_input_deltas(const gradient_block& plane, gradient_sums plane_sums) const {
    const float gamma = gamma_ ? gamma_.read_as_fp32(plane.run_offset[parameter_index]) : 1;
    // adding 0 converts -0 to 0, as in sums over several runs
    const float dy_sum = (0 + plane_sums.dy) * gamma;
    const float dy_x_hat_sum = (0 + plane_sums.dy_x_hat) * gamma;
    input_delta_args args = {
        .dy = plane.gradient,
        .x_hat = plane.x_hat,
        .gamma = {.data = &gamma},
        .dy_sum = {.data = &dy_sum},
        .dy_x_hat_sum = {.data = &dy_x_hat_sum},
        .inv_std_over_size = {.data = filter_.inverse_variance + plane.run_offset[statistic_index]}};
    write_input_deltas(plane, args, static_cast<float>(plane.n));
  }

  // Writes the gradient of the input for a block, or adds to the old gradient if the caller accumulates. Sets the
  // fields `out` and `addend` of `args`.
  void write_input_deltas(const gradient_block& block, input_delta_args& args, float group_size) const {
    const ptrdiff_t offset = block.run_offset[in_delta_index] + static_cast<ptrdiff_t>(block.first_element);
    float_tensor::fp32_buffer old_values, new_values;
    args.out = deltas_.in.result_buffer(offset, new_values);
    if (deltas_.accumulate)
      args.addend = {.data = deltas_.in.read_as_fp32(offset, block.n, old_values), .is_broadcast = false};
    kernels_.compute_input_delta(args, group_size, block.n);
    deltas_.in.write_fp32(offset, block.n, args.out);
  }

  const normalization_filter& filter_;
  const VELTActivation activation_ = with_rounded_bounds(filter_.layer.activation, filter_.layer.o_desc);
  const deltas& deltas_;
  const float_tensor out_, gamma_;
  const gradient_kernels& kernels_;
  const view images_;
  const std::array<view, operand_count> views_;                                // in the order of `operand`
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

// Checks the tensor for the gradient of beta or gamma. It needs the shape of this parameter: that of the normalized
// dimensions in a layer normalization, and one value for each channel otherwise. Returns 0, or -1 after logging an
// error.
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
  const bool is_contiguous = element_count_if_packed(with_strides) == filter.sample_count();
  return is_contiguous ? 0 : report_backward_failure(not_contiguous_message);
}

// Returns 0 if the gradient of the activation can be computed from its output.
int check_activation(const normalization_filter& filter, const filter_call& call) {
  if (filter.layer.activation.function == 0) return 0;
  if (!call.out) return report_backward_failure("cannot compute activation backward, output is NULL");
  constexpr bool needs_alpha_delta = false;
  if (activation_backward_needs_input(filter.layer.activation, needs_alpha_delta))
    return report_backward_failure(
        "Fusion of normalization with activation is unsupported for given activation function");
  return 0;
}

int check_input_delta(const normalization_filter& filter, const VELTNDArrayDescriptor* delta) {
  if (!delta) return 0;
  if (!delta->data)
    return report_backward_failure("cannot compute input delta because input delta data pointer is NULL");
  return check_image_delta(filter, *delta, filter.layer.i_desc,
                           "Error normalization input delta and input must have the same sizes",
                           "in delta should be contiguous and same size as input size");
}

// Returns 0 if all arguments of a backward call are valid. Otherwise logs an error and returns -1. Keep the order of
// the checks: callers rely on which error is reported first.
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
  if (check_activation(filter, call) != 0 || check_input_delta(filter, gradients.in_delta) != 0) return -1;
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
  const bool needs_gradients = gradients.in_delta || beta_delta || gamma_delta;
  if (call.batch_size == 0 || !needs_gradients) return 0;
  const parameter_delta beta = {
      .name = "beta",
      .delta = beta_delta,
      .parameter = filter.layer.beta_desc,
      .shape_message = "VELT Normalization Apply Backward: Error beta_delta descriptor must match the shape of "
                       "input up to the normalizaton axis"};
  const parameter_delta gamma = {
      .name = "gamma",
      .delta = gamma_delta,
      .parameter = filter.layer.gamma_desc,
      .shape_message = "VELT Layer Normalization: Error gamma_delta descriptor must match the shape of input up to the "
                       "normalizaton axis"};
  if (check_arguments(filter, call, gradients, beta, gamma) != 0) return -1;
  const deltas float_gradients = {.out = make_float_tensor(gradients.out_delta),
                                  .in = make_float_tensor(gradients.in_delta),
                                  .beta = make_float_tensor(beta_delta),
                                  .gamma = make_float_tensor(gamma_delta),
                                  .out_stride = gradients.out_delta_stride,
                                  .in_stride = gradients.in_delta_stride,
                                  // `check_arguments` rejects this flag for beta and gamma
                                  .accumulate = is_accumulated_gradient(gradients.in_delta)};
  backward_pass(filter, call, float_gradients).compute_deltas();
  return 0;
}

}  // namespace velt
