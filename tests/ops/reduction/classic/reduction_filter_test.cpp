/*
 * Checks reductions through both entry points, the direct call and the created filter, and then
 * their gradients. describe() builds the tensor descriptors that the tests put into layer
 * parameters. The forward tests compare with results worked out by hand, and the refusal test
 * expects exact messages from both entry points. For gradients, trained_layer bundles the operands
 * with a loss, so that nudging one element and running the layer again gives a numeric slope to
 * hold against the backward pass. The last tests cover precision over many items and operands that
 * are left out.
 */
#include "foundation/element.h"
#include "kernels/reduction/reduction.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt {
namespace {

using sizes = std::vector<size_t>;

// The defaults describe an fp32 tensor without data, which suits filters, as they get their input
// and output pointers when they are applied. The descriptor keeps the pointer, so the data must
// outlive it.
VELTNDArrayDescriptor describe(const sizes& size, const void* data = nullptr, VELTDataType type = VELTDataTypeFloat32,
                               bool first_major = false) {
  VELTNDArrayDescriptor d{};
  // The number of dimensions goes into the bits from 16 up, and the lowest bit makes the first
  // dimension the major one. Three dimensions give 0x38000, or 0x38001 with the first one major.
  d.layout = static_cast<VELTDataLayout>(size.size() << 16 | 0x8000 | (first_major ? 1 : 0));
  std::ranges::copy(size, d.size);
  d.data = const_cast<void*>(data);
  d.data_type = type;
  return d;
}

TEST(ReductionFilter, DirectlyOverDimensionsThatAreNoNeighbours) {
  std::vector<float> x(24), y(3);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i);
  // Direct calls allow different layouts of input and output.
  for (const bool first_major : {false, true}) {
    // Sums over dimensions 0 and 2 and keeps the middle one, b. With the last dimension major, an
    // element's value is a + 4b + 12c, which adds up to 60 + 32b. With the first one major it is
    // 6a + 2b + c, which adds up to 76 + 16b.
    const reduction_layer_parameters layer{describe({4, 3, 2}, x.data(), VELTDataTypeFloat32, first_major),
                                           describe({1, 3, 1}, y.data(), VELTDataTypeFloat32, true),
                                           {}, VELTReductionSum, 0};
    ASSERT_EQ(VELTDirectApplyReduction(&layer, nullptr), 0);
    EXPECT_EQ(y, first_major ? (std::vector<float>{76, 92, 108}) : (std::vector<float>{60, 92, 124}));
  }
}

TEST(ReductionFilter, BatchesShareTheirWeights) {
  // Items start 4 elements apart but have 3, so the -1 at the end of each is a gap. The weighted
  // items are 4, 0, 6 and 1, 0, 3. The zero weight hides the 100 from the maximum, lowers the
  // count of MeanNonZero to 2 (10 / 2 = 5) and makes All false.
  const float x[] = {4, 100, 2, -1, 1, 1, 1, -1}, w[] = {1, 0, 3};
  const struct { VELTReductionFunction function; float results[2]; } cases[] = {
      {VELTReductionMeanNonZero, {5, 2}}, {VELTReductionMean, {10 / 3.0f, 4 / 3.0f}}, {VELTReductionMax, {6, 3}},
      {VELTReductionSumSquare, {52, 10}}, {VELTReductionArgMax, {2, 2}},               {VELTReductionAll, {0, 0}}};
  for (const auto& [function, results] : cases) {
    const reduction_layer_parameters layer{describe({3}), describe({1}), describe({3}, w), function, 0};
    const VELTFilter filter = VELTFilterCreateLayerReduction(&layer, nullptr);
    ASSERT_NE(filter, nullptr);
    float y[4] = {7, 7, 7, 7};
    EXPECT_EQ(VELTFilterApplyBatch(filter, 2, x, 4, y, 2), 0);
    EXPECT_FLOAT_EQ(y[0], results[0]) << function;
    EXPECT_FLOAT_EQ(y[2], results[1]) << function;
    // Outputs are 2 apart, so the element between them must keep its filler.
    EXPECT_EQ(y[1], 7);
    VELTFilterDestroy(filter);
  }
}

