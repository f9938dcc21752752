// The built-in allocator of a context, used unless the caller sets another one. Its blocks are page-aligned, are
// identified by their address, and stay mapped until the context is destroyed.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

Allocator pool_allocator(MemoryPool& pool);
void destroy_pool(MemoryPool& pool) noexcept;
// Unmaps the block at this address if the pool owns it. The entry in the list of blocks is reused later.
void release_block(MemoryPool& pool, const std::byte* address) noexcept;

// Reallocates a block that the same allocator has returned before, or allocates a new one if the block is empty. Does
// nothing if `size` is 0. If the allocation fails, returns -1, and the block has the address that the allocator has
// set, which may be null.
int reallocate_block(const Allocator& allocator, MemoryBlock& block, uint64_t size, size_t alignment);

// Whether two allocators have the same blocks, so that releasing one also releases the blocks of the other.
inline bool is_same_allocator(const Allocator& a, const Allocator& b) {
  return a.release == b.release && a.context == b.context;
}

}  // namespace velt
