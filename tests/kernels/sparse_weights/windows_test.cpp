/*
 * Encodes small and random matrices through encoded_matrix and checks both the bytes and the
 * products computed from them. The tests that write floats and halves fix the format, so a changed
 * offset, id or order of weights fails there. The products come from sparse_fully_connected and
 * are compared with numbers worked out by hand or, for random weights, with sums over the dense
 * matrix in double precision.
 */
#include "tests/kernels/sparse_weights/weights.h"

#include "tests/support/messages.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>

namespace velt {
namespace {

using namespace test;
using testing::ElementsAre;

template <class T> std::vector<T> read_array(const encoded_matrix& encoded, size_t offset, size_t count) {
  std::vector<T> values(count);
  std::memcpy(values.data(), &encoded.bytes[offset], count * sizeof(T));
  return values;
}

TEST(SparseWindows, WriteFloats) {
  sparse_matrix weights(10, 4, VELTDataTypeFloat32);
  weights.set(0, 5, 1), weights.set(0, 9, 2), weights.set(2, 0, 3);
  const encoded_matrix encoded(weights);
  ASSERT_EQ(encoded.bytes.size(), 96u);
  EXPECT_THAT(read_array<uint32_t>(encoded, 0, 2), ElementsAre(0x1ACC1790, 96));
  // These are offsets in bytes, and the lines below read at each of them. The last section ends at
  // the encoded size: 64 + 8 * 4 = 96.
  EXPECT_THAT(read_array<uint64_t>(encoded, 8, 4), ElementsAre(40, 44, 48, 64));
  EXPECT_EQ(encoded.read<uint8_t>(40), 4);
  EXPECT_EQ(encoded.read<uint32_t>(44), 0x820u);
  EXPECT_THAT(read_array<uint8_t>(encoded, 48, 8), ElementsAre(20, 32, 0, 32, 28, 32, 32, 32));
  // The weights are in groups of four, one place for each output, with zeros where an output has
  // no more weights: 1, 0, 3, 0, and then 2 as the second weight of output 0.
  EXPECT_THAT(read_array<float>(encoded, 64, 8), ElementsAre(1, 0, 3, 0, 2, 0, 0, 0));

  std::vector<float> x = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, y(4);
  EXPECT_EQ(sparse_fully_connected(matrix_of(x, 10), encoded.bytes, {}, matrix_of(y, 4), {}, false), 0);
  EXPECT_THAT(y, ElementsAre(6 + 2 * 10, 0, 3, 0));
}

TEST(SparseWindows, WriteHalves) {
  sparse_matrix weights(16, 8, VELTDataTypeFloat16);
  weights.set(0, 3, 1.5f);
  const encoded_matrix encoded(weights);
  ASSERT_EQ(encoded.bytes.size(), 80u);
  EXPECT_THAT(read_array<uint32_t>(encoded, 0, 2), ElementsAre(0x83A3227E, 80));
  // The offsets are those of the fp32 test, but eight halves end at 64 + 8 * 2 = 80.
  EXPECT_THAT(read_array<uint64_t>(encoded, 8, 4), ElementsAre(40, 44, 48, 64));
  EXPECT_EQ(encoded.read<uint8_t>(40), 5);
  EXPECT_EQ(encoded.read<uint32_t>(44), 0x200u);
  EXPECT_THAT(read_array<uint8_t>(encoded, 48, 8), ElementsAre(6, 32, 32, 32, 32, 32, 32, 32));
  EXPECT_THAT(read_array<uint16_t>(encoded, 64, 2), ElementsAre(to_half(1.5f).bits, 0));
}

// Sums that underflow in fp16 are +0, whichever kernel computes them, and whether products follow or not.
TEST(SparseWindows, GiveOneKindOfZero) {
  sparse_matrix weights(40, 9, VELTDataTypeFloat16);
  // A product with 1e-6 is about -1e-9, far below half of the smallest fp16 value, 2^-24, so plain
  // rounding would give -0. Output 8 has one more product, 1 * 0, because x is 0 at input 39.
  for (size_t o = 0; o < 9; ++o) weights.set(o, o, -0.001f);
  weights.set(8, 39, 1);
  const encoded_matrix encoded(weights);
  for (const size_t rows : {1, 20}) {
    std::vector<float> x(40 * rows, 1e-6f), y(9 * rows, 1);
    for (size_t r = 0; r < rows; ++r) x[r * 40 + 39] = 0;
    ASSERT_EQ(sparse_fully_connected(matrix_of(x, 40), encoded.bytes, {}, matrix_of(y, 9), {}, true), 0);
    // Compares bits, because -0 == 0 is true for floats.
    for (const float value : y) EXPECT_EQ(std::bit_cast<uint32_t>(value), 0u) << rows;
  }
}

// The sizes need panels of all widths, the kernels for few and for many rows, and short and long sums.
TEST(SparseWindows, GiveWhatDenseWeightsGive) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> real(-1, 1);
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
    for (const auto& [inputs, outputs] :
         {std::pair<size_t, size_t>{3, 5}, {100, 34}, {20, 40}, {1000, 128}, {300, 300}})
      for (const size_t rows : {1, 3, 9, 70}) {
        // Three rows go with weights stored by columns, the other counts with weights stored by
        // rows.
        sparse_matrix weights(inputs, outputs, type, rows == 3);
        for (size_t o = 0; o < outputs; ++o)
          for (size_t i = 0; i < inputs; ++i)
            if (random() % 10 == 0) weights.set(o, i, real(random));
        const encoded_matrix encoded(weights);
        // The ids are those of the two tests of the format, so the products below come from these
        // encodings. A failed encoding has the id 0 and is noticed here.
        EXPECT_EQ(encoded.id, type == VELTDataTypeFloat32 ? 0x1ACC1790 : 0x83A3227E);

        std::vector<float> x(inputs * rows), bias(outputs), y(outputs * rows);
        for (float& value : x) value = real(random);
        for (float& value : bias) value = real(random);
        ASSERT_EQ(sparse_fully_connected(matrix_of(x, inputs), encoded.bytes, matrix_of(bias, outputs),
                                         matrix_of(y, outputs), {}, false),
                  0);
        for (size_t r = 0; r < rows; ++r)
          for (size_t o = 0; o < outputs; ++o) {
            double sum = bias[o];
            // get returns the weights as stored, already rounded to fp16, so that rounding doesn't
            // count towards the tolerance.
            for (size_t i = 0; i < inputs; ++i)
              sum += static_cast<double>(weights.get(o, i)) * static_cast<double>(x[r * inputs + i]);
            ASSERT_NEAR(y[r * outputs + o], sum, 2e-5)
                << inputs << ' ' << outputs << ' ' << rows << ' ' << r << ' ' << o;
          }
      }
}

}  // namespace
}  // namespace velt
