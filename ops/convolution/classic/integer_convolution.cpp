#include "ops/convolution/classic/integer_convolution.h"

#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace velt {
namespace {

// A row of results: what each tap adds to it lies side by side.
template <class In>
void add_row(const conv_layer_parameters& layer, const In* image, const int16_t* weights, int64_t y,
             std::vector<uint32_t>& sums) {
  const window_axis rows = rows_of(layer), columns = columns_of(layer);
  const size_t* const stride = layer.i_desc.stride;
  const window_axis::taps down = taps_inside(rows, y);
  std::ranges::fill(sums, 0);
  for (size_t c = 0; c < layer.i_desc.size[2]; ++c, weights += rows.window * columns.window)
    for (int64_t ky = down.first; ky < down.first + down.count; ++ky) {
      const In* const row = image + c * stride[2] +
                            static_cast<size_t>(down.place + (ky - down.first) * rows.dilation) * stride[1];
      for (int64_t kx = 0; kx < columns.window; ++kx) {
        const auto weight = static_cast<uint32_t>(weights[ky * columns.window + kx]);
        const int64_t from = kx * columns.dilation - columns.before;         // where result 0 finds this tap
        const int64_t first = from < 0 ? (-from + columns.step - 1) / columns.step : 0;
        const int64_t end = from < columns.in ? std::min(columns.out, (columns.in - from - 1) / columns.step + 1) : 0;
        for (int64_t x = first; x < end; ++x)
          sums[static_cast<size_t>(x)] += weight * static_cast<uint32_t>(int32_t{row[from + x * columns.step]});
      }
    }
}

template <class Out> void write_row(const VELTActivation& activation, const std::vector<uint32_t>& sums, Out* to) {
  const int32_t* const integer = activation.integer_parameters;
  for (const uint32_t sum : sums) {
    auto value = static_cast<int32_t>(sum);
    if (activation.function == VELTActivationFunctionIntegerLinearSaturate)
      value = static_cast<int32_t>(sum * static_cast<uint32_t>(integer[0]) + static_cast<uint32_t>(integer[1])) >>
              (integer[2] & 31);
    *to++ = static_cast<Out>(std::clamp<int32_t>(value, std::numeric_limits<Out>::min(),
                                                 std::numeric_limits<Out>::max()));
  }
}

template <class In, class Out>
void run(const conv_layer_parameters& layer, const int16_t* weights, const filter_call& call, size_t threads) {
  const size_t height = layer.o_desc.size[1], channels = layer.o_desc.size[2],
               each = layer.w_desc.size[0] * layer.w_desc.size[1] * layer.w_desc.size[2];
  parallel_apply(call.batch_size * channels, threads, [&](size_t i, size_t) {
    std::vector<uint32_t> sums(layer.o_desc.size[0]);
    const size_t image = i / channels, channel = i % channels;
    Out* const to = static_cast<Out*>(call.out) + image * call.out_stride + channel * layer.o_desc.stride[2];
    for (size_t y = 0; y < height; ++y) {
      add_row(layer, static_cast<const In*>(call.in) + image * call.in_stride, weights + channel * each,
              static_cast<int64_t>(y), sums);
      write_row(layer.activation, sums, to + y * layer.o_desc.stride[1]);
    }
  });
}

}  // namespace

void convolve_integers(const conv_layer_parameters& layer, const int16_t* weights, const filter_call& call,
                       size_t threads) {
  const bool from_signed = layer.i_desc.data_type == VELTDataTypeInt8,
             to_signed = layer.o_desc.data_type == VELTDataTypeInt8;
  const auto chosen = from_signed ? to_signed ? run<int8_t, int8_t> : run<int8_t, uint8_t>
                      : to_signed ? run<uint8_t, int8_t>
                                  : run<uint8_t, uint8_t>;
  chosen(layer, weights, call, threads);
}

}  // namespace velt
