// Blocks of sparse weights: one piece of memory with a header and some sections, and no pointers. Its first word names
// the encoding; another word holds the size of the whole block.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

namespace velt {

// The place of the total size in the header.
inline constexpr size_t fully_connected_total = 4, convolution_total = 8;

// Value i of some that may lie at any alignment.
template <class T> T value_at(const std::byte* from, size_t i = 0) {
  T value;
  std::memcpy(&value, from + i * sizeof value, sizeof value);
  return value;
}
// Weight i among halves or floats, which their size tells.
inline float weight_at(const std::byte* weights, size_t i, size_t bytes = sizeof(half)) {
  return bytes == sizeof(half) ? to_float(value_at<half>(weights, i)) : value_at<float>(weights, i);
}
// Weights that a block keeps.
constexpr bool is_nonzero(float weight) { return !(weight == 0); }
constexpr bool is_nonzero(uint16_t half_bits) { return (half_bits & 0x7fff) != 0; }

// The `size` bytes from `offset` on; null where there are fewer.
inline const std::byte* bytes_at(std::span<const std::byte> all, uint64_t offset, uint64_t size) {
  return offset <= all.size() && size <= all.size() - offset ? all.data() + offset : nullptr;
}

// Reads a block that may come from a stranger: nothing outside of `bytes` is ever read. A block is sound when its total
// is at least `header` bytes and fits into `bytes`; otherwise it is empty, and all answers are 0 and null.
class block_reader {
 public:
  explicit block_reader(std::span<const std::byte> bytes, size_t header = 16, size_t total_at = fully_connected_total);

  explicit operator bool() const { return !bytes_.empty(); }
  uint32_t id() const { return word(0); }
  size_t size() const { return bytes_.size(); }

  // A field of the header or a section, read at any alignment; 0 outside of the block.
  template <class T> T read(uint64_t offset) const {
    const std::byte* const from = section(offset, sizeof(T));
    return from ? value_at<T>(from) : T{};
  }
  uint32_t word(uint64_t offset) const { return read<uint32_t>(offset); }
  uint64_t long_word(uint64_t offset) const { return read<uint64_t>(offset); }

  // The `size` bytes from `offset` on, at any alignment; null when the block ends before.
  const std::byte* section(uint64_t offset, uint64_t size) const { return bytes_at(bytes_, offset, size); }
  // From `offset` to the end of the block, or up to `end`; empty when these are no places of the block.
  std::span<const std::byte> section_from(uint64_t offset) const { return section_between(offset, bytes_.size()); }
  std::span<const std::byte> section_between(uint64_t offset, uint64_t end) const {
    return offset <= end && end <= bytes_.size() ? bytes_.subspan(offset, end - offset) : std::span<const std::byte>{};
  }

 private:
  std::span<const std::byte> bytes_;
};

// Puts a block together. Its sections stay where an encoder has written them until `write`.
class block_sections {
 public:
  explicit block_sections(size_t header) : header_(header), size_(header) {}

  // A section behind the others, at the next multiple of `alignment`, a power of two. Answers its offset.
  template <class T> uint64_t add(const std::vector<T>& section, size_t alignment = 1) {
    return add(std::as_bytes(std::span(section)), alignment);
  }
  uint64_t add(std::span<const std::byte> section, size_t alignment);
  // Bytes at the end that belong to no section.
  void pad(size_t alignment);

  template <class T> void set(size_t offset, const T& value) { std::memcpy(&header_[offset], &value, sizeof value); }
  uint64_t size() const { return size_; }

  // Writes the block into `memory`, or into new memory, aligned to `alignment`. All that is no section is zero. Null,
  // with `no_memory` as a message, where there is none; and for 4 GiB and more, which no header can tell.
  void* write(void* memory, const filter_parameters* parameters, size_t alignment, const char* no_memory) const;

 private:
  struct placed { uint64_t offset; std::span<const std::byte> bytes; };
  std::vector<std::byte> header_;
  std::vector<placed> sections_;
  uint64_t size_;
};

// Numbers of any width up to 32 bits, lowest bits first in words of 32 bits.
class bit_writer {
 public:
  void put(uint32_t value, unsigned width) {
    pending_ |= uint64_t{value} << count_;
    count_ += width;
    if (count_ < 32) return;
    words_.push_back(static_cast<uint32_t>(pending_));
    pending_ >>= 32;
    count_ -= 32;
  }
  // All words, the last one filled up with zeros.
  const std::vector<uint32_t>& finish() {
    if (count_ > 0) words_.push_back(static_cast<uint32_t>(pending_));
    pending_ = count_ = 0;
    return words_;
  }

 private:
  std::vector<uint32_t> words_;
  uint64_t pending_ = 0;
  unsigned count_ = 0;                               // of pending bits, below 32 between calls
};

// Reads what bit_writer has written; zeros after the end. Widths are at most 32.
class bit_reader {
 public:
  explicit bit_reader(std::span<const std::byte> words, uint64_t first_bit = 0) : words_(words), position_(first_bit) {}
  uint64_t position() const { return position_; }

  uint32_t take(unsigned width) {
    const auto value = static_cast<uint32_t>(ahead() & ((uint64_t{1} << width) - 1));
    position_ += width;
    return value;
  }

  // The next numbers, each added to those before.
  void take_sums(std::span<uint32_t> to, unsigned width) {
    const size_t together = width == 0 ? to.size() : 57 / width;
    const uint64_t mask = (uint64_t{1} << width) - 1;
    uint32_t sum = 0;
    for (size_t i = 0; i < to.size();) {
      uint64_t bits = ahead();
      const size_t end = std::min(i + together, to.size());
      position_ += (end - i) * width;
      for (; i < end; ++i, bits >>= width) to[i] = sum += static_cast<uint32_t>(bits & mask);
    }
  }

  // Passes over numbers until they add up to `sum`, and answers how many there were. Nothing when they miss it, or
  // don't reach it with `most` of them.
  std::optional<size_t> pass(uint64_t sum, unsigned width, size_t most);

 private:
  // At least the next 57 bits.
  uint64_t ahead() const {
    const size_t first = position_ / 8, rest = first < words_.size() ? words_.size() - first : 0;
    uint64_t bits = 0;
    if (rest >= sizeof bits) std::memcpy(&bits, words_.data() + first, sizeof bits);
    else if (rest > 0) std::memcpy(&bits, words_.data() + first, rest);
    return bits >> position_ % 8;
  }

  std::span<const std::byte> words_;
  uint64_t position_;
};

}  // namespace velt
