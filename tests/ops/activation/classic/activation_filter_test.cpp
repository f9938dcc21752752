/*
 * Calls activation filters and compares their results and gradients with numbers worked out by
 * hand, with the softmax below or with finite differences. Most tests build a layer from two
 * descriptors, create a filter from it, apply it forward, backward or both, and destroy it. The
 * buffers of forward calls come with the call, except for VELTDirectApplyActivationBatch, which
 * takes them from the layer. A call returns 0, or -1 if it is refused. Several buffers start with
 * a number such as 7 or 9, which shows whether elements that must be left alone were written.
 */
#include "kernels/activation/activation.h"
#include "tests/support/elements.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

using sizes = std::vector<size_t>;
using values = std::vector<float>;

// The first entry of `size` is the dimension whose elements are adjacent, and there must be no
// more entries than d.size holds. Strides stay 0, which means a tensor without gaps. `type` is an
// index into test::floating_types; callers with plain float buffers rely on index 0 being the
// 32-bit type.
VELTNDArrayDescriptor describe(VELTDataLayout layout, const sizes& size, size_t type = 0, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  std::copy(size.begin(), size.end(), d.size);
  d.data_type = test::floating_types[type];
  d.data = data;
  return d;
}

// `axes` matters to softmax: bit k selects dimension k, and 0 selects the channels, dimension 2.
activation_layer_parameters image_layer(const sizes& size, VELTActivation activation, uint64_t axes = 0, size_t in = 0,
                                        size_t out = 0) {
  return {describe(VELTDataLayoutImageCHW, size, in), describe(VELTDataLayoutImageCHW, size, out), activation, axes};
}

// Each call starts a new generator, so equal seeds give equal values. Tests that also need
// gradients for the outputs pass seed 2 for them, because seed 1 would repeat the inputs.
values random_values(size_t n, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  values x(n);
  for (float& v : x) v = normal(random);
  return x;
}

VELTActivation activation(VELTActivationFunction function, float alpha = 0.25f, float beta = 2) {
  return {function, alpha, beta, {}};
}

// Returns the softmax over `axes`, a bit mask of dimensions.
values softmax(const values& x, const sizes& size, uint32_t axes) {
  // Numbers the elements by their coordinates in the dimensions that aren't in `axes`, so elements
  // that are normalized together get the same number. For size {35, 3, 4}, axes 4 and i = 249, the
  // coordinates are 4, 1 and 2. The last is skipped, which leaves 4 + 35 * 1 = 39.
  const auto group_of = [&](size_t i) {
    size_t group = 0, scale = 1;
    for (size_t k = 0; k < size.size(); i /= size[k++])
      if (!(axes >> k & 1)) group += i % size[k] * scale, scale *= size[k];
    return group;
  };
  // A group's number is less than x.size(), so this is enough room even if each element is a group
  // of its own.
  std::vector<double> sums(x.size());
  for (size_t i = 0; i < x.size(); ++i) sums[group_of(i)] += std::exp(double{x[i]});
  values y(x.size());
  for (size_t i = 0; i < x.size(); ++i) y[i] = static_cast<float>(std::exp(double{x[i]}) / sums[group_of(i)]);
  return y;
}

