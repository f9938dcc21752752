// Gradients of a convolution: of the input by a convolution with turned kernels, of the weights image by image.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

view matrix(float* data, size_t columns, size_t column_stride, size_t rows, size_t row_stride) {
  view m;
  m.rank = 2;
  m.data = data;
  m.data_type = VELTDataTypeFloat32;
  m.size[0] = columns, m.size[1] = rows;
  m.stride[0] = static_cast<ptrdiff_t>(column_stride), m.stride[1] = static_cast<ptrdiff_t>(row_stride);
  return m;
}

class gradients_of {
 public:
  gradients_of(const convolution_filter& filter, const filter_call& call)
      : filter_(filter),
        call_(call),
        layer_(filter.layer),
        rows_(rows_of(filter.layer)),
        columns_(columns_of(filter.layer)),
        positions_(static_cast<size_t>(rows_.out * columns_.out)),
        channels_(filter.groups * filter.outputs) {}

  // The gradient before the activation, packed: [image][channel][row][column].
  void load(const VELTNDArrayDescriptor& out_delta, size_t stride) {
    slopes_.resize(call_.batch_size * channels_ * positions_);
    read(out_delta, out_delta.data, stride, slopes_.data(), channels_);
    if (layer_.activation.function == VELTActivationFunctionIdentity) return;
    std::vector<float> results(slopes_.size());
    read(layer_.o_desc, call_.out, call_.out_stride, results.data(), channels_);
    activation_backward_operands operands;
    operands.out = results.data();
    operands.out_delta = operands.in_delta = slopes_.data();
    apply_activation_backward(layer_.activation, operands, slopes_.size());
  }

  // Between the places of a strided layer stand zeros; then every kernel runs backwards over them.
  int input(const VELTNDArrayDescriptor& in_delta, size_t stride) const {
    const window_axis rows = turned(rows_), columns = turned(columns_);
    const size_t height = static_cast<size_t>(rows.in), width = static_cast<size_t>(columns.in);
    const bool is_spread = rows_.step > 1 || columns_.step > 1;
    std::vector<float> spread(is_spread ? call_.batch_size * channels_ * height * width : 0);
    if (is_spread)
      for (size_t i = 0; i < call_.batch_size * channels_; ++i)
        for (size_t y = 0; y < static_cast<size_t>(rows_.out); ++y)
          for (size_t x = 0; x < static_cast<size_t>(columns_.out); ++x)
            spread[(i * height + y * static_cast<size_t>(rows_.step)) * width +
                   x * static_cast<size_t>(columns_.step)] =
                slopes_[i * positions_ + y * static_cast<size_t>(columns_.out) + x];
    const std::vector<float> weights = turned_weights();
    const auto plane = static_cast<size_t>(rows_.in * columns_.in);
    const size_t inputs = filter_.groups * filter_.inputs;
    std::vector<float> result(call_.batch_size * inputs * plane);
    const auto planes = [](const float* data, size_t channels, size_t h, size_t w) {
      return image_planes{const_cast<float*>(data), VELTDataTypeFloat32, static_cast<ptrdiff_t>(channels * h * w),
                          static_cast<ptrdiff_t>(h * w), static_cast<ptrdiff_t>(w), 1};
    };
    const convolution of = {.images = call_.batch_size,
                            .groups = filter_.groups,
                            .inputs = filter_.outputs,
                            .outputs = filter_.inputs,
                            .rows = rows,
                            .columns = columns,
                            .input = planes(is_spread ? spread.data() : slopes_.data(), channels_, height, width),
                            .output = planes(result.data(), inputs, static_cast<size_t>(rows_.in),
                                             static_cast<size_t>(columns_.in)),
                            .weights = weights.data(),
                            .threads = thread_count_of(filter_.parameters)};
    if (convolve(of)) return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
    write(in_delta, stride, result, inputs, call_.batch_size);
    return 0;
  }

