// Functions and arguments by name. A function's arguments are its outputs, then its inputs; an argument's
// position is its tensor's index behind the function's first tensor.
#pragma once

#include "graph/ir/graph_view.h"

#include <cstring>
#include <string_view>

namespace velt {

struct NameEntry {
  uint64_t id;                // a function's position, or an argument's tensor id word
  std::string_view name;      // ends in NUL
};

// Consecutive entries of a name section: number, length, characters, NUL, each entry 8-aligned.
class NameEntries {
 public:
  class iterator {
   public:
    iterator(const std::byte* entry, uint64_t remaining) : entry_(entry), remaining_(remaining) {}
    NameEntry operator*() const { return {read_word(0), {reinterpret_cast<const char*>(entry_ + 16), read_word(1)}}; }
    iterator& operator++() { entry_ += align_up(read_word(1) + 17, uint64_t{8}), --remaining_; return *this; }
    bool operator!=(const iterator& other) const { return remaining_ != other.remaining_; }

   private:
    uint64_t read_word(size_t i) const { uint64_t value; std::memcpy(&value, entry_ + 8 * i, 8); return value; }
    const std::byte* entry_;
    uint64_t remaining_;
  };

  NameEntries(const std::byte* first, uint64_t count) : first_(first), count_(count) {}
  iterator begin() const { return {first_, count_}; }
  iterator end() const { return {nullptr, 0}; }

 private:
  const std::byte* first_;
  uint64_t count_;
};

NameEntries function_names(const GraphView& graph);
NameEntries argument_names(const GraphView& graph, const IR::SerializedFunction& function);

// Null when there is none. Without a name: the only function, or null after a message when there are several.
const IR::SerializedFunction* find_function(const GraphView& graph, const char* name);
const char* get_function_name(const GraphView& graph, const IR::SerializedFunction& function);

// The name of an argument, or null when the tensor is none of the function's arguments.
const char* get_argument_name(const GraphView& graph, const IR::SerializedFunction& function, IR::TensorId tensor);

// The index of an argument's tensor; `IR::none`, after a message where the function or a name is missing.
uint64_t get_tensor_id_from_name(const GraphView& graph, const char* name, const char* function);

// -1 after a message when there is no such function.
int64_t num_inputs(const GraphView& graph, const char* function);
int64_t num_outputs(const GraphView& graph, const char* function);

}  // namespace velt
