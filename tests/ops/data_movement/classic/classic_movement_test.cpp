// Classic functions that copy elements, and the padding layer, with their gradients.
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

// The descriptor points into data, so the vector must outlive it and must not reallocate. Strides,
// flags and bias stay zero, and nothing compares the sizes with the length of the vector. Tests
// change single fields of the result afterwards.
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
// The first size belongs to the dimension whose elements are adjacent in memory: {3, 2} means two
// rows of three.
constexpr VELTDataLayout vector_layout = VELTDataLayout1DLastMajor, matrix_layout = VELTDataLayout2DLastMajor;

std::vector<float> ascending_values(size_t count) {
  std::vector<float> result(count);
  std::iota(result.begin(), result.end(), 1.0f);
  return result;
}

// Compares the gradient of sum(weights * f(x)) with finite differences. These are exact, since f is linear.
void expect_gradient(std::vector<float> x, const std::vector<float>& weights, const std::vector<float>& gradient,
                     auto&& f) {
  // Captures x by reference, so each call sees the element that the loop below has just changed.
  // The initial value 0.0 makes the sum accumulate in double.
  const auto value = [&] {
    const std::vector<float> y = f(x);
    return std::inner_product(y.begin(), y.end(), weights.begin(), 0.0);
  };
  // The two points lie 0.5 above and 0.5 below the original, a distance of 1, so their difference
  // is the derivative without a division. A part of f that doesn't depend on x cancels out.
  for (size_t i = 0; i < x.size(); ++i) {
    const float original = x[i];
    x[i] = original + 0.5f;
    // Must be evaluated before x[i] is lowered, since value() reads the current x.
    const double upper_value = value();
    x[i] = original - 0.5f;
    EXPECT_NEAR(gradient[i], upper_value - value(), 1e-3) << "element " << i;
    x[i] = original;
  }
}

// The gradient starts at 100, so the first backward call passes only if it overwrites old values
// instead of adding to them.
TEST(ClassicMovement, TilesAndTheirGradient) {
  std::vector<float> x = ascending_values(6), weights = ascending_values(24), gradient(6, 100);
  const auto tile = [](std::vector<float>& input) {
    std::vector<float> y(24);
    const auto in = describe(input, matrix_layout, {3, 2}), out = describe(y, matrix_layout, {6, 4});
    EXPECT_EQ(VELTTile(&in, &out, nullptr), 0);
    return y;
  };
  const std::vector<float> y = tile(x);
  // The output has four rows of six. For i = 10 the column is 10 % 6 % 3 = 1 and the row is 10 / 6
  // % 2 = 1, which selects x[1 + 3].
  for (size_t i = 0; i < 24; ++i) EXPECT_EQ(y[i], x[i % 6 % 3 + i / 6 % 2 * 3]) << i;

  auto in = describe(gradient, matrix_layout, {3, 2});
  const auto out = describe(weights, matrix_layout, {6, 4});
  ASSERT_EQ(VELTTileBackward(&in, &out), 0);
  expect_gradient(x, weights, gradient, tile);
  // Kept as a copy because the next call adds to the same buffer. With the accumulate flag the
  // same gradient is added once more, which doubles every element.
  const std::vector<float> single_gradient = gradient;
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTTileBackward(&in, &out), 0);
  for (size_t i = 0; i < 6; ++i) EXPECT_EQ(gradient[i], 2 * single_gradient[i]);
}

// Palette indices and opaque bytes are copied without conversion.
TEST(ClassicMovement, TilesWhateverBytesMean) {
  for (const VELTDataType type : {VELTDataType{VELTDataTypeIndexed8}, untyped_bytes}) {
    std::vector<uint8_t> x{1, 2}, y(4);
    auto in = describe(x, vector_layout, {2}), out = describe(y, vector_layout, {4});
    // describe() derives the type from uint8_t, so it has to be replaced here. Both sides need the
    // same type for a plain copy of bytes.
    in.data_type = out.data_type = type;
    EXPECT_EQ(VELTTile(&in, &out, nullptr), 0) << type;
    EXPECT_THAT(y, ElementsAre(1, 2, 1, 2)) << type;
  }
}

