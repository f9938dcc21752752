/*
 * Checks the loss filters of a neural network library through its C interface: loss values,
 * gradients, reductions, and the refusal of parameters that don't fit. The tests fill a parameter
 * struct with a helper, create a filter from it, hold that in an owning pointer, and apply it to
 * flat fp32 or bf16 arrays. Items follow each other in these arrays, and within an item the
 * classes are the slowest dimension. Gradients are written through a descriptor that points into a
 * buffer of the test, which the call overwrites or, with a flag, adds to. The expected numbers
 * come from closed formulas, or from central differences of the loss itself.
 */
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

// The library hands out filters as untyped pointers, which unique_ptr can only own with a deleter
// of its own. It doesn't call the deleter for null, so a refused creation needs no special
// treatment.
struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

// The number of sizes picks the layout, and the last size changes slowest: {4, 3, 2} is 2 planes
// of 3 rows of 4 elements. Strides stay 0, which the tests use for contiguous data. Nothing checks
// the number of sizes against the room in the descriptor, so callers must keep it small.
VELTNDArrayDescriptor make_descriptor(std::vector<size_t> sizes, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d{};
  d.layout = sizes.size() == 1   ? VELTDataLayoutVector
             : sizes.size() == 2 ? VELTDataLayout2DLastMajor
                                 : VELTDataLayoutImageCHW;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data_type = type;
  return d;
}

// Builds parameters that a test can use directly or change in one field. The output has the shape
// of the input without a reduction, and a single element with one.
loss_layer_parameters make_loss_layer(VELTLossFunction function, VELTLossReduction reduction, std::vector<size_t> sizes,
                                      VELTDataType type = VELTDataTypeFloat32) {
  loss_layer_parameters layer{};
  layer.function = function;
  layer.i_desc = make_descriptor(sizes, type);
  layer.o_desc = reduction == VELTLossReductionNone ? layer.i_desc : make_descriptor({1}, type);
  layer.reduction = reduction;
  // These values are not neutral: a test whose expected loss is that of the plain labels has to
  // set label_smoothing to 0 for the cross entropies of sigmoid and softmax.
  layer.label_smoothing = function == VELTLossFunctionHuber ? 0.75f : 0.1f;
  return layer;
}

// The number of items in a batch, which finite_differences relies on, too. It differs from 1 so
// that mistakes in strides or in weights per item show up.
constexpr size_t items = 3;

// A batch of random inputs, which are probabilities if the loss needs them, with labels that are valid for the loss.
struct Batch {
  size_t width;
  std::vector<float> x, labels, weights;
  Batch(VELTLossFunction function, size_t width, size_t positions, size_t weight_count) : width(width) {
    // The fixed seed gives each batch with the same arguments the same numbers, so a failure can
    // be repeated.
    std::mt19937 random(7);
    const bool takes_probabilities =
        function == VELTLossFunctionLog || function == VELTLossFunctionCategoricalCrossEntropy;
    // Probabilities keep away from 0 and 1 because finite_differences moves them by 1/64. They
    // stay between 0.184 and 0.816, where the logarithms are finite and not too steep.
    std::uniform_real_distribution<float> input_distribution(takes_probabilities ? 0.2f : -2.0f,
                                                             takes_probabilities ? 0.8f : 2.0f);
    for (size_t i = 0; i < items * width; ++i)
      x.push_back(input_distribution(random)), labels.push_back(random() % 3 == 0);
    if (function == VELTLossFunctionSoftmaxCrossEntropy)       // the labels of all classes of a position add up to 1
      for (size_t i = 0; i < items * width; ++i)
        labels[i] = i % width / positions == i % positions % (width / positions);
    // The weights repeat 0.5, 0.75, 1 and 1.25, so neighbouring items or elements differ and a
    // weight applied to the wrong one changes the result.
    for (size_t i = 0; i < weight_count; ++i) weights.push_back(0.5f + 0.25f * static_cast<float>(i % 4));
  }
};

// The size of 1 is only nominal, as the buffers passed here are mostly longer. The calls get the
// distance between items as an argument of its own. The descriptor doesn't own the data, so the
// buffer must outlive the call.
VELTNDArrayDescriptor describe_data(void* data, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d = make_descriptor({1}, type);
  d.data = data;
  return d;
}

