#include "foundation/arena.h"

#include "foundation/checked.h"
#include "foundation/per_thread.h"
#include "platform/large_pages.h"

#include <atomic>
#include <cstdint>
#include <new>
#include <utility>

namespace velt {
namespace {

constexpr size_t block_size = platform::large_page, largest = size_t{1} << 14;

// Stands at the start of its block, which is aligned to its size: so every object finds its block.
struct alignas(16) block {
  std::atomic<size_t> users;                   // live objects, and the thread that fills the block
  size_t used;

  void leave() {
    if (users.fetch_sub(1, std::memory_order_acq_rel) == 1) platform::unmap_memory(this, block_size);
  }
};

// The block that this thread fills, and a gap in it: the next objects take the place of one that lived only briefly.
struct filler {
  block* open = nullptr;
  std::byte* gap = nullptr;
  size_t gap_size = 0;
  void release() {
    if (open) open->leave();
  }
};

}  // namespace

#ifdef __SANITIZE_ADDRESS__                    // sees every object by itself
void* arena_allocate(size_t size) { return ::operator new(size); }
void arena_release(void* memory, size_t) noexcept { ::operator delete(memory); }
bool arena_resize(void*, size_t, size_t) noexcept { return false; }
#else
void* arena_allocate(size_t size) {
  size = align_up(size, size_t{16});
  if (size > largest) return ::operator new(size);
  filler& current = per_thread<filler>();
  block*& open = current.open;
  // When all objects of the open block are dead, it is filled from its start again.
  if (open && open->users.load(std::memory_order_acquire) == 1) open->used = sizeof(block), current.gap_size = 0;
  if (current.gap_size != 0 && size <= current.gap_size) {
    open->users.fetch_add(1, std::memory_order_relaxed);
    current.gap_size -= size;
    return std::exchange(current.gap, current.gap + size);
  }
  if (!open || open->used + size > block_size) {
    // A thread may never fill its first block: that one asks for no large page.
    void* memory = platform::map_memory(block_size, open != nullptr);
    if (!memory) throw std::bad_alloc();
    if (open) open->leave();
    open = new (memory) block{1, sizeof(block)};
    current.gap_size = 0;
  }
  void* memory = reinterpret_cast<std::byte*>(open) + open->used;
  open->used += size;
  open->users.fetch_add(1, std::memory_order_relaxed);
  return memory;
}

void arena_release(void* memory, size_t size) noexcept {
  if (!memory) return;
  size = align_up(size, size_t{16});
  if (size > largest) return ::operator delete(memory);
  auto* const home = reinterpret_cast<block*>(reinterpret_cast<uintptr_t>(memory) & ~(block_size - 1));
  filler& current = per_thread<filler>();
  if (home == current.open && size > current.gap_size) {
    current.gap = static_cast<std::byte*>(memory);
    current.gap_size = size;
  }
  home->leave();
}

bool arena_resize(void* memory, size_t size, size_t wanted) noexcept {
  size = align_up(size, size_t{16}), wanted = align_up(wanted, size_t{16});
  block* const open = per_thread<filler>().open;
  const auto end = reinterpret_cast<std::byte*>(open) + (open ? open->used : 0);
  if (!open || wanted > largest || static_cast<std::byte*>(memory) + size != end) return false;
  if (open->used + wanted - size > block_size) return false;
  open->used += wanted - size;
  return true;
}
#endif

}  // namespace velt
