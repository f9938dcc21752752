#include "graph/runtime/memory_pool.h"

#include "graph/runtime/context.h"
#include "platform/large_pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace velt {
namespace {

std::span<MemoryBlock> get_blocks(MemoryPool& pool) { return {static_cast<MemoryBlock*>(pool.blocks), pool.count}; }

MemoryBlock* append_block(MemoryPool& pool) {
  if (pool.count == pool.capacity) {
    const uint64_t capacity = pool.capacity ? 2 * pool.capacity : 32;
    void* grown_array = std::realloc(pool.blocks, capacity * sizeof(MemoryBlock));
    if (!grown_array) return nullptr;
    pool.blocks = grown_array;
    pool.capacity = capacity;
  }
  ++pool.count;
  return &(get_blocks(pool).back() = {});
}

void unmap_block(MemoryBlock& block) {
  if (block.address) munmap(block.address, block.size);
  block = {};
}

// Resizes a block of the pool. The content of the block may be lost.
// - mremap moves the pages to a new address, so the system needn't clear new pages. mremap can fail, for example if the
//   caller has locked some pages. Then the block is unmapped, and a new one is mapped.
// - Moving pages takes time, too, especially in some virtual machines, and some results grow in each execution, such as
//   a KV cache. So a block that grows gets at least 1.5 times its previous size, if possible. Pages that are never
//   written use no physical memory.
// - Large blocks use huge pages. Otherwise, page faults would take longer than the computations of the first execution.
bool resize_block(MemoryBlock& block, uint64_t size) {
  const auto try_resize = [&](uint64_t bytes) {
    const bool is_large = bytes >= 4 * platform::large_page_size;
    bytes = align_up(bytes, uint64_t{is_large ? platform::large_page_size : page_size});
    void* const address = block.address
                              ? mremap(block.address, block.size, bytes, MREMAP_MAYMOVE)
                              : mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (address == MAP_FAILED) return false;
    block = {static_cast<std::byte*>(address), bytes};
    if (is_large) madvise(address, bytes, MADV_HUGEPAGE);
    return true;
  };
  if (block.address && (try_resize(std::max(size, block.size + block.size / 2)) || try_resize(size))) return true;
  unmap_block(block);
  return try_resize(size);
}

int pool_allocate(void* pool_ptr, size_t, void** address, size_t, size_t size) {
  MemoryPool& pool = *static_cast<MemoryPool*>(pool_ptr);
  void* previous_address = std::exchange(*address, nullptr);
  if (size == 0) return 0;
  const std::span<MemoryBlock> pool_blocks = get_blocks(pool);
  auto previous_block = std::ranges::find(pool_blocks, previous_address,
                                          [](const MemoryBlock& block) { return static_cast<void*>(block.address); });
  // If `previous_address` is null, `find` returns an entry without memory, if there is one: resizing a block can fail
  // and leave such an entry.
  MemoryBlock* block = previous_block != pool_blocks.end() ? &*previous_block : append_block(pool);
  if (!block || (block->size < size && !resize_block(*block, size))) return -1;
  *address = block->address;
  return 0;
}

void unmap_pool_blocks(void* pool_ptr, size_t) {
  MemoryPool& pool = *static_cast<MemoryPool*>(pool_ptr);
  for (MemoryBlock& block : get_blocks(pool)) unmap_block(block);
  pool.count = 0;
}

}  // namespace

Allocator pool_allocator(MemoryPool& pool) { return {pool_allocate, unmap_pool_blocks, &pool, sizeof pool}; }

int reallocate_block(const Allocator& allocator, MemoryBlock& block, uint64_t size, size_t alignment) {
  if (size == 0) return 0;
  void* address = block.address;
  const bool failed = !allocator.reallocate ||
                      allocator.reallocate(allocator.context, allocator.context_size, &address, alignment, size) != 0 ||
                      !address;
  block = {static_cast<std::byte*>(address), failed ? 0 : size};
  return failed ? -1 : 0;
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
