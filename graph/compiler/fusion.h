// Fusions that replace several operations by one of another kind. The patterns and rewrites of a family are in
// `ops/<family>/patterns.cpp`, next to the classes that they create, and `frontend/passes/fusion.cpp` lists the
// families.
#pragma once

#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/ir/options.h"

namespace velt::graph_compiler {

// Replaces the matched operations. Returns false if it changed nothing.
using PatternRewrite = bool (*)(const PatternMatchResult& match);

struct Fusion {
  PatternPointer pattern;
  PatternRewrite rewrite;
  bool (*is_enabled)(const Function& function) = [](const Function&) { return true; };
};
using Fusions = std::vector<Fusion>;

// Values for `Fusion::is_enabled`: whether the function is compiled with one of these predefined optimizations, without
// any of them, or for a target with at least this generation of the VXA.
template <uint32_t... presets> bool is_optimized_for(const Function& function) {
  return ((function.options()->get_predefined_optimizations() == presets) || ...);
}
template <uint32_t... presets> bool is_not_optimized_for(const Function& function) {
  return !is_optimized_for<presets...>(function);
}
template <int min_generation> bool targets_vxa(const Function& function) {
  return get_target_hardware(function.target()).vxa_generation >= min_generation;
}

// Replaces the operation that produces the root by `op`, whose inputs and outputs are bound already. Also sets the kind
// and type of `op`, unless `kind` is empty.
void replace_root_producer(const PatternMatchResult& match, std::unique_ptr<Operation> op, std::string_view kind = {});

}  // namespace velt::graph_compiler
