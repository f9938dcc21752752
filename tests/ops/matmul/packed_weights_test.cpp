// Packs weights for devices, and reads single elements back as the layout defines them.
#include "foundation/element.h"
#include "foundation/target.h"
#include "ops/matmul/devices/int4_weights.h"
#include "ops/matmul/devices/three_bit_weights.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

template <class T> std::vector<T> random_weights(size_t n) {
  std::mt19937 engine(7);
  std::vector<T> weights(n);
  for (T& weight : weights) weight = from_float<T>(std::normal_distribution<float>()(engine));
  return weights;
}

// Two codes share a byte, the even one in the low half: code 5 is in the high bits of byte 2.
unsigned read_code(const std::vector<std::byte>& codes, uint64_t i) { return unsigned(codes[i / 2]) >> i % 2 * 4 & 15; }

struct element_location { uint64_t code, offset, scale; };  // indices of a weight's code, offset and scale
// Blocks of columns follow each other, and inside a block the groups of 128 weights go row by row.
// For n = 1152, k = 3, blocks of 512 and chunks of 32, row 1 and column 600 are in block 1, as
// group 1 * 4 + 88 / 128 = 4 there. Block 0 has 12 groups, so the code is 16 * 128 + 88 = 2136. In
// the table t is 32 + 4 = 36, which puts the offset at 64 + 2 = 66 and the scale at 98.
element_location locate_element(const int4_matrix& m, uint64_t chunk, uint64_t row, uint64_t column) {
  // The last block can be narrower and then has fewer groups in a row: 1152 columns make blocks of
  // 512, 512 and 128.
  const uint64_t previous_blocks = column / m.block_columns,
                 width = std::min(m.block_columns, m.n - previous_blocks * m.block_columns),
                 groups_per_row = width / 128, group_in_block = row * groups_per_row + column % m.block_columns / 128,
                 previous_groups = previous_blocks * m.block_columns / 128 * m.k;
  uint64_t t = previous_groups + group_in_block;
  // With chunks of 32, each block of columns starts a new chunk, so its groups are rounded up to a
  // multiple of 32. With chunks of 16, the groups continue across blocks without a gap.
  if (chunk == 32) t = previous_blocks * ((m.block_columns / 128 * m.k + 31) / 32 * 32) + group_in_block;
  constexpr uint64_t chunk_order[] = {0, 8,  16, 24, 2, 10, 18, 26, 4, 12, 20, 28, 6, 14, 22, 30,
                                      1, 9, 17, 25, 3, 11, 19, 27, 5, 13, 21, 29, 7, 15, 23, 31};
  // A chunk holds its offsets first and then as many scales, hence the factor 2. Only chunks of 32
  // permute their groups.
  const uint64_t table_index = t / chunk * chunk * 2 + (chunk == 32 ? chunk_order[t % 32] : t % 16);
  return {(previous_groups + group_in_block) * 128 + column % 128, table_index, table_index + chunk};
}

// Rebuilds every weight as offset + code * scale from the places that locate_element gives.
// Rounding to the nearest code costs up to half a scale; the rest of 0.55 leaves room for rounding
// in T.
template <class T> void expect_accurate_codes(int4_matrix m) {
  SCOPED_TRACE(testing::Message() << element_name(data_type_of<T>) << " " << m.k << " x " << m.n);
  const std::vector<T> weights = random_weights<T>(m.n * m.k);
  std::vector<std::byte> codes(m.code_bytes());
  std::vector<T> table((m.table_groups() + 31) / 32 * 64);
  quantize_to_int4(data_type_of<T>, m, weights.data(), m.n, codes.data(), reinterpret_cast<std::byte*>(table.data()));
  const uint64_t chunk = sizeof(T) == 4 ? 16 : 32;
  // The fp32 layout is read with blocks of 1024 columns even where the matrix asks for 512. The
  // change must follow the call above, which gets the block size of the test case.
  if (chunk == 16) m.block_columns = 1024;
  for (uint64_t row = 0; row < m.k; ++row)
    for (uint64_t column = 0; column < m.n; ++column) {
      const element_location location = locate_element(m, chunk, row, column);
      const float scale = to_float(table[location.scale]),
                  value = to_float(table[location.offset]) + float(read_code(codes, location.code)) * scale;
      ASSERT_NEAR(value, to_float(weights[row * m.n + column]), 0.55f * scale) << row << " " << column;
      ASSERT_GT(scale, 0);
    }
}

TEST(Int4Weights, AreNearTheWeights) {
  expect_accurate_codes<float>({1024, 4, 512});
  expect_accurate_codes<float>({1408, 5, 1024});
  expect_accurate_codes<half>({1152, 3, 512});
  expect_accurate_codes<bf16>({2176, 5, 1024});
  // One block of 1024 columns has 8 * 4 = 32 groups. Two blocks of 512 have 16 groups each, and
  // each is padded to 32.
  EXPECT_EQ((int4_matrix{1024, 4, 1024}.table_groups()), 32u);
  EXPECT_EQ((int4_matrix{1024, 4, 512}.table_groups()), 64u);
}

