/*
 * Creates convolution layers through the library's filter functions, applies them and checks the
 * results. A test describes a layer by its parameters, directly or with the helper Layer, gets a
 * filter from the plain, depthwise or transposed creator, and runs it forwards or backwards.
 * Expected values come from hand calculation, plain loops or a second layer that must agree. Where
 * a description or a call has to be refused, the test also looks for the message, so its
 * LogCapture must exist before the call that writes it.
 */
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
  const auto make_layer = [](std::vector<size_t> out) {
    return Layer({8, 9, 2}, {3, 3, 2, 9}, std::move(out), VELTFilterCreateLayerConvolution,
                 [](conv_layer_parameters& p) { p.x_padding = 1; });
  };
  // With a padding of 1 on each side, 8 columns give 8 + 2 - 3 + 1 = 8 outputs, and 9 rows without
  // padding give 7. The partial layer asks for 5 and 2 of them, which must be the first ones.
  Layer full = make_layer({8, 7, 9}), partial = make_layer({5, 2, 9});
  ASSERT_TRUE(full.filter && partial.filter);
  const std::vector<float> full_output = full.apply(), partial_output = partial.apply();
  // A plane has 5 * 2 = 10 results in the partial output and 8 * 7 = 56 in the full one. Result 17
  // is plane 1, row 1, column 2, and so number 56 + 8 + 2 = 66 of the full output.
  for (size_t i = 0; i < partial_output.size(); ++i)
    ASSERT_NEAR(partial_output[i], full_output[i / 10 * 56 + i / 5 % 2 * 8 + i % 5], 1e-5) << i;
  std::vector<float> dx(partial.x.size());
  VELTNDArrayDescriptor dx_desc = partial.p.i_desc, dy_desc = partial.p.o_desc;
  dx_desc.data = dx.data(), dy_desc.data = partial.output_weights.data();
  // Only the gradient of the input is asked for: the descriptor of the weights is null, and the
  // call has to work without x. The strides between images are 8 * 9 * 2 = 144 inputs and 5 * 2 *
  // 9 = 90 outputs.
  ASSERT_EQ(VELTFilterApplyBackwardBatch(partial.filter.get(), 2, nullptr, 0, &dx_desc, 144, partial_output.data(), 90,
                                         &dy_desc, 90, nullptr, nullptr),
            0);
  partial.expect_gradient(partial.x, dx);
}

TEST(ConvolutionFilter, KernelsOfAChannelStandSideBySide) {
  // The weights are stored kernel by kernel, {1, 10, 100} and then {2, 20, 200}, with one number
  // for each channel. The outputs are ordered by channel first: the second channel has the value 2
  // and gives 2 * 10 and 2 * 20 next to each other.
  std::vector<float> w = {1, 10, 100, 2, 20, 200}, x = {1, 2, 3}, y(6), b(6, 0.5f);
  conv_layer_parameters p{};
  p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {1, 1, 3}),
  p.o_desc = make_descriptor(VELTDataLayoutImageCHW, {1, 1, 6});
  p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 3, 2}, w.data());
  const Filter filter(VELTFilterCreateLayerDepthwiseConvolution(&p, nullptr));
  w.assign(6, 0);                                            // the layer has its own copy
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2, 20, 40, 300, 600}));

  w = {1, 10, 100, 2, 20, 200};
  p.bias = make_descriptor(VELTDataLayoutVector, {6}, b.data());
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;                  // only the weights are read from the caller's memory
  const Filter biased(VELTFilterCreateLayerDepthwiseConvolution(&p, &parameters));
  // Both arrays change after the filter was created. The first result becomes 3 * 1 + 0.5 with the
  // new weight, while the new bias of 9 must not show up anywhere.
  b.assign(6, 9), w[0] = 3;
  ASSERT_EQ(VELTFilterApply(biased.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{3.5f, 2.5f, 20.5f, 40.5f, 300.5f, 600.5f}));
  VELTNDArrayDescriptor dy_desc = p.o_desc;
  dy_desc.data = y.data();
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(biased.get(), 1, x.data(), 3, nullptr, 0, y.data(), 6, &dy_desc, 6, &p.w_desc,
                                         nullptr),
            -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Invalid filter"));
}

