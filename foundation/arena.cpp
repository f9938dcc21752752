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

constexpr size_t block_size = platform::large_page_size, max_object_size = size_t{1} << 14;

// The header of a block of arena memory. Blocks are aligned to `block_size`, so rounding an object's address down gives
// its block.
struct alignas(16) block {
  // The number of unreleased objects, plus 1 while a thread allocates from the block.
  std::atomic<size_t> reference_count;
  size_t used_bytes;

  void drop_reference() {
    if (reference_count.fetch_sub(1, std::memory_order_acq_rel) == 1) platform::unmap_memory(this, block_size);
  }
};

// The block from which this thread allocates. `freed_memory` is the memory of a released object in that block; new
// objects reuse it first.
struct thread_arena {
  block* current_block = nullptr;
  std::byte* freed_memory = nullptr;
  size_t freed_size = 0;
  void release() {
    if (current_block) current_block->drop_reference();
  }
};

}  // namespace

// The address sanitizer can only check objects that are allocated separately.
#ifdef __SANITIZE_ADDRESS__
void* arena_allocate(size_t size) { return ::operator new(size); }
void arena_release(void* memory, size_t) noexcept { ::operator delete(memory); }
bool arena_resize_in_place(void*, size_t, size_t) noexcept { return false; }
#else
void* arena_allocate(size_t size) {
  size = align_up(size, size_t{16});
  if (size > max_object_size) return ::operator new(size);
  thread_arena& arena = per_thread<thread_arena>();
  block*& current_block = arena.current_block;
  // If all objects of the current block have been released, the block is filled from its start again.
  if (current_block && current_block->reference_count.load(std::memory_order_acquire) == 1)
    current_block->used_bytes = sizeof(block), arena.freed_size = 0;
  if (arena.freed_size != 0 && size <= arena.freed_size) {
    current_block->reference_count.fetch_add(1, std::memory_order_relaxed);
    arena.freed_size -= size;
    return std::exchange(arena.freed_memory, arena.freed_memory + size);
  }
  if (!current_block || current_block->used_bytes + size > block_size) {
    // A thread's first block isn't mapped as a large page, since the thread may use only a small part of it.
    void* memory = platform::map_memory(block_size, current_block != nullptr);
    if (!memory) throw std::bad_alloc();
    if (current_block) current_block->drop_reference();
    current_block = new (memory) block{1, sizeof(block)};
    arena.freed_size = 0;
  }
  void* memory = reinterpret_cast<std::byte*>(current_block) + current_block->used_bytes;
  current_block->used_bytes += size;
  current_block->reference_count.fetch_add(1, std::memory_order_relaxed);
  return memory;
}

void arena_release(void* memory, size_t size) noexcept {
  if (!memory) return;
  size = align_up(size, size_t{16});
  if (size > max_object_size) return ::operator delete(memory);
  auto* const containing_block = reinterpret_cast<block*>(reinterpret_cast<uintptr_t>(memory) & ~(block_size - 1));
  thread_arena& arena = per_thread<thread_arena>();
  if (containing_block == arena.current_block && size > arena.freed_size) {
    arena.freed_memory = static_cast<std::byte*>(memory);
    arena.freed_size = size;
  }
  containing_block->drop_reference();
}

bool arena_resize_in_place(void* memory, size_t size, size_t new_size) noexcept {
  size = align_up(size, size_t{16}), new_size = align_up(new_size, size_t{16});
  block* const current_block = per_thread<thread_arena>().current_block;
  const auto used_end = reinterpret_cast<std::byte*>(current_block) + (current_block ? current_block->used_bytes : 0);
  if (!current_block || new_size > max_object_size || static_cast<std::byte*>(memory) + size != used_end) return false;
  if (current_block->used_bytes + new_size - size > block_size) return false;
  current_block->used_bytes += new_size - size;
  return true;
}
#endif

}  // namespace velt
