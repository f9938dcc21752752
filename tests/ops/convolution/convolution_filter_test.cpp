#include "foundation/memory.h"
#include "tests/ops/convolution/layer.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

namespace velt::test {
namespace {

TEST(ConvolutionFilter, MayLeaveTheLastOutputsOut) {
  const auto one = [](std::vector<size_t> out) {
    return Layer({8, 9, 2}, {3, 3, 2, 9}, std::move(out), VELTFilterCreateLayerConvolution,
                 [](conv_layer_parameters& p) { p.x_padding = 1; });
  };
  Layer whole = one({8, 7, 9}), part = one({5, 2, 9});
  ASSERT_TRUE(whole.filter && part.filter);
  const std::vector<float> all = whole.run(), some = part.run();
  for (size_t i = 0; i < some.size(); ++i) ASSERT_NEAR(some[i], all[i / 10 * 56 + i / 5 % 2 * 8 + i % 5], 1e-5) << i;
  std::vector<float> dx(part.x.size());
  VELTNDArrayDescriptor to_x = part.p.i_desc, from_y = part.p.o_desc;
  to_x.data = dx.data(), from_y.data = part.factors.data();
  ASSERT_EQ(VELTFilterApplyBackwardBatch(part.filter.get(), 2, nullptr, 0, &to_x, 144, some.data(), 90, &from_y, 90,
                                         nullptr, nullptr),
            0);
  part.expect_gradient(part.x, dx);
}

TEST(ConvolutionFilter, KernelsOfAChannelStandSideBySide) {
  std::vector<float> w = {1, 10, 100, 2, 20, 200}, x = {1, 2, 3}, y(6), b(6, 0.5f);
  conv_layer_parameters p{};
  p.i_desc = shaped(VELTDataLayoutImageCHW, {1, 1, 3}), p.o_desc = shaped(VELTDataLayoutImageCHW, {1, 1, 6});
  p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 3, 2}, w.data());
  const Filter filter(VELTFilterCreateLayerDepthwiseConvolution(&p, nullptr));
  w.assign(6, 0);                                            // the layer has its own
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2, 20, 40, 300, 600}));

  w = {1, 10, 100, 2, 20, 200};
  p.bias = shaped(VELTDataLayoutVector, {6}, b.data());
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;                  // of the weights alone
  const Filter biased(VELTFilterCreateLayerDepthwiseConvolution(&p, &parameters));
  b.assign(6, 9), w[0] = 3;
  ASSERT_EQ(VELTFilterApply(biased.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{3.5f, 2.5f, 20.5f, 40.5f, 300.5f, 600.5f}));
  VELTNDArrayDescriptor deltas = p.o_desc;
  deltas.data = y.data();
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(biased.get(), 1, x.data(), 3, nullptr, 0, y.data(), 6, &deltas, 6, &p.w_desc,
                                         nullptr),
            -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Invalid filter"));
}

// Many kernels for each channel are computed as panels, which a layer has no memory for where it reads the caller's.
TEST(ConvolutionFilter, ManyKernelsOfAChannelStayWithTheCaller) {
  constexpr size_t channels = 2, kernels = 32;
  std::vector<float> w(channels * kernels), x = {1, 2, 3, 4}, y(2 * w.size()), b(w.size(), 0.5f);
  for (size_t i = 0; i < w.size(); ++i) w[i] = static_cast<float>(i);
  conv_layer_parameters p{};
  p.i_desc = shaped(VELTDataLayoutImageCHW, {2, 1, channels});
  p.o_desc = shaped(VELTDataLayoutImageCHW, {2, 1, w.size()});
  p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, channels, kernels}, w.data());
  p.bias = shaped(VELTDataLayoutVector, {w.size()}, b.data());
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;
  const Filter filter(VELTFilterCreateLayerDepthwiseConvolution(&p, &parameters));
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  for (size_t i = 0; i < y.size(); ++i) {
    const size_t channel = i / 2 / kernels, kernel = i / 2 % kernels;
    EXPECT_EQ(y[i], x[channel * 2 + i % 2] * w[kernel * channels + channel] + 0.5f) << i;
  }
}

