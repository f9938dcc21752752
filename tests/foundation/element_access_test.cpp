/*
 * Checks how single elements are read and written through a descriptor, and how 16-bit floats
 * convert to and from fp32. Reading as float applies scale and bias, while reading as integer
 * returns the stored value. Unsupported types are reported in the log, which the tests capture and
 * compare word for word.
 */
#include "foundation/element_access.h"

#include "foundation/element.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt {
namespace {

using test::describe;

TEST(ElementAccess, Reading) {
  int8_t small[] = {-3};
  // The result is stored * scale + bias: -3 * 0.5 + 1 = -0.5. A scale of 0 counts as 1, so the
  // next line gives -3 + 1 = -2.
  EXPECT_EQ(ndarray_get_float(describe(VELTDataTypeInt8, small, 0.5f, 1), 0), -0.5f);
  EXPECT_EQ(ndarray_get_float(describe(VELTDataTypeInt8, small, 0, 1), 0), -2);
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeInt8, small, 0.5f, 1), 0), -3);

  uint8_t nibbles[] = {0xf7};
  // Narrow elements start at the low bits of a byte: 0xf7 holds 7, then 0xf, which is -1 when
  // signed.
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeInt4, nibbles), 0), 7);
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeInt4, nibbles), 1), -1);
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeUInt2, nibbles), 2), 3);
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeInt2, nibbles), 2), -1);

  uint64_t large[] = {0xffffff0000000000u};
  // The value has 24 significant bits, so a float holds it exactly.
  EXPECT_EQ(ndarray_get_float(describe(VELTDataTypeUInt64, large), 0), 0xffffffp40f);
  float half_way[] = {2.5f, -3.5f};
  // Halves round to the even neighbour: 2.5 gives 2 and -3.5 gives -4.
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeFloat32, half_way), 0), 2);
  EXPECT_EQ(ndarray_get_int(describe(VELTDataTypeFloat32, half_way), 1), -4);
}

TEST(ElementAccess, LookupTables) {
  float values[] = {0, 1.5f, 2.5f, 3.5f};
  int8_t bytes[] = {0, -1, -2, -3};
  // Two bits per index, lowest first, so element i holds index i.
  uint8_t indices[] = {0b11100100};
  VELTNDArrayDescriptor d = describe(VELTDataTypeIndexed2, indices, 2, 1);
  d.table_data = values;
  d.table_data_type = VELTDataTypeFloat32;
  // Entries of a float table are returned as they are, without the scale 2 and bias 1. Those apply
  // to the int8 table below: -3 * 2 + 1 = -5.
  EXPECT_EQ(ndarray_get_float(d, 2), 2.5f);
  EXPECT_EQ(ndarray_get_int(d, 2), 2);
  d.table_data = bytes;
  d.table_data_type = VELTDataTypeInt8;
  EXPECT_EQ(ndarray_get_float(d, 3), -5);
  EXPECT_EQ(ndarray_get_int(d, 3), -3);
  d.table_data_type = VELTDataTypeInt16;
  EXPECT_FALSE(can_read_elements(d));

  test::LogCapture log;
  d.table_data = nullptr;
  EXPECT_EQ(ndarray_get_float(d, 3), 0);
  EXPECT_EQ(log.take(), "VELT: unexpected data type, failing\n");
}

TEST(ElementAccess, WritingRoundsAndSaturates) {
  // Writing divides by the scale before rounding, so 5 at scale 0.5 is stored as 10. Values out of
  // range go to the nearest limit, and NaN becomes 0.
  const struct { VELTDataType type; float value, scale; int64_t stored;
  } cases[] = {{VELTDataTypeUInt8, 300, 1, 255},         {VELTDataTypeUInt8, -5, 1, 0},
               {VELTDataTypeInt8, 1e30f, 1, 127},        {VELTDataTypeInt32, 2.5f, 1, 2},
               {VELTDataTypeInt32, 1e10f, 0, INT32_MAX}, {VELTDataTypeInt16, NAN, 1, 0},
               {VELTDataTypeInt64, 1e30f, 1, INT64_MAX}, {VELTDataTypeInt64, -1e30f, 1, INT64_MIN},
               {VELTDataTypeInt16, 5, 0.5f, 10}};
  for (const auto& c : cases) {
    int64_t element = -1;
    const VELTNDArrayDescriptor d = describe(c.type, &element, c.scale);
    ndarray_set_float(d, 0, c.value);
    EXPECT_EQ(ndarray_get_int(d, 0), c.stored) << element_name(c.type) << " " << c.value;
  }
  test::LogCapture log;
  uint8_t untouched[] = {7};
  ndarray_set_float(describe(VELTDataTypeInt4, untouched), 0, 1);
  EXPECT_EQ(untouched[0], 7);
  EXPECT_EQ(log.take(), "VELT: Data type not supprted, fail");
  // A null data pointer makes the write do nothing, without a message.
  ndarray_set_float(describe(VELTDataTypeFloat32, nullptr), 0, 1);
  EXPECT_EQ(log.take(), "");
}

TEST(Element, SixteenBitPatternsSurviveFp32) {
  for (uint32_t i = 0; i < 0x10000; ++i) {
    const auto bits = static_cast<uint16_t>(i);
    const uint16_t quiet = (bits & 0x7fff) > 0x7c00 ? 0x200 : 0;      // a signaling NaN becomes a quiet one
    ASSERT_EQ(to_half(to_float(half{bits})).bits, bits | quiet);
    ASSERT_EQ(to_bf16(to_float(bf16{bits})).bits, bits);
  }
  // The first two inputs lie halfway between two bf16 values and go to the one with an even last
  // bit. The third is a NaN whose only payload bit would be cut off; 0x7f80 would be infinity, so
  // the result keeps a low bit.
  EXPECT_EQ(to_bf16(std::bit_cast<float>(0x3f808000)).bits, 0x3f80);
  EXPECT_EQ(to_bf16(std::bit_cast<float>(0x3f818000)).bits, 0x3f82);
  EXPECT_EQ(to_bf16(std::bit_cast<float>(0x7f800001)).bits, 0x7f81);
}

}  // namespace
}  // namespace velt
