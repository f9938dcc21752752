#include "kernels/sparse_weights/buffer.h"

#include "foundation/checked.h"
#include "foundation/message.h"

#include <limits>

namespace velt {

buffer_reader::buffer_reader(std::span<const std::byte> bytes, size_t header_size, size_t size_offset) {
  if (bytes.size() < header_size || header_size < size_offset + sizeof(uint32_t)) return;
  const auto size = load_unaligned<uint32_t>(bytes.data() + size_offset);
  if (size >= header_size && size <= bytes.size()) bytes_ = bytes.first(size);
}

std::optional<size_t> bit_reader::skip_until_sum(uint64_t remaining_sum, unsigned width, size_t max_count) {
  size_t count = 0;
  if (width > 0 && width <= 8) {
    // Sums many values with few operations. Adjacent values in a 64-bit word are added in pairs, until each partial sum
    // has at least 16 bits. These partial sums are accumulated over several words.
    const size_t values_per_load = 57 / width;
    const uint64_t value_bits = ~uint64_t{0} >> (64 - values_per_load * width),
                   max_load_sum = values_per_load * ((1u << width) - 1);
    uint64_t even_masks[4];                          // even_masks[k] selects every other partial sum of 2^k values
    unsigned sum_width = width, pair_addition_count = 0;
    for (; sum_width < 16; sum_width *= 2) {
      uint64_t& mask = even_masks[pair_addition_count++] = 0;
      for (unsigned bit = 0; bit < 64; bit += 2 * sum_width) mask |= ((uint64_t{1} << sum_width) - 1) << bit;
    }
    constexpr uint64_t max_loads = 128;              // The 16-bit partial sums of more words could overflow.
    while (const uint64_t load_count = std::min({(remaining_sum - (remaining_sum > 0)) / max_load_sum,
                                                 (max_count - count) / values_per_load, max_loads})) {
      uint64_t packed_sums = 0;
      for (uint64_t i = 0; i < load_count; ++i, position_ += values_per_load * width) {
        uint64_t loaded_values = peek_bits() & value_bits;
        for (unsigned k = 0; k < pair_addition_count; ++k)
          loaded_values = (loaded_values & even_masks[k]) + (loaded_values >> (width << k) & even_masks[k]);
        packed_sums += loaded_values;
      }
      count += load_count * values_per_load;
      for (unsigned bit = 0; bit < 64; bit += sum_width)
        remaining_sum -= packed_sums >> bit & ((uint64_t{1} << sum_width) - 1);
    }
  }
  while (remaining_sum > 0) {
    if (count++ == max_count) return std::nullopt;
    const uint32_t value = read_bits(width);
    if (value > remaining_sum) return std::nullopt;
    remaining_sum -= value;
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

void* buffer_writer::write(void* memory, const filter_parameters* parameters, size_t alignment,
                           const char* no_memory_message) const {
  if (size_ > std::numeric_limits<uint32_t>::max()) return nullptr;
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