TEST(ActivationFilter, SoftmaxOverAnyAxesAndTypes) {
  constexpr size_t item = 35 * 3 * 4, count = 2 * item;
  const sizes size = {35, 3, 4}, with_batch = {35, 3, 4, 2};
  const values x = random_values(count);
  // Pairs of the layer's mask and the mask for softmax(). They differ only for 0, which stands for
  // the channels, bit 2. Bit 3, the batch, is in none of them, so the two items are normalized
  // separately.
  const std::pair<uint64_t, uint32_t> cases[] = {{0, 4}, {1, 1}, {2, 2}, {5, 5}, {6, 6}, {7, 7}};
  for (const auto& [mask, softmax_axes] : cases)
    for (size_t in = 0; in < 3; ++in)
      for (size_t out = 0; out < 3; ++out) {
        const auto layer = image_layer(size, activation(VELTActivationFunctionSoftmax), mask, in, out);
        VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
        test::elements input(in, x), output(out, values(count, 7));
        // A result can replace its input only if it isn't wider. Type 0 is the widest, so it can
        // be overwritten with each type, while types 1 and 2 are overwritten only with their own.
        const bool in_place = out == in || in == 0;  // also with a narrower result
        unsigned char* const result = in_place ? input.data() : output.data();
        // If a narrower result is written in place, each stride counts elements of its own type.
        ASSERT_EQ(VELTFilterApplyBatch(filter, 2, input.data(), item, result, item), 0);
        // Results that were written over the input are moved to `output`, whose operator[] reads
        // them as the output's type.
        std::memcpy(output.data(), result, count * output.size());
        const values expected = softmax(x, with_batch, softmax_axes);
        for (size_t i = 0; i < count; ++i)
          ASSERT_NEAR(output[i], expected[i], in + out ? 1e-2 : 1e-6) << mask << ' ' << in << out << ' ' << i;
        VELTFilterDestroy(filter);
      }
}

// If the output has a larger channel stride than the input, results overwrite channels that haven't been read yet.
TEST(ActivationFilter, SoftmaxInPlaceMayMoveItsChannels) {
  const sizes size = {16, 1, 5};
  auto layer = image_layer(size, activation(VELTActivationFunctionSoftmax), 4);
  // Input channels are 16 elements apart, output channels 24. Channel 1 of the result covers
  // elements 24 to 39, where the inputs of channels 1 and 2 are. Element 50 of the input, in
  // channel 3 at position 2, has its result at 3 * 24 + 2 = 74.
  layer.output_desc.stride[0] = 1, layer.output_desc.stride[1] = layer.output_desc.stride[2] = 24;
  const values x = random_values(80), expected = softmax(x, size, 4);
  values data = x;
  // Keeps the 80 inputs at the front and makes room for five channels at the larger stride.
  data.resize(5 * 24);
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBatch(filter, 1, data.data(), 0, data.data(), 0), 0);
  VELTFilterDestroy(filter);
  for (size_t i = 0; i < 80; ++i) ASSERT_NEAR(data[i / 16 * 24 + i % 16], expected[i], 1e-6) << i;
}

TEST(ActivationFilter, EveryFunctionOverStridedTensorsAndThreads) {
  const sizes size = {70, 50, 40};
  const values x = random_values(2 * 72 * 50 * 40);
  for (const activation_function& function : activation_functions) {
    const VELTActivation f = activation(function.code);
    auto layer = image_layer(size, f);
    // Rows have 70 elements but start 72 apart, so the last two of each must be skipped. The
    // output has no such gaps, hence the different strides for the batch: 144000 elements in x and
    // 140000 in y.
    layer.input_desc.stride[0] = 1, layer.input_desc.stride[1] = 72, layer.input_desc.stride[2] = 72 * 50;
    values results[2];
    int status[2];
    for (const size_t threads : {1, 8}) {
      const filter_parameters parameters{0, threads, nullptr, nullptr};
      VELTFilter filter = VELTFilterCreateLayerActivation(&layer, &parameters);
      ASSERT_TRUE(filter) << function.code;
      values& y = results[threads > 1];
      y.assign(2 * 70 * 50 * 40, 7);
      status[threads > 1] = VELTFilterApplyBatch(filter, 2, x.data(), 72 * 50 * 40, y.data(), 70 * 50 * 40);
      VELTFilterDestroy(filter);
    }
    // Codes 9, 10, 13 and 14 do get a filter, which is why the assertion in the loop holds for
    // them as well. They are refused when the filter is applied.
    const bool is_refused = (function.code >= 9 && function.code <= 14) && function.code != 11 && function.code != 12;
    ASSERT_EQ(status[0], is_refused ? -1 : 0) << function.code;
    ASSERT_EQ(status[1], status[0]);
    // The comparison is exact, so dividing the work among threads must not change how any result
    // is rounded.
    ASSERT_EQ(results[0], results[1]) << function.code;
    // Codes 11 and 21 do run, but are only compared between the two numbers of threads.
    if (is_refused || function.code == 11 || function.code == 21) continue;
    VELTActivation elementwise = f;
    // No slopes are given, so each channel has the slope alpha and the result is that of a leaky
    // ReLU.
    if (elementwise.function == VELTActivationFunctionPReLUPerChannel)
      elementwise.function = VELTActivationFunctionLeakyReLU;
    // 97 and 70 have no common divisor, so the samples reach every column of a row. Element 97 of
    // the result is in row 1 at column 27, and its input is x[72 + 27].
    for (size_t i = 0; i < 2 * 70 * 50 * 40; i += 97) {
      const float* const in = &x[i / 70 * 72 + i % 70];
      float expected = *in;
      apply_bias_and_activation(VELTDataTypeFloat32, &expected, in, elementwise, 1, 0);
      ASSERT_NEAR(results[0][i], expected, 1e-6 * (1 + std::fabs(expected))) << function.code << ' ' << i;
    }
  }
}

