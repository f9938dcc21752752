#include "tests/support/messages.h"

#include "foundation/element.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <velt/filter.h>
#include <velt/training.h>

#include <cmath>
#include <cstdlib>
#include <limits>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

using testing::HasSubstr;

struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

VELTNDArrayDescriptor shaped(std::vector<size_t> sizes, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d{};
  d.layout = sizes.size() == 1   ? VELTDataLayoutVector
             : sizes.size() == 2 ? VELTDataLayout2DLastMajor
                                 : VELTDataLayoutImageCHW;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data_type = type;
  return d;
}

loss_layer_parameters layer_of(VELTLossFunction function, VELTLossReduction reduction, std::vector<size_t> sizes,
                               VELTDataType type = VELTDataTypeFloat32) {
  loss_layer_parameters layer{};
  layer.function = function;
  layer.i_desc = shaped(sizes, type);
  layer.o_desc = reduction == VELTLossReductionNone ? layer.i_desc : shaped({1}, type);
  layer.reduction = reduction;
  layer.label_smoothing = function == VELTLossFunctionHuber ? 0.75f : 0.1f;
  return layer;
}

constexpr size_t items = 3;

// A batch of items with probabilities, or any numbers, and labels that suit the loss.
struct Batch {
  size_t width;
  std::vector<float> x, labels, weights;
  Batch(VELTLossFunction function, size_t width, size_t positions, size_t weight_count) : width(width) {
    std::mt19937 random(7);
    const bool takes_probabilities =
        function == VELTLossFunctionLog || function == VELTLossFunctionCategoricalCrossEntropy;
    std::uniform_real_distribution<float> inputs(takes_probabilities ? 0.2f : -2.0f, takes_probabilities ? 0.8f : 2.0f);
    for (size_t i = 0; i < items * width; ++i) x.push_back(inputs(random)), labels.push_back(random() % 3 == 0);
    if (function == VELTLossFunctionSoftmaxCrossEntropy)       // the classes of a position add up to 1
      for (size_t i = 0; i < items * width; ++i)
        labels[i] = i % width / positions == i % positions % (width / positions);
    for (size_t i = 0; i < weight_count; ++i) weights.push_back(0.5f + 0.25f * static_cast<float>(i % 4));
  }
};

VELTNDArrayDescriptor with_data(void* data, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d = shaped({1}, type);
  d.data = data;
  return d;
}

// The slope of the loss over each input; unreduced losses are added up.
std::vector<float> differences(VELTFilter filter, Batch batch, size_t losses) {
  std::vector<float> slopes;
  const auto loss = [&] {
    std::vector<float> out(losses);
    EXPECT_EQ(VELTLossFilterApplyBatch(filter, items, batch.x.data(), batch.width, batch.labels.data(), batch.width,
                                       batch.weights.data(), batch.weights.size(), out.data(), nullptr, 0), 0);
    double sum = 0;
    for (const float each : out) sum += each;
    return sum;
  };
  for (float& x : batch.x) {
    const float before = x, step = 1.0f / 64;
    x = before + step;
    const double above = loss();
    x = before - step;
    slopes.push_back(static_cast<float>((above - loss()) / (2 * step)));
    x = before;
  }
  return slopes;
}