// Returns central differences of the loss for each input. Unreduced losses are summed.
std::vector<float> finite_differences(VELTFilter filter, Batch batch, size_t losses) {
  std::vector<float> slopes;
  // Sees the current state of batch.x through its reference. The sum is fp64, since the difference
  // of two nearly equal sums would otherwise lose digits.
  const auto compute_loss = [&] {
    std::vector<float> out(losses);
    // An ASSERT would not compile here, as it returns without a value, and the lambda returns a
    // sum.
    EXPECT_EQ(VELTLossFilterApplyBatch(filter, items, batch.x.data(), batch.width, batch.labels.data(), batch.width,
                                       batch.weights.data(), batch.weights.size(), out.data(), nullptr, 0), 0);
    double sum = 0;
    for (const float value : out) sum += value;
    return sum;
  };
  for (float& x : batch.x) {
    // A step of 1/64 is a power of two, so the divisor 2 * step = 1/32 is exact.
    const float before = x, step = 1.0f / 64;
    x = before + step;
    const double loss_above = compute_loss();
    x = before - step;
    slopes.push_back(static_cast<float>((loss_above - compute_loss()) / (2 * step)));
    // Without this the next slopes would be taken at a point that has moved away from the original
    // batch.
    x = before;
  }
  return slopes;
}

TEST(Loss, GradientsEqualDifferences) {
  // The first shape is 13 classes at one position, the second is 2 classes at 4 * 3 = 12
  // positions.
  const struct { std::vector<size_t> sizes; size_t width, positions; } shapes[] = {{{13}, 13, 1}, {{4, 3, 2}, 24, 12}};
  for (VELTLossFunction function = 1; function <= 10; ++function) {
    // YOLO needs a grid and anchors, which make_loss_layer doesn't set, and has its own tests
    // below.
    if (function == VELTLossFunctionYolo) continue;
    for (const VELTLossReduction reduction : {VELTLossReductionNone, VELTLossReductionSum, VELTLossReductionMean})
      for (const auto& shape : shapes)
        for (const size_t weights : {size_t{0}, size_t{1}, items, items * shape.width}) {
          const loss_layer_parameters layer = make_loss_layer(function, reduction, shape.sizes);
          const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
          ASSERT_TRUE(filter);
          const Batch batch(function, shape.width, shape.positions, weights);
          // These functions add up the classes of a position before they return unreduced losses.
          // For the image shape that gives 3 * 12 = 36 losses instead of 3 * 24 = 72. Function 10
          // does so only if there is more than one position.
          const bool has_position_losses = function == 1 || (function == 10 && shape.positions > 1);
          const size_t losses =
              reduction != VELTLossReductionNone ? 1 : items * (has_position_losses ? shape.positions : shape.width);
          std::vector<float> expected = finite_differences(filter.get(), batch, losses);
          // Without a reduction, the cosine distance returns the dot product, but the gradient of the distance (1 - dot
          // product).
          if (function == VELTLossFunctionCosineDistance && reduction == VELTLossReductionNone)
            for (float& slope : expected) slope = -slope;
          // The mean reduction of softmax sums the losses of an item's positions, but divides the gradient by their
          // number.
          if (function == VELTLossFunctionSoftmaxCrossEntropy && reduction == VELTLossReductionMean)
            for (float& slope : expected) slope /= static_cast<float>(shape.positions);

          // Both gradients start at 1 to tell adding from overwriting: the forward pass adds to
          // its buffer, so 1 is subtracted below, while the backward pass must leave no trace of
          // it. The loss deltas of 2 must double the backward gradient.
          std::vector<float> forward_gradient(batch.x.size(), 1), backward_gradient = forward_gradient, out(losses),
                             loss_deltas(losses, 2);
          VELTNDArrayDescriptor in_delta = describe_data(forward_gradient.data());
          in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
          ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), batch.width, batch.labels.data(),
                                             batch.width, batch.weights.data(), weights, out.data(), &in_delta,
                                             batch.width), 0);
          // The new descriptor has no flags, so the backward pass overwrites its buffer.
          in_delta = describe_data(backward_gradient.data());
          const VELTNDArrayDescriptor out_delta = describe_data(loss_deltas.data());
          ASSERT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), items, batch.x.data(), batch.width, &in_delta,
                                                     batch.width, batch.labels.data(), batch.width,
                                                     batch.weights.data(), weights, &out_delta, losses / items), 0);
          // Hinge and absolute error have a kink, and a difference taken across it is not the
          // slope on either side. For them the expected slope is the forward gradient itself, so
          // only the comparison with the backward pass can fail.
          const bool is_differentiable =
              function != VELTLossFunctionHinge && function != VELTLossFunctionMeanAbsoluteError;
          for (size_t i = 0; i < expected.size(); ++i) {
            const double slope = is_differentiable ? expected[i] : forward_gradient[i] - 1;
            // The tolerance grows with the slope, as the error of the differences does: a slope of
            // 3 may be off by 0.016.
            ASSERT_NEAR(forward_gradient[i] - 1, slope, 4e-3 * (1 + std::abs(slope)))
                << function << " " << reduction << " " << weights << " " << i;
            ASSERT_NEAR(backward_gradient[i], 2 * (forward_gradient[i] - 1), 1e-5)
                << function << " " << reduction << " " << weights;
          }
        }
  }
}