// Many kernels per channel are packed in panels. If a layer reads the caller's weights, it has no memory for panels.
TEST(ConvolutionFilter, ManyKernelsOfAChannelStayWithTheCaller) {
  constexpr size_t channels = 2, kernels = 32;
  std::vector<float> w(channels * kernels), x = {1, 2, 3, 4}, y(2 * w.size()), b(w.size(), 0.5f);
  for (size_t i = 0; i < w.size(); ++i) w[i] = static_cast<float>(i);
  conv_layer_parameters p{};
  p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {2, 1, channels});
  p.o_desc = make_descriptor(VELTDataLayoutImageCHW, {2, 1, w.size()});
  p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, channels, kernels}, w.data());
  p.bias = make_descriptor(VELTDataLayoutVector, {w.size()}, b.data());
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;
  const Filter filter(VELTFilterCreateLayerDepthwiseConvolution(&p, &parameters));
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  // Each output plane has two results, so i / 2 is the output channel. Result 67 belongs to output
  // 33, which is kernel 1 of channel 1: x[3] * w[3] + 0.5 = 4 * 3 + 0.5 = 12.5. All these numbers
  // are exact in a float, so they are compared without a tolerance.
  for (size_t i = 0; i < y.size(); ++i) {
    const size_t channel = i / 2 / kernels, kernel = i / 2 % kernels;
    EXPECT_EQ(y[i], x[channel * 2 + i % 2] * w[kernel * channels + channel] + 0.5f) << i;
  }
}

// Transposed and depthwise layers ignore `pad` if `x_padding` or `y_padding` is set.
TEST(ConvolutionFilter, PaddingReplacesExplicitPads) {
  for (const bool is_transposed : {false, true}) {
    std::vector<float> results[2];
    // The second run sets two of the explicit pads to 1, which would move the windows if they were
    // used. The output has 4 - 3 + 1 = 2 rows, or 4 + 3 - 1 = 6 if transposed, which is the size
    // without vertical padding in both runs.
    for (const size_t vertical_pad : {0, 1}) {
      const Layer layer({5, 4, 1}, {3, 3, 1, 1}, {5, is_transposed ? size_t{6} : 2, 1},
                        is_transposed ? VELTFilterCreateLayerTransposedConvolution
                                      : VELTFilterCreateLayerDepthwiseConvolution,
                        [&](conv_layer_parameters& p) { p.x_padding = 1, p.pad[2] = p.pad[3] = vertical_pad; });
      ASSERT_TRUE(layer.filter);
      results[vertical_pad] = layer.apply();
    }
    EXPECT_EQ(results[0], results[1]) << is_transposed;
  }
}

// Each algorithm has its own order of additions, no matter whether weights are packed once or for each call.
TEST(ConvolutionFilter, AddsInTheOrderOfItsEngine) {
  struct engine_case {
    std::vector<size_t> in, kernel, out;
    size_t groups, threads;
    // Computes the result of output channel k at row y and column x0 in the order that the layer
    // has to follow. Sums of floats depend on that order in their last bits, which is why the
    // comparison below is exact.
    float (*sum)(const float* x, const float* w, float b, size_t k, size_t y, size_t x0);
  };
  const engine_case cases[] = {
      // Ordinary layers with stride 1: 18 columns, 20 channels. Beyond a multiple of 16, the channels are the outermost
      // loop.
      {{20, 9, 3}, {3, 3, 3, 20}, {18, 7, 20}, 1, 0,
       [](const float* x, const float* w, float b, size_t k, size_t y, size_t x0) {
         // For columns 0 and 1, in row 0 or in outputs 0 to 3, i runs through channels, then
         // kernel rows, then kernel columns. All other results take kernel rows first and channels
         // second.
         const bool by_channel = x0 < 2 && (y < 1 || k < 4);
         float sum = 0;
         for (size_t i = 0; i < 27; ++i) {
           const size_t c = by_channel ? i / 9 : i / 3 % 3, ky = by_channel ? i / 3 % 3 : i / 9, kx = i % 3;
           sum += x[(c * 9 + y + ky) * 20 + x0 + kx] * w[((k * 3 + c) * 3 + ky) * 3 + kx];
         }
         return sum + b;
       }},
      // Groups: the loops are kernel rows, kernel columns, channels.
      {{10, 5, 8}, {3, 3, 4, 6}, {8, 3, 6}, 2, 0,
       [](const float* x, const float* w, float b, size_t k, size_t y, size_t x0) {
         float sum = 0;
         for (size_t i = 0; i < 36; ++i) {
           // Output k belongs to group k / 3, whose four input channels start at k / 3 * 4: output
           // 4 reads channels 4 to 7. The weights count channels within the group, so c is used
           // there without this offset.
           const size_t c = i % 4, ky = i / 12, kx = i / 4 % 3;
           sum += x[((k / 3 * 4 + c) * 5 + y + ky) * 10 + x0 + kx] * w[((k * 4 + c) * 3 + ky) * 3 + kx];
         }
         return sum + b;
       }},
      // A single thread, pointwise, short rows, 16 outputs per group: sums begin with the bias.
      {{8, 1, 10}, {1, 1, 5, 32}, {8, 1, 32}, 2, 1,
       [](const float* x, const float* w, float b, size_t k, size_t, size_t x0) {
         for (size_t c = 0; c < 5; ++c) b += x[(k / 16 * 5 + c) * 8 + x0] * w[k * 5 + c];
         return b;
       }}};
  for (const engine_case& c : cases)
    for (const VELTFlags flags : {VELTFlags{0}, VELTFlags{VELTFlagsUseClientPtr}}) {
      if (flags && c.threads) continue;
      Layer layer(c.in, c.kernel, c.out, VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
        p.groups = c.groups;
        p.activation = {};
      });
      filter_parameters parameters{};
      parameters.flags = flags;
      parameters.thread_count = c.threads;
      // Layer has already created a filter of its own, which is replaced by one with the flags and
      // the thread count of this case. The activation was cleared above so that the results are
      // the bare sums.
      layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
      ASSERT_TRUE(layer.filter);
      const std::vector<float> y = layer.apply();
      const size_t plane = c.out[0] * c.out[1];
      // Only the first image is compared, so i / plane is the output channel itself and picks the
      // bias too.
      for (size_t i = 0; i < y.size() / layer.image_count; ++i)
        ASSERT_EQ(y[i], c.sum(layer.x.data(), layer.w.data(), layer.b[i / plane], i / plane, i % plane / c.out[0],
                              i % c.out[0]))
            << c.groups << " groups, result " << i;
    }
}

