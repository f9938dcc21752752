// The memory of a parsed program, which describes a model. Operations, blocks and names are in an `Arena`. Types and
// constants are in a separate `Storage`, which stays valid as long as a caller shares one of its values.
#pragma once

#include "foundation/checked.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <deque>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace QEF {

// Allocates objects that are all freed together, without running destructors.
class Arena {
 public:
  Arena() = default;
  Arena(const Arena&) = delete;
  ~Arena();

  template <class T, class... Parts> T* make(Parts&&... parts) {
    static_assert(std::is_trivially_destructible_v<T>, "the arena runs no destructors");
    return new (allocate(sizeof(T), alignof(T))) T(std::forward<Parts>(parts)...);
  }
  template <class T> std::span<const T> copy(std::span<const T> elements, size_t alignment = alignof(T)) {
    static_assert(std::is_trivially_destructible_v<T>, "the arena runs no destructors");
    if (elements.empty()) return {};
    T* copy_start = static_cast<T*>(allocate(elements.size_bytes(), alignment));
    std::uninitialized_copy(elements.begin(), elements.end(), copy_start);
    return {copy_start, elements.size()};
  }
  std::string_view copy(std::string_view text) {
    const auto copied = copy(std::span<const char>(text.data(), text.size()));
    return {copied.data(), copied.size()};
  }

 private:
  struct Block { std::byte* start; size_t size; };
  void* allocate(size_t size, size_t alignment) {
    std::byte* address = align_address(next_, alignment);
    const bool fits = next_ && size <= static_cast<size_t>(end_ - next_) && address <= end_ - size;
    if (!fits) address = start_new_block(size, alignment);
    next_ = address + size;
    return address;
  }
  // Returns the first multiple of `alignment`, a power of two, that isn't less than `address`.
  static std::byte* align_address(std::byte* address, size_t alignment) {
    const uintptr_t number = reinterpret_cast<uintptr_t>(address);
    return address + (velt::align_up<uintptr_t>(number, alignment) - number);
  }
  std::byte* start_new_block(size_t size, size_t alignment);

  std::byte *next_ = nullptr, *end_ = nullptr;          // the free part of the last block
  std::vector<Block> blocks_;
};

// Contains types, constants, strings, and mapped data files. All of them stay valid as long as a shared pointer to the
// storage exists.
class Storage : public Arena, public std::enable_shared_from_this<Storage> {
 public:
  static constexpr size_t data_alignment = 64;

  Storage() = default;
  ~Storage();

  std::span<const std::string> store_strings(std::vector<std::string> strings) {
    return strings_.emplace_back(std::move(strings));
  }

  struct File {
    std::string path;
    std::span<const std::byte> bytes;

    // Whether all bytes of the file in [begin, end) are 0 or 1. Results are cached in `checked_ranges`, so that each
    // byte is read only once, even if many constants use the same data.
    bool contains_only_booleans(size_t begin, size_t end);
    std::map<size_t, size_t> checked_ranges;          // begin and end of ranges that are known to contain only 0 and 1
  };
  // Returns a file in this folder, which the first call maps into memory. On failure, sets `error` and returns null.
  File* map_file(const std::string& folder, std::string_view name, std::string& error);

 private:
  std::deque<std::vector<std::string>> strings_;
  std::map<std::string, File, std::less<>> files_;        // mapped files by name
};

}  // namespace QEF
