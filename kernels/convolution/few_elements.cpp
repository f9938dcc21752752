// Windows that lie mostly beside the input, as where a layer makes an image of a single position. Each element goes to
// all results of a row that see it, in the order of their sums, so that nobody multiplies the zeros around them.
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// The input as floats: where it is, or in `copy`.
image_planes as_floats(const convolution& of, platform::float_buffer& copy) {
  if (of.input.type == VELTDataTypeFloat32) return of.input;
  const int64_t height = of.rows.in, width = of.columns.in;
  const size_t channels = of.groups * of.inputs, plane = static_cast<size_t>(height * width);
  const element_conversion widen(of.input.type, VELTDataTypeFloat32);
  copy = platform::allocate_floats(of.images * channels * plane);
  for (size_t i = 0; i < of.images * channels; ++i)
    read_rows(widen,
              {of.input.at(i / channels, i % channels, 0, 0), of.input.row, of.input.column,
               static_cast<size_t>(height), static_cast<size_t>(width)},
              copy.get() + i * plane, static_cast<size_t>(width));
  return packed_planes(copy.get(), channels, height, width);
}

// The elements under the window of a result.
range seen_by(const window_axis& axis, int64_t result) {
  const int64_t first = result - axis.before;
  return {static_cast<size_t>(std::clamp<int64_t>(first, 0, axis.in)),
          static_cast<size_t>(std::clamp<int64_t>(first + axis.window, 0, axis.in))};
}

void sum_row(const convolution& of, const image_planes& input, size_t image, size_t channel, int64_t y, float* sums) {
  const window_axis& columns = of.columns;
  const size_t group = channel / of.outputs;
  const range rows = seen_by(of.rows, y);
  convolution seen = of;                                 // elements instead of places in the kernel
  seen.rows.window = static_cast<int64_t>(rows.end - rows.begin);
  seen.columns.window = columns.in;
  for_each_term(seen, of.order, [&](size_t c, size_t row, size_t column) {
    const auto at = static_cast<int64_t>(column) + columns.before,
               down = static_cast<int64_t>(rows.begin + row) + of.rows.before - y,
               first = std::max<int64_t>(at - columns.window + 1, 0), last = std::min(at, columns.out - 1);
    if (first > last) return;
    // Sums stand as the kernel does, which looks back unless it is turned.
    const auto tap = static_cast<size_t>(down * columns.window + at - (of.are_turned ? first : last));
    vector_axpy(&weight_at(of, group, channel % of.outputs, c, tap),
                sums + (of.are_turned ? first : columns.out - 1 - last), static_cast<size_t>(last - first + 1),
                *static_cast<const float*>(input.at(image, group * of.inputs + c, rows.begin + row, column)));
  });
}

void spread_few_elements(const convolution& of) {
  if (!are_finite(of.weights, of.groups * of.outputs * of.terms())) {          // zeros times these would be no zeros
    convolution all = of;
    all.behind = nullptr;
    return convolve_by(many_outputs, all);
  }
  platform::float_buffer copy;
  const image_planes input = as_floats(of, copy);
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs, height = static_cast<size_t>(of.rows.out),
               width = static_cast<size_t>(of.columns.out), lines = of.images * channels * height,
               work = lines * width * of.inputs;
  parallel_apply(lines, work < size_t{1} << 15 ? 1 : of.threads, [&](size_t i, size_t) {
    const size_t y = i % height, channel = i / height % channels, image = i / height / channels;
    auto* const sums = static_cast<float*>(thread_scratch(width * sizeof(float)));
    std::fill_n(sums, width, 0.0f);
    sum_row(of, input, image, channel, static_cast<int64_t>(y), sums);
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of.activation, width, last_value(of, channel));
    write_rows(narrow, sums, 0,
               {of.output.at(image, channel, y, of.are_turned ? 0 : width - 1), 0,
                of.are_turned ? of.output.column : -of.output.column, 1, width});
  });
}

// A single element has no gap behind it.
bool takes_plain_windows(const convolution& of) {
  const auto is_plain = [](const window_axis& axis, int64_t gap) {
    return axis.in > 0 && axis.step == 1 && axis.dilation == 1 && (gap == 1 || axis.in == 1);
  };
  return lie_mostly_outside(of) && is_plain(of.rows, of.row_gap) && is_plain(of.columns, of.column_gap);
}

float time_of_few_elements(const convolution& of, const layer_size& size) {
  const auto elements = static_cast<float>(of.rows.in * of.columns.in),
             rows = static_cast<float>(std::min(of.rows.window, of.rows.out)),
             columns = static_cast<float>(std::min(of.columns.window, of.columns.out));
  const float line = of.output.type == VELTDataTypeFloat32 ? 27 : 42,
              each = size.inputs * elements * rows * (0.04f * columns + 16) + line * size.rows + 0.5f * size.positions;
  return size.planes * size.outputs * each + 0.17f * size.groups * size.outputs * size.weights + 500;
}

}  // namespace

constexpr convolution_way few_elements{"few elements", spread_few_elements, takes_gaps | takes_turned,
                                       time_of_few_elements, takes_plain_windows};

bool sees_few_elements(const convolution& given) {
  convolution of = simplified(given);
  if (!few_elements.takes(of)) return false;
  const float time = few_elements.time(of, layer_size(of));
  of.are_panels = true;
  const convolution_way& other = fastest_way(of);
  return other.time && time < other.time(of, layer_size(of));
}

}  // namespace velt
