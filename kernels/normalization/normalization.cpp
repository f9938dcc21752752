#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/data_movement/streaming.h"
#include "kernels/normalization/input_elements.h"
#include "kernels/normalization/layer.h"

#include <limits>

namespace velt {
namespace {

template <class T> T* offset_ptr(T* data, ptrdiff_t elements, size_t element_size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(element_size) : nullptr;
}

// Returns the upper bound of an activation that clamps to [0, bound], or 0 for all other activations.
float find_clamp_bound(const VELTActivation& activation) {
  switch (activation.function) {
    case VELTActivationFunctionReLU: return std::numeric_limits<float>::infinity();
    case VELTActivationFunctionReLU6: return 6;
    default: return 0;
  }
}

constinit const normalization_layer no_layer;
using group_chunk = normalized_groups::group_chunk;

// Writes the results of runs whose statistics are known: normalizes, applies the activation, and adds the addend.
class result_writer {
 public:
  // `statistics_match_operand_type` tells whether the statistics have the type of the other operands. If so, kernels
  // also apply activations that clamp, since this is faster for images with thousands of small planes. Otherwise, the
  // statistics are fp32.
  result_writer(const normalization& settings, const normalization_data& data, size_t element_count,
                normalize_runs_kernel kernel, bool statistics_match_operand_type,
                const normalization_layer& layer = no_layer)
      : activation_(settings.activation), type_(settings.type), element_size_(element_bytes(settings.type)),
        statistic_size_(statistics_match_operand_type ? element_size_ : sizeof(float)),
        upper_bound_(statistics_match_operand_type && !data[norm_addend] ? find_clamp_bound(settings.activation) : 0),
        kernel_(kernel), data_(data),
        is_streaming_(settings.threads != 1 && data[norm_out] != data[norm_x] && data[norm_out] != data[norm_addend] &&
                      exceeds_caches(element_count * element_size_, 0)),
        stream_kernel_(select_kernels_for_cpu(stream_bytes)), layer_(layer),
        needs_conversion_(layer.needs_conversion()) {
    if (upper_bound_ > 0) activation_ = {};
  }

