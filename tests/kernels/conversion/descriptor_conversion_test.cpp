/*
 * Compares bulk conversions of elements, conversions between matrix storages and bitwise 2D copies
 * with slow references that treat one element or one bit at a time. Inputs are pseudo-random bytes
 * from generators with a fixed seed, or ramps in which each value tells its own position, so that
 * a wrong offset shows up as a wrong value. Several buffers are larger than the result or filled
 * with a pattern beforehand, and are compared as a whole, which also finds writes outside of the
 * destination elements.
 */
#include "kernels/conversion/descriptor_conversion.h"

#include "foundation/element_access.h"
#include "tests/support/descriptors.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

using test::describe;

// Converted runs must equal elements that are converted one by one. Only integers that are converted to the same or a
// wider type with the same scale differ: they keep bits that fp32 would lose.
TEST(DescriptorConversion, RunsAgreeWithSingleElements) {
  // 37 leaves a remainder for any block of 2, 4, 8 or 16 elements. The buffers have 8 bytes per
  // element, enough for the widest types.
  constexpr size_t n = 37;
  std::vector<uint8_t> source(n * 8);
  std::mt19937 random(1);
  for (uint8_t& byte : source) byte = static_cast<uint8_t>(random());
  const auto make_finite = [&](VELTDataType type) {    // floats of every magnitude, no NaN
    std::vector<uint8_t> bytes = source;
    const VELTNDArrayDescriptor d = describe(type, bytes.data());
    const element_info* info = find_element_info(type);
    if (info->kind == element_class::floating || info->kind == element_class::bfloat)
      for (size_t i = 0; i < n; ++i) ndarray_set_float(d, i, static_cast<float>(static_cast<int>(i) - 9) * 17.3f);
    return bytes;
  };
  // The first pair equals the scale and bias of the input descriptor below, so integers can keep
  // their bits. The second forces them to be rescaled.
  const struct { float scale, bias; } out_scales[] = {{0.25f, 3}, {2, -1}};
  for (const auto& [scale, bias] : out_scales)
    for (const element_info& in_type : element_table)
      for (const element_info& out_type : element_table) {
        if (in_type.bits() < 8 || out_type.bits() < 8 || in_type.kind == element_class::indexed ||
            out_type.kind == element_class::indexed)
          continue;
        SCOPED_TRACE(std::string(in_type.name) + " to " + std::string(out_type.name));
        std::vector<uint8_t> in = make_finite(in_type.code), converted_run(n * 8), converted_singly(n * 8);
        const VELTNDArrayDescriptor in_descriptor = describe(in_type.code, in.data(), 0.25f, 3);
        const VELTNDArrayDescriptor out_descriptor = describe(out_type.code, converted_singly.data(), scale, bias);
        const bool is_integer =
            in_type.kind == element_class::signed_integer || in_type.kind == element_class::unsigned_integer;
        const bool keeps_scale = !is_integer || scale == in_descriptor.data_scale;
        // For example, Int8 to Int32 at scale 0.25 on both sides. With an output scale of 2, the
        // same pair takes the path through fp32.
        const bool is_widening =
            is_integer && keeps_scale && in_type.kind == out_type.kind && in_type.bits() < out_type.bits();
        EXPECT_EQ(convert_descriptor_elements(converted_run.data(), out_descriptor, in.data(), in_descriptor, n), 0);
        for (size_t i = 0; i < n; ++i) {
          if (in_type.code == out_type.code && keeps_scale)
            std::memcpy(&converted_singly[i * out_type.bits() / 8], &in[i * out_type.bits() / 8], out_type.bits() / 8);
          else if (!is_widening) ndarray_set_float(out_descriptor, i, ndarray_get_float(in_descriptor, i));
          else
            ASSERT_EQ(ndarray_get_int(describe(out_type.code, converted_run.data()), i),
                      ndarray_get_int(in_descriptor, i));
        }
        // Widened integers were compared one by one above, and `converted_singly` was never filled
        // for them. Otherwise the whole buffers must match, including the bytes behind the last
        // element, which stay zero: 8-bit outputs fill only 37 of 296 bytes.
        if (!is_widening) {
          EXPECT_EQ(converted_run, converted_singly);
        }
      }
}

