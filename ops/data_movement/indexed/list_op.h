// Lists of tensors. A list is a tensor with a row for each element, and may become longer.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class list_op : public Operation {
 public:
  bool supports_bf16() const override { return false; }
  // Views of a list aren't possible, because it may be moved when it grows.
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  std::string to_string() const override { return output("output")->name() + " = " + std::string(kind) + "()"; }
};

// Makes a list of `init_length` elements with the shape `elem_shape`, which are 0. Inputs of these names replace the
// values.
class make_list : public list_op {
 public:
  int32_t init_length = 1;
  std::vector<int32_t> elem_shape;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Base of operations on the element at "index", or the elements at "indices". These are constants or the input of that
// name.
class list_access : public list_op {
 public:
  explicit list_access(std::string_view name);

  bool is_single;
  std::vector<int32_t> indices;

  const char* index_name() const { return is_single ? "index" : "indices"; }
  bool forwards_elements() const override { return true; }

 protected:
  // Checks that lists can hold the type, and that the indices are int32.
  int check_types(VELTDataType type) const;
  // Adds the call, with the inputs "ls", the indices, and "value" if there is one. Constant indices follow the record.
  template <class Record>
  int emit_access(IR::gen::Builder& builder, const TensorMap& tensors, uint32_t kernel, const Record& record) const;
};

// The operators list_read and list_gather.
class list_read : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// The operators list_write and list_scatter. "output" is the list "ls" with some elements replaced. It is made long
// enough for the largest index.
class list_write : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  TensorSet shape_input_names() const override;
  bool can_overwrite_input(std::string_view input) const override { return input == "ls"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class list_length : public list_op {
 public:
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
