// Activation layers over images of few pixels and many channels, or the other way round.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <memory>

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
      p.input_desc.layout = VELTDataLayoutImageCHW, p.input_desc.data_type = VELTDataTypeFloat32;
      p.input_desc.size[0] = of.width, p.input_desc.size[1] = of.height, p.input_desc.size[2] = of.channels;
      p.output_desc = p.input_desc;
      p.activation.function = function, p.activation.alpha = 0.25f;
      filter_parameters parameters{};
      parameters.thread_count = threads;
      const std::shared_ptr<void> filter(VELTFilterCreateLayerActivation(&p, &parameters), VELTFilterDestroy);
      return [=] { VELTFilterApplyBatch(filter.get(), of.batch, x, item, y, item); };
    };
    const auto plain = [=] {
      for (size_t b = 0; b < of.batch; ++b) instead(y + b * item, x + b * item);
      asm volatile("" : : "r"(y) : "memory");
    };
    return {make, plain, 2 * item * of.batch * sizeof(float)};
  });
}

static use slopes(std::string name, image of) {
  const auto plain = [=, slope = std::vector<float>(of.channels, 0.25f)](float* y, const float* x) {
    const size_t plane = of.width * of.height;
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

static const uses activations{
    slopes("prelu layer, 64 x 512 x 1 x 1", {1, 1, 512, 64}),
    slopes("prelu layer, 64 x 512 x 2 x 2", {2, 2, 512, 64}),
    slopes("prelu layer, 64 x 512 x 7 x 7", {7, 7, 512, 64}),
    slopes("prelu layer, 8 x 64 x 56 x 56", {56, 56, 64, 8}),
    classes("softmax layer over 21 classes of 65 x 65 pixels", {65, 65, 21, 1}),
    classes("softmax layer over 150 classes of 64 x 64 pixels", {64, 64, 150, 1}),
    classes("softmax layer over 1000 classes, batch of 64", {1, 1, 1000, 64}),
};

}  // namespace velt::bench
