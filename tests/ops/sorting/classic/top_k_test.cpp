/*
 * Runs the top-k functions on small arrays and checks their results and the code that they return
 * for each kind of mismatch. Arrays are passed as descriptors from make_descriptor, which point to
 * memory of the test and don't own it. The first test goes on changing the same descriptors, so
 * what a call returns depends on the changes above it.
 */
#include "tests/support/messages.h"

#include <gtest/gtest.h>
#include <velt/reduction.h>

#include <vector>

namespace velt {
namespace {

// The number of sizes is added to the layout from bit 16 on: {3, 4} gives 0x28001. Strides stay 0.
// The sizes are copied unchecked, so there must not be more of them than d.size holds.
VELTNDArrayDescriptor make_descriptor(std::vector<size_t> sizes, VELTDataType type, void* data) {
  VELTNDArrayDescriptor d{};
  d.layout = 0x8001u + (static_cast<uint32_t>(sizes.size()) << 16);
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data_type = type;
  d.data = data;
  return d;
}

TEST(DirectTopK, BatchesAndWhatDoesNotFit) {
  float x[2][5] = {{3, 1, 4, 1, 5}, {9, 2, 6, 5, 3}}, values[2][2];
  uint16_t places[2][2];
  VELTNDArrayDescriptor input = make_descriptor({5}, VELTDataTypeFloat32, x),
                        best = make_descriptor({2}, VELTDataTypeFloat32, values),
                        at = make_descriptor({2}, VELTDataTypeUInt16, places);
  ASSERT_EQ(VELTDirectApplyTopK(2, 0, 2, &input, 5, &best, 2, &at, 2, nullptr), 0);
  // The strides of 5 and 2 lead to the second row, whose largest values 9 and 6 are at places 0
  // and 2.
  EXPECT_EQ((std::vector<float>(values[0], values[0] + 4)), (std::vector<float>{5, 4, 9, 6}));
  EXPECT_EQ((std::vector<uint16_t>(places[0], places[0] + 4)), (std::vector<uint16_t>{4, 2, 0, 2}));
  ASSERT_EQ(VELTDirectApplyTopK(2, 0, 1, &input, 5, &best, 2, nullptr, 0, nullptr), 0);

  test::LogCapture messages;
  EXPECT_EQ(VELTDirectApplyTopK(3, 0, 1, &input, 0, &best, 0, nullptr, 0, nullptr), -3);
  EXPECT_EQ(VELTDirectApplyTopK(2, 1, 1, &input, 0, &best, 0, nullptr, 0, nullptr), -1);
  const VELTNDArrayDescriptor nothing = make_descriptor({5}, VELTDataTypeFloat32, nullptr);
  EXPECT_EQ(VELTDirectApplyTopK(2, 0, 1, &nothing, 0, &best, 0, nullptr, 0, nullptr), -1);
  // The last place would be 2^31, one more than int32 can hold. Only ten floats exist behind this
  // descriptor, so the call has to fail before it reads them.
  VELTNDArrayDescriptor endless = make_descriptor({(size_t{1} << 31) + 1}, VELTDataTypeFloat32, x);
  at.data_type = VELTDataTypeInt32;
  EXPECT_EQ(VELTDirectApplyTopK(2, 0, 1, &endless, 0, &best, 0, &at, 0, nullptr), -1);
  endless.size[0] *= 2;
  EXPECT_EQ(VELTDirectApplyTopK(2, 0, 1, &endless, 0, &best, 0, nullptr, 0, nullptr), -1);
  at.size[0] = 3;
  EXPECT_EQ(VELTDirectApplyTopK(2, 0, 1, &input, 0, &best, 0, &at, 0, nullptr), -2);
  // The size is still 3 although k is 2. The result of -1 rather than -2 shows that the type takes
  // precedence.
  at.data_type = VELTDataTypeInt8;
  EXPECT_EQ(VELTDirectApplyTopK(2, 0, 1, &input, 0, &best, 0, &at, 0, nullptr), -1);

  // k exceeds the number of elements: the remaining results are 0.
  float all[7];
  best = make_descriptor({7}, VELTDataTypeFloat32, all);
  ASSERT_EQ(VELTDirectApplyTopK(7, 0, 1, &input, 0, &best, 0, nullptr, 0, nullptr), 0);
  EXPECT_EQ((std::vector<float>(all, all + 7)), (std::vector<float>{5, 4, 3, 1, 1, 0, 0}));
}

TEST(DirectInTopK, PlacesOfColumns) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  float x[3][4] = {{3, 5, 1, nan}, {1, 5, 2, 0}, {2, 5, 3, 1}};
  // Ties favour the tested value: column 1 has only fives, and its place 2 is among the top 1. The
  // NaN at place 0 of column 3 isn't even among the top 9, and places outside of the column, such
  // as -1 and 3, give 0.
  const struct {
    size_t k;
    std::vector<int32_t> places;
    std::vector<uint8_t> expected;
  } cases[] = {{2, {0, 0, 0, 0}, {1, 1, 0, 0}}, {1, {1, 2, 2, 2}, {0, 1, 1, 1}}, {9, {0, 1, 2, 0}, {1, 1, 1, 0}},
               {0, {0, 1, 2, 1}, {0, 0, 0, 0}}, {3, {-1, 3, 2, 1}, {0, 0, 1, 0}}};
  for (auto& [k, places, expected] : cases) {
    // Starts with 7, which is neither 0 nor 1, to reveal results that aren't written.
    std::vector<uint8_t> result(4, 7);
    const VELTNDArrayDescriptor input = make_descriptor({3, 4}, VELTDataTypeFloat32, x),
                                tested = make_descriptor({4}, VELTDataTypeInt32, const_cast<int32_t*>(places.data())),
                                output = make_descriptor({4}, VELTDataTypeBoolean, result.data());
    ASSERT_EQ(VELTDirectApplyInTopK(k, 0, 1, &input, 0, &tested, 0, &output, 0), 0);
    EXPECT_EQ(result, expected) << "k " << k;
    const VELTNDArrayDescriptor nothing = make_descriptor({4}, VELTDataTypeInt32, nullptr);
    EXPECT_EQ(VELTDirectApplyInTopK(k, 0, 1, &input, 0, &nothing, 0, &output, 0), -1);
  }
}

}  // namespace
}  // namespace velt
