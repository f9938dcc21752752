// Weight gradients with input or output channels in the SIMD lanes. The channels in the lanes are multiplied by a few
// channels of the other operand.
#include "foundation/precise_sums.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_chunks.h"
#include "kernels/convolution/gradient/mac_lists.h"
#include "kernels/reduction/reduction.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <bit>
#include <new>
#include <span>

namespace velt {
namespace {

// The arguments that all chunks of a gradient share.
struct gradient_task {
  const convolution_shape& shape;
  const float *input, *dy;
  const gradient_chunks plan = split_gradient_into_chunks(shape);
};

// Sums the gradients of the weights in the chunks of a task, which share the pixels of the vector operand.
class weight_summation {
 public:
  // Allocates a single buffer for the sums of all taps, the partial sums of a strip, and the packed pixels of both
  // operands. There are two cases:
  // - If each strip of pixels merges its partial sums to a total (are_strips_merged_), only the total of each weight is
  //   kept. All weights share strip_sums_, for the sums that wait to be merged: at most max_unmerged_sums at a time.
  // - Otherwise, partial sums continue in the next strip. So each weight keeps them, in addition to its total.
  weight_summation(const gradient_task& task, std::span<const gradient_chunk> chunks)
      : task_(task), first_chunk_(chunks[0]) {
    const size_t strip_sum_floats = are_strips_merged_ ? max_unmerged_sums * scalar_width_ * panel_width : 0;
    size_t chunk_floats = 0;
    chunks_.reserve(chunks.size());
    for (const gradient_chunk& chunk : chunks) {
      const planned_chunk& planned = chunks_.emplace_back(*this, chunk);
      chunk_floats += planned.sum_floats + planned.scalar_packer.required_floats();
    }
    buffer_ = allocate_floats(strip_sum_floats + vector_packer_.required_floats() + chunk_floats);
    strip_sums_ = buffer_.get();
    float* next_buffer = strip_sums_ + strip_sum_floats;
    vector_packer_.set_buffer(next_buffer);
    next_buffer += vector_packer_.required_floats();
    for (planned_chunk& chunk : chunks_) {
      chunk.scalar_packer.set_buffer(next_buffer);
      chunk.sums = next_buffer + chunk.scalar_packer.required_floats();
      next_buffer = chunk.sums + chunk.sum_floats;
    }
  }

  // Adds the products of all pixels to the sums of all weights, strip by strip. A strip has some rows or images, whose
  // packed pixels stay in the caches. A product has two operands: the input and `dy`, the gradient of the output. The
  // vector operand has its channels in the SIMD lanes, and the scalar operand is the other one. Both have their
  // channels packed in panels, and each pair of panels is summed separately.
  void sum_strips() {
    const bool are_outputs_in_lanes = task_.plan.are_outputs_in_lanes;
    for (const pixel_strip& strip : strips_) {
      vector_packer_.pack_area(are_outputs_in_lanes ? strip.output_area : strip.input_area);
      for (planned_chunk& chunk : chunks_) {
        chunk.scalar_packer.pack_area(are_outputs_in_lanes ? strip.input_area : strip.output_area);
        chunk.lists.build(strip);
        for (size_t vector_panel = 0; vector_panel < vector_packer_.panel_count(); ++vector_panel)
          for (size_t scalar_panel = 0; scalar_panel < chunk.scalar_packer.panel_count(); ++scalar_panel)
            for (size_t tap = 0; tap < first_chunk_.taps.size(); ++tap)
              sum_tap(chunk, strip.adds_to_total, vector_panel, scalar_panel, tap);
      }
    }
  }

  // Stores the gradients of the chunks. `result` has the gradients of all weights in their group.
  void write_gradient(float* result) const {
    for (const planned_chunk& chunk : chunks_)
      for (size_t vector_panel = 0; vector_panel < vector_packer_.panel_count(); ++vector_panel)
        for (size_t scalar_panel = 0; scalar_panel < chunk.scalar_packer.panel_count(); ++scalar_panel)
          write_panel_gradient(chunk, vector_panel, scalar_panel, result);
  }

