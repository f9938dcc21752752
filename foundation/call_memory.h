// Memory that a call needs only while it runs, such as lists and converted copies of tensors. Released blocks are kept
// for later calls, so a call that is repeated with the same sizes allocates nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <vector>

namespace velt {

// Returns an uninitialized block of memory, or null if there isn't enough. It is aligned to 64 bytes, so that no vector
// load crosses a cache line.
//
// - Each thread keeps up to 1 MiB of released blocks of at most 64 KiB.
// - All threads together keep up to 8 released blocks of at most 16 MiB.
// - Larger blocks are mapped in large pages, and aren't kept.
void* allocate_call_memory(size_t size) noexcept;
// Releases a block. `size` must be the size that was passed to `allocate_call_memory`. Any thread may release a block.
void release_call_memory(void* memory, size_t size) noexcept;

// An uninitialized array in such memory.
struct call_memory_deleter {
  size_t size = 0;                             // in bytes
  void operator()(void* memory) const { release_call_memory(memory, size); }
};
template <class T> using call_buffer = std::unique_ptr<T[], call_memory_deleter>;

// Returns null if there isn't enough memory.
template <class T> call_buffer<T> allocate_call_buffer(size_t count, std::nothrow_t) {
  static_assert(std::is_trivially_copyable_v<T>);
  constexpr size_t max_count = PTRDIFF_MAX / sizeof(T);
  if (count > max_count) return nullptr;
  const size_t size = count * sizeof(T);
  return {static_cast<T*>(allocate_call_memory(size)), call_memory_deleter{.size = size}};
}
// Throws std::bad_alloc if there isn't enough memory.
template <class T> call_buffer<T> allocate_call_buffer(size_t count) {
  call_buffer<T> buffer = allocate_call_buffer<T>(count, std::nothrow);
  if (!buffer) throw std::bad_alloc();
  return buffer;
}
using float_buffer = call_buffer<float>;
inline float_buffer allocate_floats(size_t count) { return allocate_call_buffer<float>(count); }

// A vector in such memory, for lists that aren't needed after the call.
template <class T> struct call_allocator {
  using value_type = T;
  call_allocator() = default;
  template <class U> call_allocator(const call_allocator<U>&) {}
  T* allocate(size_t count) {
    constexpr size_t max_count = PTRDIFF_MAX / sizeof(T);
    void* const memory = count <= max_count ? allocate_call_memory(count * sizeof(T)) : nullptr;
    if (!memory) throw std::bad_alloc();
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory, size_t count) noexcept { release_call_memory(memory, count * sizeof(T)); }
  template <class U> bool operator==(const call_allocator<U>&) const { return true; }
};
template <class T> using call_vector = std::vector<T, call_allocator<T>>;

// Base of classes whose objects are allocated in such memory.
struct call_allocated {
  static void* operator new(size_t size) { return call_allocator<std::byte>().allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { release_call_memory(memory, size); }
};

}  // namespace velt
