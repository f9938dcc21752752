#include "ops/sampling/crop.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/pixels.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/packed_floats.h"

#include <atomic>
#include <bit>
#include <cmath>
#include <utility>

namespace velt {
namespace {

crop_box make_crop_box(const crop_resize_parameters& crop, const float (&box_values)[4], int64_t height,
                       int64_t width) {
  const bool is_centre_and_size = crop.box_coordinate_mode >= 2, is_x_first = crop.box_coordinate_mode % 2;
  const auto set_start_and_end = [&](size_t value_index, int64_t axis_size, float& start, float& end) {
    start = is_centre_and_size ? box_values[value_index] - box_values[value_index + 2] * 0.5f : box_values[value_index];
    end =
        is_centre_and_size ? box_values[value_index] + box_values[value_index + 2] * 0.5f : box_values[value_index + 2];
    const float scale =
        crop.normalized_coordinates & 1 ? crop.spatial_scale * static_cast<float>(axis_size - 1) : crop.spatial_scale;
    start *= scale, end *= scale;
  };
  crop_box box{};
  set_start_and_end(is_x_first, height, box.y_start, box.y_end);
  set_start_and_end(!is_x_first, width, box.x_start, box.x_end);
  return box;
}

// Computes the positions in the image of all rows or all columns of a crop. The image has `image_size` rows or columns.
// Returns false if the sampling mode is unknown.
using crop_positions = std::vector<float>;
bool compute_sample_positions(uint32_t sampling_mode, float start, float end, int64_t image_size,
                              crop_positions& positions) {
  const double s = start, e = end, image_length = static_cast<double>(image_size),
               crop_length = static_cast<double>(positions.size());
  const auto fill_positions = [&](auto&& compute_position) {
    for (size_t i = 0; i < positions.size(); ++i)
      positions[i] = static_cast<float>(compute_position(static_cast<double>(i)));
    return true;
  };
  // Each position is computed with a single division, so that positions of whole pixels are exact. Otherwise, rounding
  // errors could put the first position outside of the image.
  switch (sampling_mode) {
    case 0:                                                  // the pixel at `end` belongs to the box
      return fill_positions(
          [=](double i) { return crop_length == 1 ? s : (s * crop_length + i * (e - s + 1)) / crop_length; });
    case 1:
    case 3:
      if (crop_length == 1) return fill_positions([=](double) { return sampling_mode == 1 ? (s + e) * 0.5 : s; });
      return fill_positions([=](double i) { return (s * (crop_length - 1 - i) + e * i) / (crop_length - 1); });
    case 2:
      return fill_positions([=](double i) { return ((2 * i + 1) * image_length - crop_length) / (2 * crop_length); });
    case 4:
      return fill_positions(
          [=](double i) { return (2 * s * crop_length + (2 * i + 1) * std::max(e - s, 1.0)) / (2 * crop_length); });
    default: return false;
  }
}

// Whether a position is between the first and the last element of an axis. Returns false for NaN.
bool is_inside_axis(float position, int64_t axis_size) {
  return position >= 0 && position + 1 <= static_cast<float>(axis_size);
}

float round_to_type(VELTDataType type, float x) {
  if (type == VELTDataTypeFloat32) return x;
  return type == VELTDataTypeFloat16 ? to_float(to_half(x)) : to_float(to_bf16(x));
}

// The positions in the image of the rows or columns of a crop. They are in ascending or descending order, so those
// inside the image are contiguous.
class crop_axis {
 public:
  explicit crop_axis(size_t output_count) : positions_(output_count) {}

  size_t first_inside_index = 0;         // index of the first row or column that is inside the image
  std::vector<tap_pair> taps;            // interpolation of the rows or columns inside the image
  bool are_all_inside() const { return taps.size() == positions_.size(); }