 private:
  // A chunk with the pixels of its scalar channels, and the sums of its weights.
  struct planned_chunk {
    planned_chunk(const weight_summation& task, const gradient_chunk& chunk)
        : scalar_packer(task.make_scalar_packer(chunk.scalar_channels)),
          lists(task.planes_.shape, chunk.subset, chunk.taps,
                {.vector_stride = task.vector_width_,
                 .scalar_stride = task.scalar_width_,
                 .are_outputs_in_lanes = task.task_.plan.are_outputs_in_lanes}),
          tap_floats(task.sums_per_tap(chunk.subset.order) * task.scalar_width_ * panel_width),
          sum_floats(task.vector_packer_.panel_count() * scalar_packer.panel_count() * chunk.taps.size() *
                     tap_floats) {}

    area_packer scalar_packer;
    mac_lists lists;
    const size_t tap_floats, sum_floats;     // see sums_of_tap
    float* sums = nullptr;
  };

  // Returns how many sums a weight keeps from one strip to the next, its total included.
  size_t sums_per_tap(gradient_order order) const {
    return are_strips_merged_ ? 1 : 1 + persistent_sum_count(order);
  }
  area_packer make_scalar_packer(range channels) const {
    return task_.plan.are_outputs_in_lanes ? make_input_packer(channels, scalar_width_)
                                           : make_dy_packer(channels, scalar_width_);
  }
  area_packer make_input_packer(range channels, size_t channels_per_panel) const {
    channel_planes planes = planes_.input;
    planes.data += first_chunk_.group * task_.shape.input_channels * planes.channel_stride;
    return {planes, channels, channels_per_panel,
            max_strip_pixels(strips_, &pixel_strip::input_area, channels_per_panel)};
  }
  area_packer make_dy_packer(range channels, size_t channels_per_panel) const {
    channel_planes planes = planes_.dy;
    planes.data += first_chunk_.group * task_.shape.output_channels * planes.channel_stride;
    return {planes, channels, channels_per_panel,
            max_strip_pixels(strips_, &pixel_strip::output_area, channels_per_panel)};
  }

  // Returns the sums for the weights at one tap, between the channels of two panels: tap_floats floats. They begin with
  // the gradients [scalar channel][panel_width]. `tap` counts from the first tap of the chunk.
  float* sums_of_tap(const planned_chunk& chunk, size_t vector_panel, size_t scalar_panel, size_t tap) const {
    const size_t panel_pair = vector_panel * chunk.scalar_packer.panel_count() + scalar_panel;
    return chunk.sums + (panel_pair * first_chunk_.taps.size() + tap) * chunk.tap_floats;
  }

  // Adds the products of the packed strip of pixels to the sums of a tap, for the weights between the channels of two
  // panels. The kernel distributes the pixels to partial sums, and merges the finished ones. It stores them in tiles
  // [scalar channel][32 vector channels], where vector channels are those in the SIMD lanes.
  void sum_tap(const planned_chunk& chunk, bool adds_to_total, size_t vector_panel, size_t scalar_panel,
               size_t tap) const {
    float* const sums = sums_of_tap(chunk, vector_panel, scalar_panel, tap);
    const size_t scalar_channel_count = chunk.scalar_packer.panel_channels(scalar_panel).size();
    const size_t gradient_floats = scalar_channel_count * panel_width;
    // If strips are merged, only one tile is kept, with the total. But the kernel needs more tiles until it has merged
    // all partial sums. So it gets the buffer strip_sums_, whose first tile has the total of the previous strips, and
    // afterwards the new total.
    if (are_strips_merged_ && adds_to_total) std::copy_n(sums, gradient_floats, strip_sums_);
    // The partial sums of this tap, with the pixels that each of them adds, and the tile that it is stored in.
    const std::span<const partial_sum> partial_sums = chunk.lists.partial_sums_of_tap(tap);
    kernels_.add_outer_products({.vectors = vector_packer_.panel_data(vector_panel),
                                 .scalars = chunk.scalar_packer.panel_data(scalar_panel),
                                 .column_count = scalar_channel_count,
                                 .mac_list = chunk.lists.macs(),
                                 .partial_sums = partial_sums.data(),
                                 .partial_sum_count = partial_sums.size(),
                                 .sums = are_strips_merged_ ? strip_sums_ : sums,
                                 .active_lanes = vector_packer_.panel_channels(vector_panel).size()});
    if (are_strips_merged_) std::copy_n(strip_sums_, gradient_floats, sums);
  }

