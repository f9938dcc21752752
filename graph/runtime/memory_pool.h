// The allocator of contexts whose caller brings none: page-aligned blocks that stay mapped, and are found again by
// their address, until the context goes.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

Allocator pool_allocator(MemoryPool& pool);
void release_pool(MemoryPool& pool) noexcept;
// Gives back one block, if it is the pool's. Its place in the list serves the next one.
void release_block(MemoryPool& pool, const std::byte* address) noexcept;

// Calls the allocator with the block it gave before. Who needs nothing keeps what there is. After a failure the block
// is what the allocator has left, which may be none.
int reallocate(const Allocator& allocator, MemoryBlock& block, uint64_t size, size_t alignment);

// Whether two allocators give back the same blocks.
inline bool same_memory(const Allocator& a, const Allocator& b) {
  return a.release == b.release && a.context == b.context;
}

}  // namespace velt
