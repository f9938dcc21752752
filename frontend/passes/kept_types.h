// Finds the tensors that keep their floating-point type when a function is converted to another type, because the new
// type can't represent their values: class numbers, sizes, squares. The rules and their reasons are in kept_types.cpp.
#pragma once

#include "graph/compiler/subgraph.h"

#include <set>
#include <string_view>

namespace velt::graph_compiler {

struct type_conversion {
  VELTDataType old_type, new_type;
  bool is_narrowing;               // the new type has fewer bits
  bool converts_arguments;         // arguments of the function are converted, too
};

class unconverted_tensors {
 public:
  unconverted_tensors(Function& function, const type_conversion& conversion)
      : function_(function), conversion_(conversion) {}

  // Finds all tensors that keep their type when the function is converted. Called functions must be converted before
  // this call, and this function after it. `Function::unconverted_outputs` tells callers which results keep their type.
  void collect_unconverted_tensors();
  void add(Tensor* tensor) { tensors_.insert(tensor); }

  bool empty() const { return tensors_.empty(); }
  bool contains(Tensor* tensor) const { return tensors_.contains(tensor); }
  // Whether an operation reads or writes the operand `name` in the type that it had before the conversion.
  bool is_operand_unconverted(const Operation& op, std::string_view name) const;
  // Whether the operation calls a function whose arguments keep their type when the function is converted.
  bool are_arguments_unconverted(const Operation& op) const {
    return op.called_function() && !conversion_.converts_arguments;
  }

 private:
  class loop_variables;
  // `possible_integers` also finds tensors that only possibly contain integers.
  enum class integer_search { known_integers, possible_integers };

  void collect_integer_tensors(loop_variables& loops, integer_search search);
  void keep_values_read_from_states();
  void keep_results_with_integers(integer_search search);
  void keep_types_of_consumers(loop_variables& loops, integer_search search);
  void keep_type(Tensor* tensor);
  bool propagates_old_type(const Operation& op) const;
  bool may_return_integers(const Operation& op) const;
  bool reads_function_input(const Operation& op) const;
  bool returns_unconverted_result(const Operation& op, std::string_view result) const;

  Function& function_;
  const type_conversion conversion_;
  TensorSet tensors_;
  std::vector<Tensor*> worklist_;  // unconverted tensors whose consumers haven't been visited
  // Operations that compute in fp32, because intermediate values don't fit into fp16.
  std::set<const Operation*> fp32_operations_;
};

constexpr float min_positive_fp16 = 0x1p-24f, max_fp16 = 65504;

// Whether an operand is a nonzero constant that fp16 rounds to 0.
bool rounds_to_fp16_zero(const Tensor* operand);
// Whether models use this operator with tiny constants to keep a result from being 0.
bool can_keep_result_nonzero(const Operation& op);

// Whether an operation computes a root, or a power with an exponent between -1 and 1.
bool computes_root(const Operation& op);

// Whether an operation casts integers of more than 8 bits, which fp16 may not represent exactly. `op` may be null.
bool casts_multibyte_integers(const Operation* op);

// Whether the operands may have any type, as in control flow, calls and copies.
bool supports_any_type(const Operation& op);

// Returns the function that an operation calls. Returns null if the operation isn't a call, or if the program doesn't
// contain the function, which validation reports later.
Function* find_callee(const Operation& op);

}  // namespace velt::graph_compiler