  // Each image as a matrix with the elements under every place of the kernel, times the gradient of its output.
  int weights(const VELTNDArrayDescriptor& weights_delta) const {
    const size_t taps = static_cast<size_t>(rows_.window * columns_.window), each = filter_.inputs * taps;
    const auto plane = static_cast<size_t>(rows_.in * columns_.in);
    std::vector<float> images(call_.batch_size * filter_.groups * filter_.inputs * plane), places(each * positions_),
        result(channels_ * each);
    read(layer_.i_desc, call_.in, call_.in_stride, images.data(), filter_.groups * filter_.inputs);
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t g = 0; g < filter_.groups; ++g) {
        list_places(images.data() + (b * filter_.groups + g) * filter_.inputs * plane, places.data());
        const size_t first = g * filter_.outputs;
        float* const slopes = const_cast<float*>(slopes_.data()) + (b * channels_ + first) * positions_;
        if (fully_connected_weight_gradient(matrix(places.data(), each, positions_, positions_, 1),
                                            matrix(slopes, filter_.outputs, positions_, positions_, 1),
                                            matrix(result.data() + first * each, each, 1, filter_.outputs, each), b > 0,
                                            thread_count_of(filter_.parameters)))
          return -1;
      }
    write_weights(weights_delta, result);
    return 0;
  }

  void bias(const VELTNDArrayDescriptor& bias_delta) const {
    std::vector<float> sums(channels_);
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < channels_; ++c) {
        const float* const plane = slopes_.data() + (b * channels_ + c) * positions_;
        double sum = 0;
        for (size_t i = 0; i < positions_; ++i) sum += plane[i];
        sums[c] += static_cast<float>(sum);
      }
    convert_elements(channels_, VELTDataTypeFloat32, sums.data(), bias_delta.data_type, bias_delta.data);
  }

 private:
  window_axis turned(const window_axis& axis) const {
    return {(axis.out - 1) * axis.step + 1, axis.in, axis.window, 1, axis.dilation, reach(axis) - 1 - axis.before};
  }

  // [input channel][output channel][row][column] of each group, rows and columns backwards.
  std::vector<float> turned_weights() const {
    std::vector<float> given(weight_count(filter_)), result(given.size());
    read_weights(filter_, given.data());
    const size_t taps = static_cast<size_t>(rows_.window * columns_.window), in = filter_.inputs, out = filter_.outputs;
    for (size_t g = 0; g < filter_.groups; ++g)
      for (size_t o = 0; o < out; ++o)
        for (size_t i = 0; i < in; ++i) {
          const float* const from = &given[((g * out + o) * in + i) * taps];
          std::reverse_copy(from, from + taps, &result[((g * in + i) * out + o) * taps]);
        }
    return result;
  }

  void list_places(const float* image, float* places) const {
    for (size_t c = 0; c < filter_.inputs; ++c, image += rows_.in * columns_.in)
      for (int64_t ky = 0; ky < rows_.window; ++ky)
        for (int64_t kx = 0; kx < columns_.window; ++kx)
          for (int64_t y = 0; y < rows_.out; ++y) {
            const int64_t row = y * rows_.step + ky * rows_.dilation - rows_.before;
            for (int64_t x = 0; x < columns_.out; ++x) {
              const int64_t column = x * columns_.step + kx * columns_.dilation - columns_.before;
              const bool inside = row >= 0 && row < rows_.in && column >= 0 && column < columns_.in;
              *places++ = inside ? image[row * columns_.in + column] : 0;
            }
          }
  }

  // A batch of images as packed fp32.
  void read(const VELTNDArrayDescriptor& image, const void* data, size_t stride, float* to, size_t channels) const {
    const element_conversion widen(image.data_type, VELTDataTypeFloat32);
    const image_planes planes = planes_of(image, data, stride);
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < channels; ++c)
        for (size_t y = 0; y < image.size[1]; ++y, to += image.size[0])
          widen.run(image.size[0], planes.at(b, c, y, 0), to);
  }

  void write(const VELTNDArrayDescriptor& delta, size_t stride, const std::vector<float>& from, size_t channels,
             size_t images) const {
    const element_conversion widen(delta.data_type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, delta.data_type);
    const image_planes planes = planes_of(delta, delta.data, stride);
    const size_t width = delta.size[0];
    std::vector<float> line(width);
    const float* next = from.data();
    for (size_t b = 0; b < images; ++b)
      for (size_t c = 0; c < channels; ++c)
        for (size_t y = 0; y < delta.size[1]; ++y, next += width) {
          void* const to = planes.at(b, c, y, 0);
          if (!accumulates(&delta)) {
            narrow.run(width, next, to);
            continue;
          }
          widen.run(width, to, line.data());
          for (size_t x = 0; x < width; ++x) line[x] += next[x];
          narrow.run(width, line.data(), to);
        }
  }

  void write_weights(const VELTNDArrayDescriptor& delta, const std::vector<float>& from) const {
    const element_conversion narrow(VELTDataTypeFloat32, delta.data_type);
    const size_t bytes = element_bytes(delta.data_type), width = delta.size[0], height = delta.size[1];
    const float* next = from.data();
    for (size_t o = 0; o < channels_; ++o)
      for (size_t i = 0; i < filter_.inputs; ++i)
        for (size_t y = 0; y < height; ++y, next += width) {
          const size_t channel = filter_.is_depthwise ? o / filter_.outputs : i,
                       kernel = filter_.is_depthwise ? o % filter_.outputs : o;
          const size_t at = y * delta.stride[1] + channel * delta.stride[2] + kernel * delta.stride[3];
          narrow.run(width, next, static_cast<std::byte*>(delta.data) + at * bytes);
        }
  }

  const convolution_filter& filter_;
  const filter_call& call_;
  const conv_layer_parameters& layer_;
  const window_axis rows_, columns_;
  const size_t positions_, channels_;
  std::vector<float> slopes_;
};

