// Helpers to find all uses of a constant's data. Equal constants are stored once for all functions of a program, so
// passes that change the layout of constants must consider the whole program.
#pragma once

#include "graph/compiler/traversal.h"

namespace velt::graph_compiler {

// Calls `process_operation` for each operation of all functions (see `for_each_operation`).
template <class F> void for_each_program_operation(const Program& program, F&& process_operation) {
  for (const auto& function : program.functions) for_each_operation(*function, process_operation);
}

// For containers whose keys are constants with different data.
struct hash_data {
  size_t operator()(const ConstantSource* source) const { return source->hash(); }
};
struct is_equal_data {
  bool operator()(const ConstantSource* a, const ConstantSource* b) const { return a == b || a->equals(*b); }
};

}  // namespace velt::graph_compiler
