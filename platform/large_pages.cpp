#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>
#include <new>

namespace velt::platform {
namespace {

void* map(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}
constexpr std::align_val_t line{64};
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

void floats_release::operator()(float* memory) const {
  if (mapped) unmap_memory(memory, mapped);
  else ::operator delete(memory, line);
}

call_floats allocate_floats(size_t count) {
  constexpr size_t page = 4096, most = PTRDIFF_MAX / sizeof(float) - page, kept_by_heap = size_t{32} << 20;
  if (count > most) throw std::bad_alloc();
  if (count * sizeof(float) < kept_by_heap)
    return call_floats(static_cast<float*>(::operator new(count * sizeof(float), line)));
  const size_t size = (count * sizeof(float) + page - 1) & ~(page - 1);
  auto* const memory = static_cast<float*>(map_memory(size, true));
  if (!memory) throw std::bad_alloc();
  return {memory, floats_release{size}};
}

}  // namespace velt::platform