  // Computes how to interpolate the rows or columns of a crop from `start` to `end`. The image's axis has `axis_size`
  // elements with this stride. Returns false if the sampling mode is unknown.
  bool compute_taps(uint32_t sampling_mode, float start, float end, size_t axis_size, ptrdiff_t stride,
                    VELTDataType type) {
    const auto signed_axis_size = static_cast<int64_t>(axis_size);
    if (!compute_sample_positions(sampling_mode, start, end, signed_axis_size, positions_)) return false;
    taps.clear();
    for (size_t i = 0; i < positions_.size(); ++i) {
      if (!is_inside_axis(positions_[i], signed_axis_size)) continue;
      if (taps.empty()) first_inside_index = i;
      const float floored = std::floor(positions_[i]), fraction = round_to_type(type, positions_[i] - floored);
      // Positions of 2^24 and more aren't exact in fp32, and may have been rounded up to the end of the image.
      const int64_t index = std::min(static_cast<int64_t>(floored), signed_axis_size - 1),
                    next_index = std::min(index + 1, signed_axis_size - 1);
      taps.push_back({index * stride, next_index * stride, round_to_type(type, 1 - fraction), fraction});
    }
    return true;
  }

 private:
  crop_positions positions_;
};
struct crop_grid {
  crop_axis y_axis, x_axis;
};

// Returns a view of the image that begins at an offset in a tensor. The dimensions of the image are the last three of
// the tensor: channels, rows, columns.
view make_image_view(view tensor, ptrdiff_t offset) {
  tensor.data = element_ptr(tensor, offset);
  std::copy_n(tensor.size + tensor.rank - 3, 3, tensor.size),
      std::copy_n(tensor.stride + tensor.rank - 3, 3, tensor.stride);
  tensor.rank = 3;
  return tensor;
}

// Calls process_crop(image, crop, grid) for each box and each image from which it is cropped:
// - image: view of the image in `in`
// - crop: view of the result in `out`
// - grid: how to interpolate the rows and columns of the crop
template <class F>
int for_each_crop(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, range box_range,
                  bool has_batch_items, const view& in, const view& out, F&& process_crop) {
  // number of images from which each box is cropped
  const size_t images_per_box = has_batch_items ? 1 : in.size[0];
  if (in.rank != 4 || !(out.rank == 4 ? has_batch_items : out.rank == 5 && out.size[1] == images_per_box) ||
      out.size[0] != boxes.size() || out.size[out.rank - 3] != in.size[1])
    return -1;
  crop_grid grid{crop_axis(out.size[out.rank - 2]), crop_axis(out.size[out.rank - 1])};
  for (size_t box_index = box_range.begin; box_index < box_range.end; ++box_index) {
    const crop_box& box = boxes[box_index];
    if (!grid.y_axis.compute_taps(crop.sampling_mode, box.y_start, box.y_end, in.size[2], in.stride[2],
                                  out.data_type) ||
        !grid.x_axis.compute_taps(crop.sampling_mode, box.x_start, box.x_end, in.size[3], in.stride[3], out.data_type))
      return report_failure_with_errno("VELT Crop Resize: sampling mode not supported");
    for (size_t i = 0; i < images_per_box; ++i) {
      const uint64_t batch_item = has_batch_items ? box.batch_item : i;
      if (batch_item >= in.size[0]) continue;
      const ptrdiff_t out_offset = static_cast<ptrdiff_t>(box_index) * out.stride[0] +
                                   (out.rank == 5 ? static_cast<ptrdiff_t>(i) * out.stride[1] : 0);
      process_crop(make_image_view(in, static_cast<ptrdiff_t>(batch_item) * in.stride[0]),
                   make_image_view(out, out_offset), std::as_const(grid));
    }
  }
  return 0;
}

}  // namespace

std::vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width) {
  std::vector<crop_box> crop_boxes(boxes.size[0]);
  const size_t value_count = boxes.size[1];
  for (size_t k = 0; k < crop_boxes.size(); ++k) {
    float values[5] = {};
    for (size_t i = 0; i < value_count; ++i) {
      const ptrdiff_t offset =
          static_cast<ptrdiff_t>(k) * boxes.stride[0] + static_cast<ptrdiff_t>(i) * boxes.stride[1];
      convert_elements(1, boxes.data_type, element_ptr(boxes, offset), VELTDataTypeFloat32,
                       values + 5 - value_count + i);
    }
    crop_boxes[k] = make_crop_box(crop, {values[1], values[2], values[3], values[4]}, height, width);
    // An image index that is NaN or at most -1 is replaced by that of an image that doesn't exist.
    crop_boxes[k].batch_item =
        values[0] > -1 && values[0] < 0x1p62f ? static_cast<uint64_t>(std::max(values[0], 0.0f)) : ~uint64_t{0};
  }
  return crop_boxes;
}

