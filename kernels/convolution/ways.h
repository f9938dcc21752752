// The ways to compute a convolution, and what they share. Their results are the same, but for Winograd's last bits.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/convolution/gaps.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>
#include <span>

namespace velt {

// What estimates of time count, as floats: products of integers might not fit.
struct layer_size {
  float planes, groups, inputs, outputs;                 // planes: groups of all images
  float panels, rows, positions;                         // of results
  float weights;                                         // of an output channel
  float packed;                                          // floats of panels that have to be made

  explicit layer_size(const convolution& of)
      : planes(static_cast<float>(of.images * of.groups)), groups(static_cast<float>(of.groups)),
        inputs(static_cast<float>(of.inputs)), outputs(static_cast<float>(of.outputs)),
        panels(static_cast<float>((of.outputs + panel_width - 1) / panel_width)), rows(static_cast<float>(of.rows.out)),
        positions(rows * static_cast<float>(of.columns.out)),
        weights(static_cast<float>(of.terms())),
        packed(of.are_panels ? 0 : groups * panels * panel_width * weights) {}
};

// Floats that lie further apart than every second one are copied one by one, but for every fourth of a long row; halves
// are widened first.
inline float time_to_copy(const convolution& of, float calls, float rows, float elements) {
  const int64_t step = of.columns.step;
  const bool are_halves = of.input.type != VELTDataTypeFloat32,
             are_fast = step <= 2 || (step == 4 && of.columns.out >= int64_t{line_unit});
  return 41 * calls + (are_halves && step > 1 ? 10 * rows : 0) + (are_halves || are_fast ? 0.04f : 0.46f) * elements;
}

constexpr bool has_volumes(const convolution& of) {
  return of.slices.in != 1 || of.slices.out != 1 || of.slices.window != 1 || of.slices.before != 0;
}

// What a way can do beyond plain layers. Without a trait, it never gets a layer that needs it.
enum way_traits : uint8_t {
  takes_gaps = 1,
  takes_volumes = 2,                     // see `simplified`
  takes_starts = 4,                      // sums that begin with the bias
  takes_turned = 8,                      // weights
  takes_panels = 24,                     // of them, too
  takes_all = 31,
  reads_panels = 56,                     // and makes them where weights lie in another order
  normalizes = 64                        // what it writes, or leaves it to others
};
constexpr uint8_t traits_for(const convolution& of) {
  return (has_gaps(of) ? takes_gaps : 0) | (has_volumes(of) ? takes_volumes : 0) |
         (of.start != sum_start::zero ? takes_starts : 0) |
         (of.are_panels ? takes_panels : of.are_turned ? takes_turned : 0);
}

// A row of the table in convolution.cpp, of which `convolve` takes the fastest. The file of each way ends with its own.
struct convolution_way {
  const char* name;
  void (*compute)(const convolution&);                   // throws std::bad_alloc without memory
  uint8_t traits = 0;
  // About how many nanoseconds a thread needs. Null: layers that it takes have asked for it.
  float (*time)(const convolution&, const layer_size&) = nullptr;
  bool (*suits)(const convolution&) = nullptr;           // which shapes it computes; null: any

  bool has(uint8_t wanted) const { return (traits & wanted) == wanted; }
  bool takes(const convolution& of, uint8_t needed) const { return has(needed) && (!suits || suits(of)); }
  bool takes(const convolution& of) const { return takes(of, traits_for(of)); }
};
// Where a class is made for a layer, and computes it.
template <class T> void convolve_as(const convolution& of) { T(of).run(); }

extern const convolution_way only_biases, without_outside, sparse, by_winograd, small_kernels;       // on request alone
extern const convolution_way many_outputs;               // output channels in the lanes
extern const convolution_way finished_rows, lines;       // positions in the lanes
extern const convolution_way interleaved;                // groups in the lanes
extern const convolution_way points, depthwise, single_windows, upsampling, long_steps, few_elements;
extern const convolution_way parts_between_gaps, blocks_between_gaps;  // other convolutions

// Whether windows have many times the places of the input.
inline bool lie_mostly_outside(const convolution& of) {
  return of.rows.window * of.columns.window >= 16 * of.rows.in * of.columns.in;
}
// How much of a longer window lies inside the input, on average.
inline float part_inside(const window_axis& axis) {
  if (axis.window <= axis.in) return 1;
  return static_cast<float>(axis.in) / static_cast<float>(std::max(axis.window * axis.dilation, axis.out));
}

using way_table = std::span<const convolution_way* const>;
way_table convolution_ways();
const convolution_way& fastest_way(const convolution& of, way_table ways = convolution_ways());
void convolve_by(const convolution_way& way, const convolution& of);

// What ways are asked about. They know no volumes, only images: each slice of a volume's output is one, and each slice
// under its windows is a channel of it. `images` and `inputs` count these.
convolution simplified(const convolution& given);

// Orders that depend on the place: ways know none. `by_place` only stays where results need both orders.
term_order single_order(const convolution& of);
void convolve_by_place(const convolution& of);

// Whether each result is a sum over the channels of a single position.
constexpr bool is_pointwise(const convolution& of) {
  const auto is_point = [](const window_axis& axis) {
    return axis.window == 1 && axis.before == 0 && padding_after(axis) == 0;
  };
  return is_point(of.slices) && is_point(of.rows) && is_point(of.columns);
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

// Normalizes neighbouring results of a channel, and those of the channels behind it, if anything does. To be called
// once for each result, when it is in its place and still in the caches.
inline void finish_results(const convolution& of, size_t channel, void* first, size_t n, size_t channels = 1) {
  if (!of.behind) return;
  const ptrdiff_t bytes = static_cast<std::byte*>(first) - static_cast<std::byte*>(of.output.data);
  of.behind->apply(channel, first, n, bytes / static_cast<ptrdiff_t>(element_bytes(of.output.type)), channels,
                   of.output.channel);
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
