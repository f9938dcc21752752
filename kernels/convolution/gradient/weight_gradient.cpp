// Weight gradients with input or output channels in the SIMD lanes. The channels in the lanes are multiplied by a few
// channels of the other operand.
#include "foundation/precise_sums.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/factor_offsets.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_chunks.h"
#include "kernels/reduction/reduction.h"
#include "kernels/vector/vector.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <bit>
#include <new>

namespace velt {
namespace {

// The arguments that all chunks of a gradient share.
struct gradient_task {
  const convolution_shape& shape;
  const float *input, *dy;
  const gradient_chunks plan = split_gradient_into_chunks(shape);
};

// Sums the gradients of the weights in a chunk.
class weight_summation {
 public:
  weight_summation(const gradient_task& task, const gradient_chunk& chunk)
      : task_(task), chunk_(chunk), planes_(task.shape, chunk.subset.order, task.input, task.dy),
        strips_(split_into_strips(planes_.shape, chunk.images, chunk.subset.order, task.plan.strip_pixels)),
        are_strips_merged_(strips_[0].finishes_sums),
        vector_width_(std::clamp<size_t>(std::bit_ceil(length(chunk.vector_channels)), 8, panel_width)),
        vector_packer_(make_packer(task.plan.are_outputs_in_lanes, chunk.vector_channels, vector_width_)),
        scalar_packer_(
            make_packer(!task.plan.are_outputs_in_lanes, chunk.scalar_channels, task.plan.scalar_channels_at_once)),
        tile_floats_((are_strips_merged_ ? 1 : 1 + persistent_sum_count(chunk.subset.order)) *
                     task.plan.scalar_channels_at_once * panel_width) {
    const size_t sum_floats =
                     vector_packer_.panel_count() * scalar_packer_.panel_count() * length(chunk.taps) * tile_floats_,
                 strip_floats =
                     are_strips_merged_ ? max_unmerged_sums * task.plan.scalar_channels_at_once * panel_width : 0;
    buffer_ = platform::allocate_floats(sum_floats + strip_floats + vector_packer_.required_floats() +
                                        scalar_packer_.required_floats());
    sums_ = buffer_.get();
    strip_sums_ = sums_ + sum_floats;
    vector_packer_.set_buffer(strip_sums_ + strip_floats),
        scalar_packer_.set_buffer(strip_sums_ + strip_floats + vector_packer_.required_floats());
  }

  void sum_strips() {
    const bool are_outputs_in_lanes = task_.plan.are_outputs_in_lanes;
    factor_offsets mac_lists(planes_.shape,
                                 {vector_width_, task_.plan.scalar_channels_at_once, are_outputs_in_lanes});
    for (const pixel_strip& strip : strips_) {
      vector_packer_.pack_area(are_outputs_in_lanes ? strip.output_area : strip.input_area);
      scalar_packer_.pack_area(are_outputs_in_lanes ? strip.input_area : strip.output_area);
      mac_lists.build_mac_lists(chunk_.subset, chunk_.taps, strip);
      sum_strip(mac_lists, strip.is_first);
    }
  }

  // Stores the gradients of the chunk. `result` has the gradients of all weights in the chunk's group.
  void write_gradient(float* result) const {
    const size_t input_stride = task_.shape.tap_count(), output_stride = task_.shape.input_channels * input_stride,
                 vector_stride = task_.plan.are_outputs_in_lanes ? output_stride : input_stride,
                 scalar_stride = task_.plan.are_outputs_in_lanes ? input_stride : output_stride;
    for_each_tile([&](size_t vector_panel, size_t scalar_panel, size_t tap, const float* sums) {
      if (tap > 0) return;                             // the gradients of all taps are stored together
      const range vector_channels = vector_packer_.panel_channels(vector_panel),
                  scalar_channels = scalar_packer_.panel_channels(scalar_panel);
      float* out =
          result + vector_channels.begin * vector_stride + scalar_channels.begin * scalar_stride + chunk_.taps.begin;
      if (scalar_stride == 1)
        return transpose_2d(sizeof(float), length(vector_channels), length(scalar_channels), sums, panel_width, out,
                            vector_stride);
      for (size_t channel = scalar_channels.begin; channel < scalar_channels.end;
           ++channel, sums += panel_width, out += scalar_stride) {
        if (vector_stride == 1) std::copy_n(sums, length(vector_channels), out);
        else
          transpose_2d(sizeof(float), length(vector_channels), length(chunk_.taps), sums, tile_floats_, out,
                       vector_stride);
      }
    });
  }

 private:
  area_packer make_packer(bool is_output, range channels, size_t width) const {
    channel_planes planes = is_output ? planes_.dy : planes_.input;
    planes.data +=
        chunk_.group * (is_output ? task_.shape.output_channels : task_.shape.input_channels) * planes.channel_stride;
    return {planes, channels, width,
            max_strip_pixels(strips_, is_output ? &pixel_strip::output_area : &pixel_strip::input_area, width)};
  }

  // Calls visit_tile(vector panel, scalar panel, tap, sums) for each tile. A tile has the sums for the weights at one
  // tap, between the channels of two panels.
  template <class F> void for_each_tile(F&& visit_tile) const {
    float* sums = sums_;
    for (size_t vector_panel = 0; vector_panel < vector_packer_.panel_count(); ++vector_panel)
      for (size_t scalar_panel = 0; scalar_panel < scalar_packer_.panel_count(); ++scalar_panel)
        for (size_t tap = 0; tap < length(chunk_.taps); ++tap, sums += tile_floats_)
          visit_tile(vector_panel, scalar_panel, tap, sums);
  }