// Logits may differ by large amounts, or be -infinity to exclude a class.
TEST(Loss, SoftmaxOfDistantLogitsIsExact) {
  // The shapes are one position as a vector, one position as an image, and two positions as an
  // image.
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{3}, {1, 1, 3}, {2, 1, 3}}) {
    loss_layer_parameters layer = make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const size_t positions = sizes.size() == 1 ? 1 : sizes[0];
    std::vector<float> x, labels;
    // Each logit is repeated for all positions before the next class follows, as the classes are
    // the slowest dimension.
    for (const float logit : {60.0f, 0.0f, -std::numeric_limits<float>::infinity()})
      x.insert(x.end(), positions, logit);
    for (const float label : {0.0f, 1.0f, 0.0f}) labels.insert(labels.end(), positions, label);
    float loss = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), x.size(), labels.data(), x.size(), nullptr, 0, &loss,
                                       nullptr, 0), 0);
    // The loss of a position is log(exp(60) + exp(0) + 0) - 0, which is 60 in fp32. The excluded
    // class has the label 0, and multiplying that by its infinite logarithm would give NaN.
    EXPECT_FLOAT_EQ(loss, 60 * static_cast<float>(positions));
  }
}

// A running fp32 sum of so many equal losses has a relative error of a hundredth.
TEST(Loss, OfLargeImagesIsExact) {
  constexpr size_t width = 1 << 20;
  const std::vector<float> x(width, 0.1f), labels(width);
  const loss_layer_parameters layer =
      make_loss_layer(VELTLossFunctionMeanAbsoluteError, VELTLossReductionMean, {width});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), width, labels.data(), width, nullptr, 0, &loss, nullptr,
                                     0), 0);
  // The labels are 0, so each loss is 0.1 and so is their mean. The tolerance is a relative error
  // of 1e-4, a hundred times less than that of a running sum.
  EXPECT_NEAR(loss, 0.1f, 1e-5f);
}

// A running fp32 sum of so many equal weights has a relative error of a hundredth.
TEST(Loss, WeightedMeanOfLargeImagesIsExact) {
  constexpr size_t width = 1 << 20;
  const std::vector<float> x(items * width, 0.5f), labels(x.size()), weights(x.size(), 0.1f);
  const loss_layer_parameters layer =
      make_loss_layer(VELTLossFunctionMeanAbsoluteError, VELTLossReductionWeightedMean, {width});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, x.data(), width, labels.data(), width, weights.data(),
                                     weights.size(), &loss, nullptr, 0), 0);
  // The expected loss is 0.5 / 2^20, as this reduction divides by the sum of the weights and also
  // by the width of an item. Multiplying by the width brings it back to a range where the
  // tolerance means something.
  EXPECT_NEAR(loss * width, 0.5f, 1e-4f);
}

// An untrained network gives all classes the same probability, and with label smoothing all of them contribute.
TEST(Loss, SoftmaxOfVeryManyClassesIsExact) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{1 << 20}, {2, 1, 1 << 18}}) {
    const size_t positions = sizes.size() == 1 ? 1 : 2, classes = sizes.back(), width = positions * classes;
    const loss_layer_parameters layer =
        make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const std::vector<float> x(width, 0.5f);
    std::vector<float> labels(width);
    // The first elements are class 0 of each position, so every position has exactly one label of
    // 1.
    std::fill_n(labels.begin(), positions, 1.0f);
    float loss = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), width, labels.data(), width, nullptr, 0, &loss,
                                       nullptr, 0), 0);
    // Equal logits give each class the probability 1 / classes, so the loss of a position is
    // log(classes), however smoothing spreads the label. That is 13.86 for 2^20 classes, and 2 *
    // 12.48 for two positions of 2^18.
    const double expected = static_cast<double>(positions) * std::log(static_cast<double>(classes));
    EXPECT_NEAR(loss, expected, 1e-4 * expected);
  }
}

