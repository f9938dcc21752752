// Where a program's objects, names and constants live: one arena that is freed as a whole, the texts of string
// constants, and the data files, mapped. Whoever holds the storage may use all of it.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <memory_resource>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace QEF {

class Storage : public std::enable_shared_from_this<Storage> {
 public:
  static constexpr size_t data_alignment = 64;

  Storage();
  Storage(const Storage&) = delete;
  ~Storage();

  template <class T, class... Parts> T* make(Parts&&... parts) {
    static_assert(std::is_trivially_destructible_v<T>, "the arena runs no destructors");
    return new (arena_.allocate(sizeof(T), alignof(T))) T(std::forward<Parts>(parts)...);
  }
  template <class T> std::span<const T> copy(std::span<const T> elements, size_t alignment = alignof(T)) {
    static_assert(std::is_trivially_destructible_v<T>, "the arena runs no destructors");
    if (elements.empty()) return {};
    T* place = static_cast<T*>(arena_.allocate(elements.size_bytes(), alignment));
    std::uninitialized_copy(elements.begin(), elements.end(), place);
    return {place, elements.size()};
  }
  std::string_view copy(std::string_view text) {
    const auto copied = copy(std::span<const char>(text.data(), text.size()));
    return {copied.data(), copied.size()};
  }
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
  std::pmr::monotonic_buffer_resource arena_;     // its objects may point into everything below
  std::deque<std::vector<std::string>> texts_;
  std::map<std::string, File, std::less<>> files_;        // by name
};

}  // namespace QEF
