// Layers that lead from bytes to bytes through exact sums: the usual engines add so many products at a time that floats
// hold them exactly, and integers add up these parts.
#include "kernels/quantization/quantization_kernels.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>
#include <vector>

namespace velt {
namespace {

constexpr size_t exact_products = 258;             // of two bytes: their sum fits into the 24 bits of a float
constexpr size_t most_results = size_t{1} << 20;   // that are summed at the same time

// Calls f(some of the terms as a convolution, is it the first, is it the last) for parts that are exact. Their weights
// live as long as the call.
template <class F> void for_each_part(const convolution& of, F&& f) {
  const auto height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
  const size_t columns = std::min(width, exact_products), rows = std::min(height, exact_products / columns),
               inputs = std::min(of.inputs, exact_products / (rows * columns));
  std::vector<float> weights;
  for (size_t c = 0; c < of.inputs; c += inputs)
    for (size_t y = 0; y < height; y += rows)
      for (size_t x = 0; x < width; x += columns) {
        const size_t channels = std::min(inputs, of.inputs - c), down = std::min(rows, height - y),
                     across = std::min(columns, width - x);
        weights.clear();
        for (size_t output = 0; output < of.outputs; ++output)
          for (size_t i = c; i < c + channels; ++i)
            for (size_t row = y; row < y + down; ++row) {
              const float* const from = of.weights + ((output * of.inputs + i) * height + row) * width + x;
              weights.insert(weights.end(), from, from + across);
            }
        convolution part = of;
        part.inputs = channels;
        part.input.data = of.input.at(0, c, 0, 0);
        part.rows.window = static_cast<int64_t>(down), part.columns.window = static_cast<int64_t>(across);
        part.rows.before -= static_cast<int64_t>(y) * of.rows.dilation;
        part.columns.before -= static_cast<int64_t>(x) * of.columns.dilation;
        part.weights = weights.data();
        f(part, c + y + x == 0, c + channels == of.inputs && y + down == height && x + across == width);
      }
}

requantization_params factors_of(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate) return {};
  const int32_t* const given = activation.integer_parameters;
  return {given[0], given[1], given[2] & 31};
}

}  // namespace

void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights) {
  conv_layer_parameters layer = filter.layer;
  turn_column(layer);
  const VELTNDArrayDescriptor& out = layer.o_desc;
  convolution of = convolution_of(filter, call.batch_size);
  of.weights = weights;
  const size_t width = out.size[0], height = out.size[1], outputs = out.size[2], row = outputs * width,
               rows = std::clamp<size_t>(most_results / row, 1, height),
               together = std::clamp<size_t>(most_results / (row * height), 1, call.batch_size);
  const requantization_params factors = factors_of(layer.activation);
  const auto requantize = for_this_processor(code_kernel_table).requantize[out.data_type == VELTDataTypeUInt8];
  const platform::float_buffer results = platform::allocate_floats(together * row * rows);
  const auto sums = std::make_unique_for_overwrite<int32_t[]>(together * row * rows);
  const window_axis all_rows = of.rows;
  const image_planes from = planes_of(layer.i_desc, call.in, call.in_stride),
                     to = planes_of(out, call.out, call.out_stride);
  const auto write = [&](const float* line, const int32_t* others, void* start, size_t rows) {
    std::vector<uint8_t> apart(to.column == 1 ? 0 : width);
    auto* bytes = static_cast<uint8_t*>(start);
    for (size_t y = 0; y < rows; ++y, line += width, others += others ? width : 0, bytes += to.row) {
      requantize(apart.empty() ? bytes : apart.data(), line, others, width, factors);
      for (size_t x = 0; x < apart.size(); ++x) bytes[static_cast<ptrdiff_t>(x) * to.column] = apart[x];
    }
  };
  for (size_t first = 0; first < call.batch_size; first += together) {
    of.images = std::min(together, call.batch_size - first);
    of.input = from;
    of.input.data = from.at(first, 0, 0, 0);
    for (size_t top = 0; top < height; top += rows) {
      const size_t here = std::min(rows, height - top), plane = here * width;
      of.rows = all_rows;
      of.rows.out = static_cast<int64_t>(here), of.rows.before -= static_cast<int64_t>(top) * of.rows.step;
      of.output = packed_planes(results.get(), outputs, of.rows.out, of.columns.out);
      for_each_part(of, [&](const convolution& part, bool is_first, bool is_last) {
        if (convolve(part)) throw std::bad_alloc();
        parallel_apply(of.images * outputs, of.threads, [&](size_t i, size_t) {
          const float* const line = results.get() + i * plane;
          int32_t* const sum = sums.get() + i * plane;
          const auto whole = [](float x) { return static_cast<int32_t>(x); };
          const auto add = [=](float x, int32_t all) {
            return static_cast<int32_t>(static_cast<uint32_t>(all) + static_cast<uint32_t>(whole(x)));
          };
          if (!is_last && is_first) std::transform(line, line + plane, sum, whole);
          else if (!is_last) std::transform(line, line + plane, sum, sum, add);
          else write(line, is_first ? nullptr : sum, to.at(first + i / outputs, i % outputs, top, 0), here);
        });
      });
    }
  }
}

}  // namespace velt