// Beside the padding of either axis, explicit pads don't count.
TEST(ConvolutionFilter, PaddingReplacesExplicitPads) {
  for (const bool is_transposed : {false, true}) {
    std::vector<float> results[2];
    for (const size_t above : {0, 1}) {
      const Layer layer({5, 4, 1}, {3, 3, 1, 1}, {5, is_transposed ? size_t{6} : 2, 1},
                        is_transposed ? VELTFilterCreateLayerTransposedConvolution
                                      : VELTFilterCreateLayerDepthwiseConvolution,
                        [&](conv_layer_parameters& p) { p.x_padding = 1, p.pad[2] = p.pad[3] = above; });
      ASSERT_TRUE(layer.filter);
      results[above] = layer.run();
    }
    EXPECT_EQ(results[0], results[1]) << is_transposed;
  }
}

// Each engine answers in its own order, whether it packs the weights once or at every call.
TEST(ConvolutionFilter, AddsInTheOrderOfItsEngine) {
  struct kind {
    std::vector<size_t> in, kernel, out;
    size_t groups, threads;
    float (*sum)(const float* x, const float* w, float b, size_t k, size_t y, size_t x0);
  };
  const kind kinds[] = {
      // Usual layers, stride 1: 18 columns, 20 channels. What is left over by 16 adds by channel.
      {{20, 9, 3}, {3, 3, 3, 20}, {18, 7, 20}, 1, 0,
       [](const float* x, const float* w, float b, size_t k, size_t y, size_t x0) {
         const bool by_channel = x0 < 2 && (y < 1 || k < 4);
         float sum = 0;
         for (size_t i = 0; i < 27; ++i) {
           const size_t c = by_channel ? i / 9 : i / 3 % 3, ky = by_channel ? i / 3 % 3 : i / 9, kx = i % 3;
           sum += x[(c * 9 + y + ky) * 20 + x0 + kx] * w[((k * 3 + c) * 3 + ky) * 3 + kx];
         }
         return sum + b;
       }},
      // Groups: kernel rows, columns, channels.
      {{10, 5, 8}, {3, 3, 4, 6}, {8, 3, 6}, 2, 0,
       [](const float* x, const float* w, float b, size_t k, size_t y, size_t x0) {
         float sum = 0;
         for (size_t i = 0; i < 36; ++i) {
           const size_t c = i % 4, ky = i / 12, kx = i / 4 % 3;
           sum += x[((k / 3 * 4 + c) * 5 + y + ky) * 10 + x0 + kx] * w[((k * 4 + c) * 3 + ky) * 3 + kx];
         }
         return sum + b;
       }},
      // A thread of its own, points, short rows, 16 outputs in each group: from the bias on.
      {{8, 1, 10}, {1, 1, 5, 32}, {8, 1, 32}, 2, 1,
       [](const float* x, const float* w, float b, size_t k, size_t, size_t x0) {
         for (size_t c = 0; c < 5; ++c) b += x[(k / 16 * 5 + c) * 8 + x0] * w[k * 5 + c];
         return b;
       }}};
  for (const kind& k : kinds)
    for (const VELTFlags flags : {VELTFlags{0}, VELTFlags{VELTFlagsUseClientPtr}}) {
      if (flags && k.threads) continue;
      Layer layer(k.in, k.kernel, k.out, VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
        p.groups = k.groups;
        p.activation = {};
      });
      filter_parameters parameters{};
      parameters.flags = flags;
      parameters.thread_count = k.threads;
      layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
      ASSERT_TRUE(layer.filter);
      const std::vector<float> y = layer.run();
      const size_t plane = k.out[0] * k.out[1];
      for (size_t i = 0; i < y.size() / layer.images; ++i)
        ASSERT_EQ(y[i], k.sum(layer.x.data(), layer.w.data(), layer.b[i / plane], i / plane, i % plane / k.out[0],
                              i % k.out[0]))
            << k.groups << " groups, result " << i;
    }
}

// Weights in panels of 32 output channels answer as the same ones in plain order.
TEST(ConvolutionFilter, TakesPackedWeights) {
  for (const size_t outputs : {1, 5, 40})
    for (const VELTFlags flags : {VELTFlags{0}, VELTFlags{VELTFlagsUseClientPtr}}) {
      Layer layer({9, 7, 3}, {3, 2, 3, outputs}, {7, 6, outputs}, VELTFilterCreateLayerConvolution,
                  [](conv_layer_parameters& p) { p.activation = {}; });
      ASSERT_TRUE(layer.filter);
      const std::vector<float> expected = layer.run();
      std::vector<float> panels((outputs + 31) / 32 * 32 * 18);
      for (size_t o = 0; o < outputs; ++o)
        for (size_t i = 0; i < 18; ++i)
          panels[outputs == 1 ? i : (o / 32 * 18 + i) * 32 + o % 32] = layer.w[o * 18 + i];
      layer.p.w_desc.layout = 0x40010;
      layer.p.w_desc.data = panels.data();
      filter_parameters parameters{};
      parameters.flags = flags;
      layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
      ASSERT_TRUE(layer.filter) << outputs;
      const std::vector<float> y = layer.run();
      for (size_t i = 0; i < y.size(); ++i) ASSERT_NEAR(y[i], expected[i], 1e-5) << outputs << " " << i;
    }
}

