// Base class of operations that compute each output element from the corresponding elements of their inputs.
#pragma once

#include "graph/compiler/subgraph.h"
#include "ops/arithmetic/plan.h"

#include <string_view>

namespace velt::graph_compiler::op {

class elementwise_op : public Operation {
 public:
  bool is_elementwise() const override { return true; }
  bool has_same_attributes(const Operation& other) const override { return kind == other.kind; }
  bool can_overwrite_input(std::string_view input) const override;

 protected:
  // Returns the name of an operator from its code, or "undefined".
  static std::string_view find_operator_name(std::span<const NamedCode> table, uint32_t code);
  // Returns "out = operator_name(a, b)". The input tensors a and b are sorted by the names of the inputs to which they
  // are bound.
  std::string format_call(std::string_view operator_name) const;
  // Returns 0 if both tensors have the same type. Otherwise logs `message` with both types, and returns 1.
  int check_same_type(const Tensor& a, const Tensor& b, const char* message) const;
  // Returns 0 if the output has the shape to which the inputs are broadcast. Otherwise logs an error, and returns 1.
  int check_broadcast_shape() const;
  // Whether the output may overwrite an input whose size is only known at run time.
  virtual bool can_overwrite_dynamic_inputs() const { return false; }
  // Creates the serialized operation, and marks the inputs whose memory can be reused for the output.
  IR::gen::Operation make_elementwise_call(const TensorMap& ir_tensors, uint32_t kernel_id,
                                           std::initializer_list<std::string_view> inputs) const;
};

}  // namespace velt::graph_compiler::op
