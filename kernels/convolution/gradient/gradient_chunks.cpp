#include "kernels/convolution/gradient/gradient_chunks.h"

#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr size_t max_scalar_channels = 12;             // maximum channels that a kernel call multiplies by the channels
                                                       // in the SIMD lanes
constexpr size_t cached_panel_pixels = 2048;           // maximum pixels for which a panel of 32 channels stays in L2
// Maximum size of the packed pixels, in floats, if the order of summation requires that more pixels are packed together
// than fit into L2.
constexpr size_t max_packed_floats = size_t{1} << 21;
// Maximum number of partial sums that a thread keeps from one strip of pixels to the next.
constexpr size_t max_persistent_sums = size_t{1} << 20;

struct chunk_size { size_t panels, scalar_channels, taps, images; };

class gradient_splitter {
 public:
  gradient_splitter(const convolution_shape& shape, const std::vector<weight_subset>& subsets,
                    bool are_outputs_in_lanes)
      : shape_(shape), subsets_(subsets), are_outputs_in_lanes_(are_outputs_in_lanes),
        inputs_per_output_(static_cast<size_t>((shape.y_axis.window_size == 1 ? 1 : shape.y_axis.step) *
                                               (shape.x_axis.window_size == 1 ? 1 : shape.x_axis.step))) {
    for (const weight_subset& subset : subsets) {
      const bool needs_image_rows = is_row_major(subset.order) && !is_pointwise(shape),
                 has_image_splits = splits_images(shape, subset.order);
      if (has_image_splits || !is_image_major(subset.order))
        max_persistent_sum_count_ = std::max(max_persistent_sum_count_, persistent_sum_count(subset.order));
      min_packed_pixels_ =
          std::max(min_packed_pixels_, needs_image_rows   ? shape.images * static_cast<size_t>(shape.x_axis.out_size)
                                       : has_image_splits ? 2 * cached_pixels
                                                          : shape.output_plane_size());
    }
  }

  // Calls visit_size(chunk_size) for all sizes that result from halving the dimensions of a chunk repeatedly, if they
  // are within the memory limits.
  template <class F> void for_each_chunk_size(F&& visit_size) const {
    const size_t vector_channels = are_outputs_in_lanes_ ? shape_.output_channels : shape_.input_channels,
                 scalar_channels = are_outputs_in_lanes_ ? shape_.input_channels : shape_.output_channels;
    const auto next_smaller = [](size_t size, size_t min_size) { return size > min_size ? (size + 1) / 2 : 0; };
    for (size_t panels = ceil_div(vector_channels, panel_width); panels > 0; panels = next_smaller(panels, 1))
      for (size_t scalar_channel_count = scalar_channels; scalar_channel_count > 0;
           scalar_channel_count = next_smaller(scalar_channel_count, 4))
        for (size_t taps = shape_.tap_count(); taps > 0; taps = next_smaller(taps, 1)) {
          const size_t vector_channel_count = panels * panel_width,
                       sum_count = vector_channel_count * scalar_channel_count * taps *
                                   persistent_sums_per_weight(vector_channel_count, scalar_channel_count);
          const bool is_single_call = panels == 1 && scalar_channel_count <= max_scalar_channels;
          if (!(is_single_call && taps == 1) && sum_count > max_persistent_sums) continue;
          if (!is_single_call && min_packed_pixels_ * (vector_channel_count + scalar_channel_count) > max_packed_floats)
            continue;
          visit_size(chunk_size{panels, scalar_channel_count, taps, shape_.images});
          if (can_split_images()) visit_size(chunk_size{panels, scalar_channel_count, taps, 1});
        }
  }

  double estimate_time(const chunk_size& size) const {
    size_t chunk_count = 0;
    for (const weight_subset& subset : subsets_)
      chunk_count += ceil_div(length(vector_channels_of(subset)), size.panels * panel_width) *
                     ceil_div(length(scalar_channels_of(subset)), size.scalar_channels);
    const size_t threads = resolve_thread_count(shape_.threads), image_splits = shape_.images / size.images,
                 time_units = estimate_time_of_chunks(
                     chunk_count * shape_.groups * ceil_div(shape_.tap_count(), size.taps) * image_splits, threads);
    return static_cast<double>(time_units) * estimate_chunk_time(size) / static_cast<double>(image_splits);
  }

  gradient_chunks split_into_chunks(const chunk_size& size) const {
    gradient_chunks result{are_outputs_in_lanes_,
                           ceil_div(size.scalar_channels, ceil_div(size.scalar_channels, max_scalar_channels)),
                           max_pixels_per_strip(size.panels * panel_width, size.scalar_channels), {}};
    for_each_subrange({0, shape_.images}, size.images, [&](range images) {
      for_each_subrange({0, shape_.tap_count()}, size.taps, [&](range taps) {
        for (size_t group = 0; group < shape_.groups; ++group)
          for (const weight_subset& subset : subsets_)
            for_each_subrange(vector_channels_of(subset), size.panels * panel_width, [&](range vector_channels) {
              for_each_subrange(scalar_channels_of(subset), size.scalar_channels, [&](range scalar_channels) {
                result.chunks.push_back({subset, group, vector_channels, scalar_channels, taps, images});
              });
            });
      });
    });
    return result;
  }