  // Writes `run_count` runs of n elements. `stride` has the stride of the runs in each operand except the statistics,
  // which have their own `run_stride`.
  template <class Offsets, class IsBroadcast>
  void write_runs(Offsets offset, const Offsets& stride, const IsBroadcast& is_broadcast, normalization_operand mean,
                  normalization_operand inv_std, size_t n, size_t run_count) const {
    const auto make_operand = [&](size_t i) {
      return normalization_operand{offset_ptr(data_[i], offset[i], element_size_), is_broadcast(i), stride[i]};
    };
    const size_t runs_per_call = is_finished_by_kernel(n) ? run_count
                                 : needs_conversion_  ? runs_per_conversion(stride, n)
                                                          : 1;
    for (size_t count; run_count != 0; run_count -= count) {
      count = std::min(run_count, runs_per_call);
      normalize_runs_args args{
          offset_ptr(data_[norm_out], offset[norm_out], element_size_), make_operand(norm_x).data, mean, inv_std,
          make_operand(norm_gamma), make_operand(norm_beta), make_operand(norm_addend), upper_bound_, count,
          stride[norm_out], stride[norm_x], offset_ptr(data_[norm_x_hat], offset[norm_x_hat], element_size_),
          stride[norm_x_hat]};
      needs_conversion_ ? write_converted(offset, stride, is_broadcast, args, n) : write_unconverted(args, n);
      const auto written = static_cast<ptrdiff_t>(count);
      for (size_t i = 0; i < offset.size(); ++i) offset[i] += written * stride[i];
      for (normalization_operand* statistic : {&mean, &inv_std})
        statistic->data = offset_ptr(statistic->data, written * statistic->run_stride, statistic_size_);
    }
  }
  // Writes a run whose elements need no conversion. Supports several runs only if `is_finished_by_kernel` returns true.
  void write_unconverted(const normalize_runs_args& args, size_t n) const {
    // Passes on `args` instead of a copy, which would take noticeable time for small planes.
    if (is_finished_by_kernel(n)) return kernel_(args, n);
    normalize_runs_args block_args = args;
    const bool should_stream = this->should_stream(n);
    for (size_t first_element = 0, count; first_element < n; first_element += count) {
      count = std::min(elements_to_cache_line(block_args.out), n - first_element);
      alignas(64) std::byte results[block_bytes];
      void* const out = std::exchange(block_args.out, should_stream ? results : block_args.out);
      compute_block(block_args, count);
      if (should_stream) stream_kernel_(static_cast<std::byte*>(out), results, count * element_size_);
      block_args.out = out;
      advance_elements(block_args, count);
    }
  }
  // Combines short rows into long runs, by packing the operands. `is_broadcast` tells which operands have a single
  // value for each row.
  void write_packed_rows(const loop_nest<norm_operands>& nest, const std::array<bool, norm_operands>& is_broadcast,
                         const normalization_data& data, range rows) const {
    const size_t row_length = nest.run_length;
    // If the length of a call affects only the speed, each call gets a multiple of 16 rows, so that all operands stay
    // aligned.
    constexpr size_t max_elements = input_packer::max_elements;
    const size_t elements_per_call =
        is_finished_by_kernel(max_elements) ? max_elements / (16 * row_length) * (16 * row_length) : max_elements;
    input_packer inputs[norm_operands];
    for (size_t i = 0; i < norm_operands; ++i)
      if (data[i])
        inputs[i].set_input(nest, i, is_broadcast[i], data[i],
                            i == norm_mean || i == norm_inv_std ? statistic_size_ : element_size_);
    for (size_t first_element = rows.begin * row_length, n; first_element < rows.end * row_length; first_element += n) {
      n = std::min(rows.end * row_length - first_element, elements_per_call);
      const auto make_operand = [&](size_t i) {
        return data[i] ? normalization_operand{inputs[i].get_packed_elements(first_element, n), false}
                       : normalization_operand{};
      };
      write_unconverted({offset_ptr(data[norm_out], static_cast<ptrdiff_t>(first_element), element_size_),
                         make_operand(norm_x).data, make_operand(norm_mean), make_operand(norm_inv_std),
                         make_operand(norm_gamma), make_operand(norm_beta), make_operand(norm_addend), upper_bound_},
                        n);
    }
  }
  bool should_pack_rows(const loop_nest<norm_operands>& nest) const {
    return has_short_runs(nest, 128 / element_size_) && nest.stride[norm_out] == nest.stride[norm_x] &&
           !needs_conversion_ && !data_[norm_x_hat];
  }
  // Whether the kernel writes the final results of runs with n elements: no activation, conversion or other step
  // follows.
  bool is_finished_by_kernel(size_t n) const {
    // If the normalized input `x_hat` is written, too, the kernel reads x twice, so the run should fit into the cache.
    const bool fits_block = !data_[norm_x_hat] || n * element_size_ <= block_bytes;
    return !needs_conversion_ && activation_.function == 0 && !should_stream(n) && fits_block;
  }
  // Makes non-temporal stores visible to other threads.
  void fence_streaming_stores() const {
    if (is_streaming_) _mm_sfence();
  }

 private:
  // Results are computed in blocks of `block_bytes` bytes. A block stays in the cache until the activation and the
  // addend have been applied.
  static constexpr size_t block_bytes = 4096, min_stream_bytes = 512;

  bool should_stream(size_t n) const { return is_streaming_ && n * element_size_ >= min_stream_bytes; }

  // Returns the length of a block that begins at `out` and ends at the end of a cache line, in elements.
  size_t elements_to_cache_line(const void* out) const {
    return (block_bytes - reinterpret_cast<uintptr_t>(out) % 64) / element_size_;
  }

  void advance_elements(normalize_runs_args& args, size_t n) const {
    const auto elements = static_cast<ptrdiff_t>(n);
    for (normalization_operand* operand : {&args.mean, &args.inv_std})
      if (!operand->is_broadcast) operand->data = offset_ptr(operand->data, elements, statistic_size_);
    for (normalization_operand* operand : {&args.gamma, &args.beta, &args.addend})
      if (!operand->is_broadcast) operand->data = offset_ptr(operand->data, elements, element_size_);
    args.x = offset_ptr(args.x, elements, element_size_);
    for (void** operand : {&args.out, &args.x_hat}) *operand = offset_ptr(*operand, elements, element_size_);
  }

