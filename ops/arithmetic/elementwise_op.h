// Op classes that compute each element of the output from the same place of their inputs.
#pragma once

#include "graph/compiler/subgraph.h"
#include "ops/arithmetic/plan.h"

#include <string_view>

namespace velt::graph_compiler::op {

class elementwise_op : public Operation {
 public:
  bool is_elementwise() const override { return true; }
  bool has_same_attributes(const Operation& other) const override { return kind == other.kind; }
  bool works_in_place_on(std::string_view input) const override;

 protected:
  // The operator's name, or "undefined".
  static std::string_view name_of(std::span<const NamedCode> table, uint32_t code);
  // "out = name(a, b)": all inputs in the order of their names.
  std::string describe(std::string_view name) const;
  // 0 when two tensors have one type; else reports `text` with both types and answers 1.
  int check_same_type(const Tensor& a, const Tensor& b, const char* text) const;
  // Whether the declared output has the shape to which the inputs broadcast; else reports and answers 1.
  int check_broadcast() const;
  // Whether the output may lie on an input whose size is known only at run time.
  virtual bool reuses_dynamic_inputs() const { return false; }
  // The call with the uses of its operands: the output may lie on inputs that are as large.
  IR::gen::Operation elementwise_call(const TensorMap& tensors, uint32_t kernel_id,
                                      std::initializer_list<std::string_view> inputs) const;
};

}  // namespace velt::graph_compiler::op
