#include "kernels/convolution/convolution.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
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
  const int64_t inputs = static_cast<int64_t>(of.inputs), most = std::numeric_limits<int32_t>::max() / 32;
  if (std::max({inputs, of.columns.step, of.rows.window, of.columns.window, of.rows.dilation, of.columns.dilation}) >
      most)
    return false;
  return fit({of.rows.window, of.columns.window, inputs, static_cast<int64_t>(panel_width)}) &&
         fit({window_span(of.rows), 12 * of.columns.step + window_span(of.columns), inputs + 16});
}

bool sees_outside(const window_axis& axis) { return axis.before > 0 || padding_after(axis) > 0; }

// Whether a term outside of the input would be something else than 0.
bool differs_outside(const convolution& of) {
  if (!sees_outside(of.slices) && !sees_outside(of.rows) && !sees_outside(of.columns)) return false;
  return !std::all_of(of.weights, weights_of(of, of.groups), [](float weight) { return std::isfinite(weight); });
}

// For ways that don't normalize what they write.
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
         static_cast<float>(window_span(of.rows) * of.columns.in) * static_cast<float>(of.inputs) > most_near;
}

// Where nothing is summed.
void write_biases(const convolution& of) {
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs;
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  parallel_apply(of.images * channels, of.threads, [&](size_t i, size_t) {
    const size_t image = i / channels, channel = i % channels;
    auto* const line = static_cast<float*>(thread_scratch(width * sizeof(float)));
    std::fill_n(line, width, first_value(of, channel));
    apply_bias_and_activation(VELTDataTypeFloat32, line, line, of.activation, width, last_value(of, channel));
    for (size_t y = 0; y < height; ++y) of.output.write_row(narrow, line, width, output_at(of, image, channel, y, 0));
  });
}

}  // namespace

constexpr convolution_way only_biases{"only biases", write_biases, takes_all, nullptr,
                                      [](const convolution& of) { return of.terms() == 0; }};

void compute_rows(const convolution& of, void (*compute)(const convolution&)) {
  if (!pays_by_sets(of)) return compute(of);
  const int64_t apart = of.rows.dilation, sets = std::min(apart, of.rows.out);
  const auto threads = static_cast<int64_t>(available_threads(thread_count_for(of.threads)));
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
    part.threads = 1;
    compute(part);
  });
}

namespace {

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

// Images of a single column are seen from the side: ways are made for long rows.
void turn_columns(convolution& of) {
  const window_axis& width = of.columns;
  if (width.in != 1 || width.out != 1 || width.window != 1 || width.before != 0 || of.rows.out == 1 ||
      has_volumes(of) || of.listed || of.order == term_order::by_place || of.input.row != 1 || of.output.row != 1)
    return;
  if (of.order == term_order::row_channel_column) of.order = term_order::row_column_channel;
  std::swap(of.rows, of.columns), std::swap(of.row_gap, of.column_gap);
  of.input.column = of.output.column = 1;
  of.input.row = elements_of(of.columns, of.column_gap), of.output.row = of.columns.out;       // nothing lies between
}

constexpr const convolution_way* all_ways[] = {
    &only_biases, &without_outside, &sparse, &by_winograd, &small_kernels, &many_outputs, &finished_rows,
    &lines, &points, &depthwise, &interleaved, &single_windows, &upsampling, &long_steps, &few_elements,
    &parts_between_gaps, &blocks_between_gaps};

}  // namespace

way_table convolution_ways() { return all_ways; }

convolution simplified(const convolution& given) {
  convolution of = given;
  skip_unseen(of);
  turn_slices(of);
  for (window_axis* axis : {&of.rows, &of.columns})
    if (axis->out == 1) axis->step = 1;                  // which nobody takes
  of.images *= static_cast<size_t>(of.slices.out);
  of.inputs *= static_cast<size_t>(of.slices.window);
  of.order = single_order(of);
  turn_columns(of);
  of.winograd = of.winograd && by_winograd.takes(of), of.is_small = of.is_small && small_kernels.takes(of);
  return of;
}

const convolution_way& fastest_way(const convolution& of, way_table ways) {
  const convolution_way* fastest = &many_outputs;         // which takes any
  const layer_size size(of);
  const uint8_t needed = traits_for(of);
  float least = std::numeric_limits<float>::infinity();
  for (const convolution_way* way : ways) {
    if (!way->takes(of, needed)) continue;
    if (!way->time) return *way;
    if (const float time = way->time(of, size); time < least) least = time, fastest = way;
  }
  return *fastest;
}

size_t count_panels(const convolution& given) {
  convolution of = simplified(given);
  of.skips_outside = false;                              // which depends on the weights
  const convolution_way& way = fastest_way(of);          // for weights that it would have to put in order each time
  if (&way == &few_elements ? sees_few_elements(given) : !way.has(reads_panels)) return 0;
  return given.groups * ceil_div(given.outputs, panel_width) * panel_floats(given);
}

void convolve_by(const convolution_way& way, const convolution& of) {
  // For many images, or sets of rows, panels are made once, and all threads read them.
  if (way.has(reads_panels) && !of.are_panels && (of.images > 1 || pays_by_sets(of))) {
    platform::float_buffer panels;
    return convolve_by(way, with_panels(of, panels));
  }
  const bool is_by_place = of.order == term_order::by_place;
  is_by_place ? convolve_by_place(of) : way.compute(of);
  if (is_by_place || !way.has(normalizes)) finish_planes(of);
}

int convolve(const convolution& given) {
  if (is_empty(given)) return 0;
  constexpr int64_t most = std::numeric_limits<int32_t>::max();
  if (given.slices.window > most || given.inputs > size_t{most}) return -1;
  convolution of = simplified(given);
  if (!has_listable_terms(of)) return -1;
  of.skips_outside = of.skips_outside && differs_outside(of);
  try {
    convolve_by(fastest_way(of), of);
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
