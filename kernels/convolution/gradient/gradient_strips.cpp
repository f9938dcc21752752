#include "kernels/convolution/gradient/gradient_strips.h"

#include "foundation/checked.h"
#include "foundation/work_split.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {

range valid_outputs_for_tap(const window_axis& axis, size_t tap) {
  const int64_t tap_offset = static_cast<int64_t>(tap) * axis.dilation - axis.padding_before;
  // Returns the number of outputs whose tap reads an element before the given one.
  const auto count_outputs_before = [&](int64_t element) {
    const int64_t count = (element - tap_offset + axis.step - 1) / axis.step;
    return static_cast<size_t>(std::clamp<int64_t>(count, 0, axis.out_size));
  };
  const size_t begin = count_outputs_before(0);
  return {begin, std::max(begin, count_outputs_before(axis.in_size))};
}

range inputs_in_windows(const window_axis& axis, range outputs) {
  const auto clamp_to_input = [&](int64_t element) {
    return static_cast<size_t>(std::clamp<int64_t>(element, 0, axis.in_size));
  };
  const int64_t first_window = static_cast<int64_t>(outputs.begin) * axis.step - axis.padding_before;
  const int64_t last_window = (static_cast<int64_t>(outputs.end) - 1) * axis.step - axis.padding_before;
  const size_t begin = clamp_to_input(first_window);
  return {begin, std::max(begin, clamp_to_input(last_window + window_span(axis)))};
}

range outputs_after_full_groups(const window_axis& axis) {
  size_t begin = static_cast<size_t>(axis.out_size), end = 0;
  for (size_t tap = 0; tap < static_cast<size_t>(axis.window_size); ++tap) {
    const range valid_outputs = valid_outputs_for_tap(axis, tap);
    if (valid_outputs.size() == 0) continue;
    begin = std::min(begin, valid_outputs.begin + valid_outputs.size() / 8 * 8);
    end = std::max(end, valid_outputs.begin + valid_outputs.size() / 4 * 4);
  }
  return {begin, std::max(begin, end)};
}

// --- Strips ----------------------------------------------------------------------------------------------------------

namespace {

range output_rows(const convolution_shape& shape) { return {0, static_cast<size_t>(shape.y_axis.out_size)}; }
range output_columns(const convolution_shape& shape) { return {0, static_cast<size_t>(shape.x_axis.out_size)}; }

// Returns the input pixels in the windows of some output pixels.
pixel_area input_area_of(const convolution_shape& shape, const pixel_area& outputs) {
  return {.images = outputs.images,
          .rows = inputs_in_windows(shape.y_axis, outputs.rows),
          .columns = inputs_in_windows(shape.x_axis, outputs.columns),
          .are_images_interleaved = outputs.are_images_interleaved};
}

// Returns the number of rows in the strips of an image that exceeds L2. Rows are distributed to eight partial sums in
// turn. So if strips have a multiple of eight rows, all of them have the same lists of multiply-accumulates.
size_t rows_per_cached_strip(const convolution_shape& shape) {
  const size_t cached_rows = std::max<size_t>(cached_pixels / output_columns(shape).size(), 1);
  return cached_rows < 4 ? cached_rows : (cached_rows + 4) / 8 * 8;
}

// Returns the strips for orders that add one image after another.
call_vector<pixel_strip> split_each_image(const convolution_shape& shape, range images, gradient_order order) {
  const size_t row_count = output_rows(shape).size();
  const size_t strip_rows = splits_images(shape, order) ? rows_per_cached_strip(shape) : row_count;
  // The rows after the last full group of eight have partial sums that start with the merged sums of all other rows. So
  // these rows have to be in the same strip.
  const size_t first_inseparable_row = outputs_after_full_groups(shape.y_axis).begin;
  call_vector<pixel_strip> strips;
  for (size_t image = images.begin; image < images.end; ++image) {
    size_t first_row = 0;
    while (first_row < row_count) {
      const size_t next_row = first_row + strip_rows;
      const size_t end_row = next_row < first_inseparable_row ? next_row : row_count;
      const pixel_area outputs{.images = {image, image + 1},
                               .rows = {first_row, end_row},
                               .columns = output_columns(shape),
                               .are_images_interleaved = false};
      strips.push_back({.output_area = outputs,
                        .input_area = input_area_of(shape, outputs),
                        .pass = 0,
                        .adds_to_total = image != images.begin,
                        .starts_sums = first_row == 0,
                        .finishes_sums = end_row == row_count});
      first_row = end_row;
    }
  }
  return strips;
}

// Splits `count` rows or images evenly, so that each strip has at most `max_pixels` pixels. Returns the number of rows
// or images per strip, which is at least 1.
size_t even_strip_length(size_t count, size_t pixels_per_element, size_t max_pixels) {
  const size_t strip_count = std::min(ceil_div(count * pixels_per_element, max_pixels), count);
  return ceil_div(count, strip_count);
}

// Whether the windows of an axis have a tap whose outputs contain full groups of eight and a group of four after them.
// Only these are summed in two passes: see split_batch.
bool has_tap_with_two_passes(const window_axis& axis) {
  for (size_t tap = 0; tap < static_cast<size_t>(axis.window_size); ++tap) {
    const size_t output_count = valid_outputs_for_tap(axis, tap).size();
    if (output_count >= 8 && output_count % 8 >= 4) return true;
  }
  return false;
}

// Returns the strips for orders whose partial sums continue from one image to the next. The sums start in the first
// strip, and are merged after the last one. Strips consist of some images, or of some rows of all images if the order
// adds a row of all images before the next row.
//
// Such orders can need two passes over the rows. The second pass adds a group of 4 columns if one is left after the
// full groups of 8, and the first pass adds all other columns. Which columns these are depends on the tap, since taps
// that are in the padding for some outputs have fewer columns. So a strip has all columns that any tap adds in its
// pass, and the columns of each tap are selected later. In narrow images, each tap may have columns in only one of the
// passes. Both passes then share the strips, which are packed only once.
call_vector<pixel_strip> split_batch(const convolution_shape& shape, gradient_order order, size_t max_pixels) {
  const range images{0, shape.images};
  const range rows = output_rows(shape), columns = output_columns(shape);
  call_vector<pixel_strip> strips;
  const auto add_strip = [&](const pixel_area& outputs, size_t pass) {
    strips.push_back({.output_area = outputs,
                      .input_area = input_area_of(shape, outputs),
                      .pass = pass,
                      .adds_to_total = false,
                      .starts_sums = strips.empty(),
                      .finishes_sums = false});
  };
  const bool fits_one_strip = shape.images * shape.output_plane_size() <= max_pixels;
  // Orders that aren't row-major add one image after another, so their strips consist of whole images.
  if (fits_one_strip || !is_row_major(order)) {
    const size_t strip_images = even_strip_length(shape.images, shape.output_plane_size(), max_pixels);
    for_each_subrange(images, strip_images, [&](range images_of_strip) {
      add_strip({.images = images_of_strip, .rows = rows, .columns = columns, .are_images_interleaved = false},
                all_passes);
    });
  } else {
    const bool has_two_passes = pass_count(order) > 1 && has_tap_with_two_passes(shape.x_axis);
    for (size_t pass = 0; pass < (has_two_passes ? 2 : 1); ++pass) {
      const range pass_columns = pass == 0 ? columns : outputs_after_full_groups(shape.x_axis);
      const size_t strip_rows = even_strip_length(rows.size(), shape.images * pass_columns.size(), max_pixels);
      for_each_subrange(rows, strip_rows, [&](range rows_of_strip) {
        add_strip({.images = images, .rows = rows_of_strip, .columns = pass_columns, .are_images_interleaved = true},
                  has_two_passes ? pass : all_passes);
      });
    }
  }
  strips.back().finishes_sums = true;
  return strips;
}

}  // namespace

