#include "ops/convolution/classic/turned.h"

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/places.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/engine.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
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
  size_t first = 0;
  size_t place = 0, place_step = 1;      // of the turned kernel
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
    // The next output channel's lie too far away for the processor to foresee them.
    for (size_t i = 0; i < channels * taps; i += 16) __builtin_prefetch(from + shape_.inputs * taps + i);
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
  const auto describe = [](VELTDataLayout layout, VELTDataType type, std::initializer_list<size_t> sizes) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  };
  const auto u = [](int64_t x) { return static_cast<size_t>(x); };
  layer.i_desc = describe(VELTDataLayoutImageCHW, shape.output_type,
                          {u(columns.in), u(rows.in), shape.groups * shape.outputs});
  layer.o_desc = describe(VELTDataLayoutImageCHW, shape.input_type,
                          {u(columns.out), u(rows.out), shape.groups * shape.inputs});
  layer.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW, shape.weight_type,
                          {u(columns.window), u(rows.window), shape.outputs, shape.groups * shape.inputs});
  layer.x_stride = layer.y_stride = 1;
  layer.x_dilation = u(columns.dilation), layer.y_dilation = u(rows.dilation);
  layer.groups = shape.groups;
  const int64_t pads[] = {columns.before, padding_after(columns), rows.before, padding_after(rows)};
  if (std::ranges::all_of(pads, [](int64_t pad) { return pad >= 0; })) std::ranges::copy(pads, layer.pad);
  else {                                 // what the results see, as if it were the input
    layer.i_desc.size[0] = u(columns.out + reach(columns) - 1);
    layer.i_desc.size[1] = u(rows.out + reach(rows) - 1);
  }
  fill_default_strides(layer);
  const auto engine = choose_convolution_engine(layer, nullptr);
  if (!engine) return {};
  return engine->kind == convolution_engine::terms ? *engine : convolution_engine{.order = term_order::by_place};
}

// The parts of a layer write between each other's results. So a thread computes all parts of its own channels and rows:
// no line of the cache goes from one thread to the other, and nobody waits between the parts.
class layer_parts {
 public:
  layer_parts(const convolution_shape& shape, const convolution& whole)
      : shape_(shape), whole_(whole), places_(whole), rows_(parts_of(shape.rows)), columns_(parts_of(shape.columns)),
        kernels_(shape, rows_, columns_) {
    whole_.are_panels = kernels_.are_panels();
    const bool is_one_part = rows_.size() * columns_.size() == 1 && !has_empty_places();
    const size_t products = static_cast<size_t>(shape.rows.out * shape.columns.out) * shape.taps() * shape.inputs *
                            shape.outputs;
    // Several images are better cut into images, part after part.
    if (is_one_part || !whole_.are_panels || shape.groups > 1 || shape.images > 1 || products < 2 * least_products)
      return;
    // Every thread gets as much as the others. Short runs of rows would share too many lines again.
    const size_t threads = thread_count_for(shape.threads),
                 channel_pieces = std::gcd(pieces_of(shape.inputs, panel_width), threads);
    if (threads > 2 * channel_pieces) return;
    channel_pieces_ = channel_pieces;
    row_pieces_ = threads / channel_pieces;
  }

  int convolve(const float* weights) {
    kernels_.fill(weights);
    const size_t pieces = channel_pieces_ * row_pieces_;
    if (pieces > 1) whole_.threads = 1;
    std::atomic<bool> has_failed = false;
    parallel_apply(pieces, shape_.threads, [&](size_t i, size_t) {
      const auto piece = [](size_t all, size_t at, size_t count) {
        return range{all * at / count, all * (at + 1) / count};
      };
      const range panels = piece(pieces_of(shape_.inputs, panel_width), i / row_pieces_, channel_pieces_);
      if (convolve_piece({panels.begin * panel_width, std::min(shape_.inputs, panels.end * panel_width)},
                         piece(steps(), i % row_pieces_, row_pieces_)))
        has_failed = true;
    });
    return has_failed ? -1 : 0;
  }

 private:
  // Rows of results, `step` at a time.
  size_t steps() const { return static_cast<size_t>((shape_.rows.in - 1) / shape_.rows.step + 1); }

  bool has_empty_places() const {
    const auto is_all = [](const std::vector<axis_part>& parts, const window_axis& axis) {
      return static_cast<int64_t>(parts.size()) == std::min(axis.step, axis.in);
    };
    return !is_all(rows_, shape_.rows) || !is_all(columns_, shape_.columns);
  }

  int convolve_piece(range channels, range steps) const {
    const auto row_step = static_cast<size_t>(shape_.rows.step), column_step = static_cast<size_t>(shape_.columns.step);
    if (has_empty_places()) {
      convolution empty = whole_;
      empty.inputs = 0;
      if (convolve_part(empty, {whole_.rows}, 1, {whole_.columns}, 1, channels,
                        {steps.begin * row_step, steps.end * row_step}))
        return -1;
    }
    size_t i = 0;
    for (const axis_part& y : rows_)
      for (const axis_part& x : columns_) {
        convolution part = whole_;
        part.input = packed_planes(static_cast<const float*>(whole_.input.data), shape_.groups * shape_.outputs,
                                   shape_.rows.out, shape_.columns.out);
        part.weights = kernels_.of_part(i++) +
                       channels.begin * shape_.outputs * static_cast<size_t>(y.axis.window * x.axis.window);
        if (convolve_part(part, y, row_step, x, column_step, channels, steps)) return -1;
      }
    return 0;
  }

  // Some channels and rows of a part, whose results lie some rows and columns apart.
  int convolve_part(convolution part, const axis_part& y, size_t row_step, const axis_part& x, size_t column_step,
                    range channels, range rows) const {
    rows.end = std::min(rows.end, static_cast<size_t>(y.axis.out));
    if (rows.begin >= rows.end) return 0;
    const size_t first_row = y.first + rows.begin * row_step;
    part.outputs = channels.end - channels.begin;
    part.rows = y.axis, part.columns = x.axis;
    part.rows.out = static_cast<int64_t>(rows.end - rows.begin);
    part.rows.before -= static_cast<int64_t>(rows.begin);
    part.output.data = whole_.output.at(0, channels.begin, first_row, x.first);
    part.output.row *= static_cast<ptrdiff_t>(row_step), part.output.column *= static_cast<ptrdiff_t>(column_step);
    if (part.bias) part.bias += channels.begin;
    const place_order places = places_.part(channels.begin, first_row, row_step, x.first, column_step);
    part.places = &places;
    return velt::convolve(part);
  }

  const convolution_shape& shape_;
  convolution whole_;                    // with zeros between the slopes
  const place_order places_;
  const std::vector<axis_part> rows_, columns_;
  const turned_weights kernels_;
  size_t channel_pieces_ = 1, row_pieces_ = 1;
};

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
  return layer_parts(shape, whole).convolve(weights);
}

}  // namespace velt