// Weights in panels of 32 output channels give the same results as unpacked weights.
TEST(ConvolutionFilter, TakesPackedWeights) {
  for (const size_t outputs : {1, 5, 40})
    for (const VELTFlags flags : {VELTFlags{0}, VELTFlags{VELTFlagsUseClientPtr}}) {
      Layer layer({9, 7, 3}, {3, 2, 3, outputs}, {7, 6, outputs}, VELTFilterCreateLayerConvolution,
                  [](conv_layer_parameters& p) { p.activation = {}; });
      ASSERT_TRUE(layer.filter);
      const std::vector<float> expected = layer.apply();
      // Outputs are rounded up to whole panels: 40 outputs take two panels of 32 * 18 numbers, and
      // the places of the 24 absent outputs stay zero. Within a panel, the numbers of 32 outputs
      // for the same weight are neighbours, so weight 2 of output 33 is at (18 + 2) * 32 + 1 =
      // 641. The weights of a single output are stored in plain order instead, at the start of the
      // buffer.
      std::vector<float> panels((outputs + 31) / 32 * 32 * 18);
      for (size_t o = 0; o < outputs; ++o)
        for (size_t i = 0; i < 18; ++i)
          panels[outputs == 1 ? i : (o / 32 * 18 + i) * 32 + o % 32] = layer.w[o * 18 + i];
      // Only the layout and the pointer change; the sizes in the descriptor still count the real
      // outputs.
      layer.p.w_desc.layout = 0x40010;
      layer.p.w_desc.data = panels.data();
      filter_parameters parameters{};
      parameters.flags = flags;
      layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
      ASSERT_TRUE(layer.filter) << outputs;
      const std::vector<float> y = layer.apply();
      for (size_t i = 0; i < y.size(); ++i) ASSERT_NEAR(y[i], expected[i], 1e-5) << outputs << " " << i;
    }
}