namespace {

void sample_crop(const view& out, const view& image, const crop_grid& grid, float padding_value) {
  if (!grid.y_axis.are_all_inside() || !grid.x_axis.are_all_inside()) {
    std::byte padding_element[sizeof(float)];
    convert_elements(1, VELTDataTypeFloat32, &padding_value, out.data_type, padding_element);
    fill_view(out, padding_element);
  }
  const std::vector<tap_pair>&row_taps = grid.y_axis.taps, &column_taps = grid.x_axis.taps;
  const std::vector<column_tap_block> column_blocks = make_column_blocks(column_taps);
  const ptrdiff_t first_offset = static_cast<ptrdiff_t>(grid.y_axis.first_inside_index) * out.stride[1] +
                                 static_cast<ptrdiff_t>(grid.x_axis.first_inside_index) * out.stride[2];
  // The next channel is only prefetched for crops with fewer pixels than this, so that its elements stay in L1 until
  // they are used.
  constexpr size_t max_prefetched_pixels = 1024;
  const ptrdiff_t prefetch_offset =
      image.stride[0] > 16 && row_taps.size() * column_taps.size() < max_prefetched_pixels ? image.stride[0] : 0;
  const auto sample_grid = get_sampling_kernels(out.data_type).sample_grid;
  for (size_t i = 0; i < out.size[0]; ++i) {
    const auto channel = static_cast<ptrdiff_t>(i);
    sample_grid({element_ptr(image, channel * image.stride[0]), prefetch_offset, row_taps.data(), row_taps.size(),
                 column_blocks.data(), column_taps.size(), element_ptr(out, channel * out.stride[0] + first_offset),
                 out.stride[1], out.stride[2]});
  }
}

}  // namespace

int crop_images(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_batch_items,
                const view& in, const view& out, bool single_thread) {
  std::atomic<int> status = 0;
  const size_t box_count = boxes.size(), elements_per_box = box_count ? element_count(out) / box_count : 0;
  if (elements_per_box == 0) return 0;
  const auto sample_box = [&](const view& image, const view& crop_out, const crop_grid& grid) {
    sample_crop(crop_out, image, grid, crop.pad_value);
  };
  for_each_chunk(split_groups(box_count, 1, elements_per_box, single_thread), 1, 0,
                 [&](range box_range, size_t, size_t) {
                   if (const int failure = for_each_crop(crop, boxes, box_range, has_batch_items, in, out, sample_box))
                     status = failure;
                 });
  return status;
}

namespace {

// Adds the gradient of a crop to the fp32 gradient of an image, for a range of channels.
template <class T>
void add_crop_gradient(const view& in_delta, const view& out_delta, const crop_grid& grid, range channels) {
  const T* out_row = static_cast<const T*>(out_delta.data) +
                     static_cast<ptrdiff_t>(grid.y_axis.first_inside_index) * out_delta.stride[1] +
                     static_cast<ptrdiff_t>(grid.x_axis.first_inside_index) * out_delta.stride[2];
  // Copies the taps: stores could alias them, so the compiler would reload them.
  for (const tap_pair row : grid.y_axis.taps) {
    const T* out_element = out_row;
    for (const tap_pair column : grid.x_axis.taps) {
      for (size_t i = channels.begin; i < channels.end; ++i) {
        const auto channel = static_cast<ptrdiff_t>(i);
        const float delta = to_float(out_element[channel * out_delta.stride[0]]);
        float* const plane = static_cast<float*>(in_delta.data) + channel * in_delta.stride[0];
        plane[row.first_offset + column.first_offset] += delta * row.first_weight * column.first_weight;
        plane[row.first_offset + column.second_offset] += delta * row.first_weight * column.second_weight;
        plane[row.second_offset + column.first_offset] += delta * row.second_weight * column.first_weight;
        plane[row.second_offset + column.second_offset] += delta * row.second_weight * column.second_weight;
      }
      out_element += out_delta.stride[2];
    }
    out_row += out_delta.stride[1];
  }
}

// Adds the gradient of a crop to the gradient of an image, for all channels. If the stride of channels is a multiple of
// 4 KB, all channels of a pixel map to the same cache set. Therefore, only as many channels are processed at a time as
// stay in L1.
template <class T> void add_crop_gradient(const view& in_delta, const view& out_delta, const crop_grid& grid) {
  const int alignment_bits = std::min(std::countr_zero(static_cast<size_t>(in_delta.stride[0])), 10);
  const size_t channel_count = in_delta.size[0], max_channels = size_t{8} << (10 - alignment_bits);
  for (size_t first_channel = 0; first_channel < channel_count; first_channel += max_channels)
    add_crop_gradient<T>(in_delta, out_delta, grid,
                         {first_channel, std::min(channel_count, first_channel + max_channels)});
}

// Returns the smallest range of rows or columns of the image that contains all boxes.
range find_covered_range(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, size_t image_size,
                         size_t crop_size, float crop_box::* start, float crop_box::* end) {
  range covered{image_size, 0};
  crop_axis axis(crop_size);
  for (const crop_box& box : boxes) {
    axis.compute_taps(crop.sampling_mode, box.*start, box.*end, image_size, 1, VELTDataTypeFloat32);
    for (const tap_pair& pair : axis.taps)
      covered = {std::min(covered.begin, static_cast<size_t>(pair.first_offset)),
                 std::max(covered.end, static_cast<size_t>(pair.second_offset) + 1)};
  }
  return covered.end ? covered : range{};
}

}  // namespace

