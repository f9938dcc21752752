#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velt {
namespace {

using namespace test;

struct slot_case {
  const char* name;
  const sparse_encoding* encoding;
  size_t group, slots, inputs, outputs;
  std::vector<uint64_t> header;                      // after the id: words of 4 bytes, or from the offsets on of 8
  std::vector<std::pair<size_t, int>> bytes;         // some of the places
  size_t together = 1;                               // products that are added to each other
};

const slot_case cases[] = {
    {"6:8", &structured_6_8, 8, 2, 16, 32, {336, 16, 80}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}}},
    {"5:8", &structured_5_8, 8, 3, 16, 32, {496, 16, 112}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}, {48, 0xee}}},
    {"13:16", &structured_13_16, 16, 3, 16, 32, {256, 16, 64}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}, {48, 0xff}}},
    {"14:16", &structured_14_16, 16, 2, 16, 32, {176, 16, 48}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}}},
    {"14:16, few outputs", &structured_14_16, 16, 2, 16, 8, {64, 16, 32}, {{16, 0x80}, {20, 0x91}}},
    {"14:16, one input more", &structured_14_16, 16, 2, 17, 40, {304, 16, 64}, {{16, 0x20}, {48, 0x80}}},
    {"14:16, two inputs more", &structured_14_16, 16, 2, 18, 45, {}, {}},
    {"14:16, three inputs more", &structured_14_16, 16, 2, 19, 61, {}, {}},
    {"tiles 12:16, third", &unit3_12_16, 16, 4, 32, 32, {896, 256, 768, 0, 2048}, {{772, 0x22}, {784, 0x88}}, 4},
    {"tiles 12:16, second", &unit2_12_16, 16, 4, 32, 32, {768, 128, 640, 0, 2048}, {{644, 0x22}, {656, 0x88}}, 4},
    {"tiles 14:16, third", &unit3_14_16, 16, 2, 32, 32, {576, 256, 512, 0, 2048}, {{516, 0x22}, {528, 0x88}}, 2},
    {"tiles 14:16, second", &unit2_14_16, 16, 2, 32, 32, {448, 128, 384, 0, 2048}, {{388, 0x22}, {400, 0x88}}, 2},
    {"several tiles", &unit2_12_16, 16, 4, 48, 1120, {}, {}, 4},
};

TEST(SparseSlots, WriteWhatOthersRead) {
  for (const slot_case& c : cases) {
    SCOPED_TRACE(c.name);
    sparse_matrix weights(c.inputs, c.outputs, VELTDataTypeFloat16);
    for (size_t o = 0; o < c.outputs; ++o)
      for (size_t i = o % 32 * c.group / 64; i < c.inputs / c.group * c.group; i += c.group / 2)
        weights.set(o, i, static_cast<float>(i + 1));
    if (c.inputs % c.group > 0) weights.set(0, c.inputs - 1, 1);
    const sparse_block block = encode_as(*c.encoding, weights);
    ASSERT_FALSE(block.bytes.empty());
    EXPECT_EQ(block.id, c.encoding->id);
    for (size_t i = 0; i < c.header.size(); ++i)
      EXPECT_EQ(i == 0 || c.together == 1 ? block.read<uint32_t>(4 + 4 * i) : block.read<uint64_t>(8 * i), c.header[i]);
    for (const auto& [offset, byte] : c.bytes) EXPECT_EQ(static_cast<int>(block.bytes[offset]), byte) << offset;
  }
}

float rounded(float x) { return to_float(to_half(x)); }

// One output, product after product, as the format orders them. Inputs are halves.
float expected(const slot_case& c, const sparse_matrix& weights, size_t output, const float* x, float bias) {
  const bool is_apart = c.encoding == &structured_14_16 && output >= c.outputs / 32 * 32;     // first and second slots
  float sums[2] = {c.together > 1 ? bias : 0, 0};
  for (size_t g = 0; g < c.inputs; g += c.group) {
    const size_t end = std::min(g + c.group, c.inputs);
    float products = 0;
    for (size_t i = g, slot = 0; i < end; ++i) {
      const float weight = weights.get(output, i);
      if (weight == 0) continue;
      const bool is_second = is_apart && slot++ == 1 && end - g > 2;
      if (c.together == 1) sums[is_second] = rounded(sums[is_second] + weight * x[i]);
      else products += weight * x[i];
    }
    if (c.together > 1) sums[0] += products;
  }
  if (c.together > 1) return sums[0];
  return (is_apart ? rounded(sums[0] + sums[1]) : sums[0]) + bias;
}

// To the bit, for few rows of input and for many, with weights in either order.
TEST(SparseSlots, GiveSumsInTheirOrder) {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> real(-1, 1);
  for (const slot_case& c : cases)
    for (const size_t rows : {1, 5, 70}) {
      SCOPED_TRACE(c.name);
      sparse_matrix weights(c.inputs, c.outputs, VELTDataTypeFloat16, rows == 5);
      for (size_t o = 0; o < c.outputs; ++o)
        for (size_t g = 0; g < c.inputs; g += c.group)
          for (size_t i = random() % 8 == 0; i < c.slots; ++i)
            weights.set(o, std::min(g + random() % c.group, c.inputs - 1), real(random));
      const sparse_block block = encode_as(*c.encoding, weights, rows == 5 ? 5 : 1);
      ASSERT_FALSE(block.bytes.empty());

      std::vector<float> x(c.inputs * rows), bias(c.outputs), y(c.outputs * rows);
      for (float& value : x) value = rounded(real(random));
      for (float& value : bias) value = real(random);
      ASSERT_EQ(sparse_fully_connected(rows_of(x, c.inputs), block.bytes, rows_of(bias, c.outputs),
                                       rows_of(y, c.outputs), {}, true), 0);
      for (size_t r = 0; r < rows; ++r)
        for (size_t o = 0; o < c.outputs; ++o)
          ASSERT_EQ(y[r * c.outputs + o], expected(c, weights, o, &x[r * c.inputs], bias[o])) << r << ' ' << o;
    }
}

// What one encoding refuses, the next may take.
TEST(SparseSlots, ArePassedOnByTheirEncoders) {
  const struct { size_t inputs, outputs, per_group; uint32_t id; } rows[] = {
      {32, 32, 1, 0x83A3227E}, {32, 32, 2, 0xBEB79BBA}, {32, 32, 3, 0x788872FE}, {32, 32, 4, 0x20275BAA},
      {32, 32, 6, 0x348EA970}, {32, 32, 7, 0x83A3227E}, {32, 40, 3, 0x83A3227E}, {20, 40, 2, 0xBEB79BBA}};
  for (const auto& row : rows) {
    sparse_matrix weights(row.inputs, row.outputs, VELTDataTypeFloat16);
    for (size_t o = 0; o < row.outputs; ++o)
      for (size_t g = 0; g < row.inputs; g += 16)
        for (size_t i = 0; i < row.per_group; ++i) weights.set(o, std::min(g + i % 2 * 8 + i / 2, row.inputs - 1), 1);
    EXPECT_EQ(sparse_block(weights).id, row.id) << row.outputs << ' ' << row.per_group;
  }
}

}  // namespace
}  // namespace velt
