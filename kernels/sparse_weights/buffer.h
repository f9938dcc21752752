// Reads and writes the buffers that contain encoded sparse weights. A buffer has no pointers. It consists of a header
// and sections, and the header contains the offsets of the sections. The first word of the header identifies the
// encoding, and another word is the size of the buffer in bytes.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

namespace velt {

// Byte offsets at which headers store the size of the buffer.
inline constexpr size_t fully_connected_size_offset = 4, convolution_size_offset = 8;

// Returns element i of an array that may have any alignment.
template <class T> T load_unaligned(const std::byte* data, size_t i = 0) {
  T value;
  std::memcpy(&value, data + i * sizeof value, sizeof value);
  return value;
}
// Returns weight i of an array of fp16 or fp32 weights. `weight_size` is 2 or 4 bytes, and selects the type.
inline float load_weight(const std::byte* weights, size_t i, size_t weight_size = sizeof(half)) {
  return weight_size == sizeof(half) ? to_float(load_unaligned<half>(weights, i)) : load_unaligned<float>(weights, i);
}
// Whether the weight must be stored. NaN is nonzero, too.
constexpr bool is_nonzero(float weight) { return !(weight == 0); }
constexpr bool is_nonzero(uint16_t half_bits) { return (half_bits & 0x7fff) != 0; }

// Returns a pointer to `size` bytes at `offset`, or null if these bytes aren't all inside the span.
inline const std::byte* checked_ptr(std::span<const std::byte> bytes, uint64_t offset, uint64_t size) {
  return offset <= bytes.size() && size <= bytes.size() - offset ? bytes.data() + offset : nullptr;
}

// Reads an untrusted buffer, and never accesses memory outside of `bytes`. If the size in the header is smaller than
// `header_size` or larger than `bytes`, the reader is empty, and its functions return 0 and null.
class buffer_reader {
 public:
  explicit buffer_reader(std::span<const std::byte> bytes, size_t header_size = 16,
                         size_t size_offset = fully_connected_size_offset);

  explicit operator bool() const { return !bytes_.empty(); }
  uint32_t encoding_id() const { return read_uint32(0); }
  size_t size() const { return bytes_.size(); }

  // Returns the value at `offset`, which needs no alignment. Returns 0 if the value isn't inside the buffer.
  template <class T> T read_field(uint64_t offset) const {
    const std::byte* const field = section_ptr(offset, sizeof(T));
    return field ? load_unaligned<T>(field) : T{};
  }
  uint32_t read_uint32(uint64_t offset) const { return read_field<uint32_t>(offset); }
  uint64_t read_uint64(uint64_t offset) const { return read_field<uint64_t>(offset); }

  // Returns a pointer to `size` bytes at `offset`, at any alignment, or null if these bytes aren't all inside the
  // buffer.
  const std::byte* section_ptr(uint64_t offset, uint64_t size) const { return checked_ptr(bytes_, offset, size); }
  // `section_from` returns the bytes from `offset` to the end of the buffer, and `section_between` those up to `end`.
  // Invalid offsets return an empty span.
  std::span<const std::byte> section_from(uint64_t offset) const { return section_between(offset, bytes_.size()); }
  std::span<const std::byte> section_between(uint64_t offset, uint64_t end) const {
    return offset <= end && end <= bytes_.size() ? bytes_.subspan(offset, end - offset) : std::span<const std::byte>{};
  }

 private:
  std::span<const std::byte> bytes_;
};

// Assembles a buffer from sections. The sections that are passed to `add_section` must stay valid until `write` copies
// them.
class buffer_writer {
 public:
  explicit buffer_writer(size_t header_size) : header_(header_size), size_(header_size) {}

  // Appends a section at the next multiple of `alignment`, which must be a power of two. Returns the offset of the
  // section. The order of the sections matters, because some readers take the start of the next section as the end of a
  // section.
  template <class T> uint64_t add_section(const std::vector<T>& section, size_t alignment = 1) {
    return add_section(std::as_bytes(std::span(section)), alignment);
  }
  uint64_t add_section(std::span<const std::byte> section, size_t alignment);
  // Appends padding up to the next multiple of `alignment`.
  void add_padding(size_t alignment);

