#include "tests/support/each_build.h"
#include "tests/support/messages.h"

#include "foundation/element.h"
#include "kernels/random/stream.h"
#include "kernels/random/values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <velt/activation.h>
#include <velt/filter.h>
#include <velt/random.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <numeric>
#include <vector>

namespace velt::test {
namespace {

using testing::HasSubstr;

struct destroy_generator { void operator()(void* g) const { VELTDestroyRandomGenerator(g); } };
using Generator = std::unique_ptr<void, destroy_generator>;
struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

constexpr VELTRandomGeneratorMethod methods[] = {VELTRandomGeneratorMethodKeystream, VELTRandomGeneratorMethodPCG32};

Generator make(VELTRandomGeneratorMethod method, uint64_t seed = 7, size_t threads = 0) {
  filter_parameters parameters{};
  parameters.thread_count = threads;
  return Generator(VELTCreateRandomGeneratorWithSeed(method, seed, &parameters));
}

template <class T> VELTNDArrayDescriptor vector_of(std::vector<T>& data, VELTDataType type) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = data.size();
  d.data = data.data();
  d.data_type = type;
  return d;
}

std::vector<float> uniform(VELTRandomGenerator generator, size_t n) {
  std::vector<float> x(n);
  const VELTNDArrayDescriptor out = vector_of(x, VELTDataTypeFloat32);
  EXPECT_EQ(VELTRandomFillUniformFloat(generator, &out, 0, 1), 0);
  return x;
}

// Published numbers: AES-128 of the counters 0 and 1 under a key of zeros.
TEST(Keystream, IsThatOfTheCipher) {
  const uint64_t key[2] = {0, 0};
  const aes128 cipher(key);
  uint8_t bytes[32];
  cipher.encrypt_counters(0, 2, reinterpret_cast<std::byte*>(bytes));
  const uint8_t expected[32] = {0x66, 0xe9, 0x4b, 0xd4, 0xef, 0x8a, 0x2c, 0x3b, 0x88, 0x4c, 0xfa,
                                0x59, 0xca, 0x34, 0x2b, 0x2e, 0x58, 0xe2, 0xfc, 0xce, 0xfa, 0x7e,
                                0x30, 0x61, 0x36, 0x7f, 0x1d, 0x57, 0xa4, 0xe7, 0x45, 0x5a};
  EXPECT_EQ(std::memcmp(bytes, expected, 32), 0);
  uint32_t word;
  random_stream(VELTRandomGeneratorMethodKeystream, 0).draw(&word, 1);
  EXPECT_EQ(word, 0xd44be966);
}

TEST(RandomStream, SkipsWhatItWouldDraw) {
  for (const VELTRandomGeneratorMethod method : methods) {
    random_stream whole(method, 3);
    std::vector<uint32_t> words(9000);
    whole.draw(words.data(), words.size());
    for (const size_t at : {0, 1, 15, 16, 100, 2047, 2048, 2049, 5000, 8990}) {
      random_stream stream(method, 3);
      stream.skip(at / 2);
      stream.skip(at - at / 2);
      uint32_t next[10];
      stream.draw(next, 3), stream.draw(next + 3, 7);
      EXPECT_TRUE(std::equal(next, next + 10, &words[at])) << method << " " << at;
    }
  }
}

// The state can be taken and given back at any place, and every number of threads gives the same numbers.
TEST(Generator, RepeatsItself) {
  for (const VELTRandomGeneratorMethod method : methods) {
    const Generator generator = make(method), alone = make(method, 7, 1);
    const std::vector<float> first = uniform(generator.get(), 50'001);
    EXPECT_EQ(uniform(alone.get(), 50'001), first);
    std::vector<std::byte> state(VELTRandomGeneratorStateSize(generator.get())), other = state;
    ASSERT_EQ(state.size(), method == VELTRandomGeneratorMethodPCG32 ? 128u : 40u);
    ASSERT_EQ(VELTRandomGeneratorGetState(generator.get(), state.size(), state.data()), 0);
    ASSERT_EQ(VELTRandomGeneratorGetState(alone.get(), state.size(), other.data()), 0);
    EXPECT_EQ(state, other);
    const std::vector<float> next = uniform(generator.get(), 3000);
    ASSERT_EQ(VELTRandomGeneratorSetState(generator.get(), state.size(), state.data()), 0);
    EXPECT_EQ(uniform(generator.get(), 3000), next);
    EXPECT_EQ(VELTRandomGeneratorSetState(generator.get(), state.size() - 1, state.data()), -1);
    const Generator one(VELTCreateRandomGenerator(method, nullptr));
    const Generator another(VELTCreateRandomGenerator(method, nullptr));
    EXPECT_NE(uniform(one.get(), 8), uniform(another.get(), 8)) << "but not without a seed";
  }
  const Generator generator = make(VELTRandomGeneratorMethodKeystream);
  const uint64_t behind_the_block[5] = {1, 1, 0, 0, 8193};
  EXPECT_EQ(VELTRandomGeneratorSetState(generator.get(), 40, behind_the_block), -1);
}

TEST(Fills, HaveTheirMoments) {
  constexpr size_t n = 200'001;
  const auto moments = [](const auto& x) {
    const double mean = std::accumulate(x.begin(), x.end(), 0.0) / static_cast<double>(x.size());
    double squares = 0;
    for (const auto each : x) squares += (static_cast<double>(each) - mean) * (static_cast<double>(each) - mean);
    return std::pair(mean, std::sqrt(squares / static_cast<double>(x.size())));
  };
  for (const VELTRandomGeneratorMethod method : methods)
    for (const size_t threads : {1, 0}) {
      const Generator generator = make(method, 11, threads);
      std::vector<float> x(n);
      const VELTNDArrayDescriptor out = vector_of(x, VELTDataTypeFloat32);
      ASSERT_EQ(VELTRandomFillUniformFloat(generator.get(), &out, -1, 3), 0);
      EXPECT_NEAR(moments(x).first, 1, 0.02);
      EXPECT_NEAR(moments(x).second, 4 / std::sqrt(12), 0.02);
      ASSERT_EQ(VELTRandomFillNormalFloat(generator.get(), &out, 5, 2), 0);
      EXPECT_NEAR(moments(x).first, 5, 0.03);
      EXPECT_NEAR(moments(x).second, 2, 0.03);
      std::vector<int8_t> small(n);
      const VELTNDArrayDescriptor integers = vector_of(small, VELTDataTypeInt8);
      ASSERT_EQ(VELTRandomFillUniformInt(generator.get(), &integers, -1, 2), 0);
      EXPECT_THAT(small, testing::Each(testing::AllOf(testing::Ge(-1), testing::Le(1))));
      EXPECT_NEAR(moments(small).first, 0, 0.01);
      EXPECT_NEAR(moments(small).second, std::sqrt(2.0 / 3), 0.01);
      std::vector<uint64_t> wide(1000);
      const VELTNDArrayDescriptor longs = vector_of(wide, VELTDataTypeUInt64);
      ASSERT_EQ(VELTRandomFillUniformInt(generator.get(), &longs, -5, 10), 0);
      EXPECT_THAT(wide, testing::Each(testing::Lt(10u)));
    }
}

TEST(Fills, NormalNumbersDependOnNoThreads) {
  const Generator one = make(VELTRandomGeneratorMethodKeystream, 1, 1),
                  many = make(VELTRandomGeneratorMethodKeystream, 1);
  for (const VELTDataType type : {VELTDataTypeInt16, VELTDataTypeFloat32}) {
    std::vector<uint32_t> a(3 * 20'001), b = a;
    for (const auto& [generator, data] : {std::pair(one.get(), &a), {many.get(), &b}}) {
      VELTNDArrayDescriptor out = vector_of(*data, type);
      out.layout = VELTDataLayout2DLastMajor;                     // rows with a gap between them
      out.size[0] = 20'000, out.size[1] = 3, out.stride[0] = 1, out.stride[1] = 20'001;
      ASSERT_EQ(type == VELTDataTypeInt16 ? VELTRandomFillUniformInt(generator, &out, 0, 1024)
                                          : VELTRandomFillNormalFloat(generator, &out, 0, 1), 0);
    }
    EXPECT_EQ(a, b);
  }
}

// Kernels draw words for many lines of values at once, but none that they leave.
TEST(Fills, IntegersAreTheSameInOneRunAndInMany) {
  constexpr size_t lines = 200;                                   // of 64 bytes
  for (const size_t size : {0, 1, 2, 3}) {
    std::vector<uint64_t> first;
    for (const random_kernels* kernels : each_build(random_table)) {
      random_stream stream(VELTRandomGeneratorMethodPCG32, 5), same = stream;
      std::vector<uint64_t> whole(8 * lines), parts = whole;
      kernels->integers[size](stream, lines * (64 >> size), 0, 100, whole.data());
      for (size_t i = 0; i < lines; ++i) kernels->integers[size](same, 64 >> size, 0, 100, &parts[8 * i]);
      EXPECT_EQ(whole, parts);
      if (first.empty()) first = whole;
      EXPECT_EQ(whole, first) << "in every build";
    }
  }
}

TEST(Fills, ChooseByProbabilities) {
  const Generator generator = make(VELTRandomGeneratorMethodPCG32);
  std::vector<float> weights = {1, 0, 3, 0, 5, 0}, out(40'000);
  VELTNDArrayDescriptor from = vector_of(weights, VELTDataTypeFloat32), to = vector_of(out, VELTDataTypeFloat32);
  from.layout = to.layout = VELTDataLayout2DLastMajor;
  from.size[0] = 3, to.size[0] = 20'000;
  from.size[1] = to.size[1] = 2;
  ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &to, &from, false), 0);
  const auto share = [&](size_t row, float choice) {
    return static_cast<double>(std::count(&out[row * 20'000], &out[row * 20'000] + 20'000, choice)) / 20'000;
  };
  EXPECT_NEAR(share(0, 0), 0.25, 0.02);
  EXPECT_NEAR(share(0, 2), 0.75, 0.02);
  EXPECT_GT(share(1, 1), 0.999);
}

// Of many classes the first has nearly all, the last nothing, and the others share the rest.
TEST(Fills, ChooseRareClassesAmongMany) {
  constexpr size_t classes = 128'000, draws = 1 << 17;
  const Generator generator = make(VELTRandomGeneratorMethodKeystream);
  std::vector<float> weights(classes, 0.002f / (classes - 2)), out(draws);
  weights.front() = 0.998f, weights.back() = 0;
  const VELTNDArrayDescriptor from = vector_of(weights, VELTDataTypeFloat32), to = vector_of(out, VELTDataTypeFloat32);
  ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &to, &from, false), 0);
  EXPECT_NEAR(static_cast<double>(draws - std::count(out.begin(), out.end(), 0.0f)), 262, 65);
  EXPECT_EQ(std::count(out.begin(), out.end(), classes - 1.0f), 0);
}

TEST(Fills, RefuseWhatHasNoRangeOrData) {
  const Generator generator = make(VELTRandomGeneratorMethodKeystream);
  std::vector<float> x(4, 9);
  VELTNDArrayDescriptor out = vector_of(x, VELTDataTypeFloat32), half = vector_of(x, VELTDataTypeFloat16),
                        bfloat = vector_of(x, VELTDataTypeBFloat16), nothing = out;
  nothing.data = nullptr;
  LogCapture log;
  const std::pair<int, const char*> cases[] = {
      {VELTRandomFillUniformFloat(generator.get(), &out, 1, 1), "Range (1, 1) is empty"},
      {VELTRandomFillUniformFloat(generator.get(), &half, 0, 0.1f), "not exactly representable as fp16"},
      {VELTRandomFillUniformFloat(generator.get(), &bfloat, 0, INFINITY), "not exactly representable as bf16"},
      {VELTRandomFillNormalFloat(generator.get(), &out, 0, 0), "not greater than zero"},
      {VELTRandomFillUniformInt(generator.get(), &out, 0, 3), "Unsupported data type"},
      {VELTRandomFillNormalFloat(generator.get(), &nothing, 0, 1), "Uniform Float: Invalid descriptor"},
      {VELTRandomFillCategoricalFloat(generator.get(), &nothing, &out, false), "Categorical Float: Invalid"}};
  const std::string said = log.take();
  for (const auto& [result, says] : cases) {
    EXPECT_EQ(result, -1);
    EXPECT_THAT(said, HasSubstr(says));
  }
  EXPECT_THAT(x, testing::Each(9.0f));
}

// --- Dropout ---

Filter dropout(std::vector<size_t> sizes, float rate, uint8_t shared, VELTDataType type = VELTDataTypeFloat32) {
  dropout_layer_parameters layer{};
  layer.i_desc.layout = sizes.size() == 1 ? VELTDataLayoutVector : VELTDataLayout2DLastMajor;
  std::copy(sizes.begin(), sizes.end(), layer.i_desc.size);
  layer.i_desc.data_type = type;
  layer.o_desc = layer.i_desc;
  layer.rate = rate;
  layer.shared_axes_mask = shared;
  layer.seed = 5;
  return Filter(VELTFilterCreateLayerDropout(&layer, nullptr));
}

TEST(Dropout, GradientsMeetTheSameFate) {
  for (const uint8_t shared : {0, 1, 2}) {
    constexpr size_t rows = 40, columns = 50, items = 30, n = rows * columns;
    const Filter filter = dropout({rows, columns}, 0.25f, shared);
    std::vector<float> x(items * n, 3), y(items * n), delta(items * n, 1);
    float& rate = *static_cast<float*>(VELTGetPointer(filter.get(), VELTPointerTargetDropoutRate).data);
    for (const float each : {0.0f, 0.25f}) {                        // a validation, then a step of training
      rate = each;
      ASSERT_EQ(VELTFilterApplyBatch(filter.get(), items, x.data(), n, y.data(), n), 0);
    }
    VELTNDArrayDescriptor in_delta{};
    in_delta.layout = VELTDataLayout2DLastMajor;
    in_delta.size[0] = rows, in_delta.size[1] = columns;
    in_delta.data_type = VELTDataTypeFloat32;
    VELTNDArrayDescriptor out_delta = in_delta;
    in_delta.data = delta.data(), out_delta.data = x.data();
    in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter.get(), items, nullptr, 0, &in_delta, n, nullptr, 0, &out_delta, n,
                                           nullptr, nullptr), 0);
    size_t dropped = 0;
    for (size_t i = 0; i < y.size(); ++i) {
      ASSERT_TRUE(y[i] == 0 || y[i] == 4) << y[i];
      ASSERT_EQ(delta[i], 1 + y[i]);
      dropped += y[i] == 0;
      const size_t like = shared == 1 && i % rows ? i - 1 : shared == 2 && i % n >= rows ? i - rows : i;
      ASSERT_EQ(y[i], y[like]) << i;
    }
    EXPECT_NEAR(static_cast<double>(dropped) / static_cast<double>(y.size()), 0.25, shared ? 0.06 : 0.01);
  }
}

// Large enough for several threads, in place: nothing is scaled twice.
TEST(Dropout, SharesOneDecisionAmongMany) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{65536}, {200, 300}}) {
    std::vector<float> x(sizes[0] * (sizes.size() > 1 ? sizes[1] : 1), 1);
    const Filter filter = dropout(sizes, 0.01f, 3);
    ASSERT_EQ(VELTFilterApplyBatch(filter.get(), 1, x.data(), 0, x.data(), 0), 0);
    EXPECT_THAT(x, testing::Each(1 / 0.99f));
  }
}

