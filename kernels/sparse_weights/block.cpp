#include "kernels/sparse_weights/block.h"

#include "foundation/checked.h"
#include "foundation/message.h"

#include <limits>

namespace velt {

block_reader::block_reader(std::span<const std::byte> bytes, size_t header, size_t total_at) {
  uint32_t total = 0;
  if (bytes.size() < header || header < total_at + sizeof total) return;
  std::memcpy(&total, bytes.data() + total_at, sizeof total);
  if (total >= header && total <= bytes.size()) bytes_ = bytes.first(total);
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
  if (!memory) return refuse<void*>(no_memory, nullptr);

  std::byte* const block = static_cast<std::byte*>(memory);
  std::memcpy(block, header_.data(), header_.size());
  uint64_t end = header_.size();
  for (const auto& [offset, bytes] : sections_) {
    std::memset(block + end, 0, offset - end);
    if (!bytes.empty()) std::memcpy(block + offset, bytes.data(), bytes.size());
    end = offset + bytes.size();
  }
  std::memset(block + end, 0, size_ - end);
  return memory;
}

}  // namespace velt