// A trained network has logits far from 0, or -infinity to exclude a class.
TEST(Loss, SigmoidOfDistantLogitsIsExact) {
  loss_layer_parameters layer = make_loss_layer(VELTLossFunctionSigmoidCrossEntropy, VELTLossReductionNone, {8});
  layer.label_smoothing = 0;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  // Each logit agrees with its label, so the true losses and slopes are tiny and any rounding
  // error near 1 stands out.
  const float x[8] = {-INFINITY, -16, -12, -8, 8, 12, 16, 20}, labels[8] = {0, 0, 0, 0, 1, 1, 1, 1};
  float losses[8], slopes[8];
  const VELTNDArrayDescriptor in_delta = describe_data(slopes);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 8, labels, 8, nullptr, 0, losses, &in_delta, 8), 0);
  for (size_t i = 0; i < 8; ++i) {
    // Both the loss log1p(e) and the slope e / (1 + e) depend only on the distance from 0. For a
    // logit of 20, e is 2e-9, while the sigmoid rounds to 1 in fp32: subtracting the label from it
    // would give 0 and fail.
    const double e = std::exp(-std::abs(static_cast<double>(x[i]))), slope = e / (1 + e);
    // The tolerance is relative to e. For -infinity e is 0, which leaves only 1e-40, so the loss
    // must be practically 0 and not NaN.
    EXPECT_NEAR(losses[i], std::log1p(e), 1e-3 * e + 1e-40) << x[i];
    EXPECT_NEAR(slopes[i], x[i] > 0 ? -slope : slope, 1e-3 * e + 1e-40) << x[i];
  }
  const std::vector<float> ones(8, 1);                 // the loss is infinite if an excluded class has the label 1
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 8, ones.data(), 8, nullptr, 0, losses, nullptr, 0), 0);
  EXPECT_EQ(losses[0], INFINITY);
}

// The gradient must be right for probabilities of 0 and 1, too.
TEST(Loss, SlopeOfTheLogarithmIsThatOfTheLoss) {
  const loss_layer_parameters layer = make_loss_layer(VELTLossFunctionLog, VELTLossReductionSum, {4});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  // The slope is -1 / x for the label 1 and 1 / (1 - x) for the label 0. At x = 1 and x = 0 the
  // term of the other label would be 0 / 0, and must not turn the slope into NaN.
  const float x[4] = {1, 0.999999f, 0, 1e-6f}, labels[4] = {1, 1, 0, 0};
  float loss = 0, slopes[4];
  const VELTNDArrayDescriptor in_delta = describe_data(slopes);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 4, labels, 4, nullptr, 0, &loss, &in_delta, 4), 0);
  EXPECT_THAT(slopes, testing::Pointwise(testing::FloatNear(1e-4f), {-1.0f, -1.0f, 1.0f, 1.0f}));
}

// Weights per class that are equal within each item must give the same bits as weights per item, also for logits far
// from 0.
TEST(Loss, ClassesMayRepeatTheWeightOfTheirItem) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{24}, {4, 3, 2}}) {
    loss_layer_parameters layer = make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, sizes);
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    Batch batch(layer.function, 24, sizes.size() == 1 ? 1 : 12, items);
    // Raises the logit of the labelled class by 12, so that its probability is close to 1.
    for (size_t i = 0; i < batch.x.size(); ++i) batch.x[i] += 12 * batch.labels[i];
    const auto compute_gradient = [&](const std::vector<float>& weights) {
      std::vector<float> result(batch.x.size());
      const VELTNDArrayDescriptor in_delta = describe_data(result.data());
      float out = 0;
      EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 24, batch.labels.data(), 24,
                                         weights.data(), weights.size(), &out, &in_delta, 24), 0);
      return result;
    };
    std::vector<float> repeated;
    // Turns 3 weights into 3 * 24 = 72, one per element. The number of weights alone tells the
    // call which kind it gets.
    for (const float weight : batch.weights) repeated.insert(repeated.end(), 24, weight);
    // Compares without a tolerance, so both kinds of weights must go through the same arithmetic
    // in the same order.
    EXPECT_EQ(compute_gradient(batch.weights), compute_gradient(repeated));
  }
}

// A call for items of up to 1000 elements needs no scratch memory.
TEST(Loss, SmallImagesAllocateNothing) {
  const loss_layer_parameters layer =
      make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, {10, 10, 10});
  filter_parameters limited_memory{};
  // Requests above 4000 bytes, the size of 1000 fp32 values, fail as if memory had run out. The
  // blocks come from malloc, so release has to be free.
  limited_memory.allocate = [](void** block, size_t, size_t size) {
    *block = size > 4000 ? nullptr : std::malloc(size);
    return *block ? 0 : -1;
  };
  limited_memory.release = std::free;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, &limited_memory));
  const std::vector<float> x(1000, 0.1f);              // used as logits and as labels
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 1000, x.data(), 1000, nullptr, 0, &loss, nullptr,
                                     0), 0);
  // The 10 classes of each of the 100 positions have equal logits, and labels of 0.1 that add up
  // to 1. Smoothing leaves these at 0.9 * 0.1 + 0.1 / 10 = 0.1, so each position loses log(10).
  EXPECT_NEAR(loss, 100 * std::log(10), 1e-3);
}

