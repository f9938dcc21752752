/*
 * Tests encodings that give each output a fixed number of slots for weights in every group of
 * inputs. One table of cases drives two tests: the first compares header fields and code bytes
 * with constants, the second compares products of random matrices with a scalar model that follows
 * each format's order of additions and roundings. The last test lets the library choose an
 * encoding and checks which one it arrives at.
 */
#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velt {
namespace {

using namespace test;

struct slot_case {
  const char* name;
  const sparse_encoding* encoding;
  size_t group_size, slots_per_group, inputs, outputs;
  std::vector<uint64_t> header;                      // fields after the ID, of 4 or 8 bytes
  std::vector<std::pair<size_t, int>> bytes;         // some offsets and their values
  // A value above 1 also marks the formats whose header has 8-byte fields after its size, and
  // whose sums start with the bias.
  size_t products_per_sum = 1;                       // products that are added to each other first
};

// The sizes follow from the slots. For 14:16 with 32 outputs and one group, 64 codes of 4 bits
// take bytes 16 to 47, and 64 fp16 weights follow at 48, which gives 176.
const slot_case cases[] = {
    {"6:8", &structured_6_8, 8, 2, 16, 32, {336, 16, 80}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}}},
    {"5:8", &structured_5_8, 8, 3, 16, 32, {496, 16, 112}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}, {48, 0xee}}},
    {"13:16", &structured_13_16, 16, 3, 16, 32, {256, 16, 64}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}, {48, 0xff}}},
    {"14:16", &structured_14_16, 16, 2, 16, 32, {176, 16, 48}, {{16, 0x20}, {24, 0x64}, {32, 0xa8}}},
    {"14:16, few outputs", &structured_14_16, 16, 2, 16, 8, {64, 16, 32}, {{16, 0x80}, {20, 0x91}}},
    {"14:16, one input more", &structured_14_16, 16, 2, 17, 40, {304, 16, 64}, {{16, 0x20}, {48, 0x80}}},
    {"14:16, two inputs more", &structured_14_16, 16, 2, 18, 45, {}, {}},
    {"14:16, three inputs more", &structured_14_16, 16, 2, 19, 61, {}, {}},
    {"tiles 12:16, third", &vxa3_12_16, 16, 4, 32, 32, {896, 256, 768, 0, 2048}, {{772, 0x22}, {784, 0x88}}, 4},
    {"tiles 12:16, second", &vxa2_12_16, 16, 4, 32, 32, {768, 128, 640, 0, 2048}, {{644, 0x22}, {656, 0x88}}, 4},
    {"tiles 14:16, third", &vxa3_14_16, 16, 2, 32, 32, {576, 256, 512, 0, 2048}, {{516, 0x22}, {528, 0x88}}, 2},
    {"tiles 14:16, second", &vxa2_14_16, 16, 2, 32, 32, {448, 128, 384, 0, 2048}, {{388, 0x22}, {400, 0x88}}, 2},
    {"several tiles", &vxa2_12_16, 16, 4, 48, 1120, {}, {}, 4},
};

TEST(SparseSlots, WriteWhatOthersRead) {
  for (const slot_case& c : cases) {
    SCOPED_TRACE(c.name);
    // Each whole group gets two weights per output, half a group apart, at inputs that grow with
    // the output. In the first 14:16 case, output 8 starts at input 8 * 16 / 64 = 2, so byte 16
    // has code 0 for output 0 and code 2 for output 8: 0x20.
    sparse_matrix weights(c.inputs, c.outputs, VELTDataTypeFloat16);
    for (size_t o = 0; o < c.outputs; ++o)
      for (size_t i = o % 32 * c.group_size / 64; i < c.inputs / c.group_size * c.group_size; i += c.group_size / 2)
        weights.set(o, i, static_cast<float>(i + 1));
    // The loop covers whole groups only. This puts a weight into a shorter last one.
    if (c.inputs % c.group_size > 0) weights.set(0, c.inputs - 1, 1);
    const encoded_matrix encoded = encode_as(*c.encoding, weights);
    ASSERT_FALSE(encoded.bytes.empty());
    EXPECT_EQ(encoded.id, c.encoding->id);
    for (size_t i = 0; i < c.header.size(); ++i)
      EXPECT_EQ(i == 0 || c.products_per_sum == 1 ? encoded.read<uint32_t>(4 + 4 * i) : encoded.read<uint64_t>(8 * i),
                c.header[i]);
    for (const auto& [offset, byte] : c.bytes) EXPECT_EQ(static_cast<int>(encoded.bytes[offset]), byte) << offset;
  }
}

float round_to_fp16(float x) { return to_float(to_half(x)); }

