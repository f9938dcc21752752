#include "platform/large_pages.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdint>
#include <iterator>
#include <new>

namespace velt::platform {
namespace {

void* map_pages(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}
constexpr std::align_val_t buffer_alignment{64};
size_t bytes_to_large_page(const void* memory) { return -reinterpret_cast<uintptr_t>(memory) & (large_page_size - 1); }

}  // namespace

void* map_memory(size_t size, bool is_fully_used) {
  void* memory = map_pages(size);
  if (size < large_page_size) return memory;
  // Map one large page more than needed, and unmap the parts before and after the aligned range.
  if (memory && bytes_to_large_page(memory) != 0) {
    munmap(memory, size);
    memory = map_pages(size + large_page_size);
    if (!memory) return nullptr;
    const size_t offset = bytes_to_large_page(memory);
    auto* start = static_cast<std::byte*>(memory) + offset;
    if (offset) munmap(memory, offset);
    munmap(start + size, large_page_size - offset);
    memory = start;
  }
  if (memory && is_fully_used) madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

void unmap_memory(void* memory, size_t size) { munmap(memory, size); }

namespace {

constexpr size_t page_size = 4096, min_cached_size = size_t{1} << 16, max_cached_size = size_t{1} << 24;

// Keeps released buffers for later calls, in any thread. Otherwise the heap would return the memory to the system, and
// later calls would spend time on page faults. The first bytes of a buffer in the cache contain its size.
class buffer_cache {
 public:
  // Takes a buffer of at least `size` bytes from the cache, and sets `size` to its actual size. Returns null if the
  // cache has none. Buffers of more than 4 times the requested size aren't used.
  void* take_buffer(size_t& size) {
    for (std::atomic<size_t*>& slot : slots_) {
      size_t* const cached_buffer = slot.load(std::memory_order_relaxed) ? slot.exchange(nullptr) : nullptr;
      if (!cached_buffer) continue;
      if (*cached_buffer >= size && *cached_buffer / 4 <= size) return size = *cached_buffer, cached_buffer;
      put_buffer(cached_buffer, *cached_buffer);
    }
    return nullptr;
  }
  // Adds a buffer to the cache. If the cache is full, frees another buffer.
  void put_buffer(void* memory, size_t size) {
    auto* buffer = static_cast<size_t*>(memory);
    *buffer = size;
    for (std::atomic<size_t*>& slot : slots_)
      if (size_t* empty_slot = nullptr; slot.compare_exchange_strong(empty_slot, buffer)) return;
    buffer = slots_[next_replaced_.fetch_add(1, std::memory_order_relaxed) % std::size(slots_)].exchange(buffer);
    ::operator delete(buffer, buffer_alignment);
  }

 private:
  std::atomic<size_t*> slots_[8] = {};
  std::atomic<size_t> next_replaced_ = 0;
};
constinit buffer_cache cached_buffers;

}  // namespace

void float_buffer_deleter::operator()(float* memory) const {
  if (size > max_cached_size) unmap_memory(memory, size);
  else if (size >= min_cached_size) cached_buffers.put_buffer(memory, size);
  else ::operator delete(memory, buffer_alignment);
}

float_buffer allocate_floats(size_t count) {
  constexpr size_t max_count = PTRDIFF_MAX / sizeof(float) - page_size;
  if (count > max_count) throw std::bad_alloc();
  size_t size = (count * sizeof(float) + page_size - 1) & ~(page_size - 1);
  void* memory = size > max_cached_size    ? map_memory(size, true)
                 : size >= min_cached_size ? cached_buffers.take_buffer(size)
                                           : nullptr;
  if (!memory && size > max_cached_size) throw std::bad_alloc();
  if (!memory) memory = ::operator new(size, buffer_alignment);
  return {static_cast<float*>(memory), float_buffer_deleter{size}};
}

}  // namespace velt::platform