// As in other layers, a descriptor with one size and without a layout is a vector. If it were taken for one class at
// each of many positions, the loss would always be 0.
TEST(Loss, ClassesNeedNoLayout) {
  loss_layer_parameters layer = make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionMean, {4});
  layer.i_desc.layout = 0;
  layer.label_smoothing = 0;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const float x[4] = {}, labels[4] = {0, 1};
  float loss = 0, gradient[4];
  const VELTNDArrayDescriptor in_delta = describe_data(gradient);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 4, labels, 4, nullptr, 0, &loss, &in_delta, 4), 0);
  EXPECT_NEAR(loss, std::log(4), 1e-6);
  // The gradient is the probability minus the label: 0.25 for each class, and 0.25 - 1 for the
  // labelled one.
  EXPECT_THAT(gradient, testing::Pointwise(testing::FloatNear(1e-6f), {0.25f, -0.75f, 0.25f, 0.25f}));
}

// The expected losses are computed by hand for x = 0.5 and the label 1.
TEST(Loss, ValuesOfEachFunction) {
  const std::pair<VELTLossFunction, double> cases[] = {
      {VELTLossFunctionSigmoidCrossEntropy, 0.5 - 0.95 * 0.5 + std::log(1 + std::exp(-0.5))},
      {VELTLossFunctionMeanSquareError, 0.25},   {VELTLossFunctionHuber, 0.125},
      {VELTLossFunctionLog, -std::log(0.5)},     {VELTLossFunctionCosineDistance, 0.5},
      {VELTLossFunctionHinge, 0.5},              {VELTLossFunctionMeanAbsoluteError, 0.5},
      {VELTLossFunctionCategoricalCrossEntropy, -std::log(0.5)}};
  for (const auto& [function, expected] : cases) {
    const loss_layer_parameters layer = make_loss_layer(function, VELTLossReductionSum, {1});
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const float x = 0.5f, label = 1;
    float out = 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, &x, 1, &label, 1, nullptr, 0, &out, nullptr, 0), 0);
    EXPECT_NEAR(out, expected, 1e-6) << function;
  }
}

TEST(Loss, ReductionsDivideByWhatTheySay) {
  const std::vector<float> x = {1, 2, 3, 4}, labels(4), weights = {0, 2, 0, 5};
  // The weighted squares are 2 * 4 + 5 * 16 = 88. The divisors are the sum of the weights, 2 + 5 =
  // 7, then the number of elements, 4, and last the number of weights that aren't 0, 2.
  const std::pair<VELTLossReduction, float> cases[] = {{VELTLossReductionSum, 88},
                                                       {VELTLossReductionWeightedMean, 88.0f / 7},
                                                       {VELTLossReductionMean, 22},
                                                       {VELTLossReductionNonZeroWeightMean, 44}};
  for (const auto& [reduction, expected] : cases)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeBFloat16}) {
      const loss_layer_parameters layer = make_loss_layer(VELTLossFunctionMeanSquareError, reduction, {1}, type);
      const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
      float out = 0;
      if (type == VELTDataTypeFloat32) {
        float gradient[4];
        const VELTNDArrayDescriptor in_delta = describe_data(gradient);
        ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 4, x.data(), 1, labels.data(), 1, weights.data(), 4, &out,
                                           &in_delta, 1), 0);
        EXPECT_FLOAT_EQ(out, expected);
        // the gradient has the same divisor as the loss
        EXPECT_FLOAT_EQ(gradient[3], 2 * 4 * 5 * expected / 88) << reduction;
      } else {
        std::vector<bf16> bf16_inputs[3];
        for (size_t k = 0; k < 3; ++k)
          for (const float value : k == 0 ? x : k == 1 ? labels : weights) bf16_inputs[k].push_back(to_bf16(value));
        bf16 result{};
        ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 4, bf16_inputs[0].data(), 1, bf16_inputs[1].data(), 1,
                                           bf16_inputs[2].data(), 4, &result, nullptr, 0),
                  0);
        // The inputs and three of the results are exact in bf16. Only 88 / 7 = 12.571 is rounded,
        // to 12.5625.
        EXPECT_EQ(result.bits, to_bf16(expected).bits);
      }
    }
}

