// Operations that give a tensor other sizes and keep the order of its elements.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class fill;

// Reads "input", writes "output". Costs nothing where one can be a view of the other; else the elements are copied,
// in two steps through a second output "scratch" where both have gaps.
class reshape_base : public Operation {
 public:
  bool dynamic_alias_only = false;   // shares memory at run time, when the shapes are known

  int validate() override;
  bool moves_elements() const override { return true; }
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
  // Messages for types that are not supported, and for types that differ.
  struct complaints { const char *types, *match; };
  virtual complaints type_complaints() const = 0;
  virtual int check_sizes() = 0;                 // 0, or 1 after a message
  virtual int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) = 0;
};

// To the sizes of the output, or to those in the int32 vector "shape" at run time: 0 keeps a size, counted from the
// last one, -1 takes what is left.
class reshape : public reshape_base {
 public:
  std::string to_string() const override;
  bool find_fusion() override;
  bool apply_fusion() override;
  ShapeCompanion make_shape_deduce_op() const override;

 protected:
  complaints type_complaints() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;

 private:
  reshape* reshape_before() const;
  fill* fill_before() const;
};

// To a matrix: the dimensions before `axis`, and those from it on.
class flatten2d : public reshape_base {
 public:
  int32_t axis = 1;
  std::string to_string() const override;

 protected:
  complaints type_complaints() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;
};

// To sizes taken from other tensors: from number begins[i] of "ref_tensor<i>" to number ends[i], or to the last one
// where end_masks[i] is set. Bound only where sizes are unknown.
class reshape_like : public reshape_base {
 public:
  std::string to_string() const override;
  TensorSet shape_input_names() const override;

 protected:
  complaints type_complaints() const override;
  int check_sizes() override;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) override;
};

// The sizes that a reshape gives to a tensor of the sizes "shape_of_input", as an int32 vector.
class shape_deduce_reshape : public Operation {
 public:
  shape_deduce_reshape();
  std::string to_string() const override;
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