TEST(Loss, GradientsEqualDifferences) {
  const struct { std::vector<size_t> sizes; size_t width, positions; } shapes[] = {{{13}, 13, 1}, {{4, 3, 2}, 24, 12}};
  for (VELTLossFunction function = 1; function <= 10; ++function) {
    if (function == VELTLossFunctionYolo) continue;
    for (const VELTLossReduction reduction : {VELTLossReductionNone, VELTLossReductionSum, VELTLossReductionMean})
      for (const auto& shape : shapes)
        for (const size_t weights : {size_t{0}, size_t{1}, items, items * shape.width}) {
          const loss_layer_parameters layer = layer_of(function, reduction, shape.sizes);
          const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
          ASSERT_TRUE(filter);
          const Batch batch(function, shape.width, shape.positions, weights);
          const bool by_position = function == 1 || (function == 10 && shape.positions > 1);
          const size_t losses =
              reduction != VELTLossReductionNone ? 1 : items * (by_position ? shape.positions : shape.width);
          std::vector<float> expected = differences(filter.get(), batch, losses);
          // A loss of cosine distance that isn't reduced is the product itself; its gradient is that of the distance.
          if (function == VELTLossFunctionCosineDistance && reduction == VELTLossReductionNone)
            for (float& each : expected) each = -each;
          // Means of softmax add up the positions of an item, but divide the gradient by them.
          if (function == VELTLossFunctionSoftmaxCrossEntropy && reduction == VELTLossReductionMean)
            for (float& each : expected) each /= static_cast<float>(shape.positions);

          std::vector<float> forward(batch.x.size(), 1), backward = forward, out(losses), ones(losses, 2);
          VELTNDArrayDescriptor in_delta = with_data(forward.data());
          in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
          ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), batch.width, batch.labels.data(),
                                             batch.width, batch.weights.data(), weights, out.data(), &in_delta,
                                             batch.width), 0);
          in_delta = with_data(backward.data());
          const VELTNDArrayDescriptor out_delta = with_data(ones.data());
          ASSERT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), items, batch.x.data(), batch.width, &in_delta,
                                                     batch.width, batch.labels.data(), batch.width,
                                                     batch.weights.data(), weights, &out_delta, losses / items), 0);
          const bool has_slope = function != VELTLossFunctionHinge && function != VELTLossFunctionMeanAbsoluteError;
          for (size_t i = 0; i < expected.size(); ++i) {
            const double slope = has_slope ? expected[i] : forward[i] - 1;
            ASSERT_NEAR(forward[i] - 1, slope, 4e-3 * (1 + std::abs(slope)))
                << function << " " << reduction << " " << weights << " " << i;
            ASSERT_NEAR(backward[i], 2 * (forward[i] - 1), 1e-5) << function << " " << reduction << " " << weights;
          }
        }
  }
}

// A network may be far off, and may rule classes out.
TEST(Loss, SoftmaxOfDistantLogitsIsExact) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{3}, {1, 1, 3}, {2, 1, 3}}) {
    loss_layer_parameters layer = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const size_t positions = sizes.size() == 1 ? 1 : sizes[0];
    std::vector<float> x, labels;
    for (const float logit : {60.0f, 0.0f, -std::numeric_limits<float>::infinity()})
      x.insert(x.end(), positions, logit);
    for (const float label : {0.0f, 1.0f, 0.0f}) labels.insert(labels.end(), positions, label);
    float loss = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), x.size(), labels.data(), x.size(), nullptr, 0, &loss,
                                       nullptr, 0), 0);
    EXPECT_FLOAT_EQ(loss, 60 * static_cast<float>(positions));
  }
}

// A running fp32 sum of so many equal losses is off by a hundredth.
TEST(Loss, OfLargeImagesIsExact) {
  constexpr size_t width = 1 << 20;
  const std::vector<float> x(width, 0.1f), labels(width);
  const loss_layer_parameters layer = layer_of(VELTLossFunctionMeanAbsoluteError, VELTLossReductionMean, {width});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), width, labels.data(), width, nullptr, 0, &loss, nullptr,
                                     0), 0);
  EXPECT_NEAR(loss, 0.1f, 1e-5f);
}

// So is one of many weights.
TEST(Loss, WeightedMeanOfLargeImagesIsExact) {
  constexpr size_t width = 1 << 20;
  const std::vector<float> x(items * width, 0.5f), labels(x.size()), weights(x.size(), 0.1f);
  const loss_layer_parameters layer =
      layer_of(VELTLossFunctionMeanAbsoluteError, VELTLossReductionWeightedMean, {width});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, x.data(), width, labels.data(), width, weights.data(),
                                     weights.size(), &loss, nullptr, 0), 0);
  EXPECT_NEAR(loss * width, 0.5f, 1e-4f);
}

