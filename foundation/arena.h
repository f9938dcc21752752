// An arena allocator for many small objects that are released at about the same time, such as those of a compilation.
// Each thread fills blocks of memory one after another. A block is unmapped when its last object has been released. Any
// thread may release an object.
#pragma once

#include <cstddef>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace velt {

void* arena_allocate(size_t size);             // Allocates memory that is aligned to 16 bytes. Throws std::bad_alloc.
// `size` is the size that was allocated or, after a successful `arena_resize_in_place`, the new one.
void arena_release(void* memory, size_t size) noexcept;
// Resizes the object that the calling thread allocated last, without moving it. Returns false and changes nothing if
// another object follows it, its block is full, or the new size exceeds 16 KiB.
bool arena_resize_in_place(void* memory, size_t size, size_t new_size) noexcept;

// An allocator for standard containers that allocates in the arena.
template <class T> struct arena_allocator {
  using value_type = T;
  arena_allocator() = default;
  template <class U> arena_allocator(const arena_allocator<U>&) {}
  T* allocate(size_t count) { return static_cast<T*>(arena_allocate(count * sizeof(T))); }
  void deallocate(T* memory, size_t count) noexcept { arena_release(memory, count * sizeof(T)); }
  template <class U> bool operator==(const arena_allocator<U>&) const { return true; }
};

// Hash tables in the arena, for tables that are released as a whole, such as those of a compiler pass.
template <class Key, class Value>
using arena_map =
    std::unordered_map<Key, Value, std::hash<Key>, std::equal_to<Key>, arena_allocator<std::pair<const Key, Value>>>;
template <class Key>
using arena_set = std::unordered_set<Key, std::hash<Key>, std::equal_to<Key>, arena_allocator<Key>>;

// Base of classes whose objects are allocated in the arena.
struct arena_allocated {
  static void* operator new(size_t size) { return arena_allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { arena_release(memory, size); }
};

}  // namespace velt
