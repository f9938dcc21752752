// The ways to compute a convolution, among which `convolve` chooses. Their results are the same, but for the last bits
// of Winograd's. They throw std::bad_alloc without memory.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/convolution/gaps.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace velt {

// They know no volumes, only images: each slice of a volume's output is one, and each slice under its windows is a
// channel of it. `images` and `inputs` count these.
void convolve_many_outputs(const convolution& of);         // output channels in the lanes
void convolve_points(const convolution& of);               // see is_pointwise
void convolve_by_winograd(const convolution& of);          // 3 x 3 at stride and dilation 1
void convolve_few_outputs(const convolution& of);          // positions in the lanes
void convolve_few_outputs_apart(const convolution& of);    // the same for input with gaps, or `are_turned`
void convolve_depthwise(const convolution& of);            // see is_depthwise
void convolve_upsampling(const convolution& of);           // see is_upsampling
void convolve_long_steps(const convolution& of);           // see has_long_steps
void convolve_sparse(const convolution& of);               // of.listed
void convolve_without_outside(const convolution& of);      // term by term, where weights are infinite
void write_biases(const convolution& of);                  // where nothing is summed

constexpr bool has_volumes(const convolution& of) {
  return of.slices.in != 1 || of.slices.out != 1 || of.slices.window != 1 || of.slices.before != 0;
}

// Whether each result is a sum over the channels of a single position.
constexpr bool is_pointwise(const convolution& of) {
  const auto is_point = [](const window_axis& axis) {
    return axis.window == 1 && axis.before == 0 && padding_after(axis) == 0;
  };
  return is_point(of.slices) && is_point(of.rows) && is_point(of.columns) && !has_gaps(of) &&
         of.start == sum_start::zero;
}

// Whether each result is a sum over a small square window of a single channel. Weights are read where they lie.
constexpr bool is_depthwise(const convolution& of) {
  const auto is_small = [&](const window_axis& axis) {
    return axis.window == of.columns.window && axis.step == of.columns.step && (axis.dilation == 1 || axis.step == 1);
  };
  return of.inputs == 1 && (of.columns.window == 3 || of.columns.window == 5) && of.columns.step <= 2 &&
         is_small(of.rows) && is_small(of.columns) && !of.is_small && !of.are_panels && !of.are_turned &&
         !has_gaps(of) && !of.winograd && of.input.column == 1 && of.output.column == 1 && !has_volumes(of);
}

// Activations that kernels apply to sums in their registers: results lie between 0 and `most`, if anywhere.
struct result_bounds { bool are_known, is_rectified; float most; };
constexpr result_bounds bounds_of(const VELTActivation& activation) {
  constexpr float infinity = std::numeric_limits<float>::infinity();
  switch (activation.function) {
    case VELTActivationFunctionIdentity: return {true, false, infinity};
    case VELTActivationFunctionReLU: return {true, true, infinity};
    case VELTActivationFunctionReLU6: return {true, true, 6};
    default: return {false, false, infinity};
  }
}

// Whether results need no more than a bias and a ReLU, and lie side by side; and whether they are floats, too.
constexpr bool has_simple_results(const convolution& of) {
  return bounds_of(of.activation).are_known && of.output.column == 1 && of.output.channel >= 0;
}
constexpr bool has_simple_floats(const convolution& of) {
  return has_simple_results(of) && of.output.type == VELTDataTypeFloat32;
}

// Whether each channel grows to twice its width, and every window has an element under it. Weights are read where they
// lie. All from the first window to the input is staged: it must not lie far away.
constexpr bool is_upsampling(const convolution& of) {
  const auto meets_all = [](const window_axis& axis, int64_t gap) {
    return std::gcd(axis.dilation, gap) == 1 && axis.window >= gap && axis.out >= gap && axis.before < reach(axis) &&
           -axis.before < axis.in;
  };
  return of.inputs == 1 && of.outputs == 1 && of.column_gap == 2 && of.columns.out < 1 << 13 &&
         meets_all(of.rows, of.row_gap) && meets_all(of.columns, of.column_gap) && !has_volumes(of);
}

// Whether a row's elements lie so far apart that the results between two of them fill panels, also those that meet one
// place of the kernel more than the others.
constexpr bool has_long_steps(const convolution& of) {
  constexpr int64_t least = panel_width;
  const int64_t gap = of.column_gap, more = of.columns.window % gap;
  return gap >= least && (more == 0 || (more >= least && gap - more >= least)) && of.columns.window >= gap &&
         of.outputs < 8 && of.columns.dilation == 1 && of.columns.before >= 0 && of.row_gap == 1 &&
         of.rows.window == 1 && of.rows.before == 0 && of.rows.out <= of.rows.in &&
         of.start != sum_start::bias_by_channel && !of.are_panels && !has_volumes(of);
}

// Whether `convolve_few_outputs` finishes sums while they are in registers, row by row.
constexpr bool finishes_rows(const convolution& of) {
  return of.outputs >= 8 && of.output.column == 1 && of.output.channel >= 0 && of.columns.out >= 16 &&
         of.start == sum_start::zero && of.order != term_order::by_place && !of.is_small;
}

