// Layers with 8-bit input, weights and output, whose sums are exact. The fp32 engines add so few products at a time
// that these sums are exact, too. Then they are added as int32.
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

constexpr size_t max_exact_products = 258;         // of two bytes, whose sum fits into the 24 bits of fp32
constexpr size_t max_sums_at_once = size_t{1} << 20;

// Splits a convolution into parts whose sums are exact in fp32. Calls f(part, is_first, is_last) for each. The weights
// of a part are valid during the call.
template <class F> void for_each_exact_part(const convolution& conv, F&& f) {
  const auto height = static_cast<size_t>(conv.rows.window), width = static_cast<size_t>(conv.columns.window);
  const size_t columns = std::min(width, max_exact_products), rows = std::min(height, max_exact_products / columns),
               inputs = std::min(conv.inputs, max_exact_products / (rows * columns));
  std::vector<float> weights;
  for (size_t c = 0; c < conv.inputs; c += inputs)
    for (size_t y = 0; y < height; y += rows)
      for (size_t x = 0; x < width; x += columns) {
        const size_t channels = std::min(inputs, conv.inputs - c), part_height = std::min(rows, height - y),
                     part_width = std::min(columns, width - x);
        weights.clear();
        for (size_t output = 0; output < conv.outputs; ++output)
          for (size_t i = c; i < c + channels; ++i)
            for (size_t row = y; row < y + part_height; ++row) {
              const float* const source = conv.weights + ((output * conv.inputs + i) * height + row) * width + x;
              weights.insert(weights.end(), source, source + part_width);
            }
        convolution part = conv;
        part.inputs = channels;
        part.input.data = conv.input.element_ptr(0, c, 0, 0);
        part.rows.window = static_cast<int64_t>(part_height), part.columns.window = static_cast<int64_t>(part_width);
        part.rows.before -= static_cast<int64_t>(y) * conv.rows.dilation;
        part.columns.before -= static_cast<int64_t>(x) * conv.columns.dilation;
        part.weights = weights.data();
        f(part, c + y + x == 0, c + channels == conv.inputs && y + part_height == height && x + part_width == width);
      }
}

requantization_params requantization_of(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate) return {};
  const int32_t* const parameters = activation.integer_parameters;
  return {parameters[0], parameters[1], parameters[2] & 31};
}

}  // namespace

void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights) {
  conv_layer_parameters layer = filter.layer;
  turn_column_into_row(layer);
  const VELTNDArrayDescriptor& out = layer.o_desc;
  convolution conv = convolution_of(filter, call.batch_size);
  conv.weights = weights;
  const size_t width = out.size[0], height = out.size[1], outputs = out.size[2], row_results = outputs * width,
               rows = std::clamp<size_t>(max_sums_at_once / row_results, 1, height),
               images_at_once = std::clamp<size_t>(max_sums_at_once / (row_results * height), 1, call.batch_size);
  const requantization_params requantization = requantization_of(layer.activation);
  const auto requantize = for_this_processor(code_kernel_table).requantize[out.data_type == VELTDataTypeUInt8];
  const platform::float_buffer results = platform::allocate_floats(images_at_once * row_results * rows);
  const auto sums = std::make_unique_for_overwrite<int32_t[]>(images_at_once * row_results * rows);
  const window_axis original_rows = conv.rows;
  const image_planes in = planes_of(layer.i_desc, call.in, call.in_stride),
                     out_planes = planes_of(out, call.out, call.out_stride);
  const auto write = [&](const float* sums_fp32, const int32_t* sums_int32, void* first_byte, size_t rows) {
    std::vector<uint8_t> packed_row(out_planes.column_stride == 1 ? 0 : width);
    auto* bytes = static_cast<uint8_t*>(first_byte);
    for (size_t y = 0; y < rows;
         ++y, sums_fp32 += width, sums_int32 += sums_int32 ? width : 0, bytes += out_planes.row_stride) {
      requantize(packed_row.empty() ? bytes : packed_row.data(), sums_fp32, sums_int32, width, requantization);
      for (size_t x = 0; x < packed_row.size(); ++x)
        bytes[static_cast<ptrdiff_t>(x) * out_planes.column_stride] = packed_row[x];
    }
  };
  for (size_t first = 0; first < call.batch_size; first += images_at_once) {
    conv.images = std::min(images_at_once, call.batch_size - first);
    conv.input = in;
    conv.input.data = in.element_ptr(first, 0, 0, 0);
    for (size_t top = 0; top < height; top += rows) {
      const size_t chunk_height = std::min(rows, height - top), plane = chunk_height * width;
      conv.rows = original_rows;
      conv.rows.out = static_cast<int64_t>(chunk_height),
      conv.rows.before -= static_cast<int64_t>(top) * conv.rows.step;
      conv.output = make_contiguous_planes(results.get(), outputs, conv.rows.out, conv.columns.out);
      for_each_exact_part(conv, [&](const convolution& part, bool is_first, bool is_last) {
        if (convolve(part)) throw std::bad_alloc();
        parallel_apply(conv.images * outputs, conv.threads, [&](size_t i, size_t) {
          const float* const sums_fp32 = results.get() + i * plane;
          int32_t* const sums_int32 = sums.get() + i * plane;
          const auto to_int = [](float x) { return static_cast<int32_t>(x); };
          const auto add_to_int = [=](float x, int32_t total) {
            return static_cast<int32_t>(static_cast<uint32_t>(total) + static_cast<uint32_t>(to_int(x)));
          };
          if (!is_last && is_first) std::transform(sums_fp32, sums_fp32 + plane, sums_int32, to_int);
          else if (!is_last) std::transform(sums_fp32, sums_fp32 + plane, sums_int32, sums_int32, add_to_int);
          else
            write(sums_fp32, is_first ? nullptr : sums_int32,
                  out_planes.element_ptr(first + i / outputs, i % outputs, top, 0), chunk_height);
        });
      });
    }
  }
}

}  // namespace velt
