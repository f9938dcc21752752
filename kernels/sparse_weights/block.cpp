/*
 * Checks, scans and assembles blocks of sparse weights. A reader compares the total stated in the
 * header with the bytes at hand once, and then confines its accesses to that total. For writing,
 * sections first get offsets while only spans of them are kept; `write` then copies everything in
 * one pass. So header fields, such as these offsets, must be set before `write`.
 */
#include "kernels/sparse_weights/block.h"

#include "foundation/checked.h"
#include "foundation/message.h"

#include <limits>

namespace velt {

block_reader::block_reader(std::span<const std::byte> bytes, size_t header, size_t total_at) {
  if (bytes.size() < header || header < total_at + sizeof(uint32_t)) return;
  const auto total = value_at<uint32_t>(bytes.data() + total_at);
  // Bytes behind the total are cut off, so later bounds checks use the block's own size.
  if (total >= header && total <= bytes.size()) bytes_ = bytes.first(total);
}

std::optional<size_t> bit_reader::pass(uint64_t sum, unsigned width, size_t most) {
  size_t count = 0;
  if (width > 0 && width <= 8) {
    // Many numbers at once: neighbours are added until each sum has 16 bits or more, then these from group to group.
    const size_t together = 57 / width;
    const uint64_t used = ~uint64_t{0} >> (64 - together * width), largest = together * ((1u << width) - 1);
    uint64_t every_other[4];                         // masks of sums that are two, four, ... numbers apart
    unsigned bits = width, steps = 0;
    for (; bits < 16; bits *= 2) {
      uint64_t& mask = every_other[steps++] = 0;
      for (unsigned at = 0; at < 64; at += 2 * bits) mask |= ((uint64_t{1} << bits) - 1) << at;
    }
    constexpr uint64_t most_groups = 128;            // that 16 bits have room for
    // At least 1 of the sum is left over, so the number that completes it is found one by one
    // below, and the count is exact. With width 8, a group has 7 numbers of at most 1785 in total:
    // a sum of 1785 allows no group, 1786 allows one.
    while (const uint64_t groups = std::min({(sum - (sum > 0)) / largest, (most - count) / together, most_groups})) {
      uint64_t sums = 0;
      for (uint64_t i = 0; i < groups; ++i, position_ += together * width) {
        uint64_t some = ahead() & used;
        // Width 8 needs one step: pairs add up to at most 510, and 128 groups to 65280, which fits
        // into 16 bits.
        for (unsigned k = 0; k < steps; ++k) some = (some & every_other[k]) + (some >> (width << k) & every_other[k]);
        sums += some;
      }
      count += groups * together;
      for (unsigned at = 0; at < 64; at += bits) sum -= sums >> at & ((uint64_t{1} << bits) - 1);
    }
  }
  // Zeros after the end of the words, or a width of 0, can't reduce the sum, so `most` ends the
  // loop.
  while (sum > 0) {
    if (count++ == most) return std::nullopt;
    const uint32_t next = take(width);
    if (next > sum) return std::nullopt;
    sum -= next;
  }
  return count;
}

uint64_t block_sections::add(std::span<const std::byte> section, size_t alignment) {
  pad(alignment);
  sections_.push_back({size_, section});
  size_ += section.size();
  return sections_.back().offset;
}

void block_sections::pad(size_t alignment) { size_ = align_up<uint64_t>(size_, alignment); }

void* block_sections::write(void* memory, const filter_parameters* parameters, size_t alignment,
                            const char* no_memory) const {
  if (size_ > std::numeric_limits<uint32_t>::max()) return nullptr;
  if (!memory) memory = filter_alloc_aligned(parameters, alignment, size_);
  if (!memory) return refuse<nullptr>(no_memory);

  std::byte* const block = static_cast<std::byte*>(memory);
  std::memcpy(block, header_.data(), header_.size());
  uint64_t end = header_.size();
  for (const auto& [offset, bytes] : sections_) {
    // Offsets never decrease, so this clears just the alignment gap before the section.
    std::memset(block + end, 0, offset - end);
    if (!bytes.empty()) std::memcpy(block + offset, bytes.data(), bytes.size());
    end = offset + bytes.size();
  }
  std::memset(block + end, 0, size_ - end);
  return memory;
}

}  // namespace velt
