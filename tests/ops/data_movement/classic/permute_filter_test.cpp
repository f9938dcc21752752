/*
 * Creates filters that permute the dimensions of a tensor, and checks both what they compute and
 * what they refuse. A helper derives the output sizes from the input sizes and the permutation, so
 * a test can then spoil a single field. Results are compared with offsets worked out from the
 * strides, refusals with the text that was logged.
 */
#include "ops/data_movement/classic/permute_filter.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <velt/filter.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace velt {
namespace {

permute_layer_parameters make_layer(VELTDataLayout layout, std::vector<size_t> sizes, std::vector<size_t> permutation) {
  const VELTNDArrayDescriptor fp32 = test::describe(VELTDataTypeFloat32, nullptr);
  permute_layer_parameters layer{fp32, fp32, {}};
  layer.i_desc.layout = layer.o_desc.layout = layout;
  for (size_t i = 0; i < sizes.size(); ++i) {
    layer.permutation[i] = permutation[i];
    layer.i_desc.size[i] = sizes[i];
    // Output dimension i has the size of input dimension permutation[i]. The remainder keeps the
    // read inside `sizes` when an entry is illegal: 3 with three sizes reads sizes[0], and the
    // filter still gets to see the 3.
    layer.o_desc.size[i] = sizes[permutation[i] % sizes.size()];
  }
  return layer;
}

TEST(PermuteFilter, MovesEveryDimensionOfABatch) {
  // The output sizes are {4, 2, 5, 3}. A sample has 120 elements, which is also the distance
  // between the two samples.
  const permute_layer_parameters layer = make_layer(VELTDataLayout4DLastMajor, {2, 3, 4, 5}, {2, 0, 3, 1});
  VELTFilter filter = permute_filter_create(&layer, nullptr);
  std::vector<float> x(240), y(240);
  std::iota(x.begin(), x.end(), 0.0f);
  ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x.data(), 120, y.data(), 120), 0);
  for (size_t i = 0; i < 240; ++i) {
    const size_t index[] = {i % 4, i / 4 % 2, i / 8 % 5, i / 40 % 3};
    // The input's strides are 1, 2, 6 and 24, and x holds its own offsets. Output element 13 has
    // the index {1, 1, 1, 0}, so it must be 1 + 6 + 24 = 31.
    ASSERT_EQ(y[i], index[1] + 2 * index[3] + 6 * index[0] + 24 * index[2] + i / 120 * 120) << i;
  }
  VELTFilterDestroy(filter);
}

TEST(PermuteFilter, RefusesWhatIsNoPermutation) {
  auto missing_dimension = make_layer(VELTDataLayout3DLastMajor, {2, 3, 4}, {0, 1, 2});
  missing_dimension.o_desc.layout = VELTDataLayout2DLastMajor;
  auto wrong_size = make_layer(VELTDataLayout3DLastMajor, {2, 3, 4}, {0, 2, 1});
  // The permutation calls for the sizes {2, 4, 3}, so a 3 in the middle contradicts it.
  wrong_size.o_desc.size[1] = 3;
  const struct {
    permute_layer_parameters layer;
    const char* message;
  } cases[] = {{make_layer(VELTDataLayout3DLastMajor, {2, 3, 4}, {1, 1, 0}), "axis 1 appears 2 times"},
               {make_layer(VELTDataLayout3DLastMajor, {2, 3, 4}, {2, 0, 2}), "missing axis 1"},
               {make_layer(VELTDataLayout3DLastMajor, {2, 3, 4}, {0, 3, 1}), "index 1 has illegal value of 3"},
               {make_layer(VELTDataLayout3DLastMajor, {2, 0, 4}, {0, 1, 2}), "illegal input descriptor"},
               {missing_dimension, "input dimm = 3 output dimm = 2"},
               {wrong_size, "VELT Tensor Contraction: "}};
  test::LogCapture log;
  EXPECT_EQ(permute_filter_create(nullptr, nullptr), nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("layer_params is NULL"));
  for (const auto& [layer, message] : cases) {
    EXPECT_EQ(permute_filter_create(&layer, nullptr), nullptr);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
}

}  // namespace
}  // namespace velt