// Also where more products are added than a float has bits for: there the last byte of the sum is asked for. Large
// images are summed in pieces, and large windows, too.
TEST(ConvolutionFilter, SumsBytesExactly) {
  struct row {
    int width, height, channels, window;
    VELTDataType out;
    std::array<int32_t, 3> integers;
    int (*result)(int sum);
  };
  constexpr auto last_byte = [](int sum) { return int{static_cast<int8_t>(sum)}; };
  const row rows[] = {
      {6, 5, 2, 3, VELTDataTypeUInt8, {3, 5, 12}, [](int sum) { return std::min((sum * 3 + 5) >> 12, 255); }},
      {6, 5, 61, 3, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte},
      {9, 30, 1, 17, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte},
      {1100, 1000, 1, 1, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte}};
  for (const auto& [width, height, channels, window, out, integers, result] : rows) {
    const auto u = [](int n) { return static_cast<size_t>(n); };
    std::vector<uint8_t> x(u(width * height * channels)), w(u(window * window * channels)), y(u(width * height));
    for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<uint8_t>(255 - i % 5);
    for (size_t i = 0; i < w.size(); ++i) w[i] = static_cast<uint8_t>(255 - i % 7);
    conv_layer_parameters p{};
    p.i_desc = shaped(VELTDataLayoutImageCHW, {u(width), u(height), u(channels)});
    p.o_desc = shaped(VELTDataLayoutImageCHW, {u(width), u(height), 1});
    p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {u(window), u(window), u(channels), 1}, w.data());
    p.i_desc.data_type = p.w_desc.data_type = VELTDataTypeUInt8, p.o_desc.data_type = out;
    p.x_padding = p.y_padding = u(window / 2);
    p.activation.function = VELTActivationFunctionIntegerLinearSaturate;
    std::ranges::copy(integers, p.activation.integer_parameters);
    const Filter filter(VELTFilterCreateLayerConvolution(&p, nullptr));
    ASSERT_TRUE(filter);
    ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
    for (int oy = 0; oy < height; ++oy)
      for (int ox = 0; ox < width; ++ox) {
        int sum = 0;
        for (int c = 0; c < channels; ++c)
          for (int ky = 0; ky < window; ++ky)
            for (int kx = 0; kx < window; ++kx)
              if (const int iy = oy + ky - window / 2, ix = ox + kx - window / 2;
                  iy >= 0 && iy < height && ix >= 0 && ix < width)
                sum += x[u((c * height + iy) * width + ix)] * w[u((c * window + ky) * window + kx)];
        ASSERT_EQ(y[u(oy * width + ox)], static_cast<uint8_t>(result(sum))) << oy << " " << ox;
      }
  }
}

// Without an image there is only padding, and results are their bias.
TEST(ConvolutionFilter, WindowsMaySeeNothing) {
  struct shape { size_t in, kernel, inputs, outputs, groups, step; };
  for (const shape& s : {shape{0, 3, 3, 20, 1, 1}, {0, 3, 64, 64, 1, 1}, {0, 3, 1, 1, 1, 1}, {0, 1, 8, 9, 1, 2},
                         {0, 3, 8, 16, 2, 1}, {5, 3, 8, 16, 2, 1}, {5, 5, 4, 4, 4, 2}}) {
    const size_t out = (s.in + 30 - s.kernel) / s.step + 1;
    Layer layer({s.in, s.in, s.inputs}, {s.kernel, s.kernel, s.inputs / s.groups, s.outputs}, {out, out, s.outputs},
                VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                  p.activation = {};
                  p.x_padding = p.y_padding = 15, p.x_stride = p.y_stride = s.step, p.groups = s.groups;
                });
    ASSERT_TRUE(layer.filter) << s.inputs;
    std::vector<float> y(layer.factors.size());
    ASSERT_EQ(VELTFilterApplyBatch(layer.filter.get(), 2, nullptr, 0, y.data(), y.size() / 2), 0) << s.inputs;
    for (size_t i = 0; i < y.size(); ++i) ASSERT_EQ(y[i], layer.b[i / out / out % s.outputs]) << s.inputs << " " << i;
  }
}