int crop_images_backward(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_batch_items,
                         const view& in_delta, const view& out_delta) {
  const size_t rank = out_delta.rank, channels = in_delta.size[1];
  const range rows = find_covered_range(crop, boxes, in_delta.size[2], out_delta.size[rank - 2], &crop_box::y_start,
                                        &crop_box::y_end),
              columns = find_covered_range(crop, boxes, in_delta.size[3], out_delta.size[rank - 1], &crop_box::x_start,
                                           &crop_box::x_end);
  // Processes channels in groups, so that their fp32 sums, which are rounded at the end, stay in L2. If the channels of
  // a pixel are contiguous, each group loads the cache lines of all channels. In this case, there are fewer and larger
  // groups, whose sums stay in the last-level cache.
  const size_t max_cached_floats = in_delta.stride[1] == 1 ? 1 << 22 : 1 << 17;
  const size_t covered_elements = in_delta.size[0] * (rows.end - rows.begin) * (columns.end - columns.begin),
               max_channels = in_delta.data_type == VELTDataTypeFloat32
                                  ? channels
                                  : std::max<size_t>(max_cached_floats / std::max<size_t>(covered_elements, 1), 1);
  const auto add_gradient_of_type = [](const view& image, const view& out_part, const crop_grid& grid) {
    if (out_part.data_type == VELTDataTypeFloat32) add_crop_gradient<float>(image, out_part, grid);
    else if (out_part.data_type == VELTDataTypeFloat16) add_crop_gradient<half>(image, out_part, grid);
    else add_crop_gradient<bf16>(image, out_part, grid);
  };
  int status = 0;
  for (size_t first_channel = 0; first_channel < channels && status == 0; first_channel += max_channels) {
    view in = in_delta, out = out_delta;
    const size_t count = std::min(max_channels, channels - first_channel);
    advance_data(in, slice_axis(in, 1, first_channel, count)),
        advance_data(out, slice_axis(out, rank - 3, first_channel, count));
    advance_data(in, slice_axis(in, 2, rows.begin, rows.end - rows.begin));
    advance_data(in, slice_axis(in, 3, columns.begin, columns.end - columns.begin));
    accumulate_in_fp32(in, [&](view sums) {
      // `sums` has only the part of the images that boxes cover, but the positions of boxes refer to the whole image.
      advance_data(sums, -static_cast<ptrdiff_t>(rows.begin) * sums.stride[2] -
                             static_cast<ptrdiff_t>(columns.begin) * sums.stride[3]);
      sums.size[2] = in_delta.size[2], sums.size[3] = in_delta.size[3];
      status = for_each_crop(crop, boxes, {0, boxes.size()}, has_batch_items, sums, out, add_gradient_of_type);
    });
  }
  return status;
}

}  // namespace velt