  template <class T> void set_field(size_t offset, const T& value) {
    std::memcpy(&header_[offset], &value, sizeof value);
  }
  uint64_t size() const { return size_; }

  // Copies header and sections to `memory`, and clears the padding between them. If `memory` is null, allocates memory
  // with this alignment. Returns null, and logs `no_memory_message`, if the allocation fails. Also returns null if the
  // buffer has 4 GiB or more, since the header has only 32 bits for the size.
  void* write(void* memory, const filter_parameters* parameters, size_t alignment, const char* no_memory_message) const;

 private:
  struct placed_section { uint64_t offset; std::span<const std::byte> bytes; };
  std::vector<std::byte> header_;
  std::vector<placed_section> sections_;
  uint64_t size_;
};

// Packs integers into 32-bit words, from the lowest bit on. Each integer has up to 32 bits.
class bit_writer {
 public:
  void write_bits(uint32_t value, unsigned width) {
    pending_ |= uint64_t{value} << pending_bits_;
    pending_bits_ += width;
    if (pending_bits_ < 32) return;
    words_.push_back(static_cast<uint32_t>(pending_));
    pending_ >>= 32;
    pending_bits_ -= 32;
  }
  // Returns the packed integers as 32-bit words. The last word is padded with zero bits.
  const std::vector<uint32_t>& finish() {
    if (pending_bits_ > 0) words_.push_back(static_cast<uint32_t>(pending_));
    pending_ = 0;
    pending_bits_ = 0;
    return words_;
  }

 private:
  std::vector<uint32_t> words_;
  uint64_t pending_ = 0;
  unsigned pending_bits_ = 0;                        // number of bits in `pending_`; below 32 between calls
};

// Reads integers that `bit_writer` has packed. Integers have up to 32 bits. Returns 0 after the end of the data.
class bit_reader {
 public:
  explicit bit_reader(std::span<const std::byte> bytes, uint64_t first_bit = 0) : bytes_(bytes), position_(first_bit) {}
  uint64_t position() const { return position_; }

  uint32_t read_bits(unsigned width) {
    const auto value = static_cast<uint32_t>(peek_bits() & ((uint64_t{1} << width) - 1));
    position_ += width;
    return value;
  }

  // Reads an integer of `width` bits for each element of `values`, and stores the prefix sums of these integers: 2, 5
  // and 6 for the integers 2, 3 and 1. `position_` is the index of the next bit. `peek_bits` returns a word that begins
  // with this bit, and in which at least `min_peeked_bits` bits are valid.
  void read_delta_coded_values(std::span<uint32_t> values, unsigned width) {
    const size_t deltas_per_load = width == 0 ? values.size() : min_peeked_bits / width;
    const uint64_t mask = (uint64_t{1} << width) - 1;
    uint32_t sum = 0;
    size_t i = 0;
    while (i < values.size()) {
      const size_t end = std::min(i + deltas_per_load, values.size());
      uint64_t loaded_deltas = peek_bits();
      position_ += (end - i) * width;
      for (; i < end; ++i) {
        sum += static_cast<uint32_t>(loaded_deltas & mask);
        values[i] = sum;
        loaded_deltas >>= width;
      }
    }
  }

  // Skips integers of `width` bits until their sum equals `sum`, and returns how many integers were skipped. Returns
  // nullopt if they exceed `sum`, or don't reach it within `max_count` integers.
  std::optional<size_t> skip_until_sum(uint64_t sum, unsigned width, size_t max_count);

 private:
  static constexpr size_t min_peeked_bits = 57;

  // Returns the next bits without skipping them. At least `min_peeked_bits` of them are valid.
  uint64_t peek_bits() const {
    const size_t first_byte = position_ / 8;
    const size_t remaining_bytes = first_byte < bytes_.size() ? bytes_.size() - first_byte : 0;
    uint64_t bits = 0;
    if (remaining_bytes >= sizeof bits) std::memcpy(&bits, bytes_.data() + first_byte, sizeof bits);
    else if (remaining_bytes > 0) std::memcpy(&bits, bytes_.data() + first_byte, remaining_bytes);
    return bits >> position_ % 8;
  }

  size_t skip_words_below_sum(uint64_t& remaining_sum, unsigned width, size_t max_count);

  std::span<const std::byte> bytes_;
  uint64_t position_;
};

}  // namespace velt
