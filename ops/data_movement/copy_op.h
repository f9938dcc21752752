// The compiler's copy operation. It is a cast if the types of input and output differ.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler {

// Whether "input" and "output" have the same type and shape.
bool input_output_tensors_match(const Operation& op);

namespace op {

// Copies "input" to "output". Their shapes differ at most by dimensions of size 1.
class copy : public Operation {
 public:
  // If true, nothing is copied: "output" becomes a view of "input" at run time, once shapes are known.
  bool dynamic_alias_only = false;
  // Whether the copy must be kept, and input and output must not share memory. This is necessary for some results of a
  // loop's blocks, and for copies of a state if an operation or the caller can't read the state itself.
  bool no_alias = false;
  uint8_t dropped_axes = 0;          // bit k: dimension k of "input" is removed; only used for dynamic dimensions

  bool is_cast() const { return input("input")->data_type != output("output")->data_type; }
  bool is_fp16_bf16_cast() const;    // whether this is a cast between fp16 and bf16, which has to go through fp32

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

  AliasDirection alias_direction() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  Operation* find_consumer_to_run_first() const;
  Operation* find_producer_to_redirect() const;
  copy* find_inverse_cast() const;
};

// Returns the copy operation that is the only consumer of `tensor`, or null. Ignores copies with control dependencies,
// such as writes to a state, because they must not run earlier.
copy* find_consuming_copy(const Tensor* tensor);

// Returns the fp16 or bf16 constant that is cast to fp32 for input `input_name` of `op`. Matrix products and recurrent
// layers can read such weights directly. Returns null if there is no such constant, if the options don't ask for a
// small graph, or if the graph isn't compiled for this processor.
Tensor* find_16_bit_weights(const Operation& op, const char* input_name);

}  // namespace op
}  // namespace velt::graph_compiler