// With little memory, weights are read for every call: from the caller, who has to know of it in plain layers.
TEST(ConvolutionFilter, KeepsNoWeightsWhereMemoryIsShort) {
  filter_parameters parameters{};
  parameters.flags = 1u << 18;
  for (const size_t groups : {1, 2}) {
    Layer layer({4, 4, 4}, {3, 3, 4 / groups, 6}, {2, 2, 6}, VELTFilterCreateLayerConvolution,
                [&](conv_layer_parameters& p) { p.groups = groups; });
    LogCapture log;
    layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
    ASSERT_EQ(layer.filter != nullptr, groups == 2);
    if (groups == 1) {
      EXPECT_THAT(log.take(), testing::HasSubstr("Client needs to support weights ptr with low_mem"));
      continue;
    }
    std::ranges::fill(layer.w, 0.0f);
    std::vector<float> y = layer.run();
    EXPECT_FLOAT_EQ(y[0], std::tanh(layer.b[0]));
    EXPECT_EQ(VELTFilterApply(layer.filter.get(), nullptr, y.data()), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("NULL input pointer is only allowed with padding"));
  }
}

TEST(ConvolutionFilter, ComputesNothingWhereMemoryIsMeasured) {
  Layer layer({4, 4, 4}, {3, 3, 4, 6}, {2, 2, 6}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  prealloc_arena arena{};
  kept_filter_parameters parameters{};
  parameters.flags = VELTFlagsPreallocatedMemory;
  parameters.memory_count = 1;
  parameters.memory = &arena;
  layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
  ASSERT_TRUE(layer.filter);
  arena.measure_only = true;
  EXPECT_EQ(layer.run(), std::vector<float>(layer.factors.size()));
  EXPECT_FALSE(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
}

// Bytes that stand for scaled numbers, between floats.
TEST(ConvolutionFilter, ReadsAndWritesScaledIntegers) {
  std::vector<int8_t> x = {-4, 6, 100};
  std::vector<float> w = {0.5f, 2};
  std::vector<int32_t> y(4);
  conv_layer_parameters p{};
  p.i_desc = shaped(VELTDataLayoutImageCHW, {3, 1, 1}), p.o_desc = shaped(VELTDataLayoutImageCHW, {2, 1, 2});
  p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {2, 1, 1, 2}, nullptr);
  w = {0.5f, 2, 1, 0};
  p.w_desc.data = w.data();
  p.i_desc.data_type = VELTDataTypeInt8, p.o_desc.data_type = VELTDataTypeInt32;
  p.i_desc.data_scale = 0.5f, p.i_desc.data_bias = 1;
  const Filter filter(VELTFilterCreateLayerConvolution(&p, nullptr));
  ASSERT_TRUE(filter);
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<int32_t>{8, 104, -1, 4}));       // of -1, 4, 51: 7.5 and 104, to even

  // From bytes to bytes, too.
  int8_t eight = 8, three = 3, result = 0;
  p.i_desc = shaped(VELTDataLayoutImageCHW, {1, 1, 1}), p.o_desc = p.i_desc;
  p.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 1, 1}, &three);
  p.i_desc.data_type = p.o_desc.data_type = p.w_desc.data_type = VELTDataTypeInt8;
  p.i_desc.data_scale = 0.5f;
  const Filter bytes(VELTFilterCreateLayerConvolution(&p, nullptr));
  ASSERT_TRUE(bytes);
  ASSERT_EQ(VELTFilterApply(bytes.get(), &eight, &result), 0);
  EXPECT_EQ(result, 12);
}