TEST(ReductionFilter, RefusesWhatDoesNotFit) {
  // All cases share these 64 floats, even the one whose axis claims 2^31 + 1 elements, so a layer
  // must be refused before its data is read.
  const float data[64] = {};
  const auto make_layer = [&](const sizes& in, const sizes& out, VELTReductionFunction function,
                              VELTDataType out_type = VELTDataTypeFloat32, const sizes& weights = {}) {
    return reduction_layer_parameters{describe(in, data), describe(out, data, out_type),
                                      weights.empty() ? VELTNDArrayDescriptor{} : describe(weights, data), function, 0};
  };
  reduction_layer_parameters half_weights = make_layer({3}, {1}, VELTReductionSum, VELTDataTypeFloat32, {3});
  half_weights.w_desc.data_type = VELTDataTypeFloat16;
  // A null direct_message means that both entry points report the same text. In the last case the
  // places run from 0 to 2^31, one more than the largest int32.
  const struct { reduction_layer_parameters layer; const char *create_message, *direct_message; } cases[] = {
      {make_layer({3}, {1}, 15), "VELT Reduction Create: Invalid reduction function 15\n", nullptr},
      {make_layer({3}, {1}, 17), "VELT Reduction Create: Invalid reduction function 17\n", nullptr},
      {make_layer({3}, {1}, VELTReductionSum, VELTDataTypeFloat16),
       "VELT Reduction: Unsupported data type combination for 6\n", nullptr},
      {half_weights, "VELT Reduction Create: weight data type does not match input\n", nullptr},
      {make_layer({3}, {1, 1}, VELTReductionSum),
       "VELT Reduction Create: i_desc and o_desc must have the same number of dimensions (1 vs 2)", nullptr},
      {make_layer({3}, {1}, VELTReductionSum, VELTDataTypeFloat32, {2}),
       "VELT Reduction Create: i_desc and w_desc dimensions must have the same size (dimension 0: 3 vs 2)", nullptr},
      {make_layer({2, 3}, {2, 2}, VELTReductionSum),
       "VELT Reduction Create: i_desc and o_desc dimensions must have the same size, or o_desc.size[d] must be 1 to "
       "indicate reduction (dimension 1: 3 vs 2)",
       nullptr},
      {make_layer({3}, {4}, VELTReductionSum),
       "VELT Reduction Create: i_desc and o_desc dimensions must have the same size, or o_desc.size[d] must be 1 to "
       "indicate reduction (dimension 0: 3 vs 4)",
       "VELT Reduction Direct Apply: Size of the dimensions of the output can not be greater than the size of the "
       "input\n"},
      {make_layer({2, 3}, {1, 1}, VELTReductionArgMax),
       "VELT Reduction Create: ArgMin/ArgMax reduction is only supported on a single axis",
       "VELT Reduction Direct Apply: ArgMin/ArgMax reduction is only supported on a single axis"},
      {make_layer({(size_t{1} << 31) + 1}, {1}, VELTReductionArgMin, VELTDataTypeInt32),
       "VELT Reduction Create: the axis has more elements than the type of their places can tell apart",
       "VELT Reduction Direct Apply: the axis has more elements than the type of their places can tell apart"}};
  test::LogCapture log;
  // Each call's messages are taken before the next call, so a message can't be credited to the
  // wrong entry point.
  for (const auto& [parameters, create_message, direct_message] : cases) {
    EXPECT_EQ(VELTFilterCreateLayerReduction(&parameters, nullptr), nullptr);
    EXPECT_EQ(log.take(), create_message);
    EXPECT_EQ(VELTDirectApplyReduction(&parameters, nullptr), -1);
    EXPECT_EQ(log.take(), direct_message ? direct_message : create_message);
  }
}

// --- Gradients -----------------------------------------------------------------------------------------------------

constexpr size_t n = 24, batch = 2;

