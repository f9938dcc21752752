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

// One value for each `norm_operand`: its offset or stride in elements, or whether it has a single value for each run.
using operand_offsets = normalized_groups::offsets;
using operand_flags = std::array<bool, norm_operands>;

// Several runs of n elements, with a constant stride. Run k begins at offset[i] + k * stride[i] in operand i. This is
// true for all operands except the statistics, which have their own `run_stride`.
struct strided_runs {
  const operand_offsets &offset, &stride;
  const operand_flags& is_broadcast;
  size_t n, run_count;
  size_t first_run = 0;                        // calls process the runs from `first_run` on

  // Returns the offset of the first run in an operand.
  ptrdiff_t get_offset(norm_operand i) const { return offset[i] + static_cast<ptrdiff_t>(first_run) * stride[i]; }
};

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
        kernel_(kernel), data_(data), is_streaming_(should_stream_results(settings, data, element_count)),
        stream_kernel_(select_kernels_for_cpu(stream_bytes)), layer_(layer),
        needs_conversion_(layer.needs_conversion()) {
    const bool is_activation_applied_by_kernel = upper_bound_ > 0;
    if (is_activation_applied_by_kernel) activation_ = {};
  }

  // Whether results are written with non-temporal stores, unless runs are short.
  static bool should_stream_results(const normalization& settings, const normalization_data& data,
                                    size_t element_count) {
    const bool is_in_place = data[norm_out] == data[norm_x] || data[norm_out] == data[norm_addend];
    constexpr size_t all_cores = 0;
    return settings.threads != 1 && !is_in_place &&
           exceeds_caches(element_count * element_bytes(settings.type), all_cores);
  }

  // Writes the results of all runs, several of them per kernel call. A run has n contiguous elements, and `runs` has
  // the offsets and strides of several runs in all operands. The mean and `inv_std`, which is 1 / standard deviation,
  // have one value for each run or for each element. `runs.first_run` must be 0, and is advanced from call to call.
  // Always inlined, because a call for each short run would take noticeable time.
  [[gnu::always_inline]] void write_runs(strided_runs runs, const normalization_operand& mean,
                                         const normalization_operand& inv_std) const {
    const operand_offsets& stride = runs.stride;
    // These functions return an operand from run `runs.first_run` on.
    const auto make_operand = [&](norm_operand i) -> normalization_operand {
      return {.data = operand_ptr(runs, i), .is_broadcast = runs.is_broadcast[i], .run_stride = stride[i]};
    };
    const auto make_statistic = [&](const normalization_operand& statistic) -> normalization_operand {
      const ptrdiff_t offset = static_cast<ptrdiff_t>(runs.first_run) * statistic.run_stride;
      return {.data = offset_ptr(statistic.data, offset, statistic_size_),
              .is_broadcast = statistic.is_broadcast,
              .run_stride = statistic.run_stride};
    };
    const size_t total_runs = runs.run_count;
    const size_t max_runs_per_call = choose_runs_per_call(runs);
    for (; runs.first_run < total_runs; runs.first_run += runs.run_count) {
      runs.run_count = std::min(total_runs - runs.first_run, max_runs_per_call);
      normalize_runs_args args = {.out = operand_ptr(runs, norm_out),
                                  .x = operand_ptr(runs, norm_x),
                                  .mean = make_statistic(mean),
                                  .inv_std = make_statistic(inv_std),
                                  .gamma = make_operand(norm_gamma),
                                  .beta = make_operand(norm_beta),
                                  .addend = make_operand(norm_addend),
                                  .upper_bound = upper_bound_,
                                  .run_count = runs.run_count,
                                  .out_stride = stride[norm_out],
                                  .x_stride = stride[norm_x],
                                  .x_hat = operand_ptr(runs, norm_x_hat),
                                  .x_hat_stride = stride[norm_x_hat]};
      if (needs_conversion_) write_converted(runs, args);
      else write_unconverted(args, runs.n);
    }
  }

  // Combines short rows, such as the three channels of a pixel, into long runs for the kernel: an `input_packer` copies
  // each operand to a buffer in the order of the output, up to 1024 elements at a time. `is_broadcast` tells which
  // operands have a single value for each row. The output isn't packed, because `should_pack_rows` requires that it is
  // contiguous.
  void write_packed_rows(const loop_nest<norm_operands>& nest, const operand_flags& is_broadcast,
                         const normalization_data& data, range rows) const {
    input_packer inputs[norm_operands];
    for (size_t i = 0; i < norm_operands; ++i) {
      const bool is_statistic = i == norm_mean || i == norm_inv_std;
      const size_t element_size = is_statistic ? statistic_size_ : element_size_;
      if (data[i]) inputs[i].set_input(nest, i, is_broadcast[i], data[i], element_size);
    }
    const size_t row_length = nest.run_length;
    const range elements = {rows.begin * row_length, rows.end * row_length};
    for_each_subrange(elements, choose_packed_elements_per_call(row_length), [&](range block) {
      const size_t n = block.size();
      const auto pack_operand = [&](norm_operand i) -> normalization_operand {
        if (!data[i]) return {};
        return {.data = inputs[i].get_packed_elements(block.begin, n), .is_broadcast = false};
      };
      write_unconverted({.out = offset_ptr(data[norm_out], static_cast<ptrdiff_t>(block.begin), element_size_),
                         .x = pack_operand(norm_x).data,
                         .mean = pack_operand(norm_mean),
                         .inv_std = pack_operand(norm_inv_std),
                         .gamma = pack_operand(norm_gamma),
                         .beta = pack_operand(norm_beta),
                         .addend = pack_operand(norm_addend),
                         .upper_bound = upper_bound_},
                        n);
    });
  }
  bool should_pack_rows(const loop_nest<norm_operands>& nest) const {
    constexpr size_t max_short_row_bytes = 128;
    return has_short_runs(nest, max_short_row_bytes / element_size_) &&
           nest.stride[norm_out] == nest.stride[norm_x] && !needs_conversion_ && !data_[norm_x_hat];
  }

  // Whether the kernel writes the final results of runs with n elements: no activation, conversion or other step
  // follows.
  bool is_finished_by_kernel(size_t n) const {
    // If the normalized input `x_hat` is written, too, the kernel reads x twice, so the run should fit into the cache.
    const bool fits_block = !data_[norm_x_hat] || n * element_size_ <= block_bytes;
    return !needs_conversion_ && activation_.function == VELTActivationFunctionIdentity && !should_stream(n) &&
           fits_block;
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

  // Returns the address of the first run in an operand, or null if the operand is missing.
  void* operand_ptr(const strided_runs& runs, norm_operand i) const {
    return offset_ptr(data_[i], runs.get_offset(i), element_size_);
  }

  size_t choose_runs_per_call(const strided_runs& runs) const {
    if (is_finished_by_kernel(runs.n)) return runs.run_count;
    return needs_conversion_ ? count_runs_per_conversion(runs) : count_runs_per_block(runs);
  }
  // Returns how many runs `compute_block` can process together. They must fit into a block, and their results and
  // addends must be contiguous. Non-temporal stores need a call for each run.
  size_t count_runs_per_block(const strided_runs& runs) const {
    const auto is_contiguous = [&](norm_operand i) {
      return !runs.is_broadcast[i] && runs.stride[i] == static_cast<ptrdiff_t>(runs.n);
    };
    const bool is_addend_contiguous = !data_[norm_addend] || is_contiguous(norm_addend);
    if (!is_contiguous(norm_out) || !is_addend_contiguous || should_stream(runs.n)) return 1;
    return std::max<size_t>(1, block_bytes / (runs.n * element_size_));
  }
  // Returns how many runs can be converted in one call, including the elements between the runs. Results must be
  // contiguous.
  static size_t count_runs_per_conversion(const strided_runs& runs) {
    const operand_offsets& stride = runs.stride;
    const bool are_results_contiguous = stride[norm_out] == static_cast<ptrdiff_t>(runs.n);
    if (runs.n > float_tensor::buffer_size || !are_results_contiguous) return 1;
    const ptrdiff_t max_stride = std::max({stride[norm_out], stride[norm_x], stride[norm_gamma], stride[norm_beta]});
    return (float_tensor::buffer_size - runs.n) / static_cast<size_t>(max_stride) + 1;
  }
  // Returns how many elements of packed rows are normalized in one call. If the length of a call affects only the
  // speed, each call gets a multiple of 16 rows, so that all operands stay aligned.
  size_t choose_packed_elements_per_call(size_t row_length) const {
    constexpr size_t max_elements = input_packer::max_elements;
    if (!is_finished_by_kernel(max_elements)) return max_elements;
    const size_t elements_of_16_rows = 16 * row_length;
    return max_elements / elements_of_16_rows * elements_of_16_rows;
  }

  // Writes runs whose elements need no conversion. `choose_runs_per_call` limits their number.
  void write_unconverted(const normalize_runs_args& args, size_t n) const {
    // Passes on `args` instead of a copy, which would take noticeable time for small planes.
    if (is_finished_by_kernel(n)) return kernel_(args, n);
    const bool should_stream = this->should_stream(n);
    const bool fits_block = args.run_count * n * element_size_ <= block_bytes;
    if (fits_block && !should_stream) return compute_block(args, n);
    normalize_runs_args block_args = args;
    for (size_t first_element = 0, count; first_element < n; first_element += count) {
      count = std::min(elements_to_cache_line(block_args.out), n - first_element);
      if (should_stream) stream_block(block_args, count);
      else compute_block(block_args, count);
      advance_elements(block_args, count);
    }
  }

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

  // Computes a block of up to `block_bytes` bytes in a buffer, and copies it to the output with non-temporal stores.
  void stream_block(normalize_runs_args args, size_t n) const {
    alignas(64) std::byte results[block_bytes];
    auto* const out = static_cast<std::byte*>(args.out);
    args.out = results;
    compute_block(args, n);
    stream_kernel_(out, results, n * element_size_);
  }

  // Computes results that fit into the cache. Applies the activation before the addend is added. If there are several
  // runs and an activation, the results and the addend must be contiguous.
  void compute_block(const normalize_runs_args& args, size_t n) const {
    if (activation_.function == VELTActivationFunctionIdentity) return kernel_(args, n);
    normalize_runs_args args_without_addend = args;
    args_without_addend.addend = {};
    kernel_(args_without_addend, n);
    const size_t element_count = n * args.run_count;
    apply_bias_and_activation(type_, args.out, activation_, element_count);
    if (args.addend.data) add_addend(args.out, args.addend, element_count);
  }
  void add_addend(void* out, const normalization_operand& addend, size_t n) const {
    const arithmetic_kernel& add = *get_binary_arithmetic_kernel(type_, VELTArithmeticAdd);
    constexpr size_t no_broadcast = 0, second_input_is_broadcast = 1 << 1;
    const void* const inputs[] = {out, addend.data};
    add.compute_elements[addend.is_broadcast ? second_input_is_broadcast : no_broadcast](out, inputs, n);
  }

  // Writes tensors whose elements aren't fp32. Converts operands and results in blocks. Advances `args` to the end of
  // the runs.
  void write_converted(const strided_runs& runs, normalize_runs_args& args) const {
    for_each_subrange({0, runs.n}, float_tensor::buffer_size, [&](range elements) {
      write_converted_block(runs, elements, args);
      advance_elements(args, elements.size());
    });
  }
  // Normalizes tensors that aren't fp32: converts the elements in a range of each run to fp32 buffers, normalizes them
  // there, and converts the results back. `runs` has one or several runs of contiguous elements. Several runs are only
  // passed with their whole range, and if their results are contiguous (see `count_runs_per_conversion`). The buffers
  // keep the strides of the runs, which `args` has, so the elements between the runs are converted, too. `layer_` has
  // the tensors that need a conversion.
  void write_converted_block(const strided_runs& runs, range elements, normalize_runs_args args) const {
    const auto& [x, out, gamma, beta] = layer_.values;
    const size_t n = elements.size();
    const auto get_offset = [&](norm_operand i) {
      return runs.get_offset(i) + (runs.is_broadcast[i] ? 0 : static_cast<ptrdiff_t>(elements.begin));
    };
    // Converts `length` elements of each run, and the elements between the runs.
    const auto read_runs = [&](const float_tensor& values, norm_operand i, size_t length,
                               float_tensor::fp32_buffer& buffer) {
      const size_t last_run_offset = (runs.run_count - 1) * static_cast<size_t>(runs.stride[i]);
      return values.read_as_fp32(get_offset(i), last_run_offset + length, buffer);
    };
    const auto read_parameter = [&](const float_tensor& values, norm_operand i,
                                    float_tensor::fp32_buffer& buffer) -> normalization_operand {
      if (!values) return {};
      const size_t length = runs.is_broadcast[i] ? 1 : n;
      return {.data = read_runs(values, i, length, buffer),
              .is_broadcast = runs.is_broadcast[i],
              .run_stride = runs.stride[i]};
    };
    float_tensor::fp32_buffer x_buffer, out_buffer, gamma_buffer, beta_buffer;
    float* const results = out.result_buffer(get_offset(norm_out), out_buffer);
    args.out = results;
    args.x = read_runs(x, norm_x, n, x_buffer);
    args.gamma = read_parameter(gamma, norm_gamma, gamma_buffer);
    args.beta = read_parameter(beta, norm_beta, beta_buffer);
    compute_block(args, n);
    out.write_fp32(get_offset(norm_out), n * runs.run_count, results);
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

// --- Groups that are contiguous rows --------------------------------------------------------------------

// Whether `normalize_contiguous_rows` supports a normalization. It applies no activations except those that clamp.
bool can_normalize_contiguous_rows(const normalization& settings, const normalized_groups& groups,
                                   const normalization_data& data, const normalization_layer& layer) {
  const bool share_gamma_and_beta = groups.group_stride(norm_gamma) == 0 && groups.group_stride(norm_beta) == 0;
  const bool is_activation_supported =
      settings.activation.function == VELTActivationFunctionIdentity || find_clamp_bound(settings.activation) > 0;
  const bool is_training = data[norm_x_hat] && data[norm_inv_std];
  const bool has_moving_statistics = layer.moving_mean || layer.moving_variance;
  return groups.are_groups_contiguous() && share_gamma_and_beta && !data[norm_addend] && is_activation_supported &&
         !layer.needs_conversion() && !is_training && !has_moving_statistics;
}

// Normalizes groups that are contiguous rows. The kernel computes the mean and the deviation of each row itself:
// `statistics` only has the settings for this. It processes the rows one by one, so the size of a chunk doesn't matter.
void normalize_contiguous_rows(const normalization& settings, const normalized_groups& groups,
                               const normalization_data& data, const group_statistics& statistics) {
  const auto normalize_rows = find_normalization_kernels(settings.type)->normalize_rows;
  const size_t element_size = element_bytes(settings.type);
  const bool is_streaming = result_writer::should_stream_results(settings, data, groups.element_count());
  groups.for_each_unlimited_group_chunk(settings.threads, [&](const group_chunk& chunk) {
    const auto operand_ptr = [&](norm_operand i) { return offset_ptr(data[i], chunk.offset[i], element_size); };
    normalize_rows(
        {.out = operand_ptr(norm_out),
         .x = operand_ptr(norm_x),
         .out_stride = groups.group_stride(norm_out),
         .x_stride = groups.group_stride(norm_x),
         .rows = chunk.group_count,
         .n = groups.group_size(),
         .gamma = {.data = operand_ptr(norm_gamma), .is_broadcast = groups.is_broadcast(norm_gamma)},
         .beta = {.data = operand_ptr(norm_beta), .is_broadcast = groups.is_broadcast(norm_beta)},
         .statistics = statistics,
         .is_streaming = is_streaming,
         .upper_bound = find_clamp_bound(settings.activation)});
  });
}

// --- Statistics -----------------------------------------------------------------------------------------

// Computes the means and variances of the groups in a chunk from the elements of x.
struct statistics_calculator {
  const normalized_groups& groups;
  const group_chunk& chunk;
  const input_elements& x;
  const group_statistics statistics;           // not a reference, because results could alias it

  void compute_means(float* means) const {
    groups.sum_groups(x, chunk, nullptr, means);
    for (size_t i = 0; i < chunk.group_count; ++i) means[i] = statistics.mean_from_sum(means[i]);
  }
  // Always inlined, because the compiler would otherwise warn that `means` is uninitialized.
  [[gnu::always_inline]] void compute_variances(const float* means, float* variances) const {
    groups.sum_groups(x, chunk, means, variances);
    for (size_t i = 0; i < chunk.group_count; ++i) variances[i] = statistics.variance_from_squares(variances[i]);
  }

  // Corrects inaccurate means, and then computes the variances again. If values are close to each other but far from 0,
  // the rounding errors of a long fp32 sum exceed the differences between the values.
  //
  // The mean of the squared distances from a pivot p is variance + (mean - p)^2. It is computed for two pivots, the
  // inaccurate mean m and m + d, where d is `pivot_distance`. The difference of the two results, `correction`, is
  // d * (2 * (mean - m) - d), which determines the mean.
  [[gnu::noinline]] void refine(float* means, float* variances) const {
    const auto is_imprecise = [=](size_t i) {
      constexpr float max_precise_ratio = 0x1p16f;       // of the squared mean to the variance
      return variances[i] > 0 && means[i] * means[i] > max_precise_ratio * variances[i];
    };
    size_t first_imprecise = 0;
    while (first_imprecise < chunk.group_count && !is_imprecise(first_imprecise)) ++first_imprecise;
    if (first_imprecise == chunk.group_count) return;
    alignas(64) float pivots[normalized_groups::max_groups] = {}, pivot_squares[normalized_groups::max_groups];
    for (size_t i = 0; i < chunk.group_count; ++i) pivots[i] = means[i] + std::sqrt(variances[i]);
    groups.sum_groups(x, chunk, pivots, pivot_squares);
    for (size_t i = first_imprecise; i < chunk.group_count; ++i) {
      const double pivot_distance = double{pivots[i]} - double{means[i]};
      // This is the sum of squared distances from the mean, and `pivot_squares` has those from the pivots.
      const double squares_from_mean = double{variances[i]} / statistics.variance_weight;
      const double correction = (squares_from_mean - pivot_squares[i]) * statistics.mean_weight;
      if (is_imprecise(i) && pivot_distance > 0)
        means[i] += static_cast<float>((pivot_distance + correction / pivot_distance) / 2);
    }
    compute_variances(means, variances);
  }
};

// Adds the statistics of a chunk to the moving statistics: moving = moving * momentum + value * (1 - momentum).
void update_moving_statistics(const normalized_groups& groups, const group_chunk& chunk,
                              const normalization_layer& layer, const float* means, const float* variances) {
  const auto update = [&](float* moving_statistic, const float* values, float weight) {
    for (size_t i = 0; i < chunk.group_count; ++i) {
      float& moving = moving_statistic[groups.group_offsets(chunk, i)[norm_mean]];
      moving = moving * layer.momentum + values[i] * weight;
    }
  };
  const float new_weight = 1 - layer.momentum;
  const auto count = static_cast<float>(groups.group_size());
  // Makes the variance of this batch an unbiased estimate for all data, which is divided by n - 1 instead of n. The
  // variance of a single element is 0, and must not be multiplied by 1 / 0.
  const float bessel_correction = groups.group_size() == 1 ? 0 : count / (count - 1);
  if (layer.moving_mean) update(layer.moving_mean, means, new_weight);
  if (layer.moving_variance) update(layer.moving_variance, variances, new_weight * bessel_correction);
}

// Computes the mean and 1 / standard deviation of each group in a chunk, from x or from the moving statistics. In
// training, also updates the moving statistics, and stores 1 / (standard deviation * group size) in `stored_inv_stds`,
// which is null otherwise.
void compute_statistics(const statistics_calculator& calculator, const normalization_layer& layer,
                        float* stored_inv_stds, float* means, float* inv_stds) {
  const normalized_groups& groups = calculator.groups;
  const group_chunk& chunk = calculator.chunk;
  const group_statistics statistics = calculator.statistics;
  const auto copy_moving_statistic = [&](const float* moving_statistic, float* values) {
    for (size_t i = 0; i < chunk.group_count; ++i)
      values[i] = moving_statistic[groups.group_offsets(chunk, i)[norm_mean]];
  };
  const bool is_training = stored_inv_stds != nullptr;
  const bool uses_moving_mean = !is_training && layer.moving_mean;
  const bool uses_moving_variance = !is_training && layer.moving_variance;
  float* const variances = inv_stds;           // replaced by the inverse standard deviations below

  if (uses_moving_mean) copy_moving_statistic(layer.moving_mean, means);
  else calculator.compute_means(means);

  if (uses_moving_variance) {
    copy_moving_statistic(layer.moving_variance, variances);
  } else {
    constexpr size_t max_always_precise_size = 64;       // the fp32 sums of smaller groups are accurate enough
    calculator.compute_variances(means, variances);
    if (!uses_moving_mean && groups.group_size() > max_always_precise_size) calculator.refine(means, variances);
  }

  if (is_training) update_moving_statistics(groups, chunk, layer, means, variances);
  for (size_t i = 0; i < chunk.group_count; ++i) inv_stds[i] = statistics.inv_std_from_variance(variances[i]);
  if (!is_training) return;
  for (size_t i = 0; i < chunk.group_count; ++i)
    // `mean_weight` is 1 / group size.
    stored_inv_stds[groups.group_offsets(chunk, i)[norm_inv_std]] = inv_stds[i] * statistics.mean_weight;
}

// --- Groups of any layout -------------------------------------------------------------------------------

// The statistics of the groups in a chunk, one value for each group.
struct chunk_statistics { const float *means, *inv_stds; };

// Writes the results of a chunk whose groups are columns, and so few that rows are packed into longer runs.
void write_packed_chunk(const result_writer& writer, const normalized_groups& groups, const group_chunk& chunk,
                        const normalization_data& data, size_t element_size, chunk_statistics statistics) {
  const loop_nest<norm_operands> nest = groups.make_row_nest(chunk);
  operand_flags is_broadcast = groups.is_broadcast();
  is_broadcast[norm_mean] = false;
  is_broadcast[norm_inv_std] = false;
  normalization_data chunk_data;
  for (size_t i = 0; i < norm_operands; ++i) chunk_data[i] = offset_ptr(data[i], chunk.offset[i], element_size);
  chunk_data[norm_mean] = const_cast<float*>(statistics.means);
  chunk_data[norm_inv_std] = const_cast<float*>(statistics.inv_stds);
  writer.write_packed_rows(nest, is_broadcast, chunk_data, all_runs(nest));
}

// Writes the results of a chunk, several runs of the same group at a time.
void write_chunk_by_group(const result_writer& writer, const normalized_groups& groups, const group_chunk& chunk,
                          chunk_statistics statistics) {
  groups.visit_runs_by_group(
      chunk, [&](const auto& offset, const auto& stride, size_t n, size_t run_count, size_t group) {
        writer.write_runs({offset, stride, groups.is_broadcast(), n, run_count}, {.data = statistics.means + group},
                          {.data = statistics.inv_stds + group});
      });
}

// Writes the results of a chunk, one run of each group at a time.
void write_chunk_in_batches(const result_writer& writer, const normalized_groups& groups, const group_chunk& chunk,
                            chunk_statistics statistics) {
  const bool is_broadcast = groups.has_broadcast_statistics();
  const normalization_operand mean = {.data = statistics.means, .is_broadcast = is_broadcast, .run_stride = 1};
  const normalization_operand inv_std = {.data = statistics.inv_stds, .is_broadcast = is_broadcast, .run_stride = 1};
  groups.visit_run_batches(chunk, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
    writer.write_runs({offset, stride, groups.is_broadcast(), n, run_count}, mean, inv_std);
  });
}

normalize_runs_kernel find_kernel_with_fp32_statistics(const normalization& settings) {
  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  if (settings.type == VELTDataTypeFloat32) return kernels.normalize_fp32;
  return settings.rounds_before_addend ? kernels.normalize_fp16_rounding_twice : kernels.normalize_fp16;
}

normalize_runs_kernel find_kernel_with_same_statistics_type(VELTDataType type) {
  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  return type == VELTDataTypeFloat32 ? kernels.normalize_fp32 : kernels.normalize_fp16_with_fp16_statistics;
}

}  // namespace