  void sum_strip(const factor_offsets& mac_lists, bool is_first) const {
    for_each_tile([&](size_t vector_panel, size_t scalar_panel, size_t tap, float* sums) {
      pixel_product_args args = mac_lists.args_for_tap(tap);
      args.vectors = vector_packer_.panel_data(vector_panel), args.scalars = scalar_packer_.panel_data(scalar_panel),
      args.column_count = length(scalar_packer_.panel_channels(scalar_panel));
      args.sums = are_strips_merged_ ? strip_sums_ : sums,
      args.active_lanes = length(vector_packer_.panel_channels(vector_panel));
      if (are_strips_merged_ && !is_first) std::copy_n(sums, args.column_count * panel_width, strip_sums_);
      kernels_.add_outer_products(args);
      if (are_strips_merged_) std::copy_n(strip_sums_, args.column_count * panel_width, sums);
    });
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const gradient_task& task_;
  const gradient_chunk& chunk_;
  const layer_planes planes_;
  const std::vector<pixel_strip> strips_;
  // Whether the partial sums are merged at the end of each strip of pixels, so that only their total is kept.
  const bool are_strips_merged_;
  // Channels of a packed pixel in the lanes: a power of two from 8 to panel_width. Fewer channels need less cache.
  const size_t vector_width_;
  area_packer vector_packer_, scalar_packer_;
  const size_t tile_floats_;                           // floats for the sums of a tap, which begin with its gradients
  platform::float_buffer buffer_;
  float *sums_ = nullptr, *strip_sums_ = nullptr;      // strip_sums_: buffer for the partial sums of a strip, until
                                                       // they are merged
};

void compute_channel_gradient(const gradient_task& task, float* result) {
  const convolution_shape& shape = task.shape;
  const std::vector<gradient_chunk>& chunks = task.plan.chunks;
  const size_t group_weights = shape.output_channels * shape.input_channels * shape.tap_count(),
               weight_count = shape.groups * group_weights;
  const bool are_images_separate = length(chunks[0].images) < shape.images;
  const platform::float_buffer image_gradients =
      platform::allocate_floats(are_images_separate ? (shape.images - 1) * weight_count : 0);
  parallel_apply(chunks.size(), shape.threads, [&](size_t i, size_t) {
    const size_t image = chunks[i].images.begin;
    weight_summation summation(task, chunks[i]);
    summation.sum_strips();
    summation.write_gradient((image ? image_gradients.get() + (image - 1) * weight_count : result) +
                             chunks[i].group * group_weights);
  });
  if (!are_images_separate) return;
  for (size_t image = 1; image < shape.images; ++image)
    add_scaled_vector(image_gradients.get() + (image - 1) * weight_count, result, weight_count, 1.0f);
}

void compute_batch_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  if (is_plane_gradient_fast(shape)) compute_plane_gradient(shape, input, dy, result);
  else if (is_group_gradient_fast(shape)) compute_group_gradient(shape, input, dy, result);
  else compute_channel_gradient({shape, input, dy}, result);
}

// Returns the number of images whose gradients are summed in fp32. If there are very many pixels, an fp32 sum over all
// images would stop growing, so the sums of fewer images are added in double precision.
size_t max_images_per_sum(const convolution_shape& shape) {
  constexpr size_t max_pixels = 1 << 18;
  const bool must_split =
      shape.images * shape.output_plane_size() > max_pixels && !is_image_major(plan_gradient_orders(shape)[0].order);
  return must_split ? std::max<size_t>(max_pixels / shape.output_plane_size(), 1) : shape.images;
}

}  // namespace

int compute_weight_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  const size_t weight_count = shape.groups * shape.output_channels * shape.input_channels * shape.tap_count();
  if (weight_count == 0 || shape.images == 0 || shape.output_plane_size() == 0)
    return std::fill_n(result, weight_count, 0.0f), 0;
  try {
    const size_t images_at_once = max_images_per_sum(shape);
    if (images_at_once == shape.images) return compute_batch_gradient(shape, input, dy, result), 0;
    std::vector<double> totals(weight_count);
    precise_sums(result, weight_count, totals.data())
        .sum_in_parts({0, shape.images}, images_at_once, [&](range image_range) {
          convolution_shape part_shape = shape;
          part_shape.images = length(image_range);
          compute_batch_gradient(
              part_shape, input + image_range.begin * shape.groups * shape.input_channels * shape.input_plane_size(),
              dy + image_range.begin * shape.groups * shape.output_channels * shape.output_plane_size(), result);
        });
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

void compute_bias_gradient(size_t images, size_t channels, size_t plane_size, const float* dy, float* result,
                           size_t threads) {
  reduction sum;
  sum.function = VELTReductionSum;
  sum.reduced_axes = 0b101;
  sum.threads = threads;
  const auto plane_stride = static_cast<ptrdiff_t>(plane_size),
             image_stride = static_cast<ptrdiff_t>(channels) * plane_stride;
  constexpr VELTDataType type = VELTDataTypeFloat32;
  sum.input = {.rank = 3,
               .size = {images, channels, plane_size},
               .stride = {image_stride, plane_stride, 1},
               .data = const_cast<float*>(dy),
               .data_type = type};
  sum.output = {.rank = 3, .size = {1, channels, 1}, .stride = {0, 1, 0}, .data = result, .data_type = type};
  reduce(sum);
}

}  // namespace velt
