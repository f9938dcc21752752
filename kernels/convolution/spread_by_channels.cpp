#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/spread_convolution.h"
#include "kernels/convolution/ways.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// What an element gives to is what its results take: a convolution over elements that lie apart, its kernels backwards.
convolution turn_back(const convolution& of) {
  const window_axis &rows = of.rows, &columns = of.columns;
  convolution back = of;
  back.rows = {rows.in, rows.out, 1, 1, 1, 0};
  back.columns = {(columns.in - 1) * columns.step + 1, columns.out, columns.window, 1, 1,
                  columns.window - 1 - columns.before};
  back.row_gap = 1, back.column_gap = columns.step;
  back.are_turned = back.skips_outside = true;
  back.order = term_order::channel_row_column, back.start = sum_start::bias;
  return back;
}

// Adds a row's elements, each times the kernel, to the sums under it.
void spread_row(const convolution& of, const float* row, const float* kernel, float* sums) {
  const window_axis& axis = of.columns;
  for (int64_t x = 0; x < axis.in; ++x) {
    const int64_t first = x * axis.step - axis.before;
    if (first >= axis.out) return;
    const int64_t skipped = std::clamp<int64_t>(-first, 0, axis.window), begin = std::max<int64_t>(first, 0);
    vector_axpy(kernel + skipped, sums + begin, static_cast<size_t>(std::min(axis.window - skipped, axis.out - begin)),
                row[x * of.input.column]);
  }
}

void spread_elements(const convolution& of) {
  const auto height = static_cast<size_t>(of.rows.out), length = static_cast<size_t>(of.columns.out),
             taps = static_cast<size_t>(of.columns.window);
  const size_t outputs = of.groups * of.outputs, lines = of.images * outputs * height,
               products = lines * of.inputs * taps * static_cast<size_t>(of.columns.in),
               threads = std::clamp<size_t>(products >> 16, 1, thread_count_for(of.threads));
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  parallel_apply(lines, threads, [&](size_t i, size_t) {
    const size_t y = i % height, output = i / height % outputs, image = i / height / outputs,
                 group = output / of.outputs;
    auto* const sums = static_cast<float*>(thread_scratch(length * sizeof(float)));
    std::fill_n(sums, length, of.bias ? of.bias[output] : 0.0f);
    for (size_t c = group * of.inputs; c < (group + 1) * of.inputs; ++c)
      spread_row(of, static_cast<const float*>(of.input.at(image, c, y, 0)),
                 of.weights + (c * of.outputs + output % of.outputs) * taps, sums);
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of.activation, length, -0.0f);
    of.output.write_row(narrow, sums, length, of.output.at(image, output, y, 0));
  });
}

}  // namespace

// Results that take the same places of the kernel lie a step apart. Many of them, in a row or in channels, fill the
// lanes; wide kernels do so by themselves. Measured: where they are as fast, and for very small layers.
void spread_by_channels(const convolution& of) {
  const convolution back = turn_back(of);
  const auto elements = static_cast<size_t>(of.columns.in), wide = static_cast<size_t>(of.columns.window);
  const bool fills_lanes = long_steps.takes(back) && elements >= 4,
             are_few = wide > elements * std::min<size_t>(of.outputs, 16) || elements * of.inputs * of.outputs < 64;
  if (!fills_lanes && are_few) return spread_elements(of);
  if (convolve(back)) throw std::bad_alloc();
}

}  // namespace velt