  void compute_block(const normalize_runs_args& args, size_t n) const {
    if (activation_.function == 0) return kernel_(args, n);
    normalize_runs_args block_args = args;
    const normalization_operand addend = std::exchange(block_args.addend, {});
    kernel_(block_args, n);
    apply_bias_and_activation(type_, block_args.out, block_args.out, activation_, n * block_args.run_count, 0);
    const void* const inputs[] = {block_args.out, addend.data};
    if (addend.data)
      get_binary_arithmetic_kernel(type_, VELTArithmeticAdd)
          ->compute_elements[addend.is_broadcast ? 2 : 0](block_args.out, inputs, n);
  }

  // Returns how many runs can be converted in one call, including the elements between the runs. Results must be
  // contiguous.
  template <class Offsets> static size_t runs_per_conversion(const Offsets& stride, size_t n) {
    if (n > float_tensor::buffer_size || stride[norm_out] != static_cast<ptrdiff_t>(n)) return 1;
    const ptrdiff_t max_stride = std::max({stride[norm_out], stride[norm_x], stride[norm_gamma], stride[norm_beta]});
    return (float_tensor::buffer_size - n) / static_cast<size_t>(max_stride) + 1;
  }
  // Writes tensors whose elements aren't fp32. Converts operands and results in blocks.
  template <class Offsets, class IsBroadcast>
  void write_converted(const Offsets& offset, const Offsets& stride, const IsBroadcast& is_broadcast,
                       normalize_runs_args args, size_t n) const {
    const auto& [x, out, gamma, beta] = layer_.values;
    const size_t following_runs = args.run_count - 1;
    for (size_t first_element = 0, count; first_element < n; first_element += count) {
      count = std::min(n - first_element, float_tensor::buffer_size);
      const auto block_offset = [&](size_t i) {
        return offset[i] + static_cast<ptrdiff_t>(is_broadcast(i) ? 0 : first_element);
      };
      const auto read_operand = [&](const float_tensor& values, size_t i, size_t length,
                                    float_tensor::fp32_buffer& buffer) {
        return values.read_as_fp32(block_offset(i), following_runs * static_cast<size_t>(stride[i]) + length, buffer);
      };
      const auto make_operand = [&](const float_tensor& values, size_t i, float_tensor::fp32_buffer& buffer) {
        return !values ? normalization_operand{}
                       : normalization_operand{read_operand(values, i, is_broadcast(i) ? 1 : count, buffer),
                                               is_broadcast(i), stride[i]};
      };
      float_tensor::fp32_buffer x_buffer, out_buffer, gamma_buffer, beta_buffer;
      normalize_runs_args block_args = args;
      block_args.out = out.result_buffer(block_offset(norm_out), out_buffer),
      block_args.x = read_operand(x, norm_x, count, x_buffer);
      block_args.gamma = make_operand(gamma, norm_gamma, gamma_buffer),
      block_args.beta = make_operand(beta, norm_beta, beta_buffer);
      compute_block(block_args, count);
      out.write_fp32(block_offset(norm_out), count * args.run_count, static_cast<const float*>(block_args.out));
      advance_elements(args, count);
    }
  }

