#include "kernels/convolution/gradient/gradient_strips.h"

#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {

range valid_outputs_for_tap(const window_axis& axis, size_t tap) {
  const int64_t tap_offset = static_cast<int64_t>(tap) * axis.dilation - axis.padding_before;
  const auto count_outputs_before = [&](int64_t element) {
    return static_cast<size_t>(
        std::clamp<int64_t>((element - tap_offset + axis.step - 1) / axis.step, 0, axis.out_size));
  };
  return {count_outputs_before(0), std::max(count_outputs_before(0), count_outputs_before(axis.in_size))};
}

range inputs_in_windows(const window_axis& axis, range outputs) {
  const auto clamp_to_input = [&](int64_t element) {
    return static_cast<size_t>(std::clamp<int64_t>(element, 0, axis.in_size));
  };
  const int64_t first = static_cast<int64_t>(outputs.begin) * axis.step - axis.padding_before,
                last = static_cast<int64_t>(outputs.end) * axis.step - axis.step - axis.padding_before;
  return {clamp_to_input(first), std::max(clamp_to_input(first), clamp_to_input(last + window_span(axis)))};
}

range outputs_after_full_groups(const window_axis& axis) {
  range remaining_outputs{static_cast<size_t>(axis.out_size), 0};
  for (size_t tap = 0; tap < static_cast<size_t>(axis.window_size); ++tap)
    if (const range valid_outputs = valid_outputs_for_tap(axis, tap); length(valid_outputs) > 0)
      remaining_outputs = {std::min(remaining_outputs.begin, valid_outputs.begin + length(valid_outputs) / 8 * 8),
                           std::max(remaining_outputs.end, valid_outputs.begin + length(valid_outputs) / 4 * 4)};
  return {remaining_outputs.begin, std::max(remaining_outputs.begin, remaining_outputs.end)};
}

std::vector<pixel_strip> split_into_strips(const convolution_shape& shape, range images, gradient_order order,
                                           size_t max_pixels) {
  const range rows{0, static_cast<size_t>(shape.y_axis.out_size)},
      columns{0, static_cast<size_t>(shape.x_axis.out_size)};
  if (!is_image_major(order)) images = {0, shape.images};
  const bool is_single_strip = length(images) * shape.output_plane_size() <= max_pixels;
  std::vector<pixel_strip> strips;
  const auto add_strip = [&](const pixel_area& outputs, size_t pass) {
    strips.push_back({.output_area = outputs,
                      .input_area = {outputs.images, inputs_in_windows(shape.y_axis, outputs.rows),
                                     inputs_in_windows(shape.x_axis, outputs.columns), outputs.are_images_interleaved},
                      .pass = pass,
                      .is_first = !is_image_major(order) || outputs.images.begin == images.begin,
                      .starts_sums = is_image_major(order) ? outputs.rows.begin == 0 : strips.empty(),
                      .finishes_sums = is_image_major(order) && outputs.rows.end == rows.end});
  };
  if (is_image_major(order)) {
    // Rows are distributed to eight partial sums in turn. So if strips have a multiple of eight rows, all of them have
    // the same lists of multiply-accumulates.
    const size_t cached_rows = std::max<size_t>(cached_pixels / length(columns), 1),
                 strip_rows = !splits_images(shape, order) ? rows.end
                              : cached_rows < 4            ? cached_rows
                                                           : (cached_rows + 4) / 8 * 8,
                 // The rows after the last full group of eight have partial sums that start with the merged sums of all
                 // other rows. So these rows have to be in the same strip.
                 last_first_row = outputs_after_full_groups(shape.y_axis).begin;
    for (size_t image = images.begin; image < images.end; ++image)
      for (size_t first = 0, end = 0; end < rows.end; first = end) {
        end = first + strip_rows < last_first_row ? first + strip_rows : rows.end;
        add_strip({{image, image + 1}, {first, end}, columns, false}, 0);
      }
    return strips;
  }
  // Splits a range of rows or images into equal parts of at most `max_pixels` pixels, and calls visit_range(range) for
  // each part.
  const auto for_each_split = [&](range elements, size_t pixels_per_element, auto&& visit_range) {
    const size_t split_size = ceil_div(
        length(elements), std::min(ceil_div(length(elements) * pixels_per_element, max_pixels), length(elements)));
    for_each_subrange(elements, split_size, visit_range);
  };
  if (is_single_strip || !is_row_major(order)) {
    for_each_split(images, length(rows) * length(columns),
                   [&](range strip_images) { add_strip({strip_images, rows, columns, false}, all_passes); });
  } else {
    for (size_t pass = 0; pass < pass_count(order); ++pass) {
      const range pass_columns = pass == 0 ? columns : outputs_after_full_groups(shape.x_axis);
      if (length(pass_columns) > 0)
        for_each_split(rows, length(images) * length(pass_columns),
                       [&](range strip_rows) { add_strip({images, strip_rows, pass_columns, true}, pass); });
    }
  }
  strips.back().finishes_sums = true;
  return strips;
}

size_t max_strip_pixels(const std::vector<pixel_strip>& strips, pixel_area pixel_strip::* area_member,
                        size_t channels_per_pixel) {
  size_t max_count = 0;
  for (const pixel_strip& strip : strips) max_count = std::max(max_count, (strip.*area_member).pixel_count());
  if (max_count * channels_per_pixel > static_cast<size_t>(std::numeric_limits<int32_t>::max())) throw std::bad_alloc();
  return max_count;
}

layer_planes::layer_planes(const convolution_shape& original, gradient_order order, const float* input_data,
                           const float* dy_data)
    : shape(with_flattened_rows(original, order)),
      input{input_data, original.groups * original.input_channels * original.input_plane_size(),
            original.input_plane_size(), static_cast<size_t>(shape.x_axis.in_size), 1},
      dy{dy_data, original.groups * original.output_channels * original.output_plane_size(),
         original.output_plane_size(), static_cast<size_t>(shape.x_axis.out_size), 1} {
  if (shape.images != original.images) input.row_stride = input.image_stride, dy.row_stride = dy.image_stride;
  // If the window has a single row or column, removes the input rows or columns between the windows.
  const auto crop_to_used_inputs = [&](window_axis& axis, size_t& stride) {
    const range valid_outputs = valid_outputs_for_tap(axis, 0);
    if (axis.window_size != 1 || length(valid_outputs) == 0) return;
    input.data += input_index(axis, valid_outputs.begin, 0) * stride;
    stride *= static_cast<size_t>(axis.step);
    axis = {static_cast<int64_t>(length(valid_outputs)), axis.out_size, 1, 1, 1,
            static_cast<int64_t>(valid_outputs.begin)};
  };
  crop_to_used_inputs(shape.y_axis, input.row_stride), crop_to_used_inputs(shape.x_axis, input.column_stride);
}

}  // namespace velt
