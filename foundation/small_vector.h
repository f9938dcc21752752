// A vector that stores up to N elements in the object itself. It is meant for lists that are nearly always short, such
// as the sizes of a tensor. The memory of longer lists is kept for later calls.
#pragma once

#include "foundation/call_memory.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <iterator>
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

  // `= default` doesn't compile if T has default member initializers, because of the union.
  small_vector() {}
  explicit small_vector(size_t count, T value = {}) { assign(count, value); }
  small_vector(std::initializer_list<T> elements) { assign(elements.begin(), elements.end()); }
  small_vector(const std::vector<T>& elements) { assign(elements.begin(), elements.end()); }
  template <std::input_iterator It> small_vector(It first, It last) { assign(first, last); }
  small_vector(const small_vector& other) {
    if (other.capacity_ == N) copy_inline(other);
    else assign(other.begin(), other.end());
  }
  small_vector(small_vector&& other) noexcept { move_elements_from(other); }
  small_vector& operator=(const small_vector& other) {
    if (capacity_ == N && other.capacity_ == N) copy_inline(other);
    else if (this != &other) assign(other.begin(), other.end());
    return *this;
  }
  small_vector& operator=(small_vector&& other) noexcept {
    if (this == &other) return *this;
    release();
    move_elements_from(other);
    return *this;
  }
  ~small_vector() { release(); }

  operator std::vector<T>() const { return {begin(), end()}; }

  T* data() { return capacity_ == N ? inline_ : heap_; }
  const T* data() const { return capacity_ == N ? inline_ : heap_; }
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
  // The inserted elements must not be elements of this vector.
  T* insert(const T* before, size_t count, T value) {
    return std::fill_n(insert_uninitialized(before, count), count, value) - count;
  }
  T* insert(const T* before, T value) { return insert(before, 1, value); }
  template <std::input_iterator It> T* insert(const T* before, It first, It last) {
    const auto count = static_cast<size_t>(std::distance(first, last));
    T* inserted = insert_uninitialized(before, count);
    std::transform(first, last, inserted, [](const auto& element) { return static_cast<T>(element); });
    return inserted;
  }
  T* erase(const T* first, const T* last) {
    T* erased_begin = begin() + (first - begin());
    std::copy(last, static_cast<const T*>(end()), erased_begin);
    size_ -= static_cast<uint32_t>(last - first);
    return erased_begin;
  }
  T* erase(const T* element) { return erase(element, element + 1); }

  friend bool operator==(const small_vector& a, const small_vector& b) { return std::ranges::equal(a, b); }
  friend bool operator==(const small_vector& a, const std::vector<T>& b) { return std::ranges::equal(a, b); }

 private:
  // Inserts `count` elements before the element `before`, and returns a pointer to the first of them. The caller has to
  // write them.
  T* insert_uninitialized(const T* before, size_t count) {
    const size_t position = static_cast<size_t>(before - data());
    const size_t new_size = size_ + count;
    if (new_size > capacity_) grow(new_size);
    T* const inserted = data() + position;
    std::copy_backward(inserted, data() + size_, data() + new_size);
    size_ = static_cast<uint32_t>(new_size);
    return inserted;
  }
  void grow(size_t min_capacity) {
    const size_t capacity = std::max<size_t>(min_capacity, size_t{2} * capacity_);
    T* new_elements = call_allocator<T>().allocate(capacity);
    std::copy(begin(), end(), new_elements);
    release();
    heap_ = new_elements;
    capacity_ = static_cast<uint32_t>(capacity);
  }
  void release() {
    if (capacity_ != N) call_allocator<T>().deallocate(heap_, capacity_);
  }
  void move_elements_from(small_vector& other) {
    if (other.capacity_ == N) return copy_inline(other);
    size_ = std::exchange(other.size_, 0);
    capacity_ = std::exchange(other.capacity_, N);
    heap_ = other.heap_;
  }
  // Copies the elements that are stored in the object itself. If `inline_` has at most 64 bytes, copies all N elements,
  // since a copy of fixed size is faster.
  void copy_inline(const small_vector& other) {
    size_ = other.size_;
    capacity_ = N;
    const size_t copied_elements = sizeof inline_ <= 64 ? N : size_;
    std::memcpy(inline_, other.inline_, sizeof(T) * copied_elements);
  }

  uint32_t size_ = 0, capacity_ = N;               // if the capacity is N, `inline_` is used
  union {
    T inline_[N];
    T* heap_ = nullptr;
  };
};

// The sizes or strides of a tensor.
using size_list = small_vector<int64_t, 4>;

}  // namespace velt
