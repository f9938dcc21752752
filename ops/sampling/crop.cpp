#include "ops/sampling/crop.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/sampling/pixels.h"
#include "ops/data_movement/packed_floats.h"
#include "ops/sampling/images.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace velt {
namespace {

// --- Boxes -----------------------------------------------------------------------------------------------------------

// Returns the rows or columns that a box covers. Depending on the format of boxes, the two values are the start and the
// end of the box along this axis, or its centre and size.
crop_interval make_crop_interval(const crop_resize_parameters& crop, float first_value, float second_value,
                                 int64_t axis_size) {
  const auto format = box_format{crop.box_coordinate_mode};
  const bool is_centre_and_size = format == box_format::centre_y_first || format == box_format::centre_x_first;
  crop_interval interval{first_value, second_value};
  if (is_centre_and_size) {
    interval.start = first_value - second_value * 0.5f;
    interval.end = first_value + second_value * 0.5f;
  }
  float scale = crop.spatial_scale;
  const bool has_normalized_coordinates = (crop.normalized_coordinates & 1) != 0;        // other bits have no meaning
  if (has_normalized_coordinates) scale *= static_cast<float>(axis_size - 1);
  return {interval.start * scale, interval.end * scale};
}

// The values alternate between the axes: (y, x, y, x) or (x, y, x, y).
crop_box make_crop_box(const crop_resize_parameters& crop, const float* values, int64_t height, int64_t width) {
  const auto format = box_format{crop.box_coordinate_mode};
  const bool is_x_first = format == box_format::corners_x_first || format == box_format::centre_x_first;
  const size_t y = is_x_first ? 1 : 0;
  const size_t x = is_x_first ? 0 : 1;
  return {.rows = make_crop_interval(crop, values[y], values[y + 2], height),
          .columns = make_crop_interval(crop, values[x], values[x + 2], width),
          .batch_item = 0};
}

// Converts the index of an image to an integer. If the index is NaN or at most -1, or too large for an integer, returns
// the index of an image that doesn't exist.
uint64_t to_batch_item(float value) {
  constexpr uint64_t missing_image = ~uint64_t{0};
  const bool is_in_range = value > -1 && value < 0x1p62f;
  if (!is_in_range) return missing_image;
  return static_cast<uint64_t>(std::max(value, 0.0f));
}

}  // namespace

// Converts boxes of any type and format to rows and columns of the image. Each row of `boxes` has four values, which
// may follow the index of an image. `height` and `width` are the size of the images.
call_vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width) {
  const size_t box_count = boxes.size[0], value_count = boxes.size[1];
  const bool has_batch_items = value_count == 5;
  call_vector<crop_box> crop_boxes;
  crop_boxes.reserve(box_count);
  for (size_t i = 0; i < box_count; ++i) {
    float values[5];
    for (size_t k = 0; k < value_count; ++k)
      values[k] = read_as_float(boxes, offset_along(boxes, 0, i) + offset_along(boxes, 1, k));
    if (has_batch_items) {
      crop_boxes.push_back(make_crop_box(crop, values + 1, height, width));
      crop_boxes.back().batch_item = to_batch_item(values[0]);
    } else {
      crop_boxes.push_back(make_crop_box(crop, values, height, width));
    }
  }
  return crop_boxes;
}

