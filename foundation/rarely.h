// A member that nearly all objects leave empty. It takes the room of a pointer until it gets a value.
#pragma once

#include "platform/process_lock.h"

#include <memory>
#include <utility>

namespace velt {

template <class T> class rarely {
 public:
  rarely() = default;
  rarely(T value) { *this = std::move(value); }
  rarely(const rarely& other) { *this = *other; }
  rarely(rarely&&) = default;
  rarely& operator=(T value) {
    if (value == T()) value_ = nullptr;
    else edit() = std::move(value);
    return *this;
  }
  rarely& operator=(const rarely& other) { return *this = *other; }
  rarely& operator=(rarely&&) = default;

  const T& operator*() const {
    return value_ ? *value_ : platform::made_once<make_nothing>();
  }
  const T* operator->() const { return &**this; }
  operator const T&() const { return **this; }
  T* get() { return value_.get(); }            // null while it is empty
  T& edit() { return value_ ? *value_ : *(value_ = std::make_unique<T>()); }

  friend bool operator==(const rarely& a, const T& b) { return *a == b; }

 private:
  static const T make_nothing() { return T(); }
  std::unique_ptr<T> value_;
};

}  // namespace velt