// Compares gradients with finite differences of sum(d * y).
TEST(ActivationFilter, GradientsAreWhatDifferencesSay) {
  const sizes size = {35, 2, 18};
  constexpr size_t count = 35 * 2 * 18;
  const values x = random_values(count), d = random_values(count, 2);
  for (const activation_function& function : activation_functions) {
    if (function.code >= 9 && function.code <= 14 && function.code != 11 && function.code != 12) continue;
    // The thresholded ReLU isn't continuous.
    if (function.code == VELTActivationFunctionThresholdedReLU) continue;
    for (size_t type = 0; type < 3; ++type) {
      // The differences are always taken in type 0, as a step of 0.005 could be lost in the
      // rounding of a narrower type. Only the gradient under test uses `type`.
      const auto fp32_layer = image_layer(size, activation(function.code)),
                 layer = image_layer(size, activation(function.code), 0, type, type);
      VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr),
                 fp32_filter = VELTFilterCreateLayerActivation(&fp32_layer, nullptr);
      // in_delta starts with ones and the call below accumulates, so the expected value is 1 +
      // derivative. A call that overwrites the gradient would be off by 1.
      test::elements in(type, x), out(type, x), out_delta(type, d), in_delta(type, values(count, 1));
      ASSERT_EQ(VELTFilterApply(filter, in.data(), out.data()), 0);
      auto delta = describe(VELTDataLayoutImageCHW, size, type, out_delta.data()),
           result = describe(VELTDataLayoutImageCHW, size, type, in_delta.data());
      result.flags = VELTNDArrayFlagBackpropAccumulate;
      // If the gradient can be computed from the output alone, the input is passed as null, so the
      // filter has to manage without it.
      const bool needs_input = activation_backward_needs_input(layer.activation, false);
      ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, needs_input ? in.data() : nullptr, 0, &result, 0, out.data(), 0,
                                             &delta, 0, nullptr, nullptr),
                0);
      // Every difference takes two forward passes over the whole tensor, so only nine of the 1260
      // elements are checked.
      for (size_t i = 0; i < count; i += 151) {
        // Sums over all outputs and not just output i, because with a softmax one input changes a
        // whole group of outputs.
        const auto loss = [&](float step) {
          values shifted = x, y(count);
          shifted[i] += step;
          EXPECT_EQ(VELTFilterApply(fp32_filter, shifted.data(), y.data()), 0);
          return std::inner_product(y.begin(), y.end(), d.begin(), 0.0);
        };
        const double derivative = (loss(5e-3f) - loss(-5e-3f)) / 1e-2;
        ASSERT_NEAR(in_delta[i], 1 + derivative, type ? 6e-2 : 5e-3) << function.code << ' ' << type << ' ' << i;
      }
      VELTFilterDestroy(filter);
      VELTFilterDestroy(fp32_filter);
    }
  }
}

