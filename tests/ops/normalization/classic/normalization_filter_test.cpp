// Compares classic normalization layers with loops in double precision.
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

// The seed is fixed, so a failure can be repeated. Callers pass different seeds for inputs, gamma
// and beta, because equal seeds would give them the same sequence.
values random_values(size_t n, float mean = 0, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<float> normal(mean);
  values x(n);
  for (float& v : x) v = normal(random);
  return x;
}

// Vectors are images with a width and height of 1 whose features are the channels.
struct image_size { size_t w = 1, h = 1, c = 1; size_t element_count() const { return w * h * c; } };

// `type` is an index into test::floating_types. Strides count elements: a 5 by 3 image with a row
// gap of 2 has rows 7 apart and planes 7 * 3 + 2 = 23 apart. Without a gap the strides stay zero.
VELTNDArrayDescriptor describe(const image_size& size, size_t row_gap = 0, size_t type = 0) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW;
  d.data_type = test::floating_types[type];
  const size_t sizes[] = {size.w, size.h, size.c},
               strides[] = {1, size.w + row_gap, (size.w + row_gap) * size.h + row_gap};
  std::copy_n(sizes, 3, d.size);
  if (row_gap) std::copy_n(strides, 3, d.stride);
  return d;
}

// The descriptor points into `data`, so the vector must outlive it and must not be resized while
// it is in use. An empty vector gives size 0 and a null pointer, which is how tests leave out
// gamma or beta.
VELTNDArrayDescriptor describe_vector(values& data) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.data_type = VELTDataTypeFloat32;
  d.size[0] = data.size();
  d.data = data.empty() ? nullptr : data.data();
  return d;
}

// A normalization layer for a batch of images. `group_index` and `parameter_index` tell which statistics, and which
// gamma and beta, an element has.
struct norm_layer {
  const char* name;
  uint32_t type;
  // `axis` matters for layer normalization and `groups` for group normalization; the other types
  // ignore them here.
  uint64_t axis = 0, groups = 1;
  image_size size = {5, 3, 4};
  // The reference applies tanh for VELTActivationFunctionTanh and nothing for other values.
  VELTActivationFunction activation = 0;
  size_t batch = 3;

  // Elements with the same index share a mean and a variance. For image 1, channel 2 and row 1 of
  // the default size, instance normalization gives 1 * 4 + 2 = 6, two groups give 1 * 2 + 2 / 2 =
  // 3, and layer normalization of rows gives 6 * 3 + 1 = 19. The number of groups must divide the
  // number of channels.
  size_t group_index(size_t b, size_t c, size_t h) const {
    switch (type) {
      case VELTBatchNorm: return c;
      case VELTInstanceNorm: return b * size.c + c;
      case VELTGroupNorm: return b * groups + c / (size.c / groups);
      default: return axis == 0 ? b : axis == 1 ? b * size.c + c : (b * size.c + c) * size.h + h;
    }
  }
  // Layer normalization has a gamma and beta for each position within the normalized part, shared
  // by the parts: 60 for whole images of the default size, 15 for planes and 5 for rows. The other
  // types have one per channel.
  size_t parameter_index(size_t w, size_t h, size_t c) const {
    if (type != VELTLayerNorm) return c;
    return axis == 0 ? (c * size.h + h) * size.w + w : axis == 1 ? h * size.w + w : w;
  }
  // The index doesn't decrease with any coordinate, so the last element of an image has the
  // highest one.
  size_t parameter_count() const { return parameter_index(size.w - 1, size.h - 1, size.c - 1) + 1; }

  // The nesting follows the memory order of contiguous CHW images, so `i` is the flat index of the
  // element in the batch.
  template <class F> void for_each(F&& f) const {
    size_t i = 0;
    for (size_t b = 0; b < batch; ++b)
      for (size_t c = 0; c < size.c; ++c)
        for (size_t h = 0; h < size.h; ++h)
          for (size_t w = 0; w < size.w; ++w) f(i++, group_index(b, c, h), parameter_index(w, h, c));
  }