struct trained_layer {
  std::vector<float> x, w;
  sizes shape;
  VELTReductionFunction function;
  bool weighted;

  // The weights are passed by pointer to w, so the result must not be used after w has been
  // resized or destroyed.
  reduction_layer_parameters parameters() const {
    return {describe({4, 3, 2}), describe(shape),
            weighted ? describe({4, 3, 2}, w.data()) : VELTNDArrayDescriptor{}, function, 0.5f};
  }
  size_t output_count() const { return shape[0] * shape[1] * shape[2]; }
  // Creates a new filter for each run from the current operands, so a change to w takes effect
  // just like one to x.
  std::vector<float> run() const {
    std::vector<float> y(batch * output_count());
    const reduction_layer_parameters layer = parameters();
    const VELTFilter filter = VELTFilterCreateLayerReduction(&layer, nullptr);
    EXPECT_EQ(VELTFilterApplyBatch(filter, batch, x.data(), n, y.data(), output_count()), 0);
    VELTFilterDestroy(filter);
    return y;
  }
  // Returns the sum of all outputs, weighted with different factors.
  double loss() const {
    const std::vector<float> y = run();
    double sum = 0;
    // The factors repeat 1, 1.25, 1.5, 1.75, 2. The test below must fill dy with the same ones,
    // because they are the derivatives of this loss by the outputs.
    for (size_t i = 0; i < y.size(); ++i) sum += y[i] * (1 + 0.25 * static_cast<double>(i % 5));
    return sum;
  }
};

TEST(ReductionFilter, GradientsEqualFiniteDifferences) {
  // Going through the kernels' own table brings in each function that has a derivative there
  // without a list to maintain here. The shapes reduce two outer axes, the middle axis and the
  // last axis.
  for (const reduction_function& row : reduction_functions)
    for (const sizes& shape : {sizes{1, 3, 1}, sizes{4, 1, 2}, sizes{4, 3, 1}})
      for (const bool weighted : {false, true}) {
        if (row.derivative == reduction_derivative::none) continue;
        const VELTReductionFunction function = row.function;
        trained_layer layer{std::vector<float>(batch * n), std::vector<float>(n), shape, function, weighted};
        // No two elements are equal.
        for (size_t i = 0; i < layer.x.size(); ++i)
          layer.x[i] = 0.5f + std::fmod(static_cast<float>(i) * 0.618034f, 1.0f);
        for (size_t i = 0; i < n; ++i) layer.w[i] = 0.5f + std::fmod(static_cast<float>(i) * 0.754878f, 1.0f);
        // A zero factor rules out computing the gradient of a product as y / x. Index 5 is among
        // the elements checked below.
        if (function == VELTReductionProd) layer.x[5] = 0;
        const std::vector<float> y = layer.run();
        std::vector<float> dy(y.size()), dx(layer.x.size(), 3), dw(n, 3);
        for (size_t i = 0; i < dy.size(); ++i) dy[i] = 1 + 0.25f * static_cast<float>(i % 5);
        const reduction_layer_parameters parameters = layer.parameters();
        const VELTFilter filter = VELTFilterCreateLayerReduction(&parameters, nullptr);
        VELTNDArrayDescriptor out_delta = describe(shape, dy.data()), in_delta = describe({4, 3, 2}, dx.data()),
                              weights_delta = describe({4, 3, 2}, dw.data());
        // The input gradient is added to the 3 already in dx, so the check subtracts 3. The weight
        // gradient lacks the flag and must replace its 3.
        in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
        ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, batch, layer.x.data(), n, &in_delta, n, y.data(),
                                               layer.output_count(), &out_delta, layer.output_count(),
                                               weighted ? &weights_delta : nullptr, nullptr),
                  0);
        VELTFilterDestroy(filter);
        const auto numeric_derivative = [&](float& value) {
          // For maxima and minima, the step is smaller than the difference of any two elements.
          const float original = value, step = function <= VELTReductionMin ? 1e-4f : 1e-2f;
          value = original + step;
          const double above = layer.loss();
          value = original - step;
          const double below = layer.loss();
          value = original;
          return (above - below) / (2 * static_cast<double>(step));
        };
        for (size_t i = 0; i < layer.x.size(); i += 5)
          EXPECT_NEAR(dx[i] - 3, numeric_derivative(layer.x[i]), 2e-2 * (1 + std::fabs(dx[i])))
              << function << " x " << i;
        // Without weights this loop doesn't run, as backward got no tensor for their gradient.
        for (size_t i = 0; weighted && i < n; i += 5)
          EXPECT_NEAR(dw[i], numeric_derivative(layer.w[i]), 2e-2 * (1 + std::fabs(dw[i]))) << function << " w " << i;
      }
}

