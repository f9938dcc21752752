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

constexpr size_t block_size = platform::large_page_size;
constexpr size_t object_alignment = 16;
constexpr size_t max_object_size = size_t{1} << 14;    // in bytes; larger objects are allocated on the heap

// The header of a block of arena memory. Blocks are aligned to `block_size`, so rounding an object's address down gives
// its block.
struct alignas(object_alignment) block {
  // The number of unreleased objects, plus 1 while a thread allocates from the block.
  std::atomic<size_t> reference_count;
  size_t used_bytes;                                   // including this header; objects follow one after another

  std::byte* used_end() { return reinterpret_cast<std::byte*>(this) + used_bytes; }
  void add_reference() { reference_count.fetch_add(1, std::memory_order_relaxed); }
  void drop_reference() {
    if (reference_count.fetch_sub(1, std::memory_order_acq_rel) == 1) platform::unmap_memory(this, block_size);
  }
};

block* find_containing_block(void* object) {
  return reinterpret_cast<block*>(reinterpret_cast<uintptr_t>(object) & ~(block_size - 1));
}

// The block from which this thread allocates. `freed_memory` is the memory of a released object in that block; new
// objects reuse it first.
struct thread_arena {
  block* current_block = nullptr;
  std::byte* freed_memory = nullptr;
  size_t freed_size = 0;

  void release() {
    if (current_block) current_block->drop_reference();
  }

  // If all objects of the current block have been released, fills the block from its start again.
  void reuse_empty_block() {
    if (!current_block || current_block->reference_count.load(std::memory_order_acquire) != 1) return;
    current_block->used_bytes = sizeof(block);
    freed_size = 0;
  }

  void start_new_block() {
    // A thread's first block isn't mapped as a large page, since the thread may use only a small part of it.
    const bool is_fully_used = current_block != nullptr;
    void* const memory = platform::map_memory(block_size, is_fully_used);
    if (!memory) throw std::bad_alloc();
    if (current_block) current_block->drop_reference();
    current_block = new (memory) block{.reference_count = 1, .used_bytes = sizeof(block)};
    freed_size = 0;
  }
};

}  // namespace

// The address sanitizer can only check objects that are allocated separately.
#ifdef __SANITIZE_ADDRESS__
void* arena_allocate(size_t size) { return ::operator new(size); }
void arena_release(void* memory, size_t) noexcept { ::operator delete(memory); }
bool arena_resize_in_place(void*, size_t, size_t) noexcept { return false; }
#else
// Allocates memory for a small object, aligned to 16 bytes. Each thread fills a block of memory with objects, one after
// another. A block counts its objects, and is unmapped when all of them have been released. Larger objects come from
// the heap.
void* arena_allocate(size_t size) {
  size = align_up(size, object_alignment);
  if (size > max_object_size) return ::operator new(size);
  thread_arena& arena = per_thread<thread_arena>();
  arena.reuse_empty_block();

  // Reuse the memory of an object of this block that was released before.
  if (arena.freed_size != 0 && size <= arena.freed_size) {
    void* const memory = arena.freed_memory;
    arena.freed_memory += size;
    arena.freed_size -= size;
    arena.current_block->add_reference();
    return memory;
  }

  if (!arena.current_block || arena.current_block->used_bytes + size > block_size) arena.start_new_block();
  block& current_block = *arena.current_block;
  void* const memory = current_block.used_end();
  current_block.used_bytes += size;
  current_block.add_reference();
  return memory;
}

// Releases the memory of an object that `arena_allocate` has returned for the same size. The object's block of memory,
// which also contains other objects, is unmapped when no object in it is left. Any thread may release the object.
void arena_release(void* memory, size_t size) noexcept {
  if (!memory) return;
  size = align_up(size, object_alignment);
  if (size > max_object_size) return ::operator delete(memory);
  block* const containing_block = find_containing_block(memory);
  thread_arena& arena = per_thread<thread_arena>();
  // Only one released object is kept for reuse: the largest one.
  if (containing_block == arena.current_block && size > arena.freed_size) {
    arena.freed_memory = static_cast<std::byte*>(memory);
    arena.freed_size = size;
  }
  containing_block->drop_reference();
}

bool arena_resize_in_place(void* memory, size_t size, size_t new_size) noexcept {
  size = align_up(size, object_alignment);
  new_size = align_up(new_size, object_alignment);
  block* const current_block = per_thread<thread_arena>().current_block;
  if (!current_block || new_size > max_object_size) return false;
  const bool is_last_object = static_cast<std::byte*>(memory) + size == current_block->used_end();
  if (!is_last_object) return false;
  const size_t new_used_bytes = current_block->used_bytes - size + new_size;
  if (new_used_bytes > block_size) return false;
  current_block->used_bytes = new_used_bytes;
  return true;
}
#endif

}  // namespace velt
