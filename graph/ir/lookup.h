// Finds functions and arguments by name. The first tensors of a function are its arguments: the outputs, then the
// inputs.
#pragma once

#include "graph/ir/graph_view.h"

#include <cstring>
#include <string_view>

namespace velt {

struct NameEntry {
  uint64_t id;                // index of a function, or `TensorId::word` of an argument
  std::string_view name;      // terminated by a NUL character, which isn't part of the view
};

// The beginning of an entry in a graph section that contains names. The characters of the name and NUL follow. Each
// entry is padded to 8 bytes.
struct NameEntryHeader {
  uint64_t id, name_length;

  // Returns the size of the entry in bytes. `name_length` must have been checked.
  constexpr uint64_t entry_size() const { return align_up(sizeof(*this) + name_length + 1, uint64_t{8}); }
};

// Iterates over the entries of a graph section that contains names.
class NameEntries {
 public:
  class iterator {
   public:
    iterator(const std::byte* first_entry, uint64_t remaining_count)
        : current_entry_(first_entry), remaining_count_(remaining_count) {}
    NameEntry operator*() const {
      const NameEntryHeader header = read_header();
      const auto* characters = reinterpret_cast<const char*>(current_entry_ + sizeof header);
      return {.id = header.id, .name = {characters, header.name_length}};
    }
    iterator& operator++() {
      current_entry_ += read_header().entry_size();
      --remaining_count_;
      return *this;
    }
    bool operator!=(const iterator& other) const { return remaining_count_ != other.remaining_count_; }

   private:
    NameEntryHeader read_header() const {
      NameEntryHeader header;
      std::memcpy(&header, current_entry_, sizeof header);
      return header;
    }
    const std::byte* current_entry_;
    uint64_t remaining_count_;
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

// Returns the function with this name, or null. If `name` is null or empty, returns the only function of the graph. If
// there are several, logs an error and returns null.
const IR::SerializedFunction* find_function(const GraphView& graph, const char* name);
const char* get_function_name(const GraphView& graph, const IR::SerializedFunction& function);

// Returns the name of an argument, or null if the tensor is not an argument of the function.
const char* get_argument_name(const GraphView& graph, const IR::SerializedFunction& function, IR::TensorId tensor);

// Returns the index of an argument's tensor, or `IR::none` if there is no such argument. Logs an error if the function
// doesn't exist or `name` is null.
uint64_t get_tensor_id_from_name(const GraphView& graph, const char* name, const char* function_name);

// Return the number of arguments. If there is no such function, log an error and return -1.
int64_t num_inputs(const GraphView& graph, const char* function_name);
int64_t num_outputs(const GraphView& graph, const char* function_name);

}  // namespace velt
