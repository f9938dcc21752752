#include "foundation/memory.h"

#include "foundation/checked.h"
#include "foundation/message.h"
#include "platform/mapping.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

namespace velt {
namespace {

constexpr size_t usual_alignment = 64, scratch_unit = 4096;

void* allocate(const filter_parameters* parameters, size_t alignment, size_t size) {
  void* memory = nullptr;
  const int error = parameters && parameters->allocate
                        ? parameters->allocate(&memory, alignment, size)
                        : posix_memalign(&memory, std::max(alignment, sizeof(void*)), size);
  return error == 0 ? memory : nullptr;
}

// Takes `size` more bytes of the arena, or none.
void* claim(prealloc_arena& arena, size_t size, const char* complaint) {
  const std::atomic_ref used(arena.used);
  const uint64_t before = used.fetch_add(size);
  if (before <= arena.capacity && size <= arena.capacity - before) return static_cast<std::byte*>(arena.base) + before;
  used.fetch_sub(size);
  return refuse<nullptr>(complaint);
}

}  // namespace

void* filter_alloc(const filter_parameters* parameters, size_t size) {
  if (size == 0) return nullptr;
  if (void* memory = allocate(parameters, usual_alignment, size)) return memory;
  return refuse<nullptr>("allocation failed, size=%zu", size);
}

void* filter_alloc_aligned(const filter_parameters* parameters, size_t alignment, size_t size) {
  if (size == 0) return nullptr;
  if (void* memory = allocate(parameters, alignment, size)) return memory;
  return refuse<nullptr>("allocation failed, size=%zu, align=%zu", size, alignment);
}

void filter_free(const filter_parameters* parameters, void* memory) {
  if (!memory) return;
  if (parameters && parameters->release) parameters->release(memory);
  else std::free(memory);
}

call_memory::call_memory(const filter_parameters& from, std::optional<size_t> count, size_t size)
    : parameters(from), data(filter_alloc(&from, checked_mul(count, size).value_or(0))) {}

void* filter_realloc(const growing_filter_parameters* parameters, void* memory, size_t size) {
  if (size == 0) return nullptr;
  void* resized = memory;
  const bool done = parameters && parameters->allocate
                        ? parameters->reallocate && parameters->reallocate(&resized, usual_alignment, size) == 0
                        : (resized = std::realloc(memory, size)) != nullptr;
  if (done && resized) return resized;
  return refuse<nullptr>("reallocation failed, size=%zu", size);
}

kept_filter_parameters copy_filter_parameters(const filter_parameters* parameters) {
  kept_filter_parameters copy;
  static_cast<filter_parameters&>(copy) = parameters ? *parameters : filter_parameters{};
  if (copy.flags & VELTFlagsPreallocatedMemory) copy = *static_cast<const kept_filter_parameters*>(parameters);
  return copy;
}

void* prealloc_claim_persistent(size_t size, prealloc_arena& arena) {
  if (size == 0) return nullptr;
  if (!arena.measure_only) return claim(arena, size, "VELT: memory usage exceeded capacity\n");
  std::atomic_ref(arena.used).fetch_add(size);
  return nullptr;
}

void* prealloc_claim_scratch(size_t size, prealloc_arena& arena) {
  if (size == 0) return nullptr;
  if (arena.measure_only) {
    const uint64_t needed = align_up(uint64_t{size}, uint64_t{scratch_unit});
    const std::atomic_ref used(arena.used);
    uint64_t seen = used.load();
    while (seen < needed && !used.compare_exchange_weak(seen, needed)) {}
    return nullptr;
  }
  const std::atomic_ref busy(arena.busy);
  for (unsigned wait = 0; busy.exchange(true); wait = 2 * wait + 1) {
    if (wait > 2047) return refuse<nullptr>("VELT PreAllocated Memory: failed to claim scratch memory\n");
    if (wait > 0) std::this_thread::sleep_for(std::chrono::microseconds(wait));
  }
  void* memory = claim(arena, size, "VELT PreAllocated Memory: memory usage exceeded capacity\n");
  if (!memory) busy.store(false);
  return memory;
}

void prealloc_release_scratch(prealloc_arena& arena, void* memory, size_t size) {
  if (!memory) return;
  std::atomic_ref(arena.used).fetch_sub(size);
  std::atomic_ref(arena.busy).store(false);
}

bool map_file_read_only(mapped_file& file, const char* path) {
  const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return std::fprintf(stderr, "failed to open file error: %s\n", path), false;
  std::span<const std::byte> bytes;
  const int error = platform::map_read_only(descriptor, bytes);
  close(descriptor);
  if (error != 0) return std::fprintf(stderr, "mmap of file failed with error: %s\n", path), false;
  file = {bytes.data(), bytes.size()};
  return true;
}

void unmap_file(mapped_file& file) {
  platform::unmap({static_cast<const std::byte*>(file.data), file.size});
  file = {};
}

}  // namespace velt
