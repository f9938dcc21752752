#include "kernels/convolution/convolution.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_memory.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/places.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>

namespace velt {

void* image_planes::at(size_t i, size_t c, size_t y, size_t x, size_t z) const {
  const ptrdiff_t offset = static_cast<ptrdiff_t>(i) * image + static_cast<ptrdiff_t>(c) * channel +
                           static_cast<ptrdiff_t>(z) * slice + static_cast<ptrdiff_t>(y) * row +
                           static_cast<ptrdiff_t>(x) * column;
  return static_cast<std::byte*>(data) + offset * static_cast<ptrdiff_t>(element_bytes(type));
}

image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width) {
  const ptrdiff_t plane = height * width;
  return {const_cast<float*>(data), VELTDataTypeFloat32, static_cast<ptrdiff_t>(channels) * plane, plane, width, 1};
}

void image_planes::write_row(const element_conversion& narrow, const float* line, size_t n, void* to) const {
  write_rows(narrow, line, 0, {to, 0, column, 1, n});
}

namespace {

bool is_empty(const convolution& of) {
  return of.images == 0 || of.groups == 0 || of.outputs == 0 || of.slices.out <= 0 || of.rows.out <= 0 ||
         of.columns.out <= 0;
}

// Offsets of terms are 32 bits wide: those of a panel's weights, and those in the smallest strip.
bool has_listable_terms(const convolution& of) {
  const auto fit = [](std::initializer_list<int64_t> factors) {
    std::optional<int64_t> product = 1;
    for (const int64_t factor : factors) product = checked_mul(product, factor);
    return product && *product <= std::numeric_limits<int32_t>::max();
  };
  const auto inputs = static_cast<int64_t>(of.inputs);
  const int64_t most = std::numeric_limits<int32_t>::max() / 32;
  if (std::max({inputs, of.columns.step, of.rows.window, of.columns.window, of.rows.dilation, of.columns.dilation}) >
      most)
    return false;
  return fit({of.rows.window, of.columns.window, inputs, static_cast<int64_t>(panel_width)}) &&
         fit({reach(of.rows), 12 * of.columns.step + reach(of.columns), inputs + 16});
}

bool sees_outside(const window_axis& axis) { return axis.before > 0 || padding_after(axis) > 0; }

// Whether a term outside of the input would be something else than 0.
bool differs_outside(const convolution& of) {
  if (!sees_outside(of.slices) && !sees_outside(of.rows) && !sees_outside(of.columns)) return false;
  const size_t each = of.inputs * static_cast<size_t>(of.rows.window * of.columns.window);
  const size_t count = of.groups * (of.are_panels ? panel_elements(of.outputs, each, panel_width) : of.outputs * each);
  return !std::all_of(of.weights, of.weights + count, [](float weight) { return std::isfinite(weight); });
}

// For engines that don't normalize what they write.
void finish_planes(const convolution& of) {
  const size_t channels = of.groups * of.outputs;
  if (of.behind)
    parallel_apply(of.images * channels, of.threads, [&](size_t i, size_t) {
      finish_results(of, i % channels, output_at(of, i / channels, i % channels, 0, 0),
                     static_cast<size_t>(of.rows.out * of.columns.out));
    });
}

// Whether sets of rows without dilation save time: the rows between those of a window would drive them from the nearer
// caches.
bool pays_by_sets(const convolution& of) {
  constexpr float most_near = 1 << 16;                   // floats
  return of.rows.dilation > 1 && of.rows.window > 1 && of.rows.step == 1 && of.rows.out > 1 && !has_gaps(of) &&
         !of.behind && !has_volumes(of) &&
         static_cast<float>(reach(of.rows) * of.columns.in) * static_cast<float>(of.inputs) > most_near;
}

}  // namespace

