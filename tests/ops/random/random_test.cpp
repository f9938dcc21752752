/*
 * Tests random numbers from the raw words up to the layers that use them: the cipher and the word
 * streams, the functions that fill arrays from a generator, dropout with its gradients, and Gumbel
 * noise. Array descriptors point into vectors of the test, which must outlive them and keep their
 * size. Drawing moves a generator on, so tests that expect equal numbers use two generators with
 * the same seed or save the state and set it again. Where only the distribution is known, the
 * tests compare frequencies or moments with a tolerance of several standard deviations.
 */
#include "tests/support/each_build.h"
#include "tests/support/messages.h"

#include "foundation/element.h"
#include "kernels/random/stream.h"
#include "kernels/random/random_kernels.h"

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

// The handles are void pointers, which the default deleter of unique_ptr can't delete. Owning them
// this way also frees them when a failed ASSERT leaves a test early.
struct destroy_generator { void operator()(void* g) const { VELTDestroyRandomGenerator(g); } };
using Generator = std::unique_ptr<void, destroy_generator>;
// unique_ptr doesn't call its deleter for null, so a layer whose creation was refused simply gives
// an empty Filter.
struct destroy_filter { void operator()(void* filter) const { VELTFilterDestroy(filter); } };
using Filter = std::unique_ptr<void, destroy_filter>;

// A method that is added here also enters the tests of skipping, states and moments. RepeatsItself
// expects a state of 40 bytes for whatever isn't PCG32.
constexpr VELTRandomGeneratorMethod methods[] = {VELTRandomGeneratorMethodKeystream, VELTRandomGeneratorMethodPCG32};

// Generators with equal method and seed give equal numbers, which many tests rely on. Tests of
// threading compare the default thread count of 0 with a count of 1.
Generator make_generator(VELTRandomGeneratorMethod method, uint64_t seed = 7, size_t threads = 0) {
  filter_parameters parameters{};
  parameters.thread_count = threads;
  return Generator(VELTCreateRandomGeneratorWithSeed(method, seed, &parameters));
}

// The size is counted in elements of T, and nothing compares T with `type`, so a caller may
// describe a larger buffer by a smaller type. Strides stay 0, and callers that need rows change
// the layout and sizes afterwards.
template <class T> VELTNDArrayDescriptor make_vector(std::vector<T>& data, VELTDataType type) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = data.size();
  d.data = data.data();
  d.data_type = type;
  return d;
}

// Uses EXPECT because ASSERT contains a plain return, which doesn't compile in a function that
// returns a value.
std::vector<float> draw_uniform(VELTRandomGenerator generator, size_t n) {
  std::vector<float> x(n);
  const VELTNDArrayDescriptor out = make_vector(x, VELTDataTypeFloat32);
  EXPECT_EQ(VELTRandomFillUniformFloat(generator, &out, 0, 1), 0);
  return x;
}

// Published test vectors: AES-128 of the counters 0 and 1 with a key of zeros.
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
  random_stream(VELTRandomGeneratorMethodKeystream, 0).draw_words(&word, 1);
  // The stream's first word consists of the first four bytes above, lowest byte first.
  EXPECT_EQ(word, 0xd44be966);
}

TEST(RandomStream, SkipsWhatItWouldDraw) {
  for (const VELTRandomGeneratorMethod method : methods) {
    random_stream reference(method, 3);
    std::vector<uint32_t> words(9000);
    reference.draw_words(words.data(), words.size());
    // The positions lie at and around 16 and 2048 words. 8990 is the last from which 10 more words
    // fit into the 9000 of the reference.
    for (const size_t position : {0, 1, 15, 16, 100, 2047, 2048, 2049, 5000, 8990}) {
      random_stream stream(method, 3);
      // Skipping in two parts shows that skips add up. Position 0 skips nothing twice, and
      // position 1 skips nothing and then one word.
      stream.skip_words(position / 2);
      stream.skip_words(position - position / 2);
      uint32_t next[10];
      // Drawing 3 and then 7 words makes the second call begin where the first one stopped, so a
      // word lost or repeated between calls would show.
      stream.draw_words(next, 3), stream.draw_words(next + 3, 7);
      EXPECT_TRUE(std::equal(next, next + 10, &words[position])) << method << " " << position;
    }
  }
}

