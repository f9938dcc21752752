#include "kernels/convolution/gradient/gradient_strips.h"

#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {

range outputs_meeting(const window_axis& axis, size_t place) {
  const int64_t shift = static_cast<int64_t>(place) * axis.dilation - axis.before;
  const auto below = [&](int64_t element) {
    return static_cast<size_t>(std::clamp<int64_t>((element - shift + axis.step - 1) / axis.step, 0, axis.out));
  };
  return {below(0), std::max(below(0), below(axis.in))};
}

range inputs_under(const window_axis& axis, range outputs) {
  const auto inside = [&](int64_t element) { return static_cast<size_t>(std::clamp<int64_t>(element, 0, axis.in)); };
  const int64_t first = static_cast<int64_t>(outputs.begin) * axis.step - axis.before,
                last = static_cast<int64_t>(outputs.end) * axis.step - axis.step - axis.before;
  return {inside(first), std::max(inside(first), inside(last + window_span(axis)))};
}

range behind_eights(const window_axis& axis) {
  range all{static_cast<size_t>(axis.out), 0};
  for (size_t place = 0; place < static_cast<size_t>(axis.window); ++place)
    if (const range met = outputs_meeting(axis, place); length(met) > 0)
      all = {std::min(all.begin, met.begin + length(met) / 8 * 8), std::max(all.end, met.begin + length(met) / 4 * 4)};
  return {all.begin, std::max(all.begin, all.end)};
}

std::vector<pixel_strip> strips_of(const convolution_shape& shape, range images, gradient_order order, size_t most) {
  const range rows{0, static_cast<size_t>(shape.rows.out)}, columns{0, static_cast<size_t>(shape.columns.out)};
  if (!goes_by_image(order)) images = {0, shape.images};
  const bool is_whole = length(images) * shape.out_plane() <= most;
  std::vector<pixel_strip> strips;
  const auto add = [&](const pixel_area& outputs, size_t pass) {
    strips.push_back({.outputs = outputs,
                      .inputs = {outputs.images, inputs_under(shape.rows, outputs.rows),
                                 inputs_under(shape.columns, outputs.columns), outputs.images_inside},
                      .pass = pass,
                      .is_first = !goes_by_image(order) || outputs.images.begin == images.begin,
                      .begins_chains = goes_by_image(order) ? outputs.rows.begin == 0 : strips.empty(),
                      .ends_chains = goes_by_image(order) && outputs.rows.end == rows.end});
  };
  if (goes_by_image(order)) {
    // Eight chains take the rows in turn: strips of whole turns have the same ones.
    const size_t near = std::max<size_t>(cut_pixels / length(columns), 1),
                 each = !cuts_images(shape, order) ? rows.end : near < 4 ? near : (near + 4) / 8 * 8,
                 last = behind_eights(shape.rows).begin;         // chains over these begin with the sum of all others
    for (size_t image = images.begin; image < images.end; ++image)
      for (size_t first = 0, end = 0; end < rows.end; first = end) {
        end = first + each < last ? first + each : rows.end;
        add({{image, image + 1}, {first, end}, columns, false}, 0);
      }
    return strips;
  }
  // Calls f(range) for equal parts of some rows or images.
  const auto cut = [&](range all, size_t pixels, auto&& f) {
    const size_t each = ceil_div(length(all), std::min(ceil_div(length(all) * pixels, most), length(all)));
    for_each_subrange(all, each, f);
  };
  if (is_whole || !walks_rows(order)) {
    cut(images, length(rows) * length(columns), [&](range some) { add({some, rows, columns, false}, all_passes); });
  } else {
    for (size_t pass = 0; pass < passes_of(order); ++pass) {
      const range seen = pass == 0 ? columns : behind_eights(shape.columns);
      if (length(seen) > 0)
        cut(rows, length(images) * length(seen), [&](range some) { add({images, some, seen, true}, pass); });
    }
  }
  strips.back().ends_chains = true;
  return strips;
}

size_t most_pixels(const std::vector<pixel_strip>& strips, pixel_area pixel_strip::*side, size_t width) {
  size_t most = 0;
  for (const pixel_strip& strip : strips) most = std::max(most, (strip.*side).count());
  if (most * width > static_cast<size_t>(std::numeric_limits<int32_t>::max())) throw std::bad_alloc();
  return most;
}

layer_planes::layer_planes(const convolution_shape& given, gradient_order order, const float* images_of,
                           const float* deltas_of)
    : shape(with_long_rows(given, order)),
      images{images_of, given.groups * given.inputs * given.in_plane(), given.in_plane(),
             static_cast<size_t>(shape.columns.in), 1},
      deltas{deltas_of, given.groups * given.outputs * given.out_plane(), given.out_plane(),
             static_cast<size_t>(shape.columns.out), 1} {
  if (shape.images != given.images) images.row = images.image, deltas.row = deltas.image;
  // Windows of one element leave out what lies between them.
  const auto skip = [&](window_axis& axis, size_t& next) {
    const range met = outputs_meeting(axis, 0);
    if (axis.window != 1 || length(met) == 0) return;
    images.data += input_at(axis, met.begin, 0) * next;
    next *= static_cast<size_t>(axis.step);
    axis = {static_cast<int64_t>(length(met)), axis.out, 1, 1, 1, static_cast<int64_t>(met.begin)};
  };
  skip(shape.rows, images.row), skip(shape.columns, images.column);
}

}  // namespace velt
