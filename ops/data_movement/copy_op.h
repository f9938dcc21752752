// The compiler's one node for moving a tensor: a copy between equal types, a cast between different ones.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler {

// Same type and same sizes at "input" and "output".
bool input_output_tensors_match(const Operation& op);

namespace op {

// Reads "input", writes "output". The shapes differ by dimensions of size 1 at most.
class copy : public Operation {
 public:
  bool dynamic_alias_only = false;   // shares memory at run time, when the shapes are known
  bool no_alias = false;             // input and output must not share memory
  uint8_t dropped = 0;               // bit k: dimension k of "input" vanishes; for dimensions of unknown size only

  bool is_cast() const { return input("input")->data_type != output("output")->data_type; }
  bool is_between_halves() const;    // a cast from fp16 to bf16 or back, which only fp32 in between makes possible

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return kind != "cast" || !is_cast(); }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  bool is_elementwise() const override { return input("input")->rank() == output("output")->rank(); }
  bool has_same_attributes(const Operation&) const override { return true; }
  bool stays_fp32(std::string_view, VELTDataType) const override { return is_between_halves(); }

  bool find_fusion() override;
  bool apply_fusion() override;

  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;

  int alias_kind() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  Operation* mover_behind_cast() const;
  Operation* producer_that_can_write_output() const;
  copy* cast_back() const;
};

// The copy that alone reads a tensor, and whose work may be done earlier: the write of a state has to wait.
copy* copy_behind(const Tensor* tensor);

// The constant of 16 bits that a cast widens for an input of `op`, where a small graph is wanted: this processor's
// products and recurrent layers read it as it is. Else null, also without such an input.
Tensor* narrow_weights(const Operation& op, const char* input);

}  // namespace op
}  // namespace velt::graph_compiler
