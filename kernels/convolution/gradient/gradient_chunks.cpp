#include "kernels/convolution/gradient/gradient_chunks.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/small_vector.h"
#include "foundation/work_split.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

// Maximum channels that a kernel call multiplies by the channels in the SIMD lanes.
constexpr size_t max_scalar_channels = 12;
// Maximum pixels for which a panel of 32 channels stays in L2.
constexpr size_t cached_panel_pixels = 2048;
// Maximum size of the packed pixels, in floats, if the order of summation requires that more pixels are packed together
// than fit into L2.
constexpr size_t max_packed_floats = size_t{1} << 21;
// Maximum number of partial sums that a thread keeps from one strip of pixels to the next.
constexpr size_t max_persistent_sums = size_t{1} << 20;

// Numbers of panels, channels, taps and images per chunk.
struct chunk_size { size_t panels, scalar_channels, taps, images; };
struct timed_chunk_size { chunk_size size; double time; };

// Returns the next smaller size to compare: half of `size`, or 0 if `size` is at most `min_size`.
size_t next_smaller_size(size_t size, size_t min_size) { return size > min_size ? (size + 1) / 2 : 0; }

using range_list = small_vector<range, 8>;
range_list list_subranges(range elements, size_t subrange_length) {
  range_list subranges;
  for_each_subrange(elements, subrange_length, [&](range subrange) { subranges.push_back(subrange); });
  return subranges;
}

// Returns the step between the windows along an axis, in inputs that have to be packed. If a window has a single
// element, the elements between the windows aren't packed.
size_t packed_step(const window_axis& axis) { return axis.window_size == 1 ? 1 : static_cast<size_t>(axis.step); }

enum class lane_channels { input, output };

class gradient_splitter {
 public:
  gradient_splitter(const convolution_shape& shape, const call_vector<weight_subset>& subsets, lane_channels in_lanes)
      : shape_(shape), subsets_(subsets), are_outputs_in_lanes_(in_lanes == lane_channels::output),
        inputs_per_output_(packed_step(shape.y_axis) * packed_step(shape.x_axis)) {
    for (const weight_subset& subset : subsets) {
      const bool continues_in_next_strip = splits_images(shape, subset.order) || !is_image_major(subset.order);
      if (continues_in_next_strip)
        max_persistent_sum_count_ = std::max(max_persistent_sum_count_, persistent_sum_count(subset.order));
      min_packed_pixels_ = std::max(min_packed_pixels_, min_packed_pixels(subset.order));
    }
    for (size_t i = 0; i < subsets.size(); ++i) {
      const bool continues_run = i > 0 && can_share_vector_pixels(subsets[i - 1], subsets[i]);
      if (!continues_run) subset_runs_.push_back(begin_run(i));
      ++subset_runs_.back().subsets.end;
      subset_runs_.back().scalar_channels += scalar_channels_of(subsets[i]).size();
    }
  }

  // Returns the chunk size with the shortest estimated time. A chunk has the weights between some channels in the SIMD
  // lanes, in panels of 32, and some scalar channels, which are those of the other operand. Compares the sizes that
  // result from halving the dimensions of a chunk repeatedly, if they are within the memory limits.
  timed_chunk_size find_fastest_size() const {
    const size_t vector_channels = are_outputs_in_lanes_ ? shape_.output_channels : shape_.input_channels;
    const size_t all_scalar_channels = are_outputs_in_lanes_ ? shape_.input_channels : shape_.output_channels;
    const size_t all_panels = ceil_div(vector_channels, panel_width);
    const bool can_split_images = can_sum_images_separately();
    constexpr size_t min_panels = 1, min_scalar_channels = 4, min_taps = 1;
    timed_chunk_size fastest{.size = {}, .time = std::numeric_limits<double>::max()};
    for (size_t panels = all_panels; panels > 0; panels = next_smaller_size(panels, min_panels))
      for (size_t scalar_channels = all_scalar_channels; scalar_channels > 0;
           scalar_channels = next_smaller_size(scalar_channels, min_scalar_channels))
        for (size_t taps = shape_.tap_count(); taps > 0; taps = next_smaller_size(taps, min_taps)) {
          chunk_size size{.panels = panels, .scalar_channels = scalar_channels, .taps = taps, .images = shape_.images};
          if (!fits_memory(size)) continue;
          keep_if_faster(size, fastest);
          if (!can_split_images) continue;
          size.images = 1;
          keep_if_faster(size, fastest);
        }
    return fastest;
  }

