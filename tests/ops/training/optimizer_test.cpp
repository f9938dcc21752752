/*
 * Checks optimizer steps and norm operations against results worked out by hand, by scalar
 * reference code in the test, or by convergence to a known line. Descriptors borrow the storage of
 * vectors owned by the running test, so those vectors keep their size and place while a call can
 * use them. The public entry points return 0 and write their outputs, or return -1 and log a
 * message, and the tests look at both outcomes. Two optimizer tests go below these entry points,
 * one to the kernel tables and one to a prepared rule that is applied repeatedly.
 */
#include "tests/support/each_build.h"
#include "tests/support/messages.h"

#include "foundation/element.h"
#include "kernels/training/optimizers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <vector>

namespace velt::test {
namespace {

using testing::HasSubstr;
using testing::Pointwise;

// The descriptor points into the vector without owning it, so resizing the vector afterwards would
// leave a dangling pointer. Element types other than float are labelled as bfloat16. Strides stay
// zero from the value initialization.
template <class T> VELTNDArrayDescriptor make_vector(std::vector<T>& data) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = data.size();
  d.data = data.data();
  d.data_type = std::is_same_v<T, float> ? VELTDataTypeFloat32 : VELTDataTypeBFloat16;
  return d;
}

// Each runnable table takes one step for every pairing of three variants with Nesterov on or off,
// and a scalar computation in double gives the expected values. The length of 11 is no multiple of
// 4, 8 or 16, so a loop over vectors of those widths has a remainder to handle.
TEST(OptimizerKernels, FollowTheirRulesInEveryBuild) {
  const std::vector<float> gradients = {5, -0.5f, NAN, 2, 0.25f, -8, 1, 0, 3, 0.125f, -1};
  const size_t n = gradients.size();
  optimizer_sgd_fields fields{};
  fields.learning_rate = 0.1f;
  fields.momentum = 0.9f;
  fields.gradient_scale = 0.5f;
  fields.regularization_scale = 0.25f;
  fields.clip_gradients = true;
  fields.clip_min = -1;
  fields.clip_max = 1;
  for (const optimizer_kernels* kernels : get_runnable_tables(optimizer_table))
    for (int32_t variant = 0; variant < 3; ++variant)
      for (const bool nesterov : {false, true}) {
        fields.momentum_variant = variant;
        fields.nesterov = nesterov;
        // The variant number also selects the regularization, so the two are covered in fixed
        // pairs: 0 with none, 1 with the sign of the parameter, 2 with a multiple of the
        // parameter.
        fields.regularization_kind = variant;
        std::vector<float> x(n), v(n), y, velocity;
        for (size_t i = 0; i < n; ++i) x[i] = i % 3 - 1.0f, v[i] = i * 0.5f;
        // The kernel updates its state in place, so x and v keep the old values that the
        // expectations start from.
        y = x, velocity = v;
        float* const state[] = {y.data(), velocity.data()};
        kernels->sgd_momentum_step(fields, n, gradients.data(), state);
        for (size_t i = 0; i < n; ++i) {
          // A NaN gradient is expected to become the lower bound. It needs its own case because
          // std::clamp would pass NaN through.
          double g = std::isnan(gradients[i]) ? -1 : std::clamp(gradients[i], -1.0f, 1.0f);
          // Clipping comes before scaling: a gradient of 5 becomes 1 and then 0.5, where the
          // reverse order would give 1. Regularization is added after both and is not clipped.
          g *= 0.5;
          if (variant == 1) g += x[i] >= 0 ? 0.25 : -0.25;
          if (variant == 2) g += 0.25 * x[i];
          // When true, the velocity already contains the learning rate. Otherwise it accumulates
          // plain gradients, and the rate is applied only when the parameter changes.
          const bool includes_rate = variant == 0 || (variant == 2 && !nesterov);
          const double new_velocity = variant == 0    ? 0.9 * v[i] - 0.1 * g
                                      : includes_rate ? 0.1 * g + 0.9 * v[i]
                                                      : 0.9 * v[i] + g;
          // Variant 0 stores a velocity that is added, the others one that is subtracted. For
          // element 0 in variant 0, g is 0.5 and the old velocity 0, so the new velocity is -0.05.
          // The parameter moves by -0.05, or with Nesterov by -0.05 - 0.05 * 0.9 = -0.095.
          const double change = variant == 0 ? (nesterov ? new_velocity + (new_velocity - v[i]) * 0.9 : new_velocity)
                                : includes_rate ? -new_velocity
                                                : -0.1 * (nesterov ? new_velocity * 0.9 + g : new_velocity);
          ASSERT_NEAR(velocity[i], new_velocity, 1e-6) << variant << nesterov << i;
          ASSERT_NEAR(y[i], x[i] + change, 1e-6) << variant << nesterov << i;
        }
      }
}

// Fits a line to four points with Adam. T is the type of the parameters.
template <class T> void fit_line(uint32_t function, double tolerance) {
  std::vector<T> weights(2);
  std::vector<float> gradients(2);
  // The moments are fp32 even when the parameters are bfloat16. All three are passed for both
  // functions; AMSGrad is the one that also tracks a maximum of the second moment.
  std::array<std::vector<float>, 3> moments;
  VELTNDArrayDescriptor parameter = make_vector(weights), gradient = make_vector(gradients), accumulators[3];
  gradient.size[1] = gradient.stride[3] = 7;      // sizes and strides beyond the rank are ignored
  VELTNDArrayDescriptor *parameters[] = {&parameter}, *accumulator_pointers[3];
  const VELTNDArrayDescriptor* gradient_pointers[] = {&gradient};
  for (size_t k = 0; k < 3; ++k) {
    // The resize must precede make_vector, which records the address of the elements.
    moments[k].resize(2);
    accumulators[k] = make_vector(moments[k]);
    accumulator_pointers[k] = &accumulators[k];
  }
  optimizer_adam_fields fields{};
  fields.learning_rate = 0.05f;
  fields.beta1 = 0.9f;
  fields.beta2 = 0.999f;
  fields.epsilon = 1e-8f;
  fields.gradient_scale = 1;
  for (int step = 1; step <= 200; ++step) {
    // Assigning the same number of elements reuses the storage, so the gradient descriptor stays
    // valid.
    gradients = {0, 0};
    for (const float x : {-1.0f, -0.5f, 0.5f, 1.0f}) {
      // The target is 2x - 0.5. The gradient is that of the mean squared error over four points, 2
      // * error * x / 4, hence the division by 2. With both weights at zero, the first pass gives
      // -2.5 and 1.
      const float error = to_float(weights[0]) * x + to_float(weights[1]) - (2 * x - 0.5f);
      gradients[0] += error * x / 2;
      gradients[1] += error / 2;
    }
    // Steps count from 1, because Adam's bias correction divides by 1 - beta^t, which is zero at t
    // = 0.
    fields.time_step = static_cast<float>(step);
    ASSERT_EQ(VELTOptimizerStep(function, &fields, 1, parameters, gradient_pointers, accumulator_pointers), 0);
  }
  EXPECT_NEAR(to_float(weights[0]), 2, tolerance);
  EXPECT_NEAR(to_float(weights[1]), -0.5, tolerance);
}

TEST(OptimizerStep, AdamFitsALine) {
  for (const uint32_t function : {VELTOptimizerFunctionAdam, VELTOptimizerFunctionAdamAMSGrad}) {
    fit_line<float>(function, 0.02);
    // Bfloat16 values just above 2 are 1/64 apart, so small updates can be rounded away near the
    // solution. This is why the tolerance is wider.
    fit_line<bf16>(function, 0.1);
  }
}

// The gradients have norms 5 and 12, and 13 together. Parameters start at zero and the rate is 1,
// so each result is the negated clipped gradient.
TEST(OptimizerStep, ClipsByNorms) {
  std::vector<float> x[2] = {{0, 0}, {0}}, g[2] = {{3, 4}, {12}};
  VELTNDArrayDescriptor parameters[] = {make_vector(x[0]), make_vector(x[1])},
                        gradients[] = {make_vector(g[0]), make_vector(g[1])};
  VELTNDArrayDescriptor* parameter_pointers[] = {&parameters[0], &parameters[1]};
  const VELTNDArrayDescriptor* gradient_pointers[] = {&gradients[0], &gradients[1]};
  const auto step = [&](int32_t kind, float global_norm) {
    x[0] = {0, 0}, x[1] = {0};
    optimizer_sgd_clipping_fields fields{};
    fields.learning_rate = 1;
    fields.gradient_scale = 1;
    fields.clipping_kind = kind;
    fields.max_norm = 6.5f;
    fields.global_norm = global_norm;
    // A lambda that returns a value cannot use ASSERT_EQ, which returns without one.
    EXPECT_EQ(VELTOptimizerStep(VELTOptimizerFunctionSGDWithClipping, &fields, 2, parameter_pointers, gradient_pointers,
                                nullptr),
              0);
    return std::vector<float>{x[0][0], x[0][1], x[1][0]};
  };
  using testing::FloatEq;
  using testing::ElementsAre;
  // Against the limit of 6.5, the first tensor is left alone and the second shrinks from 12 to
  // 6.5.
  EXPECT_THAT(step(VELTOptimizerClippingByNorm, 0), ElementsAre(FloatEq(-3), FloatEq(-4), FloatEq(-6.5f)));
  // A global norm of 0 asks for it to be computed: 6.5 / 13 halves every gradient.
  EXPECT_THAT(step(VELTOptimizerClippingByGlobalNorm, 0), ElementsAre(FloatEq(-1.5f), FloatEq(-2), FloatEq(-6)));
  // A supplied global norm takes precedence over the computed one: 6.5 / 26 leaves a quarter of
  // each gradient.
  EXPECT_THAT(step(VELTOptimizerClippingByGlobalNorm, 26), ElementsAre(FloatEq(-0.75f), FloatEq(-1), FloatEq(-3)));
}

// 16-bit tensors are converted to fp32 in chunks, and this one has several. The matrix has no strides, which means that
// it is contiguous.
TEST(OptimizerStep, TakesLargeTensorsInSixteenBits) {
  std::vector<bf16> x(5000, to_bf16(1)), g(5000);
  for (size_t i = 0; i < g.size(); ++i) g[i] = to_bf16(static_cast<float>(i % 7));
  VELTNDArrayDescriptor parameter = make_vector(x), gradient = make_vector(g), *parameters[] = {&parameter};
  const VELTNDArrayDescriptor* gradients[] = {&gradient};
  // The 5000 elements are described anew as 50 by 100, which keeps the element count.
  for (VELTNDArrayDescriptor* descriptor : {&parameter, &gradient})
    descriptor->layout = VELTDataLayoutRowMajorMatrix, descriptor->size[0] = 50, descriptor->size[1] = 100;
  optimizer_sgd_fields fields{};
  fields.learning_rate = fields.gradient_scale = 1;
  ASSERT_EQ(VELTOptimizerStep(VELTOptimizerFunctionSGD, &fields, 1, parameters, gradients, nullptr), 0);
  // All values are integers from -5 to 6, which bfloat16 represents exactly, so the comparison
  // needs no tolerance.
  for (size_t i = 0; i < x.size(); ++i) ASSERT_EQ(to_float(x[i]), 1 - static_cast<float>(i % 7)) << i;
}

// With constant gradients, rounding may make the mean square smaller than the squared mean. Their difference must not
// be negative.
TEST(OptimizerStep, CentredRMSPropStaysFinite) {
  optimizer_rmsprop_fields fields{};
  fields.learning_rate = 0.01f;
  fields.alpha = 0.9f;
  fields.epsilon = 1e-4f;
  fields.centered = true;
  fields.gradient_scale = 1;
  float x = 0, g = 0.1f, square = 0, mean = 0;
  // The parameter comes first, followed by the accumulators.
  float* const state[] = {&x, &square, &mean};
  optimizer_rule rule(*find_optimizer_function(VELTOptimizerFunctionRMSProp), &fields);
  // The rule has to be prepared before it is applied.
  ASSERT_EQ(rule.validate_and_prepare(), 0);
  for (int step = 0; step < 500; ++step) rule(1, &g, state);
  // One check after the loop is enough, since x is updated from its own value and a NaN would
  // persist.
  EXPECT_TRUE(std::isfinite(x)) << x;
}

// Each call must return -1, log the expected message and leave the parameters as they were. No
// call passes accumulators, which is itself the error in the last case.
TEST(OptimizerStep, RefusesWhatDoesNotFit) {
  std::vector<float> x = {1, 2, 3}, g = {1, 1, 1}, short_gradient = {1, 1};
  VELTNDArrayDescriptor parameter = make_vector(x), gradient = make_vector(g),
                        short_descriptor = make_vector(short_gradient), integer_gradient = gradient,
                        strided_parameter = parameter, null_gradient = gradient;
  null_gradient.data = nullptr;
  integer_gradient.data_type = VELTDataTypeInt32;
  strided_parameter.stride[0] = 2;
  // Giving the gradient the same stride gets this case past the comparison of sizes and strides,
  // so that the contiguity check is what refuses it.
  const VELTNDArrayDescriptor strided_gradient = strided_parameter;
  optimizer_sgd_fields sgd{};
  sgd.learning_rate = 1;
  sgd.gradient_scale = 1;
  optimizer_adam_fields adam{};
  adam.learning_rate = 1;
  // Half a step is below the first valid one, which is 1.
  adam.time_step = 0.5f;
  const optimizer_rmsprop_fields rmsprop{};
  const struct {
    uint32_t function;
    const void* fields;
    VELTNDArrayDescriptor* x;
    const VELTNDArrayDescriptor* g;
    const char* message;
  } cases[] = {
      {0, &sgd, &parameter, &gradient, "unsupported optimizer function"},
      {13, &sgd, &parameter, &gradient, "unsupported optimizer function"},
      {1, nullptr, &parameter, &gradient, "OptimizerAlgFields is NULL"},
      {1, &sgd, nullptr, &gradient, "parameter pointer number 0 is NULL"},
      {1, &sgd, &parameter, nullptr, "gradient pointer number 0 is NULL"},
      {1, &sgd, &parameter, &null_gradient, "gradient pointer number 0 is NULL"},
      {1, &sgd, &parameter, &short_descriptor,
       "Parameter and Gradient descriptors must have the same sizes and strides"},
      {1, &sgd, &parameter, &integer_gradient, "Gradient 0: Gradient data type is not Float32 / Float16 / Bfloat16"},
      {1, &sgd, &strided_parameter, &strided_gradient, "parameter descriptor must be contiguous"},
      {2, &adam, &parameter, &gradient, "time_step is not valid"},
      {3, &rmsprop, &parameter, &gradient, "RMSProp optimizer require accumulators"},
  };
  for (const auto& test_case : cases) {
    // A new capture for each case keeps an earlier message from satisfying a later expectation.
    LogCapture log;
    VELTNDArrayDescriptor* parameters[] = {test_case.x};
    const VELTNDArrayDescriptor* gradients[] = {test_case.g};
    EXPECT_EQ(VELTOptimizerStep(test_case.function, test_case.fields, 1, parameters, gradients, nullptr), -1)
        << test_case.message;
    EXPECT_THAT(log.take(), HasSubstr(test_case.message));
    EXPECT_EQ(x, (std::vector<float>{1, 2, 3}));
  }
}

TEST(Norms, BoundSlicesAndSets) {
  std::vector<float> x = {3, 4, 3, 4}, y(4);
  VELTNDArrayDescriptor src = make_vector(x), dest = make_vector(y);
  for (VELTNDArrayDescriptor* descriptor : {&src, &dest})
    descriptor->layout = VELTDataLayout2DLastMajor, descriptor->size[0] = descriptor->size[1] = 2;
  const auto is_near = [](std::vector<float> expected) { return Pointwise(testing::FloatNear(1e-6f), expected); };
  // Mode 1 bounds each run of size[0] neighbouring elements: {3, 4} has norm 5 and becomes {0.6,
  // 0.8}.
  ASSERT_EQ(VELTClipByNorm(&dest, &src, 1, 1), 0);
  EXPECT_THAT(y, is_near({0.6f, 0.8f, 0.6f, 0.8f}));
  // Mode 2 bounds the slices across those runs: {3, 3} and {4, 4} both end up with elements of 1 /
  // sqrt(2).
  ASSERT_EQ(VELTClipByNorm(&dest, &src, 2, 1), 0);
  EXPECT_THAT(y, is_near({0.70710678f, 0.70710678f, 0.70710678f, 0.70710678f}));
  ASSERT_EQ(VELTClipByValue(&dest, &src, -1, 3.5f), 0);
  EXPECT_THAT(y, is_near({3, 3.5f, 3, 3.5f}));

  std::vector<float> three = {3}, four = {4}, out[2] = {{0}, {0}};
  VELTNDArrayDescriptor sources[] = {make_vector(three), make_vector(four)},
                        results[] = {make_vector(out[0]), make_vector(out[1])};
  const VELTNDArrayDescriptor* source_pointers[] = {&sources[0], &sources[1]};
  VELTNDArrayDescriptor* result_pointers[] = {&results[0], &results[1]};
  // The two tensors have a joint norm of 5, so both are scaled by 2.5 / 5.
  ASSERT_EQ(VELTClipByGlobalNorm(result_pointers, source_pointers, 2, 2.5f, 0), 0);
  EXPECT_FLOAT_EQ(out[0][0], 1.5f);
  EXPECT_FLOAT_EQ(out[1][0], 2);
}

TEST(Norms, OfNeighboursAreFoundTogether) {
  constexpr size_t rows = 1041;
  // The row lengths lie below, at and above 8, and 1041 rows leave a remainder for any block size
  // that is a power of two above 1.
  for (const size_t n : {3, 8, 20}) {
    std::vector<float> x(n * rows), row_norms(rows), column_norms(n);
    std::vector<double> row_sums(rows), column_sums(n);
    for (size_t i = 0; i < x.size(); ++i) {
      // Elements are integers from -18 to 18, so even a column's sum of squares is at most 1041 *
      // 324 = 337284, which fp32 holds exactly.
      x[i] = static_cast<float>(i % 37) - 18;
      row_sums[i / n] += x[i] * x[i], column_sums[i % n] += x[i] * x[i];
    }
    VELTNDArrayDescriptor src = make_vector(x), rows_out = make_vector(row_norms),
                          columns_out = make_vector(column_norms);
    src.layout = VELTDataLayout2DLastMajor, src.size[0] = n, src.size[1] = rows;
    ASSERT_EQ(VELTComputeNorm(&rows_out, &src, VELTL2Norm, 1), 0);
    ASSERT_EQ(VELTComputeNorm(&columns_out, &src, VELTL2Norm, 2), 0);
    for (size_t r = 0; r < rows; ++r) ASSERT_FLOAT_EQ(row_norms[r], std::sqrt(row_sums[r])) << n << " " << r;
    for (size_t c = 0; c < n; ++c) ASSERT_FLOAT_EQ(column_norms[c], std::sqrt(column_sums[c])) << n << " " << c;
  }
}

TEST(Norms, HaveGradients) {
  std::vector<float> x = {3, 4, 0, 0, 6, 8}, norms(3), norm_deltas = {1, 1, 2}, deltas = {1, 1, 1, 1, 1, 1};
  VELTNDArrayDescriptor in = make_vector(x), out = make_vector(norms), out_delta = make_vector(norm_deltas),
                        in_delta = make_vector(deltas);
  for (VELTNDArrayDescriptor* descriptor : {&in, &in_delta}) {
    descriptor->layout = VELTDataLayout2DLastMajor;
    descriptor->size[0] = 2, descriptor->size[1] = 3;
  }
  // The forward pass comes first because the backward pass reads the norms it writes.
  ASSERT_EQ(VELTComputeNorm(&out, &in, VELTL2Norm, 1), 0);
  EXPECT_EQ(norms, (std::vector<float>{5, 0, 10}));
  in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTComputeNormBackward(x.data(), &in_delta, norms.data(), &out_delta, VELTL2Norm, 1), 0);
  // Each delta starts at 1 and gains norm_delta * x / norm: 1 + 1 * 3 / 5 = 1.6, and 1 + 2 * 6 /
  // 10 = 2.2. The slice with norm 0 must gain nothing, where a plain division would give NaN.
  EXPECT_THAT(deltas, Pointwise(testing::FloatNear(1e-6f), std::vector<float>{1.6f, 1.8f, 1, 1, 2.2f, 2.6f}));
  LogCapture log;
  // Norms along the other axis would number two, but the output has three elements.
  EXPECT_EQ(VELTComputeNorm(&out, &in, VELTL2Norm, 2), -1);
  EXPECT_THAT(log.take(), HasSubstr("non-axis sizes of input tensor and output tensor must match"));
}

// A running fp32 sum would lose the squares after a large one.
TEST(Norms, SmallElementsCountBesideLargeOnes) {
  std::vector<float> x(1'000'001, 1.0f), norm(1);
  // The square is 2^26, where neighbouring fp32 values are 8 apart, so adding 1 to it changes
  // nothing. Losing all the ones would give 8192 instead of about 8252.8.
  x[0] = 8192;
  VELTNDArrayDescriptor src = make_vector(x), dest = make_vector(norm);
  ASSERT_EQ(VELTComputeNorm(&dest, &src, VELTL2Norm, 0), 0);
  EXPECT_NEAR(norm[0], std::sqrt(8192.0 * 8192 + 1e6), 0.01);
}

}  // namespace
}  // namespace velt::test