// Runs each mode on a batch of two 3 x 4 items. The last case also stores the output in the
// opposite order of dimensions, so padding and reordering happen in one pass.
TEST(ClassicMovement, PadsAndTheirGradient) {
  constexpr VELTDataLayout transposed_layout = VELTDataLayout2DFirstMajor;
  for (const auto& [mode, layout] : {std::pair(VELTPaddingModeConstant, matrix_layout),
                                     {VELTPaddingModeReflect, matrix_layout},
                                     {VELTPaddingModeSymmetric, matrix_layout},
                                     {VELTPaddingModeReflect, transposed_layout}}) {
    std::vector<float> x = ascending_values(2 * 12), weights = ascending_values(2 * 56), gradient(2 * 12);
    // Each pair holds the padding before and after one dimension: 2 + 3 + 2 = 7 and 3 + 4 + 1 = 8.
    // With sizes of 3 and 4, paddings of 2 and 3 are the largest that a reflection without the
    // border element can fill.
    padding_layer_parameters layer{describe(x, matrix_layout, {3, 4}),
                                   describe(weights, layout, {7, 8}),
                                   {{2, 2}, {3, 1}},
                                   VELTPaddingMode(mode),
                                   0};
    const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
    ASSERT_NE(filter, nullptr);
    // Strides count elements, not bytes: 12 = 3 * 4 from one input item to the next, and 56 = 7 *
    // 8 for the output.
    const auto pad = [&](std::vector<float>& input) {
      std::vector<float> y(2 * 56, -1);
      EXPECT_EQ(VELTFilterApplyBatch(filter, 2, input.data(), 12, y.data(), 56), 0);
      return y;
    };
    // Here in describes the gradient that is written, and out the weights, which act as the
    // gradient of the output.
    const auto in = describe(gradient, matrix_layout, {3, 4}), out = describe(weights, layout, {7, 8});
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 12, nullptr, 0, &out, 56, nullptr, nullptr), 0);
    expect_gradient(x, weights, gradient, pad);
    // Created after the successful calls, so the text it returns comes from the refused call
    // below. That call differs from the one above only in its last argument.
    test::LogCapture log;
    EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 12, nullptr, 0, &out, 56, nullptr, &in), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("bias_delta must be NULL"));
    VELTFilterDestroy(filter);
  }
}

// Batch items may share elements. Their gradients are added.
TEST(ClassicMovement, GradientsOfPaddedWindowsAddUp) {
  // Input stride 1 is less than the item size 2, so item 0 covers gradient elements 0 and 1 and
  // item 1 covers 1 and 2. The middle one receives 2 from the first item and 4 from the second.
  // The outer weights of each item belong to padding.
  std::vector<float> weights{0, 1, 2, 0, 0, 4, 8, 0}, gradient(3);
  auto in = describe(gradient, vector_layout, {2});
  // With this flag results are added to what the buffer holds, so it has to start at zero.
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  const auto out = describe(weights, vector_layout, {4});
  const padding_layer_parameters layer{in, out, {{1, 1}}, VELTPaddingModeConstant, 0};
  const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, 1, nullptr, 0, &out, 4, nullptr, nullptr), 0);
  EXPECT_THAT(gradient, ElementsAre(1, 2 + 4, 8));
  VELTFilterDestroy(filter);
}

