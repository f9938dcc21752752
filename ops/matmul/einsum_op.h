// Sums of products that are no matrix products.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" follows from "input0" and, with two values, "input1" by an equation like "ij,ij->i": letters that the
// result lacks are summed over.
class einsum : public Operation {
 public:
  int64_t input_count = 1;
  std::string equation;                               // without blanks

  std::string to_string() const override;
  int validate() override;
  bool knows_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output", one element, = the sum of "input0" * "input1", two vectors.
class dot_product : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
