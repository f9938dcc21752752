// Without terms outside of the input. Only weights that are infinite, or no numbers, make a difference: nobody waits
// for their results.
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

namespace velt {
namespace {

// The element of the input under a place of the kernel, from the start of the padded axis.
bool is_inside(const window_axis& axis, int64_t gap, size_t out, size_t place, size_t& at) {
  const int64_t element =
      static_cast<int64_t>(out) * axis.step - axis.before + static_cast<int64_t>(place) * axis.dilation;
  at = static_cast<size_t>(element / gap);
  return element >= 0 && element < axis.in && element % gap == 0;
}

void convolve_inside(const convolution& of) {
  const element_conversion widen(of.input.type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs;
  parallel_apply(of.images * channels, of.threads, [&](size_t i, size_t) {
    const size_t image = i / channels, channel = i % channels, group = channel / of.outputs;
    for (size_t y = 0; y < static_cast<size_t>(of.rows.out); ++y)
      for (size_t x = 0; x < static_cast<size_t>(of.columns.out); ++x) {
        float done = 0, sum = first_value(of, channel);
        size_t current = 0;                                  // the input channel that `sum` belongs to
        for_each_term(of, of.order, [&](size_t c, size_t ky, size_t kx) {
          if (of.start == sum_start::bias_by_channel && c != current) done += sum, sum = 0, current = c;
          size_t row, column;
          if (!is_inside(of.rows, of.row_gap, y, ky, row) || !is_inside(of.columns, of.column_gap, x, kx, column))
            return;
          const void* const from = input_at(of, image, group * of.inputs + c, row, column);
          if (!from) return;
          float value;
          widen.run(1, from, &value);
          const size_t tap = ky * static_cast<size_t>(of.columns.window) + kx;
          sum += value * weight_at(of, group, channel % of.outputs, c, tap);
        });
        if (current) sum += done;
        apply_bias_and_activation(VELTDataTypeFloat32, &sum, &sum, of.activation, 1, last_value(of, channel));
        narrow.run(1, &sum, output_at(of, image, channel, y, x));
      }
  });
}

}  // namespace

constexpr convolution_way without_outside{"without outside", convolve_inside, takes_all, nullptr,
                                          [](const convolution& of) { return of.skips_outside; }};

}  // namespace velt