// Padding by 2 on both sides turns (x0, x1, x2) into x1 x0 x0 x1 x2 x2 x1. Each weight is a
// different power of two, so a sum shows exactly which output elements went into it: 1 + 8 + 64
// for x1.
TEST(ClassicMovement, GradientsOfASymmetricRow) {
  std::vector<half> weights, gradient(3);
  for (const float g : {1, 2, 4, 8, 16, 32, 64}) weights.push_back(to_half(g));
  const auto in = describe(gradient, vector_layout, {3}), out = describe(weights, vector_layout, {7});
  const padding_layer_parameters layer{in, out, {{2, 2}}, VELTPaddingModeSymmetric, 0};
  const VELTFilter filter = VELTFilterCreateLayerPadding(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &in, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(to_float(gradient[0]), 2 + 4);
  EXPECT_EQ(to_float(gradient[1]), 1 + 8 + 64);
  EXPECT_EQ(to_float(gradient[2]), 16 + 32);
  std::vector<float> exact(3);                           // 4105 isn't representable in fp16
  // Assigning an element keeps the storage of the vector, so out still describes the current
  // weights.
  weights[6] = to_half(4096);
  // The filter was created with an fp16 gradient, but the backward call takes the type from the
  // descriptor it gets. The sum must therefore not pass through fp16 on its way to fp32.
  const auto fp32_gradient = describe(exact, vector_layout, {3});
  ASSERT_EQ(
      VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &fp32_gradient, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(exact[1], 1 + 8 + 4096);
  VELTFilterDestroy(filter);
}

TEST(ClassicMovement, RefusesPadsThatDontFit) {
  std::vector<float> x(3), y(7);
  // Valid as it stands, since 2 + 3 + 2 = 7. Each case below changes a copy of it, so one case
  // can't influence another.
  const padding_layer_parameters good{describe(x, vector_layout, {3}), describe(y, vector_layout, {7}), {{2, 2}}, 1, 0};
  const auto modified = [&](auto&& change) { auto layer = good; change(layer); return layer; };
  // The fourth case wraps around: 2^64 - 5 + 3 + 2 is 0 in 64 bits, which still differs from 7. It
  // also switches to mode 0, because in mode 1 such a padding would be refused earlier as too
  // large for the input. In the third case 1 + 3 + 2 = 6 misses the output size.
  const struct { padding_layer_parameters layer; const char* message;
  } cases[] = {{modified([](auto& l) { l.padding_mode = 3; }), "Undefined padding mode"},
               {modified([](auto& l) { l.padding_size[0][0] = 3; }), "too small for the padding size"},
               {modified([](auto& l) { l.padding_size[0][0] = 1; }), "doesn't match output size in dimension 0"},
               {modified([](auto& l) { l.padding_mode = 0, l.padding_size[0][0] = ~0ull - 4; }), "doesn't match"},
               {modified([](auto& l) { l.i_desc.layout = VELTDataLayout1DFirstMajor; }), "Unsupported data layout"},
               {modified([](auto& l) { l.o_desc.data_type = VELTDataTypeInt32; }), "I/O data type mismatch"}};
  test::LogCapture log;
  for (const auto& [layer, message] : cases) {
    EXPECT_EQ(VELTFilterCreateLayerPadding(&layer, nullptr), nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  }
}

// The table has the rows (1, 2), (3, 4) and (5, 6), and axis 1 counts rows. Negative indices count
// from the end, so -1 is the last row. A vector of indices selects whole rows. Indices in the
// shape of the output select a row for each element and keep its column: 2, 0, 1, 1 give 5, 2, 3,
// 4.
TEST(ClassicMovement, GathersAndScatters) {
  std::vector<float> table = ascending_values(6), rows(4), elements(4);
  std::vector<int32_t> indices{-1, 0}, element_indices{2, 0, 1, 1};
  const auto t = describe(table, matrix_layout, {2, 3}), r = describe(rows, matrix_layout, {2, 2}),
             e = describe(elements, matrix_layout, {2, 2});
  const auto i = describe(indices, vector_layout, {2}), per_element = describe(element_indices, matrix_layout, {2, 2});
  ASSERT_EQ(VELTGather(1, &t, &i, &r, nullptr), 0);
  EXPECT_THAT(rows, ElementsAre(5, 6, 1, 2));
  ASSERT_EQ(VELTGather(1, &t, &per_element, &e, nullptr), 0);
  EXPECT_THAT(elements, ElementsAre(5, 2, 3, 4));
  // The new list has the same length, so the vector keeps its storage and i stays valid. Both rows
  // now go to row 2, and duplicates must add up: 5 + 5 + 1 and 6 + 6 + 2.
  indices = {2, 2};
  ASSERT_EQ(VELTScatter(1, VELTScatterModeAdd, &r, &i, &t, nullptr), 0);
  EXPECT_THAT(table, ElementsAre(1, 2, 3, 4, 5 + 5 + 1, 6 + 6 + 2));

  // Integers beyond the precision of fp32 are added exactly; other types are converted.
  std::vector<int32_t> large_integers{16777217, 5}, sums{16777217, -3};
  // 16777217 is 2^24 + 1, which fp32 would round to 2^24, making the sum 33554432.
  const auto from = describe(large_integers, vector_layout, {2}), to = describe(sums, vector_layout, {2});
  indices = {0, 1};
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &from, &i, &to, nullptr), 0);
  EXPECT_THAT(sums, ElementsAre(33554434, 2));
  std::vector<int8_t> bytes(2);
  const auto int8_vector = describe(bytes, vector_layout, {2});
  table = {2.75f, -300, 0, 0, 0, 0};
  const auto fp32_vector = describe(table, vector_layout, {2});
  // Without a scale, conversion to int8 drops the fraction and wraps around: 2.75 becomes 2, and
  // -300 + 256 is -44.
  ASSERT_EQ(VELTGather(0, &fp32_vector, &i, &int8_vector, nullptr), 0);
  EXPECT_THAT(bytes, ElementsAre(2, -44));
  // A stored q now stands for q * 0.5 + 1, so 2 reads as 2 and -44 as -21. Writing inverts this: 4
  // is stored as (4 - 1) / 0.5 = 6.
  VELTNDArrayDescriptor scaled_vector = int8_vector;
  scaled_vector.data_scale = 0.5f, scaled_vector.data_bias = 1;
  ASSERT_EQ(VELTGather(0, &scaled_vector, &i, &fp32_vector, nullptr), 0);
  EXPECT_THAT(std::vector(table.begin(), table.begin() + 2), ElementsAre(2, -21));
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &fp32_vector, &i, &scaled_vector, nullptr), 0);
  EXPECT_THAT(bytes, ElementsAre(6, -86));               // 4 and -42
  // The source needs its own buffer, as the destination changes during the call. The second sum,
  // -84, would be stored as -170, and with a scale such a value is clamped to -128 instead of
  // wrapped.
  std::vector<int8_t> copy = bytes;
  VELTNDArrayDescriptor copied_vector = scaled_vector;
  copied_vector.data = copy.data();
  ASSERT_EQ(VELTScatter(0, VELTScatterModeAdd, &copied_vector, &i, &scaled_vector, nullptr), 0);
  EXPECT_THAT(bytes, ElementsAre(14, -128));             // 8, and the minimum of int8

  std::vector<int32_t> tuples{1, 0, 0, 2};               // (1, 0) and (0, 2): tuples aren't contiguous
  // All first coordinates are stored before all second ones. The tuple (1, 0) selects table[1 + 2
  // * 0] = 2, and (0, 2) selects table[0 + 2 * 2] = 5.
  const auto index_tuples = describe(tuples, matrix_layout, {2, 2}),
             single_elements = describe(rows, vector_layout, {2});
  // The calls above used the start of the table as an fp32 vector, so it is filled again.
  std::iota(table.begin(), table.end(), 1.0f);
  ASSERT_EQ(VELTGatherND(&t, &index_tuples, &single_elements, nullptr), 0);
  EXPECT_THAT(std::vector(rows.begin(), rows.begin() + 2), ElementsAre(2, 5));
  ASSERT_EQ(VELTScatterND(VELTScatterModeAdd, &single_elements, &index_tuples, &t, nullptr), 0);
  EXPECT_THAT(table, ElementsAre(1, 4, 3, 4, 10, 6));
}

