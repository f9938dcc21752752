#include "ops/convolution/classic/turned.h"

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/places.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/engine.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <numeric>

namespace velt {
namespace {

window_axis turned(const window_axis& axis) {
  return {(axis.out - 1) * axis.step + 1, axis.in, axis.window, 1, axis.dilation, reach(axis) - 1 - axis.before};
}

// Between the slopes of a strided layer stand zeros, which nobody multiplies. So results that lie `step` apart, from
// `first` on, meet the same places of the kernel: a convolution of their own, over the slopes as they are.
struct axis_part {
  window_axis axis;
  size_t first;
  size_t place, place_step;              // of the turned kernel
};

// Results that meet no place are in no part.
std::vector<axis_part> parts_of(const window_axis& forward) {
  const window_axis whole = turned(forward);
  const int64_t step = forward.step, place_step = step / std::gcd(step, whole.dilation);
  std::vector<axis_part> parts;
  for (int64_t place = 0; place < std::min(place_step, whole.window); ++place) {
    const int64_t shift = whole.before - place * whole.dilation, first = (shift % step + step) % step;
    if (first >= whole.out) continue;
    parts.push_back({{forward.out, (whole.out - 1 - first) / step + 1, (whole.window - 1 - place) / place_step + 1, 1,
                      whole.dilation * place_step / step, (shift - first) / step},
                     static_cast<size_t>(first), static_cast<size_t>(place), static_cast<size_t>(place_step)});
  }
  return parts;
}

// The kernels of all parts, turned round and with input channels as outputs, as `convolve` reads them: in panels, but
// for a few channels.
class turned_weights {
 public:
  turned_weights(const convolution_shape& shape, const std::vector<axis_part>& rows,
                 const std::vector<axis_part>& columns)
      : shape_(shape), width_(are_panels() ? panel_width : 1), panels_(pieces_of(shape.inputs, width_)),
        places_(shape.taps()) {
    size_t count = 0;
    const auto for_each_part = [&](auto&& f) {
      for (const axis_part& y : rows)
        for (const axis_part& x : columns) f(y, x, static_cast<size_t>(y.axis.window * x.axis.window));
    };
    const size_t kernels = shape.groups * panels_ * shape.outputs * width_;
    for_each_part([&](const axis_part&, const axis_part&, size_t taps) { count += kernels * taps; });
    memory_ = platform::allocate_floats(count);
    float* next = memory_.get();
    for_each_part([&](const axis_part& y, const axis_part& x, size_t taps) {
      parts_.push_back(next);
      for (size_t i = 0; i < taps; ++i) {
        const auto width = static_cast<size_t>(x.axis.window);
        const size_t row = y.place + i / width * y.place_step, column = x.place + i % width * x.place_step;
        places_[row * static_cast<size_t>(shape.columns.window) + column] = {next + i * width_, taps * width_};
      }
      next += kernels * taps;
    });
  }

  bool are_panels() const { return shape_.inputs >= 8; }
  const float* of_part(size_t i) const { return parts_[i]; }

  void fill(const float* weights) const {
    constexpr size_t together = 16, least = size_t{1} << 15;         // output channels; weights for several threads
    const size_t pieces = pieces_of(shape_.outputs, together), kernels = panels_ * shape_.groups;
    parallel_apply(kernels * pieces, kernels * shape_.outputs * width_ * places_.size() < least ? 1 : shape_.threads,
                   [&](size_t i, size_t) {
                     const size_t first = i % pieces * together;
                     for (size_t o = first; o < std::min(shape_.outputs, first + together); ++o)
                       turn(weights, i / pieces, o);
                   });
  }

 private:
  struct kernel_place { float* first = nullptr; size_t step = 0; };  // its weights, and from one kernel to the next

  // The kernels that lead from an output channel to those of a panel.
  void turn(const float* weights, size_t panel, size_t output) const {
    const size_t taps = places_.size(), group = panel / panels_, first = panel % panels_ * width_,
                 channels = std::min(width_, shape_.inputs - first);
    const float* const from = weights + ((group * shape_.outputs + output) * shape_.inputs + first) * taps;
    auto* const kernels = static_cast<float*>(thread_memory(taps * width_ * sizeof(float)));
    if (channels < width_) std::fill_n(kernels, taps * width_, 0.0f);
    if (taps == 1) std::copy_n(from, channels, kernels);
    else transpose_2d(sizeof(float), taps, channels, from, taps, kernels, width_);
    const float* next = kernels + taps * width_;
    for (const auto& [to, step] : places_) {
      next -= width_;
      if (to) std::copy_n(next, width_, to + (panel * shape_.outputs + output) * step);
    }
  }

  const convolution_shape& shape_;
  const size_t width_, panels_;          // of the input channels of a group
  std::vector<kernel_place> places_;     // of the turned kernel
  platform::call_floats memory_;
  std::vector<const float*> parts_;
};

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
  const convolution_engine engine = engine_of(shape, rows, columns);
  const size_t channels = shape.groups * shape.outputs;
  const bool has_gaps = shape.rows.step > 1 || shape.columns.step > 1;
  convolution whole{.images = shape.images,
                    .groups = shape.groups,
                    .inputs = shape.outputs,
                    .outputs = shape.inputs,
                    .rows = rows,
                    .columns = columns,
                    .input = packed_planes(slopes, channels, rows.in, columns.in),
                    .output = result,
                    .bias = bias,
                    .activation = activation,
                    .order = engine.order,
                    .is_small = engine.is_small && !has_gaps,
                    .winograd = engine.winograd && !has_gaps,
                    .threads = shape.threads};
  const place_order places(whole);
  const std::vector<axis_part> row_parts = parts_of(shape.rows), column_parts = parts_of(shape.columns);
  const auto is_all = [](const std::vector<axis_part>& parts, const window_axis& axis) {
    return static_cast<int64_t>(parts.size()) == std::min(axis.step, axis.in);
  };
  if (!is_all(row_parts, shape.rows) || !is_all(column_parts, shape.columns)) {
    convolution empty = whole;
    empty.inputs = 0;
    if (convolve(empty)) return -1;
  }
  const turned_weights kernels(shape, row_parts, column_parts);
  kernels.fill(weights);
  whole.input = packed_planes(slopes, channels, shape.rows.out, shape.columns.out);
  whole.are_panels = kernels.are_panels();
  size_t i = 0;
  for (const axis_part& y : row_parts)
    for (const axis_part& x : column_parts) {
      convolution part = whole;
      part.rows = y.axis, part.columns = x.axis;
      part.output.data = result.at(0, 0, y.first, x.first);
      part.output.row *= shape.rows.step, part.output.column *= shape.columns.step;
      part.weights = kernels.of_part(i++);
      const place_order of_part = places.part(y.first, static_cast<size_t>(shape.rows.step), x.first,
                                              static_cast<size_t>(shape.columns.step));
      part.places = &of_part;
      if (convolve(part)) return -1;
    }
  return 0;
}

}  // namespace velt
