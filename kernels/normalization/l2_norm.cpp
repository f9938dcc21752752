#include "kernels/normalization/l2_norm.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/normalization/input_elements.h"

#include <algorithm>
#include <cmath>

namespace velt {
void apply_l2_norm(const spatial_norm& settings, const l2_norm_plan& groups, VELTDataType type, const void* x,
                   void* out, const void* scale) {
  const float_tensor in(type_descriptor(type), x);
  const input_elements elements(in);
  const element_kernels& kernels = *find_normalization_kernels(type);
  const float count = static_cast<float>(groups.group_size()), numerator = settings.uses_mean ? std::sqrt(count) : 1;
  const inverse_norm_settings norm_settings{settings.rounds_each_step, 1 / count, settings.epsilon,
                                            settings.root_epsilon, numerator};
  const float initial_sum = settings.rounds_each_step ? 0 : (settings.epsilon * numerator) * numerator;
  static constexpr float zero_means[l2_norm_plan::max_groups] = {};
  groups.for_each_group_chunk(settings.threads, [&](const l2_norm_plan::group_chunk& chunk) {
    float inverse_norms[l2_norm_plan::max_groups];
    groups.sum_groups(elements, chunk, zero_means, inverse_norms, initial_sum);
    select_kernels_for_cpu(normalizations).compute_inverse_norms(inverse_norms, chunk.group_count, norm_settings);
    groups.visit_run_batches(chunk, [&](const auto& offset, const auto& stride, size_t n, size_t run_count) {
      const normalization_operand scale_operand{scale ? element_ptr(scale, type, offset[2]) : nullptr,
                                                groups.is_broadcast(2)};
      kernels.scale_rows({element_ptr(out, type, offset[1]), element_ptr(x, type, offset[0]), stride[1], stride[0],
                          run_count, n, scale_operand, inverse_norms, settings.norm_before_scale});
    });
  });
}

// --- Local response -------------------------------------------------------------------------------------

namespace {

constexpr size_t max_columns = 64;             // number of columns in a tile; a tile has all channels of these columns,
                                               // and stays in the cache
constexpr size_t max_resummed_window = 32;     // maximum window size, without the channel itself, for which each sum is
                                               // computed from all its terms; for larger windows, sums are updated from
                                               // channel to channel

// A range of adjacent positions in all channels. Each channel is a row.
struct channel_rows {
  const view &x, &out;
  ptrdiff_t x_offset, out_offset, x_stride, out_stride;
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
  void add_channel(size_t channel, double sign) {
    constexpr float zeros[max_columns] = {};
    float squares[max_columns] = {};
    kernels_.sum_columns(squares, channel_data_.input_row(channel), channel_data_.columns, 1, 0, zeros);
    for (size_t column = 0; column < channel_data_.columns; ++column) sums_[column] += sign * squares[column];
  }
  void copy_to(float* sums) const { std::copy_n(sums_, channel_data_.columns, sums); }

 private:
  const channel_rows& channel_data_;
  const element_kernels& kernels_;
  double sums_[max_columns] = {};
};

void normalize_columns(const local_response_settings& settings, const channel_rows& channel_data,
                       const element_kernels& kernels) {
  constexpr float zeros[max_columns] = {};
  const size_t half_window = static_cast<size_t>(settings.size) / 2;
  const bool uses_running_sum = half_window > max_resummed_window / 2;
  sliding_square_sum running_sums(channel_data, kernels);
  for (size_t channel = 0, next_channel = 0; channel < channel_data.channels; ++channel) {
    const size_t first_channel = channel - std::min(channel, half_window),
                 end_channel = std::min(channel_data.channels, channel + half_window + 1);
    float sums[max_columns] = {};
    if (uses_running_sum) {
      for (; next_channel < end_channel; ++next_channel) running_sums.add_channel(next_channel, 1);
      if (channel > half_window) running_sums.add_channel(channel - half_window - 1, -1);
      running_sums.copy_to(sums);
    } else {
      kernels.sum_columns(sums, channel_data.input_row(first_channel), channel_data.columns,
                          end_channel - first_channel, channel_data.x_stride, zeros);
    }
    kernels.apply_local_response(channel_data.output_row(channel), channel_data.input_row(channel), sums,
                                 channel_data.columns, settings.alpha, 1 / static_cast<float>(settings.size),
                                 settings.k, settings.beta);
  }
}

}  // namespace

void apply_local_response_norm(const local_response_settings& settings, const view& x, const view& out) {
  const element_kernels& kernels = *find_normalization_kernels(x.data_type);
  axis_plan<2> plan = plan_axes<2>({x, out}, 1u << 1, innermost_axis::last);
  plan.split_off_group_run();
  if (plan.reduced_nest.run_count() == 0 || plan.group_nest.run_count() == 0) return;
  const work_split split =
      split_groups(plan.group_nest.run_count(), plan.group_nest.run_length, x.size[1], settings.threads == 1);
  for_each_chunk(split, plan.group_nest.run_length, settings.threads, [&](range runs, size_t column, size_t n) {
    for_each_run(plan.group_nest, runs, [&](const auto& group_offsets, size_t) {
      for (size_t first_column = column; first_column < column + n; first_column += max_columns) {
        const auto offset = static_cast<ptrdiff_t>(first_column);
        normalize_columns(settings,
                          {x, out, group_offsets[0] + offset, group_offsets[1] + offset, x.stride[1], out.stride[1],
                           x.size[1], std::min(max_columns, column + n - first_column)},
                          kernels);
      }
    });
  });
}

}  // namespace velt