// A running fp32 sum over so many items would be off by a thousandth.
TEST(ReductionFilter, GradientsOfWeightsAreExactForManyItems) {
  constexpr size_t items = 100'001;
  const float w[] = {1, 1, 1, 1, 1, 1};
  // y stays zero because the gradient of a sum doesn't depend on the output.
  std::vector<float> x(6 * items), dx(x.size()), y(2 * items), dy(y.size(), 0.1f);
  // Each item holds 1 to 6, so the gradient of weight k is 0.1 * 100001 * (k + 1), which is
  // 10000.1 for k = 0.
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i % 6 + 1);
  const reduction_layer_parameters layer{describe({3, 2}), describe({1, 2}), describe({3, 2}, w),
                                         VELTReductionSum, 0};
  const VELTFilter filter = VELTFilterCreateLayerReduction(&layer, nullptr);
  for (const bool accumulate : {false, true}) {
    // The 1000 must vanish from the result without the flag and be added exactly once with it, not
    // once per item.
    std::vector<float> dw(6, 1000);
    VELTNDArrayDescriptor out_delta = describe({1, 2}, dy.data()), in_delta = describe({3, 2}, dx.data()),
                          weights_delta = describe({3, 2}, dw.data());
    weights_delta.flags = accumulate ? VELTNDArrayFlagBackpropAccumulate : 0;
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, items, x.data(), 6, &in_delta, 6, y.data(), 2, &out_delta, 2,
                                           &weights_delta, nullptr), 0);
    for (size_t k = 0; k < 6; ++k)
      EXPECT_NEAR(dw[k] / (0.1f * items * (k + 1) + (accumulate ? 1000 : 0)), 1, 2e-5) << k;
  }
  VELTFilterDestroy(filter);
}

TEST(ReductionFilter, GradientsNeedTheirOperands) {
  float x[3] = {1, 2, 3}, y = 6, dy = 1, dx[3] = {};
  const VELTNDArrayDescriptor out_delta = describe({1}, &dy), in_delta = describe({3}, dx);
  // A plain sum needs neither operand. A missing operand gives -2, while a function without a
  // gradient gives -1 even when both are present.
  const struct { VELTReductionFunction function; const void *in, *out; int result; const char* message; } cases[] = {
      {VELTReductionSum, nullptr, nullptr, 0, ""},
      {VELTReductionSumSquare, nullptr, &y, -2,
       "VELT Reduction Backward: Reduce function 7 requires input to be supplied for backward computation"},
      {VELTReductionProd, x, nullptr, -2,
       "VELT Reduction Backward: Reduce function 14 requires output to be supplied for backward computation"},
      {VELTReductionArgMax, x, &y, -1, "Backward usage is not supported for reduction type 2"}};
  test::LogCapture log;
  for (const auto& [function, in, out, result, message] : cases) {
    const reduction_layer_parameters layer{describe({3}), describe({1}), {}, function, 0};
    const VELTFilter filter = VELTFilterCreateLayerReduction(&layer, nullptr);
    EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, in, 0, &in_delta, 0, out, 0, &out_delta, 0, nullptr, nullptr),
              result);
    EXPECT_EQ(log.take(), message);
    VELTFilterDestroy(filter);
  }
}

}  // namespace
}  // namespace velt