// Whether it may take all rows for a single long one: windows that don't overlap read none of the other rows' input.
constexpr bool joins_rows(const convolution& of) {
  return reach(of.columns) <= of.columns.step && of.output.row == of.columns.out;
}

// Outputs that lie as far apart as the elements of their windows see only each other's input: from output `first` on,
// they are an axis without dilation, over the elements from `seen` on that lie as far apart. Only where there is no
// dilation may steps be longer than 1.
struct dense_axis { window_axis axis; int64_t seen; };
constexpr dense_axis without_dilation(const window_axis& axis, int64_t first) {
  const int64_t apart = axis.dilation, begin = first - axis.before, seen = (begin % apart + apart) % apart;
  const auto count = [&](int64_t from, int64_t end) { return std::max<int64_t>(0, (end - from + apart - 1) / apart); };
  return {{count(seen, axis.in), count(first, axis.out), axis.window, axis.step, 1, (seen - begin) / apart}, seen};
}

// Calls `compute` for the whole convolution, or on several threads for pieces of such sets of rows, where that pays.
void compute_rows(const convolution& of, void (*compute)(const convolution&));

// Where an image's channel lies. That of the input is null outside of the volume.
inline const void* input_at(const convolution& of, size_t image, size_t channel, size_t y, size_t x) {
  if (!has_volumes(of)) return of.input.at(image, channel, y, x);
  const auto out = static_cast<size_t>(of.slices.out), window = static_cast<size_t>(of.slices.window);
  const int64_t slice = static_cast<int64_t>(image % out) * of.slices.step - of.slices.before +
                        static_cast<int64_t>(channel % window) * of.slices.dilation;
  if (slice < 0 || slice >= of.slices.in) return nullptr;
  return of.input.at(image / out, channel / window, y, x, static_cast<size_t>(slice));
}
inline void* output_at(const convolution& of, size_t image, size_t channel, size_t y, size_t x) {
  const auto out = static_cast<size_t>(of.slices.out);
  return out == 1 ? of.output.at(image, channel, y, x) : of.output.at(image / out, channel, y, x, image % out);
}

// Calls f(input channel, kernel row, kernel column) for each term of a sum in its order.
template <class F> void for_each_term(const convolution& of, term_order order, F&& f) {
  const auto height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
  const auto nest = [](size_t a, size_t b, size_t c, auto&& inner) {
    for (size_t i = 0; i < a; ++i)
      for (size_t j = 0; j < b; ++j)
        for (size_t k = 0; k < c; ++k) inner(i, j, k);
  };
  switch (order) {
    case term_order::row_column_channel:
      return nest(height, width, of.inputs, [&](size_t y, size_t x, size_t c) { f(c, y, x); });
    case term_order::channel_row_column: return nest(of.inputs, height, width, f);
    case term_order::by_place:
    case term_order::row_channel_column:
      return nest(height, of.inputs, width, [&](size_t y, size_t c, size_t x) { f(c, y, x); });
  }
}

// A result is one sum, or a sum of sums. Calls f(first term, count) for each of them.
template <class F> void for_each_chain(const convolution& of, size_t terms, F&& f) {
  const size_t chains = of.start == sum_start::bias_by_channel ? of.inputs : 1, each = terms / chains;
  for (size_t first = 0; first < terms; first += each) f(first, each);
}
// What the first of them begins with, and what is added in the end: -0 where nothing is, since 0 would change -0.
inline float first_value(const convolution& of, size_t channel) {
  return of.bias && of.start != sum_start::zero ? of.bias[channel] : 0;
}
inline float last_value(const convolution& of, size_t channel) {
  return of.start != sum_start::zero ? -0.0f : of.bias ? of.bias[channel] : 0;
}

// Normalizes neighbouring results of a channel, if anything does. To be called once for each result, when it is in its
// place and still in the caches.
inline void finish_results(const convolution& of, size_t channel, void* first, size_t n) {
  if (!of.behind) return;
  const ptrdiff_t bytes = static_cast<std::byte*>(first) - static_cast<std::byte*>(of.output.data);
  of.behind->apply(channel, first, n, bytes / static_cast<ptrdiff_t>(element_bytes(of.output.type)));
}

// The first element under the windows of a piece of output. It may lie in front of the input.
constexpr int64_t first_seen(const window_axis& axis, size_t first_output, int64_t gap = 1) {
  const int64_t begin = static_cast<int64_t>(first_output) * axis.step - axis.before;
  return begin < 0 ? begin / gap : (begin + gap - 1) / gap;
}

// The part of an axis' input that a piece of output sees: `span` elements, of which `real` lie inside the input from
// `begin` on; the others are zeros.
struct seen_input { size_t begin; range real; };
constexpr seen_input see_input(const window_axis& axis, size_t first_output, size_t span, int64_t gap = 1) {
  const int64_t begin = first_seen(axis, first_output, gap), end = static_cast<int64_t>(span);
  const int64_t lead = std::clamp<int64_t>(-begin, 0, end);
  return {static_cast<size_t>(begin + lead),
          {static_cast<size_t>(lead),
           static_cast<size_t>(std::clamp<int64_t>(elements_of(axis, gap) - begin, lead, end))}};
}

}  // namespace velt
