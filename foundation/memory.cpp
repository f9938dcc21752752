/*
 * Hands out memory from several sources: functions that the caller supplies, the system heap,
 * memory for the duration of a call, and a preallocated arena; it also maps files for reading.
 * Allocations of size 0 return null without a message, while failed ones log a message and return
 * null. Threads can share an arena, because its counter `used` and its flag `busy` are only
 * changed atomically. Scratch memory holds `busy` from a successful claim until its release, so
 * the two calls have to be paired, with the same size.
 */
#include "foundation/memory.h"

#include "foundation/call_memory.h"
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

constexpr size_t default_alignment = 64, scratch_granularity = 4096;

void* allocate_aligned(const filter_parameters* parameters, size_t alignment, size_t size) {
  void* memory = nullptr;
  // posix_memalign rejects alignments smaller than a pointer, so these are raised; an alignment of
  // 1 becomes 8 on x86-64.
  const int error = parameters && parameters->allocate
                        ? parameters->allocate(&memory, alignment, size)
                        : posix_memalign(&memory, std::max(alignment, sizeof(void*)), size);
  return error == 0 ? memory : nullptr;
}

// Returns null after a failure.
void* reallocate(const growing_filter_parameters* parameters, void* memory, size_t size) {
  const bool uses_system_memory = !parameters || !parameters->allocate;
  if (uses_system_memory) return std::realloc(memory, size);
  // Memory from the caller's own allocator must not reach std::realloc, so without a matching
  // function the request fails.
  if (!parameters->reallocate) return nullptr;
  void* resized_memory = memory;
  const int error = parameters->reallocate(&resized_memory, default_alignment, size);
  return error == 0 ? resized_memory : nullptr;
}

// Allocates memory from the arena. If the arena has less than `size` bytes left, logs `error_message` and returns null.
void* allocate_from_arena(prealloc_arena& arena, size_t size, const char* error_message) {
  // Claims first and checks afterwards, so that two threads can't get the same bytes. With
  // capacity 100 and 80 bytes used, a claim of 30 fails because only 20 are left, and is then
  // undone.
  const std::atomic_ref used(arena.used);
  const uint64_t old_used = used.fetch_add(size);
  // Another thread's claim that is about to be undone can push `used` above the capacity. The
  // first comparison keeps the subtraction from wrapping around, and subtracting instead of adding
  // avoids an overflow for a huge `size`.
  const bool has_enough_memory = old_used <= arena.capacity && size <= arena.capacity - old_used;
  if (has_enough_memory) return static_cast<std::byte*>(arena.base) + old_used;
  used.fetch_sub(size);
  return report_failure<nullptr>(error_message);
}

// Updates the amount of scratch memory in an arena that only measures how much memory is needed.
void measure_scratch(prealloc_arena& arena, size_t size) {
  // Keeps the maximum instead of the sum, because calls use scratch memory one after another.
  // Sizes of 5000 and 3000 bytes round up to 8192 and 4096, and leave 8192.
  const uint64_t required_size = align_up(uint64_t{size}, uint64_t{scratch_granularity});
  const std::atomic_ref used(arena.used);
  uint64_t old_used = used.load();
  // A failed exchange loads the current value into `old_used`, so the loop ends as soon as another
  // thread has stored a sufficient size.
  while (old_used < required_size && !used.compare_exchange_weak(old_used, required_size)) {}
}

// Waits until no other call uses the scratch memory of the arena, and reserves it. Returns false if it is still in use
// after about four milliseconds.
bool reserve_scratch(prealloc_arena& arena) {
  constexpr unsigned max_wait_microseconds = 2047;
  const std::atomic_ref is_in_use(arena.busy);
  unsigned wait_microseconds = 0;
  while (is_in_use.exchange(true)) {
    if (wait_microseconds > max_wait_microseconds) return false;
    if (wait_microseconds > 0) std::this_thread::sleep_for(std::chrono::microseconds(wait_microseconds));
    // The waits are 0, 1, 3, 7 and so on up to 2047 microseconds, 4083 in total. The next value,
    // 4095, ends the loop if the flag is still set.
    wait_microseconds = 2 * wait_microseconds + 1;
  }
  return true;
}

}  // namespace

void* filter_alloc(const filter_parameters* parameters, size_t size) {
  if (size == 0) return nullptr;
  if (void* memory = allocate_aligned(parameters, default_alignment, size)) return memory;
  return report_failure<nullptr>("allocation failed, size=%zu", size);
}

void* filter_alloc_aligned(const filter_parameters* parameters, size_t alignment, size_t size) {
  if (size == 0) return nullptr;
  if (void* memory = allocate_aligned(parameters, alignment, size)) return memory;
  return report_failure<nullptr>("allocation failed, size=%zu, align=%zu", size, alignment);
}

