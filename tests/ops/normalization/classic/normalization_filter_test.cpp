// Classic normalization layers against plain loops in double precision.
#include "tests/support/elements.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <vector>

namespace velt {
namespace {

using values = std::vector<float>;
using owned_filter = std::unique_ptr<void, decltype(&VELTFilterDestroy)>;

values random_values(size_t n, float middle = 0, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal(middle);
  values x(n);
  for (float& v : x) v = normal(random);
  return x;
}

struct image { size_t w = 1, h = 1, c = 1; size_t count() const { return w * h * c; } };

VELTNDArrayDescriptor describe(const image& size, size_t gap = 0, size_t type = 0) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW;
  d.data_type = test::floating_types[type];
  const size_t sizes[] = {size.w, size.h, size.c}, strides[] = {1, size.w + gap, (size.w + gap) * size.h + gap};
  std::copy_n(sizes, 3, d.size);
  if (gap) std::copy_n(strides, 3, d.stride);
  return d;
}

VELTNDArrayDescriptor vector(values& data) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.data_type = VELTDataTypeFloat32;
  d.size[0] = data.size();
  d.data = data.empty() ? nullptr : data.data();
  return d;
}

// One kind of normalization of some images; parameters are there.
struct layer {
  const char* name;
  uint32_t type;
  uint64_t axis = 0, groups = 1;
  image size = {5, 3, 4};
  VELTActivationFunction activation = 0;
  size_t batch = 3;

  size_t set(size_t b, size_t c, size_t h) const {
    switch (type) {
      case VELTBatchNorm: return c;
      case VELTInstanceNorm: return b * size.c + c;
      case VELTGroupNorm: return b * groups + c / (size.c / groups);
      default: return axis == 0 ? b : axis == 1 ? b * size.c + c : (b * size.c + c) * size.h + h;
    }
  }
  size_t parameter(size_t w, size_t h, size_t c) const {
    if (type != VELTLayerNorm) return c;
    return axis == 0 ? (c * size.h + h) * size.w + w : axis == 1 ? h * size.w + w : w;
  }
  size_t parameters() const { return parameter(size.w - 1, size.h - 1, size.c - 1) + 1; }

  template <class F> void for_each(F&& f) const {
    size_t i = 0;
    for (size_t b = 0; b < batch; ++b)
      for (size_t c = 0; c < size.c; ++c)
        for (size_t h = 0; h < size.h; ++h)
          for (size_t w = 0; w < size.w; ++w) f(i++, set(b, c, h), parameter(w, h, c));
  }

  normalization_layer_parameters describe_layer(values& gamma, values& beta, size_t gap = 0) const {
    normalization_layer_parameters d{};
    d.i_desc = d.o_desc = describe(size, gap);
    d.gamma_desc = vector(gamma);
    d.beta_desc = vector(beta);
    if (type == VELTLayerNorm) {
      const image inside{size.w, axis < 2 ? size.h : 1, axis < 1 ? size.c : 1};
      for (auto* p : {&d.gamma_desc, &d.beta_desc}) {
        void* const data = p->data;
        *p = describe(inside);
        p->data = data;
      }
    }
    d.momentum = 0.9f;
    d.epsilon = 1e-3f;
    d.activation.function = activation;
    d.num_groups = groups;
    d.normalization_axis = axis;
    return d;
  }

  std::vector<double> expect(const values& x, const values& gamma, const values& beta) const {
    std::vector<double> sum(x.size()), squares(x.size()), count(x.size()), y(x.size());
    for_each([&](size_t i, size_t s, size_t) { sum[s] += x[i], ++count[s]; });
    for_each([&](size_t i, size_t s, size_t) { squares[s] += std::pow(x[i] - sum[s] / count[s], 2); });
    for_each([&](size_t i, size_t s, size_t p) {
      y[i] = (x[i] - sum[s] / count[s]) / std::sqrt(squares[s] / count[s] + 1e-3) * gamma[p] + beta[p];
      if (activation == VELTActivationFunctionTanh) y[i] = std::tanh(y[i]);
    });
    return y;
  }
};

