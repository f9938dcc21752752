// Lists of tensors: one tensor with a row per element, whose number may grow.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class list_op : public Operation {
 public:
  bool knows_bf16() const override { return false; }
  // No part of a list is computed in place: it may move when it grows.
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  std::string to_string() const override { return output("output")->name() + " = " + std::string(kind) + "()"; }
};

// `init_length` elements of the sizes `elem_shape`, or as the inputs of these names say, that hold zeros.
class make_list : public list_op {
 public:
  int32_t init_length = 1;
  std::vector<int32_t> elem_shape;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Operations on one element, at "index", or on several, at "indices": constants, or the input of that name.
class list_access : public list_op {
 public:
  explicit list_access(std::string_view name);

  bool is_single;
  std::vector<int32_t> indices;

  const char* index_name() const { return is_single ? "index" : "indices"; }
  bool moves_elements() const override { return true; }

 protected:
  // One of the types that lists hold, and indices of one that the kernels read.
  int check_types(VELTDataType type) const;
  // The call with the inputs "ls", the indices and, if any, "value". Indices that are known follow the record.
  template <class Record>
  int emit_access(IR::gen::Builder& builder, const TensorMap& tensors, uint32_t kernel, const Record& record) const;
};

// list_read and list_gather.
class list_read : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// list_write and list_scatter: "output" is "ls" with other elements, and as long as the largest index wants it.
class list_write : public list_access {
 public:
  using list_access::list_access;
  int validate() override;
  TensorSet shape_input_names() const override;
  bool works_in_place_on(std::string_view input) const override { return input == "ls"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class list_length : public list_op {
 public:
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
