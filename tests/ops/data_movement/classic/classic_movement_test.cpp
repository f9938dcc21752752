// Classic functions that move elements, and the padding layer, with their gradients.
#include "foundation/element.h"
#include "tests/support/messages.h"

#include <velt/filter.h>
#include <velt/tensors.h>

#include <gmock/gmock.h>

#include <numeric>
#include <vector>

namespace velt {
namespace {

using testing::ElementsAre;
using testing::FloatNear;

template <class T>
VELTNDArrayDescriptor describe(std::vector<T>& data, VELTDataLayout layout, std::initializer_list<size_t> sizes) {
  VELTNDArrayDescriptor d = {};
  d.layout = layout;
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data = data.data();
  d.data_type = data_type_of<T>;
  d.data_scale = 1;
  return d;
}
constexpr VELTDataLayout row = VELTDataLayout1DLastMajor, matrix = VELTDataLayout2DLastMajor;

std::vector<float> numbers(size_t count) {
  std::vector<float> result(count);
  std::iota(result.begin(), result.end(), 1.0f);
  return result;
}

// Whether `gradient` of sum(weights * f(x)) is what the function's values say around x. f is linear.
void expect_gradient(std::vector<float> x, const std::vector<float>& weights, const std::vector<float>& gradient,
                     auto&& f) {
  const auto value = [&] {
    const std::vector<float> y = f(x);
    return std::inner_product(y.begin(), y.end(), weights.begin(), 0.0);
  };
  for (size_t i = 0; i < x.size(); ++i) {
    const float middle = x[i];
    x[i] = middle + 0.5f;
    const double above = value();
    x[i] = middle - 0.5f;
    EXPECT_NEAR(gradient[i], above - value(), 1e-3) << "element " << i;
    x[i] = middle;
  }
}

TEST(ClassicMovement, TilesAndTheirGradient) {
  std::vector<float> x = numbers(6), weights = numbers(24), gradient(6, 100);
  const auto tile = [](std::vector<float>& from) {
    std::vector<float> y(24);
    const auto in = describe(from, matrix, {3, 2}), out = describe(y, matrix, {6, 4});
    EXPECT_EQ(VELTTile(&in, &out, nullptr), 0);
    return y;
  };
  const std::vector<float> y = tile(x);
  for (size_t i = 0; i < 24; ++i) EXPECT_EQ(y[i], x[i % 6 % 3 + i / 6 % 2 * 3]) << i;

  auto in = describe(gradient, matrix, {3, 2});
  const auto out = describe(weights, matrix, {6, 4});
  ASSERT_EQ(VELTTileBackward(&in, &out), 0);
  expect_gradient(x, weights, gradient, tile);
  const std::vector<float> once = gradient;
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTTileBackward(&in, &out), 0);
  for (size_t i = 0; i < 6; ++i) EXPECT_EQ(gradient[i], 2 * once[i]);
}

// An index into a table is copied like any byte.
TEST(ClassicMovement, TilesWhateverBytesMean) {
  for (const VELTDataType type : {VELTDataType{VELTDataTypeIndexed8}, VELTDataType{1}}) {
    std::vector<uint8_t> x{1, 2}, y(4);
    auto in = describe(x, row, {2}), out = describe(y, row, {4});
    in.data_type = out.data_type = type;
    EXPECT_EQ(VELTTile(&in, &out, nullptr), 0) << type;
    EXPECT_THAT(y, ElementsAre(1, 2, 1, 2)) << type;
  }
}

TEST(ClassicMovement, PadsAndTheirGradient) {
  constexpr VELTDataLayout turned = VELTDataLayout2DFirstMajor;
  for (const auto& [mode, layout] : {std::pair(VELTPaddingModeConstant, matrix), {VELTPaddingModeReflect, matrix},
                                     {VELTPaddingModeSymmetric, matrix}, {VELTPaddingModeReflect, turned}}) {
    std::vector<float> x = numbers(2 * 12), weights = numbers(2 * 56), gradient(2 * 12);
    padding_layer_parameters layer{describe(x, matrix, {3, 4}), describe(weights, layout, {7, 8}), {{2, 2}, {3, 1}},
                                   VELTPaddingMode(mode), 0};
    const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
    ASSERT_NE(filter, nullptr);
    const auto pad = [&](std::vector<float>& from) {
      std::vector<float> y(2 * 56, -1);
      EXPECT_EQ(VELTFilterApplyBatch(filter, 2, from.data(), 12, y.data(), 56), 0);
      return y;
    };
    const auto in = describe(gradient, matrix, {3, 4}), out = describe(weights, layout, {7, 8});
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 12, nullptr, 0, &out, 56, nullptr, nullptr), 0);
    expect_gradient(x, weights, gradient, pad);
    test::LogCapture log;
    EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 12, nullptr, 0, &out, 56, nullptr, &in), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("bias_delta must be NULL"));
    VELTFilterDestroy(filter);
  }
}

