// Operations for tensor contractions that aren't matrix products.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Contracts "input0" and, optionally, "input1". The equation has a letter for each dimension, such as "ij,ij->i".
// Letters that the output lacks are summed over.
class einsum : public Operation {
 public:
  int64_t input_count = 1;
  std::string equation;                               // without spaces

  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Computes the dot product of the vectors "input0" and "input1". "output" has a single element.
class dot_product : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