const layer layers[] = {{"batch", VELTBatchNorm},
                        {"vectors", VELTBatchNorm, 0, 1, {1, 1, 21}, VELTActivationFunctionTanh, 6},
                        {"instance", VELTInstanceNorm},
                        {"image", VELTLayerNorm, 0, 1, {5, 3, 4}, VELTActivationFunctionTanh},
                        {"planes", VELTLayerNorm, 1},
                        {"rows", VELTLayerNorm, 2},
                        {"groups", VELTGroupNorm, 0, 2, {5, 3, 4}, VELTActivationFunctionTanh},
                        {"single elements", VELTLayerNorm, 2, 1, {1, 3, 4}},
                        {"single channels", VELTGroupNorm, 0, 7, {1, 1, 7}}};

owned_filter create(uint32_t type, const normalization_layer_parameters& d, uint64_t threads = 0) {
  filter_parameters parameters{};
  parameters.thread_count = threads;
  return {VELTFilterCreateLayerNormalization(type, &d, &parameters), VELTFilterDestroy};
}

// Packed images but for the results.
int forward(const owned_filter& filter, const layer& l, const void* x, void* y, bool training, size_t y_stride = 0) {
  const size_t n = l.size.count();
  return VELTNormalizationFilterApplyBatch(filter.get(), l.batch, x, n, y, y_stride ? y_stride : n, training);
}

struct gradients {
  VELTNDArrayDescriptor in, out, beta, gamma;

  gradients(const layer& l, const normalization_layer_parameters& d, float* of_in, const float* of_out, float* of_beta,
            float* of_gamma)
      : in(describe(l.size)), out(in), beta(d.beta_desc), gamma(d.gamma_desc) {
    in.data = of_in;
    out.data = const_cast<float*>(of_out);
    beta.data = of_beta;
    gamma.data = of_gamma;
  }
  // Those without data are not asked for.
  int find(const owned_filter& filter, const layer& l, const float* y, size_t y_stride = 0) const {
    const size_t n = l.size.count();
    const auto wanted = [](const VELTNDArrayDescriptor& d) { return d.data ? &d : nullptr; };
    return VELTNormalizationFilterApplyBackwardBatch(filter.get(), l.batch, wanted(in), n, y, y_stride ? y_stride : n,
                                                     &out, n, wanted(beta), wanted(gamma));
  }
};

// Packed or with gaps, and with each type on either side.
TEST(NormalizationFilter, NormalizesEveryKind) {
  for (const layer& l : layers) {
    const values x = random_values(l.size.count() * l.batch, 20);
    values gamma = random_values(l.parameters(), 1, 2), beta = random_values(l.parameters(), 0, 3);
    const std::vector<double> expected = l.expect(x, gamma, beta);
    for (const bool training : {false, true})
      for (size_t in = 0; in < 3; ++in)
        for (size_t out = 0; out < 3; ++out) {
          normalization_layer_parameters d = l.describe_layer(gamma, beta);
          d.i_desc.data_type = test::floating_types[in];
          d.o_desc.data_type = test::floating_types[out];
          const owned_filter filter = create(l.type, d);
          ASSERT_TRUE(filter) << l.name;
          test::elements from(in, x), to(out, values(x.size()));
          ASSERT_EQ(forward(filter, l, from.data(), to.data(), training), 0);
          const double tolerance = in == 2 ? 0.3 : in == 1 ? 0.03 : out == 0 ? 3e-5 : 0.02;
          for (size_t i = 0; i < x.size(); ++i)
            ASSERT_NEAR(to[i], expected[i], tolerance * (1 + std::abs(expected[i]))) << l.name << in << out << ' ' << i;
        }
  }
}