TEST(ActivationFilter, GradientsAfterACallInPlaceTakeItsResults) {
  // After a call in place only the result is left. Sigmoid gives y = 0.5 and the gradient y * (1 -
  // y) = 0.25. With slope 0.25, -1 becomes -0.25, whose sign still tells which slope applies. With
  // slope -0.25 it becomes 0.25, which looks like a positive input, so the input is needed and the
  // call must fail.
  const struct { VELTActivationFunction function; float alpha, x; bool needs_input; } cases[] = {
      {VELTActivationFunctionSigmoid, 0, 0, false},
      {VELTActivationFunctionGELU, 0, 0, true},
      {VELTActivationFunctionPReLUPerChannel, 0.25f, -1, false},
      {VELTActivationFunctionPReLUPerChannel, -0.25f, -1, true}};
  for (const auto& [function, alpha, input, needs_input] : cases) {
    const auto layer = image_layer({1, 1, 1}, activation(function, alpha));
    VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
    float x = input, d = 1;
    // Used for both gradients, so d is replaced by its product with the derivative. It remains 1
    // if the call is refused.
    const auto delta = describe(VELTDataLayoutImageCHW, {1, 1, 1}, 0, &d);
    ASSERT_EQ(VELTFilterApply(filter, &x, &x), 0);
    EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, &x, 0, &delta, 0, &x, 0, &delta, 0, nullptr, nullptr),
              needs_input ? -1 : 0);
    EXPECT_NEAR(d, needs_input ? 1 : 0.25, 1e-6);
    VELTFilterDestroy(filter);
  }
}

TEST(ActivationFilter, GradientsOfItemsThatShareElementsAddUp) {
  const auto layer = image_layer({2, 1, 1}, activation(VELTActivationFunctionSigmoid));
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  // At y = 0.5 the derivative is 0.25, so the items contribute {0.25, 0.5} and {1, 2}. The
  // gradients of the inputs are only one element apart, so both items add to the middle one: 0.5 +
  // 1 = 1.5. Without the accumulate flag one of them would be lost.
  values y(4, 0.5f), deltas{1, 2, 4, 8}, sums(3);
  const auto out_delta = describe(VELTDataLayoutImageCHW, {2, 1, 1}, 0, deltas.data());
  auto in_delta = describe(VELTDataLayoutImageCHW, {2, 1, 1}, 0, sums.data());
  in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in_delta, 1, y.data(), 2, &out_delta, 2, nullptr,
                                         nullptr), 0);
  EXPECT_EQ(sums, (values{0.25f, 1.5f, 2}));
  VELTFilterDestroy(filter);
}

TEST(ActivationFilter, GradientsOfSingleElementsMayReadOneForAll) {
  const auto layer = image_layer({1, 1, 1}, activation(VELTActivationFunctionSigmoid));
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  // The strides of y and d are 0, so all three items read the first elements: 4 * 0.5 * (1 - 0.5)
  // = 1. The nines and eights would give other results if a stride of 0 were taken to mean
  // adjacent items.
  values y = {0.5f, 9, 9}, d = {4, 8, 8}, result(3);
  const auto in_delta = describe(VELTDataLayoutImageCHW, {1, 1, 1}, 0, result.data()),
             out_delta = describe(VELTDataLayoutImageCHW, {1, 1, 1}, 0, d.data());
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 3, nullptr, 0, &in_delta, 1, y.data(), 0, &out_delta, 0, nullptr,
                                         nullptr), 0);
  EXPECT_EQ(result, values(3, 1));
  VELTFilterDestroy(filter);
}

