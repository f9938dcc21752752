// The links between operations and tensors: an operation holds its bindings by name, and the index of a subgraph
// strings those of one tensor together.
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

// A place in a ring of bindings, and the start of one.
struct BindingLink { BindingLink *previous_ = nullptr, *next_ = nullptr; };

// One binding of an operation: use it like a `Tensor*`. It stands in the list of its tensor's readers or writers
// itself, so that binding and unbinding take the same time however long that is.
class Binding : BindingLink {
 public:
  Binding() = default;
  Binding(const Binding& other) : tensor_(other.tensor_) {}        // a copy stands in no list
  Binding(Binding&& other) noexcept                                // takes the other's place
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

// Bindings in the order of their names. Most operations have two or three, which lie in a row. To add or remove one
// moves others: keep no reference and no iterator across that.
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

  // The binding of this name, which is made where there is none.
  Binding& add(std::string_view name);
  void remove(const value_type* entry);
  template <class F> void remove_if(F&& leaves) {
    value_type* kept = entries_;
    for (value_type& entry : *this) {
      const bool stays = !leaves(entry);
      if (stays && kept != &entry) std::construct_at(kept, std::move(entry));
      if (!stays || kept != &entry) std::destroy_at(&entry);
      kept += stays;
    }
    size_ = static_cast<uint32_t>(kept - entries_);
  }

 private:
  size_t lower_bound(std::string_view name) const;                 // the first that is not less
  void reserve(size_t capacity);

  value_type* entries_ = nullptr;
  uint32_t size_ = 0, capacity_ = 0;
};

// Operations in the order of binding; one that binds the tensor twice stands there twice. Binding and unbinding
// changes the list: whoever does that for its operations walks `snapshot()`.
class OperationList {
 public:
  class iterator {
   public:
    using value_type = Operation*;
    using reference = Operation*;
    using difference_type = std::ptrdiff_t;
    using iterator_category = std::forward_iterator_tag;
    iterator() = default;
    explicit iterator(const BindingLink* at) : at_(at) {}
    Operation* operator*() const { return static_cast<const Binding*>(at_)->operation_; }
    iterator& operator++() { return at_ = at_->next_, *this; }
    iterator operator++(int) { const iterator before = *this; return ++*this, before; }
    bool operator==(const iterator&) const = default;

   private:
    const BindingLink* at_ = nullptr;
  };
  using const_iterator = iterator;
  using value_type = Operation*;

  OperationList() = default;
  OperationList(const OperationList&) = delete;

  iterator begin() const { return iterator(ends_.next_); }
  iterator end() const { return iterator(&ends_); }
  bool empty() const { return begin() == end(); }
  // Whether there are so many, or more. They look no further, however long the list is.
  bool has(size_t count) const { return count_up_to(count + 1) == count; }
  bool has_more_than(size_t count) const { return count_up_to(count + 1) > count; }
  Operation* front() const { return *begin(); }
  Operation* back() const { return *iterator(ends_.previous_); }
  std::vector<Operation*> snapshot() const { return {begin(), end()}; }

 private:
  friend class OperationDAG;
  size_t count_up_to(size_t limit) const {
    size_t count = 0;
    for (iterator at = begin(); count < limit && at != end(); ++at) ++count;
    return count;
  }
  void append(Operation* operation, Binding& binding) {
    binding.operation_ = operation;
    binding.previous_ = ends_.previous_;
    binding.next_ = &ends_;
    binding.previous_->next_ = ends_.previous_ = &binding;
  }
  void remove(Binding& binding) {
    binding.previous_->next_ = binding.next_;
    binding.next_->previous_ = binding.previous_;
    binding.next_ = nullptr;
  }

  BindingLink ends_{&ends_, &ends_};
};
struct BindingIndex { OperationList producers, users; };

}  // namespace velt::graph_compiler
