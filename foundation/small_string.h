// A string that takes 16 bytes and stores up to 15 characters in the object itself. For names: very many objects have
// one, and nearly all are short. std::string takes twice the memory.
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
    if (lies_here() && other.lies_here()) std::memcpy(bytes_, other.bytes_, sizeof bytes_);
    else assign(std::string_view(other));
    return *this;
  }
  small_string& operator=(small_string&& other) noexcept { return swap(other), *this; }
  ~small_string() {
    if (!lies_here()) delete[] elsewhere().start;
  }

  const char* c_str() const { return lies_here() ? bytes_ : elsewhere().start; }
  size_t size() const { return lies_here() ? size_t(room - bytes_[room]) : elsewhere().size; }
  bool starts_with(std::string_view text) const { return std::string_view(*this).starts_with(text); }
  bool empty() const { return bytes_[room] == room; }

  operator std::string_view() const { return {c_str(), size()}; }
  operator std::string() const { return std::string(c_str(), size()); }
  friend bool operator==(const small_string& a, const std::convertible_to<std::string_view> auto& b) {
    return std::string_view(a) == std::string_view(b);
  }
  friend std::string operator+(const small_string& a, std::string_view b) { return std::string(a).append(b); }
  friend std::string operator+(std::string_view a, const small_string& b) { return std::string(a).append(b); }
  friend std::ostream& operator<<(std::ostream& out, const small_string& text) { return out << std::string_view(text); }

 private:
  static constexpr int room = 15, far = -1;
  struct far_text { char* start; uint32_t size; };

  bool lies_here() const { return bytes_[room] != far; }
  far_text elsewhere() const {
    far_text text;
    std::memcpy(&text, bytes_, sizeof text.start + sizeof text.size);
    return text;
  }
  void swap(small_string& other) { std::swap(bytes_, other.bytes_); }
  void assign(std::string_view text) {
    small_string made;
    char* start = made.bytes_;
    if (text.size() > size_t(room)) {
      const far_text there{start = new char[text.size() + 1](), uint32_t(text.size())};
      std::memcpy(made.bytes_, &there, sizeof there.start + sizeof there.size);
      made.bytes_[room] = far;
    } else {
      made.bytes_[room] = char(room - text.size());
    }
    if (!text.empty()) std::memcpy(start, text.data(), text.size());
    swap(made);
  }

  // The last byte is the number of characters that would still fit. After a text of 15 characters it is 0, and so
  // terminates the text.
  char bytes_[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, room};
};

}  // namespace velt