// Items of a batch may share elements, which get the gradients of all.
TEST(ClassicMovement, GradientsOfPaddedWindowsAddUp) {
  std::vector<float> weights{0, 1, 2, 0, 0, 4, 8, 0}, gradient(3);
  auto in = describe(gradient, row, {2});
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  const auto out = describe(weights, row, {4});
  const padding_layer_parameters layer{in, out, {{1, 1}}, VELTPaddingModeConstant, 0};
  const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 1, nullptr, 0, &out, 4, nullptr, nullptr), 0);
  EXPECT_THAT(gradient, ElementsAre(1, 2 + 4, 8));
  VELTFilterDestroy(filter);
}

TEST(ClassicMovement, GradientsOfASymmetricRow) {
  std::vector<half> weights, gradient(3);
  for (const float g : {1, 2, 4, 8, 16, 32, 64}) weights.push_back(to_half(g));
  const auto in = describe(gradient, row, {3}), out = describe(weights, row, {7});
  const padding_layer_parameters layer{in, out, {{2, 2}}, VELTPaddingModeSymmetric, 0};
  const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &in, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(to_float(gradient[0]), 2 + 4);
  EXPECT_EQ(to_float(gradient[1]), 1 + 8 + 64);
  EXPECT_EQ(to_float(gradient[2]), 16 + 32);
  std::vector<float> exact(3);                           // 4105 is no half
  weights[6] = to_half(4096);
  const auto wide = describe(exact, row, {3});
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &wide, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(exact[1], 1 + 8 + 4096);
  VELTFilterDestroy(filter);
}

TEST(ClassicMovement, RefusesPadsThatDontFit) {
  std::vector<float> x(3), y(7);
  const padding_layer_parameters good{describe(x, row, {3}), describe(y, row, {7}), {{2, 2}}, 1, 0};
  const auto altered = [&](auto&& change) { auto layer = good; change(layer); return layer; };
  const struct { padding_layer_parameters layer; const char* message;
  } cases[] = {{altered([](auto& l) { l.padding_mode = 3; }), "Undefined padding mode"},
               {altered([](auto& l) { l.padding_size[0][0] = 3; }), "too small for the padding size"},
               {altered([](auto& l) { l.padding_size[0][0] = 1; }), "doesn't match output size in dimension 0"},
               {altered([](auto& l) { l.padding_mode = 0, l.padding_size[0][0] = ~0ull - 4; }), "doesn't match"},
               {altered([](auto& l) { l.i_desc.layout = VELTDataLayout1DFirstMajor; }), "Unsupported data layout"},
               {altered([](auto& l) { l.o_desc.data_type = VELTDataTypeInt32; }), "I/O data type mismatch"}};
  test::LogCapture log;
  for (const auto& [layer, message] : cases) {
    EXPECT_EQ(VELTFilterCreateLayerPadding(&layer, nullptr), nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  }
}

TEST(ClassicMovement, GathersAndScatters) {
  std::vector<float> table = numbers(6), found(4), elements(4);
  std::vector<int32_t> places{-1, 0}, each{2, 0, 1, 1};
  const auto t = describe(table, matrix, {2, 3}), f = describe(found, matrix, {2, 2}),
             e = describe(elements, matrix, {2, 2});
  const auto i = describe(places, row, {2}), one_each = describe(each, matrix, {2, 2});
  ASSERT_EQ(VELTGather(1, &t, &i, &f, nullptr), 0);
  EXPECT_THAT(found, ElementsAre(5, 6, 1, 2));
  ASSERT_EQ(VELTGather(1, &t, &one_each, &e, nullptr), 0);
  EXPECT_THAT(elements, ElementsAre(5, 2, 3, 4));
  places = {2, 2};
  ASSERT_EQ(VELTScatter(1, VELTScatterModeAdd, &f, &i, &t, nullptr), 0);
  EXPECT_THAT(table, ElementsAre(1, 2, 3, 4, 5 + 5 + 1, 6 + 6 + 2));

  // Integers keep all their digits; other types are converted.
  std::vector<int32_t> large{16777217, 5}, sums{16777217, -3};
  const auto from = describe(large, row, {2}), to = describe(sums, row, {2});
  places = {0, 1};
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &from, &i, &to, nullptr), 0);
  EXPECT_THAT(sums, ElementsAre(33554434, 2));
  std::vector<int8_t> small(2);
  const auto narrow = describe(small, row, {2});
  table = {2.75f, -300, 0, 0, 0, 0};
  const auto reals = describe(table, row, {2});
  ASSERT_EQ(VELTGather(0, &reals, &i, &narrow, nullptr), 0);
  EXPECT_THAT(small, ElementsAre(2, -44));
  VELTNDArrayDescriptor codes = narrow;
  codes.data_scale = 0.5f, codes.data_bias = 1;
  ASSERT_EQ(VELTGather(0, &codes, &i, &reals, nullptr), 0);
  EXPECT_THAT(std::vector(table.begin(), table.begin() + 2), ElementsAre(2, -21));
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &reals, &i, &codes, nullptr), 0);
  EXPECT_THAT(small, ElementsAre(6, -86));               // 4 and -42
  std::vector<int8_t> copy = small;
  VELTNDArrayDescriptor same = codes;
  same.data = copy.data();
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &same, &i, &codes, nullptr), 0);
  EXPECT_THAT(small, ElementsAre(14, -128));             // 8, and the least there is

  std::vector<int32_t> tuples{1, 0, 0, 2};               // (1, 0) and (0, 2): the tuples' components lie apart
  const auto pairs = describe(tuples, matrix, {2, 2}), singles = describe(found, row, {2});
  std::iota(table.begin(), table.end(), 1.0f);
  ASSERT_EQ(VELTGatherND(&t, &pairs, &singles, nullptr), 0);
  EXPECT_THAT(std::vector(found.begin(), found.begin() + 2), ElementsAre(2, 5));
  ASSERT_EQ(VELTScatterND(VELTScatterModeAdd, &singles, &pairs, &t, nullptr), 0);
  EXPECT_THAT(table, ElementsAre(1, 4, 3, 4, 10, 6));
}