// Whole planes, also those that several threads have computed.
TEST(ConvolutionFilter, SoftmaxTakesThePlaneOfAChannel) {
  for (const bool transposed : {false, true}) {
    Layer layer({40, 40, 9}, {1, 1, 9, 9}, {40, 40, 9},
                transposed ? VELTFilterCreateLayerTransposedConvolution : VELTFilterCreateLayerConvolution,
                [](conv_layer_parameters& p) { p.activation.function = VELTActivationFunctionSoftmax; });
    ASSERT_TRUE(layer.filter);
    const std::vector<float> y = layer.run();
    for (size_t first = 0; first < y.size(); first += 1600)
      EXPECT_NEAR(std::accumulate(y.begin() + ptrdiff_t(first), y.begin() + ptrdiff_t(first) + 1600, 0.0), 1, 1e-4);
  }
  // Results may lie apart.
  Layer apart({2, 1, 1}, {1, 1, 1, 1}, {2, 1, 1}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
    p.activation.function = VELTActivationFunctionSoftmax;
    p.o_desc.stride[0] = 2, p.o_desc.stride[1] = p.o_desc.stride[2] = 4;
  });
  const float same[] = {1, 1};
  std::vector<float> y(4, 9);
  ASSERT_EQ(VELTFilterApply(apart.filter.get(), same, y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{0.5f, 9, 0.5f, 9}));
}

// A kernel that covers its image is a fully connected layer, whose softmax takes all channels.
TEST(ConvolutionFilter, SoftmaxOverChannelsHasItsGradient) {
  Layer layer({2, 2, 3}, {2, 2, 3, 4}, {1, 1, 4}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.activation.function = VELTActivationFunctionSoftmax; });
  std::vector<float> y = layer.run(), x_delta(layer.x.size());
  const VELTNDArrayDescriptor to = shaped(VELTDataLayoutImageCHW, {2, 2, 3}, x_delta.data()),
                              from = shaped(VELTDataLayoutImageCHW, {1, 1, 4}, layer.factors.data());
  ASSERT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.images, layer.x.data(), 12, &to, 12, y.data(), 4,
                                         &from, 4, nullptr, nullptr),
            0);
  layer.expect_gradient(layer.x, x_delta);
}

// Also where a kernel covers its image and the layer is a fully connected one.
TEST(ConvolutionFilter, AllChannelsHaveOneSlope) {
  for (const size_t side : {1, 2}) {
    const auto results = [&](VELTActivation activation) {
      return Layer({2, 2, 3}, {side, side, 3, 4}, {3 - side, 3 - side, 4}, VELTFilterCreateLayerConvolution,
                   [&](conv_layer_parameters& p) { p.activation = activation; }).run();
    };
    std::vector<float> expected = results({});
    for (float& y : expected) y = y < 0 ? y / 2 : y;
    EXPECT_EQ(results({VELTActivationFunctionPReLUPerChannel, 0.5f, 0, {}}), expected) << side;
  }
}

// Kernels of single threads begin their sums with the bias: beside a large one nothing else counts.
TEST(ConvolutionFilter, SoftmaxSeesTheBiasInWhichSumsBegin) {
  Layer layer({360, 1, 1}, {80, 1, 1, 4}, {8, 1, 4}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
    p.x_stride = 40, p.activation.function = VELTActivationFunctionSoftmax;
  }, 1);
  ASSERT_TRUE(layer.filter);
  std::ranges::fill(layer.b, 1e12f);
  EXPECT_EQ(layer.run(), std::vector<float>(layer.factors.size(), 0.125f));
}

TEST(ConvolutionFilter, TakesDescriptionsOfTheFirstGeneration) {
  const float w[] = {1, 10, 100, 1000}, b[] = {0.5f};
  const std::vector<float> x = {1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0};       // rows lie apart
  std::vector<float> y(4);
  const image_stack_descriptor in{3, 3, 1, 4, 12, VELTDataTypeFloat32, 1, 0},
      out{2, 2, 1, 2, 4, VELTDataTypeFloat32, 1, 0};
  legacy_convolution_parameters layer{1, 1, 0, 0, 2, 2, 1, 1, {w, VELTDataTypeFloat32, 1, 0, nullptr},
                                      {b, VELTDataTypeFloat32, 1, 0, nullptr}, {}};
  const Filter filter(VELTFilterCreateConvolutionLayer(&in, &out, &layer, nullptr));
  ASSERT_TRUE(filter);
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{5421.5f, 6532.5f, 8754.5f, 9865.5f}));
  EXPECT_FALSE(VELTFilterCreateConvolutionLayer(&in, &out, nullptr, nullptr));
}