// The state can be saved and restored at any position, and the numbers don't depend on the number of threads.
TEST(Generator, RepeatsItself) {
  for (const VELTRandomGeneratorMethod method : methods) {
    const Generator generator = make_generator(method), single_threaded = make_generator(method, 7, 1);
    const std::vector<float> first = draw_uniform(generator.get(), 50'001);
    EXPECT_EQ(draw_uniform(single_threaded.get(), 50'001), first);
    // `other_state` is declared after `state` and copies it, so both have the size that the
    // generator asks for.
    std::vector<std::byte> state(VELTRandomGeneratorStateSize(generator.get())), other_state = state;
    ASSERT_EQ(state.size(), method == VELTRandomGeneratorMethodPCG32 ? 128u : 40u);
    ASSERT_EQ(VELTRandomGeneratorGetState(generator.get(), state.size(), state.data()), 0);
    ASSERT_EQ(VELTRandomGeneratorGetState(single_threaded.get(), state.size(), other_state.data()), 0);
    // Both generators have drawn 50,001 numbers by now. Equal states mean that the number of
    // threads leaves no trace in them either.
    EXPECT_EQ(state, other_state);
    const std::vector<float> next = draw_uniform(generator.get(), 3000);
    // The state was saved before `next` was drawn, so setting it must bring the same 3000 numbers
    // again.
    ASSERT_EQ(VELTRandomGeneratorSetState(generator.get(), state.size(), state.data()), 0);
    EXPECT_EQ(draw_uniform(generator.get(), 3000), next);
    // A size that is one byte short must be refused.
    EXPECT_EQ(VELTRandomGeneratorSetState(generator.get(), state.size() - 1, state.data()), -1);
    const Generator unseeded(VELTCreateRandomGenerator(method, nullptr));
    const Generator other_unseeded(VELTCreateRandomGenerator(method, nullptr));
    EXPECT_NE(draw_uniform(unseeded.get(), 8), draw_uniform(other_unseeded.get(), 8)) << "but not without a seed";
  }
  const Generator generator = make_generator(VELTRandomGeneratorMethodKeystream);
  // Five 64-bit words are the 40 bytes that this method expects, so the size is right and the
  // contents must be the reason for the refusal.
  const uint64_t invalid_state[5] = {1, 1, 0, 0, 8193};
  test::LogCapture log;
  EXPECT_EQ(VELTRandomGeneratorSetState(generator.get(), 40, invalid_state), -1);
  EXPECT_THAT(log.take(), testing::EndsWith("VELT Random Generator: the state is invalid"));
}

TEST(Fills, HaveTheirMoments) {
  constexpr size_t n = 200'001;
  // Gives the mean and the standard deviation. It sums in double, whatever the type of the values,
  // since adding 200,001 values as int8 or float would overflow or lose digits.
  const auto compute_moments = [](const auto& x) {
    const double mean = std::accumulate(x.begin(), x.end(), 0.0) / static_cast<double>(x.size());
    double squares = 0;
    for (const auto value : x) squares += (static_cast<double>(value) - mean) * (static_cast<double>(value) - mean);
    return std::pair(mean, std::sqrt(squares / static_cast<double>(x.size())));
  };
  for (const VELTRandomGeneratorMethod method : methods)
    for (const size_t threads : {1, 0}) {
      const Generator generator = make_generator(method, 11, threads);
      std::vector<float> x(n);
      const VELTNDArrayDescriptor out = make_vector(x, VELTDataTypeFloat32);
      ASSERT_EQ(VELTRandomFillUniformFloat(generator.get(), &out, -1, 3), 0);
      EXPECT_NEAR(compute_moments(x).first, 1, 0.02);
      // A uniform distribution over a range of width 4 has the standard deviation 4 / sqrt(12),
      // about 1.155. The mean of 200,001 such values deviates by about 0.0026, far less than the
      // tolerance.
      EXPECT_NEAR(compute_moments(x).second, 4 / std::sqrt(12), 0.02);
      ASSERT_EQ(VELTRandomFillNormalFloat(generator.get(), &out, 5, 2), 0);
      EXPECT_NEAR(compute_moments(x).first, 5, 0.03);
      EXPECT_NEAR(compute_moments(x).second, 2, 0.03);
      std::vector<int8_t> int8_values(n);
      const VELTNDArrayDescriptor int8_out = make_vector(int8_values, VELTDataTypeInt8);
      // The upper bound is exclusive: the range from -1 to 2 gives -1, 0 and 1, with mean 0 and
      // variance 2 / 3.
      ASSERT_EQ(VELTRandomFillUniformInt(generator.get(), &int8_out, -1, 2), 0);
      EXPECT_THAT(int8_values, testing::Each(testing::AllOf(testing::Ge(-1), testing::Le(1))));
      EXPECT_NEAR(compute_moments(int8_values).first, 0, 0.01);
      EXPECT_NEAR(compute_moments(int8_values).second, std::sqrt(2.0 / 3), 0.01);
      std::vector<uint64_t> uint64_values(1000);
      const VELTNDArrayDescriptor uint64_out = make_vector(uint64_values, VELTDataTypeUInt64);
      // The lower bound is negative but the type is unsigned. A value such as -5 must not wrap
      // around to nearly 2^64, which the check for values below 10 would catch.
      ASSERT_EQ(VELTRandomFillUniformInt(generator.get(), &uint64_out, -5, 10), 0);
      EXPECT_THAT(uint64_values, testing::Each(testing::Lt(10u)));
    }
}

TEST(Fills, NormalNumbersDependOnNoThreads) {
  const Generator single_threaded = make_generator(VELTRandomGeneratorMethodKeystream, 1, 1),
                  multi_threaded = make_generator(VELTRandomGeneratorMethodKeystream, 1);
  for (const VELTDataType type : {VELTDataTypeInt16, VELTDataTypeFloat32}) {
    // The elements are 32 bits wide so that the same buffers hold either type. Both begin as
    // zeros, and comparing them whole also covers the padding and, for int16, the part that isn't
    // used.
    std::vector<uint32_t> a(3 * 20'001), b = a;
    for (const auto& [generator, data] : {std::pair(single_threaded.get(), &a), {multi_threaded.get(), &b}}) {
      VELTNDArrayDescriptor out = make_vector(*data, type);
      out.layout = VELTDataLayout2DLastMajor;                     // padded rows
      // Each of the three rows has 20,000 values and a stride of 20,001, which leaves one element
      // of padding between rows.
      out.size[0] = 20'000, out.size[1] = 3, out.stride[0] = 1, out.stride[1] = 20'001;
      ASSERT_EQ(type == VELTDataTypeInt16 ? VELTRandomFillUniformInt(generator, &out, 0, 1024)
                                          : VELTRandomFillNormalFloat(generator, &out, 0, 1), 0);
    }
    EXPECT_EQ(a, b);
  }
}

// Kernels draw words for several cache lines of values at once, but must not consume words that they don't use.
TEST(Fills, IntegersAreTheSameInOneRunAndInMany) {
  constexpr size_t cache_lines = 200;                             // of 64 bytes
  // `size` is the base-2 logarithm of the bytes in an integer. A cache line holds 64 >> size of
  // them: 64 of one byte, down to 8 of eight bytes.
  for (const size_t size : {0, 1, 2, 3}) {
    std::vector<uint64_t> expected;
    for (const random_kernels* kernels : get_runnable_tables(random_table)) {
      // The copy begins at the same position with the same seed, so the two streams differ only in
      // how the calls divide the work.
      random_stream stream(VELTRandomGeneratorMethodPCG32, 5), other_stream = stream;
      std::vector<uint64_t> one_call(8 * cache_lines), many_calls = one_call;
      kernels->fill_integers[size](stream, cache_lines * (64 >> size), 0, 100, one_call.data());
      // Each call fills one cache line, which is 8 elements of the uint64_t buffer whatever the
      // integer size. If a kernel took more words than it used, the next call would begin too late
      // and its values would differ.
      for (size_t i = 0; i < cache_lines; ++i)
        kernels->fill_integers[size](other_stream, 64 >> size, 0, 100, &many_calls[8 * i]);
      EXPECT_EQ(one_call, many_calls);
      // The first runnable build sets the values that the others must match.
      if (expected.empty()) expected = one_call;
      EXPECT_EQ(one_call, expected) << "in every build";
    }
  }
}

TEST(Fills, ChooseByProbabilities) {
  const Generator generator = make_generator(VELTRandomGeneratorMethodPCG32);
  // These are two rows of three weights, and they needn't add up to 1. The first row, 1, 0, 3,
  // gives the classes 0 and 2 the shares 1/4 and 3/4. In the second row, class 1 alone is
  // possible.
  std::vector<float> weights = {1, 0, 3, 0, 5, 0}, out(40'000);
  VELTNDArrayDescriptor probabilities = make_vector(weights, VELTDataTypeFloat32),
                        choices = make_vector(out, VELTDataTypeFloat32);
  probabilities.layout = choices.layout = VELTDataLayout2DLastMajor;
  probabilities.size[0] = 3, choices.size[0] = 20'000;
  probabilities.size[1] = choices.size[1] = 2;
  ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &choices, &probabilities, false), 0);
  // The choices of a row lie next to each other, so row 1 begins at element 20,000. With that many
  // draws, a share of 0.25 deviates by about 0.003.
  const auto choice_frequency = [&](size_t row, float choice) {
    return static_cast<double>(std::count(&out[row * 20'000], &out[row * 20'000] + 20'000, choice)) / 20'000;
  };
  EXPECT_NEAR(choice_frequency(0, 0), 0.25, 0.02);
  EXPECT_NEAR(choice_frequency(0, 2), 0.75, 0.02);
  EXPECT_GT(choice_frequency(1, 1), 0.999);
}

// Rows are converted and random words are drawn for several rows at a time, which must not change the classes.
TEST(Fills, ChooseTheSameRowByRow) {
  constexpr size_t rows = 1000, classes = 5, draws = 3;
  const Generator generator = make_generator(VELTRandomGeneratorMethodKeystream),
                  other_generator = make_generator(VELTRandomGeneratorMethodKeystream);
  std::vector<float> logits(rows * classes), one_call(rows * draws), many_calls(rows * draws);
  // The values repeat after 7 elements but a row has 5 classes, so neighbouring rows have
  // different logits, and a row that is mistaken for its neighbour can change the choices.
  for (size_t i = 0; i < logits.size(); ++i) logits[i] = static_cast<float>(i % 7) * 0.5f;
  VELTNDArrayDescriptor all_logits = make_vector(logits, VELTDataTypeFloat32),
                        all_choices = make_vector(one_call, VELTDataTypeFloat32);
  all_logits.layout = all_choices.layout = VELTDataLayout2DLastMajor;
  all_logits.size[0] = classes, all_choices.size[0] = draws;
  all_logits.size[1] = all_choices.size[1] = rows;
  ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &all_choices, &all_logits, true), 0);
  // The copies keep the layout and the number of classes and draws. With the row count set to 1,
  // the loop just has to move the data pointers.
  VELTNDArrayDescriptor row_logits = all_logits, row_choices = all_choices;
  row_logits.size[1] = row_choices.size[1] = 1;
  for (size_t row = 0; row < rows; ++row) {
    row_logits.data = &logits[row * classes];
    row_choices.data = &many_calls[row * draws];
    // Each call goes on where the one before left the generator. The results can match the single
    // call only if that uses its words in the order of the rows, and if no call consumes words it
    // doesn't need.
    ASSERT_EQ(VELTRandomFillCategoricalFloat(other_generator.get(), &row_choices, &row_logits, true), 0);
  }
  EXPECT_EQ(one_call, many_calls);
}

// The first of many classes has nearly the whole probability and the last one none. The others share the rest.
TEST(Fills, ChooseRareClassesAmongMany) {
  constexpr size_t classes = 128'000, draws = 1 << 17;
  const Generator generator = make_generator(VELTRandomGeneratorMethodKeystream);
  std::vector<float> weights(classes, 0.002f / (classes - 2)), out(draws);
  // The last class has weight 0, so a draw at the very end of the range must not fall through to
  // it because of rounding in the sums.
  weights.front() = 0.998f, weights.back() = 0;
  const VELTNDArrayDescriptor probabilities = make_vector(weights, VELTDataTypeFloat32),
                              choices = make_vector(out, VELTDataTypeFloat32);
  ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &choices, &probabilities, false), 0);
  // Of 131,072 draws, 0.002 or about 262 should miss the first class. The standard deviation of
  // that count is about 16, so the tolerance is four of them.
  EXPECT_NEAR(static_cast<double>(draws - std::count(out.begin(), out.end(), 0.0f)), 262, 65);
  EXPECT_EQ(std::count(out.begin(), out.end(), classes - 1.0f), 0);
}

// A row without possible classes gives any class, and a single message for all such rows.
TEST(Fills, ReportOnceThatNoClassIsPossible) {
  const Generator generator = make_generator(VELTRandomGeneratorMethodPCG32);
  for (const bool are_logits : {false, true}) {
    const float impossible = are_logits ? -INFINITY : 0;
    // Three rows of two classes: the first and last have no possible class, and the middle one has
    // class 1 alone. The results begin as 9, so a row that is left unwritten fails the check for a
    // class below 2.
    std::vector<float> weights = {impossible, impossible, impossible, 1, impossible, impossible}, out(3, 9);
    VELTNDArrayDescriptor probabilities = make_vector(weights, VELTDataTypeFloat32),
                          choices = make_vector(out, VELTDataTypeFloat32);
    probabilities.layout = choices.layout = VELTDataLayout2DLastMajor;
    probabilities.size[0] = 2, choices.size[0] = 1;
    probabilities.size[1] = choices.size[1] = 3;
    LogCapture log;
    ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &choices, &probabilities, are_logits), 0);
    EXPECT_THAT(out, testing::ElementsAre(testing::Lt(2), 1, testing::Lt(2)));
    const std::string message = "VELT Random Fill Categorical Float: all classes of a row have probability 0";
    // Comparing the whole log, not a part of it, shows that two such rows gave one message.
    EXPECT_EQ(log.take(), message);
  }
}