  // The result points into gamma and beta, which must outlive its use. The statistics' descriptors
  // stay zeroed until a test sets them. `row_gap` applies to input and output alike.
  normalization_layer_parameters describe_layer(values& gamma, values& beta, size_t row_gap = 0) const {
    normalization_layer_parameters d{};
    d.i_desc = d.o_desc = describe(size, row_gap);
    d.gamma_desc = describe_vector(gamma);
    d.beta_desc = describe_vector(beta);
    if (type == VELTLayerNorm) {
      // Dimensions in front of the normalization axis shrink to 1: the default size gives 5 by 3
      // by 4 for axis 0, 5 by 3 by 1 for axis 1, and 5 by 1 by 1 for axis 2.
      const image_size parameter_size{size.w, axis < 2 ? size.h : 1, axis < 1 ? size.c : 1};
      for (auto* p : {&d.gamma_desc, &d.beta_desc}) {
        // describe() returns a descriptor without data, so the pointer has to be carried over the
        // assignment.
        void* const data = p->data;
        *p = describe(parameter_size);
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

  // Needs three passes, since the squares need final means and the results need final variances.
  // The variance is divided by n: a group of 1 and 3 has mean 2 and variance 1, so 3 becomes 1 /
  // sqrt(1.001), about 0.9995, before gamma and beta. There can't be more groups than elements, so
  // x.size() entries are enough for the statistics.
  std::vector<double> expected_results(const values& x, const values& gamma, const values& beta) const {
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

// In the last two layers each element is a group of its own. Its deviation and variance are 0, and
// epsilon keeps the quotient from being 0 / 0, so the result is beta.
const norm_layer layers[] = {{"batch", VELTBatchNorm},
                             {"vectors", VELTBatchNorm, 0, 1, {1, 1, 21}, VELTActivationFunctionTanh, 6},
                             {"contiguous channels", VELTBatchNorm, 0, 1, {1, 5, 4}, VELTActivationFunctionTanh},
                             {"instance", VELTInstanceNorm},
                             {"image", VELTLayerNorm, 0, 1, {5, 3, 4}, VELTActivationFunctionTanh},
                             {"planes", VELTLayerNorm, 1},
                             {"rows", VELTLayerNorm, 2},
                             {"groups", VELTGroupNorm, 0, 2, {5, 3, 4}, VELTActivationFunctionTanh},
                             {"single elements", VELTLayerNorm, 2, 1, {1, 3, 4}},
                             {"single channels", VELTGroupNorm, 0, 7, {1, 1, 7}}};

// Returns an empty pointer if the library refuses the layer, and unique_ptr then doesn't call
// VELTFilterDestroy.
owned_filter create(uint32_t type, const normalization_layer_parameters& d, uint64_t threads = 0) {
  filter_parameters parameters{};
  parameters.thread_count = threads;
  return {VELTFilterCreateLayerNormalization(type, &d, &parameters), VELTFilterDestroy};
}

// Executes the layer. Images are contiguous, except for the results.
int apply_forward(const owned_filter& filter, const norm_layer& l, const void* x, void* y, bool training,
                  size_t y_stride = 0) {
  // Strides between images count elements. A `y_stride` of 0 stands for contiguous results.
  const size_t n = l.size.element_count();
  return VELTNormalizationFilterApplyBatch(filter.get(), l.batch, x, n, y, y_stride ? y_stride : n, training);
}

// Holds the descriptors of one backward pass, so that tests can alter a single one before the
// call. `out` is initialized from `in`, so `in` has to be declared first. Both describe contiguous
// images, even if the layer's results have gaps; gamma and beta take their shapes from the layer.
struct gradient_request {
  VELTNDArrayDescriptor in, out, beta, gamma;

  gradient_request(const norm_layer& l, const normalization_layer_parameters& d, float* in_data, const float* out_data,
                   float* beta_data, float* gamma_data)
      : in(describe(l.size)), out(in), beta(d.beta_desc), gamma(d.gamma_desc) {
    in.data = in_data;
    // Descriptors hold a pointer to mutable data. The buffer is written to if the caller passes it
    // as `in_data` too.
    out.data = const_cast<float*>(out_data);
    beta.data = beta_data;
    gamma.data = gamma_data;
  }
  // Gradients without data aren't computed.
  int backpropagate(const owned_filter& filter, const norm_layer& l, const float* y, size_t y_stride = 0) const {
    const size_t n = l.size.element_count();
    // Turns a descriptor without data into a null argument. `out` doesn't go through it, so a null
    // pointer in its data reaches the library.
    const auto non_null = [](const VELTNDArrayDescriptor& d) { return d.data ? &d : nullptr; };
    return VELTNormalizationFilterApplyBackwardBatch(filter.get(), l.batch, non_null(in), n, y, y_stride ? y_stride : n,
                                                     &out, n, non_null(beta), non_null(gamma));
  }
};

// All combinations of input and output types, for training and inference.
TEST(NormalizationFilter, NormalizesEveryKind) {
  for (const norm_layer& l : layers) {
    // With a mean of 20, a result that misses the subtraction of the mean would be far off.
    const values x = random_values(l.size.element_count() * l.batch, 20);
    values gamma = random_values(l.parameter_count(), 1, 2), beta = random_values(l.parameter_count(), 0, 3);
    const std::vector<double> expected = l.expected_results(x, gamma, beta);
    for (const bool training : {false, true})
      for (size_t in = 0; in < 3; ++in)
        for (size_t out = 0; out < 3; ++out) {
          normalization_layer_parameters d = l.describe_layer(gamma, beta);
          d.i_desc.data_type = test::floating_types[in];
          d.o_desc.data_type = test::floating_types[out];
          const owned_filter filter = create(l.type, d);
          ASSERT_TRUE(filter) << l.name;
          test::elements input(in, x), output(out, values(x.size()));
          // No moving statistics are set, so inference is expected to give the same results as
          // training: those of the batch's own statistics.
          ASSERT_EQ(apply_forward(filter, l, input.data(), output.data(), training), 0);
          // The input type comes first because its rounding error is relative to values near 20,
          // while the normalized deviations are near 1. The output type matters only for inputs of
          // type 0. The factor below makes the tolerance relative for large results and absolute
          // for small ones.
          const double tolerance = in == 2 ? 0.3 : in == 1 ? 0.03 : out == 0 ? 3e-5 : 0.02;
          for (size_t i = 0; i < x.size(); ++i)
            ASSERT_NEAR(output[i], expected[i], tolerance * (1 + std::abs(expected[i])))
                << l.name << in << out << ' ' << i;
        }
  }
}

// Compares the gradients of sum(weight * y) with finite differences of the reference. Outputs have gaps.
TEST(NormalizationFilter, GradientsAreThoseOfFiniteDifferences) {
  for (const norm_layer& l : layers) {
    const size_t n = l.size.element_count() * l.batch, row_gap = l.size.w > 1 ? 2 : 0;
    // For 5 by 3 by 4 with a gap of 2 this is 7 * 3 * 4 + 4 * 2 = 92, or four planes of 23. The 4
    // stands for the number of channels, so a layer wider than 1 with more channels would need a
    // larger factor, or its images would overlap.
    const size_t y_stride = (l.size.w + row_gap) * l.size.h * l.size.c + 4 * row_gap;
    values x = random_values(n, 1), weight = random_values(n, 0, 4), y(y_stride * l.batch);
    values gamma = random_values(l.parameter_count(), 1, 2), beta = random_values(l.parameter_count(), 0, 3);
    normalization_layer_parameters d = l.describe_layer(gamma, beta);
    d.o_desc = describe(l.size, row_gap);
    const owned_filter filter = create(l.type, d);
    ASSERT_TRUE(filter) << l.name;
    norm_layer single = l;
    single.batch = 1;                                  // larger batches need more memory for gradients
    ASSERT_EQ(apply_forward(filter, single, x.data(), y.data(), true, y_stride), 0);
    // This pass has to come last, because the backward passes below need the statistics of the
    // whole batch.
    ASSERT_EQ(apply_forward(filter, l, x.data(), y.data(), true, y_stride), 0);

    // The input's gradient starts at 1 and is accumulated, so it ends up as 1 plus the slope, and
    // the check subtracts that base. The gradients of gamma and beta are written without
    // accumulation.
    values x_delta(n, 1), gamma_delta(gamma.size()), beta_delta(gamma.size());
    gradient_request request(l, d, x_delta.data(), weight.data(), beta_delta.data(), gamma_delta.data());
    request.in.flags = VELTNDArrayFlagBackpropAccumulate;
    ASSERT_EQ(request.backpropagate(filter, l, y.data(), y_stride), 0) << l.name;
    // Reads x, gamma and beta by reference, so it sees the change of a single value. The
    // statistics are computed anew, hence the slope of an input includes its effect on the mean
    // and variance of its group.
    const auto loss = [&] {
      const std::vector<double> results = l.expected_results(x, gamma, beta);
      double sum = 0;
      for (size_t i = 0; i < results.size(); ++i) sum += weight[i] * results[i];
      return sum;
    };
    const auto check_gradient = [&](values& parameter, const values& delta, float base, const char* name) {
      for (size_t i = 0; i < parameter.size(); ++i) {
        // The step is a power of two, so it is exact in fp32. Differences to both sides cancel the
        // error that is linear in the step.
        const float original = parameter[i], step = 0x1p-8f;
        parameter[i] = original + step;
        const double upper_loss = loss();
        parameter[i] = original - step;
        const double slope = (upper_loss - loss()) / (2 * step);
        // Restores the value before the next one is varied; otherwise the slopes would belong to
        // another point than the gradients.
        parameter[i] = original;
        ASSERT_NEAR(delta[i] - base, slope, 2e-3 * (1 + std::abs(slope))) << l.name << ' ' << name << ' ' << i;
      }
    };
    check_gradient(x, x_delta, 1, "input");
    check_gradient(gamma, gamma_delta, 0, "gamma");
    check_gradient(beta, beta_delta, 0, "beta");

    // Gradients of the parameters don't depend on whether that of the input is computed. The input's gradient can
    // overwrite the output's.
    values separate_gamma_delta(gamma.size());
    const gradient_request parameter_request(l, d, nullptr, weight.data(), beta_delta.data(),
                                             separate_gamma_delta.data());
    ASSERT_EQ(parameter_request.backpropagate(filter, l, y.data(), y_stride), 0);
    EXPECT_EQ(separate_gamma_delta, gamma_delta) << l.name;
    // Overwrites `weight`, which loss() reads, so this has to follow the gradient checks. The
    // request has no accumulate flag, hence the comparison with x_delta without its base of 1.
    const gradient_request in_place_request(l, d, weight.data(), weight.data(), beta_delta.data(),
                                            separate_gamma_delta.data());
    ASSERT_EQ(in_place_request.backpropagate(filter, l, y.data(), y_stride), 0);
    for (size_t i = 0; i < weight.size(); ++i) ASSERT_NEAR(weight[i], x_delta[i] - 1, 1e-5) << l.name;
  }
}

// Like years or heights: the error of a plain fp32 sum would exceed the tolerance of the mean.
TEST(NormalizationFilter, NormalizesVectorsFarFromZero) {
  // A running fp32 sum of 4096 values near 1000 gets to about 4.1 million, where neighboring
  // numbers are 0.25 apart.
  const norm_layer l{"vectors", VELTBatchNorm, 0, 1, {1, 1, 21}, 0, 4096};
  values x = random_values(l.size.element_count() * l.batch, 1000), y(x.size()), gamma(21, 1), beta(21);
  // Moves the first feature back to a mean near 0, so that features of both kinds stand side by
  // side in one vector.
  for (size_t i = 0; i < x.size(); i += 21) x[i] -= 1000;
  const std::vector<double> expected = l.expected_results(x, gamma, beta);
  ASSERT_EQ(apply_forward(create(l.type, l.describe_layer(gamma, beta)), l, x.data(), y.data(), true), 0);
  for (size_t i = 0; i < x.size(); ++i) ASSERT_NEAR(y[i], expected[i], 3e-4) << i;
}

// Plain fp32 sums over so many items have an error of 0.05 %.
TEST(NormalizationFilter, GradientsOfParametersAreExactForManyItems) {
  for (const norm_layer& l : {norm_layer{"vectors", VELTBatchNorm, 0, 1, {1, 1, 2}, 0, 1 << 16},
                              {"batch", VELTBatchNorm, 0, 1, {2, 1, 2}, 0, 1 << 16},
                              {"instance", VELTInstanceNorm, 0, 1, {2, 1, 2}, 0, 1 << 16},
                              {"layer", VELTLayerNorm, 0, 1, {1, 1, 2}, 0, 1 << 16}}) {
    const size_t n = l.size.element_count() * l.batch;
    values x(n), y(n), x_delta(n), y_delta(n), gamma(2, 1), beta(2), gamma_delta(2), beta_delta(2);
    std::vector<double> gamma_sums(2), beta_sums(2);
    l.for_each([&](size_t i, size_t, size_t p) {
      // Alternates within an image and flips from one image to the next. With two features the
      // signs are -1, 1 and then 1, -1, so the mean is 0 and the variance 1 both along the batch
      // and within an image.
      const bool is_high = (i + i / l.size.element_count()) % 2;   // normalized, 0.9995 or -0.9995
      // Unequal weights keep the sums away from 0: a pair of a high and a low item adds 0.4 to the
      // sum for beta and about -0.2 to that for gamma. Dividing by sqrt(1.001) accounts for
      // epsilon.
      x[i] = is_high ? 1 : -1, y_delta[i] = is_high ? 0.1f : 0.3f;
      beta_sums[p] += y_delta[i], gamma_sums[p] += y_delta[i] * x[i] / std::sqrt(1.001);
    });
    const normalization_layer_parameters d = l.describe_layer(gamma, beta);
    const owned_filter filter = create(l.type, d);
    ASSERT_EQ(apply_forward(filter, l, x.data(), y.data(), true), 0);
    const gradient_request request(l, d, x_delta.data(), y_delta.data(), beta_delta.data(), gamma_delta.data());
    ASSERT_EQ(request.backpropagate(filter, l, y.data()), 0);
    for (size_t k = 0; k < 2; ++k) {
      // Ratios make the tolerance relative, as the sums run into the thousands.
      EXPECT_NEAR(beta_delta[k] / beta_sums[k], 1, 3e-5) << l.name;
      EXPECT_NEAR(gamma_delta[k] / gamma_sums[k], 1, 3e-5) << l.name;
    }
  }
}

TEST(NormalizationFilter, TrainedStatisticsServeAnotherFilter) {
  // A single training step: the mean of 1 and 3 is 2, and the variance 2, divided by n - 1.
  values empty, mean{0}, variance{1};
  normalization_layer_parameters d = norm_layer{"", VELTBatchNorm, 0, 1, {1, 1, 1}}.describe_layer(empty, empty);
  d.moving_mean_desc = describe_vector(mean);
  d.moving_variance_desc = describe_vector(variance);
  const float samples[] = {1, 3};
  float out[2];
  ASSERT_EQ(apply_forward(create(VELTBatchNorm, d), {"", VELTBatchNorm, 0, 1, {}, 0, 2}, samples, out, true), 0);
  // With a momentum of 0.9 the old value keeps 90 %: 0.9 * 0 + 0.1 * 2 = 0.2 for the mean, and 0.9
  // * 1 + 0.1 * 2 = 1.1 for the variance.
  EXPECT_FLOAT_EQ(mean[0], 0.2f);
  EXPECT_FLOAT_EQ(variance[0], 1.1f);

  // Many training steps, with a mean of 5 and a standard deviation of 3. Then a new filter uses copies of the
  // statistics.
  for (const uint32_t type : {VELTBatchNorm, VELTInstanceNorm}) {
    const norm_layer l{"", type, 0, 1, {16, 16, 2}, 0, 8};
    values means(2), variances(2, 1), gamma{2, 3}, beta{1, -1};
    d = l.describe_layer(gamma, beta);
    d.moving_mean_desc = describe_vector(means);
    d.moving_variance_desc = describe_vector(variances);
    const size_t n = l.size.element_count();
    values y(n * l.batch);
    {
      const owned_filter trained = create(type, d);
      // After 60 steps the initial statistics have a weight of 0.9 to the power of 60, about
      // 0.002. The step is the seed, so each batch is different.
      for (unsigned step = 0; step < 60; ++step) {
        values x = random_values(n * l.batch, 0, step);
        for (float& v : x) v = v * 3 + 5;
        ASSERT_EQ(apply_forward(trained, l, x.data(), y.data(), true), 0);
      }
    }
    values saved_means = means, saved_variances = variances;
    // The first filter is gone and its vectors are cleared, so the new filter can get the
    // statistics only from the copies.
    means = variances = {0, 0};
    d.moving_mean_desc = describe_vector(saved_means);
    d.moving_variance_desc = describe_vector(saved_variances);
    // Inputs are all equal, so the batch's own statistics would give a deviation of 0 and results
    // equal to beta, 1 and -1. The saved ones give (8 - 5) / 3 = 1, hence 3 for the first channel
    // and 2 for the second.
    const values x(n * l.batch, 8);
    ASSERT_EQ(apply_forward(create(type, d), l, x.data(), y.data(), false), 0);
    EXPECT_NEAR(y[0], 2 * 1 + 1, 0.1);                   // 8 is one standard deviation above the mean
    EXPECT_NEAR(y[n - 1], 3 * 1 - 1, 0.1);
  }
}

TEST(NormalizationFilter, ThreadsDoNotChangeResults) {
  for (norm_layer l : layers) {
    // Several small planes are processed at a time, but there are too many for a single call.
    l.size = l.size.h == 1             ? image_size{1, 1, 700}
             : l.type == VELTBatchNorm ? image_size{7, 7, 1100}
                                       : image_size{40, 30, 20};
    // The new sizes must still suit the number of groups: 700 channels in 7 groups are 100 each,
    // and 20 channels in 2 groups are 10 each.
    l.batch = l.size.h == 1 ? 400 : 12;
    const values x = random_values(l.size.element_count() * l.batch, 3);
    values gamma = random_values(l.parameter_count(), 1, 2), beta = random_values(l.parameter_count(), 0, 3),
           results[2];
    for (const uint64_t threads : {1, 8}) {
      const normalization_layer_parameters d = l.describe_layer(gamma, beta);
      const owned_filter filter = create(l.type, d, threads);
      values& result = results[threads == 8];
      // One buffer holds the results, then the gradients of the input, of beta and of gamma, so a
      // single comparison covers them. The pointers below are valid only after this resize.
      result.resize(2 * x.size() + 2 * gamma.size());
      float *const y = result.data(), *const in_delta = y + x.size(), *const beta_delta = in_delta + x.size();
      ASSERT_EQ(apply_forward(filter, l, x.data(), y, true), 0);
      // The input doubles as the gradient of the output, since any fixed values will do for
      // comparing two runs.
      ASSERT_EQ(
          gradient_request(l, d, in_delta, x.data(), beta_delta, beta_delta + gamma.size()).backpropagate(filter, l, y),
          0);
    }
    // Compares exactly: splitting the work among threads must not change the order of additions in
    // a way that alters a result.
    EXPECT_EQ(results[0], results[1]) << l.name;
  }
}

TEST(NormalizationFilter, TheCallerMayProvideItsMemory) {
  for (norm_layer l : layers) {
    values empty;
    const normalization_layer_parameters d = l.describe_layer(empty, empty);
    const owned_filter filter = create(l.type, d);
    // Asked before any batch is processed, the size is that for one image. It counts fp32
    // elements, as describe_vector puts the vector's length in the descriptor.
    const size_t n = l.size.element_count(), state_size = VELTFilterGetStateSize(filter.get());
    values memory(state_size - 1), x = random_values(2 * n), y(2 * n), delta(2 * n, 1), x_delta(2 * n);
    test::LogCapture log;
    VELTNDArrayDescriptor state = describe_vector(memory);
    EXPECT_EQ(VELTFilterSetState(filter.get(), &state), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("too small, must be >= " + std::to_string(state_size)));
    memory.resize(state_size);
    // The resize may move the memory, so the old descriptor can't be used again.
    state = describe_vector(memory);
    ASSERT_EQ(VELTFilterSetState(filter.get(), &state), 0);
    const gradient_request request(l, d, x_delta.data(), delta.data(), nullptr, nullptr);
    // The request doesn't keep the batch size. backpropagate takes it from `l` at each call, so
    // changing it here affects both directions.
    l.batch = 1;
    ASSERT_EQ(apply_forward(filter, l, x.data(), y.data(), true), 0);
    EXPECT_EQ(request.backpropagate(filter, l, y.data()), 0);
    l.batch = 2;
    log.take();
    // Memory of the caller can't grow, so two images must be refused in both directions, whereas a
    // filter with its own memory accepts a larger batch after a smaller one.
    EXPECT_EQ(apply_forward(filter, l, x.data(), y.data(), true), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("limits batch_size <= 1"));
    EXPECT_EQ(request.backpropagate(filter, l, y.data()), -1);
  }
}

TEST(NormalizationFilter, FollowsAnotherLayerInOneFilter) {
  values weights = random_values(12), gamma{1, 2, 3, 4}, empty;
  values x = random_values(15, 0, 2), weight = random_values(20, 0, 3);
  // The product turns 5 vectors of 3 into vectors of 4, which this layer normalizes. Neither the
  // layer nor the product has an activation, and `empty` leaves out beta.
  const norm_layer l{"", VELTBatchNorm, 0, 1, {1, 1, 4}, 0, 5};
  normalization_layer_parameters norm_parameters = l.describe_layer(gamma, empty);
  fully_connected_layer_parameters product_parameters{};
  product_parameters.w_desc = describe_vector(weights);
  product_parameters.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  // Gives the four descriptors the vector layout, the type fp32 and no data; the sizes follow
  // below. The weights are a matrix with 4 rows of 3.
  for (auto* d :
       {&product_parameters.i_desc, &product_parameters.o_desc, &norm_parameters.i_desc, &norm_parameters.o_desc})
    *d = describe_vector(empty);
  product_parameters.i_desc.size[0] = product_parameters.w_desc.size[0] = 3;
  product_parameters.o_desc.size[0] = product_parameters.w_desc.size[1] = norm_parameters.i_desc.size[0] =
      norm_parameters.o_desc.size[0] = 4;

  const fused_layer_kind kinds[] = {VELTFullyConnected, VELTBatchNorm};
  const void* layer_parameters[] = {&product_parameters, &norm_parameters};
  const owned_filter fused(VELTFilterCreateFusedLayer(2, kinds, layer_parameters, nullptr), VELTFilterDestroy);
  const owned_filter product(VELTFilterCreateLayerFullyConnected(&product_parameters, nullptr), VELTFilterDestroy);
  ASSERT_TRUE(fused && product);
  EXPECT_EQ(VELTFilterGetStateSize(fused.get()), 8u);
  values products(20), expected(20), y(20), product_delta(20), expected_gamma_delta(4), gamma_delta(4),
      weight_delta(12);
  // The reference runs two separate filters, with the results of the product as the input of the
  // normalization. The fused filter must give exactly the same numbers.
  ASSERT_EQ(VELTFilterApplyBatch(product.get(), 5, x.data(), 3, products.data(), 4), 0);
  const owned_filter norm = create(VELTBatchNorm, norm_parameters);
  ASSERT_EQ(apply_forward(norm, l, products.data(), expected.data(), true), 0);
  ASSERT_EQ(VELTFusedFilterApplyBatch(fused.get(), 5, x.data(), 3, y.data(), 4, true), 0);
  EXPECT_EQ(y, expected);

  const gradient_request norm_request(l, norm_parameters, product_delta.data(), weight.data(), nullptr,
                                      expected_gamma_delta.data());
  // Without an activation the backward pass is expected to work without the results, so y is null.
  ASSERT_EQ(norm_request.backpropagate(norm, l, nullptr), 0);
  VELTNDArrayDescriptor w = product_parameters.w_desc, g = describe_vector(gamma_delta), out = describe_vector(weight);
  w.data = weight_delta.data();
  out.size[0] = 4;
  // The gradient of the weights comes first and that of gamma last. Null entries aren't requested.
  VELTNDArrayDescriptor* deltas[] = {&w, nullptr, nullptr, &g};
  ASSERT_EQ(
      VELTFusedFilterApplyBackwardBatch(fused.get(), 5, x.data(), 3, nullptr, 0, y.data(), 4, &out, 4, deltas), 0);
  EXPECT_EQ(gamma_delta, expected_gamma_delta);
}

TEST(NormalizationFilter, RefusesWhatDoesNotFit) {
  values four(4, 1), three(3, 1);
  using parameters = normalization_layer_parameters;
  // `type` goes to create() and `modify` makes one change to a description that is otherwise
  // accepted for a batch layer of 5 by 3 by 4. An output height of 4 gives 5 * 4 * 4 = 80 elements
  // instead of 60. The 3 by 5 by 4 output is refused although it has 60 elements too. NAN is there
  // because comparisons with it are false, so a test for being below 0 or above 1 would let it
  // pass.
  const struct {
    uint32_t type;
    std::function<void(parameters&)> modify;
    const char* message;
  } cases[] = {
      {2, [](parameters& d) { d.activation.function = VELTActivationFunctionSoftmax; }, "Only elementwise activation"},
      {2, [](parameters& d) { d.activation.function = 99; }, "Only elementwise activation"},
      {2,
       [&](parameters& d) {
         // The lambda captures the vector by reference, and the descriptor points into it, so the
         // vector is declared outside the loop.
         d.moving_mean_desc = describe_vector(four), d.moving_mean_desc.data_type = VELTDataTypeFloat16;
       },
       "Moving Mean must be VELTDataTypeFloat32"},
      {6, [](parameters&) {}, "normalization type not supported"},
      {2, [](parameters& d) { d.i_desc.size[1] = 0; }, "input descriptor isn't set properly"},
      {2, [](parameters& d) { d.o_desc.layout = VELTDataLayout3DLastMajor; }, "Output must be in VELTDataLayoutImage"},
      {2, [](parameters& d) { d.o_desc.size[1] = 4; }, "Error input size (60) different from output size (80)"},
      {2, [](parameters& d) { d.o_desc = describe({3, 5, 4}, 1); }, "Error input size (60) different from output"},
      {2, [&](parameters& d) { d.gamma_desc = describe_vector(three); },
       "Gamma descriptor size[0] must be the same as number"},
      {2, [&](parameters& d) { d.gamma_desc = describe_vector(four), d.gamma_desc.data_type = 0; },
       "Gamma descriptor isn't"},
      {3, [&](parameters& d) { d.moving_variance_desc = describe_vector(three); },
       "Moving Variance descriptor size[0] must be"},
      {4, [](parameters& d) { d.normalization_axis = 3; }, "LayerNorm: Error Normalization axis must be 0, 1, or 2."},
      {4, [&](parameters& d) { d.beta_desc = describe_vector(four); },
       "Beta descriptor must match the shape of input up to"},
      {5, [](parameters& d) { d.num_groups = 3; }, "must be divisible by the number of groups"},
      {5, [](parameters& d) { d.num_groups = 0; }, "must be divisible by the number of groups"},
      {2, [](parameters& d) { d.momentum = NAN; }, "momentum must be between 0 and 1"}};
  values empty;
  test::LogCapture log;
  for (const auto& [type, modify, message] : cases) {
    // Starts from a fresh description, so that a change made for one case doesn't reach the next.
    parameters d = norm_layer{"", VELTBatchNorm}.describe_layer(empty, empty);
    modify(d);
    EXPECT_FALSE(create(type, d)) << message;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
  // Calls the library directly, as create() takes a reference and can't pass a null description.
  EXPECT_EQ(VELTFilterCreateLayerNormalization(VELTLayerNorm, nullptr, nullptr), nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("layer_params is NULL"));
}

TEST(NormalizationFilter, RefusesGradientsThatDoNotFit) {
  const norm_layer l{"", VELTBatchNorm, 0, 1, {5, 3, 4}, 0, 1};
  values ones(4, 1), x = random_values(60), y(60), delta(60), in_delta(60), gamma_delta(4), empty;
  const normalization_layer_parameters d = l.describe_layer(ones, empty);
  const owned_filter filter = create(l.type, d);
  // `trained` tells whether the forward pass before the request is a training pass. The strides 6
  // and 18 describe rows of 5 with a gap of 1, consistent in themselves but not contiguous.
  const struct {
    bool trained;
    std::function<void(gradient_request&)> modify;
    const char* message;
  } cases[] = {
      {false, [](gradient_request&) {}, "make sure to run normalization forward with training flag"},
      {true, [](gradient_request& g) { g.in.size[0] = 4; }, "input delta and input must have the same sizes"},
      {true, [](gradient_request& g) { g.in.stride[1] = 6, g.in.stride[2] = 18; }, "in delta should be contiguous"},
      {true, [](gradient_request& g) { g.out.data = nullptr; }, "out delta data is NULL"},
      {true, [](gradient_request& g) { g.in.data_type = 0; }, "the data type of a delta isn't supported"},
      {true, [](gradient_request& g) { g.gamma.data = nullptr; }, "gamma delta pointer is NULL"},
      {true, [](gradient_request& g) { g.gamma.size[0] = 3; }, "gamma delta and gamma must have the same"},
      {true, [](gradient_request& g) { g.gamma.flags = VELTNDArrayFlagBackpropAccumulate; },
       "VELTNDArrayFlagBackpropAccumulate is no supported for gamma_delta"}};
  test::LogCapture log;
  for (const auto& [trained, modify, message] : cases) {
    // Runs again for each case, so a refusal after training is due to the changed request and not
    // to missing statistics.
    ASSERT_EQ(apply_forward(filter, l, x.data(), y.data(), trained), 0);
    // The layer has no beta, so its gradient isn't requested.
    gradient_request request(l, d, in_delta.data(), delta.data(), nullptr, gamma_delta.data());
    modify(request);
    EXPECT_EQ(request.backpropagate(filter, l, nullptr), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
}

}  // namespace
}  // namespace velt
