#include "kernels/sparse_weights/block.h"

#include <gtest/gtest.h>

#include <memory>

namespace velt {
namespace {

TEST(SparseBlock, HoldsItsSectionsAndNothingElse) {
  const std::vector<uint8_t> codes = {1, 2, 3};
  const std::vector<float> values = {1.5f, -2};
  block_sections sections(16);
  const uint64_t codes_at = sections.add(codes), values_at = sections.add(values, 16);
  sections.set<uint32_t>(0, 7);
  sections.set<uint32_t>(4, static_cast<uint32_t>(sections.size()));
  sections.set<uint64_t>(8, values_at);
  const std::unique_ptr<void, void (*)(void*)> memory(sections.write(nullptr, nullptr, 64, ""), std::free);
  const std::span<const std::byte> bytes(static_cast<const std::byte*>(memory.get()), 40);

  const block_reader block(bytes, 16);
  ASSERT_TRUE(block);
  EXPECT_EQ(block.id(), 7u);
  EXPECT_EQ(codes_at, 16u);
  EXPECT_EQ(block.long_word(8), 32u);
  EXPECT_EQ(block.read<float>(36), -2);
  EXPECT_EQ(block.word(19), 0u);                     // between the sections
  EXPECT_TRUE(block.section(32, 8));
  EXPECT_FALSE(block.section(32, 9));
  EXPECT_FALSE(block.section(41, ~uint64_t{0}));
  EXPECT_EQ(block.word(38), 0u);                     // reaches past the end
  EXPECT_TRUE(block.section_between(32, 31).empty());

  EXPECT_FALSE(block_reader(bytes.first(39), 16));   // cut off
  EXPECT_FALSE(block_reader(bytes, 44));             // smaller than a header
}

TEST(SparseBlock, PacksNumbersOfAnyWidth) {
  bit_writer few;
  for (const uint32_t value : {0, 2, 8}) few.put(value, 4);
  EXPECT_EQ(few.finish(), std::vector<uint32_t>{0x820});

  bit_writer writer;
  for (uint32_t i = 0; i <= 32; ++i) writer.put(i == 0 ? 0 : ~0u >> (32 - i), i), writer.put(0, 1);
  const std::vector<uint32_t> words = writer.finish();
  bit_reader reader(std::as_bytes(std::span(words)));
  for (uint32_t i = 0; i <= 32; ++i) {
    EXPECT_EQ(reader.take(i), i == 0 ? 0 : ~0u >> (32 - i));
    EXPECT_EQ(reader.take(1), 0u);
  }
  EXPECT_EQ(reader.take(32), 0u);
  EXPECT_EQ(reader.take(32), 0u);
}

}  // namespace
}  // namespace velt
