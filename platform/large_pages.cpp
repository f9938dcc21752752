#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>
#include <new>
#include <utility>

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

namespace {

constexpr size_t page = 4096, least_kept = size_t{1} << 16, most_kept = size_t{1} << 24;

// The heap returns what lies free at its end to the system, and the next call would wait for every page again.
class kept_floats {
 public:
  ~kept_floats() {
    for (block& b : blocks_) ::operator delete(b.memory, line);
  }
  // At least so many bytes, and how many; null where none fits.
  void* take(size_t& size) {
    for (block& b : blocks_) {
      if (b.size < size || b.size / 4 > size) continue;
      size = std::exchange(b.size, 0);
      return std::exchange(b.memory, nullptr);
    }
    return nullptr;
  }
  void keep(void* memory, size_t size) {
    std::swap(blocks_[0], blocks_[1]);
    ::operator delete(std::exchange(blocks_[0], {memory, size}).memory, line);
  }

 private:
  struct block {
    void* memory = nullptr;
    size_t size = 0;
  } blocks_[2];
};
thread_local kept_floats kept;

bool is_kept(size_t size) { return size >= least_kept && size <= most_kept; }

}  // namespace

void floats_release::operator()(float* memory) const {
  if (size > most_kept) unmap_memory(memory, size);
  else if (is_kept(size)) kept.keep(memory, size);
  else ::operator delete(memory, line);
}

call_floats allocate_floats(size_t count) {
  constexpr size_t most = PTRDIFF_MAX / sizeof(float) - page;
  if (count > most) throw std::bad_alloc();
  size_t size = (count * sizeof(float) + page - 1) & ~(page - 1);
  void* memory = size > most_kept ? map_memory(size, true) : is_kept(size) ? kept.take(size) : nullptr;
  if (!memory && size > most_kept) throw std::bad_alloc();
  if (!memory) memory = ::operator new(size, line);
  return {static_cast<float*>(memory), floats_release{size}};
}

}  // namespace velt::platform
