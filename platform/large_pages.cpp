#include "platform/large_pages.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdint>
#include <iterator>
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
    munmap(start + size, large_page - before);
    memory = start;
  }
  if (memory && all_of_it) madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

void unmap_memory(void* memory, size_t size) { munmap(memory, size); }

namespace {

constexpr size_t page = 4096, least_kept = size_t{1} << 16, most_kept = size_t{1} << 24;

// The heap returns what lies free at its end to the system, and the next call would wait for every page again. So the
// blocks of the last calls wait here, however many threads there are. Each holds its own size meanwhile.
class kept_floats {
 public:
  // At least so many bytes, and how many; null where none fits.
  void* take(size_t& size) {
    for (std::atomic<size_t*>& place : places_) {
      size_t* const block = place.load(std::memory_order_relaxed) ? place.exchange(nullptr) : nullptr;
      if (!block) continue;
      if (*block >= size && *block / 4 <= size) return size = *block, block;
      keep(block, *block);
    }
    return nullptr;
  }
  // Where all places are taken, the newest block replaces one in turn.
  void keep(void* memory, size_t size) {
    auto* block = static_cast<size_t*>(memory);
    *block = size;
    for (std::atomic<size_t*>& place : places_)
      if (size_t* none = nullptr; place.compare_exchange_strong(none, block)) return;
    block = places_[next_.fetch_add(1, std::memory_order_relaxed) % std::size(places_)].exchange(block);
    ::operator delete(block, line);
  }

 private:
  std::atomic<size_t*> places_[8] = {};
  std::atomic<size_t> next_ = 0;
};
constinit kept_floats kept;

}  // namespace

void floats_release::operator()(float* memory) const {
  if (size > most_kept) unmap_memory(memory, size);
  else if (size >= least_kept) kept.keep(memory, size);
  else ::operator delete(memory, line);
}

float_buffer allocate_floats(size_t count) {
  constexpr size_t most = PTRDIFF_MAX / sizeof(float) - page;
  if (count > most) throw std::bad_alloc();
  size_t size = (count * sizeof(float) + page - 1) & ~(page - 1);
  void* memory = size > most_kept ? map_memory(size, true) : size >= least_kept ? kept.take(size) : nullptr;
  if (!memory && size > most_kept) throw std::bad_alloc();
  if (!memory) memory = ::operator new(size, line);
  return {static_cast<float*>(memory), floats_release{size}};
}

}  // namespace velt::platform
