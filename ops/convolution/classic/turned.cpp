/*
 * Computes the backward direction of a convolution as another forward convolution. `convolve_back`
 * exchanges inputs and outputs, turns both window axes with `turned`, and hands the slopes to
 * `convolve` as packed planes. A stride of the forward convolution becomes a gap between slopes.
 * `engine_of` describes a shape as a layer to learn in which order its sums are added; for the
 * backward direction it gets the turned shape.
 */
#include "ops/convolution/classic/turned.h"

#include <algorithm>

namespace velt {
namespace {

// The input of the turned axis counts the gaps between slopes, so its step is 1. For 5 inputs, 3
// outputs, a window of 3, step 2 and 1 element of padding, it has (3 - 1) * 2 + 1 = 5 inputs, 5
// outputs and 3 - 1 - 1 = 1 element before. The padding is negative if the original one exceeds
// the reach less 1.
window_axis turned(const window_axis& axis) {
  return {(axis.out - 1) * axis.step + 1, axis.in, axis.window, 1, axis.dilation, reach(axis) - 1 - axis.before};
}

}  // namespace

convolution_engine engine_of(const convolution_shape& shape) {
  const window_axis &rows = shape.rows, &columns = shape.columns;
  conv_layer_parameters layer{};
  const auto describe = [](VELTDataLayout layout, VELTDataType type, std::initializer_list<size_t> sizes) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  };
  const auto u = [](int64_t x) { return static_cast<size_t>(x); };
  layer.i_desc = describe(VELTDataLayoutImageCHW, shape.input_type,
                          {u(columns.in), u(rows.in), shape.groups * shape.inputs});
  layer.o_desc = describe(VELTDataLayoutImageCHW, shape.output_type,
                          {u(columns.out), u(rows.out), shape.groups * shape.outputs});
  layer.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW, shape.weight_type,
                          {u(columns.window), u(rows.window), shape.inputs, shape.groups * shape.outputs});
  layer.x_stride = u(columns.step), layer.y_stride = u(rows.step);
  layer.x_dilation = u(columns.dilation), layer.y_dilation = u(rows.dilation);
  layer.groups = shape.groups;
  const int64_t pads[] = {columns.before, padding_after(columns), rows.before, padding_after(rows)};
  // Pads are unsigned in the layer, so a negative one, which crops the input, can't be stored. The
  // pads then stay 0, and the input gets the size that the windows span.
  if (std::ranges::all_of(pads, [](int64_t pad) { return pad >= 0; })) std::ranges::copy(pads, layer.pad);
  else {                                 // what the results see, as if it were the input
    layer.i_desc.size[0] = u((columns.out - 1) * columns.step + reach(columns));
    layer.i_desc.size[1] = u((rows.out - 1) * rows.step + reach(rows));
  }
  fill_default_strides(layer);
  const auto engine = choose_convolution_engine(layer, nullptr);
  if (!engine) return {};
  // Of an engine of another kind, just the order by place is passed on; its other settings stay at
  // their defaults.
  return engine->kind == convolution_engine::terms ? *engine : convolution_engine{.order = term_order::by_place};
}

image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width) {
  const ptrdiff_t plane = height * width;
  // The planes hold a mutable pointer because results use the same type; `convolve_back` passes
  // these as input only.
  return {const_cast<float*>(data), VELTDataTypeFloat32, static_cast<ptrdiff_t>(channels) * plane, plane, width, 1};
}

int convolve_back(const convolution_shape& shape, const float* weights, const float* slopes, const image_planes& result,
                  const float* bias, const VELTActivation& activation) {
  const window_axis rows = turned(shape.rows), columns = turned(shape.columns);
  const convolution_engine engine =
      engine_of({shape.images, shape.groups, shape.outputs, shape.inputs, rows, columns, shape.threads,
                 shape.output_type, shape.input_type, shape.weight_type});
  // The engine was chosen as if the gaps were elements of the input, but `convolve` gets the
  // slopes without them. With gaps, the small and Winograd variants are therefore turned off,
  // while the order is kept.
  const bool has_gaps = shape.rows.step > 1 || shape.columns.step > 1;
  return convolve({.images = shape.images,
                   .groups = shape.groups,
                   .inputs = shape.outputs,
                   .outputs = shape.inputs,
                   .rows = rows,
                   .columns = columns,
                   .input = packed_planes(slopes, shape.groups * shape.outputs, shape.rows.out, shape.columns.out),
                   .output = result,
                   .row_gap = shape.rows.step,
                   .column_gap = shape.columns.step,
                   .weights = weights,
                   .are_turned = true,
                   .bias = bias,
                   .activation = activation,
                   .order = engine.order,
                   .is_small = engine.is_small && !has_gaps,
                   .winograd = engine.winograd && !has_gaps,
                   .threads = shape.threads});
}

}  // namespace velt
