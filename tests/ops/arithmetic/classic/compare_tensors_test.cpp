/*
 * Checks VELTCompareTensor on small tensors whose results can be worked out by hand. The tests
 * wrap local arrays in descriptors, pass them to the call and then look at its return value, the
 * output bytes and, for refused calls, the log. They cover ordered comparisons in three float
 * types, repeated and in-place operands, and arguments that must be turned down.
 */
#include "foundation/element.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace velt {
namespace {

using bytes = std::vector<uint8_t>;

// Describes memory owned by the caller, which must outlive the descriptor. Constness is cast away
// because inputs and outputs share one descriptor type.
VELTNDArrayDescriptor tensor(std::initializer_list<size_t> size, const void* data,
                             VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d{};
  // The rank goes into the bits from 16 up, so {4, 1} gives 2 << 16 | 0x8000 = 0x28000.
  d.layout = static_cast<VELTDataLayout>(size.size() << 16 | 0x8000);
  std::copy(size.begin(), size.end(), d.size);
  d.data = const_cast<void*>(data);
  d.data_type = type;
  return d;
}

TEST(CompareTensors, EveryOperatorAndType) {
  const float a[] = {NAN, 1, -0.0f, 3, 0, -2}, b[] = {NAN, 2, 0, 3, 0, -3};
  // The expected bytes follow the pairs in a and b. NaN against NaN is true for NotEqual alone, -0
  // equals 0, and the last pair, -2 and -3, is the one where a is greater.
  const struct {
    VELTComparisonOperator op;
    bytes result;
  } cases[] = {{VELTComparisonEqual, {0, 0, 1, 1, 1, 0}},   {VELTComparisonNotEqual, {1, 1, 0, 0, 0, 1}},
               {VELTComparisonLess, {0, 1, 0, 0, 0, 0}},    {VELTComparisonLessEqual, {0, 1, 1, 1, 1, 0}},
               {VELTComparisonGreater, {0, 0, 0, 0, 0, 1}}, {VELTComparisonGreaterEqual, {0, 0, 1, 1, 1, 1}}};
  for (const auto& [op, result] : cases)
    dispatch_by_type(VELTDataTypeFloat32, [&](auto) {
      const auto check = [&]<class T>(std::type_identity<T>) {
        T x[6], y[6];
        // All inputs are small integers, zeros or NaN, which the narrower types hold exactly, so
        // one table of results serves all three types.
        for (size_t i = 0; i < 6; ++i) x[i] = from_float<T>(a[i]), y[i] = from_float<T>(b[i]);
        const VELTNDArrayDescriptor in0 = tensor({6}, x, data_type_of<T>), in1 = tensor({6}, y, data_type_of<T>);
        // The fill of 9 is neither 0 nor 1, so an element that the call leaves unwritten fails the
        // comparison.
        bytes actual(6, 9);
        const VELTNDArrayDescriptor out = tensor({6}, actual.data(), VELTDataTypeBoolean);
        EXPECT_EQ(VELTCompareTensor(&in0, &in1, op, &out), 0);
        EXPECT_EQ(actual, result) << op << element_name(data_type_of<T>);
      };
      check(std::type_identity<float>{});
      check(std::type_identity<half>{});
      check(std::type_identity<bf16>{});
    });
}

TEST(CompareTensors, RepeatsInputsAndWorksInPlace) {
  const float column[] = {1, 2, 3, 4}, row[] = {0, 1, 2, 3, 4};
  bytes actual(20);
  const VELTNDArrayDescriptor a = tensor({4, 1}, column), b = tensor({1, 5}, row),
                              out = tensor({4, 5}, actual.data(), VELTDataTypeBoolean);
  ASSERT_EQ(VELTCompareTensor(&a, &b, VELTComparisonLess, &out), 0);
  // size[0] varies fastest: the column repeats along i / 4 and the row along i % 4. For i = 6 that
  // compares column[2] = 3 with row[1] = 1, which gives 0.
  for (size_t i = 0; i < 20; ++i) EXPECT_EQ(actual[i], column[i % 4] < row[i / 4]) << i;

  bytes p(300), q(300), expected(300);
  // The two patterns repeat together after 6 elements and contain all four pairs of truth values.
  // The expected result has to be computed before the call, because x is also the output and p
  // gets overwritten.
  for (size_t i = 0; i < 300; ++i) p[i] = i % 2, q[i] = i % 3 == 0, expected[i] = p[i] != q[i];
  const VELTNDArrayDescriptor x = tensor({300}, p.data(), VELTDataTypeBoolean),
                              y = tensor({300}, q.data(), VELTDataTypeBoolean);
  ASSERT_EQ(VELTCompareTensor(&x, &y, VELTComparisonLogicalXor, &x), 0);
  EXPECT_EQ(p, expected);
}

TEST(CompareTensors, RefusesWithOneMessageAndWritesNothing) {
  float a[12] = {};
  bytes output(12, 7);
  // The booleans start 4 bytes into output and so stay clear of z, which takes bytes 0 to 2. The
  // overlapping pair covers bytes 0 to 7 and 4 to 11, sharing 4 to 7. out_at_input starts where x
  // does, but with another element type.
  const VELTNDArrayDescriptor x = tensor({3}, a), y = tensor({3}, a + 3),
                              z = tensor({3}, output.data(), VELTDataTypeBoolean), without_data = tensor({3}, nullptr),
                              empty = tensor({0}, a), matrix = tensor({3, 1}, a),
                              half = tensor({3}, a, VELTDataTypeFloat16),
                              longer = tensor({4}, output.data(), VELTDataTypeBoolean),
                              booleans = tensor({3}, output.data() + 4, VELTDataTypeBoolean),
                              overlapping_out = tensor({8}, output.data(), VELTDataTypeBoolean),
                              overlapping_in = tensor({8}, output.data() + 4, VELTDataTypeBoolean),
                              out_at_input = tensor({3}, a, VELTDataTypeBoolean);
  const struct {
    const VELTNDArrayDescriptor *in0, *in1;
    VELTComparisonOperator op;
    const VELTNDArrayDescriptor* out;
    const char* message;
  } cases[] = {{nullptr, &y, 0, &z, "in0 is NULL"}, {&x, nullptr, 0, &z, "in1 is NULL"},
               {&x, &y, 0, nullptr, "out is NULL"}, {&without_data, &y, 0, &z, "in0 is NULL"},
               {&x, &y, 0, &x, "Unsupported I/O tensor data types."},
               {&half, &y, 0, &z, "Mismatch in input tensor data types."},
               {&x, &y, VELTComparisonLogicalAnd, &z, "Invalid operation 6 for data type fp32."},
               {&booleans, &booleans, VELTComparisonLess, &z, "Invalid operation 1 for data type bool."},
               {&booleans, &booleans, 12, &z, "Invalid operation 12 for data type bool."},
               {&matrix, &y, 0, &z, "I/O tensor layout mismatch."},
               {&x, &y, 0, &longer, "input size[0]=3 does not equal output size of 4 or 1"},
               {&empty, &y, 0, &z, "input size[0]=0 does not equal output size of 3 or 1"},
               {&overlapping_in, &overlapping_in, 0, &overlapping_out, "Partially overlapping input and output"},
               {&x, &y, 0, &out_at_input, "In place operation for different size types"}};
  test::LogCapture log;
  for (const auto& c : cases) {
    EXPECT_EQ(VELTCompareTensor(c.in0, c.in1, c.op, c.out), -1) << c.message;
    // The log is taken after each call, so a message is matched to the case that caused it. Only
    // the given text has to occur in it.
    EXPECT_THAT(log.take(), ::testing::HasSubstr(c.message));
  }
  // Checked once after all cases: a write into this vector by any of them would have replaced a 7.
  EXPECT_EQ(output, bytes(12, 7));
}

}  // namespace
}  // namespace velt
