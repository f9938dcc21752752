#include "foundation/call_memory.h"

#include "foundation/checked.h"
#include "foundation/per_thread.h"
#include "platform/large_pages.h"

#include <array>
#include <atomic>
#include <bit>
#include <utility>

namespace velt {
namespace {

constexpr std::align_val_t block_alignment{64};
constexpr size_t page_size = 4096, max_small_size = size_t{1} << 16, max_cached_size = size_t{1} << 24;  // in bytes

void* allocate_on_heap(size_t size) { return ::operator new(size, block_alignment, std::nothrow); }
void free_on_heap(void* memory) { ::operator delete(memory, block_alignment); }

// Small blocks have a few sizes, which are powers of two. They are numbered from 0 on.
constexpr size_t min_small_size = 64;
constexpr size_t get_size_index(size_t size) {
  return size <= min_small_size ? 0 : static_cast<size_t>(std::bit_width((size - 1) / min_small_size));
}
constexpr size_t get_block_size(size_t size_index) { return min_small_size << size_index; }

// The small blocks that a thread has released, in a linked list for each size.
class small_block_cache {
 public:
  void* allocate(size_t size) {
    const size_t size_index = get_size_index(size);
    const size_t block_size = get_block_size(size_index);
    free_block* const block = first_blocks_[size_index];
    if (!block) return allocate_on_heap(block_size);
    first_blocks_[size_index] = block->next;
    kept_bytes_ -= block_size;
    return block;
  }
  // Keeps the block. If the cache is full, frees all other blocks first, because they may have sizes that are no longer
  // needed.
  void keep(void* memory, size_t size) {
    const size_t size_index = get_size_index(size);
    const size_t block_size = get_block_size(size_index);
    if (kept_bytes_ + block_size > max_kept_bytes) release();
    first_blocks_[size_index] = new (memory) free_block{.next = first_blocks_[size_index]};
    kept_bytes_ += block_size;
  }
  // Frees all blocks.
  void release() {
    for (free_block*& first_block : first_blocks_)
      while (first_block) free_on_heap(std::exchange(first_block, first_block->next));
    kept_bytes_ = 0;
  }

 private:
  struct free_block {
    free_block* next;
  };
  static constexpr size_t max_kept_bytes = size_t{1} << 20;

  std::array<free_block*, get_size_index(max_small_size) + 1> first_blocks_ = {};
  size_t kept_bytes_ = 0;
};

// Larger blocks that any thread has released. Otherwise the heap would return the memory to the system, and later calls
// would spend time on page faults. A block begins with a header that contains its size.
class large_block_cache {
 public:
  // Uses a kept block of at least `min_size` bytes, but not of more than 4 times this size.
  void* allocate(size_t min_size) {
    for (std::atomic<header*>& slot : slots_) {
      if (!slot.load(std::memory_order_relaxed)) continue;
      header* const block = slot.exchange(nullptr);
      if (!block) continue;                                // Another thread has taken it.
      if (block->size >= min_size && block->size / 4 <= min_size) return block + 1;
      keep(block + 1);
    }
    const size_t size = align_up(min_size, page_size);
    void* const memory = allocate_on_heap(sizeof(header) + size);
    return memory ? new (memory) header{.size = size} + 1 : nullptr;
  }
  // Keeps the block. If the cache is full, frees another one.
  void keep(void* memory) {
    header* const block = static_cast<header*>(memory) - 1;
    for (std::atomic<header*>& slot : slots_) {
      header* empty_slot = nullptr;
      if (slot.compare_exchange_strong(empty_slot, block)) return;
    }
    const size_t replaced_slot = next_replaced_.fetch_add(1, std::memory_order_relaxed) % std::size(slots_);
    free_on_heap(slots_[replaced_slot].exchange(block));
  }

 private:
  struct alignas(static_cast<size_t>(block_alignment)) header {
    size_t size;                               // without the header
  };

  std::atomic<header*> slots_[8] = {};
  std::atomic<size_t> next_replaced_ = 0;
};
constinit large_block_cache large_blocks;

}  // namespace

// The address sanitizer can only check blocks that are allocated separately.
#ifdef __SANITIZE_ADDRESS__
static constexpr bool keeps_blocks = false;
#else
static constexpr bool keeps_blocks = true;
#endif

void* allocate_call_memory(size_t size) noexcept {
  constexpr bool is_fully_used = true;
  if (size > max_cached_size) return platform::map_memory(align_up(size, page_size), is_fully_used);
  if (!keeps_blocks) return allocate_on_heap(size);
  if (size > max_small_size) return large_blocks.allocate(size);
  return per_thread<small_block_cache>().allocate(size);
}

void release_call_memory(void* memory, size_t size) noexcept {
  if (size > max_cached_size) platform::unmap_memory(memory, align_up(size, page_size));
  else if (!keeps_blocks) free_on_heap(memory);
  else if (size > max_small_size) large_blocks.keep(memory);
  else per_thread<small_block_cache>().keep(memory, size);
}

}  // namespace velt
