/*
 * Writes a small buffer and a run of packed bits, then reads both back, including at and past
 * their ends, where reads must give zero, null or an empty range.
 */
#include "kernels/sparse_weights/buffer.h"

#include <gtest/gtest.h>

#include <memory>

namespace velt {
namespace {

TEST(SparseBlock, HoldsItsSectionsAndNothingElse) {
  const std::vector<uint8_t> codes = {1, 2, 3};
  const std::vector<float> values = {1.5f, -2};
  buffer_writer sections(16);
  const uint64_t codes_offset = sections.add_section(codes), values_offset = sections.add_section(values, 16);
  sections.set_field<uint32_t>(0, 7);
  // The reader compares this size with the bytes it gets, so it is set after the last section was
  // added: 16 + 3 bytes of codes, padded to 32, + 8 bytes of floats = 40.
  sections.set_field<uint32_t>(4, static_cast<uint32_t>(sections.size()));
  sections.set_field<uint64_t>(8, values_offset);
  const std::unique_ptr<void, void (*)(void*)> memory(sections.write(nullptr, nullptr, 64, ""), std::free);
  const std::span<const std::byte> bytes(static_cast<const std::byte*>(memory.get()), 40);

  const buffer_reader reader(bytes, 16);
  ASSERT_TRUE(reader);
  EXPECT_EQ(reader.encoding_id(), 7u);
  EXPECT_EQ(codes_offset, 16u);
  EXPECT_EQ(reader.read_uint64(8), 32u);
  EXPECT_EQ(reader.read_field<float>(36), -2);
  EXPECT_EQ(reader.read_uint32(19), 0u);                    // padding between sections
  EXPECT_TRUE(reader.section_ptr(32, 8));
  EXPECT_FALSE(reader.section_ptr(32, 9));
  // Offset and size wrap around to a sum of 40, so a check of the plain sum would accept them.
  EXPECT_FALSE(reader.section_ptr(41, ~uint64_t{0}));
  EXPECT_EQ(reader.read_uint32(38), 0u);                    // extends past the end
  EXPECT_TRUE(reader.section_between(32, 31).empty());

  EXPECT_FALSE(buffer_reader(bytes.first(39), 16));   // truncated
  EXPECT_FALSE(buffer_reader(bytes, 44));            // smaller than a header
}

TEST(SparseBlock, PacksNumbersOfAnyWidth) {
  bit_writer nibble_writer;
  for (const uint32_t value : {0, 2, 8}) nibble_writer.write_bits(value, 4);
  EXPECT_EQ(nibble_writer.finish(), std::vector<uint32_t>{0x820});

  bit_writer writer;
  // A shift by 32 is undefined, hence the special case for width 0. The zero bit after each run of
  // ones reveals a read that takes too many or too few bits.
  for (uint32_t i = 0; i <= 32; ++i) writer.write_bits(i == 0 ? 0 : ~0u >> (32 - i), i), writer.write_bits(0, 1);
  const std::vector<uint32_t> words = writer.finish();
  bit_reader reader(std::as_bytes(std::span(words)));
  for (uint32_t i = 0; i <= 32; ++i) {
    EXPECT_EQ(reader.read_bits(i), i == 0 ? 0 : ~0u >> (32 - i));
    EXPECT_EQ(reader.read_bits(1), 0u);
  }
  // 561 bits were written into 18 words, so 15 padding bits are left. This read runs over the end,
  // and the next one starts behind it.
  EXPECT_EQ(reader.read_bits(32), 0u);
  EXPECT_EQ(reader.read_bits(32), 0u);
}

}  // namespace
}  // namespace velt