// No type can represent 0.7, so outputs at the upper bound contain the bound as it is rounded to their type. Elements
// may be strided.
TEST(ActivationFilter, GradientsEndAtBoundsAsTheyAreStored) {
  for (const auto function : {VELTActivationFunctionClamp, VELTActivationFunctionClampedReLU})
    for (size_t type = 0; type < 3; ++type)
      for (const size_t stride : {1, 2}) {
        // alpha and beta are the bounds 0 and 0.7. The backward call gets no input and must tell
        // from the output whether an element was cut off. If it compared with an unrounded 0.7, an
        // output rounded to slightly less would seem to be inside and get the gradient 1.
        auto layer = image_layer({3, 1, 1}, activation(function, 0, 0.7f), 0, type, type);
        layer.input_desc.stride[0] = layer.output_desc.stride[0] = stride;
        VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
        test::elements in(type, values(6, 2)), out(type, values(6)), y_delta(type, values(6, 1)),
            x_delta(type, values(6, 9));
        // The second element is the only one inside the bounds. The others are 2 and end at the
        // upper bound.
        in.set(stride, 0.5f);
        ASSERT_EQ(VELTFilterApply(filter, in.data(), out.data()), 0);
        VELTNDArrayDescriptor out_delta = layer.output_desc, in_delta = layer.input_desc;
        out_delta.data = y_delta.data(), in_delta.data = x_delta.data();
        ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &in_delta, 0, out.data(), 0, &out_delta, 0,
                                               nullptr, nullptr), 0);
        for (size_t i = 0; i < 6; ++i) {
          // With stride 2 the elements are at 0, 2 and 4. With stride 1 they are at 0 to 2, and
          // the rest of the buffer counts as a gap. Gradients in gaps must still be 9.
          const bool is_gap = i % stride != 0 || i >= 3 * stride;
          EXPECT_EQ(x_delta[i], is_gap ? 9 : i == stride ? 1 : 0)
              << function << ' ' << type << ' ' << stride << ' ' << i;
        }
        VELTFilterDestroy(filter);
      }
}

TEST(ActivationFilter, SlopesPerChannelCanBeChangedAndTrained) {
  const auto layer = image_layer({2, 1, 3}, activation(VELTActivationFunctionPReLUPerChannel, 0.5f));
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  const VELTNDArrayDescriptor slopes = VELTGetPointer(filter, VELTPointerTargetAlpha);
  ASSERT_EQ(slopes.size[0], 3u);
  // The filter made three slopes from the single alpha. Writing through the pointer changes the
  // one that later calls use for channel 1, so the slopes are now 0.5, 2 and 0.5.
  static_cast<float*>(slopes.data)[1] = 2;
  const values x = {-1, 2, -3, -4, 5, -6, -1, -1, -1, -1, -1, -1};
  values y(12), x_delta(12), y_delta(12, 1), slope_delta = {1, 1, 1};
  // Sets one gradient apart from the others: it gives 2 * 10 = 20 for its input and -4 * 10 = -40
  // for the slope of channel 1.
  y_delta[3] = 10;
  ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x.data(), 6, y.data(), 6), 0);
  EXPECT_EQ(y, (values{-0.5f, 2, -6, -8, 5, -3, -0.5f, -0.5f, -2, -2, -0.5f, -0.5f}));

  const auto in_delta = describe(VELTDataLayoutImageCHW, {2, 1, 3}, 0, x_delta.data()),
             out_delta = describe(VELTDataLayoutImageCHW, {2, 1, 3}, 0, y_delta.data());
  auto weights_delta = describe(VELTDataLayoutVector, {3}, 0, slope_delta.data());
  weights_delta.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, x.data(), 6, &in_delta, 6, nullptr, 0, &out_delta, 6,
                                         &weights_delta, nullptr),
            0);
  EXPECT_EQ(x_delta, (values{0.5f, 1, 2, 20, 1, 0.5f, 0.5f, 0.5f, 2, 2, 0.5f, 0.5f}));
  // Each sum starts with the 1 that was there, then adds input times gradient for negative inputs
  // of both items. The positive inputs 2 and 5 don't depend on a slope and add nothing.
  EXPECT_EQ(slope_delta, (values{1 - 1 - 2, 1 - 3 - 40 - 2, 1 - 6 - 2}));
  VELTFilterDestroy(filter);
}