// A running fp32 sum of so many equal elements is off by a hundredth.
TEST(ClassicMovement, LongSumsAreExact) {
  constexpr size_t many = 1'000'000;
  std::vector<float> terms(2 * many, 0.1f), sums{1, 2, 3, 4};
  std::vector<int32_t> places(many, 1);
  const auto from = describe(terms, matrix, {2, many}), to = describe(sums, matrix, {2, 2});
  const auto i = describe(places, row, {many});
  ASSERT_EQ(VELTScatter(1, VELTScatterModeAdd, &from, &i, &to, nullptr), 0);
  EXPECT_THAT(sums, ElementsAre(1, 2, FloatNear(100'003, 100), FloatNear(100'004, 100)));
  VELTNDArrayDescriptor one = describe(sums, matrix, {2, 1});
  for (const float old : {0.0f, 100'000.0f}) {
    ASSERT_EQ(VELTTileBackward(&one, &from), 0);
    EXPECT_NEAR(sums[0], old + 100'000, 10);
    one.flags = VELTNDArrayFlagBackpropAccumulate;
  }
}

TEST(ClassicMovement, RefusesIndicesAndShapes) {
  std::vector<float> table = numbers(6), found(4);
  std::vector<int32_t> places{0, 3};
  const auto t = describe(table, matrix, {2, 3}), f = describe(found, matrix, {2, 2});
  const auto i = describe(places, row, {2}), tuple = describe(places, matrix, {1, 2});
  const auto one = describe(found, row, {1});
  EXPECT_EQ(VELTGather(1, &t, &i, &f, nullptr), -1005);
  EXPECT_EQ(VELTScatter(1, VELTScatterModeUpdate, &f, &i, &t, nullptr), -1005);
  EXPECT_EQ(VELTGatherND(&t, &tuple, &one, nullptr), -1005);
  EXPECT_EQ(VELTGather(2, &t, &i, &f, nullptr), -1003);
  EXPECT_EQ(VELTGather(0, &t, &i, &f, nullptr), -1003);
  EXPECT_EQ(VELTGather(1, &t, &t, &f, nullptr), -1004);
  EXPECT_EQ(VELTScatter(1, 7, &f, &i, &t, nullptr), -1001);
  EXPECT_EQ(VELTGather(1, &t, nullptr, &f, nullptr), -1002);
}

TEST(ClassicMovement, ShufflesAndKeepsBands) {
  std::vector<float> x = numbers(8), y(8);
  const auto deep = describe(x, VELTDataLayout4DFirstMajor, {1, 8, 1, 1}),
             wide = describe(y, VELTDataLayout4DFirstMajor, {1, 2, 2, 2});
  ASSERT_EQ(VELTShuffle(VELTShuffleTypePixelShuffle, &deep, &wide, nullptr), 0);
  EXPECT_THAT(y, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
  ASSERT_EQ(VELTShuffle(VELTShuffleTypeDepthToSpace, &deep, &wide, nullptr), 0);
  EXPECT_THAT(y, ElementsAre(1, 3, 5, 7, 2, 4, 6, 8));
  EXPECT_EQ(VELTShuffle(4, &deep, &wide, nullptr), -1);
  for (const VELTDataLayout layout : {matrix, VELTDataLayout{VELTDataLayoutRowMajorMatrix}}) {
    std::vector<float> m = numbers(6);
    const auto rows = describe(m, layout, {3, 2});           // two rows of three
    ASSERT_EQ(VELTBandPart(0, 1, &rows, &rows, nullptr), 0);
    EXPECT_THAT(m, ElementsAre(1, 2, 0, 0, 5, 6));
  }
}

}  // namespace
}  // namespace velt