TEST(DescriptorConversion, PackedAndIndexedElements) {
  // Five 4-bit elements take two and a half bytes. The copy is expected to round up to three whole
  // bytes, so the unused upper half of 0xf5 arrives too, but the 9 behind it must survive.
  uint8_t nibbles[] = {0x21, 0x43, 0xf5}, copy[] = {0, 0, 0, 9};
  const VELTNDArrayDescriptor packed = describe(VELTDataTypeInt4, nullptr);
  convert_descriptor_elements(copy, packed, nibbles, packed, 5);
  EXPECT_TRUE(std::equal(copy, copy + 3, nibbles) && copy[3] == 9);

  float table[] = {1.5f, -2.5f}, values[3];
  // Element 0 is the lowest bit: the bits 0, 1 select table[0] = 1.5 and table[1] = -2.5.
  uint8_t indices[] = {0b010};
  VELTNDArrayDescriptor indexed = describe(VELTDataTypeIndexed1, nullptr);
  indexed.table_data = table;
  indexed.table_data_type = VELTDataTypeFloat32;
  convert_descriptor_elements(values, describe(VELTDataTypeFloat32, nullptr), indices, indexed, 3);
  EXPECT_EQ(values[0], 1.5f);
  EXPECT_EQ(values[1], -2.5f);
}

TEST(DescriptorConversion, StoragesOfMatrices) {
  constexpr size_t columns = 70, rows = 5;
  std::vector<float> matrix(rows * columns);
  // The largest value is 349. fp16 represents integers up to 2048 exactly, so the round trip
  // through the striped storage loses nothing.
  for (size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<float>(i);
  const StorageInfo row_major = {VELTDataTypeFloat32, columns * 4, 4, 1};
  const StorageInfo column_major = {VELTDataTypeFloat32, rows * 4, 4, 1};
  // Stripes of 16 columns, with interleaved pairs of rows.
  const StorageInfo striped = {VELTDataTypeFloat16, 32, 64, 2};
  EXPECT_EQ(choose_element_convert_copy(false, row_major, row_major), nullptr);

  std::vector<half> packed(*striped_storage_bytes(striped, columns, rows + 1) / 2);
  choose_element_convert_copy(false, row_major, striped)(columns, rows, matrix.data(), packed.data(), row_major,
                                                         striped);
  // Five rows of 32 bytes are rounded up from 160 to 192 bytes, or 96 elements. Column 35 is the
  // fourth of stripe 2, and row 3 is the second row of the pair that starts at element 32, hence
  // 192 + 32 + 6 + 1 = 231, where 3 * 70 + 35 = 245 is expected.
  const size_t stripe_size = align_up(rows * 32, size_t{64}) / 2;
  EXPECT_EQ(to_float(packed[2 * stripe_size + 16 * 2 + 3 * 2 + 1]), 3 * columns + 35);  // row 3, column 35

  std::vector<float> restored(matrix.size()), transposed(matrix.size());
  choose_element_convert_copy(false, striped, row_major)(columns, rows, packed.data(), restored.data(), striped,
                                                         row_major);
  EXPECT_EQ(restored, matrix);
  choose_element_convert_copy(true, row_major, column_major)(rows, columns, matrix.data(), transposed.data(), row_major,
                                                             column_major);
  for (size_t r = 0; r < rows; ++r)
    for (size_t c = 0; c < columns; ++c) EXPECT_EQ(transposed[c * rows + r], matrix[r * columns + c]);
}

TEST(DescriptorConversion, BitsOfAnyWidth) {
  constexpr size_t rows = 5, columns = 7, destination_stride = 9;
  for (VELTDataType type : {VELTDataTypeUInt1, VELTDataTypeUInt3, VELTDataTypeInt4, VELTDataTypeUInt6, VELTDataTypeInt8,
                            VELTDataTypeFloat32, VELTDataTypeInt64})
    for (bool is_transposed : {false, true}) {
      const size_t width = element_bits(type), row_stride = is_transposed ? 1 : columns,
                   column_stride = is_transposed ? rows : 1;
      std::vector<uint8_t> source((rows * columns * width + 7) / 8),
          destination((rows * destination_stride * width + 7) / 8, 0x5a);
      std::mt19937 random(1);
      for (uint8_t& byte : source) byte = static_cast<uint8_t>(random());
      std::vector<uint8_t> expected = destination;
      for (size_t r = 0; r < rows; ++r)
        for (size_t c = 0; c < columns; ++c)
          for (size_t b = 0; b < width; ++b) {
            // With 3 bits, row 1 and column 2 start at source bit (7 + 2) * 3 = 27 and destination
            // bit (9 + 2) * 3 = 33. The two elements between destination rows must keep their 0x5a
            // pattern.
            const size_t in = (r * row_stride + c * column_stride) * width + b,
                         out = (r * destination_stride + c) * width + b;
            const int bit = source[in / 8] >> in % 8 & 1;
            expected[out / 8] = static_cast<uint8_t>((expected[out / 8] & ~(1 << out % 8)) | bit << out % 8);
          }
      copy_bit_packed_2d(destination.data(), source.data(), type, rows, columns, row_stride, column_stride,
                         destination_stride);
      EXPECT_EQ(destination, expected) << element_name(type) << is_transposed;
    }
}

}  // namespace
}  // namespace velt