// The gradients of sum(weight * y), against differences of the layer's own results. Outputs have gaps.
TEST(NormalizationFilter, GradientsAreThoseOfFiniteDifferences) {
  for (const layer& l : layers) {
    const size_t n = l.size.count() * l.batch, gap = l.size.w > 1 ? 2 : 0;
    const size_t wide = (l.size.w + gap) * l.size.h * l.size.c + 4 * gap;
    values x = random_values(n, 1), weight = random_values(n, 0, 4), y(wide * l.batch);
    values gamma = random_values(l.parameters(), 1, 2), beta = random_values(l.parameters(), 0, 3);
    normalization_layer_parameters d = l.describe_layer(gamma, beta);
    d.o_desc = describe(l.size, gap);
    const owned_filter filter = create(l.type, d);
    ASSERT_TRUE(filter) << l.name;
    layer single = l;
    single.batch = 1;                                  // a larger one needs more room for what the gradients read
    ASSERT_EQ(forward(filter, single, x.data(), y.data(), true, wide), 0);
    ASSERT_EQ(forward(filter, l, x.data(), y.data(), true, wide), 0);

    values x_delta(n, 1), gamma_delta(gamma.size()), beta_delta(gamma.size());
    gradients found(l, d, x_delta.data(), weight.data(), beta_delta.data(), gamma_delta.data());
    found.in.flags = VELTNDArrayFlagBackpropAccumulate;
    ASSERT_EQ(found.find(filter, l, y.data(), wide), 0) << l.name;
    const auto loss = [&] {
      const std::vector<double> results = l.expect(x, gamma, beta);
      double sum = 0;
      for (size_t i = 0; i < results.size(); ++i) sum += weight[i] * results[i];
      return sum;
    };
    const auto compare = [&](values& parameter, const values& delta, float base, const char* name) {
      for (size_t i = 0; i < parameter.size(); ++i) {
        const float old = parameter[i], step = 0x1p-8f;
        parameter[i] = old + step;
        const double above = loss();
        parameter[i] = old - step;
        const double slope = (above - loss()) / (2 * step);
        parameter[i] = old;
        ASSERT_NEAR(delta[i] - base, slope, 2e-3 * (1 + std::abs(slope))) << l.name << ' ' << name << ' ' << i;
      }
    };
    compare(x, x_delta, 1, "input");
    compare(gamma, gamma_delta, 0, "gamma");
    compare(beta, beta_delta, 0, "beta");

    // Without the input's gradient the others stay what they are, and the input's may replace the output's.
    values alone(gamma.size());
    const gradients of_parameters(l, d, nullptr, weight.data(), beta_delta.data(), alone.data());
    ASSERT_EQ(of_parameters.find(filter, l, y.data(), wide), 0);
    EXPECT_EQ(alone, gamma_delta) << l.name;
    const gradients in_place(l, d, weight.data(), weight.data(), beta_delta.data(), alone.data());
    ASSERT_EQ(in_place.find(filter, l, y.data(), wide), 0);
    for (size_t i = 0; i < weight.size(); ++i) ASSERT_NEAR(weight[i], x_delta[i] - 1, 1e-5) << l.name;
  }
}

// Such as years or heights. A running fp32 sum of them loses more than a mean may be off.
TEST(NormalizationFilter, NormalizesVectorsFarFromZero) {
  const layer l{"vectors", VELTBatchNorm, 0, 1, {1, 1, 21}, 0, 4096};
  values x = random_values(l.size.count() * l.batch, 1000), y(x.size()), gamma(21, 1), beta(21);
  for (size_t i = 0; i < x.size(); i += 21) x[i] -= 1000;
  const std::vector<double> expected = l.expect(x, gamma, beta);
  ASSERT_EQ(forward(create(l.type, l.describe_layer(gamma, beta)), l, x.data(), y.data(), true), 0);
  for (size_t i = 0; i < x.size(); ++i) ASSERT_NEAR(y[i], expected[i], 3e-4) << i;
}

// Running fp32 sums over so many items are off by half a thousandth.
TEST(NormalizationFilter, GradientsOfParametersAreExactForManyItems) {
  for (const layer& l : {layer{"vectors", VELTBatchNorm, 0, 1, {1, 1, 2}, 0, 1 << 16},
                         {"batch", VELTBatchNorm, 0, 1, {2, 1, 2}, 0, 1 << 16},
                         {"instance", VELTInstanceNorm, 0, 1, {2, 1, 2}, 0, 1 << 16},
                         {"layer", VELTLayerNorm, 0, 1, {1, 1, 2}, 0, 1 << 16}}) {
    const size_t n = l.size.count() * l.batch;
    values x(n), y(n), x_delta(n), y_delta(n), gamma(2, 1), beta(2), gamma_delta(2), beta_delta(2);
    std::vector<double> gamma_sums(2), beta_sums(2);
    l.for_each([&](size_t i, size_t, size_t p) {
      const bool is_high = (i + i / l.size.count()) % 2;           // normalized, 0.9995 or -0.9995
      x[i] = is_high ? 1 : -1, y_delta[i] = is_high ? 0.1f : 0.3f;
      beta_sums[p] += y_delta[i], gamma_sums[p] += y_delta[i] * x[i] / std::sqrt(1.001);
    });
    const normalization_layer_parameters d = l.describe_layer(gamma, beta);
    const owned_filter filter = create(l.type, d);
    ASSERT_EQ(forward(filter, l, x.data(), y.data(), true), 0);
    const gradients found(l, d, x_delta.data(), y_delta.data(), beta_delta.data(), gamma_delta.data());
    ASSERT_EQ(found.find(filter, l, y.data()), 0);
    for (size_t k = 0; k < 2; ++k) {
      EXPECT_NEAR(beta_delta[k] / beta_sums[k], 1, 3e-5) << l.name;
      EXPECT_NEAR(gamma_delta[k] / gamma_sums[k], 1, 3e-5) << l.name;
    }
  }
}