// Returns an output, computed in the order that the format specifies. Inputs are fp16 values.
float expected_output(const slot_case& c, const sparse_matrix& weights, size_t output, const float* x, float bias) {
  // one for the first slots, one for the second
  const bool has_two_sums = c.encoding == &structured_14_16 && output >= c.outputs / 32 * 32;
  // Formats that add several products first start with the bias. The others add it last, without
  // rounding the result.
  float sums[2] = {c.products_per_sum > 1 ? bias : 0, 0};
  for (size_t g = 0; g < c.inputs; g += c.group_size) {
    const size_t end = std::min(g + c.group_size, c.inputs);
    float products = 0;
    for (size_t i = g, slot = 0; i < end; ++i) {
      const float weight = weights.get(output, i);
      if (weight == 0) continue;
      // The slot counts only nonzero weights, and only for outputs from the last multiple of 32
      // on, such as 32 to 44 of 45. Groups of 1 or 2 inputs have all their weights in the first
      // sum.
      const bool is_second = has_two_sums && slot++ == 1 && end - g > 2;
      if (c.products_per_sum == 1) sums[is_second] = round_to_fp16(sums[is_second] + weight * x[i]);
      else products += weight * x[i];
    }
    // The products of a group are added up from zero before they join the sum, which can round
    // differently from adding them one by one.
    if (c.products_per_sum > 1) sums[0] += products;
  }
  if (c.products_per_sum > 1) return sums[0];
  return (has_two_sums ? round_to_fp16(sums[0] + sums[1]) : sums[0]) + bias;
}

// Results are identical to the last bit, for few and many rows of input, and for row-major and column-major weights.
TEST(SparseSlots, GiveSumsInTheirOrder) {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> real(-1, 1);
  for (const slot_case& c : cases)
    for (const size_t rows : {1, 5, 70}) {
      SCOPED_TRACE(c.name);
      // At most slots_per_group inputs are drawn per group, and about one group in eight gets one
      // less. Repeated draws only overwrite a weight, so the slots always suffice.
      sparse_matrix weights(c.inputs, c.outputs, VELTDataTypeFloat16, rows == 5);
      for (size_t o = 0; o < c.outputs; ++o)
        for (size_t g = 0; g < c.inputs; g += c.group_size)
          for (size_t i = random() % 8 == 0; i < c.slots_per_group; ++i)
            weights.set(o, std::min(g + random() % c.group_size, c.inputs - 1), real(random));
      const encoded_matrix encoded = encode_as(*c.encoding, weights, rows == 5 ? 5 : 1);
      ASSERT_FALSE(encoded.bytes.empty());

      std::vector<float> x(c.inputs * rows), bias(c.outputs), y(c.outputs * rows);
      for (float& value : x) value = round_to_fp16(real(random));
      for (float& value : bias) value = real(random);
      ASSERT_EQ(sparse_fully_connected(matrix_of(x, c.inputs), encoded.bytes, matrix_of(bias, c.outputs),
                                       matrix_of(y, c.outputs), {}, true), 0);
      for (size_t r = 0; r < rows; ++r)
        for (size_t o = 0; o < c.outputs; ++o)
          ASSERT_EQ(y[r * c.outputs + o], expected_output(c, weights, o, &x[r * c.inputs], bias[o])) << r << ' ' << o;
    }
}

// If an encoding doesn't support the weights, the next one is tried.
TEST(SparseSlots, ArePassedOnByTheirEncoders) {
  // Weights go to the two halves of a group in turn, at 0, 8, 1, 9 and so on. Six give 3 per half,
  // as many as 5:8 has slots. Seven put 4 into the first half and end up with the same encoding as
  // a single weight.
  const struct { size_t inputs, outputs, weights_per_group; uint32_t id; } cases[] = {
      {32, 32, 1, 0x83A3227E}, {32, 32, 2, 0xBEB79BBA}, {32, 32, 3, 0x788872FE}, {32, 32, 4, 0x20275BAA},
      {32, 32, 6, 0x348EA970}, {32, 32, 7, 0x83A3227E}, {32, 40, 3, 0x83A3227E}, {20, 40, 2, 0xBEB79BBA}};
  for (const auto& c : cases) {
    sparse_matrix weights(c.inputs, c.outputs, VELTDataTypeFloat16);
    for (size_t o = 0; o < c.outputs; ++o)
      for (size_t g = 0; g < c.inputs; g += 16)
        for (size_t i = 0; i < c.weights_per_group; ++i)
          weights.set(o, std::min(g + i % 2 * 8 + i / 2, c.inputs - 1), 1);
    EXPECT_EQ(encoded_matrix(weights).id, c.id) << c.outputs << ' ' << c.weights_per_group;
  }
}

}  // namespace
}  // namespace velt
