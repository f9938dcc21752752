// A classic convolution layer with random numbers, whose gradients can be compared with differences.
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

inline VELTNDArrayDescriptor shaped(VELTDataLayout layout, std::vector<size_t> sizes, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data = data;
  d.data_type = VELTDataTypeFloat32;
  return d;
}

inline std::vector<float> numbers(size_t n, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<float> any(-1, 1);
  std::vector<float> result(n);
  for (float& x : result) x = any(random);
  return result;
}

using convolution_creator = decltype(VELTFilterCreateLayerConvolution);

// A layer with random weights, and its loss: the sum of its outputs times fixed factors.
struct Layer {
  size_t images = 2;
  conv_layer_parameters p{};
  std::vector<float> x, w, b, factors;
  Filter filter;

  Layer(std::vector<size_t> in, std::vector<size_t> kernel, std::vector<size_t> out, convolution_creator* create,
        auto change, size_t threads = 0) {
    w = numbers(kernel[0] * kernel[1] * kernel[2] * kernel[3], 1), b = numbers(out[2], 2);
    p.i_desc = shaped(VELTDataLayoutImageCHW, in), p.o_desc = shaped(VELTDataLayoutImageCHW, out);
    p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, kernel, w.data());
    p.bias = shaped(VELTDataLayoutVector, {out[2]}, b.data());
    p.activation.function = VELTActivationFunctionTanh;
    change(p);
    filter_parameters parameters{};
    parameters.flags = VELTFlagsUseClientPtr;
    parameters.thread_count = threads;
    filter.reset(create(&p, &parameters));
    x = numbers(images * size(p.i_desc), 3), factors = numbers(images * size(p.o_desc), 4);
  }
  static size_t size(const VELTNDArrayDescriptor& d) { return d.size[0] * d.size[1] * d.size[2]; }

  std::vector<float> run() const {
    std::vector<float> y(factors.size());
    EXPECT_EQ(VELTFilterApplyBatch(filter.get(), images, x.data(), size(p.i_desc), y.data(), size(p.o_desc)), 0);
    return y;
  }
  double loss() const {
    const std::vector<float> y = run();
    double sum = 0;
    for (size_t i = 0; i < y.size(); ++i) sum += double{y[i]} * factors[i];
    return sum;
  }
  void expect_gradient(std::vector<float>& of, const std::vector<float>& deltas) {
    for (size_t i = 0; i < of.size(); i += std::max<size_t>(1, of.size() / 40)) {
      const float before = of[i], step = 1.0f / 128;
      of[i] = before + step;
      const double above = loss();
      of[i] = before - step;
      EXPECT_NEAR(deltas[i], (above - loss()) / (2 * step), 5e-3) << i;
      of[i] = before;
    }
  }
};

}  // namespace velt::test
