// A member that nearly always has its default value. Any other value is allocated on the heap, so that the member has
// the size of a pointer.
#pragma once

#include "platform/process_lock.h"

#include <memory>
#include <utility>

namespace velt {

template <class T> class heap_optional {
 public:
  heap_optional() = default;
  heap_optional(T value) { *this = std::move(value); }
  heap_optional(const heap_optional& other) { *this = *other; }
  heap_optional(heap_optional&&) = default;
  heap_optional& operator=(T value) {
    if (value == T()) value_ = nullptr;
    else get_or_create() = std::move(value);
    return *this;
  }
  heap_optional& operator=(const heap_optional& other) { return *this = *other; }
  heap_optional& operator=(heap_optional&&) = default;

  const T& operator*() const {
    return value_ ? *value_ : platform::lazy_static<make_default>();
  }
  const T* operator->() const { return &**this; }
  operator const T&() const { return **this; }
  T* get() { return value_.get(); }            // Returns null if no value is allocated.
  T& get_or_create() {
    if (!value_) value_ = std::make_unique<T>();
    return *value_;
  }

  friend bool operator==(const heap_optional& a, const T& b) { return *a == b; }

 private:
  static const T make_default() { return T(); }
  std::unique_ptr<T> value_;
};

}  // namespace velt
