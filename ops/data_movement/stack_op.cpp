#include "ops/data_movement/stack_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

namespace velt::graph_compiler::op {

std::string stack::to_string() const { return describe_joined(*this, "stack", axis); }

int stack::validate() {
  const Tensor* to = output("output");
  if (!is_floating(to->data_type) && !is_one_of(to->data_type, {VELTDataTypeInt32, VELTDataTypeBoolean}))
    return invalid(*this, unsupported, "stack op only supports bool, int32, fp32, bf16, fp16");
  std::vector<QEF::shape> shapes;
  for (const auto& [name, input] : inputs()) {
    if (input->rank() != inputs().begin()->second->rank())
      return invalid(*this, error, "stack requires for all input tensors to match in shapes");
    if (input->data_type != to->data_type)
      return invalid(*this, error, "stack requires for input and output data types to match");
    shapes.push_back(shape_of(*input));
  }
  return check_result(*this, *to, QEF::shape_rules::stack, shapes, axis);
}

// The names keep their numbers when others are gone.
stack::place stack::place_of(std::string_view input) const {
  place result{view_of(*output("output")), 0};
  result.offset = take_member(result.part, size_t(axis), concat::input_number(input));
  return result;
}

int stack::alias_kind() const {
  return !output("output")->has_dynamic_shape() && can_place_inputs(*this) ? into_output : no_sharing;
}

std::unique_ptr<TensorView> stack::make_alias_view(Tensor* tensor, Tensor* target) {
  const place place = place_of(binding_of(*this, tensor));
  auto view = TensorView::make_view_of(*tensor, target);
  view->strides = size_list(place.part.stride, place.part.stride + place.part.rank);
  view->byte_offset += uint64_t(place.offset) * element_bytes(tensor->data_type);
  return view;
}

void stack::commit_alias(Tensor* tensor, Tensor*, TensorView*) {
  remove_input(std::string(binding_of(*this, tensor)));
  if (inputs().empty()) owner->drop_operation(this);
}

int stack::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  if (any_operand_dynamic(*this)) {
    IR::gen::Operation call = make_call(*this, tensors, KERNEL_COPY_STACK_DYNAMIC);
    call.set_parameters(velt_graph_stack_params{is_single_threaded(*this), {}, uint64_t(axis), inputs().size()});
    builder.add_operation(std::move(call));
    return 0;
  }
  for (const auto& [name, input] : inputs()) {
    const place place = place_of(name);
    emit_joined_part(builder, *this, tensors, unit, *input, place.part, place.offset);
  }
  return 0;
}

}  // namespace velt::graph_compiler::op