// Sums are exact even if they don't fit into the mantissa of a float, which is tested by their last byte. Large images
// and large windows are summed in parts.
TEST(ConvolutionFilter, SumsBytesExactly) {
  struct integer_case {
    int width, height, channels, window;
    VELTDataType out_type;
    std::array<int32_t, 3> activation_parameters;
    int (*requantize)(int sum);
  };
  // In 32-bit arithmetic, a factor of 2^24 moves the last byte of the sum to the top, and the
  // shift by 24 brings it back with its sign: a sum of 200 gives -56. So an error of 1 in a large
  // sum changes the result.
  constexpr auto last_byte = [](int sum) { return int{static_cast<int8_t>(sum)}; };
  // In the second case, a window has 3 * 3 * 61 = 549 products of up to 255 * 255, about 35.7
  // million in all, while a float holds every integer only up to 2^24, about 16.8 million. The
  // first case scales the sum instead, to (sum * 3 + 5) >> 12 and at most 255.
  const integer_case cases[] = {
      {6, 5, 2, 3, VELTDataTypeUInt8, {3, 5, 12}, [](int sum) { return std::min((sum * 3 + 5) >> 12, 255); }},
      {6, 5, 61, 3, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte},
      {9, 30, 1, 17, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte},
      {1100, 1000, 1, 1, VELTDataTypeInt8, {1 << 24, 0, 24}, last_byte}};
  for (const auto& [width, height, channels, window, out_type, activation_parameters, requantize] : cases) {
    const auto to_size = [](int n) { return static_cast<size_t>(n); };
    std::vector<uint8_t> x(to_size(width * height * channels)), w(to_size(window * window * channels)),
        y(to_size(width * height));
    for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<uint8_t>(255 - i % 5);
    for (size_t i = 0; i < w.size(); ++i) w[i] = static_cast<uint8_t>(255 - i % 7);
    conv_layer_parameters p{};
    p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {to_size(width), to_size(height), to_size(channels)});
    p.o_desc = make_descriptor(VELTDataLayoutImageCHW, {to_size(width), to_size(height), 1});
    p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW,
                               {to_size(window), to_size(window), to_size(channels), 1}, w.data());
    p.i_desc.data_type = p.w_desc.data_type = VELTDataTypeUInt8, p.o_desc.data_type = out_type;
    // All windows have an odd size, so half a window of padding on each side gives the output the
    // size of the image.
    p.x_padding = p.y_padding = to_size(window / 2);
    p.activation.function = VELTActivationFunctionIntegerLinearSaturate;
    std::ranges::copy(activation_parameters, p.activation.integer_parameters);
    const Filter filter(VELTFilterCreateLayerConvolution(&p, nullptr));
    ASSERT_TRUE(filter);
    ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
    for (int oy = 0; oy < height; ++oy)
      for (int ox = 0; ox < width; ++ox) {
        // The reference leaves out positions beyond the image, which is the same as padding with
        // zeros.
        int sum = 0;
        for (int c = 0; c < channels; ++c)
          for (int ky = 0; ky < window; ++ky)
            for (int kx = 0; kx < window; ++kx)
              if (const int iy = oy + ky - window / 2, ix = ox + kx - window / 2;
                  iy >= 0 && iy < height && ix >= 0 && ix < width)
                sum += x[to_size((c * height + iy) * width + ix)] * w[to_size((c * window + ky) * window + kx)];
        // y holds unsigned bytes for both output types, so a negative expected number is converted
        // as well: -56 is compared as 200.
        ASSERT_EQ(y[to_size(oy * width + ox)], static_cast<uint8_t>(requantize(sum))) << oy << " " << ox;
      }
  }
}

// An empty image consists of padding only, so the results are the bias.
TEST(ConvolutionFilter, WindowsMaySeeNothing) {
  struct shape { size_t in, kernel, inputs, outputs, groups, step; };
  for (const shape& s : {shape{0, 3, 3, 20, 1, 1}, {0, 3, 64, 64, 1, 1}, {0, 3, 1, 1, 1, 1}, {0, 1, 8, 9, 1, 2},
                         {0, 3, 8, 16, 2, 1}, {5, 3, 8, 16, 2, 1}, {5, 5, 4, 4, 4, 2}}) {
    // With 15 elements of padding on both sides, an empty image, a window of 3 and a step of 1
    // give 30 - 3 + 1 = 28 outputs per axis. The shapes with a side of 5 are also run with a null
    // pointer as input, and then count as padding throughout.
    const size_t out = (s.in + 30 - s.kernel) / s.step + 1;
    Layer layer({s.in, s.in, s.inputs}, {s.kernel, s.kernel, s.inputs / s.groups, s.outputs}, {out, out, s.outputs},
                VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                  p.activation = {};
                  p.x_padding = p.y_padding = 15, p.x_stride = p.y_stride = s.step, p.groups = s.groups;
                });
    ASSERT_TRUE(layer.filter) << s.inputs;
    std::vector<float> y(layer.output_weights.size());
    ASSERT_EQ(VELTFilterApplyBatch(layer.filter.get(), 2, nullptr, 0, y.data(), y.size() / 2), 0) << s.inputs;
    for (size_t i = 0; i < y.size(); ++i) ASSERT_EQ(y[i], layer.b[i / out / out % s.outputs]) << s.inputs << " " << i;
  }
}

// With the low-memory flag, weights are read from the caller in each call. Layers without groups need the caller's
// consent.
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
    // The filter exists already, so only a layer that reads the caller's weights in the call sees
    // these zeros. Nothing but the bias is left then, which passes through tanh.
    std::ranges::fill(layer.w, 0.0f);
    std::vector<float> y = layer.apply();
    EXPECT_FLOAT_EQ(y[0], std::tanh(layer.b[0]));
    // This layer has no padding, so a null input is refused here, unlike in WindowsMaySeeNothing.
    EXPECT_EQ(VELTFilterApply(layer.filter.get(), nullptr, y.data()), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("NULL input pointer is only allowed with padding"));
  }
}