// An fp32 sum of so many equal elements would have an error of 1 %.
TEST(ClassicMovement, LongSumsAreExact) {
  constexpr size_t term_count = 1'000'000;
  std::vector<float> terms(2 * term_count, 0.1f), sums{1, 2, 3, 4};
  // Every index is 1, so a million terms go to the second row while the first must keep 1 and 2.
  // The scatter adds to the old 3 and 4.
  std::vector<int32_t> indices(term_count, 1);
  const auto from = describe(terms, matrix_layout, {2, term_count}), to = describe(sums, matrix_layout, {2, 2});
  const auto i = describe(indices, vector_layout, {term_count});
  ASSERT_EQ(VELTScatter(1, VELTScatterModeAdd, &from, &i, &to, nullptr), 0);
  EXPECT_THAT(sums, ElementsAre(1, 2, FloatNear(100'003, 100), FloatNear(100'004, 100)));
  VELTNDArrayDescriptor one = describe(sums, matrix_layout, {2, 1});
  // The first pass has no flag and replaces the old sum. The second adds another 100,000 to it.
  for (const float previous : {0.0f, 100'000.0f}) {
    ASSERT_EQ(VELTTileBackward(&one, &from), 0);
    EXPECT_NEAR(sums[0], previous + 100'000, 10);
    one.flags = VELTNDArrayFlagBackpropAccumulate;
  }
  const auto few_terms = describe(terms, matrix_layout, {2, 8191});
  // Without the flag, 8191 * 0.1 must replace the 200,000 left by the loop.
  one.flags = 0;
  ASSERT_EQ(VELTTileBackward(&one, &few_terms), 0);
  EXPECT_NEAR(sums[0], 819.1, 0.02);
}

// Index 3 is one past the last row. The wrong axes give -1003 even though 3 is out of range there
// too, so shapes are checked before the values of indices. With axis 0, two indices would need an
// output of {2, 3}, not {2, 2}.
TEST(ClassicMovement, RefusesIndicesAndShapes) {
  std::vector<float> table = ascending_values(6), rows(4);
  std::vector<int32_t> indices{0, 3};
  const auto t = describe(table, matrix_layout, {2, 3}), r = describe(rows, matrix_layout, {2, 2});
  const auto i = describe(indices, vector_layout, {2}), tuple = describe(indices, matrix_layout, {1, 2});
  const auto one = describe(rows, vector_layout, {1});
  EXPECT_EQ(VELTGather(1, &t, &i, &r, nullptr), -1005);
  EXPECT_EQ(VELTScatter(1, VELTScatterModeUpdate, &r, &i, &t, nullptr), -1005);
  EXPECT_EQ(VELTGatherND(&t, &tuple, &one, nullptr), -1005);
  EXPECT_EQ(VELTGather(2, &t, &i, &r, nullptr), -1003);
  EXPECT_EQ(VELTGather(0, &t, &i, &r, nullptr), -1003);
  EXPECT_EQ(VELTGather(1, &t, &t, &r, nullptr), -1004);
  EXPECT_EQ(VELTScatter(1, 7, &r, &i, &t, nullptr), -1001);
  EXPECT_EQ(VELTGather(1, &t, nullptr, &r, nullptr), -1002);
  VELTNDArrayDescriptor no_data = t;
  no_data.data = nullptr;
  test::LogCapture log;
  EXPECT_EQ(VELTGather(1, &no_data, &i, &r, nullptr), -1002);
  EXPECT_THAT(log.take(), testing::EndsWith("VELTGather: a tensor has no data"));
}

TEST(ClassicMovement, ShufflesAndKeepsBands) {
  std::vector<float> x = ascending_values(8), y(8);
  const auto channels = describe(x, VELTDataLayout4DFirstMajor, {1, 8, 1, 1}),
             pixels = describe(y, VELTDataLayout4DFirstMajor, {1, 2, 2, 2});
  // This type keeps the four channels of a block together, so channels 1 to 4 fill the first
  // output plane. DepthToSpace alternates between the two planes, which puts 1, 3, 5, 7 into the
  // first.
  ASSERT_EQ(VELTShuffle(VELTShuffleTypePixelShuffle, &channels, &pixels, nullptr), 0);
  EXPECT_THAT(y, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
  ASSERT_EQ(VELTShuffle(VELTShuffleTypeDepthToSpace, &channels, &pixels, nullptr), 0);
  EXPECT_THAT(y, ElementsAre(1, 3, 5, 7, 2, 4, 6, 8));
  EXPECT_EQ(VELTShuffle(4, &channels, &pixels, nullptr), -1);
  for (const VELTDataLayout layout : {matrix_layout, VELTDataLayout{VELTDataLayoutRowMajorMatrix}}) {
    std::vector<float> m = ascending_values(6);
    const auto rows = describe(m, layout, {3, 2});           // two rows of three
    // Works in place, so m is filled anew for each layout. Keeping 0 diagonals below the main one
    // and 1 above it clears the 3 in the first row and the 4 in the second.
    ASSERT_EQ(VELTBandPart(0, 1, &rows, &rows, nullptr), 0);
    EXPECT_THAT(m, ElementsAre(1, 2, 0, 0, 5, 6));
  }
}

}  // namespace
}  // namespace velt
