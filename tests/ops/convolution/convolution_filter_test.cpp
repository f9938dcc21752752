#include "tests/support/messages.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <velt/convolution.h>
#include <velt/filter.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

VELTNDArrayDescriptor shaped(VELTDataLayout layout, std::vector<size_t> sizes, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data = data;
  d.data_type = VELTDataTypeFloat32;
  return d;
}

std::vector<float> numbers(size_t n, unsigned seed) {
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
        auto change) {
    w = numbers(kernel[0] * kernel[1] * kernel[2] * kernel[3], 1), b = numbers(out[2], 2);
    p.i_desc = shaped(VELTDataLayoutImageCHW, in), p.o_desc = shaped(VELTDataLayoutImageCHW, out);
    p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, kernel, w.data());
    p.bias = shaped(VELTDataLayoutVector, {out[2]}, b.data());
    p.activation.function = VELTActivationFunctionTanh;
    change(p);
    filter_parameters parameters{};
    parameters.flags = VELTFlagsUseClientPtr;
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
  void expect_slopes(std::vector<float>& of, const std::vector<float>& slopes) {
    for (size_t i = 0; i < of.size(); i += std::max<size_t>(1, of.size() / 40)) {
      const float before = of[i], step = 1.0f / 128;
      of[i] = before + step;
      const double above = loss();
      of[i] = before - step;
      EXPECT_NEAR(slopes[i], (above - loss()) / (2 * step), 5e-3) << i;
      of[i] = before;
    }
  }
};

TEST(ConvolutionFilter, GradientsEqualDifferences) {
  const auto nothing = [](conv_layer_parameters&) {};
  std::vector<Layer> layers;
  layers.emplace_back(std::vector<size_t>{7, 6, 3}, std::vector<size_t>{3, 3, 3, 4}, std::vector<size_t>{5, 4, 4},
                      VELTFilterCreateLayerConvolution, nothing);
  layers.emplace_back(std::vector<size_t>{8, 7, 4}, std::vector<size_t>{3, 2, 2, 6}, std::vector<size_t>{4, 4, 6},
                      VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
                        p.groups = 2, p.x_stride = p.y_stride = 2, p.x_padding = 1, p.pad[0] = 0, p.y_padding = 1;
                      });
  layers.emplace_back(std::vector<size_t>{9, 1, 2}, std::vector<size_t>{3, 1, 2, 3}, std::vector<size_t>{7, 1, 3},
                      VELTFilterCreateLayerConvolution,
                      [](conv_layer_parameters& p) { p.x_dilation = 2, p.pad[0] = 2; });
  layers.emplace_back(std::vector<size_t>{5, 5, 3}, std::vector<size_t>{3, 3, 3, 2}, std::vector<size_t>{5, 5, 6},
                      VELTFilterCreateLayerDepthwiseConvolution,
                      [](conv_layer_parameters& p) { p.x_padding = p.y_padding = 1; });
  for (const VELTDataLayout order : {0x40000, 0x40001, 0x40002, 0x40003})
    layers.emplace_back(std::vector<size_t>{3, 4, 2},
                        order < 0x40002 ? std::vector<size_t>{3, 2, 2, 3} : std::vector<size_t>{3, 2, 3, 2},
                        std::vector<size_t>{5, 6, 3}, VELTFilterCreateLayerTransposedConvolution,
                        [&](conv_layer_parameters& p) {
                          p.w_desc.layout = order, p.x_stride = 2, p.pad[0] = p.pad[1] = 1, p.y_dilation = 2;
                        });
  for (Layer& layer : layers) {
    ASSERT_TRUE(layer.filter);
    std::vector<float> y = layer.run(), dx(layer.x.size(), 1), dw(layer.w.size()), db(layer.b.size());
    VELTNDArrayDescriptor to_x = layer.p.i_desc, to_w = layer.p.w_desc, to_b = layer.p.bias, from_y = layer.p.o_desc;
    to_x.data = dx.data(), to_w.data = dw.data(), to_b.data = db.data(), from_y.data = layer.factors.data();
    to_x.flags = VELTNDArrayFlagBackpropAccumulate;
    const size_t in = Layer::size(layer.p.i_desc), out = Layer::size(layer.p.o_desc);
    ASSERT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.images, layer.x.data(), in, &to_x, in, y.data(),
                                           out, &from_y, out, &to_w, &to_b),
              0);
    for (float& each : dx) each -= 1;
    layer.expect_slopes(layer.x, dx);
    layer.expect_slopes(layer.w, dw);
    layer.expect_slopes(layer.b, db);
  }
}

TEST(ConvolutionFilter, KernelsOfAChannelStandSideBySide) {
  std::vector<float> w = {1, 10, 100, 2, 20, 200}, x = {1, 2, 3}, y(6);
  conv_layer_parameters p{};
  p.i_desc = shaped(VELTDataLayoutImageCHW, {1, 1, 3}), p.o_desc = shaped(VELTDataLayoutImageCHW, {1, 1, 6});
  p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 3, 2}, w.data());
  const Filter filter(VELTFilterCreateLayerDepthwiseConvolution(&p, nullptr));
  w.assign(6, 0);                                            // the layer has its own
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2, 20, 40, 300, 600}));
}

TEST(ConvolutionFilter, RefusesWhatDoesNotFit) {
  std::vector<float> w(4 * 4 * 9);
  conv_layer_parameters good{};
  good.i_desc = shaped(VELTDataLayoutImageCHW, {8, 8, 4}), good.o_desc = shaped(VELTDataLayoutImageCHW, {6, 6, 4});
  good.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {3, 3, 4, 4}, w.data());
  using layer = conv_layer_parameters;
  const std::pair<void (*)(layer&), const char*> cases[] = {
      {[](layer& p) { p.groups = 3; }, "input channels must be divisible by groups"},
      {[](layer& p) { p.o_desc.size[0] = 7; }, "failed to create forward convolution filter"},
      {[](layer& p) { p.x_padding = ~uint64_t{0}; }, "failed to create forward convolution filter"},
      {[](layer& p) { p.w_desc.size[2] = 2; }, "failed to create forward convolution filter"},
      {[](layer& p) { p.i_desc.data_type = VELTDataTypeInt8; }, "failed to create forward convolution filter"}};
  for (const auto& [change, says] : cases) {
    layer p = good;
    change(p);
    LogCapture log;
    EXPECT_FALSE(VELTFilterCreateLayerConvolution(&p, nullptr)) << says;
    EXPECT_THAT(log.take(), testing::HasSubstr(says));
  }
}

}  // namespace
}  // namespace velt::test