// A new network finds all classes alike, and with smooth labels each of them counts.
TEST(Loss, SoftmaxOfVeryManyClassesIsExact) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{1 << 20}, {2, 1, 1 << 18}}) {
    const size_t positions = sizes.size() == 1 ? 1 : 2, classes = sizes.back(), width = positions * classes;
    const loss_layer_parameters layer = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const std::vector<float> x(width, 0.5f);
    std::vector<float> labels(width);
    std::fill_n(labels.begin(), positions, 1.0f);
    float loss = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), width, labels.data(), width, nullptr, 0, &loss,
                                       nullptr, 0), 0);
    const double expected = static_cast<double>(positions) * std::log(static_cast<double>(classes));
    EXPECT_NEAR(loss, expected, 1e-4 * expected);
  }
}

// A trained network is sure of most of its answers, and may rule some out.
TEST(Loss, SigmoidOfDistantLogitsIsExact) {
  loss_layer_parameters layer = layer_of(VELTLossFunctionSigmoidCrossEntropy, VELTLossReductionNone, {8});
  layer.label_smoothing = 0;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const float x[8] = {-INFINITY, -16, -12, -8, 8, 12, 16, 20}, labels[8] = {0, 0, 0, 0, 1, 1, 1, 1};
  float losses[8], slopes[8];
  const VELTNDArrayDescriptor in_delta = with_data(slopes);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 8, labels, 8, nullptr, 0, losses, &in_delta, 8), 0);
  for (size_t i = 0; i < 8; ++i) {
    const double e = std::exp(-std::abs(static_cast<double>(x[i]))), slope = e / (1 + e);
    EXPECT_NEAR(losses[i], std::log1p(e), 1e-3 * e + 1e-40) << x[i];
    EXPECT_NEAR(slopes[i], x[i] > 0 ? -slope : slope, 1e-3 * e + 1e-40) << x[i];
  }
  const std::vector<float> ones(8, 1);                 // but what was ruled out must not have been true
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 8, ones.data(), 8, nullptr, 0, losses, nullptr, 0), 0);
  EXPECT_EQ(losses[0], INFINITY);
}

// For probabilities that are as good as certain, too.
TEST(Loss, SlopeOfTheLogarithmIsThatOfTheLoss) {
  const loss_layer_parameters layer = layer_of(VELTLossFunctionLog, VELTLossReductionSum, {4});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const float x[4] = {1, 0.999999f, 0, 1e-6f}, labels[4] = {1, 1, 0, 0};
  float loss = 0, slopes[4];
  const VELTNDArrayDescriptor in_delta = with_data(slopes);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 4, labels, 4, nullptr, 0, &loss, &in_delta, 4), 0);
  EXPECT_THAT(slopes, testing::Pointwise(testing::FloatNear(1e-4f), {-1.0f, -1.0f, 1.0f, 1.0f}));
}

// A weight that all classes of an item share gives the same bits as one for the item, also for a confident network.
TEST(Loss, ClassesMayRepeatTheWeightOfTheirItem) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{24}, {4, 3, 2}}) {
    loss_layer_parameters layer = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    Batch batch(layer.function, 24, sizes.size() == 1 ? 1 : 12, items);
    for (size_t i = 0; i < batch.x.size(); ++i) batch.x[i] += 12 * batch.labels[i];
    const auto gradient = [&](const std::vector<float>& weights) {
      std::vector<float> result(batch.x.size());
      const VELTNDArrayDescriptor in_delta = with_data(result.data());
      float out = 0;
      EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 24, batch.labels.data(), 24,
                                         weights.data(), weights.size(), &out, &in_delta, 24), 0);
      return result;
    };
    std::vector<float> repeated;
    for (const float weight : batch.weights) repeated.insert(repeated.end(), 24, weight);
    EXPECT_EQ(gradient(batch.weights), gradient(repeated));
  }
}