// Common inputs must not give NaN: logits far below 0, and probabilities of 0 for classes with the label 0.
TEST(Loss, ExtremeInputsStayFinite) {
  const std::pair<VELTLossFunction, std::vector<float>> cases[] = {
      {VELTLossFunctionSoftmaxCrossEntropy, {-1000, -1001}}, {VELTLossFunctionCategoricalCrossEntropy, {1, 0}}};
  for (const auto& [function, x] : cases) {
    loss_layer_parameters layer = make_loss_layer(function, VELTLossReductionSum, {2});
    layer.label_smoothing = 0;
    const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
    const float labels[] = {1, 0};
    float out = 0, gradient[2], one = 1;
    const VELTNDArrayDescriptor in_delta = describe_data(gradient), out_delta = describe_data(&one);
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 2, labels, 2, nullptr, 0, &out, nullptr, 0), 0);
    ASSERT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), 1, x.data(), 2, &in_delta, 2, labels, 2, nullptr, 0,
                                               &out_delta, 1), 0);
    EXPECT_TRUE(std::isfinite(out) && std::isfinite(gradient[0]) && std::isfinite(gradient[1])) << function;
  }
}

// Items that pad a batch have the weight 0, and may have any values.
TEST(Loss, WhatHasNoWeightCountsNothing) {
  const loss_layer_parameters layer =
      make_loss_layer(VELTLossFunctionCategoricalCrossEntropy, VELTLossReductionSum, {2});
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  // The second item has a probability of 0 for its labelled class, so its loss is infinite by
  // itself. Multiplying that by the weight 0 would give NaN.
  const float x[4] = {0.5f, 0.5f, 0, 0}, labels[4] = {1, 0, 1, 0}, weights[2] = {1, 0};
  float loss = 0, gradient[4];
  const VELTNDArrayDescriptor in_delta = describe_data(gradient);
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 2, x, 2, labels, 2, weights, 2, &loss, &in_delta, 2), 0);
  EXPECT_FLOAT_EQ(loss, std::log(2.0f));
  // The slope of the labelled class is -1 / 0.5 = -2. The matcher compares exactly, so the item
  // without weight must leave true zeros.
  EXPECT_THAT(gradient, testing::ElementsAre(-2, 0, 0, 0));
}

// An item has 2 columns * 1 row * 2 anchors * 8 values = 32 elements. The 8 values of a box are 4
// for its position and size, 1 for the object and 3 for the classes. The layer only points to the
// anchors, a width and a height for each, so the caller's array must stay alive while the layer is
// in use.
loss_layer_parameters make_yolo_layer(const float* anchors) {
  loss_layer_parameters layer = make_loss_layer(VELTLossFunctionYolo, VELTLossReductionSum, {2 * 2 * 8});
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
  const loss_layer_parameters layer = make_yolo_layer(anchors);
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  ASSERT_TRUE(filter);
  Batch batch(VELTLossFunctionYolo, 32, 1, 0);
  // Clears the random labels, which would describe meaningless boxes. The random inputs stay.
  std::fill(batch.labels.begin(), batch.labels.end(), 0);
  // first cell of the first and of the second item
  for (const size_t cell : {size_t{0}, size_t{48}}) {
    // Centre, size, a 1 for the object, and the second of three classes.
    const float object[] = {0.3f, 0.6f, 2.7f, 1.9f, 1, 0, 1, 0};
    // A cell has 2 * 8 = 16 values. Offset 48 lies 16 values into the second item, which starts at
    // 32. The third item keeps no object at all.
    std::copy_n(object, 8, &batch.labels[cell]);
    // Sets only the object and the classes of the second anchor. The four values of its box stay
    // 0, as the box is given once, with the first anchor.
    std::copy_n(object + 4, 4, &batch.labels[cell + 12]);                   // its size fits the second anchor
  }
  const std::vector<float> expected = finite_differences(filter.get(), batch, 1);
  float out = 0;
  for (const bool accumulates : {false, true}) {
    // The buffer starts at 1, which has to vanish without the flag and to remain as an offset of 1
    // with it.
    std::vector<float> gradient(batch.x.size(), 1);
    VELTNDArrayDescriptor in_delta = describe_data(gradient.data());
    in_delta.flags = accumulates ? VELTNDArrayFlagBackpropAccumulate : 0;
    ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 32, batch.labels.data(), 32, nullptr, 0,
                                       &out, &in_delta, 32), 0);
    for (size_t i = 0; i < expected.size(); ++i)
      ASSERT_NEAR(gradient[i] - accumulates, expected[i], 5e-3) << accumulates << i;
  }

  // Writes the gradient over the inputs it is computed from, so the filter must read an input
  // before it replaces it. This has to come last because it destroys the batch.
  const VELTNDArrayDescriptor in_delta = describe_data(batch.x.data());
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), items, batch.x.data(), 32, batch.labels.data(), 32, nullptr, 0, &out,
                                     &in_delta, 32), 0);
  EXPECT_THAT(batch.x, testing::Pointwise(testing::FloatNear(5e-3f), expected));
}

