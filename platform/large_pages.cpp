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
  if (bytes_to_large_page(memory) != 0) {
    munmap(memory, size);
    memory = map_aligned_pages(size);
    if (!memory) return nullptr;
  }
  if (is_fully_used) madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

void unmap_memory(void* memory, size_t size) { munmap(memory, size); }

namespace {

constexpr size_t page_size = 4096;
constexpr size_t min_cached_size = size_t{1} << 16, max_cached_size = size_t{1} << 24;     // in bytes

// Keeps released buffers for later calls, in any thread. Otherwise the heap would return the memory to the system, and
// later calls would spend time on page faults. The first bytes of a buffer in the cache contain its size.
class buffer_cache {
 public:
  // Takes a buffer of at least `min_size` bytes from the cache. Its first bytes contain its size. Returns null if the
  // cache has no such buffer. Buffers of more than 4 times the requested size aren't used.
  size_t* take_buffer(size_t min_size) {
    for (std::atomic<size_t*>& slot : slots_) {
      if (!slot.load(std::memory_order_relaxed)) continue;
      size_t* const buffer = slot.exchange(nullptr);
      if (!buffer) continue;                               // Another thread has taken it.
      const size_t size = *buffer;
      if (size >= min_size && size / 4 <= min_size) return buffer;
      put_buffer(buffer, size);
    }
    return nullptr;
  }
  // Adds a buffer to the cache. If the cache is full, frees another buffer.
  void put_buffer(void* memory, size_t size) {
    auto* const buffer = static_cast<size_t*>(memory);
    *buffer = size;
    for (std::atomic<size_t*>& slot : slots_) {
      size_t* empty_slot = nullptr;
      if (slot.compare_exchange_strong(empty_slot, buffer)) return;
    }
    const size_t replaced_slot = next_replaced_.fetch_add(1, std::memory_order_relaxed) % std::size(slots_);
    size_t* const replaced_buffer = slots_[replaced_slot].exchange(buffer);
    ::operator delete(replaced_buffer, buffer_alignment);
  }

 private:
  std::atomic<size_t*> slots_[8] = {};
  std::atomic<size_t> next_replaced_ = 0;
};
constinit buffer_cache cached_buffers;

float_buffer make_float_buffer(void* memory, size_t size) {
  return {static_cast<float*>(memory), float_buffer_deleter{.size = size}};
}

}  // namespace

void float_buffer_deleter::operator()(float* memory) const {
  if (size > max_cached_size) unmap_memory(memory, size);
  else if (size >= min_cached_size) cached_buffers.put_buffer(memory, size);
  else ::operator delete(memory, buffer_alignment);
}

// Returns an uninitialized buffer of `count` floats, aligned to 64 bytes. Released buffers of 64 KiB to 16 MiB are kept
// for later calls, since new memory would cost page faults. Larger ones are mapped in large pages. Throws
// std::bad_alloc.
float_buffer allocate_floats(size_t count) {
  constexpr size_t max_count = PTRDIFF_MAX / sizeof(float) - page_size;
  if (count > max_count) throw std::bad_alloc();
  const size_t size = (count * sizeof(float) + page_size - 1) & ~(page_size - 1);
  if (size > max_cached_size) {
    constexpr bool is_fully_used = true;
    void* const memory = map_memory(size, is_fully_used);
    if (!memory) throw std::bad_alloc();
    return make_float_buffer(memory, size);
  }
  if (size >= min_cached_size) {
    // The first bytes of a cached buffer contain its size, which may be larger than requested.
    size_t* const cached_buffer = cached_buffers.take_buffer(size);
    if (cached_buffer) return make_float_buffer(cached_buffer, *cached_buffer);
  }
  return make_float_buffer(::operator new(size, buffer_alignment), size);
}

}  // namespace velt::platform