TEST(ConvolutionFilter, RefusesWhatDoesNotFit) {
  std::vector<float> w(4 * 4 * 9);
  conv_layer_parameters good{};
  good.i_desc = shaped(VELTDataLayoutImageCHW, {8, 8, 4}), good.o_desc = shaped(VELTDataLayoutImageCHW, {6, 6, 4});
  good.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {3, 3, 4, 4}, w.data());
  using layer = conv_layer_parameters;
  convolution_creator *const plain = VELTFilterCreateLayerConvolution,
                      *const depthwise = VELTFilterCreateLayerDepthwiseConvolution,
                      *const transposed = VELTFilterCreateLayerTransposedConvolution;
  const struct {
    convolution_creator* create;
    void (*change)(layer&);
    const char* says;
  } cases[] = {
      {plain, [](layer& p) { p.groups = 3; }, "input channels must be divisible by groups"},
      {plain, [](layer& p) { p.groups = 2, p.w_desc.layout = 0x40001; }, "grouped convolution weight layout must be"},
      {plain, [](layer& p) { p.w_desc.layout = 0x40001; }, "unsupported weight format"},
      {plain, [](layer& p) { p.w_desc.size[2] = 2; }, "incompatible numbers of channels"},
      {plain, [](layer& p) { p.i_desc.layout = 0x30001; }, "input must be a 3D array"},
      {plain, [](layer& p) { p.o_desc.stride[1] = 5; }, "output descriptor is illegal"},
      {plain, [](layer& p) { p.w_desc.data = nullptr; }, "weights descriptor is illegal"},
      {plain, [](layer& p) { p.o_desc.size[0] = 7; }, "output(7 x 6 x 4) is larger than input(8 x 8 x 4)"},
      {plain, [](layer& p) { p.x_padding = ~uint64_t{0}; }, "wraparound input (8 x 8), output (6 x 6)"},
      {plain, [](layer& p) { p.i_desc.data_type = 0; }, "input data type is not supported"},
      {plain, [](layer& p) { p.w_desc.layout = 0x40010, p.w_desc.data_type = VELTDataTypeBFloat16; },
       "failed to create packed weights convolution"},
      {depthwise, [](layer&) {}, "VELT Create Depthwise Convolution: incompatible numbers of channels"},
      {depthwise, [](layer& p) { p.w_desc.size[3] = 1, p.o_desc.data_type = VELTDataTypeInt8; },
       "only float32 is supported"},
      {depthwise, [](layer& p) { p.w_desc.size[3] = 1, p.pad[0] = 1; }, "left and right pad must match"},
      {transposed, [](layer& p) { p.groups = 3; }, "output channels must divide by groups"},
      {transposed, [](layer& p) { p.w_desc.layout = 0x40010; }, "packed weights aren't supported"},
      {transposed, [](layer& p) { p.i_desc.data_type = VELTDataTypeInt64; }, "input data type isn't supported"},
      {transposed, [](layer&) {}, "failed to create forward path"}};
  for (const auto& [create, change, says] : cases) {
    layer p = good;
    change(p);
    LogCapture log;
    EXPECT_FALSE(create(&p, nullptr)) << says;
    EXPECT_THAT(log.take(), testing::HasSubstr(says));
  }
}

// Images may lie between each other's channels, but not on them.
TEST(ConvolutionFilter, KeepsTheResultsOfABatchApart) {
  const struct {
    convolution_creator* create;
    std::vector<size_t> kernel;
    int answer;
    const char* says;
  } cases[] = {
      {VELTFilterCreateLayerConvolution, {2, 2, 2, 2}, 1, "VELT Convolution Apply: output batch stride doesn't"},
      {VELTFilterCreateLayerConvolution, {2, 2, 1, 2}, -1, "VERSION2: output batch stride doesn't"},
      {VELTFilterCreateLayerDepthwiseConvolution, {2, 2, 2, 1}, 1, "VELT DEPTHWISE CONV: output batch stride doesn't"}};
  for (const auto& [create, kernel, answer, says] : cases) {
    const size_t side = 5 - kernel[0], plane = side * side;
    const Layer layer({4, 4, 2}, kernel, {side, side, 2}, create,
                      [&](conv_layer_parameters& p) { p.groups = 2 / kernel[2], p.o_desc.stride[2] = 2 * plane; });
    ASSERT_TRUE(layer.filter);
    std::vector<float> y(4 * plane, 9), alone(4 * plane);
    const auto run = [&](size_t stride) {
      return VELTFilterApplyBatch(layer.filter.get(), 2, layer.x.data(), 32, y.data(), stride);
    };
    LogCapture log;
    EXPECT_EQ(run(plane - 1), answer);
    EXPECT_THAT(log.take(), testing::HasSubstr(says));
    EXPECT_EQ(y, std::vector<float>(y.size(), 9));
    EXPECT_EQ(run(plane), 0);
    for (const size_t image : {0, 1})
      EXPECT_EQ(VELTFilterApply(layer.filter.get(), &layer.x[image * 32], &alone[image * plane]), 0);
    EXPECT_EQ(y, alone);
  }
  // Inputs don't share their elements either.
  const Layer plain({4, 4, 2}, {2, 2, 2, 2}, {3, 3, 2}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  std::vector<float> results(36);
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBatch(plain.filter.get(), 2, plain.x.data(), 0, results.data(), 18), 1);
  EXPECT_THAT(log.take(), testing::HasSubstr("input batch stride doesn't make sense (0 < 16 x 2)"));
  // Of layers with groups, 0 is the distance of images that follow each other.
  const Layer groups({2, 1, 2}, {1, 1, 1, 2}, {2, 1, 2}, VELTFilterCreateLayerConvolution,
                     [](conv_layer_parameters& p) { p.groups = 2; });
  std::vector<float> y(8);
  ASSERT_EQ(VELTFilterApplyBatch(groups.filter.get(), 2, groups.x.data(), 0, y.data(), 0), 0);
  EXPECT_EQ(y, groups.run());
}