TEST(ConvolutionFilter, ComputesNothingWhereMemoryIsMeasured) {
  Layer layer({4, 4, 4}, {3, 3, 4, 6}, {2, 2, 6}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  prealloc_arena arena{};
  stored_filter_parameters parameters{};
  parameters.flags = VELTFlagsPreallocatedMemory;
  parameters.memory_count = 1;
  parameters.memory = &arena;
  layer.filter.reset(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
  ASSERT_TRUE(layer.filter);
  // From here on, the arena only measures. Applying the filter has to leave the output at zero,
  // and creating another one returns none, though the same call has just worked.
  arena.measure_only = true;
  EXPECT_EQ(layer.apply(), std::vector<float>(layer.output_weights.size()));
  EXPECT_FALSE(VELTFilterCreateLayerConvolution(&layer.p, &parameters));
}

// Quantized input and output of a layer with fp32 weights.
TEST(ConvolutionFilter, ReadsAndWritesScaledIntegers) {
  std::vector<int8_t> x = {-4, 6, 100};
  std::vector<float> w = {0.5f, 2};
  std::vector<int32_t> y(4);
  conv_layer_parameters p{};
  p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {3, 1, 1}),
  p.o_desc = make_descriptor(VELTDataLayoutImageCHW, {2, 1, 2});
  p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {2, 1, 1, 2}, nullptr);
  w = {0.5f, 2, 1, 0};
  // Assigning four numbers may move the vector's memory, so the pointer is taken only now.
  p.w_desc.data = w.data();
  p.i_desc.data_type = VELTDataTypeInt8, p.o_desc.data_type = VELTDataTypeInt32;
  p.i_desc.data_scale = 0.5f, p.i_desc.data_bias = 1;
  const Filter filter(VELTFilterCreateLayerConvolution(&p, nullptr));
  ASSERT_TRUE(filter);
  ASSERT_EQ(VELTFilterApply(filter.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<int32_t>{8, 104, -1, 4}));       // from -1, 4, 51; 7.5 is rounded to even

  // Quantized input, weights and output.
  int8_t x_value = 8, w_value = 3, result = 0;
  // The input 8 stands for 8 * 0.5 = 4, and 4 * 3 = 12.
  p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {1, 1, 1}), p.o_desc = p.i_desc;
  p.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 1, 1}, &w_value);
  p.i_desc.data_type = p.o_desc.data_type = p.w_desc.data_type = VELTDataTypeInt8;
  p.i_desc.data_scale = 0.5f;
  const Filter int8_filter(VELTFilterCreateLayerConvolution(&p, nullptr));
  ASSERT_TRUE(int8_filter);
  ASSERT_EQ(VELTFilterApply(int8_filter.get(), &x_value, &result), 0);
  EXPECT_EQ(result, 12);
}

// Softmax is applied to whole planes, even if several threads have computed them.
TEST(ConvolutionFilter, SoftmaxTakesThePlaneOfAChannel) {
  for (const bool transposed : {false, true}) {
    Layer layer({40, 40, 9}, {1, 1, 9, 9}, {40, 40, 9},
                transposed ? VELTFilterCreateLayerTransposedConvolution : VELTFilterCreateLayerConvolution,
                [](conv_layer_parameters& p) { p.activation.function = VELTActivationFunctionSoftmax; });
    ASSERT_TRUE(layer.filter);
    const std::vector<float> y = layer.apply();
    // A plane has 40 * 40 = 1600 results that add up to 1. The loop visits the planes of all
    // channels and images.
    for (size_t first = 0; first < y.size(); first += 1600)
      EXPECT_NEAR(std::accumulate(y.begin() + ptrdiff_t(first), y.begin() + ptrdiff_t(first) + 1600, 0.0), 1, 1e-4);
  }
  // The output may be strided.
  Layer strided({2, 1, 1}, {1, 1, 1, 1}, {2, 1, 1}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
    p.activation.function = VELTActivationFunctionSoftmax;
    // Neighbouring results are two places apart. Equal inputs give equal values before the
    // softmax, whatever the weight and the bias are, so both results are 0.5. The 9s between them
    // show that the gaps aren't written to.
    p.o_desc.stride[0] = 2, p.o_desc.stride[1] = p.o_desc.stride[2] = 4;
  });
  const float equal_inputs[] = {1, 1};
  std::vector<float> y(4, 9);
  ASSERT_EQ(VELTFilterApply(strided.filter.get(), equal_inputs, y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{0.5f, 9, 0.5f, 9}));
}

