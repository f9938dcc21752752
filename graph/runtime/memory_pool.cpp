#include "graph/runtime/memory_pool.h"

#include "graph/runtime/context.h"
#include "platform/large_pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>

namespace velt {
namespace {

std::span<MemoryBlock> get_blocks(MemoryPool& pool) { return {static_cast<MemoryBlock*>(pool.blocks), pool.count}; }

// Adds an empty block to the list of a memory pool, and returns it. Returns null if there isn't enough memory. The
// address is valid until the next call, which may move the list.
MemoryBlock* append_block(MemoryPool& pool) {
  if (pool.count == pool.capacity) {
    constexpr uint64_t initial_capacity = 32;
    const uint64_t capacity = pool.capacity ? 2 * pool.capacity : initial_capacity;
    void* grown_array = std::realloc(pool.blocks, capacity * sizeof(MemoryBlock));
    if (!grown_array) return nullptr;
    pool.blocks = grown_array;
    pool.capacity = capacity;
  }
  ++pool.count;
  MemoryBlock& block = get_blocks(pool).back();
  block = {};
  return &block;
}

void unmap_block(MemoryBlock& block) {
  if (block.address) munmap(block.address, block.size);
  block = {};
}

// Gives an empty block memory for at least `size` bytes, or enlarges a block that has memory. The system may move its
// pages to another address. Returns false, and leaves the block unchanged, if the system refuses this.
bool try_resize_block(MemoryBlock& block, uint64_t size) {
  // Large blocks use huge pages. Otherwise, page faults would take longer than the computations of the first execution.
  const bool is_large = size >= platform::large_page_size;
  const uint64_t alignment = is_large ? platform::large_page_size : page_size;
  const uint64_t bytes = align_up(size, alignment);
  void* address;
  if (block.address) {
    address = mremap(block.address, block.size, bytes, MREMAP_MAYMOVE);
    if (address == MAP_FAILED) return false;
    if (is_large) madvise(address, bytes, MADV_HUGEPAGE);
  } else {
    address = platform::map_memory(bytes, is_large);
    if (!address) return false;
  }
  block = {.address = static_cast<std::byte*>(address), .size = bytes};
  return true;
}

// Enlarges a block of the pool. The content of the block may be lost. Returns false if memory is exhausted.
bool grow_block(MemoryBlock& block, uint64_t size) {
  if (block.address) {
    // Moving pages is faster than clearing new ones. But it takes time, too, especially in some virtual machines, and
    // some results grow in each execution, such as a KV cache. So a block that grows gets at least 1.5 times its
    // previous size, if possible. Pages that are never written use no physical memory.
    const uint64_t generous_size = std::max(size, block.size + block.size / 2);
    if (try_resize_block(block, generous_size) || try_resize_block(block, size)) return true;
    // mremap can fail, for example if the caller has locked some pages. Then replace the block by a new one.
    unmap_block(block);
  }
  return try_resize_block(block, size);
}

// The callback with which the built-in allocator allocates or enlarges a block of memory. `*address` is the previous
// address of the block, or null for a new one, and becomes the new address. The pool lists its blocks, so a block is
// found by its previous address. Blocks begin at a page, so the alignment isn't needed. Returns 0, or -1 if there isn't
// enough memory.
int pool_allocate(void* pool_ptr, size_t /*pool_size*/, void** address, size_t /*alignment*/, size_t size) {
  MemoryPool& pool = *static_cast<MemoryPool*>(pool_ptr);
  const void* const previous_address = *address;
  *address = nullptr;
  if (size == 0) return 0;
  const std::span<MemoryBlock> pool_blocks = get_blocks(pool);
  // If `previous_address` is null, this finds an entry without memory, if there is one: growing a block can fail and
  // leave such an entry.
  const auto previous_block = std::ranges::find_if(
      pool_blocks, [&](const MemoryBlock& candidate) { return candidate.address == previous_address; });
  MemoryBlock* const block = previous_block != pool_blocks.end() ? &*previous_block : append_block(pool);
  if (!block) return -1;
  if (block->size < size && !grow_block(*block, size)) return -1;
  *address = block->address;
  return 0;
}

void unmap_pool_blocks(void* pool_ptr, size_t) {
  MemoryPool& pool = *static_cast<MemoryPool*>(pool_ptr);
  for (MemoryBlock& block : get_blocks(pool)) unmap_block(block);
  pool.count = 0;
}

}  // namespace

Allocator pool_allocator(MemoryPool& pool) {
  return {.reallocate = pool_allocate, .release = unmap_pool_blocks, .context = &pool, .context_size = sizeof pool};
}

int reallocate_block(const Allocator& allocator, MemoryBlock& block, uint64_t size, size_t alignment) {
  if (size == 0) return 0;
  block.size = 0;
  if (!allocator.reallocate) return -1;
  void* address = block.address;
  const int result = allocator.reallocate(allocator.context, allocator.context_size, &address, alignment, size);
  block.address = static_cast<std::byte*>(address);
  if (result != 0 || !address) return -1;
  block.size = size;
  return 0;
}

void release_block(MemoryPool& pool, const std::byte* address) noexcept {
  for (MemoryBlock& block : get_blocks(pool))
    if (block.address == address) return unmap_block(block);
}

void destroy_pool(MemoryPool& pool) noexcept {
  unmap_pool_blocks(&pool, sizeof pool);
  std::free(pool.blocks);
  pool = {};
}

}  // namespace velt
