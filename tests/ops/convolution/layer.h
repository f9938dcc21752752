// A classic convolution layer with random values, whose gradients can be compared with finite differences.
#pragma once

#include <gtest/gtest.h>
#include <velt/convolution.h>
#include <velt/filter.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {

struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

// Sizes start with the innermost dimension, so width comes first. Fields that aren't set here stay
// zero. The descriptor only borrows data, and sizes must not have more entries than d.size.
inline VELTNDArrayDescriptor make_descriptor(VELTDataLayout layout, std::vector<size_t> sizes, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data = data;
  d.data_type = VELTDataTypeFloat32;
  return d;
}

inline std::vector<float> random_values(size_t n, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<float> distribution(-1, 1);
  std::vector<float> result(n);
  for (float& x : result) x = distribution(random);
  return result;
}

using convolution_creator = decltype(VELTFilterCreateLayerConvolution);

// A layer with random weights, and a loss function: the sum of its outputs, multiplied by constant weights.
struct Layer {
  size_t image_count = 2;
  conv_layer_parameters p{};
  // The descriptors in p point into w and b, so these must not be reallocated while p or the
  // filter is in use.
  std::vector<float> x, w, b, output_weights;
  Filter filter;

  Layer(std::vector<size_t> in, std::vector<size_t> kernel, std::vector<size_t> out, convolution_creator* create,
        auto modify, size_t threads = 0) {
    w = random_values(kernel[0] * kernel[1] * kernel[2] * kernel[3], 1), b = random_values(out[2], 2);
    p.i_desc = make_descriptor(VELTDataLayoutImageCHW, in), p.o_desc = make_descriptor(VELTDataLayoutImageCHW, out);
    p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, kernel, w.data());
    p.bias = make_descriptor(VELTDataLayoutVector, {out[2]}, b.data());
    // Tanh is smooth, so finite differences work at any point. A caller can replace it in modify.
    p.activation.function = VELTActivationFunctionTanh;
    // This can override everything set above, and has to run before the filter is created. x and
    // output_weights get their lengths from p afterwards, but w and b already have theirs.
    modify(p);
    filter_parameters parameters{};
    // The filter keeps reading the weights through the caller's pointer, so a changed weight takes
    // effect without a new filter.
    parameters.flags = VELTFlagsUseClientPtr;
    parameters.thread_count = threads;
    filter.reset(create(&p, &parameters));
    x = random_values(image_count * count_elements(p.i_desc), 3),
    output_weights = random_values(image_count * count_elements(p.o_desc), 4);
  }
  static size_t count_elements(const VELTNDArrayDescriptor& d) { return d.size[0] * d.size[1] * d.size[2]; }

  std::vector<float> apply() const {
    std::vector<float> y(output_weights.size());
    EXPECT_EQ(VELTFilterApplyBatch(filter.get(), image_count, x.data(), count_elements(p.i_desc), y.data(),
                                   count_elements(p.o_desc)),
              0);
    return y;
  }
  // The derivative of the loss by an output is its constant weight, so output_weights is also the
  // gradient with respect to y.
  double loss() const {
    const std::vector<float> y = apply();
    double sum = 0;
    for (size_t i = 0; i < y.size(); ++i) sum += double{y[i]} * output_weights[i];
    return sum;
  }
  // Pass x, w or b of this layer, as other vectors don't affect the loss. Long vectors are
  // sampled: of 100 values every second one is tested, of 30 each one.
  void expect_gradient(std::vector<float>& values, const std::vector<float>& gradient) {
    for (size_t i = 0; i < values.size(); i += std::max<size_t>(1, values.size() / 40)) {
      const float old_value = values[i], step = 1.0f / 128;
      values[i] = old_value + step;
      const double loss_above = loss();
      values[i] = old_value - step;
      // The second loss is computed here, while the value is still lowered, so it must be restored
      // only afterwards.
      EXPECT_NEAR(gradient[i], (loss_above - loss()) / (2 * step), 5e-3) << i;
      values[i] = old_value;
    }
  }
};

}  // namespace velt::test