// A window that covers the whole image makes the layer fully connected, and softmax is applied to all channels.
TEST(ConvolutionFilter, SoftmaxOverChannelsHasItsGradient) {
  Layer layer({2, 2, 3}, {2, 2, 3, 4}, {1, 1, 4}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.activation.function = VELTActivationFunctionSoftmax; });
  std::vector<float> y = layer.apply(), x_delta(layer.x.size());
  const VELTNDArrayDescriptor dx_desc = make_descriptor(VELTDataLayoutImageCHW, {2, 2, 3}, x_delta.data()),
                              dy_desc = make_descriptor(VELTDataLayoutImageCHW, {1, 1, 4}, layer.output_weights.data());
  // One softmax spans the four channels, so each of them has a part in the gradient of an input.
  // An image has 2 * 2 * 3 = 12 inputs and 4 results, which are the strides.
  ASSERT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.image_count, layer.x.data(), 12, &dx_desc, 12,
                                         y.data(), 4, &dy_desc, 4, nullptr, nullptr),
            0);
  layer.expect_gradient(layer.x, x_delta);
}

// Also if the window covers the whole image, so that the layer is fully connected.
TEST(ConvolutionFilter, AllChannelsHaveOneSlope) {
  for (const size_t side : {1, 2}) {
    const auto run_with = [&](VELTActivation activation) {
      return Layer({2, 2, 3}, {side, side, 3, 4}, {3 - side, 3 - side, 4}, VELTFilterCreateLayerConvolution,
                   [&](conv_layer_parameters& p) { p.activation = activation; }).apply();
    };
    std::vector<float> expected = run_with({});
    // Halving is exact in floats, so the results without an activation, with the negative ones
    // halved here, can be compared for equality. This relies on the helper giving both layers the
    // same weights and images.
    for (float& y : expected) y = y < 0 ? y / 2 : y;
    EXPECT_EQ(run_with({VELTActivationFunctionPReLUPerChannel, 0.5f, 0, {}}), expected) << side;
  }
}

// With a single thread, sums begin with the bias. If it is large, all other terms are rounded away.
TEST(ConvolutionFilter, SoftmaxSeesTheBiasInWhichSumsBegin) {
  Layer layer({360, 1, 1}, {80, 1, 1, 4}, {8, 1, 4}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
    p.x_stride = 40, p.activation.function = VELTActivationFunctionSoftmax;
  }, 1);
  ASSERT_TRUE(layer.filter);
  // Neighbouring floats near 1e12 are 65536 apart, so adding a product below half of that leaves
  // the sum unchanged. The 8 results of a plane are equal then, and the softmax gives 1 / 8 to
  // each.
  std::ranges::fill(layer.b, 1e12f);
  EXPECT_EQ(layer.apply(), std::vector<float>(layer.output_weights.size(), 0.125f));
}