// Small planes are processed together, and threads start only at the beginning of a plane.
TEST(ActivationFilter, SlopeGradientsAreTheSameOnAnyNumberOfThreads) {
  // Both sizes have about 82000 elements per item, but the first has 40 planes of 2048 elements
  // and the second 2340 planes of only 35.
  for (const sizes& size : {sizes{64, 32, 40}, {7, 5, 2340}}) {
    const size_t plane = size[0] * size[1], channels = size[2], item = plane * channels, batch_size = 14;
    const auto layer = image_layer(size, activation(VELTActivationFunctionPReLUPerChannel));
    values x = random_values(item * batch_size), d = random_values(item * batch_size, 2);
    values x_delta[2], slope_delta[2];
    for (const size_t threads : {1, 8}) {
      const filter_parameters parameters{0, threads, nullptr, nullptr};
      VELTFilter filter = VELTFilterCreateLayerActivation(&layer, &parameters);
      values &xs = x_delta[threads > 1], &slopes = slope_delta[threads > 1];
      xs.resize(x.size()), slopes.resize(channels);
      const auto in_delta = describe(VELTDataLayoutImageCHW, size, 0, xs.data()),
                 out_delta = describe(VELTDataLayoutImageCHW, size, 0, d.data()),
                 weights_delta = describe(VELTDataLayoutVector, {channels}, 0, slopes.data());
      ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, batch_size, x.data(), item, &in_delta, item, nullptr, 0,
                                             &out_delta, item, &weights_delta, nullptr),
                0);
      VELTFilterDestroy(filter);
    }
    EXPECT_EQ(x_delta[0], x_delta[1]);
    // A sum of floats depends on the order of its terms. Exact equality therefore requires that
    // the partial sums for a slope are formed and added in the same way for each number of
    // threads.
    EXPECT_EQ(slope_delta[0], slope_delta[1]);
    double last_slope_delta = 0;
    for (size_t i = 0; i < x.size(); ++i) {
      ASSERT_EQ(x_delta[0][i], x[i] > 0 ? d[i] : 0.25f * d[i]) << i;
      // i / plane counts planes through the whole batch, and the remainder drops the item. With 35
      // elements and 2340 channels, element 81899 is in the last channel and 81900 in channel 0 of
      // the next item.
      if (i / plane % channels == channels - 1) last_slope_delta += double{d[i]} * std::min(x[i], 0.0f);
    }
    EXPECT_NEAR(slope_delta[0].back(), last_slope_delta, 1e-3);
  }
}

TEST(ActivationFilter, ConvertsIntegersThroughTheirScale) {
  auto layer = image_layer({4, 1, 1}, activation(VELTActivationFunctionReLU));
  layer.input_desc.data_type = VELTDataTypeInt8;
  // An integer q stands for 0.5 * q + 1, so -8, -1, 3 and 100 are -3, 0.5, 2.5 and 51 before the
  // ReLU. y isn't reset between the calls below, so each expectation also contains what earlier
  // calls left.
  layer.input_desc.data_scale = 0.5f;
  layer.input_desc.data_bias = 1;
  const int8_t x[] = {-8, -1, 3, 100, 0, 2, 4, 6};
  values y(10, 7);
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  // The results are five elements apart but only four long, so y[4] and y[9] remain 7.
  ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x, 4, y.data(), 5), 0);
  EXPECT_EQ(y, (values{0, 0.5f, 2.5f, 51, 7, 1, 2, 3, 4, 7}));
  // Items may overlap in the input: the second one starts at x[2] and reads 3, 100, 0 and 2.
  ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x, 2, y.data(), 4), 0);
  EXPECT_EQ(y, (values{0, 0.5f, 2.5f, 51, 2.5f, 51, 1, 2, 4, 7}));
  ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x, 4, y.data(), 4), 0);
  EXPECT_EQ(y, (values{0, 0.5f, 2.5f, 51, 1, 2, 3, 4, 4, 7}));
  VELTFilterDestroy(filter);

  const vector_descriptor in{4, VELTDataTypeInt8, 0.5f, 1}, out{4, VELTDataTypeFloat32, 1, 0};
  // A vector filter takes its scale and bias from its own descriptors. It starts at x + 1 and
  // writes four elements.
  filter = VELTFilterCreateVectorActivationLayer(&in, &out, &layer.activation, nullptr);
  ASSERT_EQ(VELTFilterApply(filter, x + 1, y.data()), 0);
  EXPECT_EQ(y, (values{0.5f, 2.5f, 51, 1, 1, 2, 3, 4, 4, 7}));
  VELTFilterDestroy(filter);

  // Here the layer itself has to point to the buffers. y[4] is between the two items and keeps the
  // 1 from before.
  layer.input_desc.data = const_cast<int8_t*>(x), layer.output_desc.data = y.data();
  ASSERT_EQ(VELTDirectApplyActivationBatch(&layer, nullptr, 2, 4, 5), 0);
  EXPECT_EQ(y, (values{0, 0.5f, 2.5f, 51, 1, 1, 2, 3, 4, 7}));
}