  // Lists the chunks of all weights (and of all images, if these are summed separately), and the tasks. A task has at
  // most the given size. A chunk has weights of a single subset, whose gradients are summed in the same order. Vector
  // channels are those in the SIMD lanes, and scalar channels are those of the other operand. A kernel call multiplies
  // by up to max_scalar_channels of these, so they are distributed evenly to the calls.
  gradient_chunks split_into_chunks(const chunk_size& size) const {
    const size_t vector_channels_per_chunk = size.panels * panel_width;
    const size_t kernel_calls = ceil_div(size.scalar_channels, max_scalar_channels);
    gradient_chunks result{.are_outputs_in_lanes = are_outputs_in_lanes_,
                           .scalar_channels_at_once = ceil_div(size.scalar_channels, kernel_calls),
                           .strip_pixels = max_pixels_per_strip(vector_channels_per_chunk, size.scalar_channels),
                           .chunks = {},
                           .tasks = {}};
    for (const range images : list_subranges({0, shape_.images}, size.images))
      for (const range taps : list_subranges({0, shape_.tap_count()}, size.taps))
        for (size_t group = 0; group < shape_.groups; ++group)
          for (const subset_run& run : subset_runs_) {
            const range run_vector_channels = vector_channels_of(subsets_[run.subsets.begin]);
            for (const range vector_channels : list_subranges(run_vector_channels, vector_channels_per_chunk)) {
              const auto add_chunk = [&](const weight_subset& subset, range scalar_channels, bool begins_task) {
                if (begins_task) result.tasks.push_back({result.chunks.size(), result.chunks.size()});
                ++result.tasks.back().end;
                result.chunks.push_back({.subset = subset,
                                         .group = group,
                                         .vector_channels = vector_channels,
                                         .scalar_channels = scalar_channels,
                                         .taps = taps,
                                         .images = images});
              };
              for_each_chunk(run, size.scalar_channels, add_chunk);
            }
          }
    return result;
  }

 private:
  // Successive subsets whose chunks can be in the same task: see can_share_vector_pixels.
  struct subset_run {
    range subsets;
    size_t panels;                       // of vector channels
    size_t panel_packing_time;           // estimated for one pixel of a panel: see estimate_task_time
    size_t scalar_channels;              // of all subsets
  };

  subset_run begin_run(size_t subset_index) const {
    const size_t vector_channels = vector_channels_of(subsets_[subset_index]).size();
    // Both were measured: with a single subset, the estimate is best if a panel always counts as full. Otherwise, it is
    // best to count half of the packed floats, or layers with few input channels would have them in the lanes, and take
    // up to 1.5 times as long.
    const bool has_single_subset = subsets_.size() == 1;
    return {.subsets = {subset_index, subset_index},
            .panels = ceil_div(vector_channels, panel_width),
            .panel_packing_time = has_single_subset ? panel_width : packed_width(vector_channels) / 2,
            .scalar_channels = 0};
  }

  // Whether chunks of two subsets can be in the same task: they need the same channels in the SIMD lanes, and strips
  // with the same pixels.
  bool can_share_vector_pixels(const weight_subset& a, const weight_subset& b) const {
    const range a_channels = vector_channels_of(a), b_channels = vector_channels_of(b);
    if (a_channels.begin != b_channels.begin || a_channels.end != b_channels.end) return false;
    const auto is_interleaved = [](gradient_order order) { return !is_image_major(order) && !is_row_major(order); };
    return a.order == b.order || (is_interleaved(a.order) && is_interleaved(b.order));
  }

  // Calls add_chunk(subset, scalar_channels, begins_task) for the chunks of a run. A task has as many successive chunks
  // as have up to `max_task_channels` scalar channels together.
  template <class F> void for_each_chunk(const subset_run& run, size_t max_task_channels, F add_chunk) const {
    size_t task_channels = max_task_channels;            // so that the first chunk begins a task
    for (size_t i = run.subsets.begin; i < run.subsets.end; ++i)
      for_each_subrange(scalar_channels_of(subsets_[i]), max_task_channels, [&](range scalar_channels) {
        task_channels += scalar_channels.size();
        const bool begins_task = task_channels > max_task_channels;
        if (begins_task) task_channels = scalar_channels.size();
        add_chunk(subsets_[i], scalar_channels, begins_task);
      });
  }

  size_t count_tasks(const subset_run& run, size_t max_task_channels) const {
    const bool has_single_subset = run.subsets.size() == 1;
    if (has_single_subset) return ceil_div(run.scalar_channels, max_task_channels);
    size_t count = 0;
    for_each_chunk(run, max_task_channels, [&](const weight_subset&, range, bool begins_task) {
      if (begins_task) ++count;
    });
    return count;
  }