// Items of up to a thousand elements need no memory for a call.
TEST(Loss, SmallImagesAllocateNothing) {
  const loss_layer_parameters layer = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, {10, 10, 10});
  filter_parameters little{};
  little.allocate = [](void** block, size_t, size_t size) {
    *block = size > 4000 ? nullptr : std::malloc(size);
    return *block ? 0 : -1;
  };
  little.release = std::free;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, &little));
  const std::vector<float> x(1000, 0.1f);              // logits and labels
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 1000, x.data(), 1000, nullptr, 0, &loss, nullptr, 0), 0);
  EXPECT_NEAR(loss, 100 * std::log(10), 1e-3);
}

// Other layers take a size without a layout for a vector, too. As classes at many places it would have no loss at all.
TEST(Loss, ClassesNeedNoLayout) {
  loss_layer_parameters layer = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionMean, {4});
  layer.i_desc.layout = 0;
  layer.label_smoothing = 0;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const float x[4] = {}, labels[4] = {0, 1};
  float loss = 0, gradient[4];
  const VELTNDArrayDescriptor in_delta = with_data(gradient);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 4, labels, 4, nullptr, 0, &loss, &in_delta, 4), 0);
  EXPECT_NEAR(loss, std::log(4), 1e-6);
  EXPECT_THAT(gradient, testing::Pointwise(testing::FloatNear(1e-6f), {0.25f, -0.75f, 0.25f, 0.25f}));
}

// The losses themselves, by hand: x = 0.5 and the label 1, alone.
TEST(Loss, ValuesOfEachFunction) {
  const std::pair<VELTLossFunction, double> cases[] = {
      {VELTLossFunctionSigmoidCrossEntropy, 0.5 - 0.95 * 0.5 + std::log(1 + std::exp(-0.5))},
      {VELTLossFunctionMeanSquareError, 0.25},   {VELTLossFunctionHuber, 0.125},
      {VELTLossFunctionLog, -std::log(0.5)},     {VELTLossFunctionCosineDistance, 0.5},
      {VELTLossFunctionHinge, 0.5},              {VELTLossFunctionMeanAbsoluteError, 0.5},
      {VELTLossFunctionCategoricalCrossEntropy, -std::log(0.5)}};
  for (const auto& [function, expected] : cases) {
    const loss_layer_parameters layer = layer_of(function, VELTLossReductionSum, {1});
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const float x = 0.5f, label = 1;
    float out = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, &x, 1, &label, 1, nullptr, 0, &out, nullptr, 0), 0);
    EXPECT_NEAR(out, expected, 1e-6) << function;
  }
}

TEST(Loss, ReductionsDivideByWhatTheySay) {
  const std::vector<float> x = {1, 2, 3, 4}, labels(4), weights = {0, 2, 0, 5};
  const std::pair<VELTLossReduction, float> cases[] = {{VELTLossReductionSum, 88},
                                                       {VELTLossReductionWeightedMean, 88.0f / 7},
                                                       {VELTLossReductionMean, 22},
                                                       {VELTLossReductionNonZeroWeightMean, 44}};
  for (const auto& [reduction, expected] : cases)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeBFloat16}) {
      const loss_layer_parameters layer = layer_of(VELTLossFunctionMeanSquareError, reduction, {1}, type);
      const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
      float out = 0;
      if (type == VELTDataTypeFloat32) {
        float gradient[4];
        const VELTNDArrayDescriptor in_delta = with_data(gradient);
        ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 4, x.data(), 1, labels.data(), 1, weights.data(), 4, &out,
                                           &in_delta, 1), 0);
        EXPECT_FLOAT_EQ(out, expected);
        EXPECT_FLOAT_EQ(gradient[3], 2 * 4 * 5 * expected / 88) << reduction;      // divided as the loss is
      } else {
        std::vector<bf16> narrow[3];
        for (size_t k = 0; k < 3; ++k)
          for (const float each : k == 0 ? x : k == 1 ? labels : weights) narrow[k].push_back(to_bf16(each));
        bf16 result{};
        ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 4, narrow[0].data(), 1, narrow[1].data(), 1, narrow[2].data(),
                                           4, &result, nullptr, 0), 0);
        EXPECT_EQ(result.bits, to_bf16(expected).bits);
      }
    }
}