TEST(ActivationFilter, ConvertsBetweenFloatsUnlessTheyWouldGrowInPlace) {
  for (size_t in = 0; in < 3; ++in)
    for (size_t out = 0; out < 3; ++out) {
      const auto layer = image_layer({3, 1, 1}, activation(VELTActivationFunctionReLU), 0, in, out);
      VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
      // Each of the types can represent these numbers, so the results can be compared exactly.
      test::elements x(in, {-1, 0.5f, 2}), y(out, values(3, 7));
      EXPECT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
      for (size_t i = 0; i < 3; ++i) EXPECT_EQ(y[i], std::max(x[i], 0.0f)) << in << out;
      // Comes last because it may overwrite x. Writing type 0 over a narrower input would destroy
      // elements before they are read, so it is refused.
      EXPECT_EQ(VELTFilterApply(filter, x.data(), x.data()), in != 0 && out == 0 ? -1 : 0) << in << out;
      VELTFilterDestroy(filter);
    }
}

// Three vectors of five 4-bit indices. Adjacent vectors share a byte.
TEST(ActivationFilter, LooksUpIndexedElements) {
  values table(16);
  std::iota(table.begin(), table.end(), -8.0f);
  activation_layer_parameters layer{describe(VELTDataLayoutVector, {5}), describe(VELTDataLayoutVector, {5}),
                                    activation(VELTActivationFunctionLeakyReLU, 0.5f), 0};
  layer.input_desc.data_type = VELTDataTypeIndexed4;
  layer.input_desc.table_data = table.data();
  layer.input_desc.table_data_type = VELTDataTypeFloat32;
  const VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  ASSERT_TRUE(filter);
  std::vector<uint8_t> x(8);
  values y(15), expected(15), delta(15), expected_delta(15), ones(15, 1);
  for (size_t i = 0; i < 15; ++i) {
    // 7 and 16 have no common divisor, so the 15 codes are all different. Even elements go to the
    // lower half of a byte. Element 5, the first of the second vector, has code 35 % 16 = 3 and
    // goes to the upper half of byte 2. It stands for -5 and gives -2.5.
    const size_t code = i * 7 % 16;
    x[i / 2] |= static_cast<uint8_t>(code << (i % 2 * 4));
    expected[i] = table[code] < 0 ? table[code] / 2 : table[code];
    // Element 8 has code 8, which stands for 0. There the gradient uses the slope for negative
    // numbers.
    expected_delta[i] = table[code] > 0 ? 1 : 0.5f;
  }
  // The strides count indices and not bytes, so the second vector starts in the middle of a byte.
  ASSERT_EQ(VELTFilterApplyBatch(filter, 3, x.data(), 5, y.data(), 5), 0);
  EXPECT_EQ(y, expected);
  const VELTNDArrayDescriptor in_delta = describe(VELTDataLayoutVector, {5}, 0, delta.data()),
                              out_delta = describe(VELTDataLayoutVector, {5}, 0, ones.data());
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 3, x.data(), 5, &in_delta, 5, nullptr, 5, &out_delta, 5, nullptr,
                                         nullptr),
            0);
  EXPECT_EQ(delta, expected_delta);
  VELTFilterDestroy(filter);

  // Without a table the indices stand for no numbers, so the call must fail.
  layer.input_desc.table_data = nullptr;
  const VELTFilter without_table = VELTFilterCreateLayerActivation(&layer, nullptr);
  EXPECT_EQ(VELTFilterApplyBatch(without_table, 3, x.data(), 5, y.data(), 5), -1);
  VELTFilterDestroy(without_table);
}

