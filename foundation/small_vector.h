// A vector that stores up to N elements in the object itself. For the many lists that are nearly always short, such as
// the sizes of a tensor: they need no allocation, and are in the cache together with their owner.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <ranges>
#include <type_traits>
#include <utility>
#include <vector>

namespace velt {

template <class T, uint32_t N> class small_vector {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  using value_type = T;
  using iterator = T*;
  using const_iterator = const T*;
  using size_type = size_t;
  using difference_type = ptrdiff_t;
  using reference = T&;
  using const_reference = const T&;

  small_vector() {}                                  // `= default` refuses elements with initial values
  explicit small_vector(size_t count, T value = {}) { assign(count, value); }
  small_vector(std::initializer_list<T> elements) { assign(elements.begin(), elements.end()); }
  small_vector(const std::vector<T>& elements) { assign(elements.begin(), elements.end()); }
  template <std::input_iterator It> small_vector(It first, It last) { assign(first, last); }
  small_vector(const small_vector& other) {
    if (other.capacity_ == N) copy_here(other);
    else assign(other.begin(), other.end());
  }
  small_vector(small_vector&& other) noexcept { take(other); }
  small_vector& operator=(const small_vector& other) {
    if (capacity_ == N && other.capacity_ == N) copy_here(other);
    else if (this != &other) assign(other.begin(), other.end());
    return *this;
  }
  small_vector& operator=(small_vector&& other) noexcept {
    if (this != &other) release(), take(other);
    return *this;
  }
  ~small_vector() { release(); }

  operator std::vector<T>() const { return {begin(), end()}; }

  T* data() { return capacity_ == N ? here_ : elsewhere_; }
  const T* data() const { return capacity_ == N ? here_ : elsewhere_; }
  T* begin() { return data(); }
  T* end() { return data() + size_; }
  const T* begin() const { return data(); }
  const T* end() const { return data() + size_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T& operator[](size_t i) { return data()[i]; }
  const T& operator[](size_t i) const { return data()[i]; }
  T& front() { return *begin(); }
  const T& front() const { return *begin(); }
  T& back() { return end()[-1]; }
  const T& back() const { return end()[-1]; }

  void clear() { size_ = 0; }
  void push_back(T value) { insert(end(), 1, value); }
  void pop_back() { --size_; }
  void resize(size_t count, T value = {}) {
    if (count > size_) insert(end(), count - size_, value);
    size_ = static_cast<uint32_t>(count);
  }
  void assign(size_t count, T value) {
    clear();
    insert(end(), count, value);
  }
  template <std::input_iterator It> void assign(It first, It last) {
    clear();
    insert(end(), first, last);
  }
  // The new elements must not come from the vector itself.
  T* insert(const T* before, size_t count, T value) { return std::fill_n(open(before, count), count, value) - count; }
  T* insert(const T* before, T value) { return insert(before, 1, value); }
  template <std::input_iterator It> T* insert(const T* before, It first, It last) {
    const auto count = static_cast<size_t>(std::distance(first, last));
    T* place = open(before, count);
    std::transform(first, last, place, [](const auto& element) { return static_cast<T>(element); });
    return place;
  }
  T* erase(const T* first, const T* last) {
    T* place = begin() + (first - begin());
    std::copy(last, static_cast<const T*>(end()), place);
    size_ -= static_cast<uint32_t>(last - first);
    return place;
  }
  T* erase(const T* element) { return erase(element, element + 1); }

  friend bool operator==(const small_vector& a, const small_vector& b) { return std::ranges::equal(a, b); }
  friend bool operator==(const small_vector& a, const std::vector<T>& b) { return std::ranges::equal(a, b); }

 private:
  // Makes room for new elements, which the caller has to write.
  T* open(const T* before, size_t count) {
    const size_t position = static_cast<size_t>(before - data()), size = size_ + count;
    if (size > capacity_) grow(size);
    T* place = data() + position;
    std::copy_backward(place, data() + size_, data() + size);
    size_ = static_cast<uint32_t>(size);
    return place;
  }
  void grow(size_t size) {
    const size_t capacity = std::max<size_t>(size, size_t{2} * capacity_);
    T* larger = std::allocator<T>().allocate(capacity);
    std::copy(begin(), end(), larger);
    release();
    elsewhere_ = larger;
    capacity_ = static_cast<uint32_t>(capacity);
  }
  void release() {
    if (capacity_ != N) std::allocator<T>().deallocate(elsewhere_, capacity_);
  }
  void take(small_vector& other) {
    if (other.capacity_ == N) return copy_here(other);
    size_ = std::exchange(other.size_, 0);
    capacity_ = std::exchange(other.capacity_, N);
    elsewhere_ = other.elsewhere_;
  }
  // Copying all N elements at once is faster than copying a few one by one.
  void copy_here(const small_vector& other) {
    size_ = other.size_;
    capacity_ = N;
    std::memcpy(here_, other.here_, sizeof(T) * (sizeof here_ <= 64 ? N : size_));
  }

  uint32_t size_ = 0, capacity_ = N;               // a capacity of N means that the elements are in `here_`
  union {
    T here_[N];
    T* elsewhere_ = nullptr;
  };
};

// Sizes or strides of a tensor.
using size_list = small_vector<int64_t, 4>;

}  // namespace velt
