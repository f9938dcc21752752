// Operations that change the shape of a tensor and keep the order of its elements.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class fill;

// Base class of operations that reshape "input" to "output". Nothing is copied if one tensor can be a view of the
// other. If neither tensor is contiguous, the elements are first copied to a second output, "scratch", which is
// contiguous.
class reshape_base : public Operation {
 public:
  // If true, nothing is copied: "output" becomes a view of "input" at run time, once shapes are known.
  bool dynamic_alias_only = false;

  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_partition() const override { return !needs_scratch(); }
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }

  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;

  AliasDirection alias_direction() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  TensorSet shape_input_names() const override;

  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 protected:
  bool needs_scratch() const;
  // The error messages for a type that isn't supported, and for input and output of different types.
  struct type_messages { const char *unsupported, *mismatch; };
  virtual type_messages type_error_messages() const = 0;
  // Checks the output's shape. Returns 0 if it is valid. Otherwise logs an error and returns 1.
  virtual int check_sizes() = 0;
  virtual int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) = 0;
};

// Reshapes "input" to the static shape of "output", or, at run time, to the sizes in the int32 vector "shape". In this
// vector, -1 is replaced by the size that keeps the number of elements. 0 is replaced by the size of the corresponding
// dimension of "input", where dimensions are counted from the last one.
class reshape : public reshape_base {
 public:
  std::string to_string() const override;
  bool find_fusion() override;
  bool apply_fusion() override;
  ShapeDeduction make_shape_deduce_op() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) override;

 private:
  reshape* find_previous_reshape() const;
  fill* find_producing_fill() const;
};

// Reshapes "input" to a matrix. The dimensions before `axis` become the rows, and all others the columns.
class flatten2d : public reshape_base {
 public:
  int32_t axis = 1;
  std::string to_string() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) override;
};

// Reshapes "input" to a shape that consists of sizes of other tensors. Each tensor "ref_tensor<i>" contributes its
// dimensions from begins[i] to ends[i] - 1, or up to the last one if end_masks[i] is set. The inputs "ref_tensor<i>"
// exist only for dynamic shapes.
class reshape_like : public reshape_base {
 public:
  std::string to_string() const override;
  TensorSet shape_input_names() const override;

 protected:
  type_messages type_error_messages() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) override;

 private:
  size_t count_references() const;               // the number of inputs "ref_tensor<i>", for dynamic shapes
};

// Computes the shape of a reshaped tensor at run time, as an int32 vector. The input "shape" has the requested sizes,
// and "shape_of_input" the sizes before the reshape.
class shape_deduce_reshape : public Operation {
 public:
  shape_deduce_reshape();
  std::string to_string() const override;
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
