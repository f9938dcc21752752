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

// Whatever road a run takes, it gives what single elements give; only integers that mean the same on both sides keep
// what fp32 would lose, if they don't shrink.
TEST(DescriptorConversion, RunsAgreeWithSingleElements) {
  constexpr size_t n = 37;
  std::vector<uint8_t> source(n * 8);
  std::mt19937 random(1);
  for (uint8_t& byte : source) byte = static_cast<uint8_t>(random());
  const auto sensible = [&](VELTDataType type) {       // floats of every size, no NaN
    std::vector<uint8_t> bytes = source;
    const VELTNDArrayDescriptor d = describe(type, bytes.data());
    const element_info* info = find_element(type);
    if (info->kind == element_class::floating || info->kind == element_class::bfloat)
      for (size_t i = 0; i < n; ++i) ndarray_set_float(d, i, static_cast<float>(static_cast<int>(i) - 9) * 17.3f);
    return bytes;
  };
  const struct { float scale, bias; } readings[] = {{0.25f, 3}, {2, -1}};
  for (const auto& [scale, bias] : readings)
    for (const element_info& from : element_table)
      for (const element_info& to : element_table) {
        if (from.bits() < 8 || to.bits() < 8 || from.kind == element_class::indexed ||
            to.kind == element_class::indexed)
          continue;
        SCOPED_TRACE(std::string(from.name) + " to " + std::string(to.name));
        std::vector<uint8_t> in = sensible(from.code), run(n * 8), single(n * 8);
        const VELTNDArrayDescriptor read = describe(from.code, in.data(), 0.25f, 3);
        const VELTNDArrayDescriptor write = describe(to.code, single.data(), scale, bias);
        const bool is_integer =
            from.kind == element_class::signed_integer || from.kind == element_class::unsigned_integer;
        const bool stays = !is_integer || scale == read.data_scale;
        const bool grows = is_integer && stays && from.kind == to.kind && from.bits() < to.bits();
        EXPECT_EQ(convert_descriptor_elements(run.data(), write, in.data(), read, n), 0);
        for (size_t i = 0; i < n; ++i) {
          if (from.code == to.code && stays)
            std::memcpy(&single[i * to.bits() / 8], &in[i * to.bits() / 8], to.bits() / 8);
          else if (!grows) ndarray_set_float(write, i, ndarray_get_float(read, i));
          else ASSERT_EQ(ndarray_get_int(describe(to.code, run.data()), i), ndarray_get_int(read, i));
        }
        if (!grows) {
          EXPECT_EQ(run, single);
        }
      }
}

TEST(DescriptorConversion, PackedAndIndexedElements) {
  uint8_t nibbles[] = {0x21, 0x43, 0xf5}, copy[] = {0, 0, 0, 9};
  const VELTNDArrayDescriptor packed = describe(VELTDataTypeInt4, nullptr);
  convert_descriptor_elements(copy, packed, nibbles, packed, 5);
  EXPECT_TRUE(std::equal(copy, copy + 3, nibbles) && copy[3] == 9);

  float table[] = {1.5f, -2.5f}, values[3];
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
  for (size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<float>(i);
  const StorageInfo plain = {VELTDataTypeFloat32, columns * 4, 4, 1};
  const StorageInfo turned = {VELTDataTypeFloat32, rows * 4, 4, 1};
  const StorageInfo stripes = {VELTDataTypeFloat16, 32, 64, 2};          // 16 columns each, rows in pairs
  EXPECT_EQ(choose_element_convert_copy(false, plain, plain), nullptr);

  std::vector<half> packed(*striped_storage_bytes(stripes, columns, rows + 1) / 2);
  choose_element_convert_copy(false, plain, stripes)(columns, rows, matrix.data(), packed.data(), plain, stripes);
  const size_t stripe = align_up(rows * 32, size_t{64}) / 2;
  EXPECT_EQ(to_float(packed[2 * stripe + 16 * 2 + 3 * 2 + 1]), 3 * columns + 35);      // row 3, column 35

  std::vector<float> back(matrix.size()), transposed(matrix.size());
  choose_element_convert_copy(false, stripes, plain)(columns, rows, packed.data(), back.data(), stripes, plain);
  EXPECT_EQ(back, matrix);
  choose_element_convert_copy(true, plain, turned)(rows, columns, matrix.data(), transposed.data(), plain, turned);
  for (size_t r = 0; r < rows; ++r)
    for (size_t c = 0; c < columns; ++c) EXPECT_EQ(transposed[c * rows + r], matrix[r * columns + c]);
}

TEST(DescriptorConversion, BitsOfAnyWidth) {
  constexpr size_t rows = 5, columns = 7, destination_stride = 9;
  for (VELTDataType type : {VELTDataTypeUInt1, VELTDataTypeUInt3, VELTDataTypeInt4, VELTDataTypeUInt6, VELTDataTypeInt8,
                            VELTDataTypeFloat32, VELTDataTypeInt64})
    for (bool turned : {false, true}) {
      const size_t width = element_bits(type), row_stride = turned ? 1 : columns, column_stride = turned ? rows : 1;
      std::vector<uint8_t> source((rows * columns * width + 7) / 8),
          destination((rows * destination_stride * width + 7) / 8, 0x5a);
      std::mt19937 random(1);
      for (uint8_t& byte : source) byte = static_cast<uint8_t>(random());
      std::vector<uint8_t> expected = destination;
      for (size_t r = 0; r < rows; ++r)
        for (size_t c = 0; c < columns; ++c)
          for (size_t b = 0; b < width; ++b) {
            const size_t in = (r * row_stride + c * column_stride) * width + b,
                         out = (r * destination_stride + c) * width + b;
            const int bit = source[in / 8] >> in % 8 & 1;
            expected[out / 8] = static_cast<uint8_t>((expected[out / 8] & ~(1 << out % 8)) | bit << out % 8);
          }
      copy_bit_packed_2d(destination.data(), source.data(), type, rows, columns, row_stride, column_stride,
                         destination_stride);
      EXPECT_EQ(destination, expected) << element_name(type) << turned;
    }
}

}  // namespace
}  // namespace velt
