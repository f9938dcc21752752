// The links between operations and tensors. An operation holds its bindings, sorted by name. The bindings of a tensor
// in one subgraph also form linked lists: one of its producers, and one of its users.
#pragma once

#include "foundation/arena.h"
#include "foundation/small_string.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace velt::graph_compiler {

class Operation;
class OperationDAG;
class Tensor;

// A node of a circular doubly linked list of bindings, or its sentinel.
struct BindingLink { BindingLink *previous_ = nullptr, *next_ = nullptr; };

// A tensor that an operation reads or writes, under a name. Converts to `Tensor*`. A binding is itself a node of its
// tensor's list of users or producers, so adding and removing it takes constant time.
class Binding : BindingLink {
 public:
  Binding() = default;
  Binding(const Binding& other) : tensor_(other.tensor_) {}        // the copy is in no list
  Binding(Binding&& other) noexcept                                // replaces `other` in its list
      : BindingLink{other.previous_, other.next_}, tensor_(other.tensor_), operation_(other.operation_) {
    if (next_) previous_->next_ = next_->previous_ = this;
    other.next_ = nullptr;
  }
  Binding& operator=(const Binding&) = delete;

  operator Tensor*() const { return tensor_; }
  Tensor* operator->() const { return tensor_; }

 private:
  friend class Operation;
  friend class OperationList;
  Tensor* tensor_ = nullptr;
  Operation* operation_ = nullptr;
};

// The bindings of an operation, sorted by name. Most operations have two or three, which are contiguous. Adding or
// removing a binding moves other ones, which invalidates references and iterators.
class Bindings {
 public:
  struct value_type { small_string first; Binding second; };         // name and tensor
  using const_iterator = const value_type*;
  using iterator = const_iterator;

  Bindings() = default;
  Bindings(const Bindings& other) {
    reserve(other.size_);
    for (const value_type& entry : other) new (entries_ + size_++) value_type(entry);
  }
  Bindings& operator=(const Bindings&) = delete;
  ~Bindings() {
    std::destroy_n(entries_, size_);
    arena_release(entries_, capacity_ * sizeof(value_type));
  }

  const value_type* begin() const { return entries_; }
  const value_type* end() const { return entries_ + size_; }
  value_type* begin() { return entries_; }
  value_type* end() { return entries_ + size_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

  const value_type* find(std::string_view name) const {
    if (size_ <= 4) return std::find_if(begin(), end(), [&](const value_type& entry) { return entry.first == name; });
    const value_type* found = begin() + lower_bound(name);
    return found != end() && found->first == name ? found : end();
  }
  bool contains(std::string_view name) const { return find(name) != end(); }

  // Returns the binding with this name, and creates it without a tensor if it doesn't exist.
  Binding& find_or_insert(std::string_view name);
  void remove(const value_type* entry);
  template <class F> void remove_if(F&& predicate) {
    value_type* destination = entries_;
    for (value_type& entry : *this) {
      const bool is_kept = !predicate(entry);
      if (is_kept && destination != &entry) std::construct_at(destination, std::move(entry));
      if (!is_kept || destination != &entry) std::destroy_at(&entry);
      destination += is_kept;
    }
    size_ = static_cast<uint32_t>(destination - entries_);
  }

 private:
  size_t lower_bound(std::string_view name) const;                 // index of the first name that isn't less
  void reserve(size_t capacity);

  value_type* entries_ = nullptr;
  uint32_t size_ = 0, capacity_ = 0;
};

// The operations that use or produce a tensor, in the order in which they were bound to it. An operation that binds the
// tensor twice is listed twice. Binding and unbinding change the list: iterate over `snapshot()` if the loop does that.
class OperationList {
 public:
  class iterator {
   public:
    using value_type = Operation*;
    using reference = Operation*;
    using difference_type = std::ptrdiff_t;
    using iterator_category = std::forward_iterator_tag;
    iterator() = default;
    explicit iterator(const BindingLink* link) : link_(link) {}
    Operation* operator*() const { return static_cast<const Binding*>(link_)->operation_; }
    iterator& operator++() { return link_ = link_->next_, *this; }
    iterator operator++(int) { const iterator previous = *this; return ++*this, previous; }
    bool operator==(const iterator&) const = default;

   private:
    const BindingLink* link_ = nullptr;
  };
  using const_iterator = iterator;
  using value_type = Operation*;

  OperationList() = default;
  OperationList(const OperationList&) = delete;

  iterator begin() const { return iterator(sentinel_.next_); }
  iterator end() const { return iterator(&sentinel_); }
  bool empty() const { return begin() == end(); }
  // Whether the list has exactly, or more than, `count` entries. Both functions read at most count + 1 entries.
  bool has_exactly(size_t count) const { return count_up_to(count + 1) == count; }
  bool has_more_than(size_t count) const { return count_up_to(count + 1) > count; }
  Operation* front() const { return *begin(); }
  Operation* back() const { return *iterator(sentinel_.previous_); }
  std::vector<Operation*> snapshot() const { return {begin(), end()}; }

 private:
  friend class OperationDAG;
  size_t count_up_to(size_t limit) const {
    size_t count = 0;
    for (iterator it = begin(); count < limit && it != end(); ++it) ++count;
    return count;
  }
  void append(Operation* operation, Binding& binding) {
    binding.operation_ = operation;
    binding.previous_ = sentinel_.previous_;
    binding.next_ = &sentinel_;
    binding.previous_->next_ = sentinel_.previous_ = &binding;
  }
  void remove(Binding& binding) {
    binding.previous_->next_ = binding.next_;
    binding.next_->previous_ = binding.previous_;
    binding.next_ = nullptr;
  }

  BindingLink sentinel_{&sentinel_, &sentinel_};
};
struct TensorBindings { OperationList producers, users; };

}  // namespace velt::graph_compiler
