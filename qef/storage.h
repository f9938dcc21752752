// Where a program lies: its objects and names in one arena, its types and constants in a storage of their own, which
// outlives the program for whoever needs a value.
#pragma once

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

// Memory for objects that are freed all together.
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
    T* place = static_cast<T*>(allocate(elements.size_bytes(), alignment));
    std::uninitialized_copy(elements.begin(), elements.end(), place);
    return {place, elements.size()};
  }
  std::string_view copy(std::string_view text) {
    const auto copied = copy(std::span<const char>(text.data(), text.size()));
    return {copied.data(), copied.size()};
  }

 private:
  struct Block { std::byte* start; size_t size; };
  void* allocate(size_t size, size_t alignment) {
    std::byte* place = next_ + (-reinterpret_cast<uintptr_t>(next_) & (alignment - 1));
    if (!next_ || size > static_cast<size_t>(end_ - next_) || place > end_ - size) place = begin_block(size, alignment);
    next_ = place + size;
    return place;
  }
  std::byte* begin_block(size_t size, size_t alignment);

  std::byte *next_ = nullptr, *end_ = nullptr;
  std::vector<Block> blocks_;
};

// Types, values, the texts of string constants, and the data files, mapped. Whoever holds the storage may use all of
// it.
class Storage : public Arena, public std::enable_shared_from_this<Storage> {
 public:
  static constexpr size_t data_alignment = 64;

  Storage() = default;
  ~Storage();

  std::span<const std::string> keep(std::vector<std::string> texts) { return texts_.emplace_back(std::move(texts)); }

  struct File {
    std::string path;
    std::span<const std::byte> bytes;

    // Whether all bytes from begin to end are 0 or 1. Each is looked at once, however many constants use it.
    bool holds_truth_values(size_t begin, size_t end);
    std::map<size_t, size_t> truth_values;            // begins and ends of parts known to be good
  };
  // The file of this name in the folder, mapped read-only at the first call. On failure null, and a text for `error`.
  File* map(const std::string& folder, std::string_view name, std::string& error);

 private:
  std::deque<std::vector<std::string>> texts_;
  std::map<std::string, File, std::less<>> files_;        // by name
};

}  // namespace QEF