void write_biases(const convolution& of) {
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs;
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  parallel_apply(of.images * channels, of.threads, [&](size_t i, size_t) {
    const size_t image = i / channels, channel = i % channels;
    auto* const line = static_cast<float*>(thread_memory(width * sizeof(float)));
    std::fill_n(line, width, first_value(of, channel));
    apply_bias_and_activation(VELTDataTypeFloat32, line, line, of.activation, width, last_value(of, channel));
    for (size_t y = 0; y < height; ++y) of.output.write_row(narrow, line, width, output_at(of, image, channel, y, 0));
  });
}

void compute_rows(const convolution& of, void (*compute)(const convolution&)) {
  if (!pays_by_sets(of)) return compute(of);
  const place_order places = places_of(of);
  const int64_t apart = of.rows.dilation, sets = std::min(apart, of.rows.out);
  const auto threads = static_cast<int64_t>(threads_at_hand(thread_count_for(of.threads)));
  const int64_t pieces = threads == 1 ? 1 : std::clamp<int64_t>(2 * threads / sets, 1, of.rows.out / sets);
  parallel_apply(static_cast<size_t>(sets * pieces), of.threads, [&](size_t i, size_t) {
    const int64_t set = static_cast<int64_t>(i) % sets, piece = static_cast<int64_t>(i) / sets,
                  rows = (of.rows.out - set - 1) / apart + 1, done = rows * piece / pieces,
                  first = set + done * apart;
    const auto [axis, seen] = without_dilation(of.rows, first);
    convolution part = of;
    part.rows = axis;
    part.rows.out = rows * (piece + 1) / pieces - done;
    if (part.rows.out == 0) return;
    if (axis.in) part.input.data = of.input.at(0, 0, static_cast<size_t>(seen), 0);
    part.output.data = of.output.at(0, 0, static_cast<size_t>(first), 0);
    part.input.row *= apart, part.output.row *= apart;
    const place_order own = places.part(static_cast<size_t>(first), static_cast<size_t>(apart), 0, 1);
    part.places = &own, part.threads = 1;
    compute(part);
  });
}

namespace {

// Whether each output channel is a single result, which sees one channel and nothing outside of it.
bool has_single_windows(const convolution& of) {
  const auto is_inside = [](const window_axis& axis) { return axis.out == 1 && !sees_outside(axis); };
  return of.inputs == 1 && is_inside(of.rows) && is_inside(of.columns) && of.input.type == VELTDataTypeFloat32 &&
         !of.are_panels && !of.are_turned && !of.is_small && !has_gaps(of) && !has_volumes(of);
}

// Lanes would stay empty: these sums are plain loops.
void convolve_single_windows(const convolution& of) {
  constexpr size_t least_work = size_t{1} << 16;         // products that are worth handing over
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs, each = static_cast<size_t>(of.rows.window * of.columns.window),
               together = std::clamp<size_t>(least_work / each, 1, channels), pieces = pieces_of(channels, together);
  parallel_apply(of.images * pieces, of.threads, [&](size_t i, size_t) {
    const size_t image = i / pieces, first = i % pieces * together, n = std::min(together, channels - first);
    auto* const sums = static_cast<float*>(thread_memory(n * sizeof(float)));
    for (size_t c = 0; c < n; ++c) {
      const auto* const plane = static_cast<const float*>(of.input.at(image, (first + c) / of.outputs, 0, 0));
      const float* weight = of.weights + (first + c) * each;
      float sum = first_value(of, first + c);
      for (int64_t y = 0; y < of.rows.window; ++y)
        for (int64_t x = 0; x < of.columns.window; ++x)
          sum += plane[y * of.rows.dilation * of.input.row + x * of.columns.dilation * of.input.column] * *weight++;
      sums[c] = sum + last_value(of, first + c);
    }
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of.activation, n, -0.0f);
    write_rows(narrow, sums, 0, {of.output.at(image, first, 0, 0), 0, of.output.channel, 1, n});
  });
}