  // Stores the gradients of all taps for the weights between the channels of two panels. The sums of a tap are [scalar
  // channel][vector channel], where vector channels are those in the SIMD lanes. `result` has one of three layouts:
  // - 1 x 1 kernels with output channels in the lanes: [vector channel][scalar channel], so the sums are transposed.
  // - 1 x 1 kernels with input channels in the lanes: [scalar channel][vector channel], so the sums are copied.
  // - Larger kernels: the taps of a kernel are contiguous. So for each scalar channel, the sums of all taps are
  //   transposed from [tap][vector channel] to [vector channel][tap].
  void write_panel_gradient(const planned_chunk& chunk, size_t vector_panel, size_t scalar_panel, float* result) const {
    // The weights of a kernel are contiguous, and so are the kernels of an output channel.
    const size_t input_stride = task_.shape.tap_count(), output_stride = task_.shape.input_channels * input_stride;
    const size_t vector_stride = task_.plan.are_outputs_in_lanes ? output_stride : input_stride;
    const size_t scalar_stride = task_.plan.are_outputs_in_lanes ? input_stride : output_stride;
    const range vector_channels = vector_packer_.panel_channels(vector_panel);
    const range scalar_channels = chunk.scalar_packer.panel_channels(scalar_panel);
    const float* const sums = sums_of_tap(chunk, vector_panel, scalar_panel, 0);
    float* const out = result + vector_channels.begin * vector_stride + scalar_channels.begin * scalar_stride +
                       first_chunk_.taps.begin;
    const bool are_scalar_channels_contiguous = scalar_stride == 1;
    if (are_scalar_channels_contiguous) {              // 1 x 1 kernels with output channels in the lanes
      transpose_2d(sizeof(float), {.width = vector_channels.size(), .height = scalar_channels.size()},
                   {sums, panel_width}, {out, vector_stride});
      return;
    }
    for (size_t i = 0; i < scalar_channels.size(); ++i) {
      const float* const channel_sums = sums + i * panel_width;
      float* const channel_out = out + i * scalar_stride;
      const bool are_vector_channels_contiguous = vector_stride == 1;  // 1 x 1 kernels with input channels in the lanes
      if (are_vector_channels_contiguous) std::copy_n(channel_sums, vector_channels.size(), channel_out);
      else
        transpose_2d(sizeof(float), {.width = vector_channels.size(), .height = first_chunk_.taps.size()},
                     {channel_sums, chunk.tap_floats}, {channel_out, vector_stride});
    }
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const gradient_task& task_;
  const gradient_chunk& first_chunk_;    // whose group, vector channels, taps and images all chunks have
  const layer_planes planes_{task_.shape, first_chunk_.subset.order, task_.input, task_.dy};
  const call_vector<pixel_strip> strips_ =
      split_into_strips(planes_.shape, first_chunk_.images, first_chunk_.subset.order, task_.plan.strip_pixels);
  // Whether the partial sums are merged at the end of each strip of pixels, so that only their total is kept. If this
  // is so for the first strip, it is for all: each strip is then a whole image, or there is only one.
  const bool are_strips_merged_ = strips_[0].finishes_sums;
  // Channels of a packed pixel.
  const size_t vector_width_ = packed_width(first_chunk_.vector_channels.size());
  const size_t scalar_width_ = task_.plan.scalar_channels_at_once;
  area_packer vector_packer_ = task_.plan.are_outputs_in_lanes
                                   ? make_dy_packer(first_chunk_.vector_channels, vector_width_)
                                   : make_input_packer(first_chunk_.vector_channels, vector_width_);
  call_vector<planned_chunk> chunks_;
  float_buffer buffer_;
  float* strip_sums_ = nullptr;          // buffer for the partial sums of a strip, until they are merged
};

// Computes the gradient with input or output channels in the SIMD lanes. A task has one or several chunks of the
// weights. A chunk has the weights between some input and output channels of a group, at some taps, and either all
// images or a single one.
void compute_channel_gradient(const gradient_task& task, float* result) {
  const convolution_shape& shape = task.shape;
  const call_vector<gradient_chunk>& chunks = task.plan.chunks;
  const size_t group_weights = shape.output_channels * shape.input_channels * shape.tap_count();
  const size_t weight_count = shape.groups * group_weights;
  // If the images are summed separately, the gradient of the first image is written to `result`, and those of the
  // others to a buffer.
  const bool are_images_separate = chunks[0].images.size() < shape.images;
  const float_buffer image_gradients =
      allocate_floats(are_images_separate ? (shape.images - 1) * weight_count : 0);
  const auto gradient_of_image = [&](size_t image) {
    return image == 0 ? result : image_gradients.get() + (image - 1) * weight_count;
  };
  parallel_apply(task.plan.tasks.size(), shape.threads, [&](size_t i, size_t) {
    const range task_chunks = task.plan.tasks[i];
    const gradient_chunk& first_chunk = chunks[task_chunks.begin];
    weight_summation summation(task, std::span(&first_chunk, task_chunks.size()));
    summation.sum_strips();
    summation.write_gradient(gradient_of_image(first_chunk.images.begin) + first_chunk.group * group_weights);
  });
  if (!are_images_separate) return;
  for (size_t image = 1; image < shape.images; ++image)
    add_scaled_vector(gradient_of_image(image), result, weight_count, 1.0f);
}

// Computes the gradient with one fp32 sum for all images: see max_images_per_sum.
void compute_batch_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  if (is_plane_gradient_fast(shape)) compute_plane_gradient(shape, input, dy, result);
  else if (is_group_gradient_fast(shape)) compute_group_gradient(shape, input, dy, result);
  else compute_channel_gradient({.shape = shape, .input = input, .dy = dy}, result);
}

// Returns the number of images whose gradients are summed in fp32. If there are very many pixels, an fp32 sum over all
// images would stop growing, so the sums of fewer images are added in double precision.
size_t max_images_per_sum(const convolution_shape& shape) {
  constexpr size_t max_pixels = 1 << 18;
  const bool has_few_pixels = shape.images * shape.output_plane_size() <= max_pixels;
  if (has_few_pixels || is_image_major(plan_gradient_orders(shape)[0].order)) return shape.images;
  return std::max<size_t>(max_pixels / shape.output_plane_size(), 1);
}

// Adds the gradients of `images_at_once` images at a time in double precision. `result` is the buffer for these
// gradients: precise_sums adds them to `totals` after each part, and stores the totals in `result` at the end.
void compute_precise_gradient(const convolution_shape& shape, size_t images_at_once, const float* input,
                              const float* dy, float* result) {
  const size_t input_image_size = shape.groups * shape.input_channels * shape.input_plane_size();
  const size_t output_image_size = shape.groups * shape.output_channels * shape.output_plane_size();
  const size_t weight_count = shape.groups * shape.output_channels * shape.input_channels * shape.tap_count();
  call_vector<double> totals(weight_count);
  precise_sums sums(result, weight_count, totals.data());
  sums.sum_in_parts({0, shape.images}, images_at_once, [&](range images) {
    convolution_shape part_shape = shape;
    part_shape.images = images.size();
    compute_batch_gradient(part_shape, input + images.begin * input_image_size, dy + images.begin * output_image_size,
                           result);
  });
}

}  // namespace

// Sums the products of all images in fp32. If there are very many pixels, only sums some images at a time in fp32, and
// adds their gradients in double precision.
int compute_weight_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  const size_t weight_count = shape.groups * shape.output_channels * shape.input_channels * shape.tap_count();
  if (weight_count == 0 || shape.images == 0 || shape.output_plane_size() == 0) {
    std::fill_n(result, weight_count, 0.0f);
    return 0;
  }
  try {
    const size_t images_at_once = max_images_per_sum(shape);
    if (images_at_once == shape.images) compute_batch_gradient(shape, input, dy, result);
    else compute_precise_gradient(shape, images_at_once, input, dy, result);
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

// Sums `dy`, whose axes are images, channels and positions.
void compute_bias_gradient(size_t images, size_t channels, size_t plane_size, const float* dy, float* result,
                           size_t threads) {
  reduction sum;
  sum.function = VELTReductionSum;
  sum.reduced_axes = 0b101;                            // bits 0 and 2: images and positions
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