TEST(NormalizationFilter, TrainedStatisticsServeAnotherFilter) {
  // One step: 1 and 3 have the mean 2 and, over n - 1, the variance 2.
  values none, mean{0}, variance{1};
  normalization_layer_parameters d = layer{"", VELTBatchNorm, 0, 1, {1, 1, 1}}.describe_layer(none, none);
  d.moving_mean_desc = vector(mean);
  d.moving_variance_desc = vector(variance);
  const float pair[] = {1, 3};
  float out[2];
  ASSERT_EQ(forward(create(VELTBatchNorm, d), {"", VELTBatchNorm, 0, 1, {}, 0, 2}, pair, out, true), 0);
  EXPECT_FLOAT_EQ(mean[0], 0.2f);
  EXPECT_FLOAT_EQ(variance[0], 1.1f);

  // Many steps on numbers around 5 with the deviation 3, then a new filter with copies of what was learnt.
  for (const uint32_t type : {VELTBatchNorm, VELTInstanceNorm}) {
    const layer l{"", type, 0, 1, {16, 16, 2}, 0, 8};
    values means(2), variances(2, 1), gamma{2, 3}, beta{1, -1};
    d = l.describe_layer(gamma, beta);
    d.moving_mean_desc = vector(means);
    d.moving_variance_desc = vector(variances);
    const size_t n = l.size.count();
    values y(n * l.batch);
    {
      const owned_filter trained = create(type, d);
      for (unsigned step = 0; step < 60; ++step) {
        values x = random_values(n * l.batch, 0, step);
        for (float& v : x) v = v * 3 + 5;
        ASSERT_EQ(forward(trained, l, x.data(), y.data(), true), 0);
      }
    }
    values saved_means = means, saved_variances = variances;
    means = variances = {0, 0};
    d.moving_mean_desc = vector(saved_means);
    d.moving_variance_desc = vector(saved_variances);
    const values x(n * l.batch, 8);
    ASSERT_EQ(forward(create(type, d), l, x.data(), y.data(), false), 0);
    EXPECT_NEAR(y[0], 2 * 1 + 1, 0.1);                   // 8 lies one deviation above the mean
    EXPECT_NEAR(y[n - 1], 3 * 1 - 1, 0.1);
  }
}

TEST(NormalizationFilter, ThreadsDoNotChangeResults) {
  for (layer l : layers) {
    // Small planes are computed together, but not all of so many.
    l.size = l.size.h == 1 ? image{1, 1, 700} : l.type == VELTBatchNorm ? image{7, 7, 1100} : image{40, 30, 20};
    l.batch = l.size.h == 1 ? 400 : 12;
    const values x = random_values(l.size.count() * l.batch, 3);
    values gamma = random_values(l.parameters(), 1, 2), beta = random_values(l.parameters(), 0, 3), results[2];
    for (const uint64_t threads : {1, 8}) {
      const normalization_layer_parameters d = l.describe_layer(gamma, beta);
      const owned_filter filter = create(l.type, d, threads);
      values& all = results[threads == 8];
      all.resize(2 * x.size() + 2 * gamma.size());
      float *const y = all.data(), *const of_in = y + x.size(), *const of_beta = of_in + x.size();
      ASSERT_EQ(forward(filter, l, x.data(), y, true), 0);
      ASSERT_EQ(gradients(l, d, of_in, x.data(), of_beta, of_beta + gamma.size()).find(filter, l, y), 0);
    }
    EXPECT_EQ(results[0], results[1]) << l.name;
  }
}

