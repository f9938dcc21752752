// What training asks of convolution layers, whose weights are the caller's.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// Of images and of weights.
struct types { VELTDataType image, weights; };
constexpr types floats{VELTDataTypeFloat32, VELTDataTypeFloat32}, in_halves{VELTDataTypeFloat16, VELTDataTypeFloat16},
    bytes{VELTDataTypeUInt8, VELTDataTypeInt8};

// Square images and windows; "same" in size but for the step.
struct trained_layer {
  size_t images, size, inputs, outputs, window, groups = 1, step = 1;
  types of = floats;

  size_t out() const { return (size + step - 1) / step; }
  size_t in_size() const { return inputs * size * size; }
  size_t out_size() const { return outputs * out() * out(); }
  size_t weights() const { return inputs / groups * outputs * window * window; }

  // Calls f(weight, row of the output, row of the input that it meets there, length) for all rows of all images.
  template <class F> void each_row(F f) const {
    const size_t from = inputs / groups, to = outputs / groups, pad = window / 2;
    for (size_t k = 0; k < weights(); ++k) {
      const size_t kx = k % window, ky = k / window % window, c = k / window / window % from,
                   o = k / window / window / from, left = kx < pad ? (pad - kx + step - 1) / step : 0;
      for (size_t n = 0; n < images; ++n)
        for (size_t y = 0; y < out(); ++y) {
          const size_t row = y * step + ky - pad, x = left * step + kx - pad;
          if (row >= size) continue;
          f(k, n * out_size() + (o * out() + y) * out() + left,
            n * in_size() + ((o / to * from + c) * size + row) * size + x,
            std::min(out() - left, (size - x + step - 1) / step));
        }
    }
  }
};

enum class part { forward, weights, input };

use trained(std::string name, trained_layer l, part asked) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(l.images * l.in_size()), *const w = numbers(l.weights()),
          *const y = numbers(l.images * l.out_size()), *const dx = numbers(l.images * l.in_size()),
          *const dw = numbers(l.weights());
    conv_layer_parameters p{};
    p.i_desc = tensor(VELTDataLayoutImageCHW, {l.size, l.size, l.inputs}, nullptr, l.of.image);
    p.o_desc = tensor(VELTDataLayoutImageCHW, {l.out(), l.out(), l.outputs}, nullptr, l.of.image);
    p.w_desc = tensor(VELTDataLayoutConvolutionWeightsOIHW, {l.window, l.window, l.inputs / l.groups, l.outputs}, w,
                      l.of.weights);
    if (l.of.image == VELTDataTypeUInt8)
      p.activation.function = VELTActivationFunctionIntegerLinearSaturate, p.activation.integer_parameters[0] = 1;
    p.x_stride = p.y_stride = l.step, p.x_padding = p.y_padding = l.window / 2, p.groups = l.groups;
    const auto make = [=](size_t threads) -> work {
      const auto filter = make_filter(VELTFilterCreateLayerConvolution, p, threads, VELTFlagsUseClientPtr);
      if (asked == part::forward)
        return [=] { VELTFilterApplyBatch(filter.get(), l.images, x, l.in_size(), y, l.out_size()); };
      VELTNDArrayDescriptor to_x = p.i_desc, to_w = p.w_desc, from_y = p.o_desc;
      to_x.data = dx, to_w.data = dw, from_y.data = y;
      return [=] {
        const bool of_weights = asked == part::weights;
        VELTFilterApplyBackwardBatch(filter.get(), l.images, x, l.in_size(), of_weights ? nullptr : &to_x, l.in_size(),
                                     nullptr, 0, &from_y, l.out_size(), of_weights ? &to_w : nullptr, nullptr);
      };
    };
    const auto plain = [=] {
      float* const result = asked == part::forward ? y : asked == part::weights ? dw : dx;
      std::fill_n(result,
                  asked == part::forward   ? l.images * l.out_size()
                  : asked == part::weights ? l.weights()
                                           : l.images * l.in_size(),
                  0.0f);
      l.each_row([&](size_t k, size_t out, size_t in, size_t n) {
        float sum = 0;
        switch (asked) {
          case part::forward: for (size_t i = 0; i < n; ++i) y[out + i] += w[k] * x[in + i * l.step]; break;
          case part::input: for (size_t i = 0; i < n; ++i) dx[in + i * l.step] += w[k] * y[out + i]; break;
          case part::weights:
            for (size_t i = 0; i < n; ++i) sum += x[in + i * l.step] * y[out + i];
            dw[k] += sum;
        }
      });
    };
    return {make, plain, (l.images * (l.in_size() + l.out_size()) + l.weights()) * sizeof(float)};
  });
}