// How a convolution is computed. Only some ways read panels of weights, and some leave it to others to normalize.
struct convolution_way {
  void (*compute)(const convolution&);
  bool reads_panels = false, normalizes = true;
};

// Whether sums are faster with positions in the lanes than with output channels, of which a panel holds 32.
bool has_few_outputs(const convolution& of) {
  const bool reads_floats = of.input.type == VELTDataTypeFloat32;      // where they lie, if they are single points
  if (of.winograd || (is_pointwise(of) && (of.outputs >= 8 || reads_floats))) return false;
  if (of.outputs < 8) return true;
  // Measured: half of a panel is few, but in short rows. Weights have to be arranged for either way.
  if (of.are_turned || has_gaps(of))
    return of.outputs <= 16 && static_cast<int64_t>(of.outputs) * of.column_gap < 2 * of.columns.out &&
           of.columns.window > 1;
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  const size_t terms = of.inputs * static_cast<size_t>(of.rows.window * of.columns.window),
               in_panels = round_up(of.outputs, panel_width) * height * width;
  // Measured: staging channels last and turning results take as long as 28 terms, and writing rows as long as 6. Sums
  // that read from many lines of the input drive them from the first cache.
  if (finishes_rows(of)) {
    const size_t positions = joins_rows(of) ? height * width : height * round_up(width, line_unit),
                 lines = of.inputs * static_cast<size_t>(of.rows.window * std::min(of.columns.window, of.columns.step));
    return of.outputs * positions * (terms + terms * lines / 480 + 6) < in_panels * (terms + 28);
  }
  const size_t line = width + static_cast<size_t>((reach(of.columns) - 1) / of.columns.step),
               again = of.order == term_order::by_place ? of.outputs % 16 : 0,         // in their other order
               by_position = (of.outputs + again) * round_up(height * line, panel_width) * terms;
  return by_position + by_position / 16 < in_panels * (terms + 12);
}

// Where the order of a sum depends on its place, most have the last one, in which rows may be finished at once.
bool finishes_most_rows(convolution of) {
  if (of.order != term_order::by_place || of.places || of.groups > 1 || of.columns.window == 1 || of.behind ||
      of.are_turned || has_gaps(of) || has_volumes(of))
    return false;
  of.order = term_order::row_channel_column;
  return finishes_rows(of) && has_few_outputs(of);
}

// All results in the last order, and then some again in their own.
void convolve_most_rows(const convolution& given) {
  convolution of = given;
  of.order = term_order::row_channel_column;
  convolve_few_outputs(of);
  of.order = term_order::channel_row_column;
  place_order(given).for_each_box([&](size_t outputs, size_t rows, size_t columns) {
    of.outputs = outputs, of.rows.out = static_cast<int64_t>(rows), of.columns.out = static_cast<int64_t>(columns);
    if (convolve(of)) throw std::bad_alloc();
  });
}

convolution_way way_of(const convolution& of) {
  if (of.inputs == 0 || of.rows.window <= 0 || of.columns.window <= 0) return {write_biases, false, false};
  if (of.listed) return {convolve_sparse, false, false};
  if (has_single_windows(of)) return {convolve_single_windows, false, false};
  if (finishes_most_rows(of)) return {convolve_most_rows, true};
  const bool are_few = has_few_outputs(of);
  if (is_upsampling(of)) return {convolve_upsampling};
  if (has_long_steps(of)) return {convolve_long_steps};
  if (are_few && (of.are_turned || has_gaps(of))) return {convolve_few_outputs_apart};
  if (are_few && finishes_rows(of)) return {convolve_few_outputs, true};
  if (is_depthwise(of)) return {convolve_depthwise};
  if (are_few) return {convolve_few_outputs};
  return {of.winograd ? convolve_by_winograd : is_pointwise(of) ? convolve_points : convolve_many_outputs, true};
}