call_vector<pixel_strip> split_into_strips(const convolution_shape& shape, range images, gradient_order order,
                                           size_t max_pixels) {
  return is_image_major(order) ? split_each_image(shape, images, order) : split_batch(shape, order, max_pixels);
}

size_t max_strip_pixels(const call_vector<pixel_strip>& strips, pixel_area pixel_strip::* area_member,
                        size_t channels_per_pixel) {
  size_t max_count = 0;
  for (const pixel_strip& strip : strips) max_count = std::max(max_count, (strip.*area_member).pixel_count());
  constexpr auto max_offset = static_cast<size_t>(std::numeric_limits<int32_t>::max());
  if (max_count * channels_per_pixel > max_offset) throw std::bad_alloc();
  return max_count;
}

// --- Planes ----------------------------------------------------------------------------------------------------------

namespace {

// If a window has a single element along `axis`, removes the inputs between the windows. The remaining inputs are those
// that a window uses. `data` then points to the first of them, and `stride` is the distance to the next, in floats.
void skip_inputs_between_windows(window_axis& axis, const float*& data, size_t& stride) {
  const range valid_outputs = valid_outputs_for_tap(axis, 0);
  if (axis.window_size != 1 || valid_outputs.size() == 0) return;
  data += input_index(axis, valid_outputs.begin, 0) * stride;
  stride *= static_cast<size_t>(axis.step);
  axis = {.in_size = static_cast<int64_t>(valid_outputs.size()),
          .out_size = axis.out_size,
          .padding_before = static_cast<int64_t>(valid_outputs.begin)};
}

}  // namespace

// The strides of images and channels are those of the original planes. The strides of rows and columns follow `shape`:
// with a 1 x 1 kernel, with_flattened_rows may have turned each image into a single row. If is_row_major(order), the
// whole batch is then a single image, in which row i is the original image i.
layer_planes::layer_planes(const convolution_shape& original, gradient_order order, const float* input_data,
                           const float* dy_data)
    : shape(with_flattened_rows(original, order)),
      input{.data = input_data,
            .image_stride = original.groups * original.input_channels * original.input_plane_size(),
            .channel_stride = original.input_plane_size(),
            .row_stride = static_cast<size_t>(shape.x_axis.in_size),
            .column_stride = 1},
      dy{.data = dy_data,
         .image_stride = original.groups * original.output_channels * original.output_plane_size(),
         .channel_stride = original.output_plane_size(),
         .row_stride = static_cast<size_t>(shape.x_axis.out_size),
         .column_stride = 1} {
  const bool are_images_rows = shape.images != original.images;
  if (are_images_rows) {
    input.row_stride = input.image_stride;
    dy.row_stride = dy.image_stride;
  }
  // If windows have a single row or column, and a step of 2, for example, only every second input row or column is
  // used. These calls change the axis, the first element and the stride, so that the others don't exist.
  skip_inputs_between_windows(shape.y_axis, input.data, input.row_stride);
  skip_inputs_between_windows(shape.x_axis, input.data, input.column_stride);
}

}  // namespace velt
