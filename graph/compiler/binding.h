// The link between an operation and a tensor, and the lists that the index makes of such links.
#pragma once

#include <cstddef>
#include <iterator>
#include <vector>

namespace velt::graph_compiler {

class Operation;
class OperationDAG;
class Tensor;

// One binding of an operation: use it like a `Tensor*`. It stands in the list of its tensor's readers or writers
// itself, so that binding and unbinding take the same time however long that is.
class Binding {
 public:
  Binding() = default;
  Binding(const Binding& other) : tensor_(other.tensor_) {}        // a copy stands in no list
  Binding& operator=(const Binding&) = delete;

  operator Tensor*() const { return tensor_; }
  Tensor* operator->() const { return tensor_; }

 private:
  friend class Operation;
  friend class OperationList;
  Tensor* tensor_ = nullptr;
  Operation* operation_ = nullptr;
  Binding *previous_ = nullptr, *next_ = nullptr;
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
    explicit iterator(const Binding* at) : at_(at) {}
    Operation* operator*() const { return at_->operation_; }
    iterator& operator++() { return at_ = at_->next_, *this; }
    iterator operator++(int) { const iterator before = *this; return ++*this, before; }
    bool operator==(const iterator&) const = default;

   private:
    const Binding* at_ = nullptr;
  };
  using const_iterator = iterator;
  using value_type = Operation*;

  OperationList() = default;
  OperationList(const OperationList&) = delete;

  iterator begin() const { return iterator(first_); }
  iterator end() const { return {}; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  Operation* front() const { return first_->operation_; }
  Operation* back() const { return last_->operation_; }
  std::vector<Operation*> snapshot() const { return {begin(), end()}; }

 private:
  friend class OperationDAG;
  void append(Operation* operation, Binding& binding) {
    binding.operation_ = operation;
    binding.previous_ = last_;
    binding.next_ = nullptr;
    (last_ ? last_->next_ : first_) = &binding;
    last_ = &binding;
    ++size_;
  }
  void remove(const Binding& binding) {
    (binding.previous_ ? binding.previous_->next_ : first_) = binding.next_;
    (binding.next_ ? binding.next_->previous_ : last_) = binding.previous_;
    --size_;
  }

  Binding *first_ = nullptr, *last_ = nullptr;
  size_t size_ = 0;
};
struct BindingIndex { OperationList producers, users; };

}  // namespace velt::graph_compiler
