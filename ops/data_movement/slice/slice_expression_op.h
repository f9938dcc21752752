// Slices whose bounds are put together from several tensors.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler::op {

class slice;

// What bounds refer to are the inputs "bound0", "bound1", ...
class bounded_by_expressions : public Operation {
 public:
  struct bound {
    slice_bound_kind kind = slice_bound_kind::constant;
    uint8_t tensor = 0;                          // number of the input that it refers to
    int64_t value = 0;
    bool is_constant() const { return kind == slice_bound_kind::constant; }
    bool refers() const { return kind == slice_bound_kind::element || kind == slice_bound_kind::extent; }
    uint16_t word() const { return static_cast<uint16_t>(static_cast<unsigned>(kind) << 8 | tensor); }
  };
  struct axis_bounds { bound begin, end; int64_t stride = 1; };    // an end of kind `squeeze`: only element `begin`
  std::vector<axis_bounds> axes;                 // of "input"

  // The number under which bounds refer to a tensor.
  uint8_t bound_input(Tensor* tensor);
  static std::string bound_name(size_t number) { return "bound" + std::to_string(number); }

 protected:
  struct bounds_text { std::string begins, ends, strides; };
  bounds_text describe_bounds() const;
  int generate_bounded(IR::gen::Builder& builder, const TensorMap& tensors, uint32_t kernel,
                       std::initializer_list<std::string_view> inputs) const;
};

// Part of "input".
class slice_expression : public bounded_by_expressions {
 public:
  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  bool find_fusion() override { return !joined_with_user().empty(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  struct joined_axis { axis_bounds bounds; bool is_users; };       // whose inputs the bounds refer to
  std::vector<joined_axis> joined_with_user() const;
};

// Slices whose begin or end is joined from several tensors can take their bounds from these directly.
bool slice_to_expression_applies(const slice& op);
bool slice_to_expression(slice& op);

}  // namespace velt::graph_compiler::op
