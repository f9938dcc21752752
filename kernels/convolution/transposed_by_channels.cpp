#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/transposed_convolution.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// Returns the equivalent convolution, which has dilated input and reversed kernel columns.
convolution as_dilated_convolution(const convolution& conv) {
  const window_axis &rows = conv.rows, &columns = conv.columns;
  convolution result = conv;
  result.rows = {rows.in, rows.out, 1, 1, 1, 0};
  result.columns = {(columns.in - 1) * columns.step + 1, columns.out, columns.window, 1, 1,
                    columns.window - 1 - columns.padding_before};
  result.input_row_dilation = 1, result.input_column_dilation = columns.step;
  result.has_transposed_weights = result.skips_padding = true;
  result.order = term_order::channel_row_column, result.start = sum_start::bias;
  return result;
}

// Multiplies the kernel by each element of an input row, and adds the products to the sums in the element's window.
void scatter_row(const convolution& conv, const float* row, const float* kernel, float* sums) {
  const window_axis& axis = conv.columns;
  for (int64_t x = 0; x < axis.in; ++x) {
    const int64_t first = x * axis.step - axis.padding_before;
    if (first >= axis.out) return;
    const int64_t skipped = std::clamp<int64_t>(-first, 0, axis.window), begin = std::max<int64_t>(first, 0);
    vector_axpy(kernel + skipped, sums + begin, static_cast<size_t>(std::min(axis.window - skipped, axis.out - begin)),
                row[x * conv.input.column_stride]);
  }
}

void scatter_input_rows(const convolution& conv) {
  const auto height = static_cast<size_t>(conv.rows.out), length = static_cast<size_t>(conv.columns.out),
             taps = static_cast<size_t>(conv.columns.window);
  const size_t outputs = conv.groups * conv.outputs, output_rows = conv.images * outputs * height,
               macs = output_rows * conv.inputs * taps * static_cast<size_t>(conv.columns.in),
               threads = std::clamp<size_t>(macs >> 16, 1, resolve_thread_count(conv.threads));
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  parallel_apply(output_rows, threads, [&](size_t i, size_t) {
    const size_t y = i % height, output = i / height % outputs, image = i / height / outputs,
                 group = output / conv.outputs;
    auto* const sums = static_cast<float*>(thread_scratch(length * sizeof(float)));
    std::fill_n(sums, length, conv.bias ? conv.bias[output] : 0.0f);
    for (size_t c = group * conv.inputs; c < (group + 1) * conv.inputs; ++c)
      scatter_row(conv, static_cast<const float*>(conv.input.element_ptr(image, c, y, 0)),
                  conv.weights + (c * conv.outputs + output % conv.outputs) * taps, sums);
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv.activation, length, -0.0f);
    conv.output.write_row(from_fp32, sums, length, conv.output.element_ptr(image, output, y, 0));
  });
}

}  // namespace

// Computes the equivalent convolution, or scatters the input.
// - The convolution fills the SIMD lanes with results that use the same taps. It needs long rows or many channels for
//   that.
// - Scattering fills the lanes with the taps of a wide kernel.
//
// Both take the same time at the limits below, also for very small layers.
void convolve_transposed_by_channels(const convolution& conv) {
  const convolution dilated = as_dilated_convolution(conv);
  const auto elements = static_cast<size_t>(conv.columns.in), taps = static_cast<size_t>(conv.columns.window);
  const bool fills_lanes = large_input_dilation.supports(dilated) && elements >= 4,
             is_scattering_faster =
                 taps > elements * std::min<size_t>(conv.outputs, 16) || elements * conv.inputs * conv.outputs < 64;
  if (!fills_lanes && is_scattering_faster) return scatter_input_rows(conv);
  if (convolve(dilated)) throw std::bad_alloc();
}

}  // namespace velt
