// Fusions: each has a pattern of operations, and a function that replaces the matched operations by a single one of
// another kind. The fusions of a family are in `ops/<family>/patterns.cpp`, next to the classes that they create.
// `frontend/passes/fusion.cpp` lists the families.
#pragma once

#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/ir/options.h"

namespace velt::graph_compiler {

// Replaces the matched operations. Returns false if the graph is unchanged.
using PatternRewrite = bool (*)(const PatternMatchResult& match);

struct Fusion {
  PatternPointer pattern;
  PatternRewrite rewrite;
  bool (*is_enabled)(const Function& function) = [](const Function&) { return true; };
};
using Fusions = std::vector<Fusion>;

// Predicates for `Fusion::is_enabled`:
// - `is_optimized_for`: the function is compiled with one of these predefined optimizations.
// - `is_not_optimized_for`: the function is compiled with none of them.
// - `targets_vxa`: the compile target has a VXA (a matrix accelerator) of at least this generation.
template <uint32_t... presets> bool is_optimized_for(const Function& function) {
  return ((function.options()->get_predefined_optimizations() == presets) || ...);
}
template <uint32_t... presets> bool is_not_optimized_for(const Function& function) {
  return !is_optimized_for<presets...>(function);
}
template <int min_generation> bool targets_vxa(const Function& function) {
  return get_target_hardware(function.target()).vxa_generation >= min_generation;
}

// Replaces the operation that produces the root tensor of the match by `new_producer`. The inputs and outputs of
// `new_producer` must be bound already. Also sets its kind and type, unless `kind` is empty.
void replace_root_producer(const PatternMatchResult& match, std::unique_ptr<Operation> new_producer,
                           std::string_view kind = {});

}  // namespace velt::graph_compiler