namespace {

// --- Positions -------------------------------------------------------------------------------------------------------

// Computes the positions in the image of all rows or all columns of a crop. Each position is computed with a single
// division, so that positions of whole pixels are exact. Otherwise, rounding errors could put the first position
// outside of the image.
void compute_sample_positions(crop_alignment alignment, crop_interval interval, size_t axis_size,
                              call_vector<float>& positions) {
  const double start = interval.start, end = interval.end;
  const auto image_size = static_cast<double>(axis_size), crop_size = static_cast<double>(positions.size());
  const auto fill = [&](auto&& position_of) {
    for (size_t i = 0; i < positions.size(); ++i)
      positions[i] = static_cast<float>(position_of(static_cast<double>(i)));
  };
  const bool is_single = positions.size() == 1;
  switch (alignment) {
    case crop_alignment::aligned:                            // the first and last position are the ends of the box
      if (is_single) return fill([=](double) { return (start + end) * 0.5; });
      return fill([=](double i) { return (start * (crop_size - 1 - i) + end * i) / (crop_size - 1); });
    case crop_alignment::strictly_aligned:                   // the same, except for a single position
      if (is_single) return fill([=](double) { return start; });
      return fill([=](double i) { return (start * (crop_size - 1 - i) + end * i) / (crop_size - 1); });
    case crop_alignment::whole_image:                        // ignores the box
      return fill([=](double i) { return ((2 * i + 1) * image_size - crop_size) / (2 * crop_size); });
    case crop_alignment::offset: {                           // the centres of equal parts of the box
      const double length = std::max(end - start, 1.0);
      return fill([=](double i) { return (2 * start * crop_size + (2 * i + 1) * length) / (2 * crop_size); });
    }
    default:                                                 // the starts of equal parts; `end` belongs to the box
      if (is_single) return fill([=](double) { return start; });
      return fill([=](double i) { return (start * crop_size + i * (end - start + 1)) / crop_size; });
  }
}

// Whether a position is between the first and the last element of an axis. Returns false for NaN.
bool is_inside_axis(float position, size_t axis_size) {
  return position >= 0 && position + 1 <= static_cast<float>(axis_size);
}

float round_to_type(VELTDataType type, float x) {
  if (type == VELTDataTypeFloat32) return x;
  return type == VELTDataTypeFloat16 ? to_float(to_half(x)) : to_float(to_bf16(x));
}

// The rows or columns of an image.
struct sampled_axis { size_t size; ptrdiff_t stride; };

// Returns how to interpolate at a position inside the axis. The weights are rounded to `type`.
tap_pair make_tap_pair(float position, sampled_axis axis, VELTDataType type) {
  const auto last_index = static_cast<int64_t>(axis.size) - 1;
  const float floored = std::floor(position);
  const float fraction = round_to_type(type, position - floored);
  // Positions of 2^24 and more aren't exact in fp32, and may have been rounded up to the end of the image.
  const int64_t index = std::min(static_cast<int64_t>(floored), last_index);
  const int64_t next_index = std::min(index + 1, last_index);
  return {.first_offset = index * axis.stride,
          .second_offset = next_index * axis.stride,
          .first_weight = round_to_type(type, 1 - fraction),
          .second_weight = fraction};
}

// How to interpolate the rows or columns of a crop. Their positions in the image are in ascending or descending order,
// so those inside the image are contiguous.
struct crop_axis {
  size_t size;                           // number of rows or columns of the crop
  size_t first_inside_index = 0;         // index of the first row or column that is inside the image
  call_vector<tap_pair> taps = {};       // interpolation of the rows or columns inside the image
  call_vector<float> positions = {};     // positions of all rows or columns in the image

  bool are_all_inside() const { return taps.size() == size; }

