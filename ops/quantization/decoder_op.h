// Constants that a model stores in fewer bits.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Its operands are constants, and so is its result: nothing is left of it in a compiled graph.
class decoder : public Operation {
 public:
  enum class rule : uint8_t {
    scaled,     // ("input" - "zero_point") * "scale": one factor for all, for each place on `axis`, or for each block
    looked_up,  // entries of "lut", a table or one for each block, that "input" counts
    scattered   // the values "input" where the bits of "mask" are set, and else 0
  };
  rule by = rule::scaled;
  std::optional<uint64_t> axis;                // of factors; that vectors of a table lie along

  std::string to_string() const override;
  int validate() override;
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override { return can_constexpr_replace(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, by_id> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
