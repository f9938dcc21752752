// Operations on lists of tensors. A list is a tensor whose first dimension is the length of the list, which may grow at
// run time.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class list_op : public Operation {
 public:
  bool supports_bf16() const override { return false; }
  // A list may get other memory when it grows, and views of the list would then become invalid.
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  std::string to_string() const override { return output("output")->name() + " = " + std::string(kind) + "()"; }
};

// Creates a list of `init_length` tensors with the shape `elem_shape`, filled with 0. The length and the shape can also
// come from inputs with the names "init_length" and "elem_shape".
class make_list : public list_op {
 public:
  int32_t init_length = 1;
  std::vector<int32_t> elem_shape;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // Checks that `elem_shape` agrees with the shape of the output. Returns 0, or logs an error and returns 1.
  int check_static_element_shape() const;
};

// Base class of operations that read or write one element of a list, or several. The indices are constants in
// `indices`, or the input "index" or "indices".
class list_access : public list_op {
 public:
  explicit list_access(std::string_view name);

  bool is_single_element;
  std::vector<int32_t> indices;

  const char* index_input_name() const { return is_single_element ? "index" : "indices"; }
  bool forwards_elements() const override { return true; }

 protected:
  // Logs an error and returns 1 if lists don't support `type`, or if the indices aren't int32. Otherwise returns 0.
  int check_list_types(VELTDataType type) const;
  // Adds the operation to the serialized graph. Its inputs are the list "ls", then the indices unless they are
  // constants, then "value" if the operation has one. Constant indices are stored after `params`.
  template <class Params>
  int emit_list_access(IR::gen::Builder& builder, const TensorMap& ir_tensors, uint32_t kernel,
                       const Params& params) const;
};

// Reads elements of the list "ls", for the operators `list_read` and `list_gather`.
class list_read : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Writes elements of the list "ls", for the operators `list_write` and `list_scatter`. "output" is the changed list,
// which is long enough for the largest index.
class list_write : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  TensorSet shape_input_names() const override;
  bool can_overwrite_input(std::string_view input) const override { return input == "ls"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

class list_length : public list_op {
 public:
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