TEST(ActivationFilter, RefusesLayersThatAreNotSound) {
  const sizes size = {4, 3, 2};
  const float infinity = INFINITY;
  auto other_size = image_layer(size, activation(VELTActivationFunctionReLU));
  other_size.output_desc.size[1] = 5;
  auto other_channels = image_layer(size, activation(VELTActivationFunctionPReLUPerChannel));
  other_channels.input_desc.size[2] = size_t{1} << 32;         // each channel would have a slope
  auto other_layout = image_layer(size, activation(VELTActivationFunctionReLU));
  other_layout.output_desc.layout = VELTDataLayoutImageCHW + 1;
  auto matrix = image_layer(size, activation(VELTActivationFunctionPReLUPerChannel));
  matrix.input_desc.layout = matrix.output_desc.layout = VELTDataLayoutRowMajorMatrix;
  // The first layer has 2^62 + 1 channels. As 4-byte floats they take 2^64 + 4 bytes, which wraps
  // around to 4 in 64 bits, so a check of the plain product would take the tensor for a tiny one.
  const struct {
    activation_layer_parameters layer;
    const char* message;
  } cases[] = {
      {image_layer({1, 1, (size_t{1} << 62) + 1}, activation(VELTActivationFunctionPReLUPerChannel)),
       "input descriptor is illegal"},
      {other_size, "dim 1 input size 3 != 5 output size"},
      {other_channels, "dim 2 input size 4294967296 != 2 output size"},
      {other_layout, "layout doesn't match"},
      {matrix, "only valid with data layout"},
      {image_layer(size, activation(activation_function_count)), "invalid activation function"},
      {image_layer(size, activation(VELTActivationFunctionGumbel, infinity)), "alpha can't be"},
      {image_layer(size, activation(VELTActivationFunctionGumbelMax, 0, 0)), "beta can't be"},
  };
  for (const auto& [layer, message] : cases) {
    // Created anew for each case, so a message can't satisfy the check of a later one.
    test::LogCapture log;
    EXPECT_EQ(VELTFilterCreateLayerActivation(&layer, nullptr), nullptr);
    EXPECT_NE(log.take().find(message), std::string::npos) << message;
  }
}

TEST(ActivationFilter, RefusesGradientsThatDoNotFit) {
  const auto layer = image_layer({4, 1, 1}, activation(VELTActivationFunctionSiLU));
  VELTFilter filter = VELTFilterCreateLayerActivation(&layer, nullptr);
  values x(4, 1), y(4, 1), delta(4, 1), result(4, 7);
  const auto out = describe(VELTDataLayoutImageCHW, {4, 1, 1}, 0, delta.data()),
             in = describe(VELTDataLayoutImageCHW, {4, 1, 1}, 0, result.data()),
             larger = describe(VELTDataLayoutImageCHW, {5, 1, 1}, 0, result.data()),
             slope = describe(VELTDataLayoutVector, {1}, 0, result.data());
  // The output, its gradient and the batch size stay fixed, so each call below differs only in the
  // arguments that should cause its refusal.
  const auto call = [&](const void* forward_in, const VELTNDArrayDescriptor* in_delta,
                        const VELTNDArrayDescriptor* weights_delta, const VELTNDArrayDescriptor* bias_delta) {
    return VELTFilterApplyBackwardBatch(filter, 1, forward_in, 0, in_delta, 0, y.data(), 0, &out, 0, weights_delta,
                                        bias_delta);
  };
  test::LogCapture log;
  EXPECT_EQ(call(nullptr, &in, nullptr, nullptr), -1);   // SiLU needs its input
  EXPECT_EQ(call(x.data(), &larger, nullptr, nullptr), -1);
  EXPECT_EQ(call(x.data(), &in, &slope, nullptr), -1);
  auto direct = layer;
  direct.input_desc.data = x.data(), direct.output_desc.data = result.data();
  EXPECT_EQ(VELTDirectApplyActivationBatch(&direct, nullptr, ~size_t{0}, 4, 4), -1);  // exceeds the address space
  EXPECT_EQ(call(x.data(), &in, nullptr, &slope), -1);
  // Refused calls must not have written anything, even where only one argument was wrong.
  EXPECT_EQ(result, values(4, 7));
  // The same call with nothing wrong succeeds, so the refusals above weren't caused by the
  // arguments they share.
  EXPECT_EQ(call(x.data(), &in, nullptr, nullptr), 0);
  VELTFilterDestroy(filter);
}

}  // namespace
}  // namespace velt