void filter_free(const filter_parameters* parameters, void* memory) {
  if (!memory) return;
  if (parameters && parameters->release) parameters->release(memory);
  else std::free(memory);
}

// Allocation and destructor of `call_scratch` both test this condition, so that call memory goes
// back through `release_call_memory` and not through `filter_free`.
static bool has_memory_functions(const filter_parameters& parameters) {
  return parameters.allocate || parameters.release;
}
static void* allocate_scratch(const filter_parameters& parameters, size_t size) {
  if (size == 0 || has_memory_functions(parameters)) return filter_alloc(&parameters, size);
  if (void* memory = allocate_call_memory(size)) return memory;
  return report_failure<nullptr>("allocation failed, size=%zu", size);
}
// If the product has no value, the size becomes 0, and `data` is null without a message.
call_scratch::call_scratch(const filter_parameters& layer_parameters, std::optional<size_t> element_count,
                           size_t element_size)
    : call_scratch(layer_parameters, checked_mul(element_count, element_size).value_or(0)) {}
call_scratch::call_scratch(const filter_parameters& layer_parameters, size_t size)
    : parameters(layer_parameters), data(allocate_scratch(layer_parameters, size)), size_(size) {}
call_scratch::~call_scratch() {
  if (has_memory_functions(parameters)) filter_free(&parameters, data);
  else if (data) release_call_memory(data, size_);
}

// A size of 0 doesn't free `memory`; the caller still owns it. The same holds if std::realloc
// fails.
void* filter_realloc(const growing_filter_parameters* parameters, void* memory, size_t size) {
  if (size == 0) return nullptr;
  if (void* const resized_memory = reallocate(parameters, memory, size)) return resized_memory;
  return report_failure<nullptr>("reallocation failed, size=%zu", size);
}

stored_filter_parameters copy_filter_parameters(const filter_parameters* parameters) {
  stored_filter_parameters copy;
  static_cast<filter_parameters&>(copy) = parameters ? *parameters : filter_parameters{};
  // The flag tells that `parameters` points to the larger, derived struct. Without it, this cast
  // would read beyond the caller's object.
  if (copy.flags & VELTFlagsPreallocatedMemory) copy = *static_cast<const stored_filter_parameters*>(parameters);
  return copy;
}

void* prealloc_claim_persistent(size_t size, prealloc_arena& arena) {
  if (size == 0) return nullptr;
  if (!arena.measure_only) return allocate_from_arena(arena, size, "VELT: memory usage exceeded capacity\n");
  // Measuring adds up persistent sizes, since these blocks exist at the same time. Null is the
  // normal result here, not a failure.
  std::atomic_ref(arena.used).fetch_add(size);
  return nullptr;
}

void* prealloc_claim_scratch(size_t size, prealloc_arena& arena) {
  if (size == 0) return nullptr;
  if (arena.measure_only) {
    measure_scratch(arena, size);
    return nullptr;
  }
  if (!reserve_scratch(arena))
    return report_failure<nullptr>("VELT PreAllocated Memory: failed to claim scratch memory\n");
  void* memory = allocate_from_arena(arena, size, "VELT PreAllocated Memory: memory usage exceeded capacity\n");
  // Without a block, the caller has nothing to release, so the reservation must end here.
  // Otherwise, later claims would wait in vain.
  if (!memory) std::atomic_ref(arena.busy).store(false);
  return memory;
}

void prealloc_release_scratch(prealloc_arena& arena, void* memory, size_t size) {
  // After a claim that returned null, this caller doesn't hold `busy`, and clearing it could end
  // another call's reservation.
  if (!memory) return;
  // The bytes must be returned before the flag is cleared, or the next claim could still find them
  // in use and exceed the capacity.
  std::atomic_ref(arena.used).fetch_sub(size);
  std::atomic_ref(arena.busy).store(false);
}

// Maps a file into memory, for reading. On success, `file` has the address and the size of its content; both are 0 for
// an empty file. If the file can't be opened or mapped, prints a message to standard error and returns false.
bool map_file_read_only(mapped_file& file, const char* path) {
  const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) {
    std::fprintf(stderr, "failed to open file error: %s\n", path);
    return false;
  }
  std::span<const std::byte> bytes;
  const int error = platform::map_read_only(descriptor, bytes);
  // A mapping outlives its file descriptor, so this can close it on success and failure alike.
  close(descriptor);
  if (error != 0) {
    std::fprintf(stderr, "mmap of file failed with error: %s\n", path);
    return false;
  }
  file = {.data = bytes.data(), .size = bytes.size()};
  return true;
}

void unmap_file(mapped_file& file) {
  platform::unmap_read_only({static_cast<const std::byte*>(file.data), file.size});
  file = {};
}

}  // namespace velt
