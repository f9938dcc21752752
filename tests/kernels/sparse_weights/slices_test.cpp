// Encodings for matrix accelerators and for many rows. Weights are encoded on other machines, but this library computes
// the layers, too.
#include "tests/kernels/sparse_weights/weights.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

using namespace test;

const sparse_encoding* const encodings[] = {&vxa2_streams, &vxa_fp16_slices, &vxa_fp32_slices,
                                            &vxa_fp32_slices_and_singles};

// Two single weights show the layout. A step has 256 bytes of weights and 64 bytes of 4-bit codes
// for 128 outputs. Input 20 = 16 + 4 of output 0 is in the second step with code 4. Input 3 of
// output 1 is in the first step, with its code in the upper half of byte 640.
TEST(SparseStreams, WriteWhatOthersRead) {
  sparse_matrix weights(128, 128, VELTDataTypeFloat16);
  weights.set(0, 20, 1), weights.set(1, 3, 2);
  const encoded_matrix encoded = encode_as(vxa2_streams, weights);
  ASSERT_EQ(encoded.bytes.size(), 16388u);
  const uint32_t header[] = {0xEDA2A0FD, 16388, 128, 0, 640, 0, 16384, 0};
  for (size_t i = 0; i < std::size(header); ++i) EXPECT_EQ(encoded.read<uint32_t>(4 * i), header[i]) << i;
  // From the lowest byte on, these are 0, 1, 8 and 8. Inputs 3 and 20 are in groups 0 and 1 of 8
  // groups of 16 inputs.
  EXPECT_EQ(encoded.read<uint32_t>(16384), 0x08080100u);
  EXPECT_EQ(encoded.read<uint16_t>(128 + 2), to_half(2).bits);
  EXPECT_EQ(encoded.read<uint16_t>(128 + 256), to_half(1).bits);
  EXPECT_EQ(encoded.read<uint8_t>(640), 0x30);
  EXPECT_EQ(encoded.read<uint8_t>(640 + 64), 0x04);

  // Both streams skip groups without weights, and one of them ends while it does.
  sparse_matrix shifted(64, 512, VELTDataTypeFloat16);
  for (size_t o = 0; o < 512; ++o) shifted.set(o, 32 + o % 16, 1);
  // All weights are in inputs 32 to 47, which are group 2 of 4. The bytes are 2 for that group and
  // 4 for the end.
  EXPECT_EQ(encode_as(vxa2_streams, shifted).read<uint16_t>(16384), 0x0402);
}

// Encoded weights, the header of their first group, and the bit fields that follow all headers.
struct group_record {
  // Only this member is passed in. The others read from it in the order of their declaration, so
  // it must stay the first, and record_offset must stay before the counts and widths.
  const encoded_matrix encoded;
  const uint64_t record_offset = encoded.read<uint64_t>(8);
  const uint32_t single_count = encoded.read<uint32_t>(record_offset),
                 shared_count = encoded.read<uint32_t>(record_offset + 4),
                 dense_count = encoded.read<uint32_t>(record_offset + 8);
  const unsigned single_bits = encoded.read<uint8_t>(record_offset + 12),
                 shared_bits = encoded.read<uint8_t>(record_offset + 13),
                 dense_bits = encoded.read<uint8_t>(record_offset + 14);
  bit_reader entries{std::span(encoded.bytes).subspan(encoded.read<uint64_t>(16))};

  // Consumes bits, so callers must take the entries in the order in which they are stored: those
  // of dense slices, then of single weights, then of shared slices.
  std::vector<uint32_t> take(size_t count, unsigned width) {
    std::vector<uint32_t> result;
    while (count-- > 0) result.push_back(entries.read_bits(width));
    return result;
  }
};

void fill_column(sparse_matrix& weights, size_t input, size_t count) {
  for (size_t o = 0; o < count; ++o) weights.set(o, input, static_cast<float>(input + o + 1));
}

