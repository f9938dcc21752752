// Memory for many small objects that are made one after the other and die together, as those of a compilation. They
// lie in blocks in the order in which they were made; a block goes back to the system when its last object has died.
// Objects may be released by another thread than the one that made them.
#pragma once

#include <cstddef>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace velt {

void* arena_allocate(size_t size);             // aligned to 16 bytes; throws std::bad_alloc
void arena_release(void* memory, size_t size) noexcept;
// Makes memory larger or smaller where it lies; false, and nothing has changed, when something lies behind it.
bool arena_resize(void* memory, size_t size, size_t wanted) noexcept;

// For containers.
template <class T> struct arena_allocator {
  using value_type = T;
  arena_allocator() = default;
  template <class U> arena_allocator(const arena_allocator<U>&) {}
  T* allocate(size_t count) { return static_cast<T*>(arena_allocate(count * sizeof(T))); }
  void deallocate(T* memory, size_t count) noexcept { arena_release(memory, count * sizeof(T)); }
  template <class U> bool operator==(const arena_allocator<U>&) const { return true; }
};

// Tables whose entries come and go together, as those of a pass.
template <class Key, class Value>
using arena_map =
    std::unordered_map<Key, Value, std::hash<Key>, std::equal_to<Key>, arena_allocator<std::pair<const Key, Value>>>;
template <class Key>
using arena_set = std::unordered_set<Key, std::hash<Key>, std::equal_to<Key>, arena_allocator<Key>>;

// Base of classes whose objects lie in such blocks.
struct arena_allocated {
  static void* operator new(size_t size) { return arena_allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { arena_release(memory, size); }
};

}  // namespace velt