// Such as logits that are passed as probabilities, or the results of a network whose training has diverged.
TEST(Fills, ReportInvalidProbabilities) {
  const Generator generator = make_generator(VELTRandomGeneratorMethodPCG32);
  // -9 is invalid as a probability only; as a logit it would be an ordinary value. NaN is invalid
  // as either.
  for (const auto& [invalid, are_logits] : {std::pair{-9.0f, false}, {INFINITY, false}, {NAN, false}, {NAN, true}}) {
    std::vector<float> weights = {invalid, 3, 1}, out(1);
    const VELTNDArrayDescriptor probabilities = make_vector(weights, VELTDataTypeFloat32),
                                choices = make_vector(out, VELTDataTypeFloat32);
    LogCapture log;
    // Invalid weights are reported in the log, but the call still succeeds and gives one of the
    // three classes.
    ASSERT_EQ(VELTRandomFillCategoricalFloat(generator.get(), &choices, &probabilities, are_logits), 0);
    EXPECT_THAT(log.take(), testing::HasSubstr("a row has a negative, infinite or NaN probability")) << invalid;
    EXPECT_LT(out[0], 3) << invalid;
  }
}

TEST(Fills, RefuseWhatHasNoRangeOrData) {
  const Generator generator = make_generator(VELTRandomGeneratorMethodKeystream);
  std::vector<float> x(4, 9);
  VELTNDArrayDescriptor out = make_vector(x, VELTDataTypeFloat32), fp16_out = make_vector(x, VELTDataTypeFloat16),
                        bf16_out = make_vector(x, VELTDataTypeBFloat16), null_out = out;
  null_out.data = nullptr;
  LogCapture log;
  // The calls run in the order of the list while the array is initialized, and their messages
  // gather in one log that is read afterwards.
  const std::pair<int, const char*> cases[] = {
      {VELTRandomFillUniformFloat(generator.get(), &out, 1, 1), "Range (1, 1) is empty"},
      {VELTRandomFillUniformFloat(generator.get(), &fp16_out, 0, 0.1f), "not exactly representable as fp16"},
      {VELTRandomFillUniformFloat(generator.get(), &bf16_out, 0, INFINITY), "not exactly representable as bf16"},
      {VELTRandomFillNormalFloat(generator.get(), &out, 0, 0), "not greater than zero"},
      {VELTRandomFillUniformInt(generator.get(), &out, 0, 3), "Unsupported data type"},
      {VELTRandomFillNormalFloat(generator.get(), &null_out, 0, 1), "Uniform Float: Invalid descriptor"},
      {VELTRandomFillCategoricalFloat(generator.get(), &null_out, &out, false), "Categorical Float: Invalid"}};
  const std::string messages = log.take();
  for (const auto& [result, message] : cases) {
    EXPECT_EQ(result, -1);
    EXPECT_THAT(messages, HasSubstr(message));
  }
  // A refused call must leave the output untouched. fp16_out and bf16_out share this buffer, so
  // the check covers them too.
  EXPECT_THAT(x, testing::Each(9.0f));
}

