// A string of 16 bytes that stores up to 15 characters without an allocation. It is meant for names, of which there are
// very many, nearly all short. std::string has 32 bytes.
#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>

namespace velt {

class alignas(8) small_string {
 public:
  small_string() = default;
  small_string(const std::convertible_to<std::string_view> auto& text) { assign(text); }
  small_string(const small_string& other) { *this = other; }
  small_string(small_string&& other) noexcept { swap(other); }
  small_string& operator=(const small_string& other) {
    if (this == &other) return *this;
    if (is_inline() && other.is_inline()) std::memcpy(bytes_, other.bytes_, sizeof bytes_);
    else assign(std::string_view(other));
    return *this;
  }
  small_string& operator=(small_string&& other) noexcept {
    swap(other);
    return *this;
  }
  ~small_string() {
    if (!is_inline()) delete[] load_heap_text().start;
  }

  const char* c_str() const { return is_inline() ? bytes_ : load_heap_text().start; }
  size_t size() const {
    return is_inline() ? size_t(inline_capacity - bytes_[inline_capacity]) : load_heap_text().size;
  }
  bool starts_with(std::string_view text) const { return std::string_view(*this).starts_with(text); }
  bool empty() const { return bytes_[inline_capacity] == inline_capacity; }

  operator std::string_view() const { return {c_str(), size()}; }
  operator std::string() const { return std::string(c_str(), size()); }
  friend bool operator==(const small_string& a, const std::convertible_to<std::string_view> auto& b) {
    return std::string_view(a) == std::string_view(b);
  }
  friend std::string operator+(const small_string& a, std::string_view b) { return std::string(a).append(b); }
  friend std::string operator+(std::string_view a, const small_string& b) { return std::string(a).append(b); }
  friend std::ostream& operator<<(std::ostream& out, const small_string& text) { return out << std::string_view(text); }

 private:
  static constexpr int inline_capacity = 15, heap_marker = -1;
  struct heap_text { char* start; uint32_t size; };

  bool is_inline() const { return bytes_[inline_capacity] != heap_marker; }
  heap_text load_heap_text() const {
    heap_text text;
    std::memcpy(&text, bytes_, sizeof text.start + sizeof text.size);
    return text;
  }
  void swap(small_string& other) { std::swap(bytes_, other.bytes_); }
  void assign(std::string_view text) {
    small_string result;
    char* start = result.bytes_;
    if (text.size() > size_t(inline_capacity)) start = result.allocate_heap_text(text.size());
    else result.bytes_[inline_capacity] = char(inline_capacity - text.size());
    if (!text.empty()) std::memcpy(start, text.data(), text.size());
    swap(result);
  }
  // Allocates memory for a string of this size and its terminating null, and returns a pointer to it. The caller has to
  // write the string. This object must not own memory yet.
  char* allocate_heap_text(size_t size) {
    const heap_text allocated{.start = new char[size + 1](), .size = uint32_t(size)};
    std::memcpy(bytes_, &allocated, sizeof allocated.start + sizeof allocated.size);
    bytes_[inline_capacity] = heap_marker;
    return allocated.start;
  }

  // The last byte is the number of unused characters, or `heap_marker`. For a string of 15 characters it is 0, and is
  // also the terminating null.
  char bytes_[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, inline_capacity};
};

}  // namespace velt