// Ordinary input gives no NaN: logits far below 0, and probabilities of 0 where the label is 0.
TEST(Loss, ExtremeInputsStayFinite) {
  const std::pair<VELTLossFunction, std::vector<float>> cases[] = {
      {VELTLossFunctionSoftmaxCrossEntropy, {-1000, -1001}}, {VELTLossFunctionCategoricalCrossEntropy, {1, 0}}};
  for (const auto& [function, x] : cases) {
    loss_layer_parameters layer = layer_of(function, VELTLossReductionSum, {2});
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const float labels[] = {1, 0};
    float out = 0, gradient[2], one = 1;
    const VELTNDArrayDescriptor in_delta = with_data(gradient), out_delta = with_data(&one);
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 2, labels, 2, nullptr, 0, &out, nullptr, 0), 0);
    ASSERT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), 1, x.data(), 2, &in_delta, 2, labels, 2, nullptr, 0,
                                               &out_delta, 1), 0);
    EXPECT_TRUE(std::isfinite(out) && std::isfinite(gradient[0]) && std::isfinite(gradient[1])) << function;
  }
}

// Items that only fill up a batch may hold anything.
TEST(Loss, WhatHasNoWeightCountsNothing) {
  const loss_layer_parameters layer = layer_of(VELTLossFunctionCategoricalCrossEntropy, VELTLossReductionSum, {2});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const float x[4] = {0.5f, 0.5f, 0, 0}, labels[4] = {1, 0, 1, 0}, weights[2] = {1, 0};
  float loss = 0, gradient[4];
  const VELTNDArrayDescriptor in_delta = with_data(gradient);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 2, x, 2, labels, 2, weights, 2, &loss, &in_delta, 2), 0);
  EXPECT_FLOAT_EQ(loss, std::log(2.0f));
  EXPECT_THAT(gradient, testing::ElementsAre(-2, 0, 0, 0));
}

loss_layer_parameters yolo(const float* anchors) {
  loss_layer_parameters layer = layer_of(VELTLossFunctionYolo, VELTLossReductionSum, {2 * 2 * 8});
  layer.label_smoothing = 0.5f;
  layer.grid_columns = 2;
  layer.grid_rows = 1;
  layer.num_anchors = 2;
  layer.anchor_box_size = 8;
  layer.scale_xy = 2, layer.scale_wh = 3, layer.scale_object = 5, layer.scale_no_object = 0.5f;
  layer.scale_classification = 2.5f;
  layer.object_minimum_iou = 0.6f, layer.no_object_maximum_iou = 0.4f;
  layer.anchors = anchors;
  return layer;
}

