// Bindings connect operations with tensors. An operation holds its bindings in an array, sorted by name. For each
// subgraph, a tensor has two linked lists of bindings: those of the operations that produce the tensor, and those of
// the operations that use it.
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

// A named operand of an operation: a pointer to the input or output tensor, with conversion to `Tensor*`. Each binding
// is also a node in the list of users or producers of its tensor, so that adding and removing a binding takes constant
// time.
class OperandBinding : BindingLink {
 public:
  OperandBinding() = default;
  // The copy isn't added to the tensor's list of users or producers.
  OperandBinding(const OperandBinding& other) : tensor_(other.tensor_) {}
  // The new binding replaces `other` in the tensor's list.
  OperandBinding(OperandBinding&& other) noexcept
      : BindingLink{.previous_ = other.previous_, .next_ = other.next_}, tensor_(other.tensor_),
        operation_(other.operation_) {
    const bool is_in_list = next_ != nullptr;
    if (is_in_list) {
      previous_->next_ = this;
      next_->previous_ = this;
    }
    other.next_ = nullptr;
  }
  OperandBinding& operator=(const OperandBinding&) = delete;

  operator Tensor*() const { return tensor_; }
  Tensor* operator->() const { return tensor_; }

 private:
  friend class Operation;
  friend class OperationList;
  Tensor* tensor_ = nullptr;
  Operation* operation_ = nullptr;
};

// The input or output bindings of an operation, in an array that is sorted by operand name. Adding or removing an entry
// moves all entries after it, which invalidates references and iterators.
class OperandBindings {
 public:
  // `first` is the operand's name, `second` its tensor.
  struct value_type { small_string first; OperandBinding second; };
  using const_iterator = const value_type*;
  using iterator = const_iterator;

  OperandBindings() = default;
  OperandBindings(const OperandBindings& other) {
    reserve(other.size_);
    for (const value_type& entry : other) new (entries_ + size_++) value_type(entry);
  }
  OperandBindings& operator=(const OperandBindings&) = delete;
  ~OperandBindings() {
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
    constexpr uint32_t max_linear_search_size = 4;
    if (size_ <= max_linear_search_size)
      return std::find_if(begin(), end(), [&](const value_type& entry) { return entry.first == name; });
    const value_type* candidate = begin() + find_insertion_index(name);
    return candidate != end() && candidate->first == name ? candidate : end();
  }
  bool contains(std::string_view name) const { return find(name) != end(); }

  // Returns the binding with this name, and creates it without a tensor if it doesn't exist.
  OperandBinding& find_or_insert(std::string_view name);
  void remove(const value_type* entry);
  // Removes all entries for which `predicate` returns true, and moves the others to the front of the array. Entries
  // can't be assigned, so they are destroyed and constructed again.
  template <class F> void remove_if(F&& predicate) {
    value_type* kept_end = entries_;
    for (value_type& entry : *this) {
      if (predicate(entry)) {
        std::destroy_at(&entry);
        continue;
      }
      if (kept_end != &entry) {
        std::construct_at(kept_end, std::move(entry));
        std::destroy_at(&entry);
      }
      ++kept_end;
    }
    size_ = static_cast<uint32_t>(kept_end - entries_);
  }

 private:
  // Returns the index of the first name that is not less than `name`.
  size_t find_insertion_index(std::string_view name) const;
  void reserve(size_t new_capacity);

  value_type* entries_ = nullptr;
  uint32_t size_ = 0, capacity_ = 0;
};

// The operations that use a tensor, or those that produce it, in the order in which they were bound to the tensor. An
// operation that binds the tensor twice is listed twice. Adding or removing bindings changes the list, so a loop that
// does this must iterate over the copy that `to_vector()` returns.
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
    Operation* operator*() const { return static_cast<const OperandBinding*>(link_)->operation_; }
    iterator& operator++() {
      link_ = link_->next_;
      return *this;
    }
    iterator operator++(int) {
      const iterator previous = *this;
      ++*this;
      return previous;
    }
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
  // `has_exactly` returns whether the list has `count` entries, and `has_more_than` whether it has more. Both read at
  // most count + 1 entries.
  bool has_exactly(size_t count) const { return count_up_to(count + 1) == count; }
  bool has_more_than(size_t count) const { return count_up_to(count + 1) > count; }
  Operation* front() const { return *begin(); }
  Operation* back() const { return *iterator(sentinel_.previous_); }
  std::vector<Operation*> to_vector() const { return {begin(), end()}; }

 private:
  friend class OperationDAG;
  size_t count_up_to(size_t limit) const {
    size_t count = 0;
    for (iterator it = begin(); count < limit && it != end(); ++it) ++count;
    return count;
  }
  void append(Operation* operation, OperandBinding& binding) {
    binding.operation_ = operation;
    binding.previous_ = sentinel_.previous_;
    binding.next_ = &sentinel_;
    sentinel_.previous_->next_ = &binding;
    sentinel_.previous_ = &binding;
  }
  void remove(OperandBinding& binding) {
    binding.previous_->next_ = binding.next_;
    binding.next_->previous_ = binding.previous_;
    binding.next_ = nullptr;
  }

  // The list is circular: the first binding comes after the sentinel, and the last one before it.
  BindingLink sentinel_{.previous_ = &sentinel_, .next_ = &sentinel_};
};
struct TensorBindings { OperationList producers, users; };

}  // namespace velt::graph_compiler