// The object in the first cell belongs to the second anchor, whose box has the wrong position, is much too narrow, and
// has logits of 0 for the object and its class. The first anchor claims the object, too, with a logit of 1. The logits
// of the other cell, which has no object, are 0.
TEST(YoloLoss, AddsUpWhatIsWrong) {
  const float anchors[] = {1, 1, 3, 2}, x[32] = {0, 0, 0, 0, 1},
              labels[32] = {0.25f, 0.5f, 3 * std::exp(0.7f), 2, 1, 0, 1, 0, 0, 0, 0, 0, 1, 0, 1, 0};
  const loss_layer_parameters layer = make_yolo_layer(anchors);
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x, 32, labels, 32, nullptr, 0, &loss, nullptr, 0), 0);
  // The sigmoid of 0 puts the centre at 0.5, which is wrong by 0.25 in one direction only. The
  // logarithm of the width is wrong by 0.7, past the threshold of 0.5 set in make_yolo_layer, so
  // its loss is linear: 0.5 * (0.7 - 0.25) = 0.225. The height equals that of the anchor and adds
  // nothing.
  const double position_loss = 0.25 * 0.25, size_loss = 0.5 * (0.7 - 0.25), uncertain_loss = std::log(2),
               wrong_loss = std::log(1 + std::exp(1)),
               object_loss = 5 * uncertain_loss + 0.5 * (wrong_loss + 2 * uncertain_loss);
  // The object losses are divided by the 2 cells, and three equal class logits cost log(3). The
  // sum is 0.125 + 0.3375 + 2.4078 + 2.7465 = 5.617.
  EXPECT_NEAR(loss, 2 * position_loss + 3 * size_loss / 2 + object_loss / 2 + 2.5 * std::log(3), 1e-4);
}

// No cell has an object, and all logits are 0. A running fp32 sum of so many losses would be inexact.
TEST(YoloLoss, OfManyCellsIsExact) {
  const float anchor[] = {1, 1};
  loss_layer_parameters layer = make_yolo_layer(anchor);
  layer.grid_columns = layer.grid_rows = 512, layer.num_anchors = 1, layer.anchor_box_size = 6;
  // The width has to follow the grid, as a layer whose width isn't columns * rows * anchors * box
  // size is refused.
  layer.i_desc.size[0] = 512 * 512 * 6;
  const Filter filter(VELTFilterCreateLayerLoss(&layer, nullptr));
  const std::vector<float> zeros(layer.i_desc.size[0]);
  float loss = 0;
  ASSERT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, zeros.data(), zeros.size(), zeros.data(), zeros.size(), nullptr,
                                     0, &loss, nullptr, 0), 0);
  // Each of the 2^18 cells loses 0.5 * log(2), and the division by their number leaves the loss of
  // one, 0.347.
  EXPECT_NEAR(loss, layer.scale_no_object * std::log(2.0f), 1e-5f);
}