  // Returns the number of pixels that have to be packed together.
  size_t min_packed_pixels(gradient_order order) const {
    const bool needs_row_of_all_images = is_row_major(order) && !is_pointwise(shape_);
    if (needs_row_of_all_images) return shape_.images * static_cast<size_t>(shape_.x_axis.out_size);
    return splits_images(shape_, order) ? 2 * cached_pixels : shape_.output_plane_size();
  }

  // Replaces `fastest` if chunks of this size have a shorter estimated time.
  void keep_if_faster(const chunk_size& size, timed_chunk_size& fastest) const {
    const double time = estimate_time(size);
    if (time < fastest.time) fastest = {.size = size, .time = time};
  }

  // Whether a chunk is within the memory limits, or so small that it can't be split further.
  bool fits_memory(const chunk_size& size) const {
    const size_t vector_channels = size.panels * panel_width;
    const bool has_single_kernel_call = size.panels == 1 && size.scalar_channels <= max_scalar_channels;
    const size_t packed_floats = min_packed_pixels_ * (vector_channels + size.scalar_channels);
    if (packed_floats > max_packed_floats && !has_single_kernel_call) return false;
    const size_t sum_count = vector_channels * size.scalar_channels * size.taps *
                             persistent_sums_per_weight(vector_channels, size.scalar_channels);
    return sum_count <= max_persistent_sums || (has_single_kernel_call && size.taps == 1);
  }

  // Returns the number of sums per weight that are kept from one strip of pixels to the next: the total of the previous
  // images, and partial sums that continue.
  size_t persistent_sums_per_weight(size_t vector_channels, size_t scalar_channels) const {
    const size_t pixel_count = shape_.images * shape_.output_plane_size();
    const bool has_single_strip = pixel_count <= max_pixels_per_strip(vector_channels, scalar_channels);
    return has_single_strip ? 1 : 1 + max_persistent_sum_count_;
  }

  // Returns the maximum number of pixels that are packed and summed together (a strip): the pixels of 32 channels stay
  // in L2, and those of all channels have at most max_packed_floats.
  size_t max_pixels_per_strip(size_t vector_channels, size_t scalar_channels) const {
    const size_t cached_pixels_per_strip =
        are_outputs_in_lanes_ ? cached_panel_pixels : cached_panel_pixels / inputs_per_output_;
    const size_t max_packed_pixels = max_packed_floats / (vector_channels + scalar_channels);
    return std::max<size_t>(std::min(cached_pixels_per_strip, max_packed_pixels), 1);
  }

  // Whether the gradients of the images can be computed independently and added at the end. This is so for orders of
  // summation that add one image after another.
  bool can_sum_images_separately() const {
    const bool can_use_threads = shape_.images > 1 && resolve_thread_count(shape_.threads) > 1;
    if (!can_use_threads || !is_image_major(subsets_.front().order)) return false;
    const size_t weight_count =
        shape_.groups * shape_.output_channels * shape_.input_channels * shape_.tap_count();
    return shape_.images * weight_count <= max_packed_floats;
  }

  range vector_channels_of(const weight_subset& subset) const {
    return are_outputs_in_lanes_ ? subset.output_channels : subset.input_channels;
  }
  range scalar_channels_of(const weight_subset& subset) const {
    return are_outputs_in_lanes_ ? subset.input_channels : subset.output_channels;
  }

  // Returns the estimated time for all tasks on all threads, per output pixel: see estimate_task_time. A task is
  // smaller than `size` if its subsets have fewer channels.
  double estimate_time(const chunk_size& size) const {
    // Most layers have a single run, so the divisions in this loop don't cost time for small ones.
    size_t channel_splits = count_channel_splits(subset_runs_.front(), size);
    double mean_task_time = estimate_task_time(size, subset_runs_.front());
    for (size_t i = 1; i < subset_runs_.size(); ++i) {
      const size_t run_splits = count_channel_splits(subset_runs_[i], size);
      const double run_time = static_cast<double>(run_splits) * estimate_task_time(size, subset_runs_[i]);
      const double total_time = static_cast<double>(channel_splits) * mean_task_time + run_time;
      channel_splits += run_splits;
      mean_task_time = total_time / static_cast<double>(channel_splits);
    }
    const size_t tap_splits = ceil_div(shape_.tap_count(), size.taps), image_splits = shape_.images / size.images;
    const size_t task_count = channel_splits * shape_.groups * tap_splits * image_splits;
    const size_t time_in_tasks = estimate_time_of_chunks(task_count, resolve_thread_count(shape_.threads));
    return static_cast<double>(time_in_tasks) * mean_task_time / static_cast<double>(image_splits);
  }
  size_t count_channel_splits(const subset_run& run, const chunk_size& size) const {
    return ceil_div(run.panels, size.panels) * count_tasks(run, size.scalar_channels);
  }