TEST(Int4Weights, GroupsWithoutSpread) {
  // The codes start as ones to show that equal weights overwrite them with zeros. The table has 32
  // offsets and then 32 scales, so the scale of the only group is entry 32.
  std::vector<half> weights(128, to_half(0.5f)), table(64);
  std::vector<std::byte> codes(64, std::byte{1});
  const auto quantize = [&] {
    quantize_to_int4(VELTDataTypeFloat16, {128, 1}, weights.data(), 128, codes.data(),
                     reinterpret_cast<std::byte*>(table.data()));
  };
  quantize();
  EXPECT_EQ(to_float(table[0]), 0.5f);
  EXPECT_EQ(to_float(table[32]), 0);
  EXPECT_EQ(codes, std::vector<std::byte>(64));
  // The inverse of such a small scale isn't representable in fp16.
  for (int i = 0; i < 128; ++i) weights[i] = to_half(float(i % 16) * 0x1p-20f);
  // The steps of 2^-20 are multiples of the smallest fp16 number, 2^-24, so the weights are exact
  // and the codes must be exactly 0 to 15.
  quantize();
  for (int i = 0; i < 128; ++i) EXPECT_EQ(read_code(codes, i), unsigned(i % 16)) << i;
}

TEST(Int4Weights, TilesShareTheirScales) {
  constexpr uint64_t n = 768, k = 264;
  const std::vector<bf16> weights = random_weights<bf16>(n * k);
  ASSERT_EQ(int4_tile_table_bytes(n, k), 256u);
  std::vector<bf16> packed((256 + n * k / 2) / 2);
  quantize_to_int4_tiles(weights.data(), n, n, k, reinterpret_cast<std::byte*>(packed.data()));
  std::vector<std::byte> codes(n * k / 2);
  std::memcpy(codes.data(), &packed[128], codes.size());
  for (uint64_t row = 0; row < k; ++row)
    for (uint64_t column = 0; column < n; ++column) {
      // The tiles have 256 x 512, 8 x 512, 256 x 256 and 8 x 256 weights.
      const bool is_right = column >= 512, is_low = row >= 256;
      // All rows of a tile share one offset and scale for each 128 columns. Row 260 and column 700
      // are in the last tile: group 188 / 128 = 1, entry 16 + 4 + 2 = 22, and code 512 * 264 + 260
      // * 256 + 188 = 201916.
      const uint64_t width = is_right ? 256 : 512, group = column % 512 / 128;
      const uint64_t entry = (is_right ? 16 : 0) + (is_low ? width / 64 : 0) + 2 * group;
      const uint64_t code = (is_right ? 512 * k : 0) + row * width + column % 512;
      const float scale = to_float(packed[entry + 1]);
      const float value = to_float(packed[entry]) + float(read_code(codes, code)) * scale;
      ASSERT_NEAR(value, to_float(weights[row * n + column]), 0.55f * scale) << row << " " << column;
    }
}

// Models store codes and scales by rows or transposed. Packing doesn't change their values.
TEST(Int4Weights, OfModelsKeepTheirCodesAndScales) {
  const int4_matrix m{640, 5, 512};
  constexpr uint64_t groups = 5;
  std::vector<std::byte> by_row(5 * 320), by_column(640 * 3), codes[2];
  std::vector<float> scales[2], zero_points[2], tables[2];
  for (const bool transposed : {false, true}) {
    codes[transposed].resize(m.code_bytes());
    scales[transposed].resize(m.k * groups), zero_points[transposed].resize(m.k * groups);
    tables[transposed].resize(2 * (m.table_groups() + 32));
  }
  // Without column / 16, the codes would repeat every 16 columns, and a shift by 16 would go
  // unnoticed.
  const auto code = [](uint64_t row, uint64_t column) { return (row * 7 + column * 3 + column / 16) % 16; };
  for (uint64_t row = 0; row < m.k; ++row) {
    for (uint64_t column = 0; column < m.n; ++column) {
      by_row[row * 320 + column / 2] |= std::byte(code(row, column) << column % 2 * 4);
      by_column[column * 3 + row / 2] |= std::byte(code(row, column) << row % 2 * 4);
    }
    for (uint64_t g = 0; g < groups; ++g) {
      // Each pair of row and group has its own scale, for example 24 for row 2 and group 3. As
      // (code - 3) * 24 = code * 24 - 72, the table must hold -72 as the offset.
      scales[0][row * groups + g] = scales[1][g * m.k + row] = float(row * 10 + g + 1);
      zero_points[0][row * groups + g] = zero_points[1][g * m.k + row] = float(g);
    }
  }
  for (const bool transposed : {false, true}) {
    pack_int4_codes(m, transposed, (transposed ? by_column : by_row).data(), codes[transposed].data());
    const int4_scales stored_scales{VELTDataTypeFloat32, scales[transposed].data(), zero_points[transposed].data(),
                                    transposed, true};
    pack_int4_table(m, stored_scales, reinterpret_cast<std::byte*>(tables[transposed].data()));
    for (uint64_t row = 0; row < m.k; ++row)
      for (uint64_t column = 0; column < m.n; ++column) {
        const element_location location = locate_element(m, 16, row, column);
        const auto g = float(column / 128), scale = float(row * 10) + g + 1;
        ASSERT_EQ(read_code(codes[transposed], location.code), code(row, column)) << row << " " << column;
        ASSERT_EQ(tables[transposed][location.scale], scale) << row << " " << column;
        ASSERT_EQ(tables[transposed][location.offset], -(g * scale)) << row << " " << column;
      }
  }
  // 8-bit scales without offsets: the table has chunks of 32.
  std::vector<uint8_t> bytes(m.k * groups), table(m.table_groups() + 64);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = uint8_t(i + 1);
  pack_int4_table(m, {VELTDataTypeUInt8, bytes.data()}, reinterpret_cast<std::byte*>(table.data()));
  EXPECT_EQ(table[0], 1);            // row 0, group 0
  EXPECT_EQ(table[8], 2);            // row 0, group 1
  EXPECT_EQ(table[2], 6);            // row 1, group 0: entry 4 of the first block
  EXPECT_EQ(table[32], 5);           // row 0, group 4: the first one in the second block of columns
}