TEST(ConvolutionFilter, TakesDescriptionsOfTheFirstGeneration) {
  const float w[] = {1, 10, 100, 1000}, b[] = {0.5f};
  const std::vector<float> x = {1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0};       // with padded rows
  std::vector<float> y(4);
  // Three columns are stored in rows of 4 numbers, and a plane takes 12. The first result is 1 * 1
  // + 2 * 10 + 4 * 100 + 5 * 1000 + 0.5 = 5421.5, so its digits show which inputs were read.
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
  // This description fits a plain layer, as 8 - 3 + 1 = 6, and each case changes a copy of it. For
  // a depthwise layer, the weights mean 4 kernels for each of 4 channels, so 16 outputs instead of
  // 4. Setting size[3] to 1 removes this conflict, so that other checks are reached.
  good.i_desc = make_descriptor(VELTDataLayoutImageCHW, {8, 8, 4}),
  good.o_desc = make_descriptor(VELTDataLayoutImageCHW, {6, 6, 4});
  good.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {3, 3, 4, 4}, w.data());
  using layer = conv_layer_parameters;
  convolution_creator *const create_plain = VELTFilterCreateLayerConvolution,
                      *const create_depthwise = VELTFilterCreateLayerDepthwiseConvolution,
                      *const create_transposed = VELTFilterCreateLayerTransposedConvolution;
  // The padding of 2^64 - 1 is counted on both sides and wraps around in 64 bits: 8 columns become
  // 8 - 2 = 6, which would look like an ordinary size.
  const struct {
    convolution_creator* create;
    void (*change)(layer&);
    const char* message;
  } cases[] = {
      {create_plain, [](layer& p) { p.groups = 3; }, "input channels must be divisible by groups"},
      {create_plain, [](layer& p) { p.groups = 2, p.w_desc.layout = 0x40001; },
       "grouped convolution weight layout must be"},
      {create_plain, [](layer& p) { p.w_desc.layout = 0x40001; }, "unsupported weight format"},
      {create_plain, [](layer& p) { p.w_desc.size[2] = 2; }, "incompatible numbers of channels"},
      {create_plain, [](layer& p) { p.i_desc.layout = 0x30001; }, "input must be a 3D array"},
      {create_plain, [](layer& p) { p.o_desc.stride[1] = 5; }, "output descriptor is illegal"},
      {create_plain, [](layer& p) { p.w_desc.data = nullptr; }, "weights descriptor is illegal"},
      {create_plain, [](layer& p) { p.o_desc.size[0] = 7; }, "output(7 x 6 x 4) is larger than input(8 x 8 x 4)"},
      {create_plain, [](layer& p) { p.x_padding = ~uint64_t{0}; }, "wraparound input (8 x 8), output (6 x 6)"},
      {create_plain, [](layer& p) { p.i_desc.data_type = 0; }, "input data type is not supported"},
      {create_plain, [](layer& p) { p.w_desc.layout = 0x40010, p.w_desc.data_type = VELTDataTypeBFloat16; },
       "failed to create packed weights convolution"},
      {create_depthwise, [](layer&) {}, "VELT Create Depthwise Convolution: incompatible numbers of channels"},
      {create_depthwise, [](layer& p) { p.w_desc.size[3] = 1, p.o_desc.data_type = VELTDataTypeInt8; },
       "only float32 is supported"},
      {create_depthwise, [](layer& p) { p.w_desc.size[3] = 1, p.pad[0] = 1; }, "left and right pad must match"},
      {create_transposed, [](layer& p) { p.groups = 3; }, "output channels must divide by groups"},
      {create_transposed, [](layer& p) { p.w_desc.layout = 0x40010; }, "packed weights aren't supported"},
      {create_transposed, [](layer& p) { p.i_desc.data_type = VELTDataTypeInt64; }, "input data type isn't supported"},
      {create_transposed, [](layer&) {}, "failed to create forward path"}};
  for (const auto& [create, change, message] : cases) {
    layer p = good;
    change(p);
    LogCapture log;
    EXPECT_FALSE(create(&p, nullptr)) << message;
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  }
}

// The images of a batch may be interleaved, but must not overlap.
TEST(ConvolutionFilter, KeepsTheResultsOfABatchApart) {
  const struct {
    convolution_creator* create;
    std::vector<size_t> kernel;
    int status;
    const char* message;
  } cases[] = {
      {VELTFilterCreateLayerConvolution, {2, 2, 2, 2}, 1, "VELT Convolution Apply: output batch stride doesn't"},
      {VELTFilterCreateLayerConvolution, {2, 2, 1, 2}, -1, "VERSION2: output batch stride doesn't"},
      {VELTFilterCreateLayerDepthwiseConvolution, {2, 2, 2, 1}, 1, "VELT DEPTHWISE CONV: output batch stride doesn't"}};
  for (const auto& [create, kernel, status, message] : cases) {
    const size_t side = 5 - kernel[0], plane = side * side;
    // The planes of an image are 2 * 9 = 18 apart, so those of the second image fit between them
    // if the images start 9 apart. In y, channel 0 of both images is then followed by channel 1 of
    // both.
    const Layer layer({4, 4, 2}, kernel, {side, side, 2}, create,
                      [&](conv_layer_parameters& p) { p.groups = 2 / kernel[2], p.o_desc.stride[2] = 2 * plane; });
    ASSERT_TRUE(layer.filter);
    std::vector<float> y(4 * plane, 9), single_images(4 * plane);
    const auto run = [&](size_t stride) {
      return VELTFilterApplyBatch(layer.filter.get(), 2, layer.x.data(), 32, y.data(), stride);
    };
    LogCapture log;
    // With a distance of 8, the last result of one plane would fall on the first of the next. The
    // status is 1 or -1 depending on the kind of layer, but in each case the output has to stay
    // untouched.
    EXPECT_EQ(run(plane - 1), status);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
    EXPECT_EQ(y, std::vector<float>(y.size(), 9));
    EXPECT_EQ(run(plane), 0);
    for (const size_t image : {0, 1})
      EXPECT_EQ(VELTFilterApply(layer.filter.get(), &layer.x[image * 32], &single_images[image * plane]), 0);
    EXPECT_EQ(y, single_images);
  }
  // Input images must not overlap, either.
  const Layer plain({4, 4, 2}, {2, 2, 2, 2}, {3, 3, 2}, VELTFilterCreateLayerConvolution,
                    [](conv_layer_parameters&) {});
  std::vector<float> results(36);
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBatch(plain.filter.get(), 2, plain.x.data(), 0, results.data(), 18), 1);
  EXPECT_THAT(log.take(), testing::HasSubstr("input batch stride doesn't make sense (0 < 16 x 2)"));
  // For layers with groups, a batch stride of 0 means contiguous images.
  const Layer groups({2, 1, 2}, {1, 1, 1, 2}, {2, 1, 2}, VELTFilterCreateLayerConvolution,
                     [](conv_layer_parameters& p) { p.groups = 2; });
  std::vector<float> y(8);
  ASSERT_EQ(VELTFilterApplyBatch(groups.filter.get(), 2, groups.x.data(), 0, y.data(), 0), 0);
  EXPECT_EQ(y, groups.apply());
}

