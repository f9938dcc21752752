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

constexpr size_t block_size = platform::large_page, max_object_size = size_t{1} << 14;

// The header of a block. Blocks are aligned to their size, so the address of an object gives that of its block.
struct alignas(16) block {
  std::atomic<size_t> reference_count;         // live objects, plus the thread that allocates from the block
  size_t used_bytes;

  void drop_reference() {
    if (reference_count.fetch_sub(1, std::memory_order_acq_rel) == 1) platform::unmap_memory(this, block_size);
  }
};

// The block from which this thread allocates, and a gap that a released object left in it. The next objects are placed
// into the gap.
struct thread_arena {
  block* open_block = nullptr;
  std::byte* gap = nullptr;
  size_t gap_size = 0;
  void release() {
    if (open_block) open_block->drop_reference();
  }
};

}  // namespace

#ifdef __SANITIZE_ADDRESS__                    // so that the sanitizer checks each object by itself
void* arena_allocate(size_t size) { return ::operator new(size); }
void arena_release(void* memory, size_t) noexcept { ::operator delete(memory); }
bool arena_resize(void*, size_t, size_t) noexcept { return false; }
#else
void* arena_allocate(size_t size) {
  size = align_up(size, size_t{16});
  if (size > max_object_size) return ::operator new(size);
  thread_arena& arena = per_thread<thread_arena>();
  block*& open_block = arena.open_block;
  // If all objects of the open block have been released, its memory is used from the start again.
  if (open_block && open_block->reference_count.load(std::memory_order_acquire) == 1)
    open_block->used_bytes = sizeof(block), arena.gap_size = 0;
  if (arena.gap_size != 0 && size <= arena.gap_size) {
    open_block->reference_count.fetch_add(1, std::memory_order_relaxed);
    arena.gap_size -= size;
    return std::exchange(arena.gap, arena.gap + size);
  }
  if (!open_block || open_block->used_bytes + size > block_size) {
    // The first block of a thread isn't mapped in a large page, since the thread may never fill it.
    void* memory = platform::map_memory(block_size, open_block != nullptr);
    if (!memory) throw std::bad_alloc();
    if (open_block) open_block->drop_reference();
    open_block = new (memory) block{1, sizeof(block)};
    arena.gap_size = 0;
  }
  void* memory = reinterpret_cast<std::byte*>(open_block) + open_block->used_bytes;
  open_block->used_bytes += size;
  open_block->reference_count.fetch_add(1, std::memory_order_relaxed);
  return memory;
}

void arena_release(void* memory, size_t size) noexcept {
  if (!memory) return;
  size = align_up(size, size_t{16});
  if (size > max_object_size) return ::operator delete(memory);
  auto* const owner = reinterpret_cast<block*>(reinterpret_cast<uintptr_t>(memory) & ~(block_size - 1));
  thread_arena& arena = per_thread<thread_arena>();
  if (owner == arena.open_block && size > arena.gap_size) {
    arena.gap = static_cast<std::byte*>(memory);
    arena.gap_size = size;
  }
  owner->drop_reference();
}

bool arena_resize(void* memory, size_t size, size_t new_size) noexcept {
  size = align_up(size, size_t{16}), new_size = align_up(new_size, size_t{16});
  block* const open_block = per_thread<thread_arena>().open_block;
  const auto end = reinterpret_cast<std::byte*>(open_block) + (open_block ? open_block->used_bytes : 0);
  if (!open_block || new_size > max_object_size || static_cast<std::byte*>(memory) + size != end) return false;
  if (open_block->used_bytes + new_size - size > block_size) return false;
  open_block->used_bytes += new_size - size;
  return true;
}
#endif

}  // namespace velt