TEST(ThreeBitWeights, ReadBack) {
  const three_bit_matrix m{VELTDataTypeBFloat16, VELTDataTypeFloat32, 640, 8, 128, 4};
  std::mt19937 engine(3);
  std::vector<unsigned> index(m.n * m.k);
  std::vector<std::byte> stored(m.n * m.k * 3 / 8), packed(size_t(three_bit_lut_matvec_indices_size(m)));
  for (size_t e = 0; e < index.size(); ++e) {
    // Indices are stored without gaps from the lowest bit on, so index 2 has bits 6 to 8 and spans
    // two bytes.
    index[e] = engine() % 8;
    for (size_t bit = 0; bit < 3; ++bit)
      stored[(3 * e + bit) / 8] |= std::byte((index[e] >> bit & 1) << (3 * e + bit) % 8);
  }
  // Four values of k take three rows, so 8 take 6. A row has a 16-bit word for every 4 values of
  // n: 256 bytes for the first 512 and 64 for the other 128.
  ASSERT_EQ(packed.size(), (256 + 64) * 6u);
  ASSERT_EQ(three_bit_lut_matvec_pack_indices(m, stored.data(), packed.data()), 0);
  for (uint64_t n = 0; n < m.n; ++n)
    for (uint64_t k = 0; k < m.k; ++k) {
      const uint64_t row_bytes = n < 512 ? 256 : 64;
      const auto read_word = [&](uint64_t row) {
        uint16_t w;
        std::memcpy(&w, &packed[(n < 512 ? 0 : 256 * 6) + row * row_bytes + n % 512 / 4 * 2], 2);
        return unsigned(w);
      };
      const uint64_t row = k / 4 * 3;
      const unsigned bits = k % 4 < 3 ? read_word(row + k % 4)
                                      : (read_word(row) >> 3) + (read_word(row + 1) >> 2) + (read_word(row + 2) >> 1);
      ASSERT_EQ(bits >> n % 4 * 4 & 7, index[n * m.k + k]) << n << " " << k;
    }

  // The tables of 5 x 2 blocks are transposed: all tables of the first block of k are first.
  std::vector<std::byte> tables(10 * 16), lut(size_t(three_bit_lut_matvec_lut_size(m)), std::byte{1});
  // Each table of 16 bytes is filled with its own number. As lut starts as ones, the last three
  // zeros show that the 48 bytes after the tables are cleared.
  for (size_t i = 0; i < tables.size(); ++i) tables[i] = std::byte(i / 16);
  ASSERT_EQ(three_bit_lut_matvec_pack_lut(m, tables.data(), lut.data()), 0);
  std::vector<int> order;
  for (size_t i = 0; i < lut.size(); i += 16) order.push_back(int(lut[i]));
  EXPECT_EQ(order, (std::vector{0, 2, 4, 6, 8, 1, 3, 5, 7, 9, 0, 0, 0}));
}

TEST(ThreeBitWeights, Sizes) {
  const three_bit_matrix m{VELTDataTypeBFloat16, VELTDataTypeFloat32, 1024, 4, 128, 4};
  EXPECT_EQ(three_bit_lut_matvec_indices_size(m), 1536);
  EXPECT_EQ(three_bit_lut_matvec_lut_size(m), 176);
  EXPECT_EQ(three_bit_lut_matvec_scratch_size(m), 8 * 32 + 2112);
  EXPECT_TRUE(three_bit_lut_matvec_eligible(m, 2004));
  EXPECT_FALSE(three_bit_lut_matvec_eligible(m, 2003));
  three_bit_matrix unsupported = m;
  unsupported.n_block = 0;
  EXPECT_FALSE(three_bit_lut_matvec_eligible(unsupported, 2004));
  EXPECT_EQ(three_bit_lut_matvec_lut_size(unsupported), -1);
  unsupported.type = VELTDataTypeFloat16;
  EXPECT_EQ(three_bit_lut_matvec_scratch_size(unsupported), -1);
}

}  // namespace
}  // namespace velt