// On large images it should take no longer than four forward passes.
use gradient_of_weights(size_t size, size_t inputs, size_t outputs) {
  const std::string n = std::to_string(size);
  const trained_layer l{1, size, inputs, outputs, 3};
  return beside(trained("weights' gradient, " + std::to_string(inputs) + " to " + std::to_string(outputs) + ", " + n +
                         " x " + n, l, part::weights),
                "4 forward passes", trained("", l, part::forward), 4);
}

const uses training{
    trained("first 3x3 of a grey image, 1 to 8", {32, 28, 1, 8, 3}, part::forward),
    trained("3x3, 512 to 512, 7 x 7, given weights", {1, 7, 512, 512, 3}, part::forward),
    trained("3x3, 64 to 64, 28 x 28, weights' gradient", {8, 28, 64, 64, 3}, part::weights),
    trained("3x3, 64 to 64, 28 x 28, input's gradient", {8, 28, 64, 64, 3}, part::input),
    trained("depthwise 3x3, 96, 56 x 56, weights' gradient", {8, 56, 96, 96, 3, 96}, part::weights),
    trained("depthwise 3x3, 960, 7 x 7, weights' gradient", {8, 7, 960, 960, 3, 960}, part::weights),
    trained("depthwise 3x3, 96, 56 x 56, input's gradient", {8, 56, 96, 96, 3, 96}, part::input),
    trained("depthwise 3x3, step 2, 96, 56 x 56, input's gradient", {8, 56, 96, 96, 3, 96, 2}, part::input),
    trained("groups of 4, 128, 28 x 28, weights' gradient", {8, 28, 128, 128, 3, 32}, part::weights),
    trained("groups of 4, 128, 28 x 28, input's gradient", {8, 28, 128, 128, 3, 32}, part::input),
    trained("first 3x3, step 2, 3 to 32, 224 x 224, weights' gradient", {1, 224, 3, 32, 3, 1, 2}, part::weights),
    trained("5x5, 1 to 1, 48 x 48, weights' gradient", {1, 48, 1, 1, 5}, part::weights),
    trained("depthwise 3x3, 3, 50 x 50, weights' gradient", {1, 50, 3, 3, 3, 3}, part::weights),
    trained("3x3, step 2, 1 to 1, 96 x 96, weights' gradient", {1, 96, 1, 1, 3, 1, 2}, part::weights),
    trained("1x1, 3 to 3, 28 x 28, weights' gradient", {1, 28, 3, 3, 1}, part::weights),
    gradient_of_weights(240, 3, 3),
    gradient_of_weights(256, 3, 3),
    gradient_of_weights(640, 3, 3),
    gradient_of_weights(512, 3, 64),
    gradient_of_weights(256, 64, 64),
    gradient_of_weights(384, 128, 64),
    beside(trained("1x1, 2048 to 512, 7 x 7, fp16 weights' gradient", {1, 7, 2048, 512, 1, 1, 1, in_halves},
                   part::weights),
           "fp32", trained("", {1, 7, 2048, 512, 1}, part::weights)),
    beside(trained("1x1 from bytes to bytes, 32 to 64, 300 x 300", {1, 300, 32, 64, 1, 1, 1, bytes}, part::forward),
           "fp32", trained("", {1, 300, 32, 64, 1}, part::forward)),
};

}  // namespace
}  // namespace velt::bench