TEST(NormalizationFilter, TheCallerMayProvideItsMemory) {
  for (layer l : layers) {
    values none;
    const normalization_layer_parameters d = l.describe_layer(none, none);
    const owned_filter filter = create(l.type, d);
    const size_t n = l.size.count(), one = VELTFilterGetStateSize(filter.get());
    values memory(one - 1), x = random_values(2 * n), y(2 * n), delta(2 * n, 1), x_delta(2 * n);
    test::LogCapture log;
    VELTNDArrayDescriptor state = vector(memory);
    EXPECT_EQ(VELTFilterSetState(filter.get(), &state), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("too small, must be >= " + std::to_string(one)));
    memory.resize(one);
    state = vector(memory);
    ASSERT_EQ(VELTFilterSetState(filter.get(), &state), 0);
    const gradients found(l, d, x_delta.data(), delta.data(), nullptr, nullptr);
    l.batch = 1;
    ASSERT_EQ(forward(filter, l, x.data(), y.data(), true), 0);
    EXPECT_EQ(found.find(filter, l, y.data()), 0);
    l.batch = 2;
    log.take();
    EXPECT_EQ(forward(filter, l, x.data(), y.data(), true), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("limits batch_size <= 1"));
    EXPECT_EQ(found.find(filter, l, y.data()), -1);
  }
}

TEST(NormalizationFilter, FollowsAnotherLayerInOneFilter) {
  values weights = random_values(12), gamma{1, 2, 3, 4}, none;
  values x = random_values(15, 0, 2), weight = random_values(20, 0, 3);
  const layer l{"", VELTBatchNorm, 0, 1, {1, 1, 4}, 0, 5};
  normalization_layer_parameters second = l.describe_layer(gamma, none);
  fully_connected_layer_parameters first{};
  first.w_desc = vector(weights);
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  for (auto* d : {&first.i_desc, &first.o_desc, &second.i_desc, &second.o_desc}) *d = vector(none);
  first.i_desc.size[0] = first.w_desc.size[0] = 3;
  first.o_desc.size[0] = first.w_desc.size[1] = second.i_desc.size[0] = second.o_desc.size[0] = 4;

  const fused_layer_kind kinds[] = {VELTFullyConnected, VELTBatchNorm};
  const void* descriptions[] = {&first, &second};
  const owned_filter fused(VELTFilterCreateFusedLayer(2, kinds, descriptions, nullptr), VELTFilterDestroy);
  const owned_filter product(VELTFilterCreateLayerFullyConnected(&first, nullptr), VELTFilterDestroy);
  ASSERT_TRUE(fused && product);
  EXPECT_EQ(VELTFilterGetStateSize(fused.get()), 8u);
  values between(20), expected(20), y(20), between_delta(20), of_gamma(4), gamma_delta(4), of_weights(12);
  ASSERT_EQ(VELTFilterApplyBatch(product.get(), 5, x.data(), 3, between.data(), 4), 0);
  const owned_filter norm = create(VELTBatchNorm, second);
  ASSERT_EQ(forward(norm, l, between.data(), expected.data(), true), 0);
  ASSERT_EQ(VELTFusedFilterApplyBatch(fused.get(), 5, x.data(), 3, y.data(), 4, true), 0);
  EXPECT_EQ(y, expected);

  const gradients apart(l, second, between_delta.data(), weight.data(), nullptr, of_gamma.data());
  ASSERT_EQ(apart.find(norm, l, nullptr), 0);
  VELTNDArrayDescriptor w = first.w_desc, g = vector(gamma_delta), out = vector(weight);
  w.data = of_weights.data();
  out.size[0] = 4;
  VELTNDArrayDescriptor* deltas[] = {&w, nullptr, nullptr, &g};
  ASSERT_EQ(
      VELTFusedFilterApplyBackwardBatch(fused.get(), 5, x.data(), 3, nullptr, 0, y.data(), 4, &out, 4, deltas), 0);
  EXPECT_EQ(gamma_delta, of_gamma);
}

