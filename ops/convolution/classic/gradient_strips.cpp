/*
 * Splits the outputs of a convolution into strips and finds the part of the input that each
 * strip's windows cover. `strips_of` makes strips of images, or of rows for orders that walk rows,
 * and there goes pass after pass over the columns that `columns_seen` reports. `inputs_under`
 * derives the input area from the outputs; `outputs_meeting` answers the reverse question for a
 * single tap.
 */
#include "ops/convolution/classic/gradient_strips.h"

#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {
namespace {

// The columns of the output that some tap visits in a pass.
range columns_seen(const window_axis& columns, size_t pass) {
  // Starts reversed, so that the first tap with visible columns sets both ends. If there is no
  // such tap, the result is the empty range {0, 0}.
  range all{static_cast<size_t>(columns.out), 0};
  for (size_t place = 0; place < static_cast<size_t>(columns.window); ++place) {
    const range met = outputs_meeting(columns, place), seen = columns_of_pass(pass, length(met));
    if (seen.begin == seen.end) continue;
    all = {std::min(all.begin, met.begin + seen.begin), std::max(all.end, met.begin + seen.end)};
  }
  return {std::min(all.begin, all.end), all.end};
}

}  // namespace

range outputs_meeting(const window_axis& axis, size_t place) {
  // Output `o` reads element `o * step + shift`, and `below(e)` counts the outputs that read
  // before `e`. With 5 inputs, 3 outputs, step 2, 1 pad before and place 0, `shift` is -1 and the
  // range is {1, 3}: output 0 reads the padding, outputs 1 and 2 read elements 1 and 3.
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
  return {inside(first), std::max(inside(first), inside(last + reach(axis)))};
}

std::vector<pixel_strip> strips_of(const convolution_shape& shape, range images, gradient_order order, bool is_point,
                                   size_t most) {
  const range rows{0, static_cast<size_t>(shape.rows.out)}, columns{0, static_cast<size_t>(shape.columns.out)};
  const bool of_rows = walks_rows(order) && !is_point;
  std::vector<pixel_strip> strips;
  const auto add = [&](const pixel_area& outputs, size_t pass) {
    strips.push_back({outputs,
                      {outputs.images, inputs_under(shape.rows, outputs.rows),
                       inputs_under(shape.columns, outputs.columns), outputs.images_inside},
                      pass, strips.empty()});
  };
  // Calls f(range) for equal parts of some rows or images.
  const auto cut = [&](range all, size_t pixels, auto&& f) {
    // For 10 rows of 100 pixels and a `most` of 300, 4 parts are wanted, which makes 3 rows each
    // and 1 in the last.
    const size_t count = goes_by_image(order) ? length(all) : pieces_of(length(all) * pixels, most),
                 each = pieces_of(length(all), std::min(count, length(all)));
    for (size_t first = all.begin; first < all.end; first += each) f(range{first, std::min(all.end, first + each)});
  };
  if (!of_rows) {
    cut(images, length(rows) * length(columns), [&](range some) { add({some, rows, columns, false}, 0); });
    return strips;
  }
  const bool is_whole = length(images) * shape.out_plane() <= most;
  for (size_t pass = 0; pass < passes_of(order); ++pass) {
    if (is_whole) {
      add({images, rows, columns, false}, pass);
      continue;
    }
    const range seen = columns_seen(shape.columns, pass);
    if (seen.begin < seen.end)
      cut(rows, length(images) * length(seen), [&](range some) { add({images, some, seen, true}, pass); });
  }
  return strips;
}

}  // namespace velt