  void compute_taps(crop_alignment alignment, crop_interval interval, sampled_axis image_axis, VELTDataType type) {
    positions.resize(size);
    compute_sample_positions(alignment, interval, image_axis.size, positions);
    taps.clear();
    for (size_t i = 0; i < size; ++i) {
      if (!is_inside_axis(positions[i], image_axis.size)) continue;
      if (taps.empty()) first_inside_index = i;
      taps.push_back(make_tap_pair(positions[i], image_axis, type));
    }
  }
};
struct crop_grid { crop_axis rows, columns; };

// Returns the offset of the first element of a crop that is inside the image.
ptrdiff_t first_inside_offset(const sampled_image& crop, const crop_grid& grid) {
  return static_cast<ptrdiff_t>(grid.rows.first_inside_index) * crop.row_stride +
         static_cast<ptrdiff_t>(grid.columns.first_inside_index) * crop.column_stride;
}

// --- Traversal, for both passes --------------------------------------------------------------------------------------

bool have_matching_sizes(size_t box_count, bool has_batch_items, const view& in, const view& out) {
  if (in.rank != 4 || (out.rank != 4 && out.rank != 5)) return false;
  const size_t out_channels = out.size[out.rank - 3];
  if (out.size[0] != box_count || out_channels != in.size[image_axis::channel]) return false;
  if (out.rank == 4) return has_batch_items;
  const size_t images_per_box = has_batch_items ? 1 : in.size[image_axis::batch];
  return out.size[1] == images_per_box;
}

// Returns 0, or -1 if sizes don't match or the sampling mode is unknown.
int check_crops(const crop_resize_parameters& crop, size_t box_count, bool has_batch_items, const view& in,
                const view& out) {
  if (!have_matching_sizes(box_count, has_batch_items, in, out)) return -1;
  if (crop.sampling_mode >= static_cast<uint32_t>(crop_alignment::count))
    return report_failure_with_errno("VELT Crop Resize: sampling mode not supported");
  return 0;
}

// Calls process_crop(image, crop, grid) for each box and each image from which it is cropped. With `has_batch_items`,
// this is a single image, or none if `box.batch_item` doesn't exist. Otherwise, each box is cropped from all images.
// - image: the image in `in`
// - crop: the result in `out`
// - grid: the elements and weights (taps) from which the rows and columns of the crop are interpolated
template <class F>
void for_each_crop(crop_alignment alignment, const call_vector<crop_box>& boxes, range box_range, bool has_batch_items,
                   const view& in, const view& out, F&& process_crop) {
  const size_t image_count = in.size[image_axis::batch];
  const sampled_image first_image(in), first_crop(out);
  const sampled_axis image_rows{in.size[image_axis::row], in.stride[image_axis::row]};
  const sampled_axis image_columns{in.size[image_axis::column], in.stride[image_axis::column]};
  crop_grid grid{.rows = {.size = out.size[out.rank - 2]}, .columns = {.size = out.size[out.rank - 1]}};
  for (size_t i = box_range.begin; i < box_range.end; ++i) {
    const crop_box& box = boxes[i];
    grid.rows.compute_taps(alignment, box.rows, image_rows, out.data_type);
    grid.columns.compute_taps(alignment, box.columns, image_columns, out.data_type);
    const ptrdiff_t crop_offset = offset_along(out, 0, i);
    const auto process_image = [&](size_t image, ptrdiff_t offset) {
      process_crop(first_image.image_at(offset_along(in, image_axis::batch, image)), first_crop.image_at(offset), grid);
    };
    if (!has_batch_items) {
      for (size_t image = 0; image < image_count; ++image)
        process_image(image, crop_offset + offset_along(out, 1, image));
    } else if (box.batch_item < image_count) {
      process_image(box.batch_item, crop_offset);
    }
  }
}

// --- Crops -----------------------------------------------------------------------------------------------------------

// Returns the distance in elements at which kernels prefetch the next channel of an image, or 0 for no prefetching.
ptrdiff_t choose_prefetch_offset(const sampled_image& image, const crop_grid& grid) {
  // In elements. The cache lines of closer channels are mostly those of this channel.
  constexpr ptrdiff_t min_prefetch_offset = 17;
  // The elements of the next channel stay in L1 until they are used if the crop has fewer pixels than this.
  constexpr size_t max_prefetched_pixels = 1024;
  if (image.channel_stride < min_prefetch_offset) return 0;
  if (grid.rows.taps.size() * grid.columns.taps.size() >= max_prefetched_pixels) return 0;
  return image.channel_stride;
}

// Computes the crop of an image for one box, in all channels. `grid` has the taps of each row and column of the crop:
// the two image rows or columns that it is interpolated from, and their weights. Rows and columns outside of the image
// have no taps. They get `padding_value`, and `crop_offset` skips those before the first one inside. The kernel reads
// the taps of columns in blocks of 16.
void sample_crop(const sampled_image& image, const sampled_image& crop, const crop_grid& grid, float padding_value) {
  const bool needs_padding = !grid.rows.are_all_inside() || !grid.columns.are_all_inside();
  if (needs_padding) fill_with_value(crop.to_view(), padding_value);
  const call_vector<column_tap_block> column_blocks = make_column_blocks(grid.columns.taps);
  const ptrdiff_t crop_offset = first_inside_offset(crop, grid);
  const ptrdiff_t prefetch_offset = choose_prefetch_offset(image, grid);
  const auto sample_grid = get_sampling_kernels(crop.type).sample_grid;
  for (size_t i = 0; i < crop.channels; ++i) {
    const auto channel = static_cast<ptrdiff_t>(i);
    sample_grid({.in = image.element_at(channel * image.channel_stride),
                 .prefetch_offset = prefetch_offset,
                 .row_taps = grid.rows.taps.data(),
                 .row_count = grid.rows.taps.size(),
                 .column_blocks = column_blocks.data(),
                 .column_count = grid.columns.taps.size(),
                 .out = crop.element_at(channel * crop.channel_stride + crop_offset),
                 .out_row_stride = crop.row_stride,
                 .out_column_stride = crop.column_stride});
  }
}

}  // namespace