TEST(NormalizationFilter, RefusesWhatDoesNotFit) {
  values four(4, 1), three(3, 1);
  using parameters = normalization_layer_parameters;
  const struct {
    uint32_t type;
    std::function<void(parameters&)> spoil;
    const char* message;
  } cases[] = {
      {2, [](parameters& d) { d.activation.function = VELTActivationFunctionSoftmax; }, "Only elementwise activation"},
      {2, [](parameters& d) { d.activation.function = 99; }, "Only elementwise activation"},
      {2, [&](parameters& d) { d.moving_mean_desc = vector(four), d.moving_mean_desc.data_type = VELTDataTypeFloat16; },
       "Moving Mean must be VELTDataTypeFloat32"},
      {6, [](parameters&) {}, "normalization type not supported"},
      {2, [](parameters& d) { d.i_desc.size[1] = 0; }, "input descriptor isn't set properly"},
      {2, [](parameters& d) { d.o_desc.layout = VELTDataLayout3DLastMajor; }, "Output must be in VELTDataLayoutImage"},
      {2, [](parameters& d) { d.o_desc.size[1] = 4; }, "Error input size (60) different from output size (80)"},
      {2, [](parameters& d) { d.o_desc = describe({3, 5, 4}, 1); }, "Error input size (60) different from output"},
      {2, [&](parameters& d) { d.gamma_desc = vector(three); }, "Gamma descriptor size[0] must be the same as number"},
      {2, [&](parameters& d) { d.gamma_desc = vector(four), d.gamma_desc.data_type = 0; }, "Gamma descriptor isn't"},
      {3, [&](parameters& d) { d.moving_variance_desc = vector(three); }, "Moving Variance descriptor size[0] must be"},
      {4, [](parameters& d) { d.normalization_axis = 3; }, "LayerNorm: Error Normalization axis must be 0, 1, or 2."},
      {4, [&](parameters& d) { d.beta_desc = vector(four); }, "Beta descriptor must match the shape of input up to"},
      {5, [](parameters& d) { d.num_groups = 3; }, "must be divisible by the number of groups"},
      {5, [](parameters& d) { d.num_groups = 0; }, "must be divisible by the number of groups"},
      {2, [](parameters& d) { d.momentum = NAN; }, "momentum must be between 0 and 1"}};
  values none;
  test::LogCapture log;
  for (const auto& [type, spoil, message] : cases) {
    parameters d = layer{"", VELTBatchNorm}.describe_layer(none, none);
    spoil(d);
    EXPECT_FALSE(create(type, d)) << message;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
  EXPECT_EQ(VELTFilterCreateLayerNormalization(VELTLayerNorm, nullptr, nullptr), nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("layer_params is NULL"));
}

TEST(NormalizationFilter, RefusesGradientsThatDoNotFit) {
  const layer l{"", VELTBatchNorm, 0, 1, {5, 3, 4}, 0, 1};
  values ones(4, 1), x = random_values(60), y(60), delta(60), found(60), of_gamma(4), none;
  const normalization_layer_parameters d = l.describe_layer(ones, none);
  const owned_filter filter = create(l.type, d);
  const struct {
    bool trained;
    std::function<void(gradients&)> spoil;
    const char* message;
  } cases[] = {
      {false, [](gradients&) {}, "make sure to run normalization forward with training flag"},
      {true, [](gradients& g) { g.in.size[0] = 4; }, "input delta and input must have the same sizes"},
      {true, [](gradients& g) { g.in.stride[1] = 6, g.in.stride[2] = 18; }, "in delta should be contiguous"},
      {true, [](gradients& g) { g.out.data = nullptr; }, "out delta data is NULL"},
      {true, [](gradients& g) { g.in.data_type = 0; }, "the data type of a delta isn't supported"},
      {true, [](gradients& g) { g.gamma.data = nullptr; }, "gamma delta pointer is NULL"},
      {true, [](gradients& g) { g.gamma.size[0] = 3; }, "gamma delta and gamma must have the same"},
      {true, [](gradients& g) { g.gamma.flags = VELTNDArrayFlagBackpropAccumulate; },
       "VELTNDArrayFlagBackpropAccumulate is no supported for gamma_delta"}};
  test::LogCapture log;
  for (const auto& [trained, spoil, message] : cases) {
    ASSERT_EQ(forward(filter, l, x.data(), y.data(), trained), 0);
    gradients g(l, d, found.data(), delta.data(), nullptr, of_gamma.data());
    spoil(g);
    EXPECT_EQ(g.find(filter, l, nullptr), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
}

}  // namespace
}  // namespace velt
