#include "kernels/normalization/l2_norm.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/normalization/input_elements.h"

#include <algorithm>
#include <cmath>

namespace velt {

// Divides the elements of each group by the root of their sum of squares, or of their mean of squares, and multiplies
// them by the scale. With a mean of squares, x / sqrt(sum / n + epsilon) is computed as
// x * sqrt(n) / sqrt(sum + epsilon * n), where n is the group size. `numerator` is sqrt(n) then.
void apply_l2_norm(const spatial_norm& settings, const l2_norm_plan& groups, VELTDataType type, const void* x,
                   void* out, const void* scale) {
  constexpr size_t x_index = 0, out_index = 1, scale_index = 2;        // of the plan's operands
  const float_tensor in(type_descriptor(type), x);
  const input_elements elements(in);
  const auto group_size = static_cast<float>(groups.group_size());
  const float numerator = settings.uses_mean ? std::sqrt(group_size) : 1;
  // With `rounds_each_step`, epsilon is added to the mean later. Otherwise, sums of squares start with epsilon.
  const float initial_sum = settings.rounds_each_step ? 0 : (settings.epsilon * numerator) * numerator;
  const inverse_norm_settings norm_settings = {.rounds_each_step = settings.rounds_each_step,
                                               .inverse_count = 1 / group_size,
                                               .epsilon = settings.epsilon,
                                               .root_epsilon = settings.root_epsilon,
                                               .numerator = numerator};
  const element_kernels& kernels = *find_normalization_kernels(type);
  groups.for_each_group_chunk(settings.threads, [&](const l2_norm_plan::group_chunk& chunk) {
    static constexpr float zero_means[l2_norm_plan::max_groups] = {};
    float inverse_norms[l2_norm_plan::max_groups];
    groups.sum_groups(elements, chunk, zero_means, inverse_norms, initial_sum);
    select_kernels_for_cpu(normalizations).compute_inverse_norms(inverse_norms, chunk.group_count, norm_settings);
    // A batch has one run of each group in the chunk, so run k needs inverse_norms[k].
    groups.visit_run_batches(chunk, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
      const void* const scale_data = scale ? element_ptr(scale, type, offset[scale_index]) : nullptr;
      kernels.scale_rows({.out = element_ptr(out, type, offset[out_index]),
                          .x = element_ptr(x, type, offset[x_index]),
                          .out_stride = stride[out_index],
                          .x_stride = stride[x_index],
                          .rows = run_count,
                          .n = n,
                          .scale = {.data = scale_data, .is_broadcast = groups.is_broadcast(scale_index)},
                          .inverse_norms = inverse_norms,
                          .norm_before_scale = settings.norm_before_scale});
    });
  });
}

// --- Local response -------------------------------------------------------------------------------------

namespace {

// Number of columns in a tile. A tile has all channels of these columns, and stays in the cache.
constexpr size_t max_columns = 64;
// Up to this window size, without the channel itself, each sum is computed from all its terms. For larger windows, this
// would take too long, so sums are updated from channel to channel.
constexpr size_t max_resummed_window = 32;
// `sum_columns` adds squared distances from means, so means of 0 make it add squares.
constexpr float zero_means[max_columns] = {};

// A range of adjacent positions in all channels. Each channel is a row.
struct channel_rows {
  const view &x, &out;
  ptrdiff_t x_offset, out_offset;              // of the first position in the first channel
  ptrdiff_t x_stride, out_stride;              // of the channels
  size_t channels, columns;

  const std::byte* input_row(size_t channel) const {
    return element_ptr(x, x_offset + static_cast<ptrdiff_t>(channel) * x_stride);
  }
  std::byte* output_row(size_t channel) const {
    return element_ptr(out, out_offset + static_cast<ptrdiff_t>(channel) * out_stride);
  }
};

// Sums of squares over a window of channels, for large windows. When the window moves, one channel is added and another
// one is subtracted.
class sliding_square_sum {
 public:
  sliding_square_sum(const channel_rows& channel_data, const element_kernels& kernels)
      : channel_data_(channel_data), kernels_(kernels) {}

  void add_channel(size_t channel) { add_squares(channel, 1); }
  void subtract_channel(size_t channel) { add_squares(channel, -1); }
  void copy_to(float* sums) const { std::copy_n(sums_, channel_data_.columns, sums); }

