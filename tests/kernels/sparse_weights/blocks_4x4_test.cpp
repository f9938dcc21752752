#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

using namespace test;

constexpr sparsity_options in_blocks = {0, 0, 2, 0};

TEST(SparseBlocks4x4, WriteWhatOthersRead) {
  sparse_matrix full(16, 8, VELTDataTypeFloat16);
  for (size_t o = 0; o < 8; ++o)
    for (size_t i = 0; i < 16; ++i) full.set(o, i, static_cast<float>(16 * o + i + 1));
  const sparse_block block = encode_as(blocks_4x4, full, 1, &in_blocks);
  ASSERT_EQ(block.bytes.size(), 304u);
  const uint32_t header[] = {0x84B56FC1, 304, 32, 0, 36, 0, 48, 0, 3, 0b100100'100100'100100'100100'000000};
  for (size_t i = 0; i < std::size(header); ++i) EXPECT_EQ(block.read<uint32_t>(4 * i), header[i]) << i;
  // The second column of the third step.
  for (size_t o = 0; o < 8; ++o)
    EXPECT_EQ(block.read<uint16_t>(48 + 2 * 64 + 16 + 2 * o), to_half(float(16 * o + 10)).bits);

  // Nothing at all: moves of 255 at most, and no weights but zeros.
  const struct { size_t inputs, bytes; uint32_t width, moves; } empty[] = {{100, 48, 7, 100 | 100 << 7},
                                                                          {600, 48 + 2 * 64, 8, 0xffffffff}};
  for (const auto& row : empty) {
    sparse_matrix zeros(row.inputs, 8, VELTDataTypeFloat16);
    const sparse_block none = encode_as(blocks_4x4, zeros, 1, &in_blocks);
    EXPECT_EQ(none.bytes.size(), row.bytes);
    EXPECT_EQ(none.read<uint32_t>(32), row.width);
    EXPECT_EQ(none.read<uint32_t>(36), row.moves);
  }
}

// Blocks at any column, also beyond the last one that fits, and whose first row begins with zeros: no weight is lost.
TEST(SparseBlocks4x4, KeepEveryWeight) {
  std::mt19937 random(3);
  for (const size_t outputs : {8, 12, 44})
    for (const size_t inputs : {4, 16, 348, 1024})
      for (const size_t rows : {1, 6, 70}) {
        sparse_matrix weights(inputs, outputs, VELTDataTypeFloat16, rows == 6);
        for (size_t o = 0; o < outputs; o += 4)
          for (size_t i = random() % 12; i < inputs; i += 4 + random() % 300)
            for (size_t place = random() % 3; place < 16; ++place)
              if (i + place % 4 < inputs) weights.set(o + place / 4, i + place % 4, static_cast<float>(random() % 5));
        const sparse_block block = encode_as(blocks_4x4, weights, 1, &in_blocks);
        ASSERT_FALSE(block.bytes.empty());
        std::vector<float> x(inputs * rows), y(outputs * rows);
        for (float& value : x) value = static_cast<float>(random() % 5);
        // Whole numbers, and few of them: nothing is rounded.
        for (const bool narrow : {false, true}) {
          ASSERT_EQ(sparse_fully_connected(rows_of(x, inputs), block.bytes, {}, rows_of(y, outputs), {}, narrow), 0);
          for (size_t r = 0; r < rows; ++r)
            for (size_t o = 0; o < outputs; ++o) {
              float sum = 0;
              for (size_t i = 0; i < inputs; ++i) sum += weights.get(o, i) * x[r * inputs + i];
              ASSERT_EQ(y[r * outputs + o], sum) << inputs << ' ' << outputs << ' ' << r << ' ' << o;
            }
        }
      }
}

}  // namespace
}  // namespace velt
