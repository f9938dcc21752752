// What keeps its floating-point type where a function changes the one that it computes in: numbers that the new type
// lacks, such as classes, sizes and squares. The rules stand in kept_types.cpp, each with its reason.
#pragma once

#include "graph/compiler/subgraph.h"

#include <set>
#include <string_view>

namespace velt::graph_compiler {

struct type_change {
  VELTDataType from, to;
  bool down;                       // to a narrower type
  bool with_arguments;             // those of functions change, too
};

class kept_types {
 public:
  kept_types(Function& function, const type_change& change) : function_(function), change_(change) {}

  // Applies the rules, before any type changes and after those of called functions. Callers learn from
  // `Function::counts` which results keep their type.
  void find();
  void add(Tensor* tensor) { tensors_.insert(tensor); }

  bool empty() const { return tensors_.empty(); }
  bool contains(Tensor* tensor) const { return tensors_.contains(tensor); }
  // Whether an operation takes or gives an operand in its old type.
  bool contains_operand(const Operation& op, std::string_view name) const;
  // Whether an operation calls a function whose arguments keep theirs.
  bool contains_arguments_of(const Operation& op) const { return op.called_function() && !change_.with_arguments; }

 private:
  class loop_variables;

  void find_exact_operations();
  void find_tensors(loop_variables& loops, bool with_possible);
  bool hands_on(const Operation& op) const;
  bool may_count(const Operation& op) const;
  bool reads_argument(const Operation& op) const;
  bool returns_count(const Operation& op, std::string_view result) const;

  Function& function_;
  const type_change change_;
  TensorSet tensors_;
  std::set<const Operation*> exact_operations_;        // that compute with them in their old type
};

constexpr float smallest_fp16 = 0x1p-24f, largest_fp16 = 65504;

// Whether an operand is a number that fp16 rounds to 0, and operators in which it mostly keeps others from 0.
bool is_tiny(const Tensor* operand);
bool can_keep_from_0(const Operation& op);

// Whether an operation computes roots, also as powers.
bool takes_root(const Operation& op);

// Whether an operation, or null, casts integers that fp16 can't count to.
bool casts_integers(const Operation* op);

// Blocks, what closes them, called functions and copies.
bool takes_any_type(const Operation& op);

// The function that an operation calls; null also where the program lacks it, which validation tells.
Function* callee_of(const Operation& op);

}  // namespace velt::graph_compiler
