#include "ops/convolution/classic/turned.h"

#include "ops/convolution/classic/engine.h"

#include <algorithm>

namespace velt {
namespace {

window_axis turned(const window_axis& axis) {
  return {(axis.out - 1) * axis.step + 1, axis.in, axis.window, 1, axis.dilation, reach(axis) - 1 - axis.before};
}

// [input channel][output channel][row][column] of each group, rows and columns backwards.
std::vector<float> turn_weights(const convolution_shape& shape, const float* weights) {
  const size_t taps = shape.taps(), in = shape.inputs, out = shape.outputs;
  std::vector<float> result(shape.groups * in * out * taps);
  for (size_t g = 0; g < shape.groups; ++g)
    for (size_t o = 0; o < out; ++o)
      for (size_t i = 0; i < in; ++i) {
        const float* const from = weights + ((g * out + o) * in + i) * taps;
        std::reverse_copy(from, from + taps, &result[((g * in + i) * out + o) * taps]);
      }
  return result;
}

// Between the places of a strided layer stand zeros.
std::vector<float> spread(const convolution_shape& shape, const float* slopes, int64_t height, int64_t width) {
  const size_t planes = shape.images * shape.groups * shape.outputs;
  std::vector<float> result(planes * static_cast<size_t>(height * width));
  float* to = result.data();
  for (size_t i = 0; i < planes; ++i, to += height * width)
    for (int64_t y = 0; y < shape.rows.out; ++y)
      for (int64_t x = 0; x < shape.columns.out; ++x)
        to[y * shape.rows.step * width + x * shape.columns.step] = *slopes++;
  return result;
}

// The engine that takes the convolution behind a turned one, but for a single product of a matrix and a vector.
convolution_engine engine_of(const convolution_shape& shape, const window_axis& rows, const window_axis& columns) {
  conv_layer_parameters layer{};
  const auto describe = [](VELTDataLayout layout, std::initializer_list<size_t> sizes) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = VELTDataTypeFloat32;
    std::ranges::copy(sizes, d.size);
    return d;
  };
  const auto u = [](int64_t x) { return static_cast<size_t>(x); };
  layer.i_desc = describe(VELTDataLayoutImageCHW, {u(columns.in), u(rows.in), shape.groups * shape.outputs});
  layer.o_desc = describe(VELTDataLayoutImageCHW, {u(columns.out), u(rows.out), shape.groups * shape.inputs});
  layer.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW,
                          {u(columns.window), u(rows.window), shape.outputs, shape.groups * shape.inputs});
  layer.x_stride = layer.y_stride = 1;
  layer.x_dilation = u(columns.dilation), layer.y_dilation = u(rows.dilation);
  layer.groups = shape.groups;
  const int64_t pads[] = {columns.before, padding_after(columns), rows.before, padding_after(rows)};
  if (std::ranges::any_of(pads, [](int64_t pad) { return pad < 0; })) return {};
  std::ranges::copy(pads, layer.pad);
  fill_default_strides(layer);
  const auto engine = choose_convolution_engine(layer, nullptr);
  if (!engine) return {};
  return engine->kind == convolution_engine::terms ? *engine : convolution_engine{.order = term_order::by_place};
}

}  // namespace

image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width) {
  const ptrdiff_t plane = height * width;
  return {const_cast<float*>(data), VELTDataTypeFloat32, static_cast<ptrdiff_t>(channels) * plane, plane, width, 1};
}

int convolve_back(const convolution_shape& shape, const float* weights, const float* slopes, const image_planes& result,
                  const float* bias, const VELTActivation& activation) {
  const window_axis rows = turned(shape.rows), columns = turned(shape.columns);
  const bool has_gaps = shape.rows.step > 1 || shape.columns.step > 1;
  const std::vector<float> gapped = has_gaps ? spread(shape, slopes, rows.in, columns.in) : std::vector<float>();
  const std::vector<float> kernels = turn_weights(shape, weights);
  const convolution_engine engine = engine_of(shape, rows, columns);
  return convolve({.images = shape.images,
                   .groups = shape.groups,
                   .inputs = shape.outputs,
                   .outputs = shape.inputs,
                   .rows = rows,
                   .columns = columns,
                   .input = packed_planes(has_gaps ? gapped.data() : slopes, shape.groups * shape.outputs, rows.in,
                                          columns.in),
                   .output = result,
                   .weights = kernels.data(),
                   .bias = bias,
                   .activation = activation,
                   .order = engine.order,
                   .is_small = engine.is_small,
                   .winograd = engine.winograd && !has_gaps,
                   .threads = shape.threads});
}

}  // namespace velt
