// Activation layers over images of few pixels and many channels, or the other way round.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {

struct image { size_t width, height, channels, batch; };

// An activation layer over a batch of images, beside a loop over one image.
static use activation(std::string name, image of, VELTActivationFunction function,
                      std::function<void(float* y, const float* x)> instead) {
  return layer(std::move(name), [=]() -> calls {
    const size_t item = of.width * of.height * of.channels;
    float *const x = numbers(item * of.batch), *const y = numbers(item * of.batch);
    const auto make = [=](size_t threads) -> work {
      activation_layer_parameters p{};
      p.input_desc = p.output_desc = tensor(VELTDataLayoutImageCHW, {of.width, of.height, of.channels});
      p.activation.function = function, p.activation.alpha = 0.25f;
      const auto filter = make_filter(VELTFilterCreateLayerActivation, p, threads);
      return [=] { VELTFilterApplyBatch(filter.get(), of.batch, x, item, y, item); };
    };
    const auto plain = [=] {
      for (size_t b = 0; b < of.batch; ++b) instead(y + b * item, x + b * item);
      asm volatile("" : : "r"(y) : "memory");
    };
    return {make, plain, 2 * item * of.batch * sizeof(float)};
  });
}

template <size_t plane> static use slopes(std::string name, image of) {
  const auto plain = [=, slope = std::vector<float>(of.channels, 0.25f)](float* y, const float* x) {
    for (size_t c = 0; c < of.channels; ++c) {
      const float alpha = slope[c];
      for (size_t i = c * plane; i < (c + 1) * plane; ++i) {
        const float scaled = alpha * x[i];
        y[i] = x[i] < 0 ? scaled : x[i];
      }
    }
  };
  return activation(std::move(name), of, VELTActivationFunctionPReLUPerChannel, plain);
}

static use classes(std::string name, image of) {
  const auto plain = [=](float* y, const float* x) {
    const size_t plane = of.width * of.height, n = plane * of.channels;
    for (size_t i = 0; i < plane; ++i) {
      float most = x[i], sum = 0;
      for (size_t k = i; k < n; k += plane) most = std::max(most, x[k]);
      for (size_t k = i; k < n; k += plane) sum += y[k] = std::exp(x[k] - most);
      for (size_t k = i; k < n; k += plane) y[k] /= sum;
    }
  };
  return activation(std::move(name), of, VELTActivationFunctionSoftmax, plain);
}

// The gradient of a layer over `batch` rows, from its results. `instead` takes a row of them.
static use gradient(std::string name, VELTActivationFunction function, size_t batch, size_t n, size_t step,
                    std::function<void(float* dx, const float* y, const float* dy)> instead) {
  return layer(std::move(name), [=]() -> calls {
    const size_t item = n * step;
    float *const x = numbers(item * batch), *const y = numbers(item * batch), *const dx = numbers(item * batch),
          *const dy = numbers(item * batch);
    const auto make = [=](size_t threads) -> work {
      VELTNDArrayDescriptor to = tensor(VELTDataLayoutVector, {n}, dx), from = tensor(VELTDataLayoutVector, {n}, dy);
      to.stride[0] = from.stride[0] = step;
      activation_layer_parameters p{};
      p.input_desc = to, p.output_desc = from, p.activation.function = function;
      const auto filter = make_filter(VELTFilterCreateLayerActivation, p, threads);
      VELTFilterApplyBatch(filter.get(), batch, x, item, y, item);
      return [=] {
        VELTFilterApplyBackwardBatch(filter.get(), batch, x, item, &to, item, y, item, &from, item, nullptr, nullptr);
      };
    };
    const auto plain = [=] {
      for (size_t i = 0; i < batch * item; i += item) instead(dx + i, y + i, dy + i);
    };
    return {make, plain, 3 * batch * n * sizeof(float)};
  });
}

template <size_t n> static use softmax_gradient(std::string name, size_t batch) {
  return gradient(std::move(name), VELTActivationFunctionSoftmax, batch, n, 1,
                  [](float* dx, const float* y, const float* dy) {
                    float sum = 0;
                    for (size_t i = 0; i < n; ++i) sum += dy[i] * y[i];
                    for (size_t i = 0; i < n; ++i) dx[i] = y[i] * (dy[i] - sum);
                  });
}

template <size_t n> static use log_softmax_gradient(std::string name, size_t batch) {
  return gradient(std::move(name), VELTActivationFunctionLogSoftmax, batch, n, 1,
                  [](float* dx, const float* y, const float* dy) {
                    float sum = 0;
                    for (size_t i = 0; i < n; ++i) sum += dy[i];
                    for (size_t i = 0; i < n; ++i) dx[i] = dy[i] - std::exp(y[i]) * sum;
                  });
}

static const uses activations{
    slopes<1 * 1>("prelu layer, 64 x 512 x 1 x 1", {1, 1, 512, 64}),
    slopes<2 * 2>("prelu layer, 64 x 512 x 2 x 2", {2, 2, 512, 64}),
    slopes<7 * 7>("prelu layer, 64 x 512 x 7 x 7", {7, 7, 512, 64}),
    slopes<56 * 56>("prelu layer, 8 x 64 x 56 x 56", {56, 56, 64, 8}),
    classes("softmax layer over 21 classes of 65 x 65 pixels", {65, 65, 21, 1}),
    classes("softmax layer over 150 classes of 64 x 64 pixels", {64, 64, 150, 1}),
    classes("softmax layer over 1000 classes, batch of 64", {1, 1, 1000, 64}),
    softmax_gradient<10>("gradient of a softmax over 10 classes, 200000 rows", 200000),
    softmax_gradient<32>("gradient of a softmax over 32 classes, 65536 rows", 65536),
    log_softmax_gradient<10>("gradient of a log-softmax over 10 classes, 200000 rows", 200000),
    log_softmax_gradient<32>("gradient of a log-softmax over 32 classes, 65536 rows", 65536),
    gradient("gradient of a relu over every second of 131072 elements", VELTActivationFunctionReLU, 1, 65536, 2,
             [](float* dx, const float* y, const float* dy) {
               for (size_t i = 0; i < 131072; i += 2) dx[i] = y[i] > 0 ? dy[i] : 0;
             }),
};

}  // namespace velt::bench