// --- Dropout ---

Filter make_dropout(std::vector<size_t> sizes, float rate, uint8_t shared_axes,
                    VELTDataType type = VELTDataTypeFloat32) {
  // One size makes a vector and two make a matrix. The output is described by a copy of the input
  // descriptor, which therefore has to be complete by then. The seed is the same for all layers
  // made here.
  dropout_layer_parameters layer{};
  layer.i_desc.layout = sizes.size() == 1 ? VELTDataLayoutVector : VELTDataLayout2DLastMajor;
  std::copy(sizes.begin(), sizes.end(), layer.i_desc.size);
  layer.i_desc.data_type = type;
  layer.o_desc = layer.i_desc;
  layer.rate = rate;
  layer.shared_axes_mask = shared_axes;
  layer.seed = 5;
  return Filter(VELTFilterCreateLayerDropout(&layer, nullptr));
}

TEST(Dropout, GradientsMeetTheSameFate) {
  for (const uint8_t shared_axes : {0, 1, 2}) {
    constexpr size_t rows = 40, columns = 50, items = 30, n = rows * columns;
    const Filter filter = make_dropout({rows, columns}, 0.25f, shared_axes);
    std::vector<float> x(items * n, 3), y(items * n), delta(items * n, 1);
    // Refers to the rate inside the layer, so assigning to it changes later calls without a new
    // layer. It is valid only as long as the filter lives.
    float& rate = *static_cast<float*>(VELTGetPointer(filter.get(), VELTPointerTargetDropoutRate).data);
    for (const float new_rate : {0.0f, 0.25f}) {                    // validation without dropout, then a training step
      rate = new_rate;
      ASSERT_EQ(VELTFilterApplyBatch(filter.get(), items, x.data(), n, y.data(), n), 0);
    }
    VELTNDArrayDescriptor in_delta{};
    in_delta.layout = VELTDataLayout2DLastMajor;
    in_delta.size[0] = rows, in_delta.size[1] = columns;
    in_delta.data_type = VELTDataTypeFloat32;
    VELTNDArrayDescriptor out_delta = in_delta;
    // The incoming gradients are the values 3 in x, and the gradients of the input are added to
    // the ones in `delta`.
    in_delta.data = delta.data(), out_delta.data = x.data();
    in_delta.flags = VELTNDArrayFlagBackpropAccumulate;
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter.get(), items, nullptr, 0, &in_delta, n, nullptr, 0, &out_delta, n,
                                           nullptr, nullptr), 0);
    size_t dropped = 0;
    for (size_t i = 0; i < y.size(); ++i) {
      // Values that are kept are divided by 1 - 0.25, which turns 3 into 4.
      ASSERT_TRUE(y[i] == 0 || y[i] == 4) << y[i];
      // A gradient of 3 is scaled to 4 or dropped like the value itself, so the accumulated sum is
      // 5 where y is 4 and 1 where y is 0. Masks left from the pass at rate 0 would give 4
      // everywhere.
      ASSERT_EQ(delta[i], 1 + y[i]);
      dropped += y[i] == 0;
      // Picks an earlier element that must have the same fate. With mask 1, values along the first
      // axis share a decision, so i = 41 is compared with 40, but 40 begins a new group. With mask
      // 2, 41 is compared with 1, and the first 40 elements of an item have no predecessor.
      // Otherwise an element is compared with itself.
      const size_t sharing_element = shared_axes == 1 && i % rows        ? i - 1
                                     : shared_axes == 2 && i % n >= rows ? i - rows
                                                                         : i;
      ASSERT_EQ(y[i], y[sharing_element]) << i;
    }
    // Sharing leaves 1500 or 1200 decisions instead of 60,000. Their share deviates by about 0.012
    // instead of 0.002, hence the wider tolerance.
    EXPECT_NEAR(static_cast<double>(dropped) / static_cast<double>(y.size()), 0.25, shared_axes ? 0.06 : 0.01);
  }
}