// Seven minutes of sound. The test only creates the layer.
TEST(ConvolutionFilter, TakesLongSignals) {
  Layer layer({1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  layer.p.i_desc.size[0] = layer.p.o_desc.size[0] = 20'000'000;
  EXPECT_TRUE(Filter(VELTFilterCreateLayerConvolution(&layer.p, nullptr)));
  LogCapture log;
  // Now width, height and input channels are 20 million each. Their product, 8 * 10^21, is beyond
  // the range of 64 bits, about 1.8 * 10^19, so no filter may come out.
  layer.p.i_desc.size[1] = layer.p.o_desc.size[1] = layer.p.i_desc.size[0];
  layer.p.i_desc.size[2] = layer.p.w_desc.size[2] = layer.p.i_desc.size[0];
  EXPECT_FALSE(Filter(VELTFilterCreateLayerConvolution(&layer.p, nullptr)));
}

TEST(ConvolutionFilter, RefusesGradientsThatDoNotFit) {
  Layer layer({5, 5, 2}, {3, 3, 2, 3}, {3, 3, 3}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  std::vector<float> y = layer.apply(), dw(layer.w.size());
  struct backward_call { VELTNDArrayDescriptor out, weights; const float *x, *y; size_t stride = 50; };
  const std::pair<void (*)(backward_call&), const char*> cases[] = {
      {[](backward_call& c) { c.x = nullptr; }, "invalid argument"},
      {[](backward_call& c) { c.stride = 49; }, "input batch stride doesn't make sense (49 < 25 x 2)"},
      {[](backward_call& c) { c.y = nullptr; }, "VELT Convolution Backward: invalid argument"},
      {[](backward_call& c) { c.weights.flags = VELTNDArrayFlagBackpropAccumulate; }, "has not yet been implemented"},
      {[](backward_call& c) { c.weights.data_type = VELTDataTypeFloat16; }, "data type check failed"},
      {[](backward_call& c) { c.out.data_type = c.weights.data_type = VELTDataTypeFloat16; },
       "forward output data type"},
      {[](backward_call& c) { c.weights.size[3] = 4; }, "does not match the layer"},
      {[](backward_call& c) { c.out.stride[1] = 2; }, "out_delta descriptor memory layout is not contiguous"}};
  for (const auto& [modify, message] : cases) {
    // The arguments are set up anew from the layer for each case, so a change doesn't carry over
    // to the next one.
    backward_call c{layer.p.o_desc, layer.p.w_desc, layer.x.data(), y.data()};
    c.out.data = layer.output_weights.data(), c.weights.data = dw.data();
    modify(c);
    LogCapture log;
    EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.image_count, c.x, c.stride, nullptr, 0, c.y, 27,
                                           &c.out, 27, &c.weights, nullptr),
              -1);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  }
  // None of the refused calls may have written to the gradient of the weights.
  EXPECT_EQ(dw, std::vector<float>(dw.size()));
  std::vector<float> dx(100);
  VELTNDArrayDescriptor dx_desc = layer.p.i_desc, dy_desc = layer.p.o_desc;
  dx_desc.data = dx.data(), dy_desc.data = layer.output_weights.data();
  LogCapture log;
  // An image has 5 * 5 * 2 = 50 inputs, so the gradients of two images would overlap at a distance
  // of 25.
  EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), 2, nullptr, 0, &dx_desc, 25, y.data(), 27, &dy_desc, 27,
                                         nullptr, nullptr),
            -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("in_delta batch stride doesn't make sense (25 < 25 x 2)"));
  EXPECT_EQ(dx, std::vector<float>(100));
}

}  // namespace
}  // namespace velt::test
