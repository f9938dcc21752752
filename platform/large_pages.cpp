#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

namespace velt::platform {
namespace {

void* map(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}
size_t distance_to_page(const void* memory) { return -reinterpret_cast<uintptr_t>(memory) & (large_page - 1); }

}  // namespace

void* map_memory(size_t size, bool all_of_it) {
  void* memory = map(size);
  if (size < large_page) return memory;
  if (memory && distance_to_page(memory) != 0) {           // then a longer one, without its ends
    munmap(memory, size);
    memory = map(size + large_page);
    if (!memory) return nullptr;
    const size_t before = distance_to_page(memory);
    auto* start = static_cast<std::byte*>(memory) + before;
    if (before) munmap(memory, before);
    if (before != large_page) munmap(start + size, large_page - before);
    memory = start;
  }
  if (memory && all_of_it) madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

void unmap_memory(void* memory, size_t size) { munmap(memory, size); }

}  // namespace velt::platform