// Normalizes groups of elements: subtracts the mean of the group, and divides by its standard deviation. Contiguous
// rows usually have a kernel of their own. For all other groups, computes the statistics of a chunk, and then writes
// its results while the elements are in the cache:
// - Groups are columns if each row in memory has one element of every group. Several short rows are packed into a run.
// - Otherwise, writes either several runs of one group at a time, or one run of each group, whichever is faster. A run
//   has contiguous elements.
//
// x comes from `layer` if a classic layer has passed it there, and else from `data`. Training needs the normalized
// input `x_hat` and the inverse deviations, so they are only stored together.
void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data,
               const normalization_layer& layer) {
  const float inverse_group_size = 1 / static_cast<float>(groups.group_size());
  const group_statistics statistics = {
      .mean_weight = inverse_group_size,
      .variance_weight = settings.unbiased ? 1 / static_cast<float>(groups.group_size() - 1) : inverse_group_size,
      .epsilon = settings.epsilon,
      .adds_epsilon_to_deviation = settings.adds_epsilon_to_deviation};
  if (can_normalize_contiguous_rows(settings, groups, data, layer))
    return normalize_contiguous_rows(settings, groups, data, statistics);

  const bool is_fp32 = settings.type == VELTDataTypeFloat32;
  const result_writer writer(settings, data, groups.element_count(), find_kernel_with_fp32_statistics(settings),
                             is_fp32, layer);
  float* const stored_inv_stds = data[norm_x_hat] ? static_cast<float*>(data[norm_inv_std]) : nullptr;
  const float_tensor& layer_x = layer.values[norm_x];
  const float_tensor in = layer_x ? layer_x : float_tensor(type_descriptor(settings.type), data[norm_x]);
  const input_elements x(in);
  groups.for_each_group_chunk(settings.threads, [&](const group_chunk& chunk) {
    alignas(64) float means[normalized_groups::max_groups], inv_stds[normalized_groups::max_groups];
    compute_statistics({groups, chunk, x, statistics}, layer, stored_inv_stds, means, inv_stds);
    const bool groups_are_columns = !groups.has_broadcast_statistics();
    if (groups_are_columns && writer.should_pack_rows(groups.make_row_nest(chunk)))
      write_packed_chunk(writer, groups, chunk, data, element_bytes(settings.type), {means, inv_stds});
    else if (groups.should_visit_by_group(chunk, layer.needs_conversion()))
      write_chunk_by_group(writer, groups, chunk, {means, inv_stds});
    else
      write_chunk_in_batches(writer, groups, chunk, {means, inv_stds});
    writer.fence_streaming_stores();
  });
}