// The tensor is large enough for several threads, and the layer runs in place: no element may be scaled twice.
TEST(Dropout, SharesOneDecisionAmongMany) {
  for (const std::vector<size_t>& sizes : {std::vector<size_t>{65536}, {200, 300}}) {
    std::vector<float> x(sizes[0] * (sizes.size() > 1 ? sizes[1] : 1), 1);
    // Mask 3 shares the decision along both axes, so the whole tensor is kept or dropped together.
    // The test expects it to be kept, which depends on the fixed seed; at this rate one decision
    // in a hundred drops everything.
    const Filter filter = make_dropout(sizes, 0.01f, 3);
    ASSERT_EQ(VELTFilterApplyBatch(filter.get(), 1, x.data(), 0, x.data(), 0), 0);
    // An element that two threads scaled would be about 1.0203 instead of 1.0101.
    EXPECT_THAT(x, testing::Each(1 / 0.99f));
  }
}

// A transposed gradient has the sizes of the layer, but other strides.
TEST(Dropout, RefusesGradientsThatLieOtherwise) {
  const Filter filter = make_dropout({3, 3}, 0.5f, 0);
  std::vector<float> x(9, 1), delta(9, 7);
  VELTNDArrayDescriptor out_delta{};
  out_delta.layout = VELTDataLayout2DLastMajor;
  out_delta.size[0] = out_delta.size[1] = 3;
  out_delta.data_type = VELTDataTypeFloat32;
  out_delta.data = x.data();
  VELTNDArrayDescriptor in_delta = out_delta;
  // With strides of 3 and 1, neighbours along the first axis lie three elements apart, while
  // strides of 0 in `out_delta` stand for the usual order.
  in_delta.stride[0] = 3, in_delta.stride[1] = 1;
  in_delta.data = delta.data();
  EXPECT_EQ(VELTFilterApplyBackwardBatch(filter.get(), 1, nullptr, 0, &in_delta, 0, nullptr, 0, &out_delta, 0, nullptr,
                                         nullptr), -1);
  // Restores the strides so that the null pointer is the only reason left for the second refusal.
  in_delta.stride[0] = in_delta.stride[1] = 0;
  out_delta.data = nullptr;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(filter.get(), 1, nullptr, 0, &in_delta, 0, nullptr, 0, &out_delta, 0, nullptr,
                                         nullptr), -1);
  // Neither call may have written gradients before it was refused.
  EXPECT_THAT(delta, testing::Each(7.0f));
}