// A gradient with its strides, or null for one that doesn't lie as `like` does.
const VELTNDArrayDescriptor* fitted(const VELTNDArrayDescriptor& given, const VELTNDArrayDescriptor& like,
                                    VELTNDArrayDescriptor& filled) {
  filled = given;
  ndarray_fill_default_strides(filled);
  const size_t rank = descriptor_rank(like.layout);
  return filled.data && filled.layout == like.layout && is_floating(filled.data_type) && filled.stride[0] == 1 &&
                 std::equal(like.size, like.size + rank, filled.size)
             ? &filled
             : nullptr;
}

}  // namespace

int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& g) {
  const conv_layer_parameters& layer = filter.layer;
  if (!g.out_delta) return refuse_with_errno("VELT Convolution Apply Backward: out_delta is NULL");
  if (!g.in_delta && !g.weights_delta && !g.bias_delta)
    return refuse_with_errno(
        "Convolution backward: in_delta, weights_delta, bias_delta descriptor pointers are all NULL");
  if (accumulates(g.weights_delta) || accumulates(g.bias_delta))
    return refuse_with_errno(
        "VELT Convolution Backward: VELTNDArrayFlagBackpropAccumulate has not yet been implemented "
        "for weights and bias");
  const bool has_activation = layer.activation.function != VELTActivationFunctionIdentity;
  if ((has_activation && !call.out) || (g.weights_delta && !call.in))
    return refuse_with_errno("VELT Convolution Backward: invalid argument");
  if (has_activation && activation_backward_needs_input(layer.activation, false))
    return refuse_with_errno("VELT Convolution Backward: Fusion of compute with activation is not supported");
  VELTNDArrayDescriptor out_delta, in_delta, weights_delta;
  const auto is_wrong = [&](const VELTNDArrayDescriptor* given, const VELTNDArrayDescriptor& like,
                            VELTNDArrayDescriptor& filled) { return given && !fitted(*given, like, filled); };
  if (is_wrong(g.out_delta, layer.o_desc, out_delta) || is_wrong(g.in_delta, layer.i_desc, in_delta) ||
      is_wrong(g.weights_delta, layer.w_desc, weights_delta) ||
      (g.bias_delta && (!g.bias_delta->data || !is_floating(g.bias_delta->data_type) ||
                        g.bias_delta->size[0] != layer.o_desc.size[2])))
    return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
  try {
    gradients_of gradients(filter, call);
    gradients.load(out_delta, g.out_delta_stride);
    if (g.in_delta && gradients.input(in_delta, g.in_delta_stride)) return -1;
    if (g.weights_delta && gradients.weights(weights_delta)) return -1;
    if (g.bias_delta) gradients.bias(*g.bias_delta);
    return 0;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
  }
}

}  // namespace velt
