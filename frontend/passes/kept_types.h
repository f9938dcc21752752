// The tensors of a function that keep their floating-point type when the function is converted to another one, because
// the new type can't represent their values: class numbers, sizes, squares. kept_types.cpp contains the rules and their
// reasons.
#pragma once

#include "graph/compiler/subgraph.h"

#include <set>
#include <string_view>

namespace velt::graph_compiler {

struct type_change {
  VELTDataType old_type, new_type;
  bool is_narrowing;               // `new_type` has fewer bits
  bool converts_arguments;         // also changes the types of the function's arguments
};

class kept_types {
 public:
  kept_types(Function& function, const type_change& change) : function_(function), change_(change) {}

  // Applies all rules. Must be called before any type changes, and after the conversion of called functions.
  // `Function::unconverted_results` tells callers which results keep their type.
  void apply_rules();
  void add(Tensor* tensor) { tensors_.insert(tensor); }

  bool empty() const { return tensors_.empty(); }
  bool contains(Tensor* tensor) const { return tensors_.contains(tensor); }
  // Whether an operation reads or writes this operand in its old type.
  bool contains_operand(const Operation& op, std::string_view name) const;
  // Whether an operation calls a function whose arguments keep their types.
  bool contains_arguments_of(const Operation& op) const { return op.called_function() && !change_.converts_arguments; }

 private:
  class loop_variables;

  void find_exact_operations();
  void find_tensors(loop_variables& loops, bool include_possible_counts);
  bool propagates_type(const Operation& op) const;
  bool may_return_counts(const Operation& op) const;
  bool reads_function_input(const Operation& op) const;
  bool returns_count(const Operation& op, std::string_view result) const;

  Function& function_;
  const type_change change_;
  TensorSet tensors_;
  std::set<const Operation*> exact_operations_;        // operations that compute in the old type
};

constexpr float min_positive_fp16 = 0x1p-24f, max_fp16 = 65504;

// `rounds_to_fp16_zero` returns whether an operand is a nonzero constant that fp16 rounds to 0. `can_avoid_zero`
// returns whether the operator is one in which such constants usually prevent a result of 0.
bool rounds_to_fp16_zero(const Tensor* operand);
bool can_avoid_zero(const Operation& op);

// Whether an operation computes roots, including powers with an exponent below 1.
bool computes_root(const Operation& op);

// Whether an operation casts integers of more than 8 bits, which fp16 may not represent exactly. `op` may be null.
bool casts_wide_integers(const Operation* op);

// Whether an operation supports operands of any type: control flow, calls and copies.
bool supports_any_type(const Operation& op);

// Returns the function that an operation calls. Returns null if it calls none, or if the program doesn't contain the
// function, which validation reports.
Function* find_callee(const Operation& op);

}  // namespace velt::graph_compiler