 private:
  void add_squares(size_t channel, double sign) {
    constexpr size_t single_row = 1;
    constexpr ptrdiff_t unused_stride = 0;
    float squares[max_columns] = {};
    kernels_.sum_columns(squares, channel_data_.input_row(channel), channel_data_.columns, single_row, unused_stride,
                         zero_means);
    for (size_t column = 0; column < channel_data_.columns; ++column) sums_[column] += sign * squares[column];
  }

  const channel_rows& channel_data_;
  const element_kernels& kernels_;
  double sums_[max_columns] = {};
};

// Normalizes all channels of up to `max_columns` adjacent positions. A column has all channels of a position. For each
// channel, sums the squares of the channels in its window, which has up to `half_window` channels before and after it:
// `sum_columns` adds squared distances from the means, which are 0 here. For large windows, the sums are updated from
// channel to channel instead.
void normalize_columns(const local_response_settings& settings, const channel_rows& channel_data,
                       const element_kernels& kernels) {
  const size_t half_window = static_cast<size_t>(settings.size) / 2;
  const bool uses_running_sum = half_window > max_resummed_window / 2;
  sliding_square_sum running_sums(channel_data, kernels);
  size_t next_channel = 0;                     // first channel that isn't in `running_sums` yet
  for (size_t channel = 0; channel < channel_data.channels; ++channel) {
    const size_t first_channel = channel - std::min(channel, half_window);
    const size_t end_channel = std::min(channel_data.channels, channel + half_window + 1);
    float sums[max_columns] = {};
    if (uses_running_sum) {
      for (; next_channel < end_channel; ++next_channel) running_sums.add_channel(next_channel);
      if (channel > half_window) running_sums.subtract_channel(first_channel - 1);
      running_sums.copy_to(sums);
    } else {
      kernels.sum_columns(sums, channel_data.input_row(first_channel), channel_data.columns,
                          end_channel - first_channel, channel_data.x_stride, zero_means);
    }
    kernels.apply_local_response(channel_data.output_row(channel), channel_data.input_row(channel), sums,
                                 channel_data.columns, settings.alpha, 1 / static_cast<float>(settings.size),
                                 settings.k, settings.beta);
  }
}

}  // namespace

// Divides each element by a power of the sum of squares over the neighboring channels at the same position. So each
// position of the image is a group that has the elements of all channels. `split_off_group_run` makes runs of adjacent
// positions, which are called columns. Threads get chunks of columns, and process them in tiles of up to `max_columns`.
void apply_local_response_norm(const local_response_settings& settings, const view& x, const view& out) {
  constexpr size_t channel_axis = 1;
  const size_t channels = x.size[channel_axis];
  const element_kernels& kernels = *find_normalization_kernels(x.data_type);
  axis_plan<2> plan = plan_axes<2>({x, out}, 1u << channel_axis, innermost_axis::last);
  plan.split_off_group_run();
  const loop_nest<2>& positions = plan.group_nest;
  if (plan.reduced_nest.run_count() == 0 || positions.run_count() == 0) return;
  const auto normalize_tile = [&](const std::array<ptrdiff_t, 2>& run_offset, range columns) {
    const auto first_column = static_cast<ptrdiff_t>(columns.begin);
    normalize_columns(settings,
                      {.x = x,
                       .out = out,
                       .x_offset = run_offset[0] + first_column,
                       .out_offset = run_offset[1] + first_column,
                       .x_stride = x.stride[channel_axis],
                       .out_stride = out.stride[channel_axis],
                       .channels = channels,
                       .columns = columns.size()},
                      kernels);
  };
  const work_split split = split_groups({.run_count = positions.run_count(),
                                         .run_length = positions.run_length,
                                         .group_size = channels,
                                         .single_thread = settings.threads == 1});
  for_each_chunk(split, positions.run_length, settings.threads, [&](range runs, size_t first_column, size_t n) {
    const range columns = {first_column, first_column + n};
    for_each_run(positions, runs, [&](const auto& run_offset, size_t) {
      for_each_subrange(columns, max_columns, [&](range tile) { normalize_tile(run_offset, tile); });
    });
  });
}

}  // namespace velt
