#include "graph/compiler/binding.h"

#include <algorithm>

namespace velt::graph_compiler {

size_t OperandBindings::find_insertion_index(std::string_view name) const {
  const auto is_less = [](std::string_view a, std::string_view b) { return a < b; };
  return static_cast<size_t>(std::ranges::lower_bound(begin(), end(), name, is_less, &value_type::first) - begin());
}

// Returns the operand with this name, and adds an empty one if there is none. The entries are sorted by name.
OperandBinding& OperandBindings::find_or_insert(std::string_view name) {
  // Operands are often bound in the order of their names, so compare with the last name first.
  const bool belongs_at_end = size_ == 0 || std::string_view(entries_[size_ - 1].first) < name;
  const size_t index = belongs_at_end ? size_ : find_insertion_index(name);
  const bool exists = index != size_ && entries_[index].first == name;
  if (exists) return entries_[index].second;
  // Copies the name before any entry is moved, since the copy allocates memory and may throw.
  small_string copied_name = name;
  if (size_ == capacity_) reserve(size_ + 1);
  for (size_t i = size_; i > index; --i) {
    std::construct_at(entries_ + i, std::move(entries_[i - 1]));
    std::destroy_at(entries_ + i - 1);
  }
  ++size_;
  return std::construct_at(entries_ + index, std::move(copied_name), OperandBinding())->second;
}

void OperandBindings::remove(const value_type* entry) {
  auto* vacated_entry = const_cast<value_type*>(entry);
  std::destroy_at(vacated_entry);
  --size_;
  for (; vacated_entry != end(); ++vacated_entry) {
    value_type* const next_entry = vacated_entry + 1;
    std::construct_at(vacated_entry, std::move(*next_entry));
    std::destroy_at(next_entry);
  }
}

// Makes room for `new_capacity` bindings. A binding connects an operation with one of its operands. Extends the array
// in place if it is the last allocation of the arena, from which small objects are allocated. This is the usual case,
// because most bindings of an operation are added right after each other.
void OperandBindings::reserve(size_t new_capacity) {
  if (new_capacity <= capacity_) return;
  const size_t allocated_bytes = capacity_ * sizeof(value_type);
  if (entries_ && arena_resize_in_place(entries_, allocated_bytes, new_capacity * sizeof(value_type))) {
    capacity_ = static_cast<uint32_t>(new_capacity);
    return;
  }
  new_capacity = std::max<size_t>(new_capacity, 2 * size_);
  auto* new_entries = static_cast<value_type*>(arena_allocate(new_capacity * sizeof(value_type)));
  std::uninitialized_move_n(entries_, size_, new_entries);
  std::destroy_n(entries_, size_);
  arena_release(entries_, allocated_bytes);
  entries_ = new_entries;
  capacity_ = static_cast<uint32_t>(new_capacity);
}

}  // namespace velt::graph_compiler
