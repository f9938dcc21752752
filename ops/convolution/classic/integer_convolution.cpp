// Layers that lead from bytes to bytes through exact sums: the usual engines add so many products at a time that floats
// hold them exactly, and integers add up these parts.
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>
#include <vector>

namespace velt {
namespace {

constexpr size_t exact_products = 258;             // of two bytes: their sum fits into the 24 bits of a float
constexpr size_t most_results = size_t{1} << 20;   // that are summed at the same time

// Calls f(some of the terms as a convolution) for parts that are exact. Their weights live as long as the call.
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
        f(part);
      }
}

// Integers wrap around.
int32_t finish(const VELTActivation& activation, uint32_t sum) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate) return static_cast<int32_t>(sum);
  const int32_t* const integer = activation.integer_parameters;
  return static_cast<int32_t>(sum * static_cast<uint32_t>(integer[0]) + static_cast<uint32_t>(integer[1])) >>
         (integer[2] & 31);
}

}  // namespace

void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights) {
  conv_layer_parameters layer = filter.layer;
  turn_column(layer);
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const size_t width = out.size[0], plane = width * out.size[1], each = out.size[2] * plane,
               together = std::clamp<size_t>(most_results / each, 1, call.batch_size);
  const bool is_signed = out.data_type == VELTDataTypeInt8;
  const int32_t lowest = is_signed ? INT8_MIN : 0, highest = is_signed ? INT8_MAX : UINT8_MAX;
  const platform::call_floats results = platform::allocate_floats(together * each);
  std::vector<uint32_t> sums(together * each);
  convolution of = convolution_of(filter, together);
  of.weights = weights;
  of.output = packed_planes(results.get(), out.size[2], of.rows.out, of.columns.out);
  for (size_t first = 0; first < call.batch_size; first += together) {
    of.images = std::min(together, call.batch_size - first);
    const image_planes from = planes_of(in, call.in, call.in_stride), to = planes_of(out, call.out, call.out_stride);
    const packed_data images = pack_images(in, from.at(first, 0, 0, 0), call.in_stride, of.images, of.threads);
    of.input = packed_planes(images.data, in.size[2], of.rows.in, of.columns.in);
    std::ranges::fill(sums, 0);
    for_each_part(of, [&](const convolution& part) {
      if (convolve(part)) throw std::bad_alloc();
      parallel_apply(of.images * out.size[2], of.threads, [&](size_t i, size_t) {
        for (size_t k = i * plane; k < (i + 1) * plane; ++k)
          sums[k] += static_cast<uint32_t>(static_cast<int32_t>(results[k]));
      });
    });
    parallel_apply(of.images * out.size[2], of.threads, [&](size_t i, size_t) {
      for (size_t k = 0; k < plane; ++k)             // two's complement, of either sign
        *static_cast<uint8_t*>(to.at(first + i / out.size[2], i % out.size[2], k / width, k % width)) =
            static_cast<uint8_t>(std::clamp(finish(layer.activation, sums[i * plane + k]), lowest, highest));
    });
  }
}

}  // namespace velt