TEST(Dropout, DropsAllAtRateOneAndKeepsItsState) {
  const Filter drop_all = make_dropout({100}, 1, 0), drop_half = make_dropout({100}, 0.5f, 0);
  // Infinite inputs show that dropped values are set to 0: multiplying them by 0 would give NaN.
  // The results begin as 1, so they must be written as well.
  std::vector<float> x(100, INFINITY), y(100, 1), z(100);
  ASSERT_EQ(VELTFilterApplyBatch(drop_all.get(), 1, x.data(), 0, y.data(), 0), 0);
  EXPECT_THAT(y, testing::Each(0.0f));
  x.assign(100, 1);
  std::vector<std::byte> state(VELTFilterGetStateSize(drop_half.get()));
  ASSERT_EQ(state.size(), 256u);
  // The state is taken before the first pass and set before the second, so both must drop the same
  // elements.
  ASSERT_EQ(VELTFilterGetState(state.data(), drop_half.get()), 0);
  ASSERT_EQ(VELTFilterApplyBatch(drop_half.get(), 1, x.data(), 0, y.data(), 0), 0);
  ASSERT_EQ(VELTFilterSetState(drop_half.get(), state.data()), 0);
  ASSERT_EQ(VELTFilterApplyBatch(drop_half.get(), 1, x.data(), 0, z.data(), 0), 0);
  EXPECT_EQ(y, z);
  // A rate above 1 is refused with a null filter, whereas 1 itself is valid.
  EXPECT_FALSE(make_dropout({4}, 1.01f, 0));
  // the new rate applies from the next call on
  *static_cast<float*>(VELTGetPointer(drop_half.get(), VELTPointerTargetDropoutRate).data) = 0;
  // At rate 0 nothing is dropped and the scale is 1, so the output equals the input exactly.
  ASSERT_EQ(VELTFilterApply(drop_half.get(), x.data(), y.data()), 0);
  EXPECT_EQ(y, x);
}

