/*
 * Maps anonymous memory from the kernel, aligns blocks of at least one large page, and requests
 * large pages with `madvise`, whose result is ignored: the memory works without them.
 */
#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

namespace velt::platform {
namespace {

void* map_pages(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}
// Negating the address gives the distance up to the next boundary: 0x1000 past one gives 0x1ff000,
// and an aligned address gives 0.
size_t bytes_to_large_page(const void* memory) { return -reinterpret_cast<uintptr_t>(memory) & (large_page_size - 1); }

// Maps one large page more than needed, and unmaps the parts before and after the aligned range. Returns null after a
// failure.
void* map_aligned_pages(size_t size) {
  void* const memory = map_pages(size + large_page_size);
  if (!memory) return nullptr;
  const size_t offset = bytes_to_large_page(memory);
  auto* const aligned_memory = static_cast<std::byte*>(memory) + offset;
  if (offset != 0) munmap(memory, offset);
  munmap(aligned_memory + size, large_page_size - offset);
  return aligned_memory;
}

}  // namespace

void* map_memory(size_t size, bool is_fully_used) {
  void* memory = map_pages(size);
  if (!memory || size < large_page_size) return memory;
  // `mmap` only guarantees alignment to normal pages.
  if (bytes_to_large_page(memory) != 0) {
    munmap(memory, size);
    memory = map_aligned_pages(size);
    if (!memory) return nullptr;
  }
  if (is_fully_used) madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

void unmap_memory(void* memory, size_t size) { munmap(memory, size); }

void request_large_pages(void* memory, size_t size) {
  const size_t offset = bytes_to_large_page(memory);
  // This check also keeps `size - offset` from wrapping around below.
  if (size < offset + large_page_size) return;
  // With an offset of 1 MiB and a size of 6 MiB, 4 MiB are advised.
  madvise(static_cast<std::byte*>(memory) + offset, (size - offset) & ~(large_page_size - 1), MADV_HUGEPAGE);
}

}  // namespace velt::platform
