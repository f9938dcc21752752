// Operations that change the shape of a tensor and keep the order of its elements.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class fill;

// Reshapes "input" to "output". If one can be a view of the other, nothing is copied. If neither is contiguous, the
// elements are copied twice, by way of a second output "scratch".
class reshape_base : public Operation {
 public:
  bool dynamic_alias_only = false;   // shares memory at run time, once the shapes are known

  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_partition() const override { return !needs_scratch(); }
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }

  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;

  int alias_kind() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  TensorSet shape_input_names() const override;

  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 protected:
  bool needs_scratch() const;
  // Messages for unsupported types, and for an input and output of different types.
  struct type_messages { const char *unsupported, *mismatch; };
  virtual type_messages type_error_messages() const = 0;
  virtual int check_sizes() = 0;                 // returns 0, or 1 after it has logged an error
  virtual int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) = 0;
};

// Reshapes to the output's static shape, or to the one in the int32 vector "shape" at run time. There, -1 is inferred
// from the number of elements, and 0 copies a size of the input. Dimensions correspond from the last one backwards.
class reshape : public reshape_base {
 public:
  std::string to_string() const override;
  bool find_fusion() override;
  bool apply_fusion() override;
  ShapeDeduction make_shape_deduce_op() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;

 private:
  reshape* find_previous_reshape() const;
  fill* find_producing_fill() const;
};

// Reshapes to a matrix: merges the dimensions before `axis`, and those from `axis` on.
class flatten2d : public reshape_base {
 public:
  int32_t axis = 1;
  std::string to_string() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;
};

// Reshapes to sizes of other tensors: dimensions begins[i] to ends[i] of each "ref_tensor<i>", or to its last dimension
// if end_masks[i] is set. These inputs exist only for dynamic shapes.
class reshape_like : public reshape_base {
 public:
  std::string to_string() const override;
  TensorSet shape_input_names() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;
};

// Computes the shape of a reshape's result from "shape" and the input's shape, "shape_of_input", as an int32 vector.
class shape_deduce_reshape : public Operation {
 public:
  shape_deduce_reshape();
  std::string to_string() const override;
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