TEST(Loss, RefusesWhatDoesNotFit) {
  const float anchors[] = {1, 1, 3, 2};
  // Takes the layer by value, so each case differs from a valid layer in its own change and the
  // original stays intact.
  const auto with_change = [](loss_layer_parameters layer, auto change) { return change(layer), layer; };
  const loss_layer_parameters valid_layer =
      make_loss_layer(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {4, 3});
  const loss_layer_parameters image_layer =
      make_loss_layer(VELTLossFunctionSoftmaxCrossEntropy, VELTLossReductionSum, {4, 3, 2, 5});
  using layer = loss_layer_parameters;
  const std::pair<layer, const char*> layers[] = {
      {with_change(valid_layer, [](layer& l) { l.function = 11; }), "unsupported loss function"},
      {with_change(valid_layer, [](layer& l) { l.i_desc.size[0] = 0; }), "Input width is 0"},
      {with_change(valid_layer, [](layer& l) { l.i_desc.data_type = VELTDataTypeFloat16; }), "Input must be"},
      {with_change(valid_layer, [](layer& l) { l.i_desc.stride[1] = 5; }), "Input tensors must be contiguous"},
      {with_change(valid_layer, [](layer& l) { l.function = VELTLossFunctionSoftmaxCrossEntropy; }),
       "no dimension for classes"},
      {with_change(image_layer, [](layer& l) { l.i_desc.layout = VELTDataLayout3DFirstMajor; }),
       "must be the slowest dimension"},
      {with_change(image_layer, [](layer& l) { l.i_desc.layout = VELTDataLayout4DLastMajor; }),
       "must be the slowest dimension"},
      {with_change(valid_layer, [](layer& l) { l.reduction = 5; }), "unknown reduction function"},
      {with_change(valid_layer, [](layer& l) { l.reduction = VELTLossReductionNone; }), "needs a reduction"},
      {with_change(valid_layer, [](layer& l) { l.o_desc.size[0] = 2; }),
       "only allowed with reduction VELTLossReductionNone"},
      {with_change(make_yolo_layer(anchors), [](layer& l) { l.anchor_box_size = 5; }), "anchor box size <= 5"},
      {with_change(make_yolo_layer(anchors), [](layer& l) { l.grid_rows = 1ull << 62; }),
       "different from expected width"}};
  for (const auto& [parameters, message] : layers) {
    LogCapture log;
    EXPECT_FALSE(VELTFilterCreateLayerLoss(&parameters, nullptr)) << message;
    EXPECT_THAT(log.take(), HasSubstr(message));
  }
  // An output size of 0 counts as not given, so it is accepted without a reduction, while the
  // single element of valid_layer is refused above.
  const layer without_sizes =
      with_change(valid_layer, [](layer& l) { l.reduction = VELTLossReductionNone, l.o_desc.size[0] = 0; });
  EXPECT_TRUE(Filter(VELTFilterCreateLayerLoss(&without_sizes, nullptr)));
  layer packed_rows = make_loss_layer(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {3, 4});
  // In this layout a row has size[1] = 4 elements, so a stride of 4 leaves no gap.
  packed_rows.i_desc.layout = VELTDataLayout2DFirstMajor, packed_rows.i_desc.stride[1] = 4;
  EXPECT_TRUE(Filter(VELTFilterCreateLayerLoss(&packed_rows, nullptr)));

  const Filter filter(VELTFilterCreateLayerLoss(&valid_layer, nullptr));
  // Room for two items of 4 * 3 = 12 elements, used as inputs, labels and weights alike.
  std::vector<float> x(24), out(1);
  const struct { size_t items, in_stride, labels_stride, weights; const char* message; } calls[] = {
      {0, 12, 12, 0, "batch_size is 0"},
      {2, 11, 12, 0, "in_stride is smaller"},
      {1, 0, 11, 0, "labels_stride is smaller"},
      {2, 12, 12, 7, ""}};
  for (const auto& call : calls) {
    LogCapture log;
    EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), call.items, x.data(), call.in_stride, x.data(), call.labels_stride,
                                       call.weights ? x.data() : nullptr, call.weights, out.data(), nullptr, 0), -1);
    EXPECT_THAT(log.take(), HasSubstr(call.message));
  }

  // The gradient of the input must have the type and the strides of the input.
  const std::pair<void (*)(VELTNDArrayDescriptor&), const char*> deltas[] = {
      {[](auto& d) { d.data_type = VELTDataTypeFloat16; }, "must have the type of the input"},
      {[](auto& d) { d.stride[1] = 5; }, "must be contiguous"}};
  for (const auto& [change, message] : deltas) {
    // Starts from the descriptor of the input, which fits, so the change is the only reason to
    // refuse it. Both passes have to check it.
    VELTNDArrayDescriptor delta = valid_layer.i_desc;
    delta.data = x.data();
    change(delta);
    const VELTNDArrayDescriptor out_delta = describe_data(out.data());
    LogCapture log;
    EXPECT_EQ(VELTLossFilterApplyBatch(filter.get(), 1, x.data(), 12, x.data(), 12, nullptr, 0, out.data(), &delta, 12),
              -1);
    EXPECT_THAT(log.take(), HasSubstr(message));
    EXPECT_EQ(VELTLossFilterApplyBackwardBatch(filter.get(), 1, x.data(), 12, &delta, 12, x.data(), 12, nullptr, 0,
                                               &out_delta, 1),
              -1);
    EXPECT_THAT(log.take(), HasSubstr(message));
  }

  // The stride between rows doesn't matter if there is only one row.
  const layer single_row = make_loss_layer(VELTLossFunctionMeanSquareError, VELTLossReductionSum, {4, 1});
  VELTNDArrayDescriptor delta = single_row.i_desc;
  delta.data = x.data(), delta.stride[1] = 12;
  // The temporary filter lives until the end of the full expression, and so throughout the call.
  EXPECT_EQ(VELTLossFilterApplyBatch(Filter(VELTFilterCreateLayerLoss(&single_row, nullptr)).get(), 1, x.data(), 4,
                                     x.data(), 4, nullptr, 0, out.data(), &delta, 4),
            0);
}

}  // namespace
}  // namespace velt::test