  VELTActivation activation_;
  const VELTDataType type_;
  const size_t element_size_, statistic_size_;
  const float upper_bound_;                    // clamps results to [0, upper_bound_]; 0: doesn't clamp
  const normalize_runs_kernel kernel_;
  const normalization_data& data_;
  const bool is_streaming_;
  const stream_kernel stream_kernel_;
  const normalization_layer& layer_;
  const bool needs_conversion_;
};

// Normalizes groups that are contiguous rows. The only supported activations are those that clamp.
void normalize_contiguous_rows(const normalization& settings, const normalized_groups& groups,
                               const normalization_data& data, const group_statistics& statistics) {
  const auto normalize_rows = find_normalization_kernels(settings.type)->normalize_rows;
  const size_t element_size = element_bytes(settings.type);
  const bool is_streaming = settings.threads != 1 && data[norm_out] != data[norm_x] &&
                            exceeds_caches(groups.element_count() * element_size, 0);
  const auto normalize_chunk = [&](const group_chunk& chunk) {
    const auto operand_ptr = [&](size_t i) { return offset_ptr(data[i], chunk.offset[i], element_size); };
    normalize_rows({operand_ptr(norm_out), operand_ptr(norm_x), groups.group_stride(norm_out),
                    groups.group_stride(norm_x), chunk.group_count, groups.group_size(),
                    {operand_ptr(norm_gamma), groups.is_broadcast(norm_gamma)},
                    {operand_ptr(norm_beta), groups.is_broadcast(norm_beta)}, statistics, is_streaming,
                    find_clamp_bound(settings.activation)});
  };
  groups.for_each_group_chunk(settings.threads, normalize_chunk, true);
}

// Corrects inaccurate means. If values are close to each other but far from 0, the rounding errors of a long fp32 sum
// exceed the differences between the values. The sum of squared distances from a pivot depends on the distance between
// pivot and mean, so the sums for two pivots determine the mean. Returns false if all means were accurate.
[[gnu::noinline]] bool refine_means(const normalized_groups& groups, const group_chunk& chunk, const input_elements& x,
                                    const group_statistics& statistics, const float* variances, float* means) {
  const auto is_imprecise = [=](size_t i) { return variances[i] > 0 && means[i] * means[i] > 0x1p16f * variances[i]; };
  size_t first_imprecise = 0;
  while (first_imprecise < chunk.group_count && !is_imprecise(first_imprecise)) ++first_imprecise;
  if (first_imprecise == chunk.group_count) return false;
  alignas(64) float pivots[normalized_groups::max_groups] = {}, pivot_squares[normalized_groups::max_groups];
  for (size_t i = 0; i < chunk.group_count; ++i) pivots[i] = means[i] + std::sqrt(variances[i]);
  groups.sum_groups(x, chunk, pivots, pivot_squares);
  for (size_t i = first_imprecise; i < chunk.group_count; ++i) {
    const double pivot_distance = double{pivots[i]} - double{means[i]},
                 correction =
                     (double{variances[i]} / statistics.variance_weight - pivot_squares[i]) * statistics.mean_weight;
    if (is_imprecise(i) && pivot_distance > 0)
      means[i] += static_cast<float>((pivot_distance + correction / pivot_distance) / 2);
  }
  return true;
}

// Computes the mean and 1 / standard deviation of each group in a chunk, from x or from the moving statistics. In
// training, also updates the moving statistics, and stores 1 / (standard deviation * group size) in `stored_inv_stds`.
// `inv_stds` holds the variances until the last step.
void compute_statistics(const normalized_groups& groups, const group_chunk& chunk, const input_elements& x,
                        const group_statistics& statistics, const normalization_layer& layer, float* stored_inv_stds,
                        float* means, float* inv_stds) {
  const auto for_each_group = [&](auto&& process_group) {
    for (size_t i = 0; i < chunk.group_count; ++i) process_group(i);
  };
  const auto operand_offset = [&](size_t i, norm_operand operand) { return groups.group_offsets(chunk, i)[operand]; };
  float *const moving_mean = layer.moving_mean, *const moving_variance = layer.moving_variance;
  if (stored_inv_stds || !moving_mean) {
    groups.sum_groups(x, chunk, nullptr, means);
    for_each_group([&](size_t i) { means[i] = statistics.mean_from_sum(means[i]); });
  } else {
    for_each_group([&](size_t i) { means[i] = moving_mean[operand_offset(i, norm_mean)]; });
  }
  if (stored_inv_stds || !moving_variance) {
    const auto compute_variances = [&] {
      groups.sum_groups(x, chunk, means, inv_stds);
      for_each_group([&](size_t i) { inv_stds[i] = statistics.variance_from_squares(inv_stds[i]); });
    };
    compute_variances();
    if ((stored_inv_stds || !moving_mean) && groups.group_size() > 64 &&
        refine_means(groups, chunk, x, statistics, inv_stds, means))
      compute_variances();
  } else {
    for_each_group([&](size_t i) { inv_stds[i] = moving_variance[operand_offset(i, norm_mean)]; });
  }
  if (stored_inv_stds) {
    const auto count = static_cast<float>(groups.group_size());
    const float new_weight = 1 - layer.momentum, bias_correction = groups.group_size() == 1 ? 0 : count / (count - 1);
    const auto update_moving_statistic = [&](float& moving, float value) { moving = moving * layer.momentum + value; };
    if (moving_mean)
      for_each_group(
          [&](size_t i) { update_moving_statistic(moving_mean[operand_offset(i, norm_mean)], means[i] * new_weight); });
    if (moving_variance)
      for_each_group([&](size_t i) {
        update_moving_statistic(moving_variance[operand_offset(i, norm_mean)],
                                inv_stds[i] * (new_weight * bias_correction));
      });
  }
  for_each_group([&](size_t i) { inv_stds[i] = statistics.inv_std_from_variance(inv_stds[i]); });
  if (stored_inv_stds)
    for_each_group(
        [&](size_t i) { stored_inv_stds[operand_offset(i, norm_inv_std)] = inv_stds[i] * statistics.mean_weight; });
}

}  // namespace

void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data,
               const normalization_layer& layer) {
  const float inverse_group_size = 1 / static_cast<float>(groups.group_size());
  const group_statistics statistics{
      inverse_group_size, settings.unbiased ? 1 / static_cast<float>(groups.group_size() - 1) : inverse_group_size,
      settings.epsilon, settings.adds_epsilon_to_deviation};
  float* const stored_inv_stds = data[norm_x_hat] ? static_cast<float*>(data[norm_inv_std]) : nullptr;
  if (groups.are_groups_contiguous() && groups.group_stride(norm_gamma) == 0 && groups.group_stride(norm_beta) == 0 &&
      !data[norm_addend] && (settings.activation.function == 0 || find_clamp_bound(settings.activation) > 0) &&
      !layer.needs_conversion() && !stored_inv_stds && !layer.moving_mean && !layer.moving_variance)
    return normalize_contiguous_rows(settings, groups, data, statistics);

  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  const bool is_fp32 = settings.type == VELTDataTypeFloat32;
  const normalize_runs_kernel normalize_fp16 =
      settings.rounds_before_addend ? kernels.normalize_fp16_rounding_twice : kernels.normalize_fp16;
  const result_writer writer(settings, data, groups.element_count(), is_fp32 ? kernels.normalize_fp32 : normalize_fp16,
                             is_fp32, layer);
  const float_tensor& layer_x = layer.values[norm_x];
  const float_tensor in = layer_x ? layer_x : float_tensor(type_descriptor(settings.type), data[norm_x]);
  const input_elements x(in);
  groups.for_each_group_chunk(settings.threads, [&](const group_chunk& chunk) {
    alignas(64) float means[normalized_groups::max_groups], inv_stds[normalized_groups::max_groups];
    compute_statistics(groups, chunk, x, statistics, layer, stored_inv_stds, means, inv_stds);
    const bool broadcasts_statistics = groups.has_broadcast_statistics();
    if (!broadcasts_statistics && writer.should_pack_rows(groups.make_row_nest(chunk))) {
      const loop_nest<norm_operands> nest = groups.make_row_nest(chunk);
      normalization_data chunk_data = data;
      std::array<bool, norm_operands> is_broadcast{};
      for (size_t i = 0; i < norm_operands; ++i)
        chunk_data[i] = offset_ptr(data[i], chunk.offset[i], element_bytes(settings.type)),
        is_broadcast[i] = groups.is_broadcast(i);
      chunk_data[norm_mean] = means, chunk_data[norm_inv_std] = inv_stds,
      is_broadcast[norm_mean] = is_broadcast[norm_inv_std] = false;
      writer.write_packed_rows(nest, is_broadcast, chunk_data, all_runs(nest));
      return writer.fence_streaming_stores();
    }
    if (groups.should_visit_by_group(chunk, layer.needs_conversion()))
      groups.visit_runs_by_group(chunk,
                                 [&](const auto& offset, const auto& stride, size_t n, size_t run_count, size_t group) {
                                   writer.write_runs(
                                       offset, stride, [&](size_t i) { return groups.is_broadcast(i); },
                                       {means + group}, {inv_stds + group}, n, run_count);
                                 });
    else
      groups.visit_run_batches(chunk, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
        writer.write_runs(
            offset, stride, [&](size_t i) { return groups.is_broadcast(i); }, {means, broadcasts_statistics, 1},
            {inv_stds, broadcasts_statistics, 1}, n, run_count);
      });
    writer.fence_streaming_stores();
  });
}

