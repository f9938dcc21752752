// Encodings that were made for matrix hardware and many rows: blocks come from elsewhere, and are computed here.
#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

using namespace test;

const sparse_encoding* const encodings[] = {&unit2_streams, &unit_half_slices, &unit_float_slices,
                                            &unit_float_slices_and_singles};

TEST(SparseStreams, WriteWhatOthersRead) {
  sparse_matrix weights(128, 128, VELTDataTypeFloat16);
  weights.set(0, 20, 1), weights.set(1, 3, 2);
  const sparse_block block = encode_as(unit2_streams, weights);
  ASSERT_EQ(block.bytes.size(), 16388u);
  const uint32_t header[] = {0xEDA2A0FD, 16388, 128, 0, 640, 0, 16384, 0};
  for (size_t i = 0; i < std::size(header); ++i) EXPECT_EQ(block.read<uint32_t>(4 * i), header[i]) << i;
  EXPECT_EQ(block.read<uint32_t>(16384), 0x08080100u);
  EXPECT_EQ(block.read<uint16_t>(128 + 2), to_half(2).bits);
  EXPECT_EQ(block.read<uint16_t>(128 + 256), to_half(1).bits);
  EXPECT_EQ(block.read<uint8_t>(640), 0x30);
  EXPECT_EQ(block.read<uint8_t>(640 + 64), 0x04);

  // Both streams pass over empty groups, and one of them ends there.
  sparse_matrix few(64, 512, VELTDataTypeFloat16);
  for (size_t o = 0; o < 512; ++o) few.set(o, 32 + o % 16, 1);
  EXPECT_EQ(encode_as(unit2_streams, few).read<uint16_t>(16384), 0x0402);
}

// A block, the record of its first group, and the numbers behind all records.
struct group_words {
  const sparse_block block;
  const uint64_t record = block.read<uint64_t>(8);
  const uint32_t singles = block.read<uint32_t>(record), shared = block.read<uint32_t>(record + 4),
                 whole = block.read<uint32_t>(record + 8);
  const unsigned single_width = block.read<uint8_t>(record + 12), shared_width = block.read<uint8_t>(record + 13),
                 whole_width = block.read<uint8_t>(record + 14);
  bit_reader fields{std::span(block.bytes).subspan(block.read<uint64_t>(16))};

  std::vector<uint32_t> take(size_t count, unsigned width) {
    std::vector<uint32_t> result;
    while (count-- > 0) result.push_back(fields.take(width));
    return result;
  }
};

void fill_column(sparse_matrix& weights, size_t input, size_t count) {
  for (size_t o = 0; o < count; ++o) weights.set(o, input, static_cast<float>(input + o + 1));
}

TEST(SparseSlices, WriteWhatOthersRead) {
  using list = std::vector<uint32_t>;
  {                                                  // far from the beginning: an entry without weights leads there
    sparse_matrix weights(400, 16, VELTDataTypeFloat32);
    fill_column(weights, 300, 5);
    group_words group{encode_as(unit_float_slices, weights, 5)};
    EXPECT_EQ(group.shared, 2u);
    EXPECT_EQ(group.shared_width, 8);
    EXPECT_EQ(group.take(6, 8), (list{255, 255, 0, 45, 0, 255}));
  }
  {                                                  // too far from each other for one entry
    sparse_matrix weights(300, 32, VELTDataTypeFloat32);
    fill_column(weights, 0, 7), fill_column(weights, 299, 8);
    group_words group{encode_as(unit_float_slices, weights, 5)};
    const sparse_block& block = group.block;
    EXPECT_EQ(group.take(6, 8), (list{0, 255, 255, 255, 44, 255}));
    EXPECT_EQ(block.read<uint64_t>(24), block.bytes.size());
    EXPECT_EQ(block.read<uint64_t>(128), 0xfffffffff6543210u);
    EXPECT_EQ(block.read<uint64_t>(136), ~uint64_t{0});
  }
  {                                                  // many single weights take the others along
    sparse_matrix weights(400, 16, VELTDataTypeFloat32);
    for (size_t i = 0; i < 40; ++i) fill_column(weights, i, 1);
    for (size_t i = 40; i < 50; ++i) fill_column(weights, i, 5);
    fill_column(weights, 60, 16), fill_column(weights, 61, 15);
    const group_words group{encode_as(unit_float_slices_and_singles, weights, 5)};
    EXPECT_EQ(group.singles, 40u + 50 + 31);
    EXPECT_EQ(group.shared + group.whole, 0u);
  }
  {                                                  // all three forms
    sparse_matrix weights(1000, 32, VELTDataTypeFloat16);
    fill_column(weights, 3, 16), fill_column(weights, 10, 2), fill_column(weights, 20, 15),
        fill_column(weights, 620, 3);
    group_words group{encode_as(unit_half_slices, weights, 5)};
    EXPECT_EQ((list{group.whole, group.singles, group.shared}), (list{1, 2, 4}));
    EXPECT_EQ(group.take(2, group.whole_width), (list{0, 3}));
    EXPECT_EQ(group.take(3, group.single_width), (list{1, 10, 0}));
    const list shared = group.take(8, 8);
    EXPECT_EQ((list{shared[0], shared[2], shared[4], shared[6]}), (list{20, 255, 255, 90}));
  }
}

// Whole numbers, and few of them: nothing is rounded, whatever the order.
TEST(SparseSlices, GiveWhatDenseWeightsGive) {
  std::mt19937 random(4);
  for (const sparse_encoding* encoding : encodings)
    for (const auto& [inputs, outputs] : {std::pair<size_t, size_t>{300, 160}, {700, 96}, {1500, 64}, {2000, 224}})
      for (const size_t rows : {1, 70}) {
        const bool is_fp32 = encoding->order == sum_order::single_floats;
        sparse_matrix weights(inputs, outputs, is_fp32 ? VELTDataTypeFloat32 : VELTDataTypeFloat16, rows == 1);
        // Slices of any number of weights, now dense ones, now none for long.
        for (size_t i = 0; i < inputs; i += 1 + (random() % 40 == 0 ? random() % 600 : random() % 6))
          for (size_t o = 0; o < outputs; o += 32)
            for (size_t count = random() % 3 == 0 ? random() % 33 : random() % 4; count-- > 0;)
              weights.set(o + random() % 32, i, static_cast<float>(random() % 3 + 1));
        const sparse_block block = encode_as(*encoding, weights, 5);
        ASSERT_FALSE(block.bytes.empty()) << std::hex << encoding->id << std::dec << ' ' << inputs << ' ' << outputs;
        std::vector<float> x(inputs * rows), y(outputs * rows);
        for (float& value : x) value = static_cast<float>(random() % 3) - 1;
        ASSERT_EQ(sparse_fully_connected(rows_of(x, inputs), block.bytes, {}, rows_of(y, outputs), {}, true), 0);
        for (size_t r = 0; r < rows; ++r)
          for (size_t o = 0; o < outputs; ++o) {
            float sum = 0;
            for (size_t i = 0; i < inputs; ++i) sum += weights.get(o, i) * x[r * inputs + i];
            ASSERT_EQ(y[r * outputs + o], sum)
                << std::hex << encoding->id << std::dec << ' ' << inputs << ' ' << r << ' ' << o;
          }
      }
}

}  // namespace
}  // namespace velt
