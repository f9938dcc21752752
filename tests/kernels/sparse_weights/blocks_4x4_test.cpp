/*
 * Checks the encoding that stores weights in blocks of four outputs by four inputs, first by its
 * bytes and then by its products. Each test encodes matrices with the same options. The later two
 * multiply them with random inputs, and compare the sums with a plain loop over the dense weights
 * or with the sums of single rows. Fixed seeds make the draws repeatable.
 */
#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velt {
namespace {

using namespace test;

constexpr sparsity_options block_options = {0, 0, 2, 0};

TEST(SparseBlocks4x4, WriteWhatOthersRead) {
  sparse_matrix dense(16, 8, VELTDataTypeFloat16);
  for (size_t o = 0; o < 8; ++o)
    for (size_t i = 0; i < 16; ++i) dense.set(o, i, static_cast<float>(16 * o + i + 1));
  const encoded_matrix encoded = encode_as(blocks_4x4, dense, 1, &block_options);
  ASSERT_EQ(encoded.bytes.size(), 304u);
  // The last two words are the bit width of the advances and the advances themselves, lowest bits
  // first, alternating between the two groups of four outputs. Both groups start at input 0, then
  // advance by 4 four times. The last advance leads to the end, input 16, and has no block. So 4
  // steps of 64 bytes follow offset 48, which gives 304.
  const uint32_t header[] = {0x84B56FC1, 304, 32, 0, 36, 0, 48, 0, 3, 0b100100'100100'100100'100100'000000};
  for (size_t i = 0; i < std::size(header); ++i) EXPECT_EQ(encoded.read<uint32_t>(4 * i), header[i]) << i;
  // Weights of input 9 for all outputs: the second column of the third step.
  for (size_t o = 0; o < 8; ++o)
    EXPECT_EQ(encoded.read<uint16_t>(48 + 2 * 64 + 16 + 2 * o), to_half(float(16 * o + 10)).bits);

  // A zero matrix has no blocks. But advances are limited to 255 inputs, so many inputs take some blocks of zeros.
  const struct { size_t inputs, bytes; uint32_t width, advances; } zero_cases[] = {{100, 48, 7, 100 | 100 << 7},
                                                                               {600, 48 + 2 * 64, 8, 0xffffffff}};
  // With 100 inputs, one advance of 100 per group reaches the end and takes 7 bits. With 600,
  // blocks of zeros at 255 and 510 come before a last advance of 90; the word read here holds the
  // first two advances of both groups.
  for (const auto& c : zero_cases) {
    sparse_matrix zeros(c.inputs, 8, VELTDataTypeFloat16);
    const encoded_matrix encoded_zeros = encode_as(blocks_4x4, zeros, 1, &block_options);
    EXPECT_EQ(encoded_zeros.bytes.size(), c.bytes);
    EXPECT_EQ(encoded_zeros.read<uint32_t>(32), c.width);
    EXPECT_EQ(encoded_zeros.read<uint32_t>(36), c.advances);
  }
}

// Blocks start at any column, even where they extend past the last input, and may begin with zeros.
TEST(SparseBlocks4x4, KeepEveryWeight) {
  std::mt19937 random(3);
  for (const size_t outputs : {8, 12, 44})
    for (const size_t inputs : {4, 16, 348, 1024})
      for (const size_t rows : {1, 6, 70}) {
        // Blocks start up to 303 inputs apart, more than one advance can span, so blocks of zeros
        // can be needed in between.
        sparse_matrix weights(inputs, outputs, VELTDataTypeFloat16, rows == 6);
        for (size_t o = 0; o < outputs; o += 4)
          for (size_t i = random() % 12; i < inputs; i += 4 + random() % 300)
            for (size_t position = random() % 3; position < 16; ++position)
              if (i + position % 4 < inputs)
                weights.set(o + position / 4, i + position % 4, static_cast<float>(random() % 5));
        const encoded_matrix encoded = encode_as(blocks_4x4, weights, 1, &block_options);
        ASSERT_FALSE(encoded.bytes.empty());
        std::vector<float> x(inputs * rows), y(outputs * rows);
        for (float& value : x) value = static_cast<float>(random() % 5);
        // Sums of a few small integers are exact.
        for (const bool fp16_sums : {false, true}) {
          ASSERT_EQ(
              sparse_fully_connected(matrix_of(x, inputs), encoded.bytes, {}, matrix_of(y, outputs), {}, fp16_sums), 0);
          for (size_t r = 0; r < rows; ++r)
            for (size_t o = 0; o < outputs; ++o) {
              float sum = 0;
              for (size_t i = 0; i < inputs; ++i) sum += weights.get(o, i) * x[r * inputs + i];
              ASSERT_EQ(y[r * outputs + o], sum) << inputs << ' ' << outputs << ' ' << r << ' ' << o;
            }
        }
      }
}

// Few and many input rows have their own kernels, which must add in the same order.
TEST(SparseBlocks4x4, ManyRowsGiveTheBitsOfSingleOnes) {
  constexpr size_t inputs = 300, outputs = 44, rows = 70;
  std::mt19937 random(4);
  // Sums of random fractions are rounded, so another order of additions tends to change their last
  // bits. Small integers, as above, would hide that.
  std::uniform_real_distribution<float> real(-1, 1);
  sparse_matrix weights(inputs, outputs, VELTDataTypeFloat16);
  for (size_t o = 0; o < outputs; ++o)
    for (size_t i = 0; i < inputs; ++i)
      if (i % 12 < 4) weights.set(o, i, real(random));
  const encoded_matrix encoded = encode_as(blocks_4x4, weights, 1, &block_options);
  ASSERT_FALSE(encoded.bytes.empty());
  std::vector<float> x(inputs * rows), y(outputs * rows), single_row(inputs), expected(outputs);
  for (float& value : x) value = real(random);
  for (const bool fp16_sums : {false, true}) {
    const auto multiply = [&](std::vector<float>& in, std::vector<float>& out) {
      return sparse_fully_connected(matrix_of(in, inputs), encoded.bytes, {}, matrix_of(out, outputs), {}, fp16_sums);
    };
    ASSERT_EQ(multiply(x, y), 0);
    for (size_t r = 0; r < rows; ++r) {
      std::copy_n(&x[r * inputs], inputs, single_row.begin());
      ASSERT_EQ(multiply(single_row, expected), 0);
      ASSERT_TRUE(std::equal(expected.begin(), expected.end(), &y[r * outputs])) << fp16_sums << ' ' << r;
    }
  }
}

}  // namespace
}  // namespace velt
