// The allocator of contexts for which the caller sets none. Its blocks are page-aligned, are identified by their
// address, and stay mapped until the context is destroyed.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

Allocator pool_allocator(MemoryPool& pool);
void release_pool(MemoryPool& pool) noexcept;
// Unmaps a block if the pool owns it. Its list entry is reused for another block.
void release_block(MemoryPool& pool, const std::byte* address) noexcept;

// Reallocates a block that the same allocator returned before. With size 0, the block is left unchanged. If the
// allocation fails, the result is -1, and the block has the address that the allocator set, which may be null.
int reallocate(const Allocator& allocator, MemoryBlock& block, uint64_t size, size_t alignment);

// Whether two allocators release the same blocks.
inline bool is_same_allocator(const Allocator& a, const Allocator& b) {
  return a.release == b.release && a.context == b.context;
}

}  // namespace velt