// --- Gumbel noise ---

TEST(Gumbel, HasItsListedNumbers) {
  // The listed numbers are those that follow this start, so it has to come before the layer runs.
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

// One word in 30 million rounds to the number 1, which must not give infinite noise. With 100,000 classes, that affects
// one choice in some hundred.
TEST(Gumbel, NoNoiseOutdoesAllValues) {
  // Floats just below 2^32 lie 256 apart, so the highest 128 words round up to 2^32. That is one
  // word in 2^25, or about 33 million.
  const uint32_t max_word = ~0u;
  for (const random_kernels* kernels : get_runnable_tables(random_table)) {
    float noise = 0;
    kernels->fill_gumbel(&max_word, 1, 1, 0, &noise);
    // The largest float below 1 is 1 - 2^-24. Its noise, -log(-log(u)), is about 24 * log(2) =
    // 16.64, while u = 1 would give infinity.
    EXPECT_NEAR(noise, 24 * std::log(2.0), 1e-3);
  }
}

TEST(Gumbel, ChoosesByLogits) {
  constexpr size_t count = 40, samples = 20'000;
  std::vector<float> values(count, -INFINITY), out(samples), noise(4096);
  // All other values stay at minus infinity, so no finite noise can make them win. The two logits
  // stand for weights of 1 and 3, or shares of 1/4 and 3/4.
  values[3] = std::log(1.0f), values[17] = std::log(3.0f);
  uint64_t counter = 0;
  // Runs without a noise buffer first and then with one. The cast gives both elements of the list
  // the same type.
  for (float* const buffer : {static_cast<float*>(nullptr), noise.data()}) {
    ASSERT_EQ(VELTGumbelMax(out.data(), samples, values.data(), count, buffer, &counter, 1, 0, 4096), 0);
    const auto threes = static_cast<double>(std::count(out.begin(), out.end(), 3.0f));
    // One number for each value of each sample would be 800,000, but the buffer holds 4096, so
    // samples share noise and their frequencies vary more than those of independent draws.
    EXPECT_NEAR(threes / samples, 0.25, 0.04);
    EXPECT_EQ(threes + static_cast<double>(std::count(out.begin(), out.end(), 17.0f)), samples);
  }
  EXPECT_EQ(counter, 4096u);
  // Without values there is nothing to choose from, yet the call succeeds with null for the buffer
  // and the counter, and writes 0.
  EXPECT_EQ(VELTGumbelMax(out.data(), 1, values.data(), 0, nullptr, nullptr, 1, 0, 0), 0);
  EXPECT_EQ(out[0], 0) << "of no values";
  LogCapture log;
  // A buffer of 24 numbers is too small for the 40 values of a single sample.
  EXPECT_EQ(VELTGumbelMax(out.data(), 1, values.data(), count, noise.data(), &counter, 1, 0, 24), -1);
  EXPECT_THAT(log.take(), HasSubstr("noise buffer size (24)"));
}

}  // namespace
}  // namespace velt::test