// Crops all boxes from the images `in`, on several threads. With `has_batch_items`, each box is cropped from one image,
// and otherwise from all images. Returns 0, or -1 if sizes don't match or the sampling mode is unknown.
int crop_images(const crop_resize_parameters& crop, const call_vector<crop_box>& boxes, bool has_batch_items,
                const view& in, const view& out, bool single_thread) {
  const size_t elements_per_box = boxes.empty() ? 0 : element_count(out) / boxes.size();
  if (elements_per_box == 0) return 0;
  const int status = check_crops(crop, boxes.size(), has_batch_items, in, out);
  if (status != 0) return status;
  const auto sample_box = [&](const sampled_image& image, const sampled_image& crop_out, const crop_grid& grid) {
    sample_crop(image, crop_out, grid, crop.pad_value);
  };
  for_each_item_chunk(split_items(boxes.size(), elements_per_box, single_thread), [&](range box_range) {
    for_each_crop(crop_alignment{crop.sampling_mode}, boxes, box_range, has_batch_items, in, out, sample_box);
  });
  return 0;
}

namespace {

// --- Gradients -------------------------------------------------------------------------------------------------------

// Adds the gradient of a crop to the fp32 gradient of an image, for a range of channels. Each element of the crop was
// interpolated from four elements of the image, so its gradient is distributed to them with the same weights.
template <class T>
void add_gradient_of_channels(const sampled_image& in_delta, const sampled_image& out_delta, const crop_grid& grid,
                              range channels) {
  const T* out_row = reinterpret_cast<const T*>(out_delta.data) + first_inside_offset(out_delta, grid);
  // Locals, because the compiler would reload the members for each pixel.
  float* const in_planes = reinterpret_cast<float*>(in_delta.data);
  const ptrdiff_t in_channel_stride = in_delta.channel_stride, out_channel_stride = out_delta.channel_stride;
  // Copies the taps: stores could alias them, so the compiler would reload them.
  for (const tap_pair row : grid.rows.taps) {
    const T* out_element = out_row;
    for (const tap_pair column : grid.columns.taps) {
      for (size_t i = channels.begin; i < channels.end; ++i) {
        const auto channel = static_cast<ptrdiff_t>(i);
        const float delta = to_float(out_element[channel * out_channel_stride]);
        float* const plane = in_planes + channel * in_channel_stride;
        plane[row.first_offset + column.first_offset] += delta * row.first_weight * column.first_weight;
        plane[row.first_offset + column.second_offset] += delta * row.first_weight * column.second_weight;
        plane[row.second_offset + column.first_offset] += delta * row.second_weight * column.first_weight;
        plane[row.second_offset + column.second_offset] += delta * row.second_weight * column.second_weight;
      }
      out_element += out_delta.column_stride;
    }
    out_row += out_delta.row_stride;
  }
}

// Returns how many channels of a pixel stay in L1 at the same time. Elements whose distance is a multiple of 4 KB map
// to the same cache set. So the larger the power of two that divides the stride, the fewer sets the channels use.
size_t count_channels_in_l1(ptrdiff_t channel_stride) {
  constexpr size_t lines_per_set = 8, floats_per_4_kb = 1024;
  // log2 of the largest power of two that divides both the stride and 4 KB
  const int common_zero_bits = std::countr_zero(static_cast<size_t>(channel_stride) | floats_per_4_kb);
  return lines_per_set * (floats_per_4_kb >> common_zero_bits);
}

// Adds the gradient of a crop to the fp32 gradient of an image, for all channels.
void add_crop_gradient(const sampled_image& in_delta, const sampled_image& out_delta, const crop_grid& grid) {
  const range all_channels{0, in_delta.channels};
  for_each_subrange(all_channels, count_channels_in_l1(in_delta.channel_stride), [&](range channels) {
    if (out_delta.type == VELTDataTypeFloat32) add_gradient_of_channels<float>(in_delta, out_delta, grid, channels);
    else if (out_delta.type == VELTDataTypeFloat16) add_gradient_of_channels<half>(in_delta, out_delta, grid, channels);
    else add_gradient_of_channels<bf16>(in_delta, out_delta, grid, channels);
  });
}

// Returns the smallest range of rows or columns of the image that contains all boxes. `interval` selects the rows or
// the columns of a box.
range find_covered_range(crop_alignment alignment, const call_vector<crop_box>& boxes, size_t image_size,
                         size_t crop_size, crop_interval crop_box::*interval) {
  const sampled_axis image_axis{.size = image_size, .stride = 1};        // so offsets of taps are positions
  constexpr VELTDataType any_type = VELTDataTypeFloat32;                 // doesn't change the positions
  range covered{image_size, 0};
  crop_axis axis{.size = crop_size};
  for (const crop_box& box : boxes) {
    axis.compute_taps(alignment, box.*interval, image_axis, any_type);
    if (axis.taps.empty()) continue;
    // Positions are in ascending or descending order, so the first and the last one are the limits.
    for (const tap_pair& taps : {axis.taps.front(), axis.taps.back()}) {
      covered.begin = std::min(covered.begin, static_cast<size_t>(taps.first_offset));
      covered.end = std::max(covered.end, static_cast<size_t>(taps.second_offset) + 1);
    }
  }
  const bool is_empty = covered.end == 0;
  return is_empty ? range{} : covered;
}

// Returns how many channels to process at a time, so that their fp32 sums, which are rounded at the end, stay in L2.
// `covered_pixels` is the number of pixels of each channel that boxes cover, in all images.
size_t choose_channels_per_group(const view& in_delta, size_t covered_pixels) {
  const size_t channel_count = in_delta.size[image_axis::channel];
  if (in_delta.data_type == VELTDataTypeFloat32) return channel_count;   // adds to `in_delta` itself
  // If the channels of a pixel are contiguous, each group loads the cache lines of all channels. In this case, there
  // are fewer and larger groups, whose sums stay in the last-level cache.
  constexpr size_t max_floats_in_l2 = 1 << 17, max_floats_in_last_level_cache = 1 << 22;
  const bool are_channels_contiguous = in_delta.stride[image_axis::channel] == 1;
  const size_t max_floats = are_channels_contiguous ? max_floats_in_last_level_cache : max_floats_in_l2;
  return std::max<size_t>(max_floats / std::max<size_t>(covered_pixels, 1), 1);
}

// Returns the part of a tensor with these elements of a dimension.
view select_range(view tensor, size_t axis, range elements) {
  const ptrdiff_t offset = slice_axis(tensor, axis, elements.begin, elements.size());
  advance_data(tensor, offset);
  return tensor;
}

}  // namespace