TEST(SparseSlices, WriteWhatOthersRead) {
  using list = std::vector<uint32_t>;
  {                                                  // too far from the first input: takes an entry without weights
    sparse_matrix weights(400, 16, VELTDataTypeFloat32);
    fill_column(weights, 300, 5);
    group_record group{encode_as(vxa_fp32_slices, weights, 5)};
    EXPECT_EQ(group.shared_count, 2u);
    EXPECT_EQ(group.shared_bits, 8);
    // An advance has 8 bits, so input 300 takes two entries: 255 + 45.
    EXPECT_EQ(group.take(6, 8), (list{255, 255, 0, 45, 0, 255}));
  }
  {                                                  // too far from each other for the next entry
    sparse_matrix weights(300, 32, VELTDataTypeFloat32);
    fill_column(weights, 0, 7), fill_column(weights, 299, 8);
    group_record group{encode_as(vxa_fp32_slices, weights, 5)};
    const encoded_matrix& encoded = group.encoded;
    // The distance between the two columns is split, too: 255 + 44 = 299.
    EXPECT_EQ(group.take(6, 8), (list{0, 255, 255, 255, 44, 255}));
    EXPECT_EQ(encoded.read<uint64_t>(24), encoded.bytes.size());
    // Each 4 bits name an output, lowest first: 0 to 6 for the 7 weights of input 0. Unused ones
    // are 15.
    EXPECT_EQ(encoded.read<uint64_t>(128), 0xfffffffff6543210u);
    EXPECT_EQ(encoded.read<uint64_t>(136), ~uint64_t{0});
  }
  {                                                  // many single weights: all slices are stored as single weights
    sparse_matrix weights(400, 16, VELTDataTypeFloat32);
    for (size_t i = 0; i < 40; ++i) fill_column(weights, i, 1);
    for (size_t i = 40; i < 50; ++i) fill_column(weights, i, 5);
    fill_column(weights, 60, 16), fill_column(weights, 61, 15);
    const group_record group{encode_as(vxa_fp32_slices_and_singles, weights, 5)};
    // These are 40 columns with one weight, 10 columns with 5, and 16 + 15 weights from the last
    // two.
    EXPECT_EQ(group.single_count, 40u + 50 + 31);
    EXPECT_EQ(group.shared_count + group.dense_count, 0u);
  }
  {                                                  // single, shared and dense slices
    sparse_matrix weights(1000, 32, VELTDataTypeFloat16);
    fill_column(weights, 3, 16), fill_column(weights, 10, 2), fill_column(weights, 20, 15),
        fill_column(weights, 620, 3);
    group_record group{encode_as(vxa_fp16_slices, weights, 5)};
    // The column of 16 weights is a dense slice, the 2 weights of input 10 are stored singly, and
    // the columns of 15 and 3 are shared. The shared count is 4 because input 620 is 600 behind
    // input 20, which takes two more entries.
    EXPECT_EQ((list{group.dense_count, group.single_count, group.shared_count}), (list{1, 2, 4}));
    EXPECT_EQ(group.take(2, group.dense_bits), (list{0, 3}));
    EXPECT_EQ(group.take(3, group.single_bits), (list{1, 10, 0}));
    const list shared_entries = group.take(8, 8);
    // Every second field is an advance: 20 + 255 + 255 + 90 = 620.
    EXPECT_EQ((list{shared_entries[0], shared_entries[2], shared_entries[4], shared_entries[6]}),
              (list{20, 255, 255, 90}));
  }
}

// Sums of a few small integers are exact in any order.
TEST(SparseSlices, GiveWhatDenseWeightsGive) {
  std::mt19937 random(4);
  for (const sparse_encoding* encoding : encodings)
    for (const auto& [inputs, outputs] : {std::pair<size_t, size_t>{300, 160}, {700, 96}, {1500, 64}, {2000, 224}})
      for (const size_t rows : {1, 70}) {
        const bool is_fp32 = encoding->accumulation == accumulation_mode::fp32;
        // Draws may repeat an output and overwrite its weight, so a slice can get fewer weights
        // than were drawn. The expected sums read the matrix itself and are not affected.
        sparse_matrix weights(inputs, outputs, is_fp32 ? VELTDataTypeFloat32 : VELTDataTypeFloat16, rows == 1);
        // Slices have 0 to 32 weights. Their inputs are adjacent or far apart.
        for (size_t i = 0; i < inputs; i += 1 + (random() % 40 == 0 ? random() % 600 : random() % 6))
          for (size_t o = 0; o < outputs; o += 32)
            for (size_t count = random() % 3 == 0 ? random() % 33 : random() % 4; count-- > 0;)
              weights.set(o + random() % 32, i, static_cast<float>(random() % 3 + 1));
        const encoded_matrix encoded = encode_as(*encoding, weights, 5);
        ASSERT_FALSE(encoded.bytes.empty()) << std::hex << encoding->id << std::dec << ' ' << inputs << ' ' << outputs;
        std::vector<float> x(inputs * rows), y(outputs * rows);
        // Inputs of -1, 0 or 1 and weights of at most 3 help to keep the sums within 2048, up to
        // which fp16 represents every integer.
        for (float& value : x) value = static_cast<float>(random() % 3) - 1;
        ASSERT_EQ(sparse_fully_connected(matrix_of(x, inputs), encoded.bytes, {}, matrix_of(y, outputs), {}, true), 0);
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