  // Returns the estimated time of a task per output pixel: for its products, for partial sums that are stored after
  // each strip of pixels, for writing the gradients, and for packing both operands. The unit is the time for
  // multiplying a panel by one channel of the other operand, or for packing one float.
  double estimate_task_time(chunk_size size, const subset_run& run) const {
    size.panels = std::min(size.panels, run.panels);
    size.scalar_channels = std::min(size.scalar_channels, run.scalar_channels);
    // For each pixel, a kernel call multiplies a panel by up to max_scalar_channels channels. It also has to load the
    // panel, which counts as one more channel.
    const size_t kernel_calls = ceil_div(size.scalar_channels, max_scalar_channels);
    const auto mac_time = static_cast<double>(size.taps * size.panels * (size.scalar_channels + kernel_calls));
    // Partial sums that continue in the next strip are stored and loaded again. For each of them, this takes a
    // hundredth of the time for the products. The total of a weight doesn't count, since it is always stored.
    const size_t continued_sums = persistent_sums_per_weight(size.panels * panel_width, size.scalar_channels) - 1;
    const double continued_sums_time = mac_time * static_cast<double>(continued_sums) / 100;

    const auto vector_channels = static_cast<double>(size.panels * panel_width);
    const auto scalar_channels = static_cast<double>(size.scalar_channels);
    // With 1 x 1 kernels, the gradients of a panel are only contiguous in the result if input channels are in the
    // lanes. With larger kernels, they are strided in both cases, so the time for writing them doesn't matter for the
    // choice.
    const bool has_strided_result = are_outputs_in_lanes_ && shape_.tap_count() == 1;
    const auto pixel_count = static_cast<double>(shape_.images * shape_.output_plane_size());
    constexpr double strided_write_time = 2;             // for a weight
    const double write_time =
        has_strided_result ? strided_write_time * vector_channels * scalar_channels / pixel_count : 0;

    // For each output pixel, one pixel of `dy` and inputs_per_output_ pixels of the input are packed. Packing strided
    // floats also loads the floats between them.
    const size_t column_stride = shape_.x_axis.window_size == 1 ? static_cast<size_t>(shape_.x_axis.step) : 1;
    const auto input_packing_time = static_cast<double>(inputs_per_output_ * column_stride);
    const auto panels_packing_time = static_cast<double>(size.panels * run.panel_packing_time);
    const double vector_packing_time = panels_packing_time * (are_outputs_in_lanes_ ? 1 : input_packing_time);
    const double scalar_packing_time = scalar_channels * (are_outputs_in_lanes_ ? input_packing_time : 1);
    return mac_time + continued_sums_time + write_time + vector_packing_time + scalar_packing_time;
  }

  const convolution_shape& shape_;
  const call_vector<weight_subset>& subsets_;
  small_vector<subset_run, 4> subset_runs_;
  const bool are_outputs_in_lanes_;
  const size_t inputs_per_output_;       // input pixels to pack for each output pixel
  // Maximum partial sums of a weight that are kept from one strip of pixels to the next.
  size_t max_persistent_sum_count_ = 0;
  size_t min_packed_pixels_ = 1;         // pixels that have to be packed together
};

}  // namespace

gradient_chunks split_gradient_into_chunks(const convolution_shape& shape) {
  const call_vector<weight_subset> subsets = plan_gradient_orders(shape);
  const gradient_splitter inputs_in_lanes(shape, subsets, lane_channels::input);
  const gradient_splitter outputs_in_lanes(shape, subsets, lane_channels::output);
  const timed_chunk_size fastest_with_inputs = inputs_in_lanes.find_fastest_size();
  const timed_chunk_size fastest_with_outputs = outputs_in_lanes.find_fastest_size();
  if (fastest_with_outputs.time < fastest_with_inputs.time)
    return outputs_in_lanes.split_into_chunks(fastest_with_outputs.size);
  return inputs_in_lanes.split_into_chunks(fastest_with_inputs.size);
}

}  // namespace velt
