// Patterns of operations that one operation can do as well. A family lists its own in `ops/<family>/patterns.cpp`,
// beside the classes that they make, and stands in the list of `fusion.cpp`.
#pragma once

#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/ir/options.h"

namespace velt::graph_compiler {

// Puts something better in the place of what was found: whether it did.
using PatternRewrite = bool (*)(const PatternMatchResult& match);

struct Fusion {
  PatternPointer pattern;
  PatternRewrite rewrite;
  bool (*is_wanted)(const Function& function) = [](const Function&) { return true; };
};
using Fusions = std::vector<Fusion>;

// For fusions that only some models want, or some machines.
template <uint32_t... wanted> bool only_for(const Function& function) {
  return ((function.options()->get_predefined_optimizations() == wanted) || ...);
}
template <uint32_t... unwanted> bool not_for(const Function& function) { return !only_for<unwanted...>(function); }
template <int generation> bool on_vxa(const Function& function) {
  return get_target_hardware(function.target()).vxa_generation >= generation;
}

// The new operation, which has all its operands, takes the place of the one that produces the root. Its kind is given
// here unless it has one.
void take_root_place(const PatternMatchResult& match, std::unique_ptr<Operation> op, std::string_view kind = {});

}  // namespace velt::graph_compiler