 private:
  // Returns the number of sums per weight that are kept from one strip of pixels to the next: the total of the previous
  // images, and partial sums that continue.
  size_t persistent_sums_per_weight(size_t vector_channels, size_t scalar_channels) const {
    return 1 + (shape_.images * shape_.output_plane_size() <= max_pixels_per_strip(vector_channels, scalar_channels)
                    ? 0
                    : max_persistent_sum_count_);
  }

  // Returns the maximum number of pixels that are packed and summed together (a strip): the pixels of 32 channels stay
  // in L2, and those of all channels have at most max_packed_floats.
  size_t max_pixels_per_strip(size_t vector_channels, size_t scalar_channels) const {
    const size_t cached_pixels_per_strip =
        are_outputs_in_lanes_ ? cached_panel_pixels : cached_panel_pixels / inputs_per_output_;
    return std::max<size_t>(std::min(cached_pixels_per_strip, max_packed_floats / (vector_channels + scalar_channels)),
                            1);
  }

  // Whether the gradients of the images can be computed independently and added at the end. This is so for orders of
  // summation that add one image after another.
  bool can_split_images() const {
    return is_image_major(subsets_.front().order) && shape_.images > 1 && resolve_thread_count(shape_.threads) > 1 &&
           shape_.images * shape_.groups * shape_.output_channels * shape_.input_channels * shape_.tap_count() <=
               max_packed_floats;
  }

  range vector_channels_of(const weight_subset& subset) const {
    return are_outputs_in_lanes_ ? subset.output_channels : subset.input_channels;
  }
  range scalar_channels_of(const weight_subset& subset) const {
    return are_outputs_in_lanes_ ? subset.input_channels : subset.output_channels;
  }

  // Returns the estimated time of a chunk per output pixel. The unit is the time for multiplying a panel by one channel
  // of the other operand, or for packing one float. Packing strided floats also loads the floats between them.
  double estimate_chunk_time(const chunk_size& size) const {
    const auto mac_time =
                   static_cast<double>(size.taps * size.panels *
                                       (size.scalar_channels + ceil_div(size.scalar_channels, max_scalar_channels))),
               vector_channels = static_cast<double>(size.panels * panel_width),
               scalar_channels = static_cast<double>(size.scalar_channels);
    const auto input_pixels = static_cast<double>(
        inputs_per_output_ * static_cast<size_t>(shape_.x_axis.window_size == 1 ? shape_.x_axis.step : 1));
    // With 1 x 1 kernels, the gradients of a panel are only contiguous in the result if input channels are in the
    // lanes.
    const double write_time =
        are_outputs_in_lanes_ && shape_.tap_count() == 1
            ? 2 * vector_channels * scalar_channels / static_cast<double>(shape_.images * shape_.output_plane_size())
            : 0;
    const double persistent_sums_time =
        mac_time *
        static_cast<double>(persistent_sums_per_weight(size.panels * panel_width, size.scalar_channels) - 1) / 100;
    return mac_time + persistent_sums_time + write_time + vector_channels * (are_outputs_in_lanes_ ? 1 : input_pixels) +
           scalar_channels * (are_outputs_in_lanes_ ? input_pixels : 1);
  }

  const convolution_shape& shape_;
  const std::vector<weight_subset>& subsets_;
  const bool are_outputs_in_lanes_;
  // Input pixels to pack for each output pixel. For an axis whose windows have a single element, the elements between
  // the windows aren't packed.
  const size_t inputs_per_output_;
  // max_persistent_sum_count_: partial sums of a weight that are kept from one strip of pixels to the next.
  // min_packed_pixels_: pixels that have to be packed together.
  size_t max_persistent_sum_count_ = 0, min_packed_pixels_ = 1;
};

}  // namespace

gradient_chunks split_gradient_into_chunks(const convolution_shape& shape) {
  const std::vector<weight_subset> subsets = plan_gradient_orders(shape);
  const gradient_splitter inputs_in_lanes(shape, subsets, false), outputs_in_lanes(shape, subsets, true);
  chunk_size size{};
  const gradient_splitter* best = nullptr;
  double min_time = std::numeric_limits<double>::max();
  for (const gradient_splitter* splitter : {&inputs_in_lanes, &outputs_in_lanes})
    splitter->for_each_chunk_size([&](const chunk_size& candidate) {
      if (const double time = splitter->estimate_time(candidate); time < min_time)
        min_time = time, size = candidate, best = splitter;
    });
  return best->split_into_chunks(size);
}

}  // namespace velt