TEST(YoloLoss, GradientsEqualDifferences) {
  const float anchors[] = {1, 1, 3, 2};
  const loss_layer_parameters layer = yolo(anchors);
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  ASSERT_TRUE(filter);
  Batch batch(VELTLossFunctionYolo, 32, 1, 0);
  std::fill(batch.labels.begin(), batch.labels.end(), 0);
  for (const size_t cell : {size_t{0}, size_t{48}}) {                       // of the first and of the second item
    const float object[] = {0.3f, 0.6f, 2.7f, 1.9f, 1, 0, 1, 0};
    std::copy_n(object, 8, &batch.labels[cell]);
    std::copy_n(object + 4, 4, &batch.labels[cell + 12]);                   // the second anchor fits it
  }
  const std::vector<float> expected = differences(filter.get(), batch, 1);
  float out = 0;
  for (const bool adds : {false, true}) {
    std::vector<float> gradient(batch.x.size(), 1);
    VELTNDArrayDescriptor in_delta = with_data(gradient.data());
    in_delta.flags = adds ? VELTNDArrayFlagBackpropAccumulate : 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 32, batch.labels.data(), 32, nullptr, 0,
                                       &out, &in_delta, 32), 0);
    for (size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(gradient[i] - adds, expected[i], 5e-3) << adds << i;
  }

  const VELTNDArrayDescriptor in_delta = with_data(batch.x.data());
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 32, batch.labels.data(), 32, nullptr, 0, &out,
                                     &in_delta, 32), 0);
  EXPECT_THAT(batch.x, testing::Pointwise(testing::FloatNear(5e-3f), expected));
}

// A box lies beside its object, is much too narrow, and knows neither that it has one nor of which class. That of the
// other anchor takes the object for its own, and those of the other cell don't know that they are empty.
TEST(YoloLoss, AddsUpWhatIsWrong) {
  const float anchors[] = {1, 1, 3, 2}, x[32] = {0, 0, 0, 0, 1},
              labels[32] = {0.25f, 0.5f, 3 * std::exp(0.7f), 2, 1, 0, 1, 0, 0, 0, 0, 0, 1, 0, 1, 0};
  const loss_layer_parameters layer = yolo(anchors);
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 32, labels, 32, nullptr, 0, &loss, nullptr, 0), 0);
  const double place = 0.25 * 0.25, size = 0.5 * (0.7 - 0.25), unsure = std::log(2), wrong = std::log(1 + std::exp(1)),
               objects = 5 * unsure + 0.5 * (wrong + 2 * unsure);
  EXPECT_NEAR(loss, 2 * place + 3 * size / 2 + objects / 2 + 2.5 * std::log(3), 1e-4);
}

// All boxes of a large batch are empty, and none is sure of it.
TEST(YoloLoss, OfManyCellsIsExact) {
  const float anchor[] = {1, 1};
  loss_layer_parameters layer = yolo(anchor);
  layer.grid_columns = layer.grid_rows = 512, layer.num_anchors = 1, layer.anchor_box_size = 6;
  layer.i_desc.size[0] = 512 * 512 * 6;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const std::vector<float> zeros(layer.i_desc.size[0]);
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, zeros.data(), zeros.size(), zeros.data(), zeros.size(), nullptr,
                                     0, &loss, nullptr, 0), 0);
  EXPECT_NEAR(loss, layer.scale_no_object * std::log(2.0f), 1e-5f);
}