void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data) {
  normalize(settings, groups, data, no_layer);
}
void normalize(const normalization& settings, const normalization_tensors& tensors, uint32_t group_axes) {
  normalization_data data;
  std::ranges::transform(tensors, data.begin(), &view::data);
  const normalized_groups groups(tensors, group_axes, {.four_partial_sums = settings.four_partial_sums});
  normalize(settings, groups, data);
}

// --- With statistics that the caller provides -----------------------------------------------------------

normalization_plan plan_with_statistics(const normalization_tensors& tensors, size_t threads) {
  constexpr uint32_t no_reduced_axes = 0;
  normalization_plan plan = {
      .nest = plan_axes<norm_operands>(tensors, no_reduced_axes, innermost_axis::last).group_nest, .split = {}};
  plan.is_broadcast = split_off_run(plan.nest);
  plan.split = make_single_chunk(plan.nest.run_count(), plan.nest.run_length);
  plan.split.single_thread = threads == 1;
  // Half as many elements as for other operations suffice for several threads, because small networks consist of many
  // small layers.
  plan.split.parallel = threads != 1 && plan.element_count() >= min_parallel_elements / 2;
  return plan;
}

// Normalizes runs of contiguous elements, with a mean and an inverse deviation that the caller provides. If runs are
// short, several of them are packed into a longer one, unless the kernel can process many short runs in one call.
void normalize_with_statistics(const normalization& settings, const normalization_plan& plan,
                               const normalization_data& data) {
  if (plan.element_count() == 0) return;
  constexpr bool statistics_match_operand_type = true;
  const result_writer writer(settings, data, plan.element_count(),
                             find_kernel_with_same_statistics_type(settings.type), statistics_match_operand_type);
  const loop_nest<norm_operands>& nest = plan.nest;
  const operand_flags& is_broadcast = plan.is_broadcast;
  // Short runs needn't be packed if one kernel call can process many of them. This requires that no other step follows
  // the kernel (`is_finished_by_kernel`), and it is fast if gamma, beta and the statistics have a single value for each
  // run. Packing is still faster for runs of up to 8 elements, which hardly fill a register.
  const bool are_parameters_broadcast = is_broadcast[norm_gamma] && is_broadcast[norm_beta] &&
                                        is_broadcast[norm_mean] && is_broadcast[norm_inv_std];
  const bool writes_single_runs =
      nest.run_length > 8 && writer.is_finished_by_kernel(nest.run_length) && are_parameters_broadcast;
  if (!writes_single_runs && writer.should_pack_rows(nest)) {
    return for_each_chunk_of_runs(refine_split(plan.split, nest.run_length), [&](range rows) {
      writer.write_packed_rows(nest, is_broadcast, data, rows);
      writer.fence_streaming_stores();
    });
  }
  const size_t element_size = element_bytes(settings.type);
  parallel_inner_loops(plan, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
    const auto make_statistic = [&](norm_operand i) -> normalization_operand {
      return {.data = offset_ptr(data[i], offset[i], element_size),
              .is_broadcast = is_broadcast[i],
              .run_stride = stride[i]};
    };
    writer.write_runs({offset, stride, is_broadcast, n, run_count}, make_statistic(norm_mean),
                      make_statistic(norm_inv_std));
    writer.fence_streaming_stores();
  });
}