// Seven minutes of sound; nothing is computed here.
TEST(ConvolutionFilter, TakesLongSignals) {
  Layer layer({1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  layer.p.i_desc.size[0] = layer.p.o_desc.size[0] = 20'000'000;
  EXPECT_TRUE(Filter(VELTFilterCreateLayerConvolution(&layer.p, nullptr)));
  LogCapture log;
  layer.p.i_desc.size[1] = layer.p.o_desc.size[1] = layer.p.i_desc.size[0];
  layer.p.i_desc.size[2] = layer.p.w_desc.size[2] = layer.p.i_desc.size[0];
  EXPECT_FALSE(Filter(VELTFilterCreateLayerConvolution(&layer.p, nullptr)));
}

TEST(ConvolutionFilter, RefusesGradientsThatDoNotFit) {
  Layer layer({5, 5, 2}, {3, 3, 2, 3}, {3, 3, 3}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  std::vector<float> y = layer.run(), dw(layer.w.size());
  struct call { VELTNDArrayDescriptor out, weights; const float *x, *y; size_t stride = 50; };
  const std::pair<void (*)(call&), const char*> cases[] = {
      {[](call& c) { c.x = nullptr; }, "invalid argument"},
      {[](call& c) { c.stride = 49; }, "input batch stride doesn't make sense (49 < 25 x 2)"},
      {[](call& c) { c.y = nullptr; }, "VELT Convolution Backward: invalid argument"},
      {[](call& c) { c.weights.flags = VELTNDArrayFlagBackpropAccumulate; }, "has not yet been implemented"},
      {[](call& c) { c.weights.data_type = VELTDataTypeFloat16; }, "data type check failed"},
      {[](call& c) { c.out.data_type = c.weights.data_type = VELTDataTypeFloat16; }, "forward output data type"},
      {[](call& c) { c.weights.size[3] = 4; }, "does not match the layer"},
      {[](call& c) { c.out.stride[1] = 2; }, "out_delta descriptor memory layout is not contiguous"}};
  for (const auto& [change, says] : cases) {
    call c{layer.p.o_desc, layer.p.w_desc, layer.x.data(), y.data()};
    c.out.data = layer.factors.data(), c.weights.data = dw.data();
    change(c);
    LogCapture log;
    EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.images, c.x, c.stride, nullptr, 0, c.y, 27, &c.out,
                                           27, &c.weights, nullptr),
              -1);
    EXPECT_THAT(log.take(), testing::HasSubstr(says));
  }
  EXPECT_EQ(dw, std::vector<float>(dw.size()));
  std::vector<float> dx(100);
  VELTNDArrayDescriptor to_x = layer.p.i_desc, from_y = layer.p.o_desc;
  to_x.data = dx.data(), from_y.data = layer.factors.data();
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), 2, nullptr, 0, &to_x, 25, y.data(), 27, &from_y, 27,
                                         nullptr, nullptr),
            -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("in_delta batch stride doesn't make sense (25 < 25 x 2)"));
  EXPECT_EQ(dx, std::vector<float>(100));
}

}  // namespace
}  // namespace velt::test