// A transposed gradient has the layer's sizes, and its elements elsewhere.
TEST(Dropout, RefusesGradientsThatLieOtherwise) {
  const Filter filter = dropout({3, 3}, 0.5f, 0);
  std::vector<float> x(9, 1), delta(9, 7);
  VELTNDArrayDescriptor out_delta{};
  out_delta.layout = VELTDataLayout2DLastMajor;
  out_delta.size[0] = out_delta.size[1] = 3;
  out_delta.data_type = VELTDataTypeFloat32;
  out_delta.data = x.data();
  VELTNDArrayDescriptor in_delta = out_delta;
  in_delta.stride[0] = 3, in_delta.stride[1] = 1;
  in_delta.data = delta.data();
  EXPECT_EQ(VELTFilterApplyBackwardBatch(filter.get(), 1, nullptr, 0, &in_delta, 0, nullptr, 0, &out_delta, 0, nullptr,
                                         nullptr), -1);
  in_delta.stride[0] = in_delta.stride[1] = 0;
  out_delta.data = nullptr;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(filter.get(), 1, nullptr, 0, &in_delta, 0, nullptr, 0, &out_delta, 0, nullptr,
                                         nullptr), -1);
  EXPECT_THAT(delta, testing::Each(7.0f));
}

TEST(Dropout, DropsAllAtRateOneAndKeepsItsState) {
  const Filter all = dropout({100}, 1, 0), some = dropout({100}, 0.5f, 0);
  std::vector<float> x(100, INFINITY), y(100, 1), z(100);
  ASSERT_EQ(VELTFilterApplyBatch(all.get(), 1, x.data(), 0, y.data(), 0), 0);
  EXPECT_THAT(y, testing::Each(0.0f));
  x.assign(100, 1);
  std::vector<std::byte> state(VELTFilterGetStateSize(some.get()));
  ASSERT_EQ(state.size(), 256u);
  ASSERT_EQ(VELTFilterGetState(state.data(), some.get()), 0);
  ASSERT_EQ(VELTFilterApplyBatch(some.get(), 1, x.data(), 0, y.data(), 0), 0);
  ASSERT_EQ(VELTFilterSetState(some.get(), state.data()), 0);
  ASSERT_EQ(VELTFilterApplyBatch(some.get(), 1, x.data(), 0, z.data(), 0), 0);
  EXPECT_EQ(y, z);
  EXPECT_FALSE(dropout({4}, 1.01f, 0));
  *static_cast<float*>(VELTGetPointer(some.get(), VELTPointerTargetDropoutRate).data) = 0;        // from now on
  ASSERT_EQ(VELTFilterApply(some.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, x);
}

// --- Gumbel noise ---

TEST(Gumbel, HasItsListedNumbers) {
  VELTInitGumbel(0);
  activation_layer_parameters layer{};
  layer.input_desc.layout = VELTDataLayoutVector;
  layer.input_desc.size[0] = 4;
  layer.input_desc.data_type = VELTDataTypeFloat32;
  layer.output_desc = layer.input_desc;
  layer.activation.function = VELTActivationFunctionGumbel;
  layer.activation.alpha = 1;
  layer.activation.beta = 1e-30f;
  const Filter filter(VELTFilterCreateLayerActivation(&layer, nullptr));
  float in[4] = {}, out[4];
  ASSERT_EQ(VELTFilterApplyBatch(filter.get(), 1, in, 4, out, 4), 0);
  const float expected[] = {-2.15186f, 1.28554f, -0.412971f, -0.123177f};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(out[i], expected[i], 1e-5);
}

// A draw in 30 million has all bits set; where many classes are drawn from, that is a choice in some hundred.
TEST(Gumbel, NoNoiseOutdoesAllValues) {
  const uint32_t last = ~0u;
  for (const random_kernels* kernels : each_build(random_table)) {
    float noise = 0;
    kernels->gumbel(&last, 1, 1, 0, &noise);
    EXPECT_NEAR(noise, 24 * std::log(2.0), 1e-3);
  }
}

TEST(Gumbel, ChoosesByLogits) {
  constexpr size_t count = 40, samples = 20'000;
  std::vector<float> values(count, -INFINITY), out(samples), noise(4096);
  values[3] = std::log(1.0f), values[17] = std::log(3.0f);
  uint64_t counter = 0;
  for (float* const buffer : {static_cast<float*>(nullptr), noise.data()}) {
    ASSERT_EQ(VELTGumbelMax(out.data(), samples, values.data(), count, buffer, &counter, 1, 0, 4096), 0);
    const auto threes = static_cast<double>(std::count(out.begin(), out.end(), 3.0f));
    EXPECT_NEAR(threes / samples, 0.25, 0.04);
    EXPECT_EQ(threes + static_cast<double>(std::count(out.begin(), out.end(), 17.0f)), samples);
  }
  EXPECT_EQ(counter, 4096u);
  EXPECT_EQ(VELTGumbelMax(out.data(), 1, values.data(), 0, nullptr, nullptr, 1, 0, 0), 0);
  EXPECT_EQ(out[0], 0) << "of no values";
  LogCapture log;
  EXPECT_EQ(VELTGumbelMax(out.data(), 1, values.data(), count, noise.data(), &counter, 1, 0, 24), -1);
  EXPECT_THAT(log.take(), HasSubstr("noise buffer size (24)"));
}

}  // namespace
}  // namespace velt::test