// Adds the gradient of the crops, `out_delta`, to the gradient of the images, `in_delta`. Processes some channels at a
// time, for all boxes, so that their fp32 sums stay in the cache. With `has_batch_items`, each box was cropped from one
// image, and otherwise from all images. Returns 0, or -1 if the arguments are invalid.
int crop_images_backward(const crop_resize_parameters& crop, const call_vector<crop_box>& boxes, bool has_batch_items,
                         const view& in_delta, const view& out_delta) {
  const range all_boxes{0, boxes.size()}, all_channels{0, in_delta.size[image_axis::channel]};
  if (all_boxes.end == 0 || all_channels.end == 0) return 0;
  const int status = check_crops(crop, boxes.size(), has_batch_items, in_delta, out_delta);
  if (status != 0) return status;

  const auto alignment = crop_alignment{crop.sampling_mode};
  const size_t height = in_delta.size[image_axis::row], width = in_delta.size[image_axis::column];
  const size_t out_channel_axis = out_delta.rank - 3;
  const size_t crop_height = out_delta.size[out_delta.rank - 2], crop_width = out_delta.size[out_delta.rank - 1];
  // Only the part of the images that boxes cover is added in fp32 and rounded.
  const range rows = find_covered_range(alignment, boxes, height, crop_height, &crop_box::rows);
  const range columns = find_covered_range(alignment, boxes, width, crop_width, &crop_box::columns);
  const size_t covered_pixels = in_delta.size[image_axis::batch] * rows.size() * columns.size();
  const view covered_in = select_range(select_range(in_delta, image_axis::row, rows), image_axis::column, columns);

  for_each_subrange(all_channels, choose_channels_per_group(in_delta, covered_pixels), [&](range channels) {
    const view out = select_range(out_delta, out_channel_axis, channels);
    accumulate_in_fp32(select_range(covered_in, image_axis::channel, channels), [&](view sums) {
      // `sums` has only the part of the images that boxes cover, but the positions of boxes refer to the whole image.
      advance_data(sums, -static_cast<ptrdiff_t>(rows.begin) * sums.stride[image_axis::row]);
      advance_data(sums, -static_cast<ptrdiff_t>(columns.begin) * sums.stride[image_axis::column]);
      sums.size[image_axis::row] = height;
      sums.size[image_axis::column] = width;
      for_each_crop(alignment, boxes, all_boxes, has_batch_items, sums, out, add_crop_gradient);
    });
  });
  return 0;
}

}  // namespace velt