void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data) {
  normalize(settings, groups, data, no_layer);
}
void normalize(const normalization& settings, const normalization_tensors& tensors, uint32_t group_axes) {
  normalization_data data;
  std::ranges::transform(tensors, data.begin(), &view::data);
  normalize(settings, {tensors, group_axes, settings.four_partial_sums}, data);
}

normalization_plan plan_with_statistics(const normalization_tensors& tensors, size_t threads) {
  normalization_plan plan{plan_axes<norm_operands>(tensors, 0, innermost_axis::last).group_nest, {}, {}};
  plan.is_broadcast = split_off_run(plan.nest);
  plan.split = make_single_chunk(plan.nest.run_count(), plan.nest.run_length);
  plan.split.single_thread = threads == 1;
  // Half as many elements as for other operations suffice for several threads, because small networks consist of many
  // small layers.
  plan.split.parallel = threads != 1 && plan.element_count() >= min_parallel_elements / 2;
  return plan;
}

void normalize_with_statistics(const normalization& settings, const normalization_plan& plan,
                               const normalization_data& data) {
  if (plan.element_count() == 0) return;
  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  const normalize_runs_kernel kernel =
      settings.type == VELTDataTypeFloat32 ? kernels.normalize_fp32 : kernels.normalize_fp16_with_fp16_statistics;
  const result_writer writer(settings, data, plan.element_count(), kernel, true);
  const loop_nest<norm_operands>& nest = plan.nest;
  const std::array<bool, norm_operands>& is_broadcast = plan.is_broadcast;
  const size_t element_size = element_bytes(settings.type);
  // If gamma, beta and the statistics have a single value for each run, short runs needn't be packed into longer ones.
  // Packing is still faster for runs of up to 8 elements, which hardly fill a register.
  const bool writes_single_runs = nest.run_length > 8 && writer.is_finished_by_kernel(nest.run_length) &&
                                  is_broadcast[norm_gamma] && is_broadcast[norm_beta] && is_broadcast[norm_mean] &&
                                  is_broadcast[norm_inv_std];
  if (!writes_single_runs && writer.should_pack_rows(nest)) {
    work_split split = refine_split(plan.split, nest.run_length);
    split.run_chunk_length = nest.run_length;
    return for_each_chunk(split, nest.run_length, 0, [&](range rows, size_t, size_t) {
      writer.write_packed_rows(nest, is_broadcast, data, rows);
      writer.fence_streaming_stores();
    });
  }
  parallel_inner_loops(plan, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
    const auto make_statistic = [&](size_t i) {
      return normalization_operand{offset_ptr(data[i], offset[i], element_size), is_broadcast[i], stride[i]};
    };
    writer.write_runs(
        offset, stride, [&](size_t i) { return is_broadcast[i]; }, make_statistic(norm_mean),
        make_statistic(norm_inv_std), n, run_count);
    writer.fence_streaming_stores();
  });
}

void channel_normalization::apply(size_t channel, void* x, size_t n, ptrdiff_t offset, size_t channel_count,
                                  ptrdiff_t plane_stride) const {
  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  const auto kernel =
      type == VELTDataTypeFloat32 ? kernels.normalize_fp32 : kernels.normalize_fp16_with_fp16_statistics;
  const float upper_bound = find_clamp_bound(activation);
  const size_t element_size = element_bytes(type);
  const auto make_channel_operand = [&](const void* values) {
    return normalization_operand{offset_ptr(values, static_cast<ptrdiff_t>(channel), element_size), true, 1};
  };
  kernel({x, x, make_channel_operand(mean), make_channel_operand(inv_std), make_channel_operand(gamma),
          make_channel_operand(beta), {offset_ptr(addend, offset, element_size), !addend, plane_stride}, upper_bound,
          channel_count, plane_stride, plane_stride},
         n);
  if (activation.function == 0 || upper_bound > 0) return;
  if (plane_stride == static_cast<ptrdiff_t>(n)) n *= std::exchange(channel_count, 1);
  for (size_t i = 0; i < channel_count; ++i, x = offset_ptr(x, plane_stride, element_size))
    apply_bias_and_activation(type, x, x, activation, n, 0);
}

}  // namespace velt
