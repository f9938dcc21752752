// The compiler's operation for copies of a tensor. If the types differ, it is a cast.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler {

// Whether "input" and "output" have equal types and shapes.
bool input_output_tensors_match(const Operation& op);

namespace op {

// Copies "input" to "output". Their shapes differ at most by dimensions of size 1.
class copy : public Operation {
 public:
  bool dynamic_alias_only = false;   // shares memory at run time, once the shapes are known
  bool no_alias = false;             // input and output must not share memory
  uint8_t dropped_axes = 0;          // bit k: dimension k of "input" is removed; only used for dynamic dimensions

  bool is_cast() const { return input("input")->data_type != output("output")->data_type; }
  bool is_fp16_bf16_cast() const;    // a cast between fp16 and bf16, which is only possible by way of fp32

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return kind != "cast" || !is_cast(); }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  bool is_elementwise() const override { return input("input")->rank() == output("output")->rank(); }
  bool has_same_attributes(const Operation&) const override { return true; }
  bool requires_fp32(std::string_view, VELTDataType) const override { return is_fp16_bf16_cast(); }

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
  Operation* find_consumer_to_swap() const;
  Operation* find_producer_to_redirect() const;
  copy* find_inverse_cast() const;
};

// Returns the copy that is the only consumer of a tensor, or null. Copies that have to run after other operations, such
// as writes to a state, don't count, because they can't be moved ahead.
copy* find_consuming_copy(const Tensor* tensor);

// Returns the fp16 or bf16 constant that a cast converts to fp32 for an input of `op`, if the graph should be small and
// is compiled for this processor: its matrix products and recurrent layers read such weights directly. Returns null
// otherwise, or if `op` has no such input.
Tensor* find_16_bit_weights(const Operation& op, const char* input_name);

}  // namespace op
}  // namespace velt::graph_compiler
