// Tensors of 8-bit numbers, at run time.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" = ("input" - "zero_point") * "scale", or the other way round. Factors are one for all, or one for each place
// on `axis`.
class quantize : public Operation {
 public:
  const bool is_dequantize;
  std::optional<uint32_t> axis;

  explicit quantize(const std::string& name) : is_dequantize(name == "dequantize") {}

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  uint32_t select_kernel() const;              // 0: none for these types
};

}  // namespace velt::graph_compiler::op