// Computes the last output channels by themselves, where they would leave most of a panel empty and the others fill
// panels that are worth it.
void finish_last_channels(convolution& of) {
  const size_t rest = of.outputs % panel_width, first = of.outputs - rest;
  if (rest == 0 || first == 0 || of.groups > 1 || of.winograd || of.listed || of.behind || of.are_turned ||
      has_gaps(of) || is_pointwise(of) || of.order == term_order::by_place || has_volumes(of))
    return;
  convolution panels = of, last = of;
  panels.outputs = first, last.outputs = rest;
  last.output.data = of.output.at(0, first, 0, 0);
  last.weights += first * of.inputs * static_cast<size_t>(of.rows.window * of.columns.window);
  if (of.bias) last.bias += first;
  if (has_few_outputs(panels) || !has_few_outputs(last)) return;
  convolve_few_outputs(last);
  of.outputs = first;
}

// Input that lies in front of all windows: without it, what is left may be a simpler convolution.
void skip_unseen(convolution& of) {
  if (has_gaps(of)) return;
  const auto skip = [](window_axis& axis) {
    const int64_t unseen = std::clamp<int64_t>(-axis.before, 0, axis.in);
    axis.in -= unseen, axis.before += unseen;
    return static_cast<size_t>(unseen);
  };
  const size_t rows = skip(of.rows), columns = skip(of.columns);
  of.input.data = of.input.at(0, 0, rows, columns);
}

// A volume whose windows are a single place wide and high is an image of its slices, each of them a row.
void turn_slices(convolution& of) {
  const auto is_whole = [](const window_axis& axis) {
    return axis.window == 1 && axis.step == 1 && axis.before == 0 && axis.out == axis.in;
  };
  const auto is_dense = [&](const image_planes& planes) { return planes.row == of.columns.in * planes.column; };
  if (!has_volumes(of) || of.are_panels || !is_whole(of.rows) || !is_whole(of.columns) || !is_dense(of.input) ||
      !is_dense(of.output))
    return;
  of.columns.in = of.columns.out = of.rows.in * of.columns.in;
  of.rows = std::exchange(of.slices, {});
  of.input.row = of.input.slice, of.output.row = of.output.slice;
}

}  // namespace

size_t count_panels(const convolution& of) {
  return way_of(of).reads_panels ? of.groups * pieces_of(of.outputs, panel_width) * panel_floats(of) : 0;
}

int convolve(const convolution& given) {
  if (is_empty(given)) return 0;
  constexpr int64_t most = std::numeric_limits<int32_t>::max();
  if (given.slices.window > most || given.inputs > size_t{most}) return -1;
  convolution of = given;
  skip_unseen(of);
  turn_slices(of);
  // A single position takes no step: one beyond the input stands for all longer ones.
  for (window_axis* axis : {&of.rows, &of.columns})
    if (axis->out == 1) axis->step = std::min(axis->step, axis->in + 1);
  of.images *= static_cast<size_t>(of.slices.out);
  of.inputs *= static_cast<size_t>(of.slices.window);
  // Both orders are one for a single channel, and for kernels of one row.
  if (of.order == term_order::by_place && (of.inputs == 1 || of.rows.window == 1))
    of.order = term_order::row_channel_column;
  if (!has_listable_terms(of)) return -1;
  try {
    convolution_way way = way_of(of);
    if (of.skips_outside && way.compute != write_biases && differs_outside(of))
      way = {convolve_without_outside, false, false};
    if (way.compute == convolve_many_outputs || way.compute == convolve_few_outputs) {
      finish_last_channels(of);
      way = way_of(of);
    }
    // For many images, or sets of rows, panels are made once, and all threads read them.
    platform::call_floats panels;
    if (way.reads_panels && !of.are_panels && (of.images > 1 || pays_by_sets(of))) {
      panels = platform::allocate_floats(count_panels(of));
      make_panels(of, panels.get());
      of.weights = panels.get(), of.are_panels = true;
    }
    way.compute(of);
    if (!way.normalizes) finish_planes(of);
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
