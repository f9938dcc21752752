#include "kernels/sparse_weights/buffer.h"

#include "foundation/checked.h"
#include "foundation/message.h"

#include <limits>

namespace velt {
namespace {

// Adds up many small integers with few operations. The integers of a 64-bit word are added in pairs, until each partial
// sum has at least 16 bits: with 4-bit integers, 14 of them become 7 sums of 8 bits, and then 4 sums of 16 bits. These
// partial sums can be accumulated over several words.
class packed_integers {
 public:
  static constexpr uint64_t max_words = 128;         // the 16-bit partial sums of more words could overflow

  // `width` is the number of bits of each integer, from 1 to 8. `max_bits` is the number of bits that can be used in a
  // word.
  packed_integers(unsigned width, size_t max_bits) : count_per_word_(max_bits / width), width_(width) {
    for (; partial_sum_width_ < 16; partial_sum_width_ *= 2) {
      uint64_t mask = 0;
      for (unsigned bit = 0; bit < 64; bit += 2 * partial_sum_width_) mask |= low_bits(partial_sum_width_) << bit;
      even_masks_[pair_addition_count_] = mask;
      ++pair_addition_count_;
    }
  }

  size_t count_per_word() const { return count_per_word_; }
  uint64_t max_word_sum() const { return count_per_word_ * low_bits(width_); }

  // Returns the partial sums of a word.
  uint64_t add_pairs(uint64_t word) const {
    uint64_t sums = word & low_bits(static_cast<unsigned>(count_per_word_) * width_);
    for (unsigned k = 0; k < pair_addition_count_; ++k) {
      const uint64_t even_sums = sums & even_masks_[k], odd_sums = sums >> (width_ << k) & even_masks_[k];
      sums = even_sums + odd_sums;
    }
    return sums;
  }
  // Returns the total of all partial sums in a word.
  uint64_t add_partial_sums(uint64_t sums) const {
    uint64_t total = 0;
    for (unsigned bit = 0; bit < 64; bit += partial_sum_width_) total += sums >> bit & low_bits(partial_sum_width_);
    return total;
  }

 private:
  static constexpr uint64_t low_bits(unsigned count) { return (uint64_t{1} << count) - 1; }

  const size_t count_per_word_;
  const unsigned width_;
  unsigned partial_sum_width_ = width_, pair_addition_count_ = 0;
  uint64_t even_masks_[4] = {};                      // even_masks_[k] selects every other partial sum of 2^k integers
};

}  // namespace

buffer_reader::buffer_reader(std::span<const std::byte> bytes, size_t header_size, size_t size_offset) {
  if (bytes.size() < header_size || header_size < size_offset + sizeof(uint32_t)) return;
  const auto size = load_unaligned<uint32_t>(bytes.data() + size_offset);
  if (size >= header_size && size <= bytes.size()) bytes_ = bytes.first(size);
}

// Skips packed integers of `width` bits as long as their sum is certainly below `remaining_sum`, which is then reduced
// by this sum. Returns how many integers were skipped, which are at most `max_count`.
//
// Skips whole words, which have as many integers as fit into the 57 bits that `peek_bits` returns at least. With 4-bit
// integers, these are 14, whose sum is at most 14 * 15 = 210. So if the remaining sum is 1000, four words can be
// skipped at once, whatever they contain.
size_t bit_reader::skip_words_below_sum(uint64_t& remaining_sum, unsigned width, size_t max_count) {
  const packed_integers integers(width, min_peeked_bits);
  size_t count = 0;
  while (remaining_sum > 0) {
    // The number of words whose sum is certainly too small, limited by `max_count` and the size of the partial sums.
    const uint64_t word_count =
        std::min({(remaining_sum - 1) / integers.max_word_sum(), (max_count - count) / integers.count_per_word(),
                  packed_integers::max_words});
    if (word_count == 0) break;
    // `add_pairs` adds up the integers of a word to several sums side by side, each with 16 bits or more.
    uint64_t partial_sums = 0;
    for (uint64_t i = 0; i < word_count; ++i) {
      partial_sums += integers.add_pairs(peek_bits());
      position_ += integers.count_per_word() * width;  // in bits
    }
    remaining_sum -= integers.add_partial_sums(partial_sums);
    count += word_count * integers.count_per_word();
  }
  return count;
}

// Skips packed integers of `width` bits until their sum equals `sum`, and returns how many integers were skipped.
// Returns nullopt if they exceed `sum`, or don't reach it within `max_count` integers. Small integers are first skipped
// many at a time, as long as they can't reach the sum.
std::optional<size_t> bit_reader::skip_until_sum(uint64_t sum, unsigned width, size_t max_count) {
  uint64_t remaining_sum = sum;
  size_t count = 0;
  const bool has_small_integers = width > 0 && width <= 8;
  if (has_small_integers) count = skip_words_below_sum(remaining_sum, width, max_count);
  while (remaining_sum > 0) {
    if (count == max_count) return std::nullopt;
    const uint32_t value = read_bits(width);
    if (value > remaining_sum) return std::nullopt;
    remaining_sum -= value;
    ++count;
  }
  return count;
}

uint64_t buffer_writer::add_section(std::span<const std::byte> section, size_t alignment) {
  add_padding(alignment);
  sections_.push_back({size_, section});
  size_ += section.size();
  return sections_.back().offset;
}

void buffer_writer::add_padding(size_t alignment) { size_ = align_up<uint64_t>(size_, alignment); }

// Copies the header and all sections to `memory`, or to new memory if `memory` is null. Sections have gaps between them
// because of their alignment, which are filled with zeros. Returns null after an error.
void* buffer_writer::write(void* memory, const filter_parameters* parameters, size_t alignment,
                           const char* no_memory_message) const {
  if (size_ > std::numeric_limits<uint32_t>::max()) return nullptr;  // the header has 32 bits for the size
  if (!memory) memory = filter_alloc_aligned(parameters, alignment, size_);
  if (!memory) return report_failure<nullptr>(no_memory_message);

  std::byte* const buffer = static_cast<std::byte*>(memory);
  std::memcpy(buffer, header_.data(), header_.size());
  uint64_t written_end = header_.size();
  for (const auto& [offset, bytes] : sections_) {
    std::memset(buffer + written_end, 0, offset - written_end);
    if (!bytes.empty()) std::memcpy(buffer + offset, bytes.data(), bytes.size());
    written_end = offset + bytes.size();
  }
  std::memset(buffer + written_end, 0, size_ - written_end);
  return memory;
}

}  // namespace velt