// Normalizes n elements of a channel in place, and the same part of the next channels, up to `channel_count` in total.
// `x` is the first of these elements, and `offset` its index in the image, which is only needed for the addend.
// `plane_stride` is the distance of the channels. Kernels apply activations that clamp, such as ReLU. Other activations
// follow.
void channel_normalization::apply(size_t channel, void* x, size_t n, ptrdiff_t offset, size_t channel_count,
                                  ptrdiff_t plane_stride) const {
  const auto kernel = find_kernel_with_same_statistics_type(type);
  const size_t element_size = element_bytes(type);
  const auto make_channel_operand = [&](const void* values) -> normalization_operand {
    return {.data = offset_ptr(values, static_cast<ptrdiff_t>(channel), element_size), .run_stride = 1};
  };
  const float upper_bound = find_clamp_bound(activation);
  kernel({.out = x,
          .x = x,
          .mean = make_channel_operand(mean),
          .inv_std = make_channel_operand(inv_std),
          .gamma = make_channel_operand(gamma),
          .beta = make_channel_operand(beta),
          .addend = {.data = offset_ptr(addend, offset, element_size),
                     .is_broadcast = !addend,
                     .run_stride = plane_stride},
          .upper_bound = upper_bound,
          .run_count = channel_count,
          .out_stride = plane_stride,
          .x_stride = plane_stride},
         n);
  const bool is_activation_applied_by_kernel = upper_bound > 0;
  if (activation.function == VELTActivationFunctionIdentity || is_activation_applied_by_kernel) return;
  const bool are_planes_contiguous = plane_stride == static_cast<ptrdiff_t>(n);
  if (are_planes_contiguous) {
    n *= channel_count;
    channel_count = 1;
  }
  for (size_t i = 0; i < channel_count; ++i) {
    apply_bias_and_activation(type, x, activation, n);
    x = offset_ptr(x, plane_stride, element_size);
  }
}

}  // namespace velt