TEST(Loss, RefusesWhatDoesNotFit) {
  const float anchors[] = {1, 1, 3, 2};
  const auto altered = [](loss_layer_parameters layer, auto change) { return change(layer), layer; };
  const loss_layer_parameters good = layer_of(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {4, 3});
  const loss_layer_parameters image = layer_of(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, {4, 3, 2, 5});
  using layer = loss_layer_parameters;
  const std::pair<layer, const char*> layers[] = {
      {altered(good, [](layer& l) { l.function = 11; }), "unsupported loss function"},
      {altered(good, [](layer& l) { l.i_desc.size[0] = 0; }), "Input width is 0"},
      {altered(good, [](layer& l) { l.i_desc.data_type = VELTDataTypeFloat16; }), "Input must be"},
      {altered(good, [](layer& l) { l.i_desc.stride[1] = 5; }), "Input tensors must be contiguous"},
      {altered(good, [](layer& l) { l.function = VELTLossFunctionSoftmaxCrossEntropy; }), "no dimension for classes"},
      {altered(image, [](layer& l) { l.i_desc.layout = VELTDataLayout3DFirstMajor; }), "must be the slowest dimension"},
      {altered(image, [](layer& l) { l.i_desc.layout = VELTDataLayout4DLastMajor; }), "must be the slowest dimension"},
      {altered(good, [](layer& l) { l.reduction = 5; }), "unknown reduction function"},
      {altered(good, [](layer& l) { l.reduction = VELTLossReductionNone; }), "needs a reduction"},
      {altered(good, [](layer& l) { l.o_desc.size[0] = 2; }), "only allowed with reduction VELTLossReductionNone"},
      {altered(yolo(anchors), [](layer& l) { l.anchor_box_size = 5; }), "anchor box size <= 5"},
      {altered(yolo(anchors), [](layer& l) { l.grid_rows = 1ull << 62; }), "different from expected width"}};
  for (const auto& [given, says] : layers) {
    LogCapture log;
    EXPECT_FALSE(VELTFilterCreateLayerLoss(&given, nullptr)) << says;
    EXPECT_THAT(log.take(), HasSubstr(says));
  }
  const layer without_sizes =
      altered(good, [](layer& l) { l.reduction = VELTLossReductionNone, l.o_desc.size[0] = 0; });
  EXPECT_TRUE(Filter(VELTFilterCreateLayerLoss(&without_sizes, nullptr)));
  layer packed_rows = layer_of(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {3, 4});
  packed_rows.i_desc.layout = VELTDataLayout2DFirstMajor, packed_rows.i_desc.stride[1] = 4;
  EXPECT_TRUE(Filter(VELTFilterCreateLayerLoss(&packed_rows, nullptr)));

  const Filter filter(VELTFilterCreateLayerLoss(&good, nullptr));
  std::vector<float> x(24), out(1);
  const struct { size_t items, in_stride, labels_stride, weights; const char* says; } calls[] = {
      {0, 12, 12, 0, "batch_size is 0"},
      {2, 11, 12, 0, "in_stride is smaller"},
      {1, 0, 11, 0, "labels_stride is smaller"},
      {2, 12, 12, 7, ""}};
  for (const auto& call : calls) {
    LogCapture log;
    EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), call.items, x.data(), call.in_stride, x.data(), call.labels_stride,
                                       call.weights ? x.data() : nullptr, call.weights, out.data(), nullptr, 0), -1);
    EXPECT_THAT(log.take(), HasSubstr(call.says));
  }

  // Gradients are written as the input lies.
  const std::pair<void (*)(VELTNDArrayDescriptor&), const char*> deltas[] = {
      {[](auto& d) { d.data_type = VELTDataTypeFloat16; }, "must have the type of the input"},
      {[](auto& d) { d.stride[1] = 5; }, "must be contiguous"}};
  for (const auto& [change, says] : deltas) {
    VELTNDArrayDescriptor delta = good.i_desc;
    delta.data = x.data();
    change(delta);
    const VELTNDArrayDescriptor one = with_data(out.data());
    LogCapture log;
    EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 12, x.data(), 12, nullptr, 0, out.data(), &delta, 12),
              -1);
    EXPECT_THAT(log.take(), HasSubstr(says));
    EXPECT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), 1, x.data(), 12, &delta, 12, x.data(), 12, nullptr, 0, &one,
                                               1), -1);
    EXPECT_THAT(log.take(), HasSubstr(says));
  }

  // A single row may say how far the next one would be.
  const layer row = layer_of(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {4, 1});
  VELTNDArrayDescriptor delta = row.i_desc;
  delta.data = x.data(), delta.stride[1] = 12;
  EXPECT_EQ(VELTLossFilterApplyBatch(Filter(VELTFilterCreateLayerLoss(&row, nullptr)).get(), 1, x.data(), 4, x.data(), 4,
                                     nullptr, 0, out.data(), &delta, 4), 0);
}

}  // namespace
}  // namespace velt::test
